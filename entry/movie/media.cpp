/*
 * Creates, disposes of and describes a media by forwarding each call through enter to its _priv
 * counterpart. Plain properties come back as return values, while the boundary times can also be
 * read or written as one group. No state is kept here, so two getters called in a row are separate
 * trips through enter and not one snapshot.
 */
#include "kinemo/media.h"
#include "entry/enter.h"
#include "movie/media.h"

Media NewTrackMedia(Track track, OSType type, TimeScale timeScale, Handle dataRef, OSType dataRefType) {
  return enter(NewTrackMedia_priv, track, type, timeScale, dataRef, dataRefType);
}
void DisposeTrackMedia(Media media) { return enter(DisposeTrackMedia_priv, media); }
Track GetMediaTrack(Media media) { return enter(GetMediaTrack_priv, media); }
ComponentInstance GetMediaHandler(Media media) { return enter(GetMediaHandler_priv, media); }
TimeScale GetMediaTimeScale(Media media) { return enter(GetMediaTimeScale_priv, media); }
std::uint32_t GetMediaCreationTime(Media media) { return enter(GetMediaCreationTime_priv, media); }
std::uint32_t GetMediaModificationTime(Media media) { return enter(GetMediaModificationTime_priv, media); }
std::int16_t GetMediaLanguage(Media media) { return enter(GetMediaLanguage_priv, media); }
void SetMediaLanguage(Media media, std::int16_t language) {
  return enter(SetMediaLanguage_priv, media, language);
}
std::int16_t GetMediaQuality(Media media) { return enter(GetMediaQuality_priv, media); }
void SetMediaQuality(Media media, std::int16_t quality) {
  return enter(SetMediaQuality_priv, media, quality);
}
TimeValue64 GetMediaDecodeDuration(Media media) { return enter(GetMediaDecodeDuration_priv, media); }
TimeValue64 GetMediaDisplayStartTime(Media media) { return enter(GetMediaDisplayStartTime_priv, media); }
TimeValue64 GetMediaDisplayEndTime(Media media) { return enter(GetMediaDisplayEndTime_priv, media); }
TimeValue64 GetMediaDisplayDuration(Media media) { return enter(GetMediaDisplayDuration_priv, media); }
TimeValue64 GetMediaAdvanceDecodeTime(Media media) { return enter(GetMediaAdvanceDecodeTime_priv, media); }
bool MediaContainsDisplayOffsets(Media media) { return enter(MediaContainsDisplayOffsets_priv, media); }
// Returns a TimeValue where the decode and display getters above return TimeValue64. As a measure
// of the narrower range, a signed 32-bit count at 90000 units per second ends after about 23,861
// seconds, or 6.6 hours.
TimeValue GetMediaDuration(Media media) { return enter(GetMediaDuration_priv, media); }
// Four neighbouring parameters are all TimeValue64, so the compiler cannot catch a wrong order.
// GetMediaBoundaryTimes uses the same order, so its results can be passed back here as they stand.
OSErr SetMediaBoundaryTimes(Media media, TimeValue64 decodeDuration, TimeValue64 displayStartTime,
                            TimeValue64 displayEndTime, TimeValue64 advanceDecodeTime,
                            bool hasDisplayOffsets) {
  return enter(SetMediaBoundaryTimes_priv, media, decodeDuration, displayStartTime, displayEndTime,
               advanceDecodeTime, hasDisplayOffsets);
}
OSErr GetMediaBoundaryTimes(Media media, TimeValue64* decodeDuration, TimeValue64* displayStartTime,
                            TimeValue64* displayEndTime, TimeValue64* advanceDecodeTime,
                            bool* hasDisplayOffsets) {
  return enter(GetMediaBoundaryTimes_priv, media, decodeDuration, displayStartTime, displayEndTime,
               advanceDecodeTime, hasDisplayOffsets);
}
OSErr SetMediaDuration(Media media, TimeValue duration) {
  return enter(SetMediaDuration_priv, media, duration);
}
std::uint32_t GetMediaSeed(Media media) { return enter(GetMediaSeed_priv, media); }
// Returns nothing; call GetMediaSeed to learn the value afterwards.
void BumpMediaSeed(Media media) { return enter(BumpMediaSeed_priv, media); }
