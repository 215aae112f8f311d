/*
 * Copies the media of all tracks into their new ones, in two steps. First each track gets a plan
 * from the first class that can handle it, and an error there ends all before anything is written.
 * Then Copying writes: tracks without a plan go first and whole, the others one after another or
 * in slices of time that lie side by side. Both ways rely on copyFirst, because after it each
 * track that is not done has a plan.
 */
#include "moviefile/flattening/track_copies.h"

#include <algorithm>

#include "editing/edit_list.h"
#include "editing/editing.h"
#include "host/drop_error.h"
#include "host/fixed.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/interesting_times.h"
#include "movie/edits.h"
#include "movie/interesting_times.h"
#include "movie/loading.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "movie/valid.h"
#include "moviefile/flattening/planned_pictures.h"
#include "moviefile/flattening/planned_sound.h"
#include "moviefile/flattening/planned_stretches.h"
#include "moviefile/flattening/planned_texts.h"
#include "moviefile/flattening/planned_time_code.h"
#include "moviefile/flattening/possible_samples.h"

namespace {

// One byte less than 10 MiB. Larger tracks are not loaded as a whole before they are written in
// sequence.
constexpr std::int64_t smallTrack = 0x9FFFFF;

// Holds references to the copies and the settings, so both must outlive it. Progress is kept in
// the copies themselves: isDone ends the work on a track, and skips counts the slices that it
// still sits out.
class Copying {
 public:
  Copying(std::vector<TrackCopy>& copies, const CopySettings& settings)
      : copies_(copies), settings_(settings) {}

  OSErr inSequence() {
    if (const OSErr error = copyFirst()) return error;
    for (TrackCopy& one : copies_) {
      if (one.isDone) continue;
      const TimeValue end = endOf(one);
      std::int64_t size = 0;
      // A track whose size cannot be found out counts as small.
      const bool isSmall = GetTrackDataSize64_priv(one.source, 0, end, &size) != noErr || size <= smallTrack;
      if (settings_.loadsAhead && isSmall) load(one, 0, end);
      if (const OSErr error = one.plan->writeUntil(end)) return error;
    }
    return noErr;
  }

  // Time runs in steps of one slice, in the scale of the movie, and each track is written ahead of
  // it by its own preroll. So the clock starts below zero: with a longest preroll of 600 it begins
  // at -600, where that track is already at 0 and one without preroll still waits. The slice must
  // be above zero, or the clock would stand still.
  OSErr inSlices() {
    Movie movie = (*copies_.front().source)->movie;
    const std::int64_t second = (*movie)->timeScale;
    TimeValue longestPreroll = 0;
    for (TrackCopy& one : copies_) {
      prepare(one);
      longestPreroll = std::max(longestPreroll, one.preroll);
    }
    if (const OSErr error = copyFirst()) return error;
    std::int64_t time = -std::int64_t{longestPreroll}, nextLoad = time;
    while (time < settings_.end) {
      if (settings_.loadsAhead && time >= nextLoad) {
        constexpr int slicesAhead = 8;
        for (const TrackCopy& one : copies_) {
          if (!one.isDone) load(one, time + one.preroll, std::int64_t{slicesAhead} * settings_.slice);
        }
        // Counted from the present time, not from the last load, because a long wait can have
        // moved the clock far past that.
        nextLoad = time + std::int64_t{slicesAhead} * settings_.slice;
      }
      bool onlyWaits = true;
      for (TrackCopy& one : copies_) {
        if (one.isDone) continue;
        if (one.skips > 0) {
          // A track whose wait ends in this round writes in the next one, so the clock must not
          // jump now.
          if (--one.skips == 0) onlyWaits = false;
          continue;
        }
        onlyWaits = false;
        if (const OSErr error = copySlice(one, time + one.preroll, second)) return error;
      }
      if (onlyWaits) {
        // Nobody has anything before the shortest of these waits is over.
        std::int64_t wait = INT64_MAX;
        for (const TrackCopy& one : copies_) {
          if (!one.isDone) wait = std::min(wait, one.skips);
        }
        // No track set a wait, so all of them are done.
        if (wait == INT64_MAX) return noErr;
        for (TrackCopy& one : copies_) one.skips -= std::min(one.skips, wait);
        // The waits have already lost one for this round, and the step below adds that slice. If
        // the shortest was 5, it is 4 now, and the clock moves on by 4 and 1.
        time += wait * settings_.slice;
      }
      time += settings_.slice;
    }
    return noErr;
  }

 private:
  TimeValue endOf(const TrackCopy& one) const {
    return std::min({(*one.source)->duration, settings_.end, one.end});
  }

  static void load(const TrackCopy& one, std::int64_t start, std::int64_t duration) {
    // A damaged track can claim to end before it begins.
    const std::int64_t length = std::max((*one.source)->duration, 0);
    // Starts before zero occur during the preroll. The length is limited as well, so that start
    // and length together stay within 32 bits.
    const auto from = static_cast<TimeValue>(std::clamp<std::int64_t>(start, 0, length));
    dropError(
        "what is not in memory is read when it plays",
        PrivateLoadTrackIntoRam_priv(
            one.source, from, static_cast<TimeValue>(std::min<std::int64_t>(duration, INT32_MAX - from)),
            loadForCopying));
    if (Media media = (*one.source)->media) LoadMediaIntoRamComplete_priv(media);
  }

  void prepare(TrackCopy& one) const {
    const bool beginsWithSilence = one.speeds == Speeds::normal;
    // What plays at normal speed is written from 0 on, even if the source track begins with a gap.
    one.start = beginsWithSilence ? 0 : GetTrackOffset_priv(one.source);
    TimeRecord preroll{};
    Media media = (*one.source)->media;
    if (settings_.honoursPreroll && media && MediaGetPreRollTime((*media)->handler, &preroll) == noErr) {
      one.preroll = limitedTimeValue(mediaToTrackTime(media, preroll.value, 0));
    }
  }

  // Tracks without a plan cannot be written in pieces, so they are copied here in one go. Planned
  // ones that want to be preloaded come here, too, if the settings ask for it. Both are marked as
  // done, which keeps the loops that follow from using a missing plan.
  OSErr copyFirst() {
    for (TrackCopy& one : copies_) {
      const bool isPreloaded = settings_.copiesPreloadedFirst && preloads(one.source);
      if (!isPreloaded && one.plan) continue;
      const TimeValue end = endOf(one);
      if (settings_.loadsAhead && one.plan) load(one, 0, end);
      const OSErr error =
          one.plan ? one.plan->writeUntil(end)
                   : CopyTrackMedia_priv(one.source, one.target, 0, std::max(end, 0), 0, &one.copy);
      if (error != noErr) return error;
      one.isDone = true;
    }
    return noErr;
  }

  static bool preloads(Track track) {
    constexpr std::uint32_t wholeTrack = 0x3;
    const auto& wanted = (*track)->preload;
    return wanted.flags & wholeTrack && wanted.time == -1;
  }

  // Writes what a track has for one slice, or finds out how long it can be left alone. The time
  // already includes the preroll of the track.
  OSErr copySlice(TrackCopy& one, std::int64_t time, std::int64_t second) {
    const std::int64_t slice = settings_.slice, end = endOf(one);
    if (one.start >= time + slice) {
      // One less, because the present round passes anyway. With a slice of 300, a start at 0 and a
      // time of -600, one more round is skipped, and the track writes when its time is 0.
      one.skips = std::max<std::int64_t>((one.start - time) / slice - 1, 0);
      return noErr;
    }
    if (time >= end) {
      one.isDone = true;
      return noErr;
    }
    // The track begins within this slice, so there is no sample at this time from which to look
    // for the next.
    if (time < one.start) return one.plan->writeUntil(std::min(time + slice, end));
    std::int64_t length = slice;
    TimeValue next = -1;
    GetTrackNextInterestingTime_priv(one.source, nextTimeMediaSample, static_cast<TimeValue>(time), fixedOne,
                                     &next, nullptr);
    if (next < 0) next = static_cast<TimeValue>(end);
    if (next - time > second) {
      // Nothing changes for so long: it is copied in one piece.
      const std::int64_t slices = std::max<std::int64_t>((next - time) / slice, 1);
      length = slices * slice;
      one.skips = slices - 1;
    }
    return one.plan->writeUntil(std::min(time + length, end));
  }

  std::vector<TrackCopy>& copies_;
  const CopySettings& settings_;
};

// Does nothing once a plan exists, so the order of the calls decides which class gets a track that
// several could plan. The plan gets the address of the copy, so the tracks must stay where they
// are in memory until all is written.
template <typename Plan, typename... More>
void planAs(TrackCopy& one, More... more) {
  if (!one.plan && Plan::canPlan(one.source))
    one.plan = std::make_unique<Plan>(one.source, one.target, &one.copy, one.end, more...);
}

OSErr plan(TrackCopy& one) {
  if (!isMedia((*one.target)->media)) return noErr;
  planAs<PlannedPictures>(one, one.gaps);
  planAs<PlannedSound>(one, one.speeds);
  planAs<PlannedStretches>(one, one.speeds);
  planAs<PlannedTexts>(one);
  planAs<PlannedTimeCode>(one);
  const OSErr error = one.plan ? one.plan->plan() : OSErr{noErr};
  // Too large is no failure here: the plan is dropped, and copyFirst then copies the track as it
  // is.
  if (error != PlannedTrack::tooLarge) return error;
  one.plan.reset();
  return noErr;
}

}  // namespace

OSErr copyTracks(std::vector<TrackCopy>& copies, const CopySettings& settings) {
  if (copies.empty()) return noErr;
  PossibleSamples possible(settings.slice);
  for (TrackCopy& one : copies) {
    // A track without room is not left out. It gets no plan and is copied whole.
    if (!possible.haveRoomFor(one.source)) continue;
    if (const OSErr error = plan(one)) return error;
  }
  Copying copying(copies, settings);
  // A single track has nothing to lie beside, so it is written in sequence even if slices are
  // wanted.
  return settings.interleaves && copies.size() > 1 ? copying.inSlices() : copying.inSequence();
}
