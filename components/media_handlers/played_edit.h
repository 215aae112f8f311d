#pragma once

#include "display.h"

// What a track plays around a time.
struct PlayedEdit {
  TimeValue start = 0, duration = 0;  // in the movie's time
  TimeValue64 mediaStart = 0;         // -1: nothing plays
  Fixed rate = 0;                     // 0 counts as normal speed
};

// False when the track has no edit there.
bool playedEditAt(const Display& display, TimeValue time, PlayedEdit* edit);
