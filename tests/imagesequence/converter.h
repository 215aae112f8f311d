// A decompressor for tests that reads inverted pixels (halves_codec.h) and writes 32-bit ones, in any size
// and place.
#pragma once

#include <vector>

#include "halves_codec.h"

struct Converter {
  CodecCapabilities can{.flags = codecCanScale | codecCanTransform | codecCanMask | codecCanExtract,
                        .wantedPixelSize = 32,
                        .bandMinimum = 1,
                        .bandIncrement = 1};
  OSErr answer = noErr;
  int drawn = 0;
  bool makesWorlds = false;                   // for those who write what it reads
  int worlds = 0;                             // that it has made, and that are left
  int locks = 0;                              // of their pixels
  bool lendsMemory = false;                   // for them, if it makes no worlds
  std::vector<char> lent;                     // empty once it has come back
  ICMMemoryDisposedUPP memoryGone = nullptr;  // what the codec calls when it takes the memory away
  Word memoryRefCon;
  const void* movedTo = nullptr;               // where the last frame is, if it was told
  bool showsOverlay = false;                   // its pictures lie over the window: nothing is drawn
  std::vector<CodecDecompressParams> waiting;  // frames that the test completes
  CodecDecompressParams last;

  Component component = nullptr;
};
// Registers one, with a description of itself or without. There can be two at a time.
enum class Describes { nothing, itself, anOverlay };
Converter& addConverter(Describes what = Describes::itself, OSType type = invertedFormat,
                        bool dropsAnyFrame = true);
