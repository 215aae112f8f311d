#include "moviefile/flattening/planned_stretches.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "editing/edit_list.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/media_samples.h"
#include "kinemo/error_numbers.h"
#include "kinemo/own_plug_ins/sample_table_entries.h"
#include "kinemo/sample_table.h"
#include "movie/edits.h"
#include "movie/media_samples.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "movie/valid.h"

bool PlannedStretches::canPlan(Track track) { return plays(track, 'soun') && playsForwards(track); }

OSErr PlannedStretches::plan() {
  OSErr error = findSilence();
  for (const PlayedEdit& clip : findClips()) {
    if (error != noErr) return error;
    if (clip.mediaStart < 0) {
      planGap(clip);
    } else {
      error = planClip(clip);
    }
  }
  return error;
}

// Edits that go on with each other are one. Their times may be rounded, by less than a unit of the media: who leaves out a
// whole one has cut out a sample.
std::vector<PlayedEdit> PlannedStretches::findClips() const {
  std::vector<PlayedEdit> clips;
  for (const PlayedEdit& edit : playedEdits()) {
    PlayedEdit* const last = clips.empty() ? nullptr : &clips.back();
    const auto leftOut = [&] {
      const double played = static_cast<double>((edit.start - last->start) * scale_) / movieScale_;
      return static_cast<double>(edit.mediaStart - last->mediaStart) - played * last->rate / fixedOne;
    };
    const bool goesOn = last && last->mediaStart >= 0 && edit.mediaStart >= 0 && last->rate == edit.rate &&
                        std::abs(leftOut()) < 1;
    if (goesOn) {
      last->end = edit.end;
    } else {
      clips.push_back(edit);
    }
  }
  return clips;
}

OSErr PlannedStretches::findSilence() {
  OSErr error = noErr;
  description_.reset(QRMemNewHandle(0, &error));
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{description_});
  if (error == noErr) error = GetMediaSampleDescription_priv(source(), 1, description);
  if (error != noErr) return error;
  silence_ = silenceOf(reinterpret_cast<SoundDescriptionHandle>(description), scale_);
  // Nobody hears thousands of channels, and a second of them would fill the memory.
  constexpr std::int64_t mostInSecond = 1 << 26;
  if (std::ssize(silence_.bytes) * scale_ > mostInSecond * std::max<std::int64_t>(silence_.duration, 1))
    silence_ = {};
  mostSilence_ = longestSilence * scale_;
  // Samples of several sizes are listed one by one when they are stored.
  constexpr TimeValue64 mostListed = 1 << 24;
  const std::int32_t count = GetMediaSampleCount_priv(source());
  std::int64_t size = 0;
  MediaSTGetSizeOfSamples64((*source())->handler, 1, count, &size);
  if (size != count * std::ssize(silence_.bytes))
    mostSilence_ = std::min(mostSilence_, mostListed * silence_.duration);
  return noErr;
}

// Whether the last edit can play what comes next, from a time of the movie on.
bool PlannedStretches::goesOnAt(TimeValue64 time) const {
  return !edits_.empty() && edits_.back().end == time && edits_.back().rate == fixedOne &&
         inMedia(edits_.back(), time) == end_;
}

OSErr PlannedStretches::planClip(const PlayedEdit& clip) {
  const TimeValue64 start = std::min(clip.mediaStart, clip.mediaEnd - 1);
  const bool goesOn = clip.rate == fixedOne && goesOnAt(clip.start);
  TimeValue64 played = goesOn ? inMedia(edits_.back(), clip.end) - end_
                              : playedDuration(clip.end - clip.start, movieScale_, scale_, clip.rate);
  // Fragments go on behind what the last moment plays a part of.
  if (goesOnInFragments(clip.end))
    played = editsBetween(from_, clip.end - 1, clip.end).back().mediaEnd - start;
  const TimeValue64 length = std::clamp<TimeValue64>(played, 1, clip.mediaEnd - start);
  TimeValue64 needed = 0, duration = 0;
  const auto error = static_cast<OSErr>(MediaSTDisplayTimeRangeToCopyBoundaryDecodeTimeRange(
      (*source())->handler, &start, &length, &needed, &duration));
  if (error != noErr) return error;
  // What comes before it may be there already.
  const Stretch* const last = stretches_.empty() ? nullptr : &stretches_.back();
  const TimeValue64 there = last && last->source >= 0 ? last->source + last->end - last->start : -1;
  if (needed < there && there <= start) duration -= there - std::exchange(needed, there);
  if (!goesOn || needed != start)
    edits_.push_back({clip.start, clip.start, end_ + start - needed, clip.rate});
  edits_.back().end = clip.end;
  stretches_.push_back({end_, end_ + duration, needed});
  end_ += duration;
  // Where the source has no more. Others play slow sound at normal speed, and would go on with the next clip.
  const Edit& edit = edits_.back();
  const TimeValue64 end = edit.mediaTime + playedDuration(edit.end - edit.start, movieScale_, scale_,
                                                          std::max(edit.rate, fixedOne));
  if (canBeSilentUntil(end)) addSilenceUntil(end);
  return noErr;
}

void PlannedStretches::planGap(const PlayedEdit& gap) {
  const TimeValue64 length = playedDuration(gap.end - gap.start, movieScale_, scale_, fixedOne);
  if (edits_.empty() || !canBeSilentUntil(end_ + length)) return;
  // A packet still plays the end of the one before it.
  const TimeValue64 ending = silence_.duration > 1 ? silence_.duration : 0;
  if (ending > 0 || !goesOnAt(gap.start)) edits_.push_back({gap.start, gap.start, end_ + ending});
  edits_.back().end = gap.end;
  addSilenceUntil(inMedia(edits_.back(), gap.end));
}

bool PlannedStretches::canBeSilentUntil(TimeValue64 end) const {
  return !isLeftOut_ && silence_.duration > 0 && silent_ + end - end_ <= mostSilence_;
}

void PlannedStretches::addSilenceUntil(TimeValue64 end) {
  if (end <= end_) return;
  const TimeValue64 each = silence_.duration, length = (end - end_ + each - 1) / each * each;
  stretches_.push_back({end_, end_ + length, -1});
  end_ += length;
  silent_ += length;
  silencesTogether_ =
      std::min(std::max(silencesTogether_, length / each), std::max<TimeValue64>(scale_ / each, 1));
}

OSErr PlannedStretches::write(TimeValue64 limit) {
  while (next_ < stretches_.size() && written_ < limit) {
    const Stretch& stretch = stretches_[next_];
    const TimeValue64 end = std::min(stretch.end, limit);
    if (const OSErr error = stretch.source < 0 ? writeSilence(end) : copySome(stretch, end)) return error;
    if (!isMedia(target())) return invalidMedia;  // a client who heard of the progress has disposed of it
    if (written_ >= stretch.end) written_ = stretches_[next_++].end;
  }
  return noErr;
}

OSErr PlannedStretches::copySome(const Stretch& stretch, TimeValue64 end) {
  const ComponentInstance from = (*source())->handler;
  TimeValue64 time = written_ + stretch.source - stretch.start, lastTime = time + end - 1 - written_;
  std::int32_t first = 0, last = 0, together = 1;
  auto error = static_cast<OSErr>(MediaMediaDecodeTimeToSampleNum(from, &time, &first, nullptr, nullptr));
  if (error == noErr)
    error = static_cast<OSErr>(MediaMediaDecodeTimeToSampleNum(from, &lastTime, &last, nullptr, nullptr));
  // Several samples can share a packet.
  if (MediaSTGetSampleQuanta(from, limitedTimeValue(time), &together) == noErr && together > 1)
    last += (together - (last + 1 - first) % together) % together;
  const OwnedHandle owned(error == noErr ? QRMemNewHandle(0, &error) : nullptr);
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{owned});
  Owned<KMSampleTable> table;
  if (error == noErr) error = writer().getSamples(first, last - first + 1, owned, &time, table.out());
  if (error != noErr) return error;
  const std::int16_t fromIndex = std::max<std::int16_t>((*description)->dataRefIndex, 1);
  error = writer().chooseDataRef(description);
  if (error == noErr) error = writer().copyData(fromIndex, description, table);
  const TimeValue64 duration = KMSampleTableGetTotalDecodeDuration(table, nullptr);
  const bool isLast = next_ + 1 == stretches_.size() && written_ + duration >= stretch.end;
  if (error == noErr && isLast && isLeftOut_) error = addRest(table, written_ + duration);
  if (error == noErr) error = writer().addTable(description, table, &time);
  written_ += duration;
  return error == noErr && duration <= 0 ? OSErr{noSuchSample} : error;
}

// Of several tracks, many programs play the one with most data in a second. So that it is not this one, a last sample, which
// no edit plays, makes it as long as the film.
OSErr PlannedStretches::addRest(KMSampleTable table, TimeValue64 time) const {
  const TimeValue64 rest = playedDuration((*from_)->duration, movieScale_, scale_, fixedOne) - time;
  KMSampleTableEntry last{};
  const OSErr error = KMSampleTableCopyEntries(table, KMSampleTableGetNumberOfEntries(table), 1, &last);
  if (error != noErr || rest <= 0) return error;
  const std::uint32_t size = last.dataSize / std::max(last.numberOfSamples, 1U);
  return KMSampleTableAddEntry(table, last.dataOffset + last.dataSize - size, size, rest, last.displayOffset,
                               1, last.sampleFlags, nullptr);
}

// The same second again and again.
OSErr PlannedStretches::writeSilence(TimeValue64 end) {
  const TimeValue64 each = silence_.duration, needed = (end - written_ + each - 1) / each;
  const auto description = reinterpret_cast<SampleDescriptionHandle>(Handle{description_});
  OSErr error = writer().chooseDataRef(description);
  if (error == noErr && silencePlace_ < 0) {
    std::string bytes;
    for (TimeValue64 i = 0; i < silencesTogether_; ++i) bytes += silence_.bytes;
    error = writer().addBytes(bytes, (*description)->dataRefIndex, &silencePlace_);
  }
  Owned<KMSampleTable> table;
  if (error == noErr) error = KMSampleTableCreateMutable(nullptr, scale_, nullptr, table.out());
  for (TimeValue64 left = needed; error == noErr && left > 0; left -= silencesTogether_) {
    const auto count = static_cast<std::uint32_t>(std::min(left, silencesTogether_));
    error =
        KMSampleTableAddEntry(table, silencePlace_, count * static_cast<std::uint32_t>(silence_.bytes.size()),
                              each, 0, count, 0, nullptr);
  }
  TimeValue64 time = 0;
  written_ += needed * each;
  return error == noErr ? writer().addTable(description, table, &time) : error;
}
