/*
 * Makes, compares, copies and prints UUIDs, and tells the current time. KMGenerateUUID first asks
 * the host for one; only when that yields nothing does it turn to timeBasedUUID. That keeps a
 * single Generator for all threads behind a mutex, which builds the identifier from a time, a
 * sequence number and a node. The times come from GetCurrentAbsoluteTime, which adds a regularly
 * renewed offset to the host's running clock.
 */
#include "movie/uuids.h"

#include <algorithm>
#include <cstring>

#include "host/clock.h"
#include "host/mirel/owned.h"
#include "host/mirel/uuid.h"
#include "host/mutex.h"
#include "kinemo/errors.h"

namespace {

constexpr double referenceDate = 978307200;  // 1 January 2001, in seconds since 1970

// The pseudo-random numbers of the reference implementation for identifiers made of node and time.
class RandomNumbers {
 public:
  void seed(std::uint64_t time) {
    // Folds all four 16-bit parts of the time into one and adds it to the start value.
    value_ += static_cast<std::uint16_t>(time ^ time >> 16 ^ time >> 32 ^ time >> 48);
  }

  std::uint16_t next() {
    multiplier_ += 7;
    first_ += 1907;
    second_ += 73939;
    // Each counter is set back by less than its limit, so it does not start over at its first
    // value: a multiplier of 9973 goes on from 102.
    if (multiplier_ >= 9973) multiplier_ -= 9871;
    if (first_ >= 99991) first_ -= 89989;
    if (second_ >= 224729) second_ -= 96233;
    value_ = value_ * multiplier_ + first_ + second_;
    return static_cast<std::uint16_t>(value_ >> 16 ^ (value_ & 0x3FFF));
  }

 private:
  std::uint32_t multiplier_ = 971, first_ = 11113, second_ = 104322, value_ = 4181;
};

// In whole microseconds, of which each has room for ten identifiers.
std::uint64_t timestampNow() {
  constexpr std::uint64_t from1582To1970 = 0x01B21DD213814000;
  // The cut to whole microseconds comes before the factor of ten. So the last decimal digit of the
  // count of 100 ns steps, before the constant is added, is 0, and Generator can add 0 to 9
  // without reaching the next microsecond.
  return static_cast<std::uint64_t>((GetCurrentAbsoluteTime() + referenceDate) * 1e6) * 10 + from1582To1970;
}

// What makes identifiers differ that are made at the same time.
class Generator {
 public:
  Generator() {
    lastTime_ = timestampNow();
    random_.seed(lastTime_);
    sequence_ = random_.next() & sequenceMask;
    for (std::uint8_t& byte : node_) byte = static_cast<std::uint8_t>(random_.next());
  }

  KMUUID next(const std::uint8_t* node, std::uint64_t time) {
    constexpr std::uint64_t mostAtOneTime = 9;
    // The first at a time adds 0, the tenth adds 9. An eleventh waits for the clock to move on,
    // and then takes the clock's time even if the caller gave one.
    while (time == lastTime_ && madeAtThisTime_ >= mostAtOneTime) {
      SleepMicroseconds(1);
      time = timestampNow();
    }
    if (time == lastTime_) {
      ++madeAtThisTime_;
    } else {
      // A clock that was set back may tell times that were used before; another sequence number
      // keeps the identifiers apart.
      if (time < lastTime_) stepSequence();
      madeAtThisTime_ = 0;
    }
    lastTime_ = time;
    return laidOut(time + madeAtThisTime_, node ? node : node_);
  }

 private:
  static constexpr std::uint16_t sequenceMask = 0x3FFF;

  void stepSequence() {
    if (sequence_ == 0) sequence_ = random_.next();
    sequence_ = (sequence_ + 1) & sequenceMask;
    // 0 is passed over: 0x3FFF + 1 is masked to 0 and becomes 1.
    if (sequence_ == 0) sequence_ = 1;
  }

  KMUUID laidOut(std::uint64_t time, const std::uint8_t* node) const {
    // The fields fill the 16 bytes without gaps, as bit_cast needs, and are big-endian on any
    // host. A time of 0x01B21DD213814000 is printed as 13814000-1DD2-11B2, where the first 1 of
    // 11B2 is the version.
    struct {
      Big<std::uint32_t> timeLow;
      Big<std::uint16_t> timeMiddle, versionAndTimeHigh, variantAndSequence;
      std::uint8_t node[6];
    } layout;
    layout.timeLow = static_cast<std::uint32_t>(time);
    layout.timeMiddle = static_cast<std::uint16_t>(time >> 32);
    layout.versionAndTimeHigh = static_cast<std::uint16_t>(0x1000 | (time >> 48 & 0xFFF));
    layout.variantAndSequence = static_cast<std::uint16_t>(0x8000 | sequence_);
    std::memcpy(layout.node, node, sizeof layout.node);
    return std::bit_cast<KMUUID>(layout);
  }

  RandomNumbers random_;
  std::uint64_t lastTime_ = 0;
  std::uint64_t madeAtThisTime_ = 0;
  std::uint16_t sequence_ = 0;
  std::uint8_t node_[6];
};

}  // namespace

OSErr KMCreateUUID_priv(KMUUID* uuid) { return uuid ? KMGenerateUUID(uuid, nullptr, nullptr) : paramErr; }

// Two NULLs are equal, a NULL and a UUID are not. UUIDsAreEqual itself reads both without asking.
bool KMEqualUUIDs_priv(const KMUUID* a, const KMUUID* b) { return a && b ? UUIDsAreEqual(a, b) : a == b; }
bool KMIsValidUUID_priv(const KMUUID* uuid) { return uuid && *uuid != KMUUID{}; }
void KMSetUUID_priv(KMUUID* destination, const KMUUID* source) {
  if (destination) *destination = source ? *source : KMUUID{};
}
bool UUIDsAreEqual(const KMUUID* a, const KMUUID* b) { return *a == *b; }

// Writes exactly 36 characters and no zero behind them; the caller has to go by the length.
OSErr UUIDToString(const KMUUID* uuid, char* buffer, std::uint32_t size, std::uint32_t* written) {
  constexpr char pattern[] = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";
  constexpr std::uint32_t length = sizeof pattern - 1;
  if (size < length) return bufferTooSmall;
  int digit = 0;
  std::transform(pattern, pattern + length, buffer, [&](char place) {
    if (place == '-') return place;
    const std::uint8_t byte = uuid->bytes[digit / 2];
    // Even digits take the upper half of a byte, odd ones the lower: 0xA7 gives A, then 7. Dashes
    // do not count as digits.
    return "0123456789ABCDEF"[digit++ % 2 == 0 ? byte >> 4 : byte & 0xF];
  });
  if (written) *written = length;
  return noErr;
}

double GetCurrentAbsoluteTime() {
  static Mutex mutex;
  // The value far in the past makes the first call read the wall clock.
  static double bootTime = 0, lastSynchronised = -1e20;
  const double seconds = static_cast<double>(HostNanoseconds()) / 1e9;
  const Lock lock(mutex);
  // Between two readings the time runs with the host's clock, so a change of the wall clock shows
  // after half a second at most.
  if (seconds - lastSynchronised > 0.5) {
    bootTime = WallClock() - referenceDate - seconds;
    lastSynchronised = seconds;
  }
  return seconds + bootTime;
}

KMUUID timeBasedUUID(const std::uint8_t* node, const std::uint64_t* time) {
  static Mutex mutex;
  const Lock lock(mutex);
  static Generator generator;
  // The time is read under the lock, so that threads hand their times over in the order in which
  // they read them. Otherwise an earlier one could come late and look like a clock set back.
  return generator.next(node, time ? *time : timestampNow());
}

OSErr KMGenerateUUID(KMUUID* uuid, const std::uint8_t* node, const std::uint64_t* time) {
  // Node and time count only when the host makes no UUID.
  if (const Owned<MRUUIDRef> made(MRUUIDCreate(nullptr)); made) {
    *uuid = std::bit_cast<KMUUID>(MRUUIDGetUUIDBytes(made));
  } else {
    *uuid = timeBasedUUID(node, time);
  }
  return noErr;
}
