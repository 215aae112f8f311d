// Media: the samples that a track plays, and what reads them.
//
// A media counts time in a scale of its own. Its handler, a component for this kind of media, keeps its
// samples. NULL, and a media that was disposed of, leave invalidMedia as the movies error; such a call
// changes nothing and answers 0 or NULL.
#pragma once

#include "host/components.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

extern "C" {

// Gives the track a media; one that it had is disposed of. The data reference says where the samples are to
// lie; NULL stands for the movie's default. A movie that was not made in a file or storage has none, and then
// the media takes no samples (noSuchDataRef): memory will do, a data reference of type 'hndl' that holds the
// address of a handle.
// mediaTypeMissing for a type of 0, noSampleAtTime for a scale that is not above 0.
Media NewTrackMedia(Track track, OSType type, TimeScale timeScale, Handle dataRef, OSType dataRefType);
void DisposeTrackMedia(Media media);

// --- About the media

Track GetMediaTrack(Media media);
ComponentInstance GetMediaHandler(Media media);
TimeScale GetMediaTimeScale(Media media);
// Seconds since 1904, in local time.
std::uint32_t GetMediaCreationTime(Media media);
std::uint32_t GetMediaModificationTime(Media media);
std::int16_t GetMediaLanguage(Media media);
void SetMediaLanguage(Media media, std::int16_t language);
std::int16_t GetMediaQuality(Media media);
void SetMediaQuality(Media media, std::int16_t quality);

// --- How long it is. Samples are decoded one after the other, and may be shown at another time than that.

TimeValue64 GetMediaDecodeDuration(Media media);
TimeValue64 GetMediaDisplayStartTime(Media media);
TimeValue64 GetMediaDisplayEndTime(Media media);
TimeValue64 GetMediaDisplayDuration(Media media);
// How much earlier than the first sample is shown decoding has to begin.
TimeValue64 GetMediaAdvanceDecodeTime(Media media);
// Whether samples are shown at another time than they are decoded.
bool MediaContainsDisplayOffsets(Media media);
// For media that are shown as they are decoded; others leave mediaIsReordered. A duration of more than 31
// bits answers the largest number and leaves needs64BitCall.
TimeValue GetMediaDuration(Media media);

// For media handlers, which tell the times of their samples with these. Addresses may be NULL.
OSErr SetMediaBoundaryTimes(Media media, TimeValue64 decodeDuration, TimeValue64 displayStartTime,
                            TimeValue64 displayEndTime, TimeValue64 advanceDecodeTime,
                            bool hasDisplayOffsets);
OSErr GetMediaBoundaryTimes(Media media, TimeValue64* decodeDuration, TimeValue64* displayStartTime,
                            TimeValue64* displayEndTime, TimeValue64* advanceDecodeTime,
                            bool* hasDisplayOffsets);
// An older form of that, for media without display offsets.
OSErr SetMediaDuration(Media media, TimeValue duration);

// --- Changes: a number that changes with the media. Bumping it bumps those of its track and movie too.

std::uint32_t GetMediaSeed(Media media);
void BumpMediaSeed(Media media);

}  // extern "C"
