#include "growing_track.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <type_traits>
#include <utility>

namespace {

struct TableRelease {
  void operator()(KMSampleTable table) const { KMSampleTableRelease(table); }
};
using OwnedTable = std::unique_ptr<std::remove_pointer_t<KMSampleTable>, TableRelease>;

TimeValue64 convert(TimeValue64 time, TimeValue64 from, TimeValue64 to) {
  constexpr TimeValue64 longest = INT32_MAX;  // in seconds
  return std::clamp(time / from, -longest, longest) * to + time % from * to / from;
}

// A sample that is never shown may be needed for others, and the media takes none without a duration.
OSErr addRun(KMSampleTable table, SampleRun run) {
  while (run.count > 0) {
    const std::int64_t count = std::min<std::int64_t>(run.count, UINT32_MAX / std::max(run.size, 1u));
    const OSErr error =
        KMSampleTableAddSampleReferences(table, run.place, run.size, std::max(run.duration, 1u),
                                         run.displayOffset, count, run.flags, 0, nullptr);
    if (error != noErr) return error;
    run.place += count * run.size;
    run.count -= count;
  }
  return noErr;
}

TimeValue64 lastDurationIn(Media media) {
  TimeValue64 time = 0, duration = 0;
  const std::int32_t count = GetMediaSampleCount(media);
  return count > 0 && SampleNumToMediaDecodeTime(media, count, &time, &duration) == noErr ? duration : 0;
}

bool isSound(Media media) {
  OSType type = 0;
  GetMediaHandlerDescription(media, &type, nullptr, nullptr);
  return type == 'soun';
}

}  // namespace

GrowingTrack::GrowingTrack(Track track, const std::optional<OpenEdit>& edit, TimeValue64 origin)
    : track_(track),
      media_(GetTrackMedia(track)),
      mediaScale_(std::max(GetMediaTimeScale(media_), 1)),
      movieScale_(std::max(GetMovieTimeScale(GetTrackMovie(track)), 1)),
      missing_(origin) {
  TimeValue start = 0, duration = 0, mediaStart = 0, mediaDuration = 0;
  const std::int32_t count = GetTrackEditCount(track);
  if (edit) {
    played_ = edit->mediaStart;
    start_ = edit->trackStart;
    ahead_ = played_ - toMedia(start_);
  } else if (count > 0 && GetTrackEditInfo(track, count, &start, &duration, &mediaStart, &mediaDuration,
                                           nullptr) == noErr) {
    const TimeValue64 mediaEnd = GetMediaDisplayEndTime(media_);
    played_ = mediaStart < 0 ? mediaEnd : std::min(TimeValue64{mediaStart} + mediaDuration, mediaEnd);
    ahead_ = played_ - toMedia(GetTrackDuration(track));
  }
  ahead_ += origin;
}

OSErr GrowingTrack::add(const TrackFragment& fragment) {
  if (!media_) return noErr;
  OSErr error = fragment.runs.empty() ? OSErr{noErr} : addWaiting(fragment.time);
  if (fragment.pause > 0) {
    start_ = std::max<TimeValue64>(start_, GetTrackDuration(track_)) + fragment.pause;
    ahead_ -= toMedia(fragment.pause);
  }
  if (error != noErr || fragment.runs.empty()) return error;
  if (!fragment.time) played_ = std::max(played_, GetMediaDisplayEndTime(media_));
  TrackFragment whole = fragment;
  SampleRun& last = whole.runs.back();
  if (last.duration == 0) {
    waiting_ = TrackFragment{fragment.trackID, fragment.description, fragment.time, 0, {last}};
    waiting_->runs[0].place = last.end() - last.size;
    waiting_->runs[0].count = 1;
    --last.count;
    for (const SampleRun& run : whole.runs) {
      if (waiting_->time) *waiting_->time += run.count * run.duration;
    }
  }
  return addWhole(whole);
}

OSErr GrowingTrack::finish() { return addWaiting({}); }

OSErr GrowingTrack::addWaiting(const std::optional<std::int64_t>& nextTime) {
  if (!waiting_) return noErr;
  TrackFragment sample = *std::exchange(waiting_, std::nullopt);
  const TimeValue64 before = lastDurationIn(media_);
  const TimeValue64 untilNext = nextTime && sample.time ? *nextTime - *sample.time : 0;
  // Packets of sound are as long as their fellows, also when the next ones are lost.
  const bool isLikeOthers = before > 0 && (untilNext <= 0 || isSound(media_));
  const TimeValue64 duration = isLikeOthers ? before : untilNext > 0 ? untilNext : mediaScale_;
  // Some writers name the time at which it ends.
  const TimeValue64 expected = missing_ + GetMediaDecodeDuration(media_);
  if (sample.time && std::abs(*sample.time - duration - expected) <= 1) sample.time = expected;
  sample.runs[0].duration = static_cast<std::uint32_t>(std::min<TimeValue64>(duration, INT32_MAX));
  return addWhole(sample);
}

OSErr GrowingTrack::addWhole(const TrackFragment& fragment) {
  const bool isEmpty = std::all_of(fragment.runs.begin(), fragment.runs.end(),
                                   [](const SampleRun& run) { return run.count == 0; });
  if (isEmpty) return noErr;
  if (fragment.time) leaveGapUntil(*fragment.time);
  const OSErr error = addSamples(fragment.runs, fragment.description);
  return error == noErr ? play() : error;
}

// What is less than a unit of the movie comes from rounding, and is no gap.
void GrowingTrack::leaveGapUntil(TimeValue64 fileTime) {
  const TimeValue64 gap = fileTime - missing_ - GetMediaDecodeDuration(media_);
  if (gap <= 0 || toMovie(gap) == 0) return;
  missing_ += gap;
  start_ = std::max<TimeValue64>(toMovie(played_ + missing_ - ahead_), GetTrackDuration(track_));
}

OSErr GrowingTrack::addSamples(const std::vector<SampleRun>& runs, std::uint32_t description) {
  KMSampleTable made = nullptr;
  OSErr error = KMSampleTableCreateMutable(nullptr, GetMediaTimeScale(media_), nullptr, &made);
  const OwnedTable table(made);
  for (const SampleRun& run : runs) {
    if (error == noErr) error = addRun(made, run);
  }
  const std::uint32_t entries = error == noErr ? KMSampleTableGetNumberOfEntries(made) : 0;
  if (entries == 0) return error;
  const TimeValue64 before = GetMediaDisplayEndTime(media_);
  if (KMSampleTableGetTotalDecodeDuration(made, nullptr) > INT32_MAX - before) return badDuration;
  const OwnedHandle handle(NewHandle(0));
  if (!Handle{handle}) return memFullErr;
  const auto of = reinterpret_cast<SampleDescriptionHandle>(Handle{handle});
  error = GetMediaSampleDescription(media_, static_cast<std::int32_t>(description), of);
  return error == noErr ? AddSampleTableEntriesToMedia(media_, of, made, 1, entries, nullptr) : error;
}

OSErr GrowingTrack::play() {
  const TimeValue64 end = GetMediaDisplayEndTime(media_);
  if (end <= played_) return noErr;
  // Until its first picture is shown the media has nothing, and could not be copied.
  if (const TimeValue64 first = GetMediaDisplayStartTime(media_); played_ < first) {
    start_ = std::max<TimeValue64>(start_, GetTrackDuration(track_)) +
             toMovie(first - std::exchange(played_, first));
  }
  if (start_ > INT32_MAX) return badDuration;
  const OSErr error =
      InsertMediaIntoTrack(track_, static_cast<TimeValue>(std::exchange(start_, -1)),
                           static_cast<TimeValue>(played_), static_cast<TimeValue>(end - played_), 0x10000);
  played_ = end;
  return error;
}

TimeValue64 GrowingTrack::toMovie(TimeValue64 mediaTime) const {
  return convert(mediaTime, mediaScale_, movieScale_);
}
TimeValue64 GrowingTrack::toMedia(TimeValue64 movieTime) const {
  return convert(movieTime, movieScale_, mediaScale_);
}
