// The chapters of a movie, as its controller lists them.
#pragma once

#include <string>

#include "host/component_call.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/types.h"

struct MovieChapter {
  std::int32_t index;  // from 1
  TimeValue start;     // in the movie's time scale
  std::string name;
};

// The controller tells names in Halden Roman. The movie may know more of their letters.
Owned<MRStringRef> GetChapterName(Movie movie, const MovieChapter& chapter);

// paramErr without a controller, and when there is no such chapter.
[[nodiscard]] OSErr CountMovieChapters(ComponentInstance controller, std::int32_t* count);
[[nodiscard]] OSErr FindTrackChapterByIndex(ComponentInstance controller, std::int32_t index,
                                            MovieChapter* chapter);
[[nodiscard]] OSErr FindTrackChapterByName(Movie movie, ComponentInstance controller, MRStringRef name,
                                           MovieChapter* chapter);
[[nodiscard]] OSErr FindCurrentChapter(Movie movie, ComponentInstance controller, MovieChapter* chapter);
