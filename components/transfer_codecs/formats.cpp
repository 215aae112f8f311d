/*
 * Converts rows of many pixel formats to and from ARGB with eight bits a channel. readRow() and
 * writeRow() hand the transfer formats to the shared pixel loops and cut rows of the others into
 * short chunks. By its kind a chunk passes through a row of '2vuy', through separate planes, or
 * goes pixel by pixel. For formats with planes, hasPlanes() must have accepted the table of
 * records before rowInPlanes() follows its offsets. registerFormats() makes the formats known to
 * the Image Compression Manager.
 */
#include "formats.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <iterator>

#include "host/big.h"
#include "imagesession/pixels/loops.h"
#include "kinemo/pixel_formats.h"

namespace {

std::uint8_t byte(unsigned value) { return static_cast<std::uint8_t>(value); }

// Put together byte by byte, so neither the alignment of the row nor the byte order of the machine
// matters.
std::uint32_t littleWord(const std::uint8_t* at) {
  return std::uint32_t{at[0]} | std::uint32_t{at[1]} << 8 | std::uint32_t{at[2]} << 16 |
         std::uint32_t{at[3]} << 24;
}
void storeLittle(std::uint32_t word, std::uint8_t* at) {
  for (int i = 0; i < 4; ++i) at[i] = byte(word >> 8 * i);
}

// --- 4:2:2 video, to and from a row of '2vuy'

void readPairs(OSType format, const std::uint8_t* row, std::size_t count, std::uint8_t* pairs) {
  // Two pixels share four bytes, and an odd last pixel still takes a whole pair: 5 pixels need 12.
  const std::size_t bytes = (count + 1) / 2 * 4;
  for (std::size_t i = 0; i < bytes; ++i) {
    switch (format) {
      case 'v210':
        // Each word has three samples of ten bits, of which the upper eight are kept: byte 4 is
        // the second sample of word 1, moved down by 12.
        pairs[i] = byte(littleWord(row + i / 3 * 4) >> (i % 3 * 10 + 2));
        break;
      case 'v216':
        // Samples have 16 bits with the low byte first, so the second byte is the one that counts.
        pairs[i] = row[2 * i + 1];
        break;
      default:
        // Brightness and colour change places within each two bytes. The colours are signed here,
        // and turning the top bit over moves their middle from 0 to 0x80.
        pairs[i] = i % 2 ? row[i - 1] : byte(row[i + 1] ^ 0x80u);
    }
  }
}

void writePairs(OSType format, const std::uint8_t* pairs, std::size_t count, std::uint8_t* row) {
  const std::size_t bytes = (count + 1) / 2 * 4;
  if (format == 'v210') {
    // The last block may have less than six pixels.
    for (std::size_t i = 0; i < (bytes + 11) / 12 * 12; i += 3) {
      // Samples behind the last pixel stay 0, yet all four words of a block are stored: 2 pixels
      // give 4 samples but 16 bytes, just as bytesOfRow() counts them.
      std::uint32_t word = 0;
      for (std::size_t k = 0; k < 3 && i + k < bytes; ++k)
        word |= std::uint32_t{pairs[i + k]} << (k * 10 + 2);
      storeLittle(word, row + i / 3 * 4);
    }
    return;
  }
  for (std::size_t i = 0; i < bytes; ++i) {
    if (format == 'v216') {
      row[2 * i] = 0;
      row[2 * i + 1] = pairs[i];
    } else {
      // The reverse of readPairs(): brightness goes to the even bytes, the colours with their top
      // bit turned over to the odd ones.
      row[i] = i % 2 ? byte(pairs[i - 1] ^ 0x80u) : pairs[i + 1];
    }
  }
}

// --- Whole pixels of video, to and from planes

void readTriples(OSType format, const std::uint8_t* row, std::size_t count, std::uint8_t* y, std::uint8_t* cb,
                 std::uint8_t* cr) {
  for (std::size_t i = 0; i < count; ++i) {
    if (format == 'v308') {
      cr[i] = row[3 * i];
      y[i] = row[3 * i + 1];
      cb[i] = row[3 * i + 2];
    } else {
      // The three samples of ten bits begin at bit 2, 12 and 22. Moving them down by two more
      // leaves the upper eight bits of each.
      const std::uint32_t word = littleWord(row + 4 * i);
      cb[i] = byte(word >> 4);
      y[i] = byte(word >> 14);
      cr[i] = byte(word >> 24);
    }
  }
}

void writeTriples(OSType format, const std::uint8_t* y, const std::uint8_t* cb, const std::uint8_t* cr,
                  std::size_t count, std::uint8_t* row) {
  for (std::size_t i = 0; i < count; ++i) {
    if (format == 'v308') {
      row[3 * i] = cr[i];
      row[3 * i + 1] = y[i];
      row[3 * i + 2] = cb[i];
    } else {
      // The two lowest bits of every sample stay 0, so reading gives back exactly what was
      // written.
      storeLittle(std::uint32_t{cb[i]} << 4 | std::uint32_t{y[i]} << 14 | std::uint32_t{cr[i]} << 24,
                  row + 4 * i);
    }
  }
}

// --- Colours in a few bits of a word

struct BitFields {
  int alpha, red, green, blue;  // the lowest bit; alpha below 0: there is none
  // Only green differs in width; red and blue have five bits in all of these formats.
  int greenBits;
};
BitFields fieldsOf(OSType format) {
  if (format == '5551') return {0, 11, 6, 1, 5};
  return format == 'L555' ? BitFields{-1, 10, 5, 0, 5} : BitFields{-1, 11, 5, 0, 6};
}
// Repeats the upper bits below, so that the full range is reached: of five bits, 31 becomes 248 +
// 7 = 255, 16 becomes 132, and 0 stays 0. Works for 4 to 8 bits; with fewer the second shift would
// be negative.
unsigned widened(unsigned value, int bits) { return value << (8 - bits) | value >> (2 * bits - 8); }

void readWord(OSType format, const std::uint8_t* at, std::uint8_t* argb) {
  const unsigned word = format == 'B565' ? unsigned{at[0]} << 8 | at[1] : unsigned{at[1]} << 8 | at[0];
  const BitFields fields = fieldsOf(format);
  // Without an alpha bit the pixel is opaque.
  argb[0] = fields.alpha < 0 || word >> fields.alpha & 1 ? 255 : 0;
  argb[1] = byte(widened(word >> fields.red & 31, 5));
  argb[2] = byte(widened(word >> fields.green & ((1u << fields.greenBits) - 1), fields.greenBits));
  argb[3] = byte(widened(word >> fields.blue & 31, 5));
}

void writeWord(OSType format, const std::uint8_t* argb, std::uint8_t* at) {
  const BitFields fields = fieldsOf(format);
  // The lower bits are cut off and not rounded. What widened() has made therefore returns to the
  // same few bits.
  unsigned word = unsigned{argb[1]} >> 3 << fields.red |
                  unsigned{argb[2]} >> (8 - fields.greenBits) << fields.green |
                  unsigned{argb[3]} >> 3 << fields.blue;
  if (fields.alpha >= 0) word |= unsigned{argb[0]} >> 7 << fields.alpha;
  const bool isBig = format == 'B565';
  // The index is 1 for the format with the high byte first, so the low byte goes second there and
  // first in the others.
  at[isBig] = byte(word);
  at[!isBig] = byte(word >> 8);
}

// As Grevel turns colours into greys.
std::uint8_t greyOf(const std::uint8_t* argb) {
  // The weights add up to 65536, so a grey stays what it is and white remains 255. The 0x8000
  // rounds to the nearest.
  return byte((19595u * argb[1] + 38470u * argb[2] + 7471u * argb[3] + 0x8000u) >> 16);
}

// --- One pixel in whole bytes

void readPixel(OSType format, const std::uint8_t* at, std::uint8_t* argb) {
  // Samples of 16 bits have their high byte first, and only that one is taken.
  const auto set = [&](std::uint8_t a, std::uint8_t r, std::uint8_t g, std::uint8_t b) {
    const std::uint8_t pixel[] = {a, r, g, b};
    std::memcpy(argb, pixel, sizeof pixel);
  };
  switch (format) {
    case 'RGBA':
      return set(at[3], at[0], at[1], at[2]);
    case 'ABGR':
      return set(at[0], at[3], at[2], at[1]);
    case 24:
      return set(255, at[0], at[1], at[2]);
    case '24BG':
      return set(255, at[2], at[1], at[0]);
    case 'b48r':
      return set(255, at[0], at[2], at[4]);
    case 'b32a':
      return set(at[2], at[0], at[0], at[0]);
    case 'b16g':
      return set(255, at[0], at[0], at[0]);
    default:
      return readWord(format, at, argb);
  }
}

void writePixel(OSType format, const std::uint8_t* argb, std::uint8_t* at) {
  const std::uint8_t a = argb[0], r = argb[1], g = argb[2], b = argb[3];
  // Where a sample has 16 bits its byte is written twice, so that 255 becomes 65535 and not a
  // little less than white.
  const auto set = [&](std::initializer_list<std::uint8_t> bytes) {
    std::copy(bytes.begin(), bytes.end(), at);
  };
  switch (format) {
    case 'RGBA':
      return set({r, g, b, a});
    case 'ABGR':
      return set({a, b, g, r});
    case 24:
      return set({r, g, b});
    case '24BG':
      return set({b, g, r});
    case 'b48r':
      return set({r, r, g, g, b, b});
    case 'b32a':
      return set({greyOf(argb), greyOf(argb), a, a});
    case 'b16g':
      return set({greyOf(argb), greyOf(argb)});
    default:
      return writeWord(format, argb, at);
  }
}

// Of a plane: the bytes for two pixels, and the rows that share one of it.
struct PlaneForm {
  // Counted for two pixels, because a plane may have one byte for both of them.
  int bytesOfTwo, rowsForEach;
};
PlaneForm formOf(OSType format, int plane) {
  if (format == 'y420') return plane == 0 ? PlaneForm{2, 1} : PlaneForm{1, 2};
  // The other format with planes has video of two bytes a pixel in the first and one byte of alpha
  // a pixel in the second.
  return plane == 0 ? PlaneForm{4, 1} : PlaneForm{2, 1};
}

enum class Kind { pairs, triples, planes, pixels };
// A format that is not named here is read pixel by pixel, and readPixel() takes those it does not
// know for words of 16 bits. A new format of pairs or triples has to be added here.
Kind kindOf(OSType format) {
  switch (format) {
    case 'v210':
    case 'v216':
    case 'yuvu':
    case 'yuv2':
      return Kind::pairs;
    case 'v308':
    case 'v410':
      return Kind::triples;
    case 'y420':
      return Kind::planes;
    default:
      return Kind::pixels;
  }
}

// A multiple of 6 and of 2, so each chunk begins with a new block: in 'v210' the second one starts
// at byte 192 / 6 * 16 = 512.
constexpr std::size_t chunk = 192;  // pixels, in whole blocks

}  // namespace

bool isPackedFormat(OSType format) {
  return format == 24 || format == 32 ||
         std::find(std::begin(codedFormats), std::end(codedFormats), format) != std::end(codedFormats);
}

// Pixels that share bytes or colours. Whoever reads or writes part of a row has to begin at a
// multiple of this.
int pixelsInBlock(OSType format) {
  if (format == 'v210') return 6;
  const bool hasPairs = isPairFormat(format) || format == 'a2vy' || format == 'v216' || format == 'yuvu' ||
                        format == 'yuv2' || format == 'y420';
  return hasPairs ? 2 : 1;
}

// Counts whole blocks even if the last is not full: 7 pixels of 'v210' take 32 bytes. For 'y420'
// it is the first plane alone.
std::size_t bytesOfRow(OSType format, std::size_t count) {
  switch (format) {
    case 'v210':
      return (count + 5) / 6 * 16;
    case 'v216':
      return (count + 1) / 2 * 8;
    case 'yuvu':
    case 'yuv2':
      return (count + 1) / 2 * 4;
    case 'y420':
      return count;
    case 24:
    case 'v308':
    case '24BG':
      return count * 3;
    case 'b48r':
      return count * 6;
    case 'b16g':
    case 'L555':
    case 'L565':
    case '5551':
    case 'B565':
      return count * 2;
    default:
      return bytesOfPixels(format, count);
  }
}

int planesOf(OSType format) { return format == 'y420' ? 3 : format == 'a2vy' ? 2 : 0; }

bool hasPlanes(OSType format, const PlaneRecord* records, int width, int height, std::int64_t size) {
  // The table itself must be there before its records are read.
  if (size < static_cast<std::int64_t>(sizeof(PlaneRecord)) * planesOf(format)) return false;
  for (int i = 0; i < planesOf(format); ++i) {
    const PlaneForm form = formOf(format, i);
    const std::int64_t offset = records[i].offset, rowBytes = records[i].rowBytes;
    // Planes with a byte for each pixel need just the width; the others need full pairs, so at a
    // width of 5 the colours of 'y420' take 3 bytes.
    const std::int64_t least = form.bytesOfTwo == 2 ? width : (width + 1) / 2 * form.bytesOfTwo;
    const std::int64_t rows = (height + form.rowsForEach - 1) / form.rowsForEach;
    // The last row may end with its last pixel and need not be filled up to rowBytes. All of this
    // is in 64 bits, so large offsets do not wrap round.
    if (offset < 0 || rowBytes < least || offset + rowBytes * (rows - 1) + least > size) return false;
  }
  return true;
}

PixelRow rowInPlanes(OSType format, std::uint8_t* base, std::size_t column, std::ptrdiff_t row) {
  PixelRow result{};
  const auto* const records = reinterpret_cast<const PlaneRecord*>(base);
  for (int i = 0; i < planesOf(format); ++i) {
    const PlaneForm form = formOf(format, i);
    // The column has to be even, as colours belong to two pixels: column 10 is byte 5 of a colour
    // plane. In 'y420', rows 2 and 3 both lead to row 1 of the colours.
    result.planes[i] = base + records[i].offset + row / form.rowsForEach * records[i].rowBytes +
                       column * static_cast<std::size_t>(form.bytesOfTwo) / 2;
    // Set for the second of two rows with the same colours; writeRow() then mixes instead of
    // replacing.
    result.sharesColors |= row % form.rowsForEach != 0;
  }
  return result;
}

void readRow(OSType format, const PixelRow& row, std::size_t count, bool is709, std::uint8_t* argb) {
  // The second plane has the alpha where the format has one; the loops for these formats need no
  // chunks.
  if (isTransferFormat(format)) return readPixels(format, row.planes[0], row.planes[1], count, is709, argb);
  const Kind kind = kindOf(format);
  for (std::size_t start = 0; start < count; start += chunk) {
    const std::uint8_t* const from = row.planes[0] + bytesOfRow(format, start);
    std::uint8_t* const to = argb + 4 * start;
    const std::size_t part = std::min(count - start, chunk);
    // Room for three planes of a chunk. A row of '2vuy' needs only two bytes a pixel and fits as
    // well.
    std::uint8_t video[3 * chunk];
    switch (kind) {
      case Kind::pairs:
        readPairs(format, from, part, video);
        readPixels('2vuy', video, nullptr, part, is709, to);
        break;
      case Kind::triples:
        readTriples(format, from, part, video, video + chunk, video + 2 * chunk);
        joinPlanes(video, video + chunk, video + 2 * chunk, part, is709, to);
        break;
      case Kind::planes:
        for (std::size_t i = 0; i < part; ++i) {
          // Each colour sample serves two pixels. Chunks begin at even pixels, so no pair is torn
          // apart.
          video[i] = row.planes[1][(start + i) / 2];
          video[chunk + i] = row.planes[2][(start + i) / 2];
        }
        joinPlanes(from, video, video + chunk, part, is709, to);
        break;
      case Kind::pixels:
        const std::size_t size = bytesOfRow(format, 1);
        for (std::size_t i = 0; i < part; ++i) readPixel(format, from + i * size, to + 4 * i);
    }
  }
}

void writeRow(OSType format, const std::uint8_t* argb, std::size_t count, bool is709, const PixelRow& row) {
  if (isTransferFormat(format)) return writePixels(format, argb, count, is709, row.planes[0], row.planes[1]);
  const Kind kind = kindOf(format);
  for (std::size_t start = 0; start < count; start += chunk) {
    const std::uint8_t* const from = argb + 4 * start;
    std::uint8_t* const to = row.planes[0] + bytesOfRow(format, start);
    const std::size_t part = std::min(count - start, chunk);
    std::uint8_t video[3 * chunk];
    switch (kind) {
      case Kind::pairs:
        writePixels('2vuy', from, part, is709, video, nullptr);
        writePairs(format, video, part, to);
        break;
      case Kind::triples:
        splitIntoPlanes(from, part, is709, video, video + chunk, video + 2 * chunk);
        writeTriples(format, video, video + chunk, video + 2 * chunk, part, to);
        break;
      case Kind::planes:
        // Brightness goes straight into its plane, while the colours wait in the buffer until they
        // are averaged.
        splitIntoPlanes(from, part, is709, to, video, video + chunk);
        for (const int plane : {1, 2}) {
          const std::uint8_t* const colors = video + (plane - 1) * chunk;
          std::uint8_t* const samples = row.planes[plane] + start / 2;
          for (std::size_t i = 0; i < part; i += 2) {
            // An odd last pixel has no partner and is averaged with itself.
            const unsigned both = (colors[i] + colors[std::min(i + 1, part - 1)] + 1u) / 2;
            // The second row finds the colours of the first in place and takes the mean: 100 and
            // 110 give 105. The upper row of a pair must therefore be written before the lower
            // one.
            samples[i / 2] = byte(row.sharesColors ? (samples[i / 2] + both + 1) / 2 : both);
          }
        }
        break;
      case Kind::pixels:
        const std::size_t size = bytesOfRow(format, 1);
        for (std::size_t i = 0; i < part; ++i) writePixel(format, from + 4 * i, to + i * size);
    }
  }
}

void registerFormats() {
  constexpr Fixed videoGamma = 0x23333;  // 2.2
  constexpr std::uint32_t alpha = pixelFormatHasAlphaChannel;
  constexpr struct {
    OSType format;
    std::uint32_t flags;
    std::int16_t bits;
    Fixed gamma;
  } own[] = {{'BGRA', alpha, 32, 0},
             {'b64a', alpha, 64, 0},
             {'r408', alpha, 32, videoGamma},
             {'v408', alpha, 32, videoGamma},
             {'v210', 0, 22, videoGamma},  // not quite so many
             {'v216', 0, 32, videoGamma},
             {'yuv2', 0, 16, videoGamma},
             {'v308', 0, 24, videoGamma},
             {'v410', 0, 32, videoGamma},
             {'RGBA', alpha, 32, 0},
             {'ABGR', alpha, 32, 0},
             {'24BG', 0, 24, 0},
             {'b48r', 0, 48, 0},
             {'b32a', alpha, 32, 0},
             {'b16g', pixelFormatIsMonochrome, 16, 0},
             {'L555', 0, 16, 0},
             {'L565', 0, 16, 0},
             {'5551', alpha, 16, 0},
             {'B565', 0, 16, 0}};
  for (const auto& each : own) {
    const ICMPixelFormatInfo info{sizeof info, each.flags, {each.bits}, each.gamma};
    ICMSetPixelFormatInfo(each.format, &info);  // the first one counts
  }
  // Three planes of 8 bits, the second and third with one sample for two pixels across and two
  // rows down, which has to agree with formOf().
  const ICMPixelFormatInfo inPlanes{sizeof inPlanes, 3, {8, 8, 8}, videoGamma, {1, 2, 2}, {1, 2, 2}};
  ICMSetPixelFormatInfo('y420', &inPlanes);
}
