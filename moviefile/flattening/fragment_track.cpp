#include "moviefile/flattening/fragment_track.h"

#include <algorithm>
#include <cstdlib>

#include "editing/edit_list.h"
#include "editing/editing.h"
#include "host/fixed.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/errors.h"
#include "kinemo/media_samples.h"
#include "kinemo/own_plug_ins/sample_table_entries.h"
#include "movie/edits.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "moviefile/flattening/fragment_file.h"
#include "moviefile/flattening/fragment_log.h"
#include "moviefile/held_files.h"
#include "output/sound_descriptions.h"

namespace {

constexpr int flagsShift = 16;  // stored flags are the upper half of a number

}  // namespace

FragmentTrack::FragmentTrack(Track track, std::uint32_t flags, const FragmentLog& log)
    : track_(track),
      media_((*track)->media && (*(*track)->media)->handler ? (*track)->media : nullptr),
      flags_(flags),
      log_(log) {
  if (media_) findDefaults();
}

void FragmentTrack::findDefaults() {
  const ComponentInstance handler = (*media_)->handler;
  std::int32_t all = 0, sync = 0;
  if (MediaSTGetSampleCount(handler, &all) == noErr && MediaSTNumSyncSamples(handler, &sync) == noErr &&
      all != sync) {
    defaults_.flags = std::uint32_t{sampleIsNotSync} << flagsShift;
  }
  std::uint32_t duration = 0, size = 0;
  if ((*media_)->mediaType == 'soun') {
    const OwnedHandle description(QRMemNewHandle(0));
    SoundBasicProperties properties{};
    if (description && MediaGetSampleDescription(handler, 1, Handle{description}) == noErr &&
        getSoundDescriptionBasicProperties(reinterpret_cast<SoundDescriptionHandle>(Handle{description}),
                                           &properties) == noErr) {
      duration = properties.framesPerPacket;
      size = properties.bytesPerPacket;
    }
  } else if (Samples first; getSamples(0, 1, &first) == noErr) {
    duration = static_cast<std::uint32_t>(first.run.durationPerSample);
    size = first.run.dataSize / first.run.numberOfSamples;
  }
  if (!(flags_ & fragmentNoDefaultDuration)) defaults_.duration = duration;
  if (!(flags_ & fragmentNoDefaultSize)) defaults_.size = size;
}

// The samples from the one on that is decoded at a time.
OSErr FragmentTrack::getSamples(TimeValue64 time, TimeValue64 longest, Samples* samples) const {
  *samples = {};
  Owned<KMSampleTable> table;
  const auto error =
      static_cast<OSErr>(MediaCopyMutableSampleTable((*media_)->handler, &time, &samples->start, nullptr,
                                                     &samples->description, 0, &longest, 1, table.out()));
  if (error != noErr) return error;
  if (KMSampleTableGetNumberOfEntries(table) != 1) return noSuchSample;
  KMSampleTableEntry entry;
  if (const OSErr failure = KMSampleTableCopyEntries(table, 1, 1, &entry)) return failure;
  // A sample without duration would never end, and fragments have 32 bits for it.
  if (entry.decodeDuration <= 0 || entry.decodeDuration > INT32_MAX) return badDuration;
  SampleRefRecord& run = samples->run;
  run = {entry.dataOffset, entry.dataSize, static_cast<std::int32_t>(entry.decodeDuration),
         entry.numberOfSamples, static_cast<std::uint16_t>(entry.sampleFlags)};
  // Samples that can only be taken together count as one: fragments cannot tell of less than a byte.
  std::int32_t quanta = 1;
  if (MediaSTGetSampleQuanta((*media_)->handler, limitedTimeValue(samples->start), &quanta) == noErr &&
      quanta > 1 && run.numberOfSamples % static_cast<std::uint32_t>(quanta) == 0) {
    run.numberOfSamples /= static_cast<std::uint32_t>(quanta);
    run.durationPerSample *= quanta;
  }
  const bool isThere = run.numberOfSamples > 0 && samples->start <= time;
  return isThere && time < samples->firstEnd() ? OSErr{noErr} : OSErr{noSuchSample};
}

// --- Where the initial part ends

bool FragmentTrack::divide(TimeValue initialDuration) {
  pieces_.clear();
  initialEnd_ = (*track_)->duration;
  // Whoever opens fragments adds them at media times of 31 bits. Without them the media can have another
  // scale.
  if (media_ && (*media_)->decodeDuration > INT32_MAX) return false;
  std::vector<Piece> all;
  TimeValue64 time = 0;
  // Without samples there is nothing to play.
  if (media_ && (*media_)->decodeDuration > 0) {
    for (const EditPiece& edit : editsBetween(track_, 0, (*track_)->duration)) {
      const TimeValue64 end = time + edit.trackDuration;
      all.push_back({time, end, edit.mediaTime, edit.mediaEnd, edit.mediaRate});
      time = end;
    }
  }
  while (!all.empty() && all.back().isEmpty()) all.pop_back();
  std::size_t next = 0;
  while (next < all.size() && all[next].end <= initialDuration) ++next;
  if (next == all.size()) return true;

  bool goesOn = false;
  if (all[next].start < initialDuration && !all[next].isEmpty()) {
    const std::size_t split = next;
    const TimeValue64 mediaStart = all[split].mediaStart;
    if (!isPlain(all[split]) || !endInitialPart(initialDuration, all, &next)) return false;
    // What is decoded next must follow what the new media has last.
    goesOn = next == split && std::all_of(all.begin(), all.begin() + static_cast<std::ptrdiff_t>(split),
                                          [&](const Piece& one) { return one.mediaEnd <= mediaStart; });
  } else {
    initialEnd_ = static_cast<TimeValue>(all[next].start);
    while (next > 0 && all[next - 1].isEmpty()) initialEnd_ = static_cast<TimeValue>(all[--next].start);
  }
  for (std::size_t i = next; i < all.size(); ++i) {
    const Piece* before = i > next ? &all[i - 1] : nullptr;
    if (!all[i].isEmpty() && !canBeTold(all[i], before, goesOn && i == next)) return false;
  }
  pieces_.assign(all.begin() + static_cast<std::ptrdiff_t>(next), all.end());
  goTo(0);
  return true;
}

// Samples are shown when they are decoded, and as long as they last.
bool FragmentTrack::isPlain(const Piece& piece) const {
  return !(*media_)->hasDisplayOffsets && (piece.rate == fixedOne || piece.rate == 0);
}

// The sample that is shown last belongs to the initial part as long as the edit shows it.
bool FragmentTrack::endInitialPart(TimeValue initialDuration, std::vector<Piece>& pieces, std::size_t* next) {
  Piece& piece = pieces[*next];
  const TimeValue64 shown = editsBetween(track_, initialDuration - 1, initialDuration).back().mediaEnd;
  Samples samples;
  if (getSamples(std::min(shown, (*media_)->decodeDuration) - 1, 1, &samples) != noErr) return false;
  const TimeValue64 mediaEnd = samples.firstEnd();
  const TimeValue64 length = (mediaEnd - piece.mediaStart) * (*(*track_)->movie)->timeScale;
  const TimeValue64 end = std::max<TimeValue64>(initialDuration, piece.start + length / (*media_)->timeScale);
  if (mediaEnd >= piece.mediaEnd || end >= piece.end) {
    initialEnd_ = static_cast<TimeValue>(piece.end);
    ++*next;
    return true;
  }
  initialEnd_ = static_cast<TimeValue>(end);
  piece.start = end;
  piece.mediaStart = mediaEnd;
  return true;
}

// Fragments only add samples, each of which begins when the one before ends.
bool FragmentTrack::canBeTold(Piece& piece, const Piece* before, bool goesOn) const {
  if (!isPlain(piece)) return false;
  // The last moment of the movie may be longer than what is left of the media.
  const TimeValue64 beyond = piece.mediaEnd - (*media_)->decodeDuration;
  if (beyond > trackToMediaTime(track_, 1, 0) + 1) return false;
  if (beyond > 0) piece.mediaEnd = (*media_)->decodeDuration;
  Samples samples;
  if (piece.mediaStart >= piece.mediaEnd || getSamples(piece.mediaStart, 1, &samples) != noErr) return false;
  const bool follows = before && before->mediaEnd == piece.mediaStart && samples.start == piece.mediaStart;
  return goesOn || follows || samples.run.flags == 0;
}

// --- Sample descriptions

OSErr FragmentTrack::addDescriptions(Media target) {
  descriptions_.clear();
  if (!isMedia(media_) || !target) return noErr;
  std::int32_t count = 0;
  auto error = static_cast<OSErr>(MediaGetSampleDescriptionCount((*media_)->handler, &count));
  for (std::int32_t i = 1; error == noErr && i <= count; ++i) {
    const OwnedHandle owned(QRMemNewHandle(0, &error));
    if (error != noErr) return error;
    error = static_cast<OSErr>(MediaGetSampleDescription((*media_)->handler, i, Handle{owned}));
    if (error != noErr) return error;
    if (QRMemGetHandleSize(owned) < Size{sizeof(SampleDescription)}) return noSuchSampleDescription;
    const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
    const std::int16_t dataRefIndex = std::max<std::int16_t>((*description)->dataRefIndex, 1);
    (*description)->dataRefIndex = 1;
    std::int32_t index = 0;
    error =
        static_cast<OSErr>(MediaSTAddSampleDescription((*target)->handler, Handle{owned}, &index, nullptr));
    descriptions_.push_back({index, dataRefIndex});
  }
  return error;
}

std::int32_t FragmentTrack::newDescription(std::int32_t description) const {
  const auto index = static_cast<std::size_t>(description) - 1;
  return index < descriptions_.size() ? descriptions_[index].newIndex : description;
}

OSErr FragmentTrack::goOnAfter(Track initial) {
  if (!isMedia(media_) || !(*initial)->media) return noErr;
  firstStart_ = firstMedia_ = 0;
  bool isOnePart = false;
  for (const EditPiece& edit : editsBetween(initial, 0, (*initial)->duration)) {
    firstMedia_ = std::max<TimeValue64>(edit.mediaTime, 0);
    isOnePart = edit.mediaTime >= 0 && edit.mediaRate == fixedOne &&
                firstStart_ + edit.trackDuration == (*initial)->duration;
    if (edit.mediaTime >= 0) break;
    firstStart_ += edit.trackDuration;
  }
  const TimeValue64 mediaEnd = (*(*initial)->media)->decodeDuration;
  // It is there that the fragments go on, unless the last sample is cut off or there are more edits.
  const bool isThere = decodedAt(initialEnd_ - 1) <= mediaEnd && mediaEnd <= decodedAt(initialEnd_ + 1);
  position_.decoded = isThere ? mediaEnd : std::max<TimeValue64>(decodedAt(initialEnd_), 0);
  const TimeValue end = (*initial)->duration;
  const TimeValue64 there = (mediaEnd - firstMedia_) * (*(*track_)->movie)->timeScale / (*media_)->timeScale;
  // Some players stop where the edits end. Behind several ones, or a picture that is cut off, the fragments play at
  // other times than the last one says.
  if (!isOnePart || !isThere || firstStart_ + there != end || pieces_.empty()) return noErr;
  const auto more = static_cast<TimeValue>(pieces_.back().end) - end;
  trackEdits(initial)[(*initial)->edits.count - 1].trackDuration += more;
  (*initial)->edits.changed();
  (*initial)->duration += more;
  return editedTrackSegment_priv(initial, end, more);
}

// Readers know the time of a fragment by the track's first edit, whatever others follow in the initial part.
TimeValue64 FragmentTrack::decodedAt(TimeValue64 time) const {
  const TimeValue64 scale = (*(*track_)->movie)->timeScale;
  return firstMedia_ + ((time - firstStart_) * (*media_)->timeScale + scale / 2) / scale;
}

// --- Collecting

void FragmentTrack::goTo(std::size_t piece) {
  position_.piece = piece;
  if (piece == pieces_.size()) return;
  position_.mediaTime = pieces_[piece].mediaStart;
  if (piece > 0 && !pieces_[piece - 1].isEmpty()) return;
  position_.start = pieces_[piece].start;
  position_.added = 0;
}

// Where the track ends for whoever adds up its samples.
TimeValue64 FragmentTrack::toldEnd() const {
  return position_.start + position_.added * (*(*track_)->movie)->timeScale / (*media_)->timeScale;
}

TimeValue64 FragmentTrack::nextTime() const {
  if (position_.piece == pieces_.size()) return INT64_MAX;
  const Piece& piece = pieces_[position_.piece];
  if (piece.isEmpty()) return piece.start;
  const TimeScale scale = (*(*track_)->movie)->timeScale;
  return piece.start + (position_.mediaTime - piece.mediaStart) * scale / (*media_)->timeScale;
}

OSErr FragmentTrack::collect(TimeValue64 end, FragmentFile* file, std::int64_t* place) {
  ++collections_;
  log_.writeDetail("\ttrack %ld, inEndTime =%ld", (*track_)->trackID, end);
  const std::size_t first = runs_.size();
  while (position_.piece < pieces_.size()) {
    const Piece& piece = pieces_[position_.piece];
    if (end <= piece.start) break;
    TimeValue64 late = 0;  // the next piece, when the samples before last longer than the time up to it
    if (piece.isEmpty()) {
      const TimeValue64 gap = piece.end - toldEnd();
      if (gap > 0) runs_.push_back({.duration = static_cast<TimeValue>(gap), .collection = collections_});
      late = std::max<TimeValue64>(-gap, 0);
    } else {
      TimeValue64 mediaEnd = piece.mediaEnd;
      if (end < piece.end) mediaEnd -= trackToMediaTime(track_, piece.end - end, 0);
      if (const OSErr error = collectSamples(piece, mediaEnd)) return error;
      if (position_.mediaTime < piece.mediaEnd) break;
    }
    goTo(position_.piece + 1);
    position_.start += late;
  }
  for (std::size_t i = first; i < runs_.size(); ++i) {
    FragmentRun& run = runs_[i];
    run.place = *place;
    *place += run.size;
    log_.writeDetail("\t\tsampleref i=%ld", i);
    log_.writeDetail("\t\t\tsampleref count=%ld", run.count);
    log_.writeDetail("\t\t\tsampleref flags=%lx", run.flags >> flagsShift);
  }
  return file ? write(first, *file) : OSErr{noErr};
}

// All samples that begin before a time. The first and the last one of an edit last as long as it shows them.
OSErr FragmentTrack::collectSamples(const Piece& piece, TimeValue64 mediaEnd) {
  TimeValue64& time = position_.mediaTime;
  while (time < mediaEnd) {
    Samples samples;
    if (const OSErr error = getSamples(time, mediaEnd - time, &samples)) return error;
    const TimeValue64 duration = samples.run.durationPerSample;
    const auto count = static_cast<std::uint32_t>(std::min<TimeValue64>(
        samples.run.numberOfSamples, (mediaEnd - samples.start + duration - 1) / duration));
    const TimeValue64 last = samples.start + (count - 1) * duration;
    const TimeValue64 end = std::min(last + duration, piece.mediaEnd);
    if (count > 1) add(samples, 0, 1, samples.firstEnd() - time);
    if (count > 2) add(samples, 1, count - 2, duration);
    TimeValue64 shown = end - (count > 1 ? last : time);
    if (end == piece.mediaEnd) shown = inStep(piece, shown);
    if (shown > 0) add(samples, count - 1, 1, shown);
    time = end;
  }
  return noErr;
}

// The media may have no exact time for the end of an edit. What is missing or too much there would add up, so
// the last sample makes up for it, and goes when there is no time left for it. Samples of sound are too short
// to matter.
TimeValue64 FragmentTrack::inStep(const Piece& piece, TimeValue64 duration) const {
  if ((*media_)->mediaType == 'soun') return duration;
  const TimeValue64 wanted = trackToMediaTime(track_, piece.end - position_.start, 0) - position_.added;
  const bool isOut = std::abs(wanted - duration) > trackToMediaTime(track_, 1, 0);
  if (!isOut) return duration;
  const std::size_t next = position_.piece + 1;
  Samples behind;
  const bool isNeeded = next < pieces_.size() && !pieces_[next].isEmpty() &&
                        (getSamples(pieces_[next].mediaStart, 1, &behind) != noErr || behind.run.flags != 0);
  return std::max<TimeValue64>(wanted, isNeeded ? 1 : 0);
}

void FragmentTrack::add(const Samples& samples, std::uint32_t first, std::uint32_t count,
                        TimeValue64 duration) {
  if (position_.added == 0 && position_.start > initialEnd_)
    position_.decoded = std::max(position_.decoded, decodedAt(position_.start));
  const TimeValue64 time = position_.decoded;
  position_.decoded += count * duration;
  position_.added += count * duration;
  const std::int64_t size = samples.run.dataSize / samples.run.numberOfSamples;
  const FragmentRun run{.offset = samples.run.dataOffset + first * size,
                        .size = count * size,
                        .duration = static_cast<TimeValue>(duration),
                        .count = count,
                        .flags = std::uint32_t{samples.run.flags} << flagsShift,
                        .description = samples.description,
                        .collection = collections_,
                        .place = 0,
                        .time = time};
  // Flags that only the first sample of a run can have.
  if (flags_ & fragmentFirstSampleFlags && run.flags != defaults_.flags) {
    for (std::uint32_t i = 0; i < count; ++i) {
      runs_.push_back(run);
      runs_.back().offset += i * size;
      runs_.back().size = size;
      runs_.back().count = 1;
      runs_.back().time += i * duration;
    }
    return;
  }
  if (!runs_.empty()) {
    FragmentRun& before = runs_.back();
    if (!before.isEmpty() && before.collection == run.collection && before.description == run.description &&
        before.duration == run.duration && before.flags == run.flags && before.sizePerSample() == size &&
        before.offset + before.size == run.offset) {
      before.size += run.size;
      before.count += run.count;
      return;
    }
  }
  runs_.push_back(run);
}

// What lies together in the source is copied together.
OSErr FragmentTrack::write(std::size_t first, FragmentFile& file) const {
  const auto dataRefOf = [&](const FragmentRun& run) {
    const auto index = static_cast<std::size_t>(run.description) - 1;
    return index < descriptions_.size() ? descriptions_[index].dataRefIndex : std::int16_t{1};
  };
  for (std::size_t i = first; i < runs_.size(); ++i) {
    const FragmentRun& run = runs_[i];
    if (run.isEmpty()) {
      log_.writeDetail("empty edit duration %ld\n", run.duration);
    } else {
      log_.writeDetail("write, origoffset=%ld, dest %ld, size %ld, next %ld\n", run.offset, run.place,
                       run.size, run.place + run.size);
    }
  }
  for (std::size_t i = first; i < runs_.size();) {
    const FragmentRun& run = runs_[i];
    std::int64_t size = run.size;
    for (++i;
         i < runs_.size() && runs_[i].offset == run.offset + size && dataRefOf(runs_[i]) == dataRefOf(run);
         ++i) {
      size += runs_[i].size;
    }
    if (size == 0) continue;
    ComponentInstance source = nullptr;
    OSErr error = openDataOf((*media_)->handler, dataRefOf(run), &source);
    if (error == noErr) error = file.copyData(source, run.offset, size, run.place);
    if (error == noErr) error = openDataOf((*media_)->handler, dataRefOf(run), &source);  // it is what it was
    if (error != noErr) return error;
  }
  return noErr;
}
