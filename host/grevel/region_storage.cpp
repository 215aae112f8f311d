/*
 * Converts regions between their stored form, a head with size and bounds followed by 16-bit rows,
 * and span lists. readRegion sets the rectangle of the bounds first and lets readBands replace it
 * if the rows pass every check. writeRegion goes the other way and resizes the handle where the
 * size differs.
 */
#include "host/grevel/region_storage.h"

#include <cstring>

#include "host/memory.h"

namespace {

using Stored = Big<std::int16_t>;

// Copies the bands, and answers whether they are sound.
bool readBands(const Stored* stored, std::size_t size, const Rect& bounds, SpanList& spans) {
  // The numbers are copied before they are checked, so after a false answer the list holds unsound
  // words and the caller must set it anew.
  std::int16_t* words = spans.setWords(bounds, size);
  for (std::size_t i = 0; i < size; ++i) words[i] = stored[i];

  const std::int16_t *band = words, *above = nullptr, *end = words + size;
  std::size_t aboveCount = 0;
  int bottom = bounds.top, left = 32767, right = -32768;
  while (end - band >= 2) {
    // A band is its bottom, a number of pairs, then the pairs of left and right edges. Going
    // through the unsigned type turns a negative number into a large one, which the length check
    // below refuses.
    const std::size_t count = 2 * static_cast<std::size_t>(static_cast<std::uint16_t>(band[1]));
    if (band[0] <= bottom || count > static_cast<std::size_t>(end - band - 2)) return false;
    const std::int16_t* x = band + 2;
    for (std::size_t i = 1; i < count; ++i) {
      if (x[i] <= x[i - 1]) return false;
    }
    // An empty band may lie between others but not first or last, and a band equal to the one
    // above should have been part of it. So one shape has one form.
    const bool isEdge = !above || x + count == end;
    if (count == 0 ? isEdge : above && count == aboveCount && std::equal(x, x + count, above + 2))
      return false;
    if (count > 0) {
      left = std::min<int>(left, x[0]);
      right = std::max<int>(right, x[count - 1]);
    }
    bottom = band[0];
    above = band;
    aboveCount = count;
    band = x + count;
  }
  // Four words would be one band with one span, a plain rectangle, which is stored without rows.
  return band == end && size > 4 && bottom == bounds.bottom && left == bounds.left && right == bounds.right;
}

}  // namespace

void readRegion(RgnHandle region, SpanList& spans) {
  const Size room = region && *region ? QRMemGetHandleSize(reinterpret_cast<Handle>(region)) : 0;
  constexpr Size head = sizeof(Region);
  if (room < head) return spans.clear();
  const Rect bounds = (**region).bounds;
  const Size size = (**region).size;
  spans.setRect(bounds);
  if (size <= head || size > room || size % 2 != 0 || spans.empty()) return;
  const auto* bands = reinterpret_cast<const Stored*>(*region + 1);
  if (!readBands(bands, static_cast<std::size_t>(size - head) / 2, bounds, spans)) spans.setRect(bounds);
}

OSErr writeRegion(const SpanList& spans, RgnHandle region) {
  const auto words = spans.words();
  const std::size_t size = sizeof(Region) + words.size_bytes();
  // The size must fit the signed 16-bit field in the head.
  if (size > 32767) return regionTooLargeErr;
  const Handle handle = reinterpret_cast<Handle>(region);
  if (!region || !*region || QRMemGetHandleSize(handle) != static_cast<Size>(size)) {
    const OSErr error = QRMemSetHandleSize(handle, static_cast<Size>(size));
    if (error != noErr) return error;
  }
  **region = {static_cast<std::int16_t>(size), spans.bounds()};
  // The record is looked up again through the handle, because resizing may have moved it.
  auto* stored = reinterpret_cast<Stored*>(*region + 1);
  for (std::size_t i = 0; i < words.size(); ++i) stored[i] = words[i];
  return noErr;
}
