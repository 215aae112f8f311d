// Which part of the display movies and their tracks cover, and how it is limited.
//
// Display coordinates are those of the movie's port. Movie coordinates are those before the movie's matrix,
// track coordinates those before the track's. The caller owns every region that it gets, and the library
// copies those that it is given; NULL stands for no region, which as a limit is none.
#pragma once

#include "host/grevel/regions.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

extern "C" {

// --- The movie box: the smallest rectangle around all tracks, in display coordinates. Tracks count also when
// they show nothing at the moment.

void GetMovieBox(Movie movie, Rect* box);
// Moves and scales the movie so that it fills the box. What the matrix turns or skews stays so. Nothing is
// erased where the movie was.
OSErr SetMovieBox(Movie movie, const Rect* box);
// The same in movie coordinates.
void GetMovieNaturalBoundsRect(Movie movie, Rect* bounds);
// Where the poster is drawn: without a box of its own, where the tracks are that it shows.
void GetPosterBox(Movie movie, Rect* box);
void SetPosterBox(Movie movie, const Rect* box);

// --- Limits. The first lies in movie coordinates and is part of the movie, the second in display
// coordinates.

RgnHandle GetMovieClipRgn(Movie movie);
void SetMovieClipRgn(Movie movie, RgnHandle region);
RgnHandle GetMovieDisplayClipRgn(Movie movie);
void SetMovieDisplayClipRgn(Movie movie, RgnHandle region);

// --- What is covered. Only tracks count that show something at the time, and of each only what other tracks
// do not hide.

RgnHandle GetMovieDisplayBoundsRgn(Movie movie);
RgnHandle GetTrackDisplayBoundsRgn(Track track);
// The same, limited by the movie's display clip.
RgnHandle GetTrackDisplayRgn(Track track);
// In movie coordinates, with the tracks that show nothing now.
RgnHandle GetMovieBoundsRgn(Movie movie);
// All of the track, also what others hide, in track and in movie coordinates.
RgnHandle GetTrackBoundsRgn(Track track);
RgnHandle GetTrackMovieBoundsRgn(Track track);
// What is covered at some time of a stretch, in display coordinates. For a track a time of -1 is now.
RgnHandle GetMovieSegmentDisplayBoundsRgn(Movie movie, TimeValue time, TimeValue duration);
RgnHandle GetTrackSegmentDisplayBoundsRgn(Track track, TimeValue time, TimeValue duration);

// Whether the point, in display coordinates, shows the movie or the track now.
bool PtInMovie(Movie movie, Point point);
bool PtInTrack(Track track, Point point);

// Whether the track plays anything of its media within a stretch of the movie, and has all of the flags
// (TrackUsage). A time of -1 is now; a duration of 0 asks for that one moment.
bool TrackIsActive(Track track, std::uint32_t flags, TimeValue time, TimeValue duration);

// A copy; NULL for NULL, and after a failure, which is recorded.
RgnHandle CloneRgn(RgnHandle region);

}  // extern "C"
