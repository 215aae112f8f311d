// The data inside of a run of samples.
#pragma once

#include "kinemo/sample_table.h"

// How many bytes the first samples of a run have. Those of packed sound may have less than a byte each, so
// the size of one says nothing about many.
inline std::uint32_t bytesOfFirst(const KMSampleTableEntry& run, std::int64_t samples) {
  // Mostly it is none or all, and a division takes longer than all else that is done with a run.
  if (samples == 0) return 0;
  if (samples == run.numberOfSamples) return run.dataSize;
  return static_cast<std::uint32_t>(std::uint64_t{run.dataSize} * static_cast<std::uint64_t>(samples) /
                                    run.numberOfSamples);
}

// Whether all samples of a run have the same size, and which. Most runs of data that vary are single samples.
inline bool isEven(const KMSampleTableEntry& run) {
  return run.numberOfSamples == 1 || run.dataSize % run.numberOfSamples == 0;
}
inline std::uint32_t evenSize(const KMSampleTableEntry& run) {
  return run.numberOfSamples == 1 ? run.dataSize : run.dataSize / run.numberOfSamples;
}
