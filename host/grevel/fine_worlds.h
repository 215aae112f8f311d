// Worlds in memory whose pictures go to windows with fine pixels, and have some as well (fine_pixels.h).
#pragma once

#include "host/grevel/surface.h"

struct FineWorldMemory {
  std::uint8_t *pixels = nullptr, *drawn = nullptr;  // NULL: the world has none
};
FineWorldMemory fineMemoryOf(const Surface& world);
// The world's pixels go.
void forgetFineWorld(PixMapHandle pixels);
