// Bringing a movie's display up to date, and pictures of movies and tracks.
#pragma once

#include "host/grevel/pictures.h"
#include "host/grevel/regions.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

// What PreflightMovie answers.
inline constexpr std::uint32_t movieWouldDraw = 0x4;

extern "C" {

// --- The next MoviesTask draws these parts again

// A region of the movie's port, or NULL for all. paramErr for a movie without a port. A region that the movie
// does not touch changes nothing.
OSErr InvalidateMovieRegion(Movie movie, RgnHandle region);
// All that can be seen of the movie; for a window that must be drawn. Looks also whether the screen is still
// the same.
OSErr UpdateMovie(Movie movie);

// Whether the movie would draw something now. `flags` is not read. With a track nothing is asked: only that
// the track belongs to the movie, else noTrackInMovie. Movie, track and `outFlags` may be NULL, but not both
// of the first two.
OSErr PreflightMovie(Movie movie, Track track, std::int32_t flags, std::uint32_t* outFlags);

// --- Pictures. The caller disposes of them with KillPicture; NULL after a failure, which is recorded. The
// movie is afterwards as it was.

// What the enabled tracks show at a time. The movie's end shows its last frame.
PicHandle GetMoviePict(Movie movie, TimeValue time);
// The tracks that are used in the poster, at the poster time.
PicHandle GetMoviePosterPict(Movie movie);
// One track, enabled or not. noSampleAtTime outside the track.
PicHandle GetTrackPict(Track track, TimeValue time);

// Draws the poster where the movie is, or in its poster box when it has one. The movie goes on as before.
void ShowMoviePoster(Movie movie);

}  // extern "C"
