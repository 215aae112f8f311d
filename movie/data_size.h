// How many bytes of data movies use. The calls that clients have too are described in kinemo/movie_status.h.
#pragma once

#include "kinemo/types.h"

std::int32_t GetMovieDataSize_priv(Movie movie, TimeValue start, TimeValue duration);
[[nodiscard]] OSErr GetMovieDataSize64_priv(Movie movie, TimeValue start, TimeValue duration,
                                            std::int64_t* size);
enum : std::uint32_t { enabledTracksOnly = 0x1 };
[[nodiscard]] OSErr GetMovieDataSize64WithFlags(Movie movie, TimeValue start, TimeValue duration,
                                                std::int64_t* size, std::uint32_t flags);
