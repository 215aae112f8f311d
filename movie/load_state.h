// How movies are doing, and how far they can be played while their data is still arriving. The calls that
// clients have too are described in kinemo/movie_status.h.
#pragma once

#include "kinemo/movie_status.h"
#include "kinemo/types.h"

ComponentResult GetMovieStatus_priv(Movie movie, Track* problem);
ComponentResult GetTrackStatus_priv(Track track);

std::int32_t GetMovieLoadState_priv(Movie movie);
std::int32_t PrivateGetMovieLoadState_priv(Movie movie, std::uint32_t flags, ComponentInstance except);
std::int32_t KMGetMoviePlayabilityState_priv(Movie movie);
std::int32_t PrivateKMGetMoviePlayabilityState_priv(Movie movie);

// Whether importers know all of the movie, which must be so before it is saved: dataStillArriving while they
// wait for data, or why that will never come. They take what is there now.
[[nodiscard]] OSErr finishImport(Movie movie);
// ... or until this time of it, before that is copied.
[[nodiscard]] OSErr finishImport(Movie movie, TimeValue64 end);
