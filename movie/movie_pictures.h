// Bringing the display of movies up to date, and pictures of them, inside the library. The calls are
// described in kinemo/movie_pictures.h.
#pragma once

#include "kinemo/movie_pictures.h"
#include "kinemo/types.h"

OSErr InvalidateMovieRegion_priv(Movie movie, RgnHandle region);
OSErr UpdateMovie_priv(Movie movie);
[[nodiscard]] OSErr PreflightMovie_priv(Movie movie, Track track, std::int32_t flags,
                                        std::uint32_t* outFlags);

PicHandle GetMoviePict_priv(Movie movie, TimeValue time);
PicHandle GetMoviePosterPict_priv(Movie movie);
PicHandle GetTrackPict_priv(Track track, TimeValue time);
void ShowMoviePoster_priv(Movie movie);
