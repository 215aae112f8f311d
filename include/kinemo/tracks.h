// Tracks: one medium's place in a movie.
//
// A track shows parts of its media along the movie's time line, in an order of its own, and says where and
// how loud. NULL, and a track that was disposed of, leave invalidTrack as the movies error; such a call
// changes nothing and answers 0 or NULL. Addresses for answers may be NULL unless said otherwise.
#pragma once

#include "host/grevel/pixels.h"
#include "host/grevel/regions.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

// Where a track is used.
enum TrackUsage : std::uint32_t { trackInMovie = 0x2, trackInPreview = 0x4, trackInPoster = 0x8 };

extern "C" {

// A new last track without a media, enabled and used everywhere. The volume is 8.8 fixed; below 0 is off.
Track NewMovieTrack(Movie movie, Fixed width, Fixed height, std::int16_t volume);
// Takes the track's media with it, and lets references of other tracks to it refer to nothing. noTrackInMovie
// for a track that is no longer in its movie.
void DisposeMovieTrack(Track track);

// --- About the track

std::int32_t GetTrackID(Track track);
Movie GetTrackMovie(Track track);
// NULL and invalidMedia for a track without one.
Media GetTrackMedia(Track track);
TimeValue GetTrackDuration(Track track);  // in the movie's time scale
std::int16_t GetTrackVolume(Track track);
void GetTrackDimensions(Track track, Fixed* width, Fixed* height);
// Seconds since 1904, in local time.
std::uint32_t GetTrackCreationTime(Track track);
std::uint32_t GetTrackModificationTime(Track track);

// A disabled track neither shows nor sounds. trackDataMissing where all data that it plays is missing: it stays
// disabled.
bool GetTrackEnabled(Track track);
void SetTrackEnabled(Track track, bool enabled);
// What GetTrackEnabled answered when this was first asked.
bool GetOriginalTrackEnabled(Track track);
std::uint32_t GetTrackUsage(Track track);
void SetTrackUsage(Track track, std::uint32_t usage);

// --- What the track shows of its media's picture, in track coordinates. NULL is no limit. The library copies
// what it is given, and the caller owns what it gets.

RgnHandle GetTrackClipRgn(Track track);
void SetTrackClipRgn(Track track, RgnHandle region);
PixMapHandle GetTrackMatte(Track track);
void SetTrackMatte(Track track, PixMapHandle matte);
void DisposeMatte(PixMapHandle matte);

// --- Changes: a number that changes with the track and its media

std::uint32_t GetTrackSeed(Track track);
void BumpTrackSeed(Track track);

// --- Edits. Each lets a stretch of the track play a stretch of the media, at a rate, or nothing. Track times
// are in the movie's time scale, media times in the media's.

std::int32_t GetTrackEditCount(Track track);
// The edit that holds the time, from 1; 0 for none.
std::int32_t GetTrackEditIndex(Track track, TimeValue time);
// noEditAtIndex when there is no such edit; a media time of -1 is an edit that plays nothing.
OSErr GetTrackEditInfo(Track track, std::int32_t index, TimeValue* start, TimeValue* duration,
                       TimeValue* mediaTime, TimeValue* mediaDuration, Fixed* rate);
// noSampleAtTime outside the track. Edits that play nothing have a rate too.
Fixed GetTrackEditRate(Track track, TimeValue time);
Fixed GetTrackEditRate64(Track track, TimeValue64 time);

// What plays at this time of the track, or -1. With an active segment nothing plays outside it. The first call ends
// where 31 bits do, after 13 hours of sound at 44.1 kHz; the second one goes on.
TimeValue TrackTimeToMediaTime(TimeValue time, Track track);
TimeValue64 TrackTimeToMediaDisplayTime(TimeValue64 time, Track track);
// Flag 0x1 ignores the active segment.
TimeValue TrackTimeToMediaTimePriv(TimeValue time, Track track, std::int32_t flags);

// How long the track waits at its beginning.
TimeValue GetTrackOffset(Track track);
void SetTrackOffset(Track track, TimeValue offset);

}  // extern "C"
