/*
 * Turns pictures in offscreen worlds into pixel buffers, in two ways. The wrapper object points a
 * buffer straight at a world's pixels if their format allows it; if not, it first decodes the
 * wanted part into a 32-bit world of its own and wraps that. The free function copies instead: it
 * takes a buffer from a pool and converts 'syv9' planes into it, with scratch memory that the
 * caller keeps between calls.
 */
#include "imagesession/decompression/wrapping.h"

#include "host/errors.h"
#include "host/memory.h"
#include "imagecodec/pixel_transfer.h"
#include "imagesequence/session_buffers.h"
#include "imagesession/buffer_attributes.h"
#include "imagesession/numbers.h"
#include "imagesession/pixels/syv9.h"
#include "kinemo/image_sequences.h"
#include "kinemo/matrices.h"
#include "kinemo/pixel_formats.h"

namespace {

Rect partOf(GWorldPtr world, const Rect& part) {
  return EmptyRect(&part) ? (**GetPortPixMap(world)).bounds : part;
}
std::int16_t widthOf(const Rect& rect) { return static_cast<std::int16_t>(rect.right - rect.left); }
std::int16_t heightOf(const Rect& rect) { return static_cast<std::int16_t>(rect.bottom - rect.top); }

// Copies the part into a new world of 32 bits.
OSErr convert(PixMapHandle map, const Rect& part, GWorldPtr* converted) {
  // The new world starts at 0, 0 and is as large as the part: top 10, left 20, bottom 110, right
  // 220 gives 100 rows of 200 pixels.
  const Rect bounds{0, 0, heightOf(part), widthOf(part)};
  OSErr error = KMNewGWorld(converted, 32, &bounds, nullptr, nullptr, 0);
  if (error != noErr) return error;
  // The copy takes on the gamma level of the source, so that the level is not lost with the old
  // map. 0 means that there is none to pass on.
  if (const Fixed gamma = KMGetPixMapHandleGammaLevel(map)) {
    KMSetPixMapHandleRequestedGammaLevel(GetPortPixMap(*converted), gamma);
    KMSetPixMapHandleGammaLevel(GetPortPixMap(*converted), gamma);
  }
  ImageDescriptionHandle description = nullptr;
  error = MakeImageDescriptionForPixMap(map, &description);
  // Takes charge of the description before the error is looked at, so every return below frees it.
  const OwnedHandle owned(reinterpret_cast<Handle>(description));
  if (error != noErr) return error;
  // The description counts from the corner of the pixels.
  Rect source = part;
  const Rect& all = (*map)->bounds;
  // If the map's bounds begin at top 10 and left 20, a part that begins there is moved to 0, 0.
  OffsetRect(&source, static_cast<std::int16_t>(-all.left), static_cast<std::int16_t>(-all.top));
  MatrixRecord matrix;
  RectMatrix(&matrix, &source, &bounds);
  ICMSequence sequence = nullptr;
  constexpr std::uint32_t exact = 0x3FF;
  error = DecompressSequenceBegin(&sequence, description, *converted, nullptr, &source, &matrix, ditherMode,
                                  nullptr, 0, exact, nullptr);
  if (error != noErr) return error;
  const PixMapForCodec pixels(**map);
  error = DecompressSequenceFrameS(sequence, pixels.record.baseAddr, (*description)->dataSize, 0, nullptr,
                                   nullptr);
  // Ended whether or not the frame was decoded; the frame's error is what the caller gets.
  CDSequenceEnd(sequence);
  return error;
}

}  // namespace

OSErr WorldAsBuffer::icmCreateVIPixelBufferWrappingGWorld(GWorldPtr world, const Rect& wanted) {
  if (!world) return paramErr;
  Rect part = partOf(world, wanted);
  PixMapHandle map = GetPortPixMap(world);
  if (!hasPixelBuffers(formatOf(**map)) || !icmAndVistrelBothKnowPixelFormat(formatOf(**map))) {
    // A world made before a later step failed stays in converted_ and is disposed of with this
    // object.
    if (const OSErr error = convert(map, part, &converted_)) return error;
    map = GetPortPixMap(converted_);
    // The buffer will hold a bare address, so these pixels must not move while it exists.
    LockPixels(map);
    // The copy holds nothing but the part, so from here on the part is the whole of it.
    part = (*map)->bounds;
  }
  const OSType format = formatOf(**map);
  const std::int32_t rowBytes = KMGetPixMapHandleRowBytes(map);
  const Rect& all = (*map)->bounds;
  // Finds the part's first pixel. With 1024 bytes a row and 32 bits a pixel, a part 2 rows down
  // and 3 pixels in starts at 2 * 1024 + 3 * 32 / 8 = 2060 bytes.
  const Ptr base = GetPixBaseAddr(map) + std::ptrdiff_t{part.top - all.top} * rowBytes +
                   (part.left - all.left) * KMGetPixelSize(format) / 8;
  const OSErr error = VIPixelBufferCreateWithBytes(nullptr, widthOf(part), heightOf(part), format, base,
                                                   static_cast<std::size_t>(rowBytes), nullptr, nullptr,
                                                   nullptr, buffer_.out());
  if (error != noErr) return error;
  if (const Fixed gamma = KMGetPixMapHandleGammaLevel(map)) {
    // The level is fixed point with 16 bits of fraction: 0x1CCCD becomes about 1.8.
    VIBufferSetAttachment(buffer_, kVIImageBufferGammaLevelKey, newNumber(gamma / 65536.0),
                          kVIAttachmentModeShouldPropagate);
  }
  return noErr;
}

OSErr icmCreate2vuyVIPixelBufferFromsyv9GWorld(VIPixelBufferPoolRef pool, GWorldPtr world, const Rect& wanted,
                                               std::vector<char>* scratch, Owned<VIPixelBufferRef>* buffer) {
  const Rect part = partOf(world, wanted);
  const std::int32_t width = widthOf(part), height = heightOf(part);
  if (const OSErr error = VIPixelBufferPoolCreatePixelBuffer(nullptr, pool, buffer->out())) return error;
  // The pool may be for pictures of another kind.
  if (VIPixelBufferGetPixelFormatType(*buffer) != '2vuy' || VIPixelBufferGetWidth(*buffer) < width ||
      VIPixelBufferGetHeight(*buffer) < height) {
    // The unsuitable buffer is still in *buffer, so callers must go by the result.
    return paramErr;
  }
  const PixMapForCodec pixels(**GetPortPixMap(world));
  const Ptr base = pixels.record.baseAddr;
  // The pixel memory begins with a table of planes, whose offsets count from that same base.
  const auto* const records = reinterpret_cast<const PlaneRecord*>(base);
  const auto plane = [&](int which, int top, int left) {
    const std::ptrdiff_t rowBytes = records[which].rowBytes;
    // Samples are two bytes wide. A part at top 8, left 16 starts at row 8, byte 32 of the first
    // plane, and at row 2, byte 8 of the other two, which are a quarter as large each way.
    const Ptr start = base + records[which].offset + top * rowBytes + left * 2;
    return SamplePlane{reinterpret_cast<const std::uint8_t*>(start), rowBytes};
  };
  const std::size_t needed = icm_GetScratchByteCountFor_syv9_2vuy(width, height);
  // Only ever grows, so frames of the same size allocate once. Two calls at a time must not share
  // it.
  if (scratch->size() < needed) scratch->resize(needed);
  icm_Copy_syv9_2vuy(
      plane(0, part.top, part.left), plane(1, part.top / 4, part.left / 4),
      plane(2, part.top / 4, part.left / 4), static_cast<std::uint8_t*>(VIPixelBufferGetBaseAddress(*buffer)),
      static_cast<std::ptrdiff_t>(VIPixelBufferGetBytesPerRow(*buffer)), width, height, scratch->data());
  return noErr;
}
