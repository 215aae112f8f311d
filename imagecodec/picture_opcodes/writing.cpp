// Writing the opcodes of compressed images, and of pixels with a matte or a matrix.
#include <algorithm>

#include "host/grevel/errors.h"
#include "imagecodec/picture_opcodes/format.h"
#include "imagecodec/picture_opcodes/mattes.h"
#include "imagecodec/picture_opcodes/picture_data.h"
#include "imagecodec/pixel_transfer.h"
#include "kinemo/handles.h"

namespace {

// Fills the fields that both kinds of opcode share. A place without a matrix is stored with the
// identity, so the head has one layout either way.
void fillHead(const Placement& place, const CompressedMatte& matte, MatteHead* head) {
  head->version = 0;
  head->matrix = place.matrix ? *place.matrix : identityMatrix;
  head->matteSize = static_cast<std::int32_t>(matte.size());
  head->matteRect = matte.rect;
}

// Begins an opcode. Its data is filled up to an even number of bytes.
void putHead(PictureOpcode opcode, std::int64_t length, const void* head, std::size_t headSize) {
  // A length of 101 is stored as 102. The callers make that true by ending their data with
  // putZeroes(length % 2).
  const Big<std::int32_t> stored = static_cast<std::int32_t>(length + length % 2);
  PutPicOp(opcode);
  TVPutPicData(&stored, sizeof stored);
  TVPutPicData(head, static_cast<std::int64_t>(headSize));
}

// INT32_MAX is odd, so one less leaves room for putHead to round up an odd length without
// overflowing the 32 bits that are stored.
constexpr std::int64_t longestOpcode = INT32_MAX - 1;

// Calls `put` for the parts of the pixels that Grevel records in one opcode each.
template <typename Put>
void forEachStrip(const PixMap& map, const Rect& from, Put put) {
  constexpr int longestRow = 0x3FFE;
  // A remainder of 0 stands for 32 bits, and a format of 40 counts as 8. At 32 bits a strip then
  // has 0x3FFE * 8 / 32 = 4095 columns, or 16380 bytes.
  const int bits = static_cast<int>(formatOf(map)) % 32, depth = bits ? bits : 32;
  const int columns = longestRow * 8 / depth;
  Rect shown;
  if (!SectRect(&map.bounds, &from, &shown)) return;
  if (shown.right - shown.left <= columns) return put(map);
  const bool isHandle = map.version & pixelsInHandle;
  const Ptr pixels = isHandle ? *reinterpret_cast<Handle>(map.baseAddr) : map.baseAddr;
  // Strips are counted from the left edge of the map, not of the shown part, so that offset always
  // matches left. At 32 bits, 10000 columns from 0 give 0 to 4095, 4095 to 8190 and 8190 to 10000.
  for (int left = map.bounds.left, offset = 0; left < shown.right; left += columns) {
    PixMap strip = map;
    // The strip gets a plain address, even where the map had a handle.
    strip.version &= ~pixelsInHandle;
    strip.baseAddr = pixels + offset;
    strip.bounds.left = static_cast<std::int16_t>(left);
    strip.bounds.right = static_cast<std::int16_t>(std::min<int>(map.bounds.right, left + columns));
    if (strip.bounds.right > shown.left) put(strip);
    offset += columns * depth / 8;
  }
}

}  // namespace

// Whatever can be refused or run out of memory here is settled before putHead, so those failures
// leave no half opcode in the picture.
OSErr PutCDinPict(const CompressedImage& image, const Placement& place, bool withLegend) {
  std::int32_t dataSize = 0;
  if (const OSErr error = getDataSize(image, &dataSize)) return error;
  CompressedMatte matte;
  if (const OSErr error = prepareMatte(place, &matte)) return error;
  const OwnedHandle mask(place.mask ? KMNewRegionForStorage(place.mask) : nullptr);
  if (place.mask && !mask) return memFullErr;

  CompressedImageHead head{};
  fillHead(place, matte, &head);
  head.mode = place.mode;
  head.sourceRect = place.from;
  head.accuracy = place.accuracy;
  head.maskSize = mask ? static_cast<std::int32_t>(QRMemGetHandleSize(mask)) : 0;
  const std::int64_t length =
      sizeof head + matte.size() + head.maskSize + (**image.description).size + std::int64_t{dataSize};
  if (length > longestOpcode) return memFullErr;

  putHead(compressedImageOpcode, length, &head, sizeof head);
  OSErr error = matte ? putImage(matte.image, matte.dataSize) : noErr;
  if (mask) TVPutPicData(*mask, head.maskSize);
  // The image follows even when the matte failed, because the length already recorded counts its
  // bytes. The first error is the one returned.
  const OSErr imageError = putImage(image, dataSize);
  if (error == noErr) error = imageError;
  putZeroes(length % 2);
  if (withLegend && error == noErr) {
    putLegend(**image.description, place);
  } else {
    PutPicOp(nothingOpcode);
  }
  return error == noErr ? GVError() : error;
}

OSErr PutRDinPict(const BitMap* source, const Placement& place, BitsProcedure bits) {
  CompressedMatte matte;
  if (const OSErr error = prepareMatte(place, &matte)) return error;
  MatteHead head{};
  fillHead(place, matte, &head);
  const std::int64_t length = sizeof head + matte.size();
  if (length > longestOpcode) return memFullErr;
  OSErr error = noErr;
  // The matte opcode goes before the pixels of every strip, with the whole matte again.
  const auto put = [&](const BitMap& pixels) {
    putHead(matteOpcode, length, &head, sizeof head);
    if (matte) {
      const OSErr failure = putImage(matte.image, matte.dataSize);
      if (error == noErr) error = failure;
    }
    putZeroes(length % 2);
    // Both rectangles are place.from, as the matrix is already in the head.
    bits(&pixels, &place.from, &place.from, place.mode, place.mask);
  };
  Rect shown;
  if (!SectRect(&source->bounds, &place.from, &shown)) return noErr;
  if (source->rowBytes & pixelMapMark) {
    forEachStrip(*static_cast<const PixMap*>(source), place.from, put);
  } else {
    put(*source);
  }
  return error == noErr ? GVError() : error;
}
