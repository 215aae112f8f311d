// Samples whose data is missing at the end of a file, as where a film was cut off. What is written there next would be
// taken for them.
#pragma once

#include <cstdint>

#include "host/types.h"

// So far behind where it would be such data lies from then on, in memory and in stored movies: no file ever gets there.
inline constexpr std::int64_t missingDataDistance = std::int64_t{1} << 60;

struct MissingData {
  std::int64_t fileEnd;  // before more is written there
  bool isMoved;          // or else the media only tells whether there is any
  bool isThere;          // the answer
};

// For MediaGetPrivateInfo and MediaSetPrivateInfo; `value` is the index of a data reference.
//
// Set: moves what is missing, once: what the media gets later lies where it says. `second value` is the address of a
// MissingData.
// Get: whether that is still to be done. `second value` is the address of a bool.
inline constexpr OSType missingDataMoves = 'lost';
