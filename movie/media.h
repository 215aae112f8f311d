// Media inside the library. The calls that clients have too are described in kinemo/media.h.
#pragma once

#include "kinemo/media.h"
#include "kinemo/movie_atoms.h"
#include "kinemo/types.h"

Media NewTrackMedia_priv(Track track, OSType type, TimeScale timeScale, Handle dataRef, OSType dataRefType);
void DisposeTrackMedia_priv(Media media);

// A media that takes over its handler's description, or that shares the samples of another media of the same
// movie (flag 0x1). Both may be NULL. The result goes to `error`.
Media NewTrackMediaLocal_priv(Track track, OSType type, TimeScale timeScale, Handle dataRef,
                              OSType dataRefType, OSErr* error, const HandlerDescription* description,
                              Media cloneSource, std::uint32_t cloneFlags);
// The media and its handler, without time scale and not yet told of its movie. The result is recorded when
// `error` is NULL. A type of 0 gives a media without a handler.
Media PrivateNewTrackMedia_priv(Track track, OSType type, Handle dataRef, OSType dataRefType, OSErr* error,
                                const HandlerDescription* description, Media cloneSource,
                                std::uint32_t cloneFlags);
// Frees the media; its track still refers to it then.
void DisposeMedia_priv(Media media);

Track GetMediaTrack_priv(Media media);
ComponentInstance GetMediaHandler_priv(Media media);
TimeScale GetMediaTimeScale_priv(Media media);
std::int32_t GetMediaVersion_priv(Media media);
std::uint32_t GetMediaFlags_priv(Media media);  // without the version
void SetMediaFlags_priv(Media media, std::uint32_t value, std::uint32_t mask);
std::uint32_t GetMediaCreationTime_priv(Media media);
std::uint32_t GetMediaModificationTime_priv(Media media);
std::int16_t GetMediaLanguage_priv(Media media);
void SetMediaLanguage_priv(Media media, std::int16_t language);
std::int16_t GetMediaQuality_priv(Media media);
void SetMediaQuality_priv(Media media, std::int16_t quality);

TimeValue GetMediaDuration_priv(Media media);
[[nodiscard]] OSErr SetMediaDuration_priv(Media media, TimeValue duration);
TimeValue64 GetMediaDecodeDuration_priv(Media media);
TimeValue64 GetMediaDisplayStartTime_priv(Media media);
TimeValue64 GetMediaDisplayEndTime_priv(Media media);
TimeValue64 GetMediaDisplayDuration_priv(Media media);
TimeValue64 GetMediaAdvanceDecodeTime_priv(Media media);
bool MediaContainsDisplayOffsets_priv(Media media);
[[nodiscard]] OSErr SetMediaBoundaryTimes_priv(Media media, TimeValue64 decodeDuration,
                                               TimeValue64 displayStartTime, TimeValue64 displayEndTime,
                                               TimeValue64 advanceDecodeTime, bool hasDisplayOffsets);
[[nodiscard]] OSErr GetMediaBoundaryTimes_priv(Media media, TimeValue64* decodeDuration,
                                               TimeValue64* displayStartTime, TimeValue64* displayEndTime,
                                               TimeValue64* advanceDecodeTime, bool* hasDisplayOffsets);

// Bumping counts for the media, its track and its movie. It does nothing while the movie's seeds are frozen.
std::uint32_t GetMediaSeed_priv(Media media);
void BumpMediaSeed_priv(Media media);
