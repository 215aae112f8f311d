// A callback as this clock sees it.
#pragma once

#include <cstdint>

#include "kinemo/time_callbacks.h"
#include "shared/sound_clock.h"

constexpr std::uint64_t never = UINT64_MAX;

struct ClockCallBack : KMCallBackHeader {
  TimeBase base = nullptr;
  std::int16_t event = 0;

  // What it was armed with, at a time or at the extremes.
  std::int32_t which = 0;  // CallBackDirection, CallBackExtremes
  TimeRecord time{};
  // The time base, when it was last looked at.
  bool stoodStill = false;
  int moved = 0;  // 1 or -1 when it played
  wide lastSeen = 0;

  // The device that the clock follows; NULL for the host's own time.
  const SoundClock* sound = nullptr;
  std::int64_t ahead() const { return sound ? sound->ahead.load() : 0; }

  // Of the schedule.
  std::uint64_t due = never;  // in microseconds of the host's clock
  std::int64_t aheadWhenWatched = 0;
  ClockCallBack* next = nullptr;

  bool isAtTimeOrEnd() const { return event == callBackAtTime || event == callBackAtExtremes; }
};

// The answer to ClockNewCallBack: NULL for an event that no clock knows.
ClockCallBack* newCallBack(Word clock, TimeBase base, std::int16_t type);
