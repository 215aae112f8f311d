// Measuring a connection while something is loaded through it.
//
// Data handlers and the media handlers of streams get the parameters as 'bwti' (DataHSetInfo and
// KMSMediaSetInfo), and call the procedure when they know enough. NULL ends the test.
#pragma once

#include "host/types.h"
#include "host/word.h"

struct BandwidthTestResult {
  std::uint32_t localAddress;  // of this computer, as the bytes of 127.0.0.1 in that order; 0: not known
  std::uint32_t received;      // bytes
  std::uint64_t elapsed;       // milliseconds
};

struct BandwidthTestParameters {
  OSErr (*procedure)(const BandwidthTestResult* result, Word refCon);
  Word refCon;
  std::uint32_t limits[9];
};
