// Track state caches: what a track shows when, for threads that the movie does not belong to.
//
// A cache copies what it needs of a movie, a track and a media. The movie's thread refreshes it after edits
// and lets go of it before the track is disposed of; every other thread may convert times with it meanwhile.
// Times of the media are display times. No call records a movies error.
#pragma once

#include "host/mirel/object.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

using KMTrackStateCache = struct OpaqueKMTrackStateCache*;

// What a cache is for.
enum KMTrackStateOperations : std::uint32_t {
  trackStateMapsTrackTimes = 0x1,
  trackStateFindsSamples = 0x2,
};

// Of the conversions that a cache was not made for, and of those for which its last refresh failed.
inline constexpr OSErr trackStateNotRequested = -9469;
inline constexpr OSErr trackStateNotValid = -9470;

extern "C" {

MRTypeID KMTrackStateCacheGetTypeID();
OSErr KMTrackStateCacheCreate(MRAllocatorRef allocator, Track track, std::uint32_t operations,
                              KMTrackStateCache* cache);
KMTrackStateCache KMTrackStateCacheRetain(KMTrackStateCache cache);
void KMTrackStateCacheRelease(KMTrackStateCache cache);
OSErr KMTrackStateCacheRefresh(KMTrackStateCache cache);

// NULL stands for the movie's current time. -1 when nothing plays then.
OSErr KMTrackStateTrackTimeToMediaDisplayTime(KMTrackStateCache cache, const TimeRecord* trackTime,
                                              std::int64_t* mediaTime);
OSErr KMTrackStateMediaDisplayTimeToSampleNum(KMTrackStateCache cache, std::int64_t displayTime,
                                              std::int64_t* sampleNum);
OSErr KMTrackStateMediaDisplayTimeToSampleTime(KMTrackStateCache cache, std::int64_t displayTime,
                                               std::int64_t* sampleTime);

}  // extern "C"
