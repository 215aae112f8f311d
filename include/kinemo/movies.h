// Movies: making and disposing of them, what they say about themselves, and finding their tracks.
//
// A movie is a set of tracks on one time line, counted in the movie's time scale. All calls take a movie of
// the calling thread. NULL, and a movie that was disposed of, leave invalidMovie as the movies error; such a
// call changes nothing and answers 0 or NULL.
#pragma once

#include "kinemo/errors.h"
#include "kinemo/types.h"

// How a movie is made or opened.
enum MovieFlags : std::uint32_t {
  newMovieActive = 0x1,  // or it is neither seen nor heard until SetMovieActive (kinemo/activation.h)
  newMovieDontResolveDataRefs = 0x2,
  newMovieDontAskUnresolvedDataRefs = 0x4,  // resolves them as far as it goes without the user
  newMovieDontAutoAlternates = 0x8,         // the client chooses among alternate tracks
  newMovieDontUpdateForeBackPointers = 0x10,
  newMovieDontAutoUpdateClock = 0x20,  // the clock stays when tracks come and go
};

// What GetMovieIndTrackType looks for: the type or the characteristic of the media, not both.
enum TrackSearchFlags : std::int32_t {
  matchesMediaType = 0x1,
  matchesMediaCharacteristic = 0x2,
  onlyEnabledTracks = 0x4,
};

extern "C" {

// An empty movie of time scale 600. NULL when memory is short or the library was not entered.
Movie NewMovie(std::uint32_t flags);
// Takes the movie's tracks and media with it. When it returns, none of the program's procedures is called for
// the movie any more or still runs on another thread: what they use can be freed. So the caller holds no lock
// that such a procedure may wait for. Inside such a procedure the movie may stay until that has returned. When
// the procedure runs on one of the library's own threads, as with callBackAtOnce, the movie stays until the
// next MoviesTask of its thread, which may still call other procedures: only one for callBackAtDisposal, which
// comes last, can free what they use. Does nothing, without an error, for a movie of another thread. One that
// belongs to no thread goes on any.
void DisposeMovie(Movie movie);

// --- About the movie

TimeValue GetMovieDuration(Movie movie);
TimeScale GetMovieTimeScale(Movie movie);
bool GetMovieActive(Movie movie);
// Seconds since 1904, in local time; 0 where a film has none. What is cut out of a film, or saved in one piece, keeps
// the date at which that was made.
std::uint32_t GetMovieCreationTime(Movie movie);
std::uint32_t GetMovieModificationTime(Movie movie);
// The idle manager to wait for: that of the movie's controller, or else the movie's own.
KMIdleManager GetMovieIdleManager(Movie movie);

// --- Parts of the movie. Addresses may be NULL.

// The preview is a part of the movie that can play in place of the whole.
void GetMoviePreviewTime(Movie movie, TimeValue* time, TimeValue* duration);
void SetMoviePreviewTime(Movie movie, TimeValue time, TimeValue duration);
// In preview mode the preview plays, and only tracks that are used in it count.
bool GetMoviePreviewMode(Movie movie);
void SetMoviePreviewMode(Movie movie, bool usePreview);
// The time whose picture stands for the movie.
TimeValue GetMoviePosterTime(Movie movie);
void SetMoviePosterTime(Movie movie, TimeValue time);
// What editing calls work on. A selection that passes the movie's end is cut off there. noSampleAtTime for a
// time outside the movie, badDuration for a duration below 0.
void GetMovieSelection(Movie movie, TimeValue* time, TimeValue* duration);
void SetMovieSelection(Movie movie, TimeValue time, TimeValue duration);

// --- Changes

// A number that changes with the movie, its tracks and its media. ClearMovieChanged sets it to 0, and
// those of the tracks and media too; HasMovieChanged tells whether it is 0.
std::uint32_t GetMovieSeed(Movie movie);
bool HasMovieChanged(Movie movie);
void ClearMovieChanged(Movie movie);

// --- Tracks

std::int32_t GetMovieTrackCount(Movie movie);
// By position, from 1; noTrackAtIndex outside.
Track GetMovieIndTrack(Movie movie, std::int32_t index);
// By the track's own number, which it keeps while others come and go; noTrackWithID when there is none.
Track GetMovieTrack(Movie movie, std::int32_t trackID);
// The index-th track of a kind, from 1, among those that are used in what the movie shows now; NULL when
// there are fewer. paramErr without a type or flags, and for flags that ask for both matches.
Track GetMovieIndTrackType(Movie movie, std::int32_t index, OSType type, std::int32_t flags);

}  // extern "C"
