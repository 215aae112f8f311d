// Samples that have a part of their data in common. No encoder makes such, but a small film can have millions of pictures
// that overlap by all but a byte. Each copied by itself, they would be gigabytes.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "kinemo/types.h"

// Of samples that are equally large and lie side by side.
struct DataStretch {
  std::int64_t start, end;
  std::int64_t sampleSize;
  std::int64_t place = -1;  // in the copy; -1: it is not there yet
};

struct SharedData {
  // What stretches cover that overlap, by data reference and sorted.
  std::map<std::int16_t, std::vector<DataStretch>> overlaps;
  std::int64_t distinct = 0;    // bytes of all samples
  std::int64_t repeated = 0;    // those that belong to several, for each further one
  bool areWholeSamples = true;  // these are samples that come again, and no parts of others

  // NULL for stretches that overlap no others.
  DataStretch* overlapAt(std::int16_t dataRefIndex, std::int64_t offset, std::int64_t size);
};

// Looks through all samples of the media.
SharedData findSharedData(Media media);
