/*
 * Brings an image into the form that given attributes ask for and remembers the last result. `get`
 * first tries the image itself, then the last result, and converts only if neither will do. The
 * tools for that, a pool and a conversion helper, sit in a `Maker` for one size and one set of
 * attributes. It is taken out of `maker_` while it works, so the conversion runs without the lock
 * and no two threads share a `Maker`.
 */
#include "wanted_images.h"

#include <utility>

#include "host/errors.h"
#include "kinemo/pixel_transfers.h"
#include "shared/drawn_gamma.h"

struct WantedImages::Maker {
  Owned<MRDictionaryRef> attributes;
  std::int32_t width = 0, height = 0;  // of the images that it is for
  VIPixelBufferPoolRef pool = nullptr;
  ICMPixelConversionHelper helper = nullptr;

  Maker() = default;
  Maker(const Maker&) = delete;
  Maker& operator=(const Maker&) = delete;
  ~Maker() {
    VIPixelBufferPoolRelease(pool);
    ICMReleasePixelConversionHelper(helper);
  }

  // A pool makes buffers of one size, so a new size needs a new `Maker` just as new attributes do.
  bool suits(VIPixelBufferRef image, MRDictionaryRef wanted) const {
    return MREqual(attributes, wanted) && width == VIPixelBufferGetWidth(image) &&
           height == VIPixelBufferGetHeight(image);
  }

  OSErr prepare(VIPixelBufferRef image, MRDictionaryRef wanted) {
    attributes = Owned<MRDictionaryRef>::retained(wanted);
    width = VIPixelBufferGetWidth(image);
    height = VIPixelBufferGetHeight(image);
    Owned<MRDictionaryRef> usable;
    OSErr error =
        ICMCreateUsablePixelBufferAttributes(nullptr, 0, width, height, wanted, nullptr, usable.out());
    if (error == noErr) error = VIPixelBufferPoolCreate(nullptr, nullptr, usable, &pool);
    return error == noErr ? ICMCreatePixelConversionHelper(&helper) : error;
  }

  OSErr make(VIPixelBufferRef image, VIPixelBufferRef* made) {
    const OSErr error = VIPixelBufferPoolCreatePixelBuffer(nullptr, pool, made);
    if (error != noErr) return error;
    const OSErr copied = ICMCopyFromPixelBufferToPixelBufferWithHelper(image, *made, helper, 'deco', 0);
    if (copied == noErr) stateDrawnGamma(*made);
    return copied;
  }
};

OSErr WantedImages::get(VIPixelBufferRef image, MRDictionaryRef attributes, Owned<VIPixelBufferRef>* wanted) {
  if (VIPixelBufferIsCompatibleWithAttributes(image, attributes)) {
    *wanted = Owned<VIPixelBufferRef>::retained(image);
    return noErr;
  }
  std::shared_ptr<Maker> maker;
  {
    const Lock lock(mutex_);
    // Comparing addresses is enough, because `last_.from` retains its image and so no other can
    // get that address.
    if (last_.from == image && MREqual(last_.attributes, attributes)) {
      *wanted = last_.image;
      return noErr;
    }
    // A second thread finds none here and prepares its own.
    maker = std::move(maker_);
  }
  if (!maker || !maker->suits(image, attributes)) {
    maker = std::make_shared<Maker>();
    if (const OSErr error = maker->prepare(image, attributes)) return error;
  }
  if (const OSErr error = maker->make(image, wanted->out())) return error;
  Made made{Owned<VIPixelBufferRef>::retained(image), *wanted, Owned<MRDictionaryRef>::retained(attributes)};
  const Lock lock(mutex_);
  // The old result and maker go after the lock.
  std::swap(last_, made);
  std::swap(maker_, maker);
  return noErr;
}
