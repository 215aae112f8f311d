// The data inside of a run of samples.
#pragma once

#include "kinemo/sample_table.h"

// How many bytes the first samples of a run have. Those of packed sound may have less than a byte each, so
// the size of one says nothing about many.
inline std::uint32_t bytesOfFirst(const KMSampleTableEntry& run, std::int64_t samples) {
  return static_cast<std::uint32_t>(std::uint64_t{run.dataSize} * static_cast<std::uint64_t>(samples) /
                                    run.numberOfSamples);
}
