// Sample tables for tests.
#pragma once

#include <string>
#include <vector>

#include "host/mirel/owned.h"
#include "kinemo/sample_table.h"

// The defaults make {3} an entry of three 100-byte samples that last 10 each. Runs are not placed
// one behind the other: without a dataOffset each starts at 0.
struct SampleRun {
  std::uint32_t count;
  std::int64_t duration = 10;
  std::int64_t displayOffset = 0;
  std::int64_t dataOffset = 0;
  std::uint32_t sizePerSample = 100;
  std::int32_t descriptionID = 0;
  std::uint32_t flags = 0;
};

// Appends the runs in order, one call for each, without looking at errors.
inline void addRuns(KMSampleTable table, const std::vector<SampleRun>& runs) {
  for (const SampleRun& run : runs) {
    KMSampleTableAddSampleReferences(table, run.dataOffset, run.sizePerSample, run.duration,
                                     run.displayOffset, run.count, run.flags, run.descriptionID, nullptr);
  }
}

inline Owned<KMSampleTable> tableOf(const std::vector<SampleRun>& runs, TimeScale scale = 600) {
  Owned<KMSampleTable> table;
  KMSampleTableCreateMutable(nullptr, scale, nullptr, table.out());
  addRuns(table, runs);
  return table;
}

// Each entry as "first sample x samples @data offset+data size", to compare whole tables.
inline std::string entriesOf(KMSampleTable table) {
  std::string text;
  const KMSampleTableEntry* entries = KMSampleTableGetEntriesPtr(table, nullptr);
  // The space stays after the last entry too: {{3}, {2}} gives "1x3@0+300 4x2@0+200 ", and an
  // empty table gives an empty string.
  for (std::uint32_t i = 0; i < KMSampleTableGetNumberOfEntries(table); ++i) {
    text += std::to_string(entries[i].firstSampleNum) + "x" + std::to_string(entries[i].numberOfSamples) +
            "@" + std::to_string(entries[i].dataOffset) + "+" + std::to_string(entries[i].dataSize) + " ";
  }
  return text;
}
