/*
 * Reads and sets the boxes, clips and bounds of movies and tracks, and tests points and activity
 * against them. Every function goes through enter to its _priv counterpart. Rectangles are written
 * into storage supplied by the caller, whereas regions come back as a returned RgnHandle, and so
 * without an OSErr to explain a failure.
 */
#include "kinemo/movie_regions.h"
#include "entry/enter.h"
#include "movie/handles.h"
#include "movie/movie_regions.h"

void GetMovieBox(Movie movie, Rect* box) { return enter(GetMovieBox_priv, movie, box); }
// Returns an OSErr, while SetPosterBox returns nothing, so of the two box setters only this one
// gives the caller a result to test.
OSErr SetMovieBox(Movie movie, const Rect* box) { return enter(SetMovieBox_priv, movie, box); }
void GetMovieNaturalBoundsRect(Movie movie, Rect* bounds) {
  return enter(GetMovieNaturalBoundsRect_priv, movie, bounds);
}
void GetPosterBox(Movie movie, Rect* box) { return enter(GetPosterBox_priv, movie, box); }
void SetPosterBox(Movie movie, const Rect* box) { return enter(SetPosterBox_priv, movie, box); }
RgnHandle GetMovieClipRgn(Movie movie) { return enter(GetMovieClipRgn_priv, movie); }
void SetMovieClipRgn(Movie movie, RgnHandle region) { return enter(SetMovieClipRgn_priv, movie, region); }
RgnHandle GetMovieDisplayClipRgn(Movie movie) { return enter(GetMovieDisplayClipRgn_priv, movie); }
void SetMovieDisplayClipRgn(Movie movie, RgnHandle region) {
  return enter(SetMovieDisplayClipRgn_priv, movie, region);
}
RgnHandle GetMovieDisplayBoundsRgn(Movie movie) { return enter(GetMovieDisplayBoundsRgn_priv, movie); }
RgnHandle GetTrackDisplayBoundsRgn(Track track) { return enter(GetTrackDisplayBoundsRgn_priv, track); }
RgnHandle GetTrackDisplayRgn(Track track) { return enter(GetTrackDisplayRgn_priv, track); }
RgnHandle GetMovieBoundsRgn(Movie movie) { return enter(GetMovieBoundsRgn_priv, movie); }
RgnHandle GetTrackBoundsRgn(Track track) { return enter(GetTrackBoundsRgn_priv, track); }
RgnHandle GetTrackMovieBoundsRgn(Track track) { return enter(GetTrackMovieBoundsRgn_priv, track); }
// time and duration limit the question to one segment, given as a start and a length.
RgnHandle GetMovieSegmentDisplayBoundsRgn(Movie movie, TimeValue time, TimeValue duration) {
  return enter(GetMovieSegmentDisplayBoundsRgn_priv, movie, time, duration);
}
RgnHandle GetTrackSegmentDisplayBoundsRgn(Track track, TimeValue time, TimeValue duration) {
  return enter(GetTrackSegmentDisplayBoundsRgn_priv, track, time, duration);
}
bool PtInMovie(Movie movie, Point point) { return enter(PtInMovie_priv, movie, point); }
bool PtInTrack(Track track, Point point) { return enter(PtInTrack_priv, track, point); }
RgnHandle CloneRgn(RgnHandle region) { return enter(CloneRgn_priv, region); }
// Gives a plain yes or no, so the return value alone cannot tell a failure from an inactive track.
bool TrackIsActive(Track track, std::uint32_t flags, TimeValue time, TimeValue duration) {
  return enter(TrackIsActive_priv, track, flags, time, duration);
}
