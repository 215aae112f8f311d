// The part of a movie that plays, how movies and tracks are doing, and how far their data has arrived.
#pragma once

#include "host/component_call.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

// How far a movie can be played. Larger is better; other values lie between these.
enum MovieLoadState : std::int32_t {
  loadStateError = -1,
  loadStateLoading = 1000,
  loadStateLoaded = 2000,
  loadStatePlayable = 10000,
  loadStatePlaythroughOK = 20000,  // to its end, without waiting for data
  loadStateComplete = 100000,
};

extern "C" {

// --- The active segment: only this part plays. Addresses may be NULL.

// A start of -1 makes the whole movie play. The end is cut to the movie's, and in preview mode to the
// preview's.
void SetMovieActiveSegment(Movie movie, TimeValue start, TimeValue duration);
// Both -1 when the whole movie plays.
void GetMovieActiveSegment(Movie movie, TimeValue* start, TimeValue* duration);
// What of the track will play then, without empty edits at its ends: -1 and 0 for nothing.
void GetTrackActiveSegment(Track track, TimeValue* start, TimeValue* duration);

// --- What is wrong

// 0, or the first problem of the movie or of an enabled track: noCodec when software is missing that reads
// the track's samples, unresolvedDataRef when a file with them is, which has disabled the track. `problem`,
// which may be NULL, receives that track, or NULL when it is the movie itself. KMGetMovieMissingComponents
// (kinemo/loading.h) tells what software it is.
ComponentResult GetMovieStatus(Movie movie, Track* problem);
ComponentResult GetTrackStatus(Track track);

// --- Arriving data

std::int32_t GetMovieLoadState(Movie movie);
// What listeners of the property 'moov'/'ply?' are told. It only looks at the data, not at the media.
std::int32_t KMGetMoviePlayabilityState(Movie movie);
// Who asks about the others can leave out the media, the importers, or one instance of either.
enum : std::uint32_t { loadStateWithoutMedia = 0x1, loadStateWithoutImporters = 0x2 };
std::int32_t PrivateGetMovieLoadState(Movie movie, std::uint32_t flags, ComponentInstance except);
std::int32_t PrivateKMGetMoviePlayabilityState(Movie movie);

// --- How many bytes of data a part of the movie uses

// 0x7FFFFFFF when there are more.
std::int32_t GetMovieDataSize(Movie movie, TimeValue start, TimeValue duration);
OSErr GetMovieDataSize64(Movie movie, TimeValue start, TimeValue duration, wide* size);

// Gives a movie the rate, volume, matrix, clip, user data, metadata, properties and colours of another one.
OSErr CopyMovieSettings(Movie from, Movie to);

}  // extern "C"
