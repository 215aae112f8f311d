// What other programs are given to play where a track shows nothing, and its texts, which are all there.
#include <algorithm>
#include <cstring>

#include "editing/black_h264.h"
#include "editing/editing.h"
#include "editing/empty_samples.h"
#include "editing/media_copy.h"
#include "editing/parameter_sets.h"
#include "editing/sample_times.h"
#include "host/counting.h"
#include "host/fixed.h"
#include "host/grevel/transfer.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/error_numbers.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/own_plug_ins/sample_table_entries.h"
#include "kinemo/sample_table.h"
#include "kinemo/sound_descriptions.h"
#include "movie/edits.h"
#include "movie/media.h"
#include "movie/media_samples.h"
#include "movie/records.h"
#include "movie/shown_moments.h"
#include "movie/time_scale.h"
#include "movie/valid.h"

namespace {

// A text on a ground of its own would cover the picture although there is nothing to read.
bool coversOthers(Media text) {
  std::int32_t mode = 0;
  RGBColor color{};
  if (!((*(*text)->track)->versionFlags & trackEnabled)) return false;
  return MediaGetGraphicsMode((*text)->handler, &mode, &color) != noErr ||
         (mode & ~ditherMode) != transparentMode;
}

// How long a track shows nothing: altogether, and at least and at most before it goes on.
struct Gaps {
  TimeValue64 all = 0;
  TimeValue shortest = INT32_MAX, longest = 0;
};
Gaps gapsOf(Track track) {
  Gaps gaps;
  bool hasBegun = false;
  for (std::int32_t i = 0; i < (*track)->edits.count; ++i) {
    const TrackEditEntry& edit = trackEdits(track)[i];
    hasBegun = hasBegun || edit.mediaTime >= 0;
    if (edit.mediaTime >= 0) continue;
    gaps.all += edit.trackDuration;
    if (!hasBegun) continue;
    gaps.shortest = std::min(gaps.shortest, edit.trackDuration);
    gaps.longest = std::max(gaps.longest, edit.trackDuration);
  }
  return gaps;
}

std::int64_t sizeOfData(ComponentInstance mediaHandler, std::int16_t index) {
  ComponentInstance data = nullptr;
  std::int64_t size = 0;
  const bool isThere = MediaGetDataHandler(mediaHandler, index, &data) == noErr &&
                       DataHOpenForRead(data) == noErr && DataHGetFileSize64(data, &size) == noErr;
  return isThere ? size : 0;
}

bool changesSpeed(Track track) {
  const TrackEditEntry* const edits = trackEdits(track);
  return std::any_of(edits, edits + (*track)->edits.count, [](const TrackEditEntry& edit) {
    return edit.mediaTime >= 0 && edit.mediaRate != 0 && edit.mediaRate != fixedOne;
  });
}

}  // namespace

// Damaged films claim to show millions of texts, without data or all with the same.
bool MediaCopy::claimsTexts() const {
  constexpr std::int64_t few = 1000, smallest = 2;
  const Track track = (*from_)->track;
  std::int64_t texts = 0, possible = few;
  for (const EditPiece& edit : editsBetween(track, 0, (*track)->duration)) {
    Needed needed{};
    if (edit.mediaTime >= 0 && findNeeded(edit.mediaTime, edit.mediaEnd, &needed) == noErr)
      texts += needed.last - needed.first + 1;
  }
  std::int16_t count = 0;
  if (texts > possible) MediaGetDataRefBlobCount((*from_)->handler, &count);
  for (const std::int16_t index : upTo(count)) possible += sizeOfData((*from_)->handler, index) / smallest;
  return texts > possible;
}

bool MediaCopy::writesTexts() const {
  if (!isWhole_ || claimsTexts_ || !isMedia(from_) || !isMedia(to_) || !isText((*to_)->mediaType))
    return false;
  return (*from_)->handler && (*from_)->displayEndTime > (*from_)->displayStartTime;
}

// Data of the destination that the source does not have.
OSErr MediaCopy::addBytes(const std::string& bytes, std::int16_t index, std::int64_t* place) {
  const auto size = static_cast<std::uint32_t>(bytes.size());
  if (place_) {
    *place = *place_;
    *place_ += size;
    return noErr;
  }
  OwnedHandle data;
  OSErr error = QRMemPtrToHand(bytes.data(), data.out(), static_cast<Size>(size));
  if (error != noErr) return error;
  const HandleLock lock(data);
  ComponentInstance to = nullptr;
  error = static_cast<OSErr>(MediaGetDataHandler((*to_)->handler, index, &to));
  return error == noErr ? append(to, data, size, place) : error;
}

OSErr MediaCopy::addGap(const PieceLength& length, bool startsInside, TimeValue64* mediaTime) {
  *mediaTime = -1;
  playedUntil_ = -1;
  if (!isForOthers_ || length.piece <= 0 || !isMedia(from_) || !isMedia(to_)) return noErr;
  if (writesTexts() && !coversOthers(from_)) {
    const OSErr error = startsInside && addedEnd_ >= 0 ? OSErr{noErr} : addEmptyText(length.left);
    return error == noErr ? playAdded(length, mediaTime) : error;
  }
  if ((*to_)->mediaType != 'soun' || (*from_)->timeScale != (*to_)->timeScale) return noErr;
  if (startsInside) return addedEnd_ >= 0 ? playAdded(length, mediaTime) : noErr;
  addedPlayed_ = addedEnd_ = -1;
  if (copied_.empty()) return noErr;
  const OSErr error = addSilence(length.left);
  return error == noErr && addedEnd_ >= 0 ? playAdded(length, mediaTime) : error;
}

OSErr MediaCopy::addSample(SampleDescriptionHandle description, std::int64_t place, std::uint32_t size,
                           TimeValue64 duration, TimeValue64 delay, TimeValue64* time) {
  Owned<KMSampleTable> table;
  OSErr error = KMSampleTableCreateMutable(nullptr, (*to_)->timeScale, nullptr, table.out());
  if (error == noErr) error = KMSampleTableAddEntry(table, place, size, duration, delay, 1, 0, nullptr);
  if (error == noErr) error = addTable(description, table, time);
  if (error == noErr) closeStretch();
  return error;
}

OSErr MediaCopy::addEmptyText(TimeValue64 duration) {
  OSErr error = noErr;
  const OwnedHandle owned(QRMemNewHandle(0, &error));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  if (error == noErr) error = GetMediaSampleDescription_priv(from_, 1, description);
  if (error == noErr) error = chooseDataRef(description);
  constexpr std::uint32_t size = 2;  // of the length that a text begins with
  std::int64_t place = 0;
  if (error == noErr) error = addBytes(std::string(size, '\0'), (*description)->dataRefIndex, &place);
  addedPlayed_ = -1;
  if (error == noErr) error = addSample(description, place, size, duration, 0, &addedPlayed_);
  addedEnd_ = error == noErr ? addedPlayed_ + duration : -1;
  return error;
}

OSErr MediaCopy::addText(std::int32_t sample, TimeValue64 duration) {
  const ComponentInstance from = (*from_)->handler;
  TimeValue64 time = 0, there = -1;
  auto error = static_cast<OSErr>(MediaSampleNumToDecodeTime(from, sample, &time, nullptr));
  const OwnedHandle owned(error == noErr ? QRMemNewHandle(0, &error) : nullptr);
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  Owned<KMSampleTable> table;
  if (error == noErr)
    error = static_cast<OSErr>(
        MediaCopyMutableSampleTable(from, &time, nullptr, owned, nullptr, 1, nullptr, 1, table.out()));
  if (error == noErr && KMSampleTableGetNumberOfEntries(table) != 1) error = noSuchSample;
  if (error != noErr) return error;
  const std::int16_t fromIndex = std::max<std::int16_t>((*description)->dataRefIndex, 1);
  error = chooseDataRef(description);
  if (error == noErr) error = copyData(fromIndex, description, table);
  KMSampleTableEntry entry{};
  if (error == noErr) error = KMSampleTableCopyEntries(table, 1, 1, &entry);
  if (error == noErr) error = addSample(description, entry.dataOffset, entry.dataSize, duration, 0, &there);
  if (error != noErr) return error;
  if (addedPlayed_ < 0) addedPlayed_ = there;
  addedEnd_ = there + duration;
  return noErr;
}

OSErr MediaCopy::addTexts(const EditPiece& piece, const PieceLength& length, TimeValue64* mediaTime) {
  *mediaTime = -1;
  const Track track = (*from_)->track;
  const auto inMedia = [&](TimeValue64 moment) {
    return convertedToScale(moment, (*(*track)->movie)->timeScale, (*to_)->timeScale);
  };
  // The last text can go on in this edit. Then it is there already.
  if (addedEnd_ < 0 || textsUntil_ < piece.start) {
    addedPlayed_ = addedEnd_ = -1;
    textsUntil_ = piece.start;
  }
  while (textsUntil_ < TimeValue64{piece.start} + piece.left) {
    const ShownByTrack text = ::shownAt(track, textsUntil_);
    if (text.sample == 0) return noSuchSample;
    const TimeValue64 duration = inMedia(text.moments.end) - inMedia(textsUntil_);
    textsUntil_ = text.moments.end;
    if (duration <= 0) continue;
    if (const OSErr error = addText(text.sample, duration)) return error;
  }
  return addedEnd_ < 0 ? noErr : playAdded(length, mediaTime);
}

// The texts of an edit are there, in however many pieces it comes.
OSErr MediaCopy::playAdded(const PieceLength& length, TimeValue64* mediaTime) {
  *mediaTime = std::min(addedPlayed_, addedEnd_ - 1);
  addedPlayed_ += length.piece;
  return noErr;
}

OSErr MediaCopy::beginWhole() {
  isWhole_ = isForOthers_;
  if (!isForOthers_ || !isMedia(from_) || !isMedia(to_)) return noErr;
  hasSeveralEncoders_ = !hasOneEncoder(from_);
  if (!(*from_)->handler || (*from_)->displayEndTime <= (*from_)->displayStartTime) return noErr;
  const bool hasPictures = (*to_)->mediaType == 'vide';
  claimsTexts_ = writesTexts() && claimsTexts();
  OSErr error = noErr;
  // What is played faster or slower, and each text, gets times of its own, and a media can count in whole pictures.
  constexpr TimeScale fine = 600;
  const TimeScale unit = (*to_)->timeScale;
  if (unit < fine && (writesTexts() || (hasPictures && changesSpeed((*from_)->track))))
    error = SetMediaTimeScale_priv(to_, (fine + unit - 1) / unit * unit);
  if (error == noErr && hasPictures) error = findLongestLead();
  const Gaps gaps = gapsOf((*from_)->track);
  const auto inMedia = [&](TimeValue64 time) {
    return convertedToScale(time, (*(*(*from_)->track)->movie)->timeScale, (*to_)->timeScale);
  };
  if (error == noErr && hasPictures && gaps.longest > 0)
    return addBlack(inMedia(gaps.shortest), std::max<TimeValue64>(inMedia(gaps.longest), 1));
  if (error != noErr || gaps.all == 0 || !writesTexts() || !coversOthers(from_)) return error;
  // Others let the last text end with the media, which has to be as long as the track.
  error = addEmptyText(std::max<TimeValue64>(inMedia(gaps.all), 1));
  addedPlayed_ = addedEnd_ = -1;
  return error;
}

OSErr MediaCopy::addBlack(TimeValue64 shortest, TimeValue64 longest) {
  OSErr error = noErr;
  const OwnedHandle owned(QRMemNewHandle(0, &error));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  if (error == noErr) error = GetMediaSampleDescription_priv(from_, 1, description);
  if (error != noErr || QRMemGetHandleSize(owned) < Size{sizeof(ImageDescription)}) return error;
  std::int64_t size = 0, place = 0;
  if (MediaSTGetSizeOfSamples64((*from_)->handler, 1, 1, &size) != noErr || size <= 0 || size > INT32_MAX)
    return noErr;
  const std::string black =
      blackPictureOf(reinterpret_cast<ImageDescriptionHandle>(Handle{owned}), static_cast<std::size_t>(size));
  if (black.empty()) return noErr;
  error = chooseDataRef(description);
  if (error == noErr) error = addBytes(black, (*description)->dataRefIndex, &place);
  // It has to appear within each gap, however others round, and so all pictures as soon after they are decoded: else
  // the black one would come before the last picture in front of a gap.
  lead_ = std::min(lead_, shortest * 7 / 8);
  TimeValue64 time = -1;
  return error == noErr
             ? addSample(description, place, static_cast<std::uint32_t>(black.size()), longest, lead_, &time)
             : error;
}

void MediaCopy::findBreak(std::int32_t first, Break* found) const {
  if ((*to_)->mediaType != 'vide' || !(*from_)->hasDisplayOffsets) return;
  TimeValue64 time = 0;
  Size size = 0;
  OSErr error = noErr;
  found->description.reset(QRMemNewHandle(0, &error));
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{found->description});
  const auto read = [&](void* data, Size room) {
    return GetMediaSample2_priv(from_, data, room, &size, time, nullptr, nullptr, nullptr,
                                reinterpret_cast<SampleDescriptionHandle>(description), nullptr, 1, nullptr,
                                nullptr);
  };
  if (error != noErr || MediaSampleNumToDecodeTime((*from_)->handler, first, &time, nullptr) != noErr ||
      read(nullptr, 0) != noErr || (*description)->codec != 'avc1')
    return;
  constexpr Size largest = 1 << 26;  // damaged films claim more
  if (size <= 0 || size > largest) return;
  OwnedHandle settings;
  std::string frame(static_cast<std::size_t>(size), '\0');
  if (GetImageDescriptionExtension(description, settings.out(), 'avcC', 1) != noErr ||
      read(frame.data(), size) != noErr)
    return;
  const std::string_view known(*Handle{settings}, static_cast<std::size_t>(QRMemGetHandleSize(settings)));
  constexpr std::uint32_t number = 98;  // the one for gaps may come before it
  if (!beginsAnewInH264(frame, known)) found->picture = blackPictureOfH264(known, number);
}

OSErr MediaCopy::addBreak(const Break& found, std::int32_t first, const Change& change) {
  const ComponentInstance from = (*from_)->handler;
  TimeValue64 decoded = 0, keyAppears = 0;
  auto error = static_cast<OSErr>(MediaSampleNumToDecodeTime(from, first, &decoded, nullptr));
  if (error == noErr)
    error = static_cast<OSErr>(MediaSampleNumToDisplayTime(from, first, &keyAppears, nullptr));
  if (error != noErr) return error;
  // The pictures behind a key frame may be shown before it.
  TimeValue64 appears = keyAppears, next = 0;
  while (MediaSampleNumToDisplayTime(from, ++first, &next, nullptr) == noErr && next < keyAppears)
    appears = std::min(appears, next);
  // It is shown for no longer than it takes to decode: how long the clip's last picture stays follows from both.
  const auto there = [&](TimeValue64 time) {
    return retimed(time, (*from_)->timeScale, (*to_)->timeScale, change.speed);
  };
  const TimeValue64 delay = std::max<TimeValue64>(there(appears) - there(decoded) + change.delay, 0);
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{found.description});
  std::int64_t place = 0;
  TimeValue64 time = -1;
  error = chooseDataRef(description);
  if (error == noErr) error = addBytes(found.picture, (*description)->dataRefIndex, &place);
  return error == noErr ? addSample(description, place, static_cast<std::uint32_t>(found.picture.size()), 1,
                                    delay, &time)
                        : error;
}

OSErr MediaCopy::addSilence(TimeValue64 duration) {
  addedPlayed_ = addedEnd_ = -1;
  OSErr error = noErr;
  const OwnedHandle owned(QRMemNewHandle(0, &error));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  if (error == noErr) error = GetMediaSampleDescription_priv(from_, 1, description);
  if (error != noErr) return error;
  const SilentSample silence =
      silenceOf(reinterpret_cast<SoundDescriptionHandle>(Handle{owned}), (*to_)->timeScale);
  // Damaged films claim to have gaps of years.
  constexpr TimeValue64 mostSeconds = 1 << 16;
  const TimeValue64 second = (*to_)->timeScale;
  if (silence.duration == 0 || silence_.filled + duration > mostSeconds * second) return noErr;
  silence_.filled += duration;

  // The same second again and again. A packet still plays the end of the one before it, so silence is played from its
  // second packet on.
  const TimeValue64 each = silence.duration, ending = each > 1 ? each : 0;
  const TimeValue64 needed = (ending + duration + each - 1) / each,
                    most = std::max<TimeValue64>(second / each, 1);
  error = chooseDataRef(description);
  if (error == noErr && silence_.samples < std::min(needed, most)) {
    silence_.samples = std::min(needed, most);
    std::string bytes;
    for (TimeValue64 i = 0; i < silence_.samples; ++i) bytes += silence.bytes;
    error = addBytes(bytes, (*description)->dataRefIndex, &silence_.offset);
  }
  Owned<KMSampleTable> table;
  if (error == noErr) error = KMSampleTableCreateMutable(nullptr, (*to_)->timeScale, nullptr, table.out());
  for (TimeValue64 left = needed; error == noErr && left > 0; left -= silence_.samples) {
    const auto count = static_cast<std::uint32_t>(std::min(left, silence_.samples));
    error = KMSampleTableAddEntry(table, silence_.offset,
                                  count * static_cast<std::uint32_t>(silence.bytes.size()), each, 0, count, 0,
                                  nullptr);
  }
  if (error == noErr) error = addTable(description, table, &addedPlayed_);
  if (error != noErr) return error;
  addedPlayed_ += ending;
  addedEnd_ = addedPlayed_ + duration;
  closeStretch();
  return noErr;
}
