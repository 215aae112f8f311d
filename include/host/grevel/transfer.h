// Copying pixels, from any depth to any depth and from any size to any other.
//
// What goes to the pixels of the current port passes through its procedures, like all drawing: it is clipped,
// recorded and announced. Other destinations are limited by their bounds only. Source and destination may
// overlap. GVError() tells of failures: depthErr for pixels in one of the formats of video, which are not
// copied here.
#pragma once

#include "host/grevel/pixels.h"
#include "host/grevel/regions.h"
#include "host/types.h"

enum : std::int16_t {
  copyMode = 0,          // takes the nearest pixel when sizes differ
  blendMode = 32,        // mixes, with the port's operation colour as the share of the source
  transparentMode = 36,  // leaves out pixels of the port's background colour
  ditherMode = 64,       // averages when it shrinks, and spreads the error when colours are missing
};

// Copies `fromRect` onto `toRect`. A bitmap is drawn in the port's foreground (1) and background colour (0),
// pixel maps keep their colours; that of a port is `*GetPortPixMap(port)`. The mask is in the coordinates of
// `to`; NULL is none. Modes that are not in the list copy.
void CopyBits(const BitMap* from, const BitMap* to, const Rect* fromRect, const Rect* toRect,
              std::int16_t mode, RgnHandle mask);

// Copies through a picture of how much of the source counts: all where it is black, nothing where it is
// white. No drawing procedure takes such a picture, so in the current port the copy is clipped and announced
// but passes them by; only for a port that records, the picture becomes a dithered mask.
void CopyDeepMask(const BitMap* from, const BitMap* matte, const BitMap* to, const Rect* fromRect,
                  const Rect* matteRect, const Rect* toRect, std::int16_t mode, RgnHandle mask);

// The same with a bitmap: copies where it is 1.
void CopyMask(const BitMap* from, const BitMap* mask, const BitMap* to, const Rect* fromRect,
              const Rect* maskRect, const Rect* toRect);
