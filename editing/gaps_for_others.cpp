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
  // A disabled track covers nothing. A handler that cannot tell its mode counts as covering, and
  // dithering is masked out, since transparent text stays transparent with it.
  std::int32_t mode = 0;
  RGBColor color{};
  if (!((*(*text)->track)->versionFlags & trackEnabled)) return false;
  return MediaGetGraphicsMode((*text)->handler, &mode, &color) != noErr ||
         (mode & ~ditherMode) != transparentMode;
}

// How long a track shows nothing, altogether.
TimeValue64 gapsOf(Track track) {
  TimeValue64 all = 0;
  for (std::int32_t i = 0; i < (*track)->edits.count; ++i) {
    const TrackEditEntry& edit = trackEdits(track)[i];
    // A negative media time marks an empty edit. Durations of 100 and 50 with -1 around one of 300
    // with 0 give 150, in the movie's time scale.
    if (edit.mediaTime < 0) all += edit.trackDuration;
  }
  return all;
}

}  // namespace

bool MediaCopy::writesTexts() const {
  if (!isWhole_ || !isMedia(from_) || !isMedia(to_) || !isText((*to_)->mediaType)) return false;
  return (*from_)->handler && (*from_)->displayEndTime > (*from_)->displayStartTime;
}

// When this returns noErr with -1 in `mediaTime`, the gap stays an empty edit. Otherwise something
// was added for the whole gap, `length.left`, and `length.piece` of it is played now. Text gets an
// empty sample unless it covers others, and sound gets silence if both media count in the same
// scale.
OSErr MediaCopy::addGap(const PieceLength& length, bool startsInside, TimeValue64* mediaTime) {
  *mediaTime = -1;
  playedUntil_ = -1;
  if (!isForOthers_ || length.piece <= 0 || !isMedia(from_) || !isMedia(to_)) return noErr;
  if (writesTexts() && !coversOthers(from_)) {
    // A piece from inside a gap plays on in the empty text that its first piece added. Only if
    // there is none is one added for what is left.
    const OSErr error = startsInside && addedEnd_ >= 0 ? OSErr{noErr} : addEmptyText(length.left);
    return error == noErr ? playAdded(length, mediaTime) : error;
  }
  if ((*to_)->mediaType != 'soun' || (*from_)->timeScale != (*to_)->timeScale) return noErr;
  // Sound is not begun in the middle of a gap: without silence from an earlier piece, the rest
  // stays empty too.
  if (startsInside) return addedEnd_ >= 0 ? playAdded(length, mediaTime) : noErr;
  addedPlayed_ = addedEnd_ = -1;
  if (copied_.empty()) return noErr;
  const OSErr error = addSilence(length.left);
  return error == noErr && addedEnd_ >= 0 ? playAdded(length, mediaTime) : error;
}

// Makes a table of one entry with one sample, so that a single sample goes into the media through
// addTable as well. `time` receives where it begins there.
OSErr MediaCopy::addSample(SampleDescriptionHandle description, std::int64_t place, std::uint32_t size,
                           TimeValue64 duration, TimeValue64 delay, TimeValue64* time) {
  Owned<KMSampleTable> table;
  OSErr error = KMSampleTableCreateMutable(nullptr, (*to_)->timeScale, nullptr, table.out());
  if (error == noErr) error = KMSampleTableAddEntry(table, place, size, duration, delay, 1, 0, nullptr);
  if (error == noErr) error = addTable(description, table, time);
  if (error == noErr) closeStretch();
  return error;
}

// Adds one sample for the whole duration, with the description of the source's first one. Its two
// zero bytes are a text length of 0.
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
  // The -1 after a failure tells addGap and addTexts that nothing is there to be played.
  addedEnd_ = error == noErr ? addedPlayed_ + duration : -1;
  return error;
}

// Copies one sample of the source and gives it a new duration, which is how long it is to be seen
// and not how long it lasts in its own media.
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
  // The table was asked for one sample at most, and with none there would be no entry to copy
  // below.
  if (error == noErr && KMSampleTableGetNumberOfEntries(table) != 1) error = noSuchSample;
  if (error != noErr) return error;
  // Has to be read before chooseDataRef, which sets the description up for the copy, while
  // copyData still needs to know where the bytes come from. An index below 1 counts as 1.
  const std::int16_t fromIndex = std::max<std::int16_t>((*description)->dataRefIndex, 1);
  error = chooseDataRef(description);
  if (error == noErr) error = copyData(fromIndex, description, table);
  KMSampleTableEntry entry{};
  if (error == noErr) error = KMSampleTableCopyEntries(table, 1, 1, &entry);
  if (error == noErr) error = addSample(description, entry.dataOffset, entry.dataSize, duration, 0, &there);
  if (error != noErr) return error;
  // Only the first text of a run sets the beginning, while each one moves the end. So a run is
  // played as one stretch, from its first text to its last.
  if (addedPlayed_ < 0) addedPlayed_ = there;
  addedEnd_ = there + duration;
  return noErr;
}

// Goes through the edit from one shown text to the next and adds each. `textsUntil_` is the moment
// of the track up to which this is done. It can lie behind the end of the edit, when the last text
// lasts longer, and the next edit then starts from there.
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
    // Both ends are converted, and not the difference, so that rounding does not add up: texts
    // from 0 to 100 and from 100 to 250 together get exactly what 0 to 250 gets.
    const TimeValue64 duration = inMedia(text.moments.end) - inMedia(textsUntil_);
    textsUntil_ = text.moments.end;
    // A text shorter than one unit of the media is left out. The moment has moved on already, so
    // the loop does not stay at it.
    if (duration <= 0) continue;
    if (const OSErr error = addText(text.sample, duration)) return error;
  }
  return addedEnd_ < 0 ? noErr : playAdded(length, mediaTime);
}

// The texts of an edit are there, in however many pieces it comes.
OSErr MediaCopy::playAdded(const PieceLength& length, TimeValue64* mediaTime) {
  *mediaTime = std::min(addedPlayed_, addedEnd_ - 1);
  // The next piece goes on from here. If `addedPlayed_` has come up to `addedEnd_`, both being 500
  // for example, the piece gets 499 and so still begins within what was added.
  addedPlayed_ += length.piece;
  return noErr;
}

// Has to set `isWhole_` first, because writesTexts asks for it.
OSErr MediaCopy::beginWhole() {
  isWhole_ = isForOthers_;
  if (!writesTexts()) return noErr;
  OSErr error = noErr;
  // Each text gets times of its own, and a media can count in whole pictures.
  constexpr TimeScale fine = 600;
  const TimeScale unit = (*to_)->timeScale;
  // Takes the first multiple of the old scale that is not below 600, so that times in the old one
  // stay exact: 25 becomes 600, and 250 becomes 750.
  if (unit < fine) error = SetMediaTimeScale_priv(to_, (fine + unit - 1) / unit * unit);
  const TimeValue64 gaps = gapsOf((*from_)->track);
  // Texts that cover nothing need no filling here, as addGap gives each of their gaps an empty
  // text.
  if (error != noErr || gaps == 0 || !coversOthers(from_)) return error;
  // Others let the last text end with the media, which has to be as long as the track.
  const TimeScale scale = (*(*(*from_)->track)->movie)->timeScale;
  // One empty text as long as all gaps together, and at least 1, as a short gap can round to 0.
  error = addEmptyText(std::max<TimeValue64>(convertedToScale(gaps, scale, (*to_)->timeScale), 1));
  // This text only makes the media longer. Were it remembered, the first edit could take it for
  // its own and play it.
  addedPlayed_ = addedEnd_ = -1;
  return error;
}

// On success `addedPlayed_` and `addedEnd_` enclose the silence. If they are still -1 after noErr,
// none was made and the gap stays empty.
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
  // The limit holds for all gaps of this copy together and not for each one: at 48000 units a
  // second they may come to 3145728000.
  if (silence.duration == 0 || silence_.filled + duration > mostSeconds * second) return noErr;
  silence_.filled += duration;

  // The same second again and again. A packet still plays the end of the one before it, so silence is played from its
  // second packet on.
  const TimeValue64 each = silence.duration, ending = each > 1 ? each : 0;
  // Rounds up to whole packets, with one more in front that is not played. With 1024 units a
  // packet at 48000 a second, a gap of 48000 needs 49024 / 1024, so 48 packets, while at most 46
  // are stored.
  const TimeValue64 needed = (ending + duration + each - 1) / each,
                    most = std::max<TimeValue64>(second / each, 1);
  error = chooseDataRef(description);
  // Bytes are written only when the stored run is too short for this gap. Later gaps that need no
  // more use the same ones.
  if (error == noErr && silence_.samples < std::min(needed, most)) {
    silence_.samples = std::min(needed, most);
    std::string bytes;
    for (TimeValue64 i = 0; i < silence_.samples; ++i) bytes += silence.bytes;
    error = addBytes(bytes, (*description)->dataRefIndex, &silence_.offset);
  }
  Owned<KMSampleTable> table;
  if (error == noErr) error = KMSampleTableCreateMutable(nullptr, (*to_)->timeScale, nullptr, table.out());
  // Every entry begins at the same offset: 48 packets with 46 stored become entries of 46 and 2.
  for (TimeValue64 left = needed; error == noErr && left > 0; left -= silence_.samples) {
    const auto count = static_cast<std::uint32_t>(std::min(left, silence_.samples));
    error = KMSampleTableAddEntry(table, silence_.offset,
                                  count * static_cast<std::uint32_t>(silence.bytes.size()), each, 0, count, 0,
                                  nullptr);
  }
  if (error == noErr) error = addTable(description, table, &addedPlayed_);
  if (error != noErr) return error;
  // Leaves out the first packet: of 48 with 1024 units each, 48128 units remain, enough for a gap
  // of 48000.
  addedPlayed_ += ending;
  addedEnd_ = addedPlayed_ + duration;
  closeStretch();
  return noErr;
}
