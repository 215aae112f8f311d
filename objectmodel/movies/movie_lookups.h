// Looking up movies, their controllers and tracks.
#pragma once

#include <optional>

#include "host/component_call.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/types.h"

bool ValidateMovie(Movie movie);                    // whether it is a movie, and still there
Movie FindNextMovie(Movie movie);                   // NULL for the first one, and after the last
ComponentInstance GetMovieController(Movie movie);  // NULL without one

// What an index among `count` children means: a number from 1, or 'firs', 'last', 'midd' or 'any '.
std::int32_t resolveIndex(std::int32_t index, std::int32_t count);
std::uint32_t RangedRandom(std::uint32_t count);  // 1 to the count; 0 for 0

std::int32_t GetTrackIndex(Movie movie, Track track);  // from 1; one more than there are when it is not there
Owned<MRStringRef> GetMovieTrackName(Track track);     // empty without one

// The language of the first enabled track that has alternates.
std::optional<std::int16_t> GetMovieLanguage(Movie movie);

// Where the movie's data lies: what it was made with, or else where it came from, or else its first media's.
// The caller owns it. -2051 when there is none.
[[nodiscard]] OSErr GetDataRefForMovie(Movie movie, Handle* dataRef, OSType* type);
// As the data handler says, or else as the importer for this kind of data.
[[nodiscard]] OSErr GetMovieMIMEType(Movie movie, Str255 type);

struct Stretch {
  TimeValue start, duration;
  TimeValue end() const { return start + duration; }
  bool operator==(const Stretch&) const = default;
};
Stretch selectionOf(Movie movie);

// The movie's time scale and no time base.
TimeRecord timeOfMovie(Movie movie, TimeValue value);
