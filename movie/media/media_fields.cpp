// What media say about themselves.
#include <climits>

#include "foundation/log.h"
#include "kinemo/error_numbers.h"
#include "movie/change.h"
#include "movie/dates.h"
#include "movie/media.h"
#include "movie/records.h"
#include "movie/seeds.h"
#include "movie/valid.h"

namespace {

// An invalid media, or a value equal to the one already there, changes nothing: writing language 5
// over 5 leaves the seeds as they were. A real change is stored first and then goes through
// BumpMediaSeed_priv, so the setters built on this need no bump of their own.
template <typename Value>
void setField(Media media, Value MediaType::*field, Value value) {
  // The validity check has to come first, because the comparison after it already dereferences the
  // media.
  if (!isValid(media) || (**media).*field == value) return;
  (**media).*field = value;
  BumpMediaSeed_priv(media);
}

// For an invalid media the answer is Value{}, that is null, 0 or false. A caller can't tell this
// from a field that really holds such a value.
template <typename Value>
Value getField(Media media, Value MediaType::*field) {
  return isValid(media) ? (**media).*field : Value{};
}

}  // namespace

Track GetMediaTrack_priv(Media media) { return getField(media, &MediaType::track); }
ComponentInstance GetMediaHandler_priv(Media media) { return getField(media, &MediaType::handler); }
TimeScale GetMediaTimeScale_priv(Media media) { return getField(media, &MediaType::timeScale); }
std::int16_t GetMediaLanguage_priv(Media media) { return getField(media, &MediaType::language); }
void SetMediaLanguage_priv(Media media, std::int16_t language) {
  setField(media, &MediaType::language, language);
}
std::int16_t GetMediaQuality_priv(Media media) { return getField(media, &MediaType::quality); }
void SetMediaQuality_priv(Media media, std::int16_t quality) {
  setField(media, &MediaType::quality, quality);
}

// The version is the top byte of the word that also holds the flags. The cast to a signed type
// comes before the shift, so the sign survives: 0x01000002 gives 1, 0xFF000000 gives -1.
std::int32_t GetMediaVersion_priv(Media media) {
  return static_cast<std::int32_t>(getField(media, &MediaType::versionFlags)) >> 24;
}
std::uint32_t GetMediaFlags_priv(Media media) {
  return getField(media, &MediaType::versionFlags) & 0x00FFFFFF;
}
// Bits set in mask are taken from value and the rest stay. With flags 5, value 2 and mask 3 the
// result is 6: bit 4 is kept and the low two bits become 2. A mask within the low 24 bits leaves
// the version byte alone.
void SetMediaFlags_priv(Media media, std::uint32_t value, std::uint32_t mask) {
  if (isValid(media)) (*media)->versionFlags = ((*media)->versionFlags & ~mask) | (value & mask);
}

// The stored time is narrowed to 32 bits before localTime converts it. An invalid media gives a
// plain 0 that has not been converted.
std::uint32_t GetMediaCreationTime_priv(Media media) {
  return isValid(media) ? localTime(static_cast<std::uint32_t>((*media)->creationTime)) : 0;
}
std::uint32_t GetMediaModificationTime_priv(Media media) {
  return isValid(media) ? localTime(static_cast<std::uint32_t>((*media)->modificationTime)) : 0;
}

std::uint32_t GetMediaSeed_priv(Media media) { return getField(media, &MediaType::seed); }

// Media seed, track seed and the movie's change count move together, or not at all while the movie
// has its seeds frozen. The track and movie pointers are followed unchecked, so a valid media must
// already hang in a track that has a movie.
void BumpMediaSeed_priv(Media media) {
  if (!isValid(media)) return;
  Track track = (*media)->track;
  if ((*(*track)->movie)->seedsFrozen) return;
  bumpSeed(&(*media)->seed);
  bumpSeed(&(*track)->seed);
  countChange((*track)->movie);
}

TimeValue64 GetMediaDecodeDuration_priv(Media media) { return getField(media, &MediaType::decodeDuration); }
TimeValue64 GetMediaDisplayStartTime_priv(Media media) {
  return getField(media, &MediaType::displayStartTime);
}
TimeValue64 GetMediaDisplayEndTime_priv(Media media) { return getField(media, &MediaType::displayEndTime); }
// Worked out from the two ends, not stored: a display start of 100 and an end of 700 give 600.
TimeValue64 GetMediaDisplayDuration_priv(Media media) {
  return isValid(media) ? (*media)->displayEndTime - (*media)->displayStartTime : 0;
}
TimeValue64 GetMediaAdvanceDecodeTime_priv(Media media) {
  return getField(media, &MediaType::advanceDecodeTime);
}
bool MediaContainsDisplayOffsets_priv(Media media) { return getField(media, &MediaType::hasDisplayOffsets); }

// The 32-bit view of the decode duration. A media with display offsets still gets an answer, but
// mediaIsReordered is recorded beside it. Without offsets, 3000000000 comes back as 2147483647
// with needs64BitCall recorded, while exactly INT_MAX passes without an error.
TimeValue GetMediaDuration_priv(Media media) {
  if (!isValid(media)) return 0;
  const TimeValue64 duration = (*media)->decodeDuration;
  if ((*media)->hasDisplayOffsets) {
    RSetMoviesError_priv(mediaIsReordered);
  } else if (duration > INT_MAX) {
    RSetMoviesError_priv(needs64BitCall);
    return INT_MAX;
  }
  return static_cast<TimeValue>(duration);
}

// The call is logged before the media is checked, so even a call with an invalid media leaves a
// line. Media with display offsets are refused, since one number can't describe their boundaries.
// For the others, 600 makes both decoding and display run from 0 to 600, which agrees with
// hasDisplayOffsets being false.
OSErr SetMediaDuration_priv(Media media, TimeValue duration) {
  logTrouble("Kinemo: SetMediaDuration() shouldn't be called");
  if (!isValid(media)) return invalidMedia;
  if ((*media)->hasDisplayOffsets) {
    return recorded(mediaIsReordered);
  }
  MediaType& record = **media;
  record.duration = record.decodeDuration = record.displayEndTime = duration;
  record.displayStartTime = record.advanceDecodeTime = 0;
  return noErr;
}

OSErr SetMediaBoundaryTimes_priv(Media media, TimeValue64 decodeDuration, TimeValue64 displayStartTime,
                                 TimeValue64 displayEndTime, TimeValue64 advanceDecodeTime,
                                 bool hasDisplayOffsets) {
  if (!isValid(media)) return invalidMedia;
  // Without display offsets, display must start at 0, the advance must be 0 and display must end
  // where decoding does. Values that break this, such as a decode duration of 600 with a display
  // end of 640, are logged and stored all the same.
  if (!hasDisplayOffsets &&
      (displayStartTime != 0 || advanceDecodeTime != 0 || displayEndTime != decodeDuration)) {
    logTrouble("KM Assert: Media, setting nonZeroDisplayOffsets==false with inconsistent values");
    if (displayEndTime != decodeDuration) {
      logTrouble("KM Assert: Media, decodeDuration (%ld) != displayEndTime (%ld)",
                 static_cast<long>(static_cast<std::int32_t>(decodeDuration)),
                 static_cast<long>(static_cast<std::int32_t>(displayEndTime)));
    }
  }
  MediaType& record = **media;
  // The field duration repeats decodeDuration, here as in SetMediaDuration_priv; whoever changes
  // one must change the other.
  record.duration = record.decodeDuration = decodeDuration;
  record.displayStartTime = displayStartTime;
  record.displayEndTime = displayEndTime;
  record.advanceDecodeTime = advanceDecodeTime;
  record.hasDisplayOffsets = hasDisplayOffsets;
  return noErr;
}

// A null pointer skips that value, so callers may ask for just what they need. With an invalid
// media the outputs are not touched.
OSErr GetMediaBoundaryTimes_priv(Media media, TimeValue64* decodeDuration, TimeValue64* displayStartTime,
                                 TimeValue64* displayEndTime, TimeValue64* advanceDecodeTime,
                                 bool* hasDisplayOffsets) {
  if (!isValid(media)) return invalidMedia;
  const MediaType& record = **media;
  if (decodeDuration) *decodeDuration = record.decodeDuration;
  if (displayStartTime) *displayStartTime = record.displayStartTime;
  if (displayEndTime) *displayEndTime = record.displayEndTime;
  if (advanceDecodeTime) *advanceDecodeTime = record.advanceDecodeTime;
  if (hasDisplayOffsets) *hasDisplayOffsets = record.hasDisplayOffsets;
  return noErr;
}
