// Pixel buffers for images that mostly have the same form as the one before: their memory is used again.
#pragma once

#include <utility>

#include "host/errors.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/pixel_buffers.h"

// A difference in any of the three makes ImagePool begin a new pool.
struct ImageForm {
  OSType format;
  std::int32_t width, height;
  bool operator==(const ImageForm&) const = default;
};

class ImagePool {
 public:
  [[nodiscard]] OSErr make(const ImageForm& form, VIPixelBufferRef* image) {
    // There is one pool at a time, so images that alternate between two forms get a new one at
    // each change.
    if (!pool_ || !(form == form_)) {
      Owned<VIPixelBufferPoolRef> other;
      // pool_ and form_ change together, and only after the new pool exists. An error leaves the
      // old pair, which still fits the old form.
      if (const OSErr error = create(form, other.out())) return error;
      pool_ = std::move(other);
      form_ = form;
    }
    return VIPixelBufferPoolCreatePixelBuffer(nullptr, pool_, image);
  }
  // Images that are still used keep their memory.
  void forget() { pool_.reset(); }

 private:
  [[nodiscard]] static OSErr create(const ImageForm& form, VIPixelBufferPoolRef* pool) {
    const Owned<MRMutableDictionaryRef> attributes(
        MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
    // 64-bit values, because kMRNumberSInt64 makes MRNumberCreate() read eight bytes at their
    // address. The last one lets rows begin at multiples of 64 bytes.
    const std::pair<MRStringRef, std::int64_t> numbers[] = {{kVIPixelBufferPixelFormatTypeKey, form.format},
                                                            {kVIPixelBufferWidthKey, form.width},
                                                            {kVIPixelBufferHeightKey, form.height},
                                                            {kVIPixelBufferBytesPerRowAlignmentKey, 64}};
    for (const auto& [key, value] : numbers) {
      const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt64, &value));
      // Also the check of the dictionary, which has to come before its first use.
      if (!attributes || !number) return memFullErr;
      MRDictionarySetValue(attributes, key, number);
    }
    return VIPixelBufferPoolCreate(nullptr, nullptr, attributes, pool);
  }

  Owned<VIPixelBufferPoolRef> pool_;
  ImageForm form_{};
};
