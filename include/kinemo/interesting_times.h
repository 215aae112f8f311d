// Stepping through movies, tracks and media: the next sample, key sample or edit from a time on.
//
// A rate of 0 or above searches forward, one below 0 backward. The answers are the time, -1 when there is
// none in that direction, and how long it lasts from there on in the same direction, 0 when there is none.
// Both addresses may be NULL. Errors are recorded: noSampleAtTime for a start outside the movie, track or
// media.
#pragma once

#include "kinemo/errors.h"
#include "kinemo/types.h"

// What is interesting.
enum InterestingTimeFlags : std::int16_t {
  nextTimeMediaSample = 0x1,
  nextTimeMediaEdit = 0x2,
  nextTimeTrackEdit = 0x4,  // nothing to a media
  nextTimeSyncSample = 0x8,
  nextTimeStep = 0x10,      // the media's own unit
  nextTimeEdgeOK = 0x4000,  // also the starting time itself
  nextTimeIgnoreActiveSegment = static_cast<std::int16_t>(0x8000),
};

extern "C" {

// In the media's time scale.
void GetMediaNextInterestingTime(Media media, std::int16_t flags, TimeValue time, Fixed rate,
                                 TimeValue* interestingTime, TimeValue* interestingDuration);
void GetMediaNextInterestingDecodeTime(Media media, std::int16_t flags, TimeValue64 time, Fixed rate,
                                       TimeValue64* interestingTime, TimeValue64* interestingDuration);
void GetMediaNextInterestingDisplayTime(Media media, std::int16_t flags, TimeValue64 time, Fixed rate,
                                        TimeValue64* interestingTime, TimeValue64* interestingDuration);

// In the movie's time scale, within its active segment.
void GetTrackNextInterestingTime(Track track, std::int16_t flags, TimeValue time, Fixed rate,
                                 TimeValue* interestingTime, TimeValue* interestingDuration);
// Of the enabled tracks. With a list only of those whose media has one of these types or characteristics;
// noTrackInMovie when there is no such track. Forward, the end of a track that ends before the movie counts
// too.
void GetMovieNextInterestingTime(Movie movie, std::int16_t flags, std::int16_t typeCount, const OSType* types,
                                 TimeValue time, Fixed rate, TimeValue* interestingTime,
                                 TimeValue* interestingDuration);

}  // extern "C"
