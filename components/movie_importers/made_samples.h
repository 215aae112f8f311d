// Samples that an importer makes itself, from text or pictures.
#pragma once

#include <cstdint>
#include <vector>

#include "importer.h"

struct MadeSample {
  Handle description;
  std::int64_t size;
};
struct MadeTrack {
  OSType mediaType;
  std::int16_t width, height;
  std::vector<MadeSample> samples;
  OwnedHandle data;          // of all samples, one behind the other
  TimeValue sampleDuration;  // of each, in 600ths of a second
};

// They go into the movie's own file if it has one that may be written, else into memory; never into a file
// that was imported.
[[nodiscard]] OSErr addMadeTrack(const ImportCall& call, MadeTrack made);
