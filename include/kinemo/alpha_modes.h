// Graphics modes for media whose pictures have alpha values: these say how much of each pixel counts. They
// stand beside the modes of Grevel, for MediaSetGraphicsMode.
#pragma once

#include <cstdint>

enum AlphaMode : std::int16_t {
  straightAlphaMode = 256,
  // The picture was mixed with white or black already.
  alphaOnWhiteMode = 257,
  alphaOnBlackMode = 258,
  straightAlphaBlendMode = 260,  // of that the share in the colour
};
