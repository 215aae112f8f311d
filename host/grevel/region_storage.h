// Between regions in their handles and the span lists that they are computed with. The bytes are laid down in
// regions.md.
#pragma once

#include "host/grevel/regions.h"
#include "host/grevel/spans.h"

// Never reads past the handle: unsound rows give the rectangle of the bounds, less than 10 bytes an empty
// list. NULL is empty.
void readRegion(RgnHandle region, SpanList& spans);

inline constexpr std::size_t largestRegion = 32767;
constexpr std::size_t storedSize(std::size_t words) { return sizeof(RegionRecord) + 2 * words; }

// The bounds alone, which are the same whether the rows are sound or not.
Rect storedBounds(RgnHandle region);

// regionTooLargeErr or memFullErr; then the region is as it was.
[[nodiscard]] OSErr writeRegion(const SpanList& spans, RgnHandle region);
