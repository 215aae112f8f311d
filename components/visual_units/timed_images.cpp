#include "timed_images.h"

#include <algorithm>
#include <utility>

#include "host/mirel/data.h"
#include "kinemo/time_bases.h"

namespace {

double secondsOf(const TimeRecord& time) {
  return time.scale > 0 ? static_cast<double>(time.value) / time.scale : 0;
}

VITimeStamp stampOf(std::uint64_t hostTime) {
  VITimeStamp stamp{};
  stamp.hostTime = hostTime;
  stamp.flags = hostTimeValid;
  return stamp;
}

std::uint64_t hostTimeOf(const VITimeStamp* time) { return time ? time->hostTime : VIGetCurrentHostTime(); }

// The image tells the movie time that it belongs to, or none.
void setMovieTime(VIPixelBufferRef image, const TimeRecord* time) {
  if (!time) {
    VIBufferRemoveAttachment(image, kVIBufferMovieTimeKey);
    return;
  }
  const Owned<MRDataRef> data(MRDataCreate(nullptr, time, sizeof *time));
  VIBufferSetAttachment(image, kVIBufferMovieTimeKey, data, kVIAttachmentModeShouldPropagate);
}

}  // namespace

// A time base that is gone stands still.
TimedImages::Position TimedImages::positionAt(TimeBase base, std::uint64_t hostTime) {
  TimeRecord time{};
  if (!base) return {};
  GetTimeBaseTime(base, 0, &time);
  const double rate = GetTimeBaseEffectiveRate(base) / 65536.0;
  const double ahead = static_cast<double>(static_cast<std::int64_t>(hostTime - VIGetCurrentHostTime())) /
                       VIGetHostClockFrequency();
  // The time base's scale may be too coarse for the time that it was set to.
  const double unit = time.scale > 0 ? 1.0 / time.scale : 0;
  return {secondsOf(time) + ahead * rate + (rate < 0 ? -unit : unit), rate};
}

TimeBase TimedImages::base() const {
  const Lock lock(mutex_);
  return base_;
}

// How many of the waiting images have come up to a position; the last of them is to be seen.
std::size_t TimedImages::countDue(const Position& position) const {
  const auto isDue = [&](const Entry& entry) {
    if (!entry.seconds) return true;
    return position.rate < 0 ? *entry.seconds >= position.seconds : *entry.seconds <= position.seconds;
  };
  const auto last = std::find_if(waiting_.rbegin(), waiting_.rend(), isDue);
  return static_cast<std::size_t>(waiting_.rend() - last);
}

// The first ones. The caller lets go of them after the lock.
void TimedImages::drop(std::size_t count, Fates* fates) {
  for (; count > 0; --count) {
    fates->push_back({std::move(waiting_.front().image), false});
    waiting_.pop_front();
  }
}

VITimeStamp TimedImages::add(VIPixelBufferRef image, const TimeRecord* time, bool isDue, Fates* fates) {
  setMovieTime(image, time);
  const std::uint64_t now = VIGetCurrentHostTime();
  const TimeBase timeBase = time ? time->base : nullptr;
  const Position position = positionAt(timeBase, now);
  Entry entry{Image::retained(image), {}};
  if (timeBase && !isDue) entry.seconds = secondsOf(*time);
  std::uint64_t due = now;
  if (entry.seconds && position.rate != 0) {
    const double wait = (*entry.seconds - position.seconds) / position.rate;
    if (wait > 0) due += static_cast<std::uint64_t>(std::min(wait, 1e6) * VIGetHostClockFrequency());
  }
  const Lock lock(mutex_);
  // How long after this one an image comes, in the direction in which the time base goes.
  const auto secondsAfter = [&](const Entry& each) {
    return (*each.seconds - *entry.seconds) * (position.rate < 0 ? -1 : 1);
  };
  // Compressed films have their pictures in the order in which they are decoded. Those that come much later were
  // left behind by a jump.
  constexpr double longestDelay = 1;
  const auto stays = [&](const Entry& each) {
    mutex_.isHeld();
    if (timeBase != base_ || !entry.seconds) return false;
    if (!each.seconds) return true;
    const double after = secondsAfter(each);
    return after < 0 || (after > 0 && after < longestDelay);
  };
  const auto kept = std::stable_partition(waiting_.begin(), waiting_.end(),
                                          [&](const Entry& each) { return !stays(each); });
  drop(static_cast<std::size_t>(kept - waiting_.begin()), fates);
  const auto next = std::find_if(waiting_.begin(), waiting_.end(),
                                 [&](const Entry& each) { return each.seconds && secondsAfter(each) > 0; });
  waiting_.insert(next, std::move(entry));
  base_ = timeBase;
  // Nobody may ever take those that are due.
  const std::size_t count = countDue(position);
  if (count > 1) drop(count - 1, fates);
  return stampOf(due);
}

Image TimedImages::take(const VITimeStamp* time, Fates* fates) {
  const Position position = positionAt(base(), hostTimeOf(time));
  Image old;  // goes after the lock
  const Lock lock(mutex_);
  if (const std::size_t count = countDue(position)) {
    drop(count, fates);
    fates->back().wasSeen = true;
    old = std::exchange(seen_, fates->back().image);
  }
  isTaken_ = true;
  return seen_;
}

bool TimedImages::hasNew(const VITimeStamp* time) const {
  const Position position = positionAt(base(), hostTimeOf(time));
  const Lock lock(mutex_);
  return !isTaken_ || countDue(position) > 0;
}

void TimedImages::flush(Fates* fates) {
  const Lock lock(mutex_);
  drop(waiting_.size(), fates);
}

void TimedImages::giveAgain() {
  const Lock lock(mutex_);
  isTaken_ = !seen_;
}
