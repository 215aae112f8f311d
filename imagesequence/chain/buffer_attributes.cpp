/*
 * Describes the pixel buffers that codecs accept, and rates how badly another buffer would fit
 * such a description. The attributes made here have the form that the cost function takes as its
 * wish: a list of formats and, where they matter, sizes. In both directions a size of 0 means that
 * there is no demand. Nothing is kept between calls.
 */
#include "imagesequence/chain/buffer_attributes.h"

#include "host/mirel/array.h"
#include "host/mirel/number.h"
#include "host/pixel_buffers.h"
#include "imagecodec/codec_lookup.h"
#include "kinemo/pixel_formats.h"

namespace {

bool isRegistered(OSType format) {
  ICMPixelFormatInfo info{.size = sizeof info};
  return ICMGetPixelFormatInfo(format, &info) == noErr;
}

Owned<MRNumberRef> numberOf(std::int64_t value) {
  return Owned(MRNumberCreate(nullptr, kMRNumberSInt64, &value));
}

// A value of 0 is left out altogether, which sizeIn reads back as 0.
void set(MRMutableDictionaryRef dictionary, MRStringRef key, std::int64_t value) {
  if (value != 0) MRDictionarySetValue(dictionary, key, numberOf(value));
}

// 0 for a size that does not matter.
std::int64_t sizeIn(MRDictionaryRef wanted, MRStringRef key) {
  const void* value = MRDictionaryGetValue(wanted, key);
  std::int64_t size = 0;
  // A value that is not a number is treated like a missing one.
  if (value && MRGetTypeID(value) == MRNumberGetTypeID()) {
    MRNumberGetValue(static_cast<MRNumberRef>(value), kMRNumberSInt64, &size);
  }
  return size;
}

Owned<MRMutableDictionaryRef> emptyDictionary() {
  return Owned(MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
}

}  // namespace

Owned<MRDictionaryRef> createPixelBufferAttributes(const CodecsBuffers& buffers) {
  const Owned<MRMutableDictionaryRef> all = emptyDictionary();
  const Owned<MRMutableArrayRef> formats(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  if (!all || !formats) return {};
  for (const OSType format : buffers.formats) {
    // Sessions make ordinary pixels of these planes.
    const bool isOnly = buffers.formats.size() == 1;
    // Replaced only when it is the sole format; in a longer list it must pass the test below as
    // itself.
    const OSType known = isOnly && format == 'syv9' ? OSType{'2vuy'} : format;
    // 'glop' passes without a lookup; any other format must be known both to this library and to
    // the pixel buffers.
    const bool isKnown =
        known == 'glop' ||
        (isRegistered(known) && VIPixelFormatDescriptionGetDescriptionWithPixelFormatType(known));
    if (isKnown) MRArrayAppendValue(formats, numberOf(known));
  }
  // Keeps the list from being empty when no format passed.
  if (MRArrayGetCount(formats) == 0) MRArrayAppendValue(formats, numberOf(32));
  MRDictionarySetValue(all, kVIPixelBufferPixelFormatTypeKey, formats);
  set(all, kVIPixelBufferWidthKey, buffers.width);
  set(all, kVIPixelBufferHeightKey, buffers.height);
  set(all, kVIPixelBufferExtendedPixelsRightKey, buffers.extraWidth);
  set(all, kVIPixelBufferExtendedPixelsBottomKey, buffers.extraHeight);
  // `all` gives up its reference on return, so the result takes one of its own.
  return Owned<MRDictionaryRef>::retained(all);
}

bool isFormatForBuffers(OSType format) {
  if (format == 'glop' || format == 'a2vy') return true;
  // Registered formats up to 40 need no codec; higher ones need an installed decompressor that
  // reads them.
  return isRegistered(format) &&
         (format <= 40 || FindNextCodecComponent(nullptr, format, false, installedCodecs) != nullptr);
}

std::int64_t costOfOtherBuffer(MRDictionaryRef wanted, OSType format, std::int32_t width, std::int32_t height,
                               bool isScaled) {
  if (!wanted) return 0;
  constexpr std::int64_t eachDifference = 100000000, anyDifference = 900000000, needlessScaling = 10000000;
  const Owned<MRMutableDictionaryRef> own = emptyDictionary();
  const Owned<MRMutableArrayRef> both(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  if (!own || !both) return 0;
  // `own` holds the format alone, so the resolving tests just that; sizes are compared separately
  // below.
  MRDictionarySetValue(own, kVIPixelBufferPixelFormatTypeKey, numberOf(format));
  MRArrayAppendValue(both, own);
  MRArrayAppendValue(both, wanted);
  Owned<MRDictionaryRef> resolved;
  std::int64_t differences =
      VIPixelBufferCreateResolvedAttributesDictionary(nullptr, both, resolved.out()) != noErr;
  const std::int64_t wantedWidth = sizeIn(wanted, kVIPixelBufferWidthKey);
  const std::int64_t wantedHeight = sizeIn(wanted, kVIPixelBufferHeightKey);
  differences += wantedWidth != 0 && wantedWidth != width;
  differences += wantedHeight != 0 && wantedHeight != height;
  // One difference costs 1000000000 and three cost 1200000000, so even a single one far outweighs
  // needless scaling.
  if (differences > 0) return anyDifference + eachDifference * differences;
  // Scaling costs extra only if the wish names neither width nor height, for then nothing demanded
  // it.
  return isScaled && wantedWidth == 0 && wantedHeight == 0 ? needlessScaling : 0;
}
