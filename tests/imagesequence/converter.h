// A decompressor for tests that reads inverted pixels (halves.h) and writes 32-bit ones, in any size and
// place.
#pragma once

#include "halves.h"

struct Converter {
  CodecCapabilities can{.flags = codecCanScale | codecCanTransform | codecCanMask | codecCanExtract,
                        .wantedPixelSize = 32,
                        .bandMinimum = 1,
                        .bandIncrement = 1};
  OSErr answer = noErr;
  int drawn = 0;
  bool makesWorlds = false;  // for those who write what it reads
  int worlds = 0;            // that it has made, and that are left
  CodecDecompressParams last;

  Component component = nullptr;
};
// Registers it, with a description of itself or without.
Converter& addConverter(bool describesItself = true);
