// While there are no audio and visual contexts, a test can see what they are told, and say what they answer.
#pragma once

#include <vector>

#include "kinemo/types.h"

struct OutputAnswers {
  struct SoundCall {
    OSType what;   // 'strt', 'stop', 'rset', 'rate', another message, or a processor
    double value;  // the time in samples, the speed, or what else a message sets
    bool operator==(const SoundCall&) const = default;
  };
  std::vector<SoundCall> sound;
  OSErr messageError = 0;  // for messages that set something
  OSErr rootStart = 0, deviceError = 0;
  bool deviceRuns = true;
  std::uint32_t overloads = 0;
  TimeRecord lastShownTime{};  // the movie time of the picture that was shown last
};
extern OutputAnswers outputAnswers;
