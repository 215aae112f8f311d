/*
 * Puts the frames of a session straight into pixel buffers by lending their memory to the last
 * stage's image buffer. For each frame a buffer is found, filled with the old picture if the codec
 * builds on it, and then set into the pixel map in place of the memory before. The stage holds the
 * buffer until the next one takes over. Pools are made anew when the chain's seed changes.
 */
#include "imagesequence/session_buffers.h"

#include <algorithm>
#include <cstring>

#include "host/errors.h"
#include "host/grevel/transfer.h"
#include "imagecodec/pixel_formats.h"
#include "imagecodec/pixel_transfer.h"
#include "imagesequence/decompression/image_buffer.h"
#include "imagesession/numbers.h"
#include "kinemo/offscreen_worlds.h"

namespace {

// Tries the buffer forced on the frame, then the session's pool, and at last makes a new one.
// Format and size must fit exactly, so a pool for another size is passed over.
OSErr takeBuffer(const SessionDestination& session, OSType format, const Rect& bounds,
                 Owned<VIPixelBufferRef>* buffer) {
  // Some codecs need room beyond the picture.
  const Rect picture = withoutMargins(session, bounds);
  const std::int32_t width = picture.right - picture.left, height = picture.bottom - picture.top;
  const auto suits = [&](VIPixelBufferRef each) {
    return each && VIPixelBufferGetPixelFormatType(each) == format && VIPixelBufferGetWidth(each) == width &&
           VIPixelBufferGetHeight(each) == height;
  };
  const VIPixelBufferRef forced = session.frame->forcedBuffer;
  // A forced buffer is used only without margins, since a codec that needs them draws beyond the
  // picture.
  if (picture == bounds && suits(forced)) {
    *buffer = Owned<VIPixelBufferRef>::retained(forced);
    return noErr;
  }
  if (session.pool && session.poolFormat == format &&
      VIPixelBufferPoolCreatePixelBuffer(nullptr, session.pool, buffer->out()) == noErr && suits(*buffer)) {
    return noErr;
  }
  return VIPixelBufferCreate(nullptr, width, height, format, session.chainAttributes, buffer->out());
}

// For codecs that only draw what has changed.
void copyPixels(const PixMap& from, VIPixelBufferRef to, OSType format) {
  const PixMapForCodec source(from);
  const auto fromBytes = static_cast<std::size_t>(KMGetPixMapPtrRowBytes(&from));
  const std::size_t toBytes = VIPixelBufferGetBytesPerRow(to);
  const auto height = static_cast<std::size_t>(VIPixelBufferGetHeight(to));
  auto* const pixels = static_cast<char*>(VIPixelBufferGetBaseAddress(to));
  if (VIPixelBufferIsPlanar(to)) {
    if (fromBytes == toBytes) std::memcpy(pixels, source.record.baseAddr, toBytes * height);
    return;
  }
  // What lies behind the last pixel need not be there.
  const auto width = static_cast<std::size_t>(VIPixelBufferGetWidth(to) + 1) / 2 * 2;
  // The width was rounded up to an even number, for formats whose pixels share bytes in pairs: 5
  // pixels of 16 bits count as 6, or 12 bytes. The shorter row of the two still sets the limit.
  const std::size_t count =
      std::min({fromBytes, toBytes, width * static_cast<std::size_t>(KMGetPixelSize(format)) / 8});
  for (std::size_t row = 0; row < height; ++row) {
    std::memcpy(pixels + row * toBytes, source.record.baseAddr + row * fromBytes, count);
  }
}

void removeAttachments(VIPixelBufferRef buffer) {
  for (const auto mode : {kVIAttachmentModeShouldPropagate, kVIAttachmentModeShouldNotPropagate}) {
    // Holds the dictionary while its entries are taken off the buffer.
    const auto all = Owned<MRDictionaryRef>::retained(VIBufferGetAttachments(buffer, mode));
    if (!all) continue;
    MRDictionaryApply(
        all,
        [](const void* key, const void*, void* of) {
          VIBufferRemoveAttachment(static_cast<VIPixelBufferRef>(of), static_cast<MRStringRef>(key));
        },
        buffer);
  }
}

}  // namespace

bool hasPixelBuffers(OSType format) {
  // Indices mean nothing without the colours of their image.
  const bool isIndexed = isDepth(format) && (format <= 8 || format > 32);
  return !isIndexed && VIPixelFormatDescriptionGetDescriptionWithPixelFormatType(format);
}

Rect withoutMargins(const SessionDestination& session, Rect bounds) {
  // Clamped, so that the cast cannot overflow; a missing or negative number counts as 0. With 16
  // extra pixels on the right, a width of 656 becomes 640.
  const auto margin = [&](MRStringRef key) {
    return static_cast<std::int16_t>(
        std::clamp(wholeNumberIn(session.chainAttributes, key).value_or(0), 0, 0x7FFF));
  };
  const Rect all = bounds;
  bounds.right = static_cast<std::int16_t>(bounds.right - margin(kVIPixelBufferExtendedPixelsRightKey));
  bounds.bottom = static_cast<std::int16_t>(bounds.bottom - margin(kVIPixelBufferExtendedPixelsBottomKey));
  // Margins that would leave no picture are ignored altogether.
  return EmptyRect(&bounds) ? all : bounds;
}

OSErr renewSessionPools(ICMSequence root) {
  SessionDestination& session = *root->session;
  if (!session.frame || (session.pool && session.poolSeed == root->chainSeed)) return noErr;
  const ImageDescription& image = **root->description;
  const OSErr error = ICMBuildDecompressionDuctPixelBufferPools(&session, image.width, image.height);
  // Noted only on success, so that a failure is tried again at the next call.
  if (error == noErr) session.poolSeed = root->chainSeed;
  return error;
}

OSErr drawIntoPixelBuffer(ICMSequence root, ICMSequence stage) {
  keepForDelivery(*root->session);
  root->session->frame->hasOneField = root->capabilities.moreFlags & codecDeliversOneField;
  if (!stage->imageBuffer) return noErr;
  const PixMapHandle map = GetPortPixMap(stage->imageBuffer);
  const OSType format = formatOf(**map);
  if (!hasPixelBuffers(format)) return noErr;
  // Any of these means that the codec may leave pixels as they were, so the last picture has to be
  // there.
  const bool buildsOnLast = (*root->description)->temporalQuality != 0 || root->flags & frameIsDifference ||
                            stage->capabilities.flags & codecNeedsOldPixels;
  // A retain count of 1 is the stage's own hold. With a second holder, drawing on would change a
  // picture that was already handed out.
  if (stage == root && buildsOnLast && stage->pixelBuffer && !root->session->frame->forcedBuffer &&
      MRGetRetainCount(stage->pixelBuffer) == 1) {
    // Nobody has kept the last picture, so there is no need to copy it.
    removeAttachments(stage->pixelBuffer);
    return noErr;
  }
  Owned<VIPixelBufferRef> buffer;
  if (const OSErr error = takeBuffer(*root->session, format, (*map)->bounds, &buffer)) return error;
  // A forced buffer can be the one that the stage has already, and then there is nothing to copy.
  // The copy must come before the map is redirected, as it reads the old memory through it.
  const bool isSame = buffer.get() == stage->pixelBuffer.get();
  if (stage == root && buildsOnLast && !isSame) copyPixels(**map, buffer, format);
  // Saved only the first time: at later frames the map already points into a pixel buffer, and the
  // buffer's own address would be lost.
  if (!stage->ownPixels.address) stage->ownPixels = {(*map)->baseAddr, (*map)->rowBytes, (*map)->version};
  const auto rowBytes = static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(buffer));
  if (const OSErr error = KMSetPixMapHandleRowBytes(map, rowBytes)) return error;
  (*map)->baseAddr = static_cast<Ptr>(VIPixelBufferGetBaseAddress(buffer));
  (*map)->version = static_cast<std::int16_t>((*map)->version & ~pixelsInHandle);
  // The map was altered directly, so Grevel has to be told.
  PortChanged(stage->imageBuffer);
  // The previous buffer moves into the local variable and is let go on return, when the map no
  // longer points into it.
  std::swap(stage->pixelBuffer, buffer);
  return stateRowBytes(stage);
}
