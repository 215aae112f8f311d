/*
 * Copies a media's pictures into pixel buffers and hands them to the image queue of a visual
 * context. A context must be connected before anything is shown, since that makes the queue; after
 * connect, queue and context are either both there or both NULL. Each picture gets a buffer from
 * the pool, its rows are copied there, and the buffer is enqueued with its time.
 */
#include "context_output.h"

#include <cstring>
#include <utility>

#include "host/errors.h"
#include "host/mirel/array.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/pixel_formats.h"
#include "shared/opaque_pixels.h"

OSErr ContextOutput::connect(KMVisualContext context) {
  if (context == context_) return noErr;
  // The queue goes before its context is released. A failure further down then leaves nothing
  // connected, not the former context.
  if (queue_) KMImageQueueDispose(std::exchange(queue_, nullptr));
  KMVisualContextRelease(std::exchange(context_, nullptr));
  pool_.forget();
  if (!context) return noErr;
  queue_ = KMImageQueueCreate();
  if (!queue_) return memFullErr;
  if (const OSErr error = KMImageQueueConnect(queue_, context)) {
    KMImageQueueDispose(std::exchange(queue_, nullptr));
    return error;
  }
  context_ = KMVisualContextRetain(context);
  return noErr;
}

bool ContextOutput::wantsDeepColors() const {
  MRTypeRef buffers = nullptr;
  KMVisualContextGetAttribute(context_, kKMVisualContextPixelBufferAttributesKey, &buffers);
  // Each value is checked for its type before it is cast; anything unexpected counts as no wish
  // for deep colours.
  if (!buffers || MRGetTypeID(buffers) != MRDictionaryGetTypeID()) return false;
  MRTypeRef wanted =
      MRDictionaryGetValue(static_cast<MRDictionaryRef>(buffers), kVIPixelBufferPixelFormatTypeKey);
  // The first of several is the one that images are made in.
  if (wanted && MRGetTypeID(wanted) == MRArrayGetTypeID()) {
    const auto all = static_cast<MRArrayRef>(wanted);
    wanted = MRArrayGetCount(all) > 0 ? MRArrayGetValueAtIndex(all, 0) : nullptr;
  }
  std::int32_t code = 0;
  if (!wanted || MRGetTypeID(wanted) != MRNumberGetTypeID()) return false;
  MRNumberGetValue(static_cast<MRNumberRef>(wanted), kMRNumberSInt32, &code);
  const PixelFormat* const format = findPixelFormat(static_cast<OSType>(code));
  return format && format->isDeep();
}

OSErr ContextOutput::copy(const Picture& picture, bool isOpaque, VIPixelBufferRef* image) {
  const Rect bounds = picture.bounds();
  const OSType format = picture.format();
  if (const OSErr error = pool_.make({format, bounds.right, bounds.bottom}, image)) return error;
  const std::size_t pixelBytes = format == 32 ? 4 : 8;
  auto* to = static_cast<std::uint8_t*>(VIPixelBufferGetBaseAddress(*image));
  // Rows of the buffer can be longer than their pixels: 3 pixels of format 32 fill 12 bytes, but
  // the next row begins where the bytes per row say.
  for (std::int32_t y = 0; y < bounds.bottom; ++y, to += VIPixelBufferGetBytesPerRow(*image)) {
    const auto count = static_cast<std::size_t>(bounds.right);
    if (isOpaque) {
      (format == 32 ? copyOpaquePixels : copyDeepOpaquePixels)(to, picture.row(y), count);
    } else {
      std::memcpy(to, picture.row(y), pixelBytes * count);
    }
  }
  return noErr;
}

OSErr ContextOutput::show(const Picture& picture, bool isOpaque, const TimeRecord& time) {
  Owned<VIPixelBufferRef> image;
  const OSErr error =
      picture.world() ? copy(picture, isOpaque, image.out()) : KMCreateNullPixelBuffer(nullptr, image.out());
  return error == noErr ? KMImageQueueEnqueue(queue_, image, &time, imageIsDue) : error;
}
