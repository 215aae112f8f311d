#pragma once

#include <cstdint>

struct FSRef;

// How many bytes the disk of a file has, those that are taken too. 0: nobody knows.
std::int64_t sizeOfDisk(const FSRef& file);
// How many it has left for an open fork. INT64_MAX: nobody knows.
std::int64_t roomForFork(std::int16_t reference);
