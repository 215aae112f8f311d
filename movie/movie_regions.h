// Regions and boxes inside the library. The calls that clients have too are described in
// kinemo/movie_regions.h. Whoever gets a region owns it.
#pragma once

#include "kinemo/movie_regions.h"
#include "kinemo/types.h"

bool TrackIsActive_priv(Track track, std::uint32_t flags, TimeValue time, TimeValue duration);

// How to look at the tracks' areas.
enum RegionMode : std::int16_t {
  wholeTracks = 0,      // their rectangles
  shownByHandlers = 1,  // what their media handlers say that they fill at the time
};

// The track's area in its own coordinates, inside its clip; its rectangle inside the bounds of the clip goes
// to `rect` unless that is NULL. NULL when memory is short.
RgnHandle CalcTrackSrcBoundsRgn_priv(Track track, TimeValue time, Rect* rect, std::int16_t mode);

// Maps the region in place. One that would become too complicated becomes the rectangle around it.
[[nodiscard]] OSErr mapArea(const MatrixRecord& matrix, RgnHandle region);

// What the tracks of a usage cover on the display within a stretch of the movie. With `update` everything
// that the movie and its tracks keep of their regions is brought up to date as well.
RgnHandle CalcMovieSrcBoundsRgn_priv(Movie movie, std::int16_t usage, TimeValue time, TimeValue duration,
                                     bool update, std::int16_t mode);
// The same for all that is kept: only CheckCoverage_priv calls it.
void UpdateMovieDisplayBoundsAtTime_priv(Movie movie, TimeValue time);
// After the display bounds or the display clip have changed.
void UpdateMovieFinalBounds_priv(Movie movie);

// For a track that is no longer shown.
void leaveDisplay(Track track);

void GetMovieBox_priv(Movie movie, Rect* box);
[[nodiscard]] OSErr SetMovieBox_priv(Movie movie, const Rect* box);
// Only the matrix changes. The pictures end exactly where the box does.
[[nodiscard]] OSErr fitMovie(Movie movie, const Rect& box);
void GetMovieNaturalBoundsRect_priv(Movie movie, Rect* bounds);
void GetPosterBox_priv(Movie movie, Rect* box);
void SetPosterBox_priv(Movie movie, const Rect* box);

RgnHandle GetMovieClipRgn_priv(Movie movie);
void SetMovieClipRgn_priv(Movie movie, RgnHandle region);
RgnHandle GetMovieDisplayClipRgn_priv(Movie movie);
void SetMovieDisplayClipRgn_priv(Movie movie, RgnHandle region);
// Keeps nothing: the display clip of a track is its movie's.
void SetTrackDisplayClip_priv(Track track, RgnHandle region);

RgnHandle GetMovieBoundsRgn_priv(Movie movie);
RgnHandle GetMovieDisplayBoundsRgn_priv(Movie movie);
RgnHandle GetMovieSegmentDisplayBoundsRgn_priv(Movie movie, TimeValue time, TimeValue duration);
RgnHandle GetTrackDisplayBoundsRgn_priv(Track track);
RgnHandle GetTrackDisplayRgn_priv(Track track);
RgnHandle GetTrackBoundsRgn_priv(Track track);
RgnHandle GetTrackMovieBoundsRgn_priv(Track track);
RgnHandle GetTrackSegmentDisplayBoundsRgn_priv(Track track, TimeValue time, TimeValue duration);

bool PtInMovie_priv(Movie movie, Point point);
bool PtInTrack_priv(Track track, Point point);
