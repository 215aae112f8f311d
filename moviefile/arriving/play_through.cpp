#include <algorithm>

#include "foundation/debug_keys.h"
#include "host/clock.h"
#include "host/fixed.h"
#include "kinemo/calls/data_handler.h"
#include "kinemo/calls/movie_importer.h"
#include "kinemo/errors.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "moviefile/arriving/time_table.h"
#include "moviefile/movie_status.h"

namespace {

constexpr std::int64_t forEver = 0x7FFFFFFF;
constexpr std::int64_t ticksPerSecond = 60;

// How long the rest takes, rounded up.
std::int64_t secondsFor(std::int64_t bytes, std::int64_t rate) {
  return std::clamp<std::int64_t>((bytes + rate - 1) / rate, 0, forEver);
}

// In seconds.
std::int64_t playingTimeOf(Movie movie) {
  const Fixed rate = (*movie)->preferredRate;
  const std::int64_t seconds = (*movie)->duration / (*movie)->timeScale;
  return rate > 0 ? seconds * fixedOne / rate : seconds;
}

class Estimate {
 public:
  explicit Estimate(Movie movie)
      : movie_(movie),
        arrival_(arrivalOf(movie)),
        now_(TickCount()),
        time_(GetMovieTime_priv(movie, nullptr)) {}

  bool run() {
    auto& last = arrival_.playThrough;
    const bool asksData = !arrival_.isAllThere && arrival_.needsTable;
    if (asksData) {
      constexpr std::uint32_t soon = 14;
      if (last.mode == last.unknown) {
        readSettings();
      } else if (now_ - last.askedAt <= soon) {
        return last.answer;
      }
    }
    const bool isFastEnough = !asksData || askData();
    askImporters();
    const bool isPossible = isEnoughLeft() && isFastEnough;
    last.answer = isPossible;
    if (isPossible) last.percent = 100;
    last.askedAt = now_;
    return isPossible;
  }

 private:
  void readSettings() {
    bool checksBytes = true;
    std::int32_t seconds = 3;
    KMDebugKeysGetBoolean_priv("CheckBytesForPlayThrough", &checksBytes, true, nullptr, 0xA98A);
    KMDebugKeysGetInteger_priv("CheckBytesForPlayThroughBufferTime", &seconds, 3, nullptr, 0xA99A);
    auto& settings = arrival_.playThrough;
    settings.mode = checksBytes ? settings.checksBytes : settings.checksSeconds;
    settings.bufferSeconds = static_cast<float>(seconds);
  }

  // Below 0 when there is nothing to judge by.
  std::int64_t rateOf(const TimeTableEntry& entry) const {
    std::int32_t rate = -1;
    if (entry.tellsRate && DataHGetDataRate(entry.dataHandler, 0, &rate) == noErr && rate >= 0) return rate;
    if (entry.largestOffset == 0) return -1;
    const std::int64_t ticks = std::max<std::int64_t>(now_ - entry.madeAt, 1);
    return entry.available / ticks * ticksPerSecond + entry.available % ticks * ticksPerSecond / ticks;
  }

  // False when the data comes too slowly, whatever time is left.
  bool askData() {
    seconds_ = -1;
    comesAsItPlays_ = true;
    bool isFastEnough = true;
    for (const TimeTableEntry& entry : arrival_.timeTable.entries) {
      const std::int64_t rate = rateOf(entry), rest = entry.largestOffset - entry.available;
      if (rate < 0 || (rate == 0 && rest <= 0)) continue;  // a finished one may have more than is needed
      if (rate == 0) return false;
      // Once it plays, what it needs next may come before the rest, of which less is there then.
      const auto& last = arrival_.playThrough;
      if (isFastEnough && last.mode == last.checksBytes && !last.isPromised)
        isFastEnough = arrivesInTime(entry, rate);
      comesAsItPlays_ = comesAsItPlays_ && secondsFor(entry.largestOffset, rate) <= playingTimeOf(movie_);
      seconds_ = std::max(seconds_, secondsFor(std::max<std::int64_t>(rest, 0), rate));
      arrivedIn_ = std::max(arrivedIn_, secondsFor(entry.available, rate));
    }
    return isFastEnough;
  }

  // Goes through the slots that are still to be played.
  bool arrivesInTime(const TimeTableEntry& entry, std::int64_t rate) const {
    const float speed = static_cast<float>((*movie_)->preferredRate) / 65536;
    if (speed <= 0) return true;
    const SlotScale slots = slotsOf(movie_);
    const float scale = static_cast<float>((*movie_)->timeScale);
    const float slotSeconds = static_cast<float>(slots.increment) / scale;
    const auto buffered =
        static_cast<std::int64_t>(static_cast<float>(slots.increment) * arrival_.playThrough.bufferSeconds);
    const auto count = std::min<std::int64_t>(slots.count, std::ssize(entry.slots));
    const auto start = std::clamp<std::int64_t>((time_ + buffered) / slots.increment, 0,
                                                std::max<std::int64_t>(count - 1, 0));
    constexpr float plenty = 1e15F;  // so that all slots together stay within 64 bits
    const auto bytesPerSlot =
        static_cast<std::int64_t>(std::min(static_cast<float>(rate) * slotSeconds / speed, plenty));
    StreamingLog* const log = &entry == &arrival_.timeTable.entries.front() ? arrival_.log.get() : nullptr;
    if (log) log->logRate(entry.available, static_cast<float>(time_) / scale, rate);

    std::int64_t expected = entry.available;
    bool isInTime = true;
    for (std::int64_t slot = start; slot < count; ++slot, expected += bytesPerSlot) {
      const std::int64_t needed = entry.slots[static_cast<std::size_t>(slot)];
      if (log) log->logSlot(static_cast<float>(slot) * slotSeconds, needed, expected);
      if (entry.largestOffset <= expected) break;
      isInTime = needed <= expected;
      if (!isInTime) break;
    }
    if (log) log->logPlayThrough(isInTime);
    return isInTime;
  }

  void askImporters() {
    if (seconds_ < 0) return;
    for (ComponentInstance importer : loadingImporters(movie_)) {
      TimeRecord left{};
      if (MovieImportEstimateCompletionTime(importer, &left) != noErr) continue;
      if (static_cast<std::uint32_t>(left.value) == forEver) {
        seconds_ = forEver;
      } else if (left.value > 0 && left.scale > 0) {
        seconds_ = std::max(seconds_, secondsFor(left.value, left.scale));
        grows_ = true;
      }
    }
  }

  // Everything must be there a little before the movie ends.
  bool isEnoughLeft() {
    if (seconds_ <= 0) return seconds_ == 0;
    constexpr std::int64_t longDownload = 48;
    // A promise is not taken back for what is rounded.
    const std::int64_t reserve = seconds_ < longDownload ? 2 : seconds_ / 16;
    const std::int64_t needed = seconds_ + (arrival_.playThrough.isPromised ? 0 : reserve);
    const std::int64_t scale = (*movie_)->timeScale;
    std::int64_t left = ((*movie_)->duration - time_ + scale - 1) / scale;
    const Fixed rate = (*movie_)->preferredRate;
    if (rate != 0) left = left * 0x10000 / rate;
    const std::int64_t late = std::min(needed, forEver) - left;
    // Who waits so long can play through.
    constexpr std::int64_t almostAll = 99;
    arrival_.playThrough.percent = static_cast<std::int32_t>(
        late <= 0 ? almostAll : std::min(almostAll, arrivedIn_ * 100 / (arrivedIn_ + late)));
    // A film that grows is longer than it is now. When all of it comes as fast as what is known, it is in time.
    return late <= 0 || (arrival_.playThrough.isPromised && grows_ && comesAsItPlays_);
  }

  const Movie movie_;
  MovieArrival& arrival_;
  const std::uint32_t now_;
  const TimeValue time_;
  std::int64_t seconds_ = 0;    // until everything has arrived; -1 when nobody knows
  std::int64_t arrivedIn_ = 0;  // so many what is there
  bool grows_ = false, comesAsItPlays_ = false;
};

}  // namespace

OSErr KMCanMoviePlayThrough_priv(Movie movie, const TimeValue* loadedTime, bool* canPlayThrough) {
  if (!canPlayThrough) return paramErr;
  *canPlayThrough = false;
  if (!isMovie(movie)) return invalidMovie;  // records nothing
  OSErr error = knowTimeTable(movie);
  TimeValue loaded = loadedTime ? *loadedTime : 0;
  if (error == noErr && !loadedTime) error = GetMaxLoadedTimeInMovie_priv(movie, &loaded);
  if (error == noErr && loaded != 0) *canPlayThrough = Estimate(movie).run();
  return error;
}
