// How many bytes of data movies use.
#pragma once

#include "movie/records.h"

OSErr GetMovieDataSize64_priv(Movie movie, TimeValue start, TimeValue duration, std::int64_t* size);
enum : std::uint32_t { enabledTracksOnly = 0x1 };
OSErr GetMovieDataSize64WithFlags(Movie movie, TimeValue start, TimeValue duration, std::int64_t* size,
                                  std::uint32_t flags);
