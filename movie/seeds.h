// The numbers by which others notice that a track or a media has changed. Saving sets them back to 0, and what
// changes then gets one that it never had.
#pragma once

#include <cstdint>

void bumpSeed(std::uint32_t* seed);
void clearSeed(std::uint32_t* seed);

// What two seeds of 0 have in common when nothing has changed between them.
std::uint32_t latestClearing();
