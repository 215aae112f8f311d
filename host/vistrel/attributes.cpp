// Wishes for buffers: whether several can be met at once, and whether a buffer meets them.
#include <numeric>
#include <vector>

#include "host/mirel/array.h"
#include "host/mirel/owned.h"
#include "host/vistrel/numbers.h"
#include "host/vistrel/pixel_buffer.h"

namespace {

using Numbers = std::vector<MRNumberRef>;  // of the dictionary that they are from

// Both type checks accept NULL and answer false, so a missing key needs no test of its own.
bool isArray(MRTypeRef value) { return value && MRGetTypeID(value) == MRArrayGetTypeID(); }

// Whether the attributes name formats at all, and which.
bool readFormats(MRDictionaryRef attributes, Numbers* formats) {
  formats->clear();
  const MRTypeRef value = MRDictionaryGetValue(attributes, kVIPixelBufferPixelFormatTypeKey);
  if (isNumber(value)) formats->push_back(static_cast<MRNumberRef>(value));
  if (!isArray(value)) return isNumber(value);
  const auto array = static_cast<MRArrayRef>(value);
  for (MRIndex i = 0; i < MRArrayGetCount(array); ++i) {
    const MRTypeRef each = MRArrayGetValueAtIndex(array, i);
    if (isNumber(each)) formats->push_back(static_cast<MRNumberRef>(each));
  }
  return true;
}

OSType formatOf(MRNumberRef number) { return static_cast<OSType>(wholeNumber(number)); }

bool contains(const Numbers& formats, OSType format) {
  return std::any_of(formats.begin(), formats.end(),
                     [&](MRNumberRef each) { return formatOf(each) == format; });
}

bool isAmong(MRTypeRef key, std::initializer_list<MRStringRef> keys) {
  return std::any_of(keys.begin(), keys.end(), [&](MRStringRef each) { return MREqual(key, each); });
}

// Whether all rows, also those of planes, begin at such places.
bool isAligned(const PixelLayout& layout, std::int64_t alignment) {
  const auto fits = [&](std::size_t rowBytes) {
    // Values of 1 or less ask for nothing, which also keeps zero out of the division.
    return alignment <= 1 || static_cast<std::int64_t>(rowBytes) % alignment == 0;
  };
  if (layout.planeCount == 0) return fits(layout.bytesPerRow);
  return std::all_of(layout.planes, layout.planes + layout.planeCount,
                     [&](const PlaneLayout& plane) { return fits(plane.bytesPerRow); });
}

// The sets of attributes as one, as far as they have been added.
class Resolution {
 public:
  Resolution() : all_(MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements)) {}

  // A contradiction stays on record in isPossible_, so no later set can make the whole possible
  // again.
  OSErr add(MRDictionaryRef attributes) {
    if (!all_) return memFullErr;
    addFormats(attributes);
    // The callback is a plain function without captures, so the object travels through the context
    // argument.
    MRDictionaryApply(
        attributes,
        [](const void* key, const void* value, void* self) {
          static_cast<Resolution*>(self)->addValue(key, value);
        },
        this);
    return isPossible_ ? noErr : paramErr;
  }

  // The formats join the other values only here, because addValue leaves their key out. One format
  // is stored as a plain number and several as an array, the two forms that readFormats
  // understands.
  MRDictionaryRef create(MRAllocatorRef allocator) const {
    if (hasFormats_) {
      const Owned<MRArrayRef> array(MRArrayCreate(nullptr,
                                                  reinterpret_cast<const void* const*>(formats_.data()),
                                                  static_cast<MRIndex>(formats_.size()), &kMRObjectElements));
      if (!array) return nullptr;
      MRDictionarySetValue(all_, kVIPixelBufferPixelFormatTypeKey,
                           formats_.size() == 1 ? static_cast<MRTypeRef>(formats_[0]) : array.get());
    }
    return MRDictionaryCreateCopy(allocator, all_);
  }

 private:
  // Keeps the formats that all sets with a format wish share, in the order of the first such set.
  // Sets that accept {A, B} and {B, C} leave B, and a third with only C leaves nothing, which
  // makes the resolution impossible. A set that doesn't name formats restricts nothing.
  void addFormats(MRDictionaryRef attributes) {
    Numbers more;
    if (!readFormats(attributes, &more)) return;
    if (hasFormats_) {
      std::erase_if(formats_, [&](MRNumberRef each) { return !contains(more, formatOf(each)); });
    } else {
      formats_ = more;
    }
    hasFormats_ = true;
    if (formats_.empty()) isPossible_ = false;
  }

  // The first value for a key stays, except where two numbers can be combined. When the key is
  // new, known is NULL and the number check ends the method after adding.
  void addValue(MRTypeRef key, MRTypeRef value) {
    if (MREqual(key, kVIPixelBufferPixelFormatTypeKey)) return;
    const MRTypeRef known = MRDictionaryGetValue(all_, key);
    if (!known) MRDictionaryAddValue(all_, key, value);
    if (!isNumber(known) || !isNumber(value)) return;
    const std::int64_t one = wholeNumber(known), other = wholeNumber(value);
    // Sizes cannot be combined: 640 and 1280 contradict each other.
    if (isAmong(key, {kVIPixelBufferWidthKey, kVIPixelBufferHeightKey}) && one != other) isPossible_ = false;
    // For these a larger value also meets the smaller wish: margins of 8 and 16 become 16.
    const bool isLeast =
        isAmong(key, {kVIPixelBufferExtendedPixelsLeftKey, kVIPixelBufferExtendedPixelsTopKey,
                      kVIPixelBufferExtendedPixelsRightKey, kVIPixelBufferExtendedPixelsBottomKey,
                      kVIPixelBufferBytesPerRowAlignmentKey});
    if (isLeast && other > one) MRDictionarySetValue(all_, key, value);
    // No buffer has a larger one than this.
    constexpr std::int64_t mostAlignment = 65536;
    // An alignment must be a multiple of both wishes, so the larger one is not enough: 48 and 32
    // become 96. The limits keep the product below 64 bits, at most 65536 * 65536. Outside them
    // the larger value from above stays.
    if (MREqual(key, kVIPixelBufferBytesPerRowAlignmentKey) && std::min(one, other) > 0 &&
        std::max(one, other) <= mostAlignment) {
      const std::int64_t both = std::lcm(one, other);
      const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt64, &both));
      if (number) MRDictionarySetValue(all_, key, number);
    }
  }

  Owned<MRMutableDictionaryRef> all_;
  // Not retained here: they live as long as the dictionaries of the caller.
  Numbers formats_;
  // Tells "no set named formats yet" from "no format is left", as formats_ is empty in both cases.
  bool hasFormats_ = false, isPossible_ = true;
};

}  // namespace

// The result is NULL after every error. Sets that contradict each other give paramErr, lack of
// memory gives memFullErr.
OSErr VIPixelBufferCreateResolvedAttributesDictionary(MRAllocatorRef allocator, MRArrayRef attributes,
                                                      MRDictionaryRef* resolved) {
  return withoutExceptions([&]() -> OSErr {
    if (!resolved) return paramErr;
    *resolved = nullptr;
    if (!attributes) return paramErr;
    Resolution resolution;
    for (MRIndex i = 0; i < MRArrayGetCount(attributes); ++i) {
      const auto each = static_cast<MRDictionaryRef>(MRArrayGetValueAtIndex(attributes, i));
      if (const OSErr error = resolution.add(each)) return error;
    }
    *resolved = resolution.create(allocator);
    return *resolved ? noErr : memFullErr;
  });
}

bool VIPixelBufferIsCompatibleWithAttributes(VIPixelBufferRef buffer, MRDictionaryRef attributes) {
  return withoutExceptions([&]() -> bool {
    // Without attributes every buffer fits, and no buffer fits nothing.
    if (!buffer || !attributes) return buffer != nullptr;
    const PixelLayout& its = buffer->layout;
    Numbers formats;
    if (readFormats(attributes, &formats) && !contains(formats, its.format)) return false;
    const PixelMargins wanted = marginsIn(attributes);
    const std::int64_t alignment = numberIn(attributes, kVIPixelBufferBytesPerRowAlignmentKey, 1);
    // A missing size defaults to that of the buffer and so compares equal. Margins are least
    // values: a buffer with 16 columns on the left meets a wish for 8.
    return numberIn(attributes, kVIPixelBufferWidthKey, its.width) == its.width &&
           numberIn(attributes, kVIPixelBufferHeightKey, its.height) == its.height &&
           wanted.left <= its.margins.left && wanted.top <= its.margins.top &&
           wanted.right <= its.margins.right && wanted.bottom <= its.margins.bottom &&
           isAligned(its, alignment);
  });
}
