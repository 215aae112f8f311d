// The compressor of 'raw ' images: their pixels as they are, row by row.
#include <algorithm>
#include <cstring>

#include "codecs.h"
#include "host/errors.h"
#include "host/vistrel/rows/loops.h"
#include "image.h"
#include "image_codecs/frame.h"
#include "kinemo/errors.h"
#include "kinemo/offscreen_worlds.h"

namespace {

// No list of depths is kept here: a description that is blank but for codec and depth is put to
// isKnownImage, and its answer decides for all three steps of compression.
bool isRawDepth(int depth) {
  ImageDescription image{};
  image.codec = 'raw ';
  image.depth = static_cast<std::int16_t>(depth);
  return isKnownImage(image);
}

// Rows are not padded.
std::int64_t bytesInRow(int depth, int width) {
  // Rounds up to whole bytes, in 64 bits so that a wide row cannot overflow: ten pixels of one bit
  // take (10 + 7) / 8 = 2 bytes.
  return (std::int64_t{width} * bitsOfDepth(static_cast<OSType>(depth)) + 7) / 8;
}

// Images of 24 bits are made from pixels of 32, of which compressImage() leaves out the first
// byte. Other depths are asked for as they are.
constexpr std::int16_t pixelsFor(std::int16_t depth) { return depth == 24 ? std::int16_t{32} : depth; }

}  // namespace

OSErr getMostBytes(Word, PixMapHandle source, const Rect* rect, std::int16_t depth, std::uint32_t,
                   std::int32_t* size) {
  // The source is needed only when its own depth has to stand in for a depth of 0.
  if (!rect || !size || (depth == 0 && (!source || !*source))) return paramErr;
  if (depth == 0) depth = (*source)->pixelSize;
  if (!isRawDepth(depth)) return codecCannotDoIt;
  // The product is worked out in 64 bits and then capped: 30000 by 30000 pixels of 32 bits give
  // 3,600,000,000 bytes, which would not fit into the result.
  const std::int64_t most = bytesInRow(depth, rect->right - rect->left) * (rect->bottom - rect->top);
  *size = static_cast<std::int32_t>(std::min<std::int64_t>(most, INT32_MAX));
  return noErr;
}

// Size and format are both asked for as pixelsFor() gives them, since compressImage() refuses a
// source of another size.
OSErr prepareCompression(Word, CodecCompressParams* parameters) {
  const std::int16_t depth = (*parameters->description)->depth;
  if (!isRawDepth(depth)) return codecCannotDoIt;
  *parameters->capabilities = {.flags = codecKeepsNoPrevious, .wantedPixelSize = pixelsFor(depth)};
  parameters->wantedPixelFormat = static_cast<OSType>(pixelsFor(depth));
  return noErr;
}

OSErr compressImage(Word, CodecCompressParams* parameters) {
  return withoutExceptions([&]() -> OSErr {
    const std::int16_t depth = (*parameters->description)->depth;
    const PixMap& source = parameters->source;
    // The source is measured against what prepareCompression() asked for, so an image of 24 bits
    // needs a source of 32.
    if (!isRawDepth(depth) || source.pixelSize != bitsOfDepth(static_cast<OSType>(pixelsFor(depth)))) {
      return codecCannotDoIt;
    }
    // The image can only be shown in its own colours when its description has them.
    if (source.pixelSize <= 8 && source.colorTable) {
      // This may resize the description and so move it, which is why the handle is dereferenced
      // again afterwards.
      const OSErr error = SetImageDescriptionCTable(parameters->description, source.colorTable);
      if (error != noErr) return error;
      // Other programs know greys by their depth only.
      ImageDescription& image = **parameters->description;
      // The local depth keeps its old value. That does no harm to the rows, since the new depth is
      // taken only if it has as many bits.
      if (image.colorTableID > 32 && bitsOfDepth(static_cast<OSType>(image.colorTableID)) == source.pixelSize)
        image.depth = image.colorTableID;
    }
    FrameTarget target(parameters->data, parameters->bufferSize, parameters->flushProc);
    const Rect& rect = parameters->sourceRect;
    const int width = rect.right - rect.left, across = rect.left - source.bounds.left;
    const std::ptrdiff_t rowBytes = KMGetPixMapPtrRowBytes(&source);
    std::vector<char> row(static_cast<std::size_t>(bytesInRow(depth, width)));
    // Ten pixels of one bit fill 10 of 16 bits, which leaves 6 unused. At 24 bits the rows have no
    // such rest, and pixelSize is that of the source, 32.
    const int unusedBits = depth == 24 ? 0 : static_cast<int>(row.size()) * 8 - width * source.pixelSize;
    for (int v = rect.top; v < rect.bottom; ++v) {
      const char* const from = source.baseAddr + (v - source.bounds.top) * rowBytes;
      // Three pixels of four bits into the row, firstBit is 12: the part begins in byte 1 with a
      // shift of 4, so its pixels lie across the bytes of the source.
      const int firstBit = across * source.pixelSize, shift = firstBit % 8;
      if (depth == 24) {
        for (int i = 0; i < width; ++i)
          std::memcpy(&row[3 * static_cast<std::size_t>(i)], from + 4 * (across + i) + 1, 3);
      } else if (shift == 0) {
        std::memcpy(row.data(), from + firstBit / 8, row.size());
      } else {
        // The last byte of the row may have no more pixels behind it.
        const int lastByte = (firstBit + width * source.pixelSize - 1) / 8;
        for (int i = 0; i < static_cast<int>(row.size()); ++i) {
          // Each byte is cut out of two neighbours: with a shift of 4, 0x12 and 0x34 form 0x1234,
          // which moved right by 4 ends in 0x23.
          const int at = firstBit / 8 + i;
          const int next = at < lastByte ? from[at + 1] & 0xFF : 0;
          row[static_cast<std::size_t>(i)] =
              static_cast<char>(((from[at] & 0xFF) << 8 | next) >> (8 - shift));
        }
      }
      // Behind the last pixel there may be anything.
      if (unusedBits > 0) row.back() = static_cast<char>(row.back() & 0xFF << unusedBits);
      if (const OSErr error = target.write(row.data(), row.size())) return error;
    }
    parameters->dataSize = target.written();
    parameters->similarity = 0;
    return target.flush();
  });
}

// Copies the wanted part of each row without changing a pixel. The description and the part are
// altered only after everything has been written and flushed, so an error on the way leaves both
// as they were given here.
OSErr trimImage(Word, ImageDescriptionHandle description, const char* data, std::int32_t dataSize,
                const ICMDataProcRecord* dataProc, char* out, std::int32_t outSize,
                const ICMFlushProcRecord* flushProc, Rect* part, const ICMProgressProcRecord*) {
  return withoutExceptions([&]() -> OSErr {
    if (!description || !*description || !part) return paramErr;
    const ImageDescription& image = **description;
    const Rect all{0, 0, image.height, image.width};
    Rect kept;
    if (image.codec != 'raw ') return codecCannotDoIt;
    if (!SectRect(part, &all, &kept)) return paramErr;
    CodecDecompressParams parameters{};
    parameters.description = description;
    parameters.data = data;
    parameters.dataSize = dataSize;
    parameters.sourceRect = kept;
    if (dataProc) parameters.dataProc = *dataProc;
    SourceImage source;
    if (const OSErr error = source.open(parameters)) return error;
    // Rows begin with whole bytes.
    const int bits = bitsOfDepth(static_cast<OSType>(+image.depth));
    while (kept.left * bits % 8 != 0) --kept.left;
    // Measured after the left edge has moved: at one bit a pixel, 13 becomes 8 and the result is
    // five pixels wider than asked for. The caller learns this from the part.
    const int width = kept.right - kept.left, height = kept.bottom - kept.top;
    const auto size = static_cast<std::size_t>(bytesInRow(image.depth, width));
    FrameTarget target(out, outSize, flushProc ? *flushProc : ICMFlushProcRecord{});
    for (int v = kept.top; v < kept.bottom; ++v) {
      // The division leaves no rest, because the left edge was moved to a whole byte. Source rows
      // may be longer than what is written; the new ones follow each other without a gap.
      const std::uint8_t* const row = source.rows().data + v * source.rows().rowBytes + kept.left * bits / 8;
      if (const OSErr error = target.write(row, size)) return error;
    }
    if (const OSErr error = target.flush()) return error;
    // What was said about the old rows is no longer true.
    RemoveImageDescriptionExtension(description, 'rowb', 1);
    // Dereferenced anew, since taking out the extension may have moved the description.
    ImageDescription& trimmed = **description;
    trimmed.width = static_cast<std::int16_t>(width);
    trimmed.height = static_cast<std::int16_t>(height);
    trimmed.dataSize = target.written();
    *part = kept;
    return noErr;
  });
}
