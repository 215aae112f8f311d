/*
 * Fills the places of a track with media as an importer delivers it. playExpected() records each
 * delivery in a part, in units shared by all scales, and update() rebuilds the edits through
 * playWhatHasCome(), where a Filling turns the covered stretch of a place into edits and leaves
 * the rest as a place. Places behind the track's end wait in reverse, the next one at the back of
 * the vector. Filling relies on parts being in order of film time. expectNoMedia() gives up what
 * is still open only if loadingImporters is already 0.
 */
#include "editing/coming_media.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>

#include "editing/editing.h"
#include "host/fixed.h"
#include "kinemo/errors.h"
#include "movie/edits.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "movie/valid.h"

namespace {

constexpr TimeValue withoutEnd = INT32_MAX;

// --- Times of the film as it would be without edits

constexpr TimeValue64 unitsPerSecond = 11'289'600'000;  // all usual scales and rates are whole in them

double speed(Fixed rate) { return rate == 0 ? 1 : rate / 65536.0; }

TimeValue64 toUnits(TimeValue64 time, TimeScale scale, Fixed rate = fixedOne) {
  constexpr TimeValue64 longest =
      INT64_MAX / unitsPerSecond / 4;  // in seconds, for all rates that make sense
  // Whole seconds are multiplied as integers and only the remainder goes through a double: 1001 at
  // scale 600 is one second and 401 * 18,816,000 units. The limit, a quarter of the range, leaves
  // room for sums.
  const TimeValue64 seconds = std::clamp(time / scale, -longest, longest);
  const TimeValue64 units =
      seconds * unitsPerSecond +
      std::llround(static_cast<double>(time % scale) * static_cast<double>(unitsPerSecond) / scale);
  if (rate == fixedOne || rate == 0) return units;
  constexpr double most = static_cast<double>(longest * unitsPerSecond);
  return std::llround(std::clamp(static_cast<double>(units) * speed(rate), -most, most));
}

// So many units in another scale, not rounded.
double fromUnits(TimeValue64 units, TimeScale scale) {
  return static_cast<double>(units) / static_cast<double>(unitsPerSecond) * scale;
}
// Rounds down, but takes what lacks less than 0.001 for whole: 4.9995 gives 5, 4.99 gives 4.
TimeValue64 wholeBelow(double time) {
  constexpr double almostOne = 0.999;
  return static_cast<TimeValue64>(std::floor(time + 1 - almostOne));
}

TimeScale scaleOf(Track track) { return std::max((*(*track)->movie)->timeScale, 1); }

// --- Places

constexpr TimeValue64 firstPlace = -2;
// A start of 100 is kept as a mediaTime of -102 and read back by the same subtraction; -1 stays
// free for edits that play nothing.
TimeValue64 startOf(const TrackEditEntry& place) { return firstPlace - place.mediaTime; }
TrackEditEntry placeFor(TimeValue64 start, TimeValue duration, Fixed rate) {
  // A negative start would give a mediaTime above -2, which is no longer a place.
  return {duration, firstPlace - std::max<TimeValue64>(start, 0), rate};
}

// Plays what has come for one place, and leaves a place for the rest.
class Filling {
 public:
  Filling(Track track, const TrackEditEntry& place, Edits* edits)
      : track_(track), place_(place), edits_(edits) {}

  void play(const ComingMedia& coming) {
    for (const ComingMedia::Part& part : coming.parts) {
      if (part.end <= startOf(place_)) continue;
      // A part that begins behind the place fills all the rest with nothing: inPlace() stops at
      // the place's end, and later parts lie further on still.
      if (const TimeValue64 start = inPlace(part.start); start > done_) playNothing(start);
      if (const TimeValue64 end = inPlace(part.end); end > done_) play(part, end);
    }
    if (done_ < place_.trackDuration) edits_->push_back(restOfPlace(track_, place_, done_));
  }

 private:
  // A time of the film as one after the beginning of the place.
  TimeValue64 inPlace(TimeValue64 time) const {
    // At rate 2 the place runs through the film twice as fast: 10 seconds from its start are unit
    // 3000 at scale 600. Limiting comes before the conversion to an integer.
    const double length = fromUnits(time - startOf(place_), scaleOf(track_)) / speed(place_.mediaRate);
    return wholeBelow(std::clamp<double>(length, 0, place_.trackDuration));
  }

  void playNothing(TimeValue64 end) {
    edits_->push_back({static_cast<TimeValue>(end - done_), -1, fixedOne});
    done_ = end;
  }

  void play(const ComingMedia::Part& part, TimeValue64 end) {
    constexpr double moment = 0.001;  // in seconds: that much nobody notices
    const TimeScale mediaScale = std::max((*(*track_)->media)->timeScale, 1);
    const double partSpeed = speed(part.rate), scale = scaleOf(track_);
    const TimeValue64 now = startOf(place_) + toUnits(done_, scaleOf(track_), place_.mediaRate);
    // How far into the part's media the film is at done_, not rounded, so that it shows when a cut
    // fell inside a media unit.
    const double time = fromUnits(std::max<TimeValue64>(now - part.start, 0), mediaScale) * partSpeed;
    const double nearest = std::round(time);
    const Fixed rate = part.rate == fixedOne ? place_.mediaRate : FixMul(place_.mediaRate, part.rate);
    auto mediaTime = static_cast<TimeValue64>(nearest);
    // With media scale 10 and movie scale 600, a time of 3.5 is 0.05 seconds off: unit 3 plays
    // until unit 4 begins, and the remainder starts at unit 4.
    if (std::abs(time - nearest) / mediaScale > std::max(moment, 0.5 / scale)) {
      // A picture that was cut in two shows its rest.
      mediaTime = static_cast<TimeValue64>(std::floor(time)) + 1;
      const auto next = std::llround(static_cast<double>(mediaTime) / mediaScale / partSpeed *
                                     static_cast<double>(unitsPerSecond));
      const TimeValue64 restEnd = std::min(inPlace(part.start + next), end);
      if (restEnd > done_) add(restEnd, part.mediaTime + mediaTime - 1, rate);
    }
    if (end <= done_) return;
    // A media scale finer than the movie's rounds up, any other down: 7.3 gives 8 or 7. Both times
    // passed on stop at the part's last unit, mediaEnd - 1.
    const TimeValue64 shown = mediaScale > scale ? -wholeBelow(-time) : wholeBelow(time),
                      last = part.mediaEnd - 1;
    add(end,
        pictureNear(track_, std::min(part.mediaTime + mediaTime, last),
                    std::min(part.mediaTime + shown, last)),
        rate);
  }

  void add(TimeValue64 end, TimeValue64 mediaTime, Fixed rate) {
    const auto duration = static_cast<TimeValue>(end - std::exchange(done_, end));
    // A piece at the same rate that goes on where the last edit stops, to within one track unit,
    // only lengthens it; otherwise a steady delivery would add edit after edit.
    if (!edits_->empty() && edits_->back().mediaTime >= 0 && edits_->back().mediaRate == rate) {
      TrackEditEntry& last = edits_->back();
      const TimeValue64 next = last.mediaTime + trackToMediaTime(track_, last.trackDuration, rate);
      const TimeValue64 rounded = std::max<TimeValue64>(trackToMediaTime(track_, 1, rate), 1);
      if (std::abs(next - mediaTime) < rounded && last.trackDuration <= INT32_MAX - duration) {
        last.trackDuration += duration;
        return;
      }
    }
    edits_->push_back({duration, mediaTime, rate});
  }

  const Track track_;
  const TrackEditEntry place_;
  Edits* const edits_;
  TimeValue64 done_ = 0;
};

// When the last media of a track really ends, which may be less than a unit of the movie behind the track's end.
TimeValue64 endOfMedia(Track track) {
  const TimeValue64 end = toUnits((*track)->duration, scaleOf(track));
  const std::int32_t count = (*track)->edits.count;
  const Media media = (*track)->media;
  if (count == 0 || !isMedia(media) || (*media)->timeScale < 1) return end;
  const TrackEditEntry& last = trackEdits(track)[count - 1];
  if (last.mediaTime < 0 || last.mediaRate != fixedOne) return end;
  const TimeValue64 exact = toUnits((*track)->duration - last.trackDuration, scaleOf(track)) +
                            toUnits((*media)->displayEndTime - last.mediaTime, (*media)->timeScale);
  // 44,101 units at media scale 44,100 make a track of 600 units at movie scale 600. The exact end
  // is 256,000 shared units later, less than the 18,816,000 of one movie unit, so it counts.
  return exact > end && exact - end < toUnits(1, scaleOf(track)) ? exact : end;
}

void expectBehind(Track track) {
  if ((*track)->edits.coming) return;
  auto coming = std::make_unique<ComingMedia>();
  coming->end = endOfMedia(track);
  coming->behind.push_back(placeFor(toUnits((*track)->duration, scaleOf(track)), withoutEnd, fixedOne));
  (*track)->edits.coming = coming.release();
}

// The track with all that has come.
OSErr update(Track track, ComingMedia* coming) {
  const TrackEditEntry* const old = trackEdits(track);
  // Work is done on copies until the duration fits and there is room, so an error leaves edits and
  // places as they were; the part stays recorded for the next update.
  Edits edits(old, old + (*track)->edits.count), behind = coming->behind;
  playWhatHasCome(track, &edits, &behind);
  TimeValue64 duration = 0;
  for (const TrackEditEntry& edit : edits) duration += edit.trackDuration;
  if (duration > INT32_MAX) return badDuration;
  const auto count = static_cast<std::int32_t>(edits.size());
  if (const OSErr error = addSplitSpace_priv(track, count - (*track)->edits.count)) return error;
  // Has to be asked before the edits are overwritten. With a place among them the change may be
  // anywhere, so the whole track is reported as edited; otherwise only what lies behind the old
  // end.
  const bool wasInside =
      std::any_of(trackEdits(track), trackEdits(track) + (*track)->edits.count, isYetToCome);
  coming->behind.swap(behind);
  std::copy(edits.begin(), edits.end(), trackEdits(track));
  (*track)->edits.count = count;
  const TimeValue before = std::exchange((*track)->duration, static_cast<TimeValue>(duration));
  if (!wasInside && before == duration) return noErr;
  const TimeValue from = wasInside ? 0 : std::min(before, (*track)->duration);
  return editedTrackSegment_priv(track, from, (*track)->duration - from);
}

constinit thread_local const ImportersTurn* latestTurn = nullptr;

}  // namespace

void forgetComingMedia(Track track) { delete std::exchange((*track)->edits.coming, nullptr); }

void expectMedia(Movie movie) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) expectBehind((*movie)->tracks[i]);
}

void expectNoMedia(Movie movie) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const Track track = (*movie)->tracks[i];
    if (ComingMedia* const coming = (*track)->edits.coming) update(track, coming);
  }
}

bool isExpectingMedia(Track track) {
  const ComingMedia* const coming = (*track)->edits.coming;
  return coming && !coming->behind.empty();
}

TimeValue completeUntil(Track track) {
  TimeValue time = 0;
  const TrackEditEntry* const edits = trackEdits(track);
  for (std::int32_t i = 0; i < (*track)->edits.count && !isYetToCome(edits[i]); ++i)
    time += edits[i].trackDuration;
  return time;
}

// Turns form a stack through outer_, one for each thread, so they have to end in reverse order, as
// local objects do.
ImportersTurn::ImportersTurn(Movie movie) : movie_(movie), outer_(std::exchange(latestTurn, this)) {}
ImportersTurn::~ImportersTurn() { latestTurn = outer_; }
bool ImportersTurn::isOn(Movie movie) {
  const ImportersTurn* turn = latestTurn;
  while (turn && turn->movie_ != movie) turn = turn->outer_;
  return turn;
}
bool ImportersTurn::isLatest(Movie movie) { return latestTurn && latestTurn->movie_ == movie; }

bool playExpected(Track track, TimeValue start, TimeValue64 mediaTime, TimeValue64 mediaDuration, Fixed rate,
                  OSErr* error) {
  expectBehind(track);
  ComingMedia* const coming = (*track)->edits.coming;
  std::vector<ComingMedia::Part>& parts = coming->parts;
  const TimeScale mediaScale = std::max((*(*track)->media)->timeScale, 1);
  // An importer without times of its own just appends; once it has named another time, a start
  // equal to the track's end is taken literally.
  const bool isAtEnd = start == (*track)->duration && !coming->hasOwnTimes;
  TimeValue64 place = start < 0 || isAtEnd ? coming->end : toUnits(start, scaleOf(track));
  // What is less than a unit of the movie comes from rounding.
  if (std::abs(place - coming->end) <= toUnits(1, scaleOf(track))) place = coming->end;
  if (place < coming->end) return false;
  coming->hasOwnTimes = coming->hasOwnTimes || !isAtEnd;
  const bool continues = !parts.empty() && parts.back().end == place && parts.back().mediaEnd == mediaTime &&
                         parts.back().rate == rate;
  if (!continues) parts.push_back({place, place, mediaTime, mediaTime, rate});
  ComingMedia::Part& part = parts.back();
  part.mediaEnd += mediaDuration;
  // The end is computed from the whole part each time, so rounding does not add up over many
  // deliveries. One second of media at rate 2 lasts half a second.
  part.end = part.start +
             static_cast<TimeValue64>(std::llround(
                 static_cast<double>(toUnits(part.mediaEnd - part.mediaTime, mediaScale)) / speed(rate)));
  coming->end = part.end;
  *error = update(track, coming);
  return true;
}

void playWhatHasCome(Track track, Edits* edits, Edits* behind) {
  const ComingMedia* const coming = (*track)->edits.coming;
  if (!coming) return;
  Edits all;
  const auto add = [&](const TrackEditEntry& edit) {
    if (isYetToCome(edit) && isMedia((*track)->media)) {
      Filling(track, edit, &all).play(*coming);
    } else {
      all.push_back(edit);
    }
  };
  std::for_each(edits->begin(), edits->end(), add);
  std::for_each(behind->rbegin(), behind->rend(), add);
  behind->clear();
  // Of A, a gap and an endless place, only A stays; the place goes to the front of behind and the
  // gap to its back, to be taken first.
  for (; !all.empty() && all.back().mediaTime < 0; all.pop_back()) behind->push_back(all.back());
  if (!(*(*track)->movie)->importing.loadingImporters) {
    behind->clear();
    // Places that remain inside the track become plain gaps: -102 turns into -1, while media times
    // stay.
    for (TrackEditEntry& edit : all) edit.mediaTime = std::max<TimeValue64>(edit.mediaTime, -1);
  }
  edits->swap(all);
}

TrackEditEntry restOfPlace(Track track, const TrackEditEntry& place, TimeValue64 offset) {
  const auto left = static_cast<TimeValue>(place.trackDuration - offset);
  // An offset of 600 at scale 600 moves the remembered time on by one second, or by two at rate 2.
  // An endless place stays endless.
  return placeFor(startOf(place) + toUnits(offset, scaleOf(track), place.mediaRate),
                  place.trackDuration == withoutEnd ? withoutEnd : left, place.mediaRate);
}

OSErr countPlacesBehind(Track track, std::int32_t edits, std::int32_t* count) {
  *count = 0;
  ComingMedia* const coming = (*track)->edits.coming;
  if (!coming || coming->behind.empty()) return noErr;
  const std::size_t now = coming->behind.size();
  *count = static_cast<std::int32_t>(now);
  // Reserving here lets putBehindEnd() add places without allocating once the track has begun to
  // change.
  coming->behind.reserve(2 * now + static_cast<std::size_t>(std::max((*track)->edits.count + edits, 0)));
  return noErr;
}

void showPlacesUntil(Track track, TimeValue time) {
  ComingMedia* const coming = (*track)->edits.coming;
  if (!coming) return;
  while (!coming->behind.empty() && (*track)->duration < time) {
    TrackEditEntry next = coming->behind.back();
    const TimeValue missing = time - (*track)->duration;
    if (next.trackDuration > missing) {
      coming->behind.back() = isYetToCome(next)
                                  ? restOfPlace(track, next, missing)
                                  : TrackEditEntry{next.trackDuration - missing, -1, next.mediaRate};
      next.trackDuration = missing;
    } else {
      coming->behind.pop_back();
    }
    *openEditList(track, (*track)->edits.count, 1) = next;
    (*track)->duration += next.trackDuration;
  }
}

void putBehindEnd(Track track, const TrackEditEntry& edit) {
  if (isExpectingMedia(track) && edit.trackDuration > 0) (*track)->edits.coming->behind.push_back(edit);
}

void convertPlacesBehind(Edits* behind, TimeScale from, TimeScale to) {
  if (behind->empty()) return;
  const TrackEditEntry last = behind->front();  // which has no end
  // In playing order and without the endless place, whose INT32_MAX is no length to be converted.
  Edits others(behind->rbegin(), behind->rend() - 1);
  others.resize(static_cast<std::size_t>(convertEdits(others, 0, from, to, nullptr)));
  behind->assign(others.rbegin(), others.rend());
  behind->insert(behind->begin(), last);
}

void convertRatesOfParts(Track track, TimeScale from, TimeScale to) {
  ComingMedia* const coming = (*track)->edits.coming;
  if (!coming) return;
  // Going from scale 600 to 1200 halves the rate, so the unchanged media times still last as long
  // in the film.
  for (ComingMedia::Part& part : coming->parts) part.rate = FixMul(part.rate, FixDiv(from, to));
}
