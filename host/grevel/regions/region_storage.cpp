/*
 * Reads and writes stored regions, a head with size and bounds followed by big-endian 16-bit rows.
 * roomOf gives both readers the real size of the handle, against which the size claimed in the
 * head is checked. copyNumbers changes the byte order on the way in and out, and readBands checks
 * the rows after they are copied into the span list.
 */
#include "host/grevel/region_storage.h"

#include <bit>
#include <cstring>

#include "host/memory.h"

namespace {

// Copies 16-bit numbers from or to their stored form, four at a time.
void copyNumbers(const void* from, void* to, std::size_t count) {
  const auto* in = static_cast<const std::uint8_t*>(from);
  auto* out = static_cast<std::uint8_t*>(to);
  std::size_t bytes = 2 * count;
  if constexpr (std::endian::native == std::endian::big) {
    std::memcpy(out, in, bytes);
    return;
  }
  constexpr std::uint64_t everySecond = 0x00FF00FF00FF00FF;
  for (; bytes >= 8; bytes -= 8, in += 8, out += 8) {
    std::uint64_t four;
    std::memcpy(&four, in, 8);
    // Swaps the bytes within each of the four numbers: 0x0102 0x0304 becomes 0x0201 0x0403. The
    // memcpy calls allow addresses that are not multiples of 8.
    four = (four & everySecond) << 8 | (four >> 8 & everySecond);
    std::memcpy(out, &four, 8);
  }
  // Up to three numbers are left: of six, four go through the loop above and two through this one.
  for (; bytes > 0; bytes -= 2, in += 2, out += 2) {
    out[0] = in[1];
    out[1] = in[0];
  }
}

// Copies the bands, and answers whether they are sound.
bool readBands(const void* stored, std::size_t size, const Rect& bounds, SpanList& spans) {
  std::int16_t* words = spans.setWords(bounds, size);
  copyNumbers(stored, words, size);

  const std::int16_t *band = words, *above = nullptr, *end = words + size;
  std::size_t aboveCount = 0;
  int bottom = bounds.top, left = 32767, right = -32768;
  // With bounds from 0, 0 to bottom 20, right 10, the words 10 1 0 5 20 1 5 10 pass: the bottoms
  // rise from 10 to 20, the spans 0 to 5 and 5 to 10 differ, and together they reach all four
  // sides.
  while (end - band >= 2) {
    const std::size_t count = 2 * static_cast<std::size_t>(static_cast<std::uint16_t>(band[1]));
    if (band[0] <= bottom || count > static_cast<std::size_t>(end - band - 2)) return false;
    const std::int16_t* x = band + 2;
    for (std::size_t i = 1; i < count; ++i) {
      if (x[i] <= x[i - 1]) return false;
    }
    const bool isEdge = !above || x + count == end;
    // Rows must be in their shortest form, because SpanList compares lists word by word.
    if (count == 0 ? isEdge : above && count == aboveCount && haveSameSpans(x, above + 2, count / 2))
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
  // The rows have to use up all words and touch the bounds on each side; otherwise the bounds
  // would promise more or less than the rows hold.
  return band == end && size > 4 && bottom == bounds.bottom && left == bounds.left && right == bounds.right;
}

// A null region and a handle without a block both have no room, and so read as empty.
Size roomOf(RgnHandle region) {
  return region && *region ? QRMemGetHandleSize(reinterpret_cast<Handle>(region)) : 0;
}

}  // namespace

Rect storedBounds(RgnHandle region) {
  if (roomOf(region) < static_cast<Size>(sizeof(RegionRecord))) return {};
  const Rect bounds = (**region).bounds;
  // Empty bounds come back as one and the same rectangle, wherever they lay.
  return EmptyRect(&bounds) ? Rect{} : bounds;
}

void readRegion(RgnHandle region, SpanList& spans) {
  const Size room = roomOf(region);
  constexpr Size head = sizeof(RegionRecord);
  if (room < head) return spans.clear();
  const Rect bounds = (**region).bounds;
  const Size size = (**region).size;
  spans.setRect(bounds);
  // The list already holds the rectangle, so a region without rows, or with a size that is odd or
  // beyond the handle, is finished here.
  if (size <= head || size > room || size % 2 != 0 || spans.empty()) return;
  if (!readBands(*region + 1, static_cast<std::size_t>(size - head) / 2, bounds, spans))
    spans.setRect(bounds);
}

OSErr writeRegion(const SpanList& spans, RgnHandle region) {
  const auto words = spans.words();
  const std::size_t size = storedSize(words.size());
  if (size > largestRegion) return regionTooLargeErr;
  const Handle handle = reinterpret_cast<Handle>(region);
  // The common case of an unchanged size does without the memory manager's resizing.
  if (!region || !*region || QRMemGetHandleSize(handle) != static_cast<Size>(size)) {
    const OSErr error = QRMemSetHandleSize(handle, static_cast<Size>(size));
    if (error != noErr) return error;
  }
  **region = {static_cast<std::int16_t>(size), spans.bounds()};
  // `*region` is read after the resize, since the block may have moved.
  copyNumbers(words.data(), *region + 1, words.size());
  return noErr;
}
