/*
 * Gets mattes compressed and writes compressed images, with their descriptions, into a picture. A
 * matte that is a plain pixel map is compressed into handles that the CompressedMatte owns; one
 * that is compressed already is only measured. The byte count from getDataSize is what putImage
 * later takes, so the length of an opcode can be known before its data is written. putImage sends
 * the description first and then the data, from the buffer or piece by piece from the data
 * procedure.
 */
#include "imagecodec/picture_opcodes/mattes.h"

#include <algorithm>

#include "imagecodec/image_descriptions.h"
#include "imagecodec/picture_opcodes/picture_data.h"
#include "kinemo/errors.h"

namespace {

constexpr std::uint32_t lossless = 0x400;

// A colour table with seed 34, 36 or 40 makes the seed itself the depth, so 8-bit pixels with seed
// 40 count as depth 40, not 8.
std::int16_t depthOf(const PixMap& matte) {
  if (!matte.colorTable) return matte.pixelSize;
  const std::uint32_t seed = (**matte.colorTable).seed;
  return seed == 34 || seed == 36 || seed == 40 ? static_cast<std::int16_t>(seed) : matte.pixelSize;
}

}  // namespace

OSErr CompressStdPixMatte(const PixMap& matte, const Rect& rect, CompressedMatte* result) {
  result->rect = rect;
  ImageInRecord& image = result->image;
  if (image.read(matte)) return getDataSize(image, &result->dataSize);

  const WholeRecord record(matte, WholeRecord::blackAndWhite);
  if (!record) return memFullErr;
  const std::int16_t depth = depthOf(*record);
  const auto roomFor = [&](OSType codec, std::int32_t* size) {
    return GetMaxCompressionSize(record.handle(), &rect, depth, lossless, codec, anyCodec, size);
  };
  std::int32_t room = 0, otherRoom = 0;
  if (const OSErr error = roomFor('rle ', &room)) return error;
  // Direct colours have one codec, indices two, of which the one that makes less of them is taken.
  const bool hasChoice = depth < 16 || depth > 32;
  // A failure here is no error, since the room for 'rle ' is known already.
  if (hasChoice && roomFor('smc ', &otherRoom) != noErr) otherRoom = 0;
  result->ownDescription.reset(QRMemNewHandleClear(sizeof(ImageDescription)));
  // One buffer serves both codecs, so it has the larger of the two sizes, and at least one byte.
  result->ownData.reset(QRMemNewHandle(std::max({room, otherRoom, 1})));
  if (!result->ownDescription || !result->ownData) return memFullErr;
  image.description = reinterpret_cast<ImageDescriptionHandle>(static_cast<Handle>(result->ownDescription));
  image.data = *result->ownData;
  const auto compress = [&](OSType codec) {
    return FCompressImage(record.handle(), &rect, depth, lossless, codec, anyCodec, record->colorTable, 0, 0,
                          nullptr, nullptr, image.description, *result->ownData);
  };
  OSErr error = compress('rle ');
  if (hasChoice) {
    const bool isDone = error == noErr;
    const std::int32_t size = (**image.description).dataSize;
    error = compress('smc ');
    // Each run overwrites the description and the data, so the smaller 'rle ' result has to be
    // made again. With 900 bytes from 'rle ' and 1200 from 'smc ' it runs once more; with 700 or
    // 900 from 'smc ' that result stays.
    if (isDone && (error != noErr || (**image.description).dataSize > size)) error = compress('rle ');
  }
  result->dataSize = (**image.description).dataSize;
  OffsetRect(&result->rect, static_cast<std::int16_t>(-rect.left), static_cast<std::int16_t>(-rect.top));
  return error;
}

// Without a matte, or with an empty rectangle, the result is left untouched. One that was fresh
// then tests as false and has size 0.
OSErr prepareMatte(const Placement& place, CompressedMatte* result) {
  if (!place.matte || !place.matteRect || EmptyRect(place.matteRect)) return noErr;
  return CompressStdPixMatte(*place.matte, *place.matteRect, result);
}

OSErr getDataSize(const CompressedImage& image, std::int32_t* size) {
  if (!image.data || !isImageDescription(image.description)) return paramErr;
  *size = (**image.description).dataSize;
  // A data size of 0 means that the description does not know it, so the data itself is measured.
  if (*size == 0) {
    const OSErr error =
        GetCompressedImageSize(image.description, image.data, image.bufferSize, image.dataProc, size);
    if (error != noErr) return error;
  }
  // Without a procedure there is no more than the buffer has.
  if (!image.dataProc && image.bufferSize > 0) *size = std::min(*size, image.bufferSize);
  return *size < 0 ? paramErr : noErr;
}

// The size must not be negative, because the clamp below needs it as an upper bound. getDataSize
// gives none that is.
OSErr putImage(const CompressedImage& image, std::int32_t dataSize) {
  const auto handle = reinterpret_cast<Handle>(image.description);
  {
    // The port's procedure runs while the bytes behind the head are read through the handle, so
    // the block must not move.
    const HandleLock lock(handle);
    // A copy gets the measured size, so the picture tells the true length while the caller's
    // description stays as it was.
    ImageDescription head = **image.description;
    head.dataSize = dataSize;
    TVPutPicData(&head, sizeof head);
    TVPutPicData(*handle + sizeof head, head.size - std::int64_t{sizeof head});
  }
  auto* next = static_cast<const char*>(image.data);
  if (!image.dataProc) {
    TVPutPicData(next, dataSize);
    return noErr;
  }
  constexpr std::int32_t usualPiece = 4096;
  // With 10000 bytes of data and a buffer of 4096, the buffer goes out first, then 4096 and 1808
  // bytes are asked for. Without a buffer size the procedure is asked from the start.
  const std::int32_t piece = image.bufferSize > 0 ? image.bufferSize : usualPiece;
  // What lies in the buffer is there; everything else is asked for.
  std::int32_t there = std::clamp(image.bufferSize, 0, dataSize);
  for (std::int32_t left = dataSize; left > 0;) {
    const std::int32_t count = there > 0 ? there : std::min(left, piece);
    if (there == 0) {
      // The procedure gets the address of the pointer, so it can also say where the bytes lie.
      const auto error = static_cast<OSErr>(image.dataProc->procedure(&next, count, image.dataProc->refCon));
      if (error != noErr) {
        putZeroes(left);
        return error;
      }
    }
    TVPutPicData(next, count);
    next += count;
    left -= count;
    there = 0;
  }
  return noErr;
}
