// How the samples of a media are stored, as far as others must know it to read them.
#pragma once

#include <vector>

#include "kinemo/sound_descriptions.h"
#include "kinemo/types.h"

struct SampleFormat {
  OSType type;
  std::int16_t depth;                 // of pictures
  AudioStreamBasicDescription sound;  // of sound
  bool operator==(const SampleFormat&) const = default;
};

// Each one once.
std::vector<SampleFormat> sampleFormatsOf(Media media);
