/*
 * Appends the samples of movie fragments to a media and has its track play them at the times the
 * file names. A fragment first ends any lengthening made by stayUntil, then releases the sample
 * held back before it, and goes through addWhole, which settles gaps in time, appends references
 * and calls play. The media itself has no gaps, so missing_, ahead_ and start_ carry the
 * difference between the times of file, media and track. Because the movie may be edited
 * meanwhile, positions are counted from what was added here, and measure renews them after samples
 * are added or lengthened. finish belongs after the last fragment.
 */
#include "growing_track.h"
#include "host/fixed.h"
#include "kinemo/own_plug_ins/damaged_tables.h"
#include "kinemo/own_plug_ins/encrypted_samples.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <type_traits>
#include <utility>

namespace {

struct TableRelease {
  void operator()(KMSampleTable table) const { KMSampleTableRelease(table); }
};
using OwnedTable = std::unique_ptr<std::remove_pointer_t<KMSampleTable>, TableRelease>;

// Whole seconds and the remainder are converted apart, so that the product of a long time and a
// large scale does not overflow. 1500 from scale 600 to 1000 gives 2 * 1000 + 300 * 1000 / 600 =
// 2500. Fractions are cut off towards zero, and from must not be zero.
TimeValue64 convert(TimeValue64 time, TimeValue64 from, TimeValue64 to) {
  constexpr TimeValue64 longest = INT32_MAX;  // in seconds
  return std::clamp(time / from, -longest, longest) * to + time % from * to / from;
}

// A sample that is never shown may be needed for others, and the media takes none without a duration.
OSErr addRun(KMSampleTable table, SampleRun run) {
  while (run.count > 0) {
    // The bytes of one call have to fit into 32 bits. Samples of 1048576 bytes go in portions of
    // 4095, and a size of zero counts as one to avoid a division by zero.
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

// Zero stands for an empty media as well as for a failed lookup, and addWaiting takes it as having
// no earlier sample to go by.
TimeValue64 lastDurationIn(Media media) {
  TimeValue64 time = 0, duration = 0;
  const std::int32_t count = GetMediaSampleCount(media);
  return count > 0 && SampleNumToMediaDecodeTime(media, count, &time, &duration) == noErr ? duration : 0;
}

OSType typeOf(Media media) {
  OSType type = 0;
  GetMediaHandlerDescription(media, &type, nullptr, nullptr);
  return type;
}
bool isSound(Media media) { return typeOf(media) == 'soun'; }

// It only says when the text before it ends, and begins with the length of its own. Behind the last one it would make
// the film longer by as much as its writer guessed.
bool isEmptyText(Media media, const SampleRun& sample) {
  const OSType type = typeOf(media);
  return (type == 'text' || type == 'sbtl') && sample.size <= sizeof(std::uint16_t);
}

// Each frame of plain sound is a sample, however many of them its writer has put together: others cut a film
// at whole samples only.
void countFrames(Media media, TimeValue64 scale, TrackFragment* fragment) {
  if (!isSound(media)) return;
  const OwnedHandle handle(NewHandle(0));
  if (!Handle{handle}) return;
  GetMediaSampleDescription(media, static_cast<std::int32_t>(fragment->description),
                            reinterpret_cast<SampleDescriptionHandle>(Handle{handle}));
  AudioStreamBasicDescription format{};
  if (KMSoundDescriptionGetProperty(reinterpret_cast<SoundDescriptionHandle>(Handle{handle}), 'sdes', 'asbd',
                                    sizeof format, &format, nullptr) != noErr)
    return;
  // Only formats with one frame in a packet can be cut at any frame. Others stay as their writer
  // has put them together.
  if (format.framesPerPacket != 1 || format.bytesPerPacket == 0) return;
  for (SampleRun& run : fragment->runs) {
    const std::uint32_t frames = run.size / format.bytesPerPacket;
    if (frames == 0 || run.size % format.bytesPerPacket != 0) continue;
    // Where the media counts in frames, a missing duration follows from the size. In another scale
    // the run stays as it is.
    if (run.duration == 0 && format.sampleRate == static_cast<double>(scale)) run.duration = frames;
    if (run.duration == 0 || run.duration % frames != 0) continue;
    // Bytes and time of the run remain the same in total: one sample of 4096 bytes lasting 1024,
    // at 4 bytes a frame, becomes 1024 samples of 4 bytes lasting 1.
    run.size = format.bytesPerPacket;
    run.duration /= frames;
    run.count *= frames;
  }
}

}  // namespace

OSErr endEditsWithMedia(Track track) {
  constexpr Fixed normalRate = 0x10000;
  constexpr TimeValue rounding = 2;
  const Media media = GetTrackMedia(track);
  TimeValue start = 0, duration = 0, mediaStart = 0;
  Fixed rate = 0;
  const std::int32_t count = GetTrackEditCount(track);
  // An empty edit, which has a negative media start, and one at another speed are left alone,
  // since the length of their media does not tell how long they may be.
  if (count == 0 || GetTrackEditInfo(track, count, &start, &duration, &mediaStart, nullptr, &rate) != noErr ||
      mediaStart < 0 || rate != normalRate)
    return noErr;
  const TimeValue64 left = std::max<TimeValue64>(GetMediaDisplayEndTime(media) - mediaStart, 0);
  const TimeValue64 there = convert(left, GetMediaTimeScale(media), GetMovieTimeScale(GetTrackMovie(track)));
  // With a movie scale of 600, an edit of 6000 whose media lasts two more seconds has there =
  // 1200, and the last 4800 are deleted. Differences of up to two units count as rounding. If no
  // media is left after the edit's start, the whole edit goes.
  if (duration <= there + rounding) return noErr;
  const auto more = static_cast<TimeValue>(duration - there);
  return DeleteTrackSegment(track, start + duration - more, more);
}

// The scales are at least 1 because convert divides by them. They keep the values found here,
// while the movie and the media may get others later.
GrowingTrack::GrowingTrack(Track track, const std::optional<OpenEdit>& edit, bool fillsTime)
    : track_(track),
      media_(GetTrackMedia(track)),
      mediaScale_(std::max(GetMediaTimeScale(media_), 1)),
      movieScale_(std::max(GetMovieTimeScale(GetTrackMovie(track)), 1)),
      duration_(GetTrackDuration(track)),
      runStart_(duration_) {
  TimeValue start = 0, duration = 0, mediaStart = 0, mediaDuration = 0;
  const std::int32_t count = GetTrackEditCount(track);
  // This has to come before measure, which takes for foreign whatever the media has beyond
  // decoded_. What is there at this point thus counts as the file's own.
  decoded_ = GetMediaDecodeDuration(media_);
  measure();
  if (edit && edit->longerFirst == 0) {
    fillsBeginning_ = fillsTime;
    played_ = edit->mediaStart;
    start_ = edit->trackStart;
    // With scales of 1000 for the media and 600 for the movie, an edit from media time 5000 at
    // track time 2400 gives 5000 - 4000 = 1000: the file is one second ahead of the track.
    ahead_ = played_ - toMedia(start_);
  } else if (count > 0 && GetTrackEditInfo(track, count, &start, &duration, &mediaStart, &mediaDuration,
                                           nullptr) == noErr) {
    // After an empty last edit the track goes on behind what the media shows already. Otherwise it
    // goes on where the edit stops, but no later than the media does.
    played_ = mediaStart < 0 ? shown_ : std::min(TimeValue64{mediaStart} + mediaDuration, shown_);
    ahead_ = played_ - toMedia(duration_);
    runStart_ = start;
    runMedia_ = std::max(mediaStart, 0);
    followFirstEdit(count);
  }
  if (!edit) return;
  // The media is longer than the file by this much, so the file's times fall behind both the
  // media's and the track's.
  missing_ -= edit->longerFirst;
  ahead_ -= edit->longerFirst;
}

// Of several edits the first one tells what the times of fragments mean.
void GrowingTrack::followFirstEdit(std::int32_t editCount) {
  for (std::int32_t i = 1; i < editCount; ++i) {
    TimeValue start = 0, mediaStart = 0;
    if (GetTrackEditInfo(track_, i, &start, nullptr, &mediaStart, nullptr, nullptr) != noErr) return;
    if (mediaStart < 0) continue;
    // The media time that this edit would reach at a time of the track, if it went on that long,
    // rounded to the nearest unit.
    const auto told = [&](TimeValue64 time) {
      return mediaStart + ((time - start) * mediaScale_ + movieScale_ / 2) / movieScale_;
    };
    // One unit of the movie either way is rounding, and then both edits tell the same. Otherwise,
    // if the first edit would have come to 2000 at the track's end and the last one stopped at
    // 1500, the file is taken to be 500 ahead of the media.
    if (told(duration_ - 1) <= played_ && played_ <= told(duration_ + 1)) return;
    missing_ = told(duration_) - played_;
    ahead_ += missing_;
    return;
  }
}

void GrowingTrack::beginAt(double origin) {
  missing_ = std::llround(origin * static_cast<double>(mediaScale_));
  ahead_ += missing_;
}

// After the file's last sample was added.
void GrowingTrack::measure() {
  // A later foreignMedia that differs from this one shows that something was pasted in or removed
  // since.
  foreignBefore_ = foreignMedia();
  shown_ = GetMediaDisplayEndTime(media_) - foreignMedia();
  lastDuration_ = lastDurationIn(media_);
}

bool GrowingTrack::hasSound() const { return isSound(media_); }

void GrowingTrack::lacksSamples() const {
  MediaSetPrivateInfo(GetMediaHandler(media_), mediaLosesSamples, 0, nullptr);
}

// The order matters: the lengthened picture has to shrink before anything is placed behind it, and
// the waiting sample precedes this fragment and its pause. A fragment without runs still counts
// its pause, and several such pauses add up until samples come.
OSErr GrowingTrack::add(const TrackFragment& fragment) {
  OSErr error = stayNoLonger();
  if (error == noErr && !fragment.runs.empty()) error = addWaiting(fragment.time);
  if (fragment.pause > 0) {
    start_ = std::max(start_, duration_) + fragment.pause;
    // The track moves on during a pause and the file's time does not, as far as is known here.
    // goOnAt puts this back if the fragment's time turns out to include the pause.
    ahead_ -= toMedia(fragment.pause);
    paused_ = paused_.value_or(0) + toMedia(fragment.pause);
  }
  if (error != noErr || fragment.runs.empty()) return error;
  // With no time to go by, or after a pause, media that the track had cut off stays hidden, and
  // playing resumes with the new samples.
  if (!fragment.time || paused_) played_ = std::max(played_, shown_);
  TrackFragment whole = fragment;
  countFrames(media_, mediaScale_, &whole);
  SampleRun& last = whole.runs.back();
  if (last.duration == 0 || isEmptyText(media_, last)) {
    waiting_ = TrackFragment{fragment.trackID, fragment.description, fragment.time, 0, {last}};
    // The place is taken before the count goes down, as end() depends on the count. The pause of
    // the held sample is zero because it was counted above.
    waiting_->runs[0].place = last.end() - last.size;
    waiting_->runs[0].count = 1;
    --last.count;
    for (const SampleRun& run : whole.runs) {
      // The held sample begins after those that remain: with a fragment time of 9000 and two
      // samples of 40 before it, at 9080.
      if (waiting_->time) *waiting_->time += run.count * run.duration;
    }
  }
  return addWhole(whole);
}

OSErr GrowingTrack::finish() {
  if (waiting_ && isEmptyText(media_, waiting_->runs[0])) waiting_.reset();
  if (!waiting_) return noErr;
  const OSErr error = stayNoLonger();
  return error == noErr ? addWaiting({}) : error;
}

// The longer picture is provisional: stays_ and staysInMovie_ record what stayNoLonger has to take
// back. A time that the track has reached already changes nothing.
OSErr GrowingTrack::stayUntil(TimeValue64 end) {
  // Pictures that were cut away do not come back, and what others have added is not changed.
  const bool isCut = played_ <= shown_ - lastDuration_;
  if (end <= duration_ || end > INT32_MAX || duration_ == 0 || isCut || foreignMedia() != foreignBefore_)
    return noErr;
  if (const OSErr error = stayNoLonger()) return error;
  // Read after stayNoLonger, which may just have made the track shorter.
  const TimeValue64 before = duration_, until = end - duration_;
  // Rounded up, so that converting back does not fall short. With scales of 1000 and 600, 100
  // units of the movie need 167 of the media, as 166 would come back as 99.
  const TimeValue64 more = played_ + (until * mediaScale_ + movieScale_ - 1) / movieScale_ - shown_;
  if (more <= 0 || more > INT32_MAX - GetMediaDisplayEndTime(media_)) return noErr;
  if (const OSErr error = lengthenLast(more)) return error;
  // Set before play, so that the media is shortened again later even if playing fails.
  stays_ = more;
  const OSErr error = play();
  staysInMovie_ = duration_ - before;
  return error;
}

// Before what follows is added.
OSErr GrowingTrack::stayNoLonger() {
  if (stays_ == 0) return noErr;
  // Cleared first, so the lengthening is taken back at most once. If others have changed the media
  // since, it remains.
  const TimeValue64 more = std::exchange(stays_, 0);
  if (foreignMedia() != foreignBefore_) return noErr;
  // Its user may have cut off the end, or put something behind it.
  const TimeValue64 mediaEnd = shown_ + foreignMedia();
  TimeValue mediaStart = 0, length = 0;
  OSErr error =
      GetTrackEditInfo(track_, GetTrackEditCount(track_), nullptr, nullptr, &mediaStart, &length, nullptr);
  // The tail is deleted only while the last edit still ends with the media, give or take a unit of
  // the movie. Otherwise the edits stay as the user left them, and just the sample gets shorter.
  if (error == noErr && std::abs(mediaStart + TimeValue64{length} - mediaEnd) <= toMedia(1)) {
    const TimeValue scale = GetMovieTimeScale(GetTrackMovie(track_));
    const auto tail = static_cast<TimeValue>(convert(staysInMovie_, movieScale_, scale));
    error = DeleteTrackSegment(track_, GetTrackDuration(track_) - tail, tail);
  }
  if (error == noErr) error = lengthenLast(-more);
  if (error != noErr) return error;
  duration_ -= staysInMovie_;
  played_ = shown_;
  return noErr;
}

OSErr GrowingTrack::lengthenLast(TimeValue64 more) {
  const auto error = static_cast<OSErr>(MediaSTGrout(GetMediaHandler(media_), more, nullptr));
  if (error != noErr) return error;
  // Without this, measure would take the added time for foreign media. A negative value shortens
  // the sample in the same way.
  decoded_ += more;
  measure();
  return noErr;
}

OSErr GrowingTrack::addWaiting(const std::optional<std::int64_t>& nextTime) {
  if (!waiting_) return noErr;
  TrackFragment sample = *std::exchange(waiting_, std::nullopt);
  if (sample.runs[0].duration > 0) return addWhole(sample);
  const TimeValue64 before = lastDuration_;
  const TimeValue64 untilNext = nextTime && sample.time ? *nextTime - *sample.time : 0;
  // Packets of sound are as long as their fellows, also when the next ones are lost.
  const bool isLikeOthers = before > 0 && (untilNext <= 0 || isSound(media_));
  // A picture at 3000 before a fragment at 3040 lasts 40. With no usable next time it lasts as
  // long as the sample before it, and without one of those a second.
  const TimeValue64 duration = isLikeOthers ? before : untilNext > 0 ? untilNext : mediaScale_;
  // Some writers name the time at which it ends.
  const TimeValue64 expected = missing_ + decoded_;
  // If the media has come to 3000 and a sample of 40 claims 3040, that is its end. It is moved to
  // 3000, or goOnAt would find a gap of 40.
  if (sample.time && std::abs(*sample.time - duration - expected) <= 1) sample.time = expected;
  sample.runs[0].duration = static_cast<std::uint32_t>(std::min<TimeValue64>(duration, INT32_MAX));
  return addWhole(sample);
}

OSErr GrowingTrack::addWhole(const TrackFragment& fragment) {
  const bool isEmpty = std::all_of(fragment.runs.begin(), fragment.runs.end(),
                                   [](const SampleRun& run) { return run.count == 0; });
  // When the only sample was held back, nothing may move yet: gap, pause and beginning are settled
  // when it is added.
  if (isEmpty) return noErr;
  if (fragment.time) goOnAt(*fragment.time);
  // The exchange stands first, so the chance to fill the beginning is gone after one try, whatever
  // the other conditions say.
  const bool isToBegin = std::exchange(fillsBeginning_, false) && !paused_ && decoded_ == 0 && duration_ == 0;
  paused_.reset();
  std::vector<SampleRun> runs = fragment.runs;
  const TimeValue64 more = isToBegin && foreignMedia() == 0 ? lengthenFirst(&runs) : 0;
  const OSErr error = addSamples(runs, fragment.description);
  if (error != noErr) return error;
  if (more > 0) {
    missing_ -= more;
    played_ = std::max<TimeValue64>(played_, fragment.runs.front().displayOffset);
    // The longer sample covers the time before the first picture, so the track needs no empty edit
    // there. missing_ drops because the media now holds more time than the file.
    start_ = -1;
  }
  return play();
}

// Pictures often begin a little later than their sound, and the first one is seen from the beginning. Answers how
// much longer a sample becomes.
TimeValue64 GrowingTrack::lengthenFirst(std::vector<SampleRun>* runs) const {
  const auto first = std::ranges::find_if(*runs, [](const SampleRun& run) { return run.count > 0; });
  if (first == runs->end()) return 0;
  const TimeValue64 shown = first->displayOffset;
  // Both delays add up: a track start of 60 at scale 600 is 100 at a media scale of 1000, and with
  // a first picture shown at 80 and played_ at 0 the sample gets 180 longer.
  const TimeValue64 more =
      toMedia(std::max<TimeValue64>(start_, 0)) + std::max<TimeValue64>(shown - played_, 0);
  // Samples decoded after the first but shown before it must keep their times. Lengthening the
  // first would push them behind it, so the last of them is lengthened, and just what follows
  // moves.
  if (more <= 0 || more > INT32_MAX / 2) return 0;
  // The last one that TrackEdits::hiddenAfterFirst would count, or else the first one itself.
  auto last = first;
  std::int64_t before = 0;  // in its run
  TimeValue64 time = first->duration;
  for (auto run = first; run != runs->end(); ++run) {
    const std::int64_t others = run->count - (run == first);
    const std::int64_t hidden = countBefore(shown, time + run->displayOffset, run->duration, others);
    // The index within the run. With five samples in the first run, two of the four others hidden,
    // it is 5 - 4 + 2 - 1 = 2, the third sample.
    if (hidden > 0) last = run, before = run->count - others + hidden - 1;
    if (hidden < others) break;
    time += others * run->duration;
  }
  // The run is split into those before, the longer one and the rest, so places and the number of
  // samples stay the same. Parts with a count of zero add nothing in addRun.
  SampleRun longer = *last, earlier = *last;
  earlier.count = before;
  longer.place = earlier.end();
  longer.count = 1;
  longer.duration += static_cast<std::uint32_t>(more);
  last->place = longer.end();
  last->count -= before + 1;
  runs->insert(last, {earlier, longer});
  return more;
}

// What is less than a unit of the movie comes from rounding, and is no gap.
void GrowingTrack::goOnAt(TimeValue64 fileTime) {
  const TimeValue64 gap = fileTime - missing_ - decoded_;
  // Our own files count their pauses in this time, too.
  const bool isToldTwice = paused_ && isSame(fileTime, toMedia(start_) + ahead_ + *paused_);
  // Of a sample that the end of the track cuts off nothing is left.
  const bool isCutOff =
      !paused_ && played_ < shown_ && gap < 0 && isSame(fileTime, toMedia(duration_) + ahead_);
  if (isToldTwice || isCutOff) {
    missing_ += gap;
    ahead_ += paused_.value_or(0);
    played_ = shown_;
    if (isCutOff) {
      runStart_ = duration_;
      runMedia_ = shown_;
    }
    return;
  }
  // A time before the media's end is ignored, and the samples simply follow on.
  if (gap <= 0 || toMovie(gap) == 0) return;
  missing_ += gap;
  // played_ + missing_ is the file's time of what plays next, and ahead_ turns it into the
  // track's. At scales of 1000 and 600, after 5000 without gaps, a fragment at 6000 starts at 3600
  // while the track ends at 3000.
  start_ = std::max(toMovie(played_ + missing_ - ahead_), duration_);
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
  const TimeValue64 duration = KMSampleTableGetTotalDecodeDuration(made, nullptr);
  // Times of the media have to fit into 32 bits, so this is checked before anything is added to
  // it.
  if (duration > INT32_MAX - GetMediaDisplayEndTime(media_)) return badDuration;
  const OwnedHandle handle(NewHandle(0));
  if (!Handle{handle}) return memFullErr;
  const auto of = reinterpret_cast<SampleDescriptionHandle>(Handle{handle});
  error = GetMediaSampleDescription(media_, static_cast<std::int32_t>(description), of);
  // What was pasted since may be shown after it is decoded, and these not among it.
  if (error == noErr && foreignMedia() != foreignBefore_)
    error = ExtendMediaDecodeDurationToDisplayEndTime(media_, nullptr);
  if (error == noErr) error = AddSampleTableEntriesToMedia(media_, of, made, 1, entries, nullptr);
  if (error != noErr) return error;
  if (isEncrypted((*of)->format)) lacksSamples();  // only the fragments say how to decrypt them
  // Before measure, or the new samples would count as foreign.
  decoded_ += duration;
  measure();
  return noErr;
}

OSErr GrowingTrack::play() {
  if (shown_ <= played_) return noErr;
  // Until its first picture is shown the media has nothing, and could not be copied.
  const TimeValue64 foreign = foreignMedia(), first = GetMediaDisplayStartTime(media_);
  // The time before the first picture becomes empty track instead: a first picture at 100 of 1000
  // moves the start by 60 of 600.
  if (foreign == 0 && played_ < first) {
    start_ = std::max(start_, duration_) + toMovie(first - std::exchange(played_, first));
  }
  if (start_ > INT32_MAX) return badDuration;
  if (start_ >= 0 || runStart_ == duration_) {
    runStart_ = std::max(start_, duration_);
    runMedia_ = played_;
  }
  const TimeValue64 start =
      start_ < 0 ? -1 : convert(start_, movieScale_, GetMovieTimeScale(GetTrackMovie(track_)));
  start_ = -1;
  // Its user may have given the media another time scale since, which changes no speed.
  const Fixed rate = FixDiv(static_cast<Fixed>(mediaScale_), GetMediaTimeScale(media_));
  const OSErr error =
      InsertMediaIntoTrack(track_, static_cast<TimeValue>(start), static_cast<TimeValue>(played_ + foreign),
                           static_cast<TimeValue>(shown_ - played_), rate);
  played_ = shown_;
  // Counted from the start of the run, so that rounding does not add up: ten pieces of 33 at scale
  // 1000 are 198 of 600, but 19 each would make 190.
  duration_ = std::max(duration_, runStart_ + toMovie(played_ - runMedia_));
  return error;
}

bool GrowingTrack::isSame(TimeValue64 one, TimeValue64 other) const {
  // Two units of the movie and two of the media: 302 for scales of 600 and 90000.
  return std::abs(one - other) <= toMedia(2) + 2;
}
TimeValue64 GrowingTrack::toMovie(TimeValue64 mediaTime) const {
  return convert(mediaTime, mediaScale_, movieScale_);
}
TimeValue64 GrowingTrack::toMedia(TimeValue64 movieTime) const {
  return convert(movieTime, movieScale_, mediaScale_);
}
