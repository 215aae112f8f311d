// Finding text inside the library. The call is described in kinemo/text_search.h.
#pragma once

#include "host/mirel/string.h"
#include "kinemo/text_search.h"
#include "kinemo/types.h"

// The same for a string, whatever the languages of the tracks.
[[nodiscard]] OSErr searchMovieForString(Movie movie, MRStringRef text, std::uint32_t flags, Track* track,
                                         TimeValue* time, std::int32_t* offset);
[[nodiscard]] OSErr MovieSearchText_priv(Movie movie, const void* text, Size size, std::uint32_t flags,
                                         Track* track, TimeValue* time, std::int32_t* offset);
