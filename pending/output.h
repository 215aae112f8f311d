// While there are no audio and visual contexts, a test can see what they are told, and say what they answer.
#pragma once

#include <vector>

#include "kinemo/types.h"

struct OutputAnswers {
  struct SoundCall {
    OSType what;   // 'strt', 'stop', 'rset', or 'rate'
    double value;  // the time in samples, or the speed
    bool operator==(const SoundCall&) const = default;
  };
  std::vector<SoundCall> sound;
  std::uint32_t overloads = 0;
  TimeRecord lastShownTime{};  // the movie time of the picture that was shown last
};
extern OutputAnswers outputAnswers;
