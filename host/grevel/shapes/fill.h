// The fillers: the ways in which shapes and letters get into pixels.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "host/grevel/letters/glyph_picture.h"
#include "host/grevel/port.h"

// Draws the shape, which is in the port's coordinates, with the pattern in the port's foreground (1) and
// background colour (0). penXor inverts the pixels under the 1 bits, all other modes copy. Nothing is drawn
// outside of visible region, clip and pixels, or while the pen level is below 0. Notifications go out before
// the first pixel changes. `fine` is the same shape as displays of small pixels show it, NULL when only its size
// differs there.
void fillSpans(GrevelPort& port, const SpanList& shape, const Pattern& pattern, std::int16_t mode,
               const SpanList* fine = nullptr);

// The same for letters, in the foreground colour or their own. What they cover in part is mixed. `enlarge` makes
// them so many times as large, with their places, for displays of small pixels.
void fillWeights(GrevelPort& port, std::span<const PlacedPicture> letters,
                 const std::function<std::vector<PlacedPicture>(int scale)>& enlarge);

// The pixels that letters cover at least by half.
SpanList shapeOf(std::span<const PlacedPicture> letters);
