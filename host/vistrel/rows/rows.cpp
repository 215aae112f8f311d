/*
 * Reads, writes, copies and maps parts of rows in any pixel format, by the fastest way that keeps
 * the pixels right. Formats with loops of their own go through these when the part begins, and for
 * writing also ends, at a block. Everything else passes through DeepPixels, four arrays of 16-bit
 * numbers, a chunk at a time. There writeDeep fetches the old pixels of blocks that are covered
 * only partly, lets its caller fill in the new ones and writes whole blocks back. Where two rows
 * share colours, the upper must be written before the lower, which mixes its own into them.
 */
#include "host/vistrel/rows/rows.h"

#include <algorithm>
#include <cstring>

#include "host/fast_loop.h"
#include "host/vistrel/rows/deep_pixels.h"
#include "host/vistrel/rows/loops.h"
#include "host/vistrel/rows/packed_colors.h"
#include "host/vistrel/rows/samples.h"

namespace {

// This must be even and a multiple of the block of each format that comes here: writeDeep steps by
// it from the beginning of a block, and inChunks ends its parts at multiples of it.
constexpr int chunk = DeepPixels::most;

// --- Whole blocks

bool isWhole(const PixelArea& area, int x, int count) {
  const int block = area.format->pixels;
  // The last block may reach beyond the row. With blocks of 2 and a width of 5, three pixels from
  // x = 2 are whole, but one pixel from x = 2 is not.
  return x % block == 0 && (count % block == 0 || x + count >= area.width);
}

void readBlocks(const PixelArea& area, int x, int y, int count, DeepPixels* deep) {
  const PixelFormat& format = *area.format;
  // Whole blocks may end behind the row, and the samples asked for must not.
  const int inRow = std::min(count, area.width - x);
  for (std::size_t i = 0; i < 4; ++i) {
    const PixelPart& part = format.parts[i];
    if (part.bits == 0) {
      // A format without alpha counts as opaque; any other part it lacks is 0.
      deep->parts[i].fill(i == 0 ? 0xFFFF : 0);
    } else {
      const std::uint8_t* const first = area.row(y, part.plane) + format.bytesOf(x, part.plane);
      readSamples(format, i, first, inRow, deep->parts[i].data());
    }
  }
}

// The number that so many pixels share.
FAST_LOOP void share(const PixelPart& part, int count, std::array<std::uint16_t, chunk>* values) {
  if (part.sharedBy == 1) return;
  for (int i = 0; i < count; i += 2) {
    auto* const both = &(*values)[static_cast<std::size_t>(i)];
    // The mean, rounded up, goes to the first of the two, and the second keeps its old value: 100
    // and 103 give 102. `count` must be even, or the last round would take in a pixel too many.
    both[0] = static_cast<std::uint16_t>((both[0] + both[1] + 1) / 2);
  }
}

// Changes the pixels, of which there are whole blocks.
void writeBlocks(const PixelArea& area, int x, int y, int count, DeepPixels* deep) {
  const PixelFormat& format = *area.format;
  const int inRow = std::min(count, area.width - x);
  if (format.words != PixelWords::bytes) {
    // This wipes out the old pixels, so those that are to stay must already be in `deep`.
    // writeDeep reads them before it calls this.
    std::memset(area.row(y) + format.bytesOf(x), 0, format.bytesOf(static_cast<std::size_t>(inRow)));
  }
  for (std::size_t i = 0; i < 4; ++i) {
    const PixelPart& part = format.parts[i];
    if (part.bits == 0) continue;
    std::uint8_t* const first = area.row(y, part.plane) + format.bytesOf(x, part.plane);
    auto& values = deep->parts[i];
    share(part, count, &values);
    // A lower row shares these samples with the row above, which has left its own there. The mean
    // of both is kept: 200 above and 100 here give 150. Writing the lower row twice would mix it
    // in twice.
    if (y % format.planes[part.plane].rows != 0) {
      std::array<std::uint16_t, chunk> above;
      readSamples(format, i, first, inRow, above.data());
      for (std::size_t k = 0; k < static_cast<std::size_t>(count); ++k) {
        values[k] = static_cast<std::uint16_t>((values[k] + above[k] + 1) / 2);
      }
    }
    writeSamples(format, i, values.data(), inRow, first);
  }
}

// --- Any pixels. `read` and `write` get the number of pixels that were done before.

template <typename Read>
void writeDeep(const PixelArea& area, int x, int y, int count, Read read) {
  const int block = area.format->pixels, begin = x - x % block, end = x + count;
  for (int start = begin; start < end; start += chunk) {
    // The end is rounded up to a whole block. With blocks of 2, four pixels from x = 3 begin at 2
    // and stop at 8, and only 3 to 6 are new.
    const int stop = std::min(start + chunk, (end + block - 1) / block * block);
    const int from = std::max(start, x), to = std::min(stop, end);
    DeepPixels own, given;
    // Old pixels are needed only where a block keeps some of them. What lies behind the end of the
    // row is no reason to read.
    if (from > start || (to < stop && to < area.width)) readBlocks(area, start, y, stop - start, &own);
    read(from - x, to - from, &given);
    own.copyPixels(given, 0, from - start, to - from);
    // Behind the end of the row the last pixel counts once more.
    for (int i = std::max(to, area.width); i < stop; ++i) own.copyPixels(own, i - start - 1, i - start, 1);
    writeBlocks(area, start, y, stop - start, &own);
  }
}

void readDeep(const PixelArea& area, int x, int y, int count, DeepPixels* deep) {
  const int skipped = x % area.format->pixels;
  if (skipped == 0) return readBlocks(area, x, y, count, deep);
  // A few pixels more than have room at once.
  DeepPixels blocks;
  for (int done = 0; done < count;) {
    // Each round goes back to the beginning of the block that holds the next pixel. With blocks of
    // 2, x = 3 and a count of `chunk`, the first round skips one pixel and brings chunk - 1, and
    // the second brings the last one.
    const int start = x + done - (x + done) % area.format->pixels, first = x + done - start;
    const int part = std::min(count - done, chunk - first);
    readBlocks(area, start, y, first + part, &blocks);
    deep->copyPixels(blocks, first, done, part);
    done += part;
  }
}

// --- Formats that have loops of their own

bool isPlanarVideo(const PixelFormat& format) { return format.code == 'y420'; }
bool hasPairs(const PixelFormat& format) { return isPairFormat(format.code) || format.code == 'a2vy'; }
bool hasOwnLoops(const PixelFormat& format) {
  return isVideoOfBytes(format.code) || isPlanarVideo(format) || hasPackedColors(format);
}
// The first plane of 'a2vy' is laid out like '2vuy', so the loops for pairs can read it under that
// name.
OSType pairsOf(const PixelFormat& format) { return format.code == 'yuvs' ? 'yuvs' : '2vuy'; }

std::uint8_t* pixelsAt(const PixelArea& area, int x, int y, std::size_t plane = 0) {
  return area.row(y, plane) + area.format->bytesOf(x, plane);
}
std::uint8_t* alphaAt(const PixelArea& area, int x, int y) {
  return area.format->code == 'a2vy' ? pixelsAt(area, x, y, 1) : nullptr;
}

void pairsFromPlanes(const PixelArea& area, int x, int y, int count, OSType format, std::uint8_t* pairs) {
  joinPairs(format, pixelsAt(area, x, y), pixelsAt(area, x, y, 1), pixelsAt(area, x, y, 2),
            static_cast<std::size_t>(count), pairs);
}

void pairsToPlanes(OSType format, const std::uint8_t* pairs, const PixelArea& area, int x, int y, int count) {
  const auto pixels = static_cast<std::size_t>(count), samples = (pixels + 1) / 2;
  std::uint8_t *const blue = pixelsAt(area, x, y, 1), *const red = pixelsAt(area, x, y, 2);
  // An even row puts its colours in place of the old ones. An odd row splits them into a buffer
  // first and then takes the mean with what the even row left. The buffer has room for `chunk`
  // pixels, so callers must come through inChunks.
  if (y % 2 == 0) return splitPairs(format, pairs, pixels, pixelsAt(area, x, y), blue, red);
  std::uint8_t colors[2][chunk / 2];
  splitPairs(format, pairs, pixels, pixelsAt(area, x, y), colors[0], colors[1]);
  for (std::size_t i = 0; i < samples; ++i) {
    blue[i] = static_cast<std::uint8_t>((blue[i] + colors[0][i] + 1) / 2);
    red[i] = static_cast<std::uint8_t>((red[i] + colors[1][i] + 1) / 2);
  }
}

// Calls `step` for parts of a row that are short enough for buffers. They end between two blocks.
template <typename Step>
void inChunks(int x, int count, Step step) {
  for (int done = 0, part; done < count; done += part) {
    // Parts end where x is a multiple of `chunk`, not after `chunk` pixels. From x = chunk - 3 the
    // first part has 3 pixels and the next begins at a block.
    part = std::min(count - done, chunk - (x + done) % chunk);
    step(done, part);
  }
}

void readWhole(const PixelArea& area, int x, int y, int count, std::uint8_t* argb) {
  const PixelFormat& format = *area.format;
  if (isVideoOfBytes(format.code)) {
    return readPixels(format.code, pixelsAt(area, x, y), alphaAt(area, x, y), static_cast<std::size_t>(count),
                      area.is709, argb);
  }
  if (hasPackedColors(format)) {
    return readPackedColors(format, pixelsAt(area, x, y), static_cast<std::size_t>(count), argb);
  }
  inChunks(x, count, [&](int done, int part) {
    // Planar video goes through a row of '2vuy'. An odd part ends with a whole pair, which still
    // fits because `chunk` is even.
    std::uint8_t pairs[2 * chunk];
    pairsFromPlanes(area, x + done, y, part, '2vuy', pairs);
    readPixels('2vuy', pairs, nullptr, static_cast<std::size_t>(part), area.is709, argb + 4 * done);
  });
}

void writeWhole(const PixelArea& area, int x, int y, int count, const std::uint8_t* argb) {
  const PixelFormat& format = *area.format;
  if (isVideoOfBytes(format.code)) {
    return writePixels(format.code, argb, static_cast<std::size_t>(count), area.is709, pixelsAt(area, x, y),
                       alphaAt(area, x, y));
  }
  if (hasPackedColors(format)) {
    return writePackedColors(format, argb, static_cast<std::size_t>(count), pixelsAt(area, x, y));
  }
  inChunks(x, count, [&](int done, int part) {
    std::uint8_t pairs[2 * chunk];
    writePixels('2vuy', argb + 4 * done, static_cast<std::size_t>(part), area.is709, pairs, nullptr);
    pairsToPlanes('2vuy', pairs, area, x + done, y, part);
  });
}

// Answers false when there is no loop between the two.
bool copyBytes(const PixelArea& from, int fromX, int fromY, const PixelArea& to, int toX, int toY,
               int count) {
  const PixelFormat &source = *from.format, &destination = *to.format;
  const auto pixels = static_cast<std::size_t>(count);
  if (source.code == destination.code) {
    // Two rows share one row of colours. If the rows move by an odd number, those that shared
    // colours no longer do, and copying bytes would mix up the pairs. The caller then takes a
    // slower way.
    if (isPlanarVideo(source) && (fromY - toY) % 2 != 0) return false;
    for (std::size_t plane = 0; plane < static_cast<std::size_t>(source.planeCount()); ++plane) {
      // Both areas may be the same picture, and the parts of the row may overlap.
      std::memmove(pixelsAt(to, toX, toY, plane), pixelsAt(from, fromX, fromY, plane),
                   source.bytesOf(pixels, plane));
    }
    return true;
  }
  if (isPlanarVideo(source) && isPairFormat(destination.code)) {
    pairsFromPlanes(from, fromX, fromY, count, destination.code, pixelsAt(to, toX, toY));
    return true;
  }
  if (hasPairs(source) && isPlanarVideo(destination)) {
    inChunks(toX, count, [&](int done, int part) {
      pairsToPlanes(pairsOf(source), pixelsAt(from, fromX + done, fromY), to, toX + done, toY, part);
    });
    return true;
  }
  if (isPairFormat(source.code) && destination.code == 'v408') {
    pairsToPixels(source.code, pixelsAt(from, fromX, fromY), pixels, pixelsAt(to, toX, toY));
    return true;
  }
  if (source.code == 'v408' && isPairFormat(destination.code)) {
    pixelsToPairs(destination.code, pixelsAt(from, fromX, fromY), pixels, pixelsAt(to, toX, toY));
    return true;
  }
  // 'a2vy' may be the source here but not the destination, since these loops would leave its plane
  // of alpha unwritten.
  if (!hasPairs(source) || !isPairFormat(destination.code)) return false;
  if (pairsOf(source) == destination.code) {
    std::memcpy(pixelsAt(to, toX, toY), pixelsAt(from, fromX, fromY), destination.bytesOf(pixels));
  } else {
    swapPairs(pixelsAt(from, fromX, fromY), pixels, pixelsAt(to, toX, toY));
  }
  return true;
}

}  // namespace

void readRow(const PixelArea& area, int x, int y, int count, std::uint8_t* argb) {
  // For reading, only the beginning must be at a block. An odd end does no harm, as the rest of
  // the last block is just not used.
  if (hasOwnLoops(*area.format) && x % area.format->pixels == 0) return readWhole(area, x, y, count, argb);
  inChunks(x, count, [&](int done, int part) {
    DeepPixels deep;
    readDeep(area, x + done, y, part, &deep);
    deep.toARGB(area, part, argb + 4 * done);
  });
}

void writeRow(const PixelArea& area, int x, int y, int count, const std::uint8_t* argb) {
  // Here the end counts too: a fast loop would otherwise give new colours to a neighbour that
  // shares them but is not to change.
  if (hasOwnLoops(*area.format) && isWhole(area, x, count)) return writeWhole(area, x, y, count, argb);
  writeDeep(area, x, y, count,
            [&](int done, int part, DeepPixels* deep) { deep->fromARGB(area, part, argb + 4 * done); });
}

void copyRow(const PixelArea& from, int fromX, int fromY, const PixelArea& to, int toX, int toY, int count) {
  const bool isOneKind = areOfOneKind(from, to);
  // The source only has to begin at a block, but the destination must also end at one or at the
  // end of its row.
  const bool areWhole = fromX % from.format->pixels == 0 && isWhole(to, toX, count);
  if (isOneKind && areWhole && copyBytes(from, fromX, fromY, to, toX, toY, count)) return;
  // A row of 32 is itself `argb`, so one reading or one writing does the whole work without a
  // buffer.
  if (to.format->code == OSType{32}) return readRow(from, fromX, fromY, count, pixelsAt(to, toX, toY));
  if (from.format->code == OSType{32}) return writeRow(to, toX, toY, count, pixelsAt(from, fromX, fromY));
  // The last way below squeezes every number into a byte of `argb`. Video of one kind, and two
  // deep formats, go through 16 bits instead and are changed there.
  const bool needsBits =
      (isOneKind && from.format->kind == PixelKind::video) || (from.format->isDeep() && to.format->isDeep());
  if (needsBits) {
    return writeDeep(to, toX, toY, count, [&](int done, int part, DeepPixels* deep) {
      readDeep(from, fromX + done, fromY, part, deep);
      deep->change(from, to, part);
    });
  }
  inChunks(toX, count, [&](int done, int part) {
    std::uint8_t argb[4 * chunk];
    readRow(from, fromX + done, fromY, part, argb);
    writeRow(to, toX + done, toY, part, argb);
  });
}

void mapRow(const PixelArea& area, int x, int y, int count, const std::uint16_t* table) {
  writeDeep(area, x, y, count, [&](int done, int part, DeepPixels* deep) {
    // Reading and writing the same row works because each chunk is read before it is written, and
    // the next one begins at a new block.
    readDeep(area, x + done, y, part, deep);
    // Alpha, part 0, is left alone. Colours have parts 1 to 3 mapped, other kinds only part 1. The
    // table is indexed with the full number of 16 bits, so it needs an entry for every value up to
    // 65535 that can occur.
    const std::size_t last = area.format->kind == PixelKind::colors ? 3 : 1;
    for (std::size_t each = 1; each <= last; ++each) {
      for (int i = 0; i < part; ++i) {
        std::uint16_t& value = deep->parts[each][static_cast<std::size_t>(i)];
        value = table[value];
      }
    }
  });
}
