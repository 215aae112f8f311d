// The descriptions of all pixel formats.
#include <algorithm>
#include <atomic>
#include <initializer_list>
#include <map>
#include <new>

#include "host/lasting.h"
#include "host/mirel/array.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/owned.h"
#include "host/mutex.h"
#include "host/pixel_buffers.h"
#include "host/pixel_formats.h"

namespace {

// Zeros are left out, so that readers fall back on their defaults for these keys. Any lack of
// memory throws, and no incomplete description gets out.
Owned<MRMutableDictionaryRef> dictionaryOf(
    std::initializer_list<std::pair<MRStringRef, std::int64_t>> numbers) {
  Owned<MRMutableDictionaryRef> dictionary(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  for (const auto& [key, value] : numbers) {
    if (value == 0) continue;
    const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt64, &value));
    if (dictionary && number) MRDictionaryAddValue(dictionary, key, number);
    // Looking the key up again shows whether the value really went in.
    if (!dictionary || !MRDictionaryGetValue(dictionary, key)) throw std::bad_alloc();
  }
  return dictionary;
}

Owned<MRMutableDictionaryRef> describe(OSType format, std::int64_t blockWidth, std::int64_t bits,
                                       std::int64_t alignment) {
  return dictionaryOf({{kVIPixelFormatPixelFormat, format},
                       {kVIPixelFormatBlockWidth, blockWidth},
                       {kVIPixelFormatBitsPerBlock, bits},
                       {kVIPixelBufferBytesPerRowAlignmentKey, alignment}});
}

// Samples that each belong to one pixel, or that all belong to several, are blocks of their own.
Owned<MRMutableDictionaryRef> describePlane(const PixelFormat& format, std::size_t plane) {
  // The two start at opposite ends and close in on the sharing found in this plane. They end up
  // equal when all its samples are shared by equally many pixels.
  int least = format.pixels, most = 1;
  for (const PixelPart& part : format.parts) {
    if (part.bits == 0 || part.plane != plane) continue;
    least = std::min<int>(least, part.sharedBy);
    most = std::max<int>(most, part.sharedBy);
  }
  // With 2 pixels in 2 bytes and samples of one pixel each, this gives 2 samples of 8 bits. If the
  // 2 bytes hold samples that both pixels share, it is 1 block of 16 bits with a subsampling of 2.
  // Mixed sharing makes one block of all the pixels.
  const int samples = least == most ? format.pixels / most : 1, bits = format.planes[plane].bytes * 8;
  return dictionaryOf({{kVIPixelFormatBlockWidth, least == most ? 1 : format.pixels},
                       {kVIPixelFormatBitsPerBlock, bits / samples},
                       {kVIPixelFormatHorizontalSubsampling, least},
                       {kVIPixelFormatVerticalSubsampling, format.planes[plane].rows}});
}

Owned<MRMutableDictionaryRef> describe(const PixelFormat& format) {
  const int bits = format.planes[0].bytes * 8;
  // 0 leaves the key out, and layOutPixels then aligns rows to 32 bytes.
  const int alignment = format.rowUnit > 1 ? format.rowUnit : 0;
  if (format.planeCount() == 1) return describe(format.code, format.pixels, bits, alignment);
  // The block width of 0 is left out too: each plane says its own, and only the bits per pixel
  // stand at the top.
  auto description = describe(format.code, 0, format.bitsPerPixel(), 0);
  const Owned<MRMutableArrayRef> planes(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  const auto count = static_cast<std::size_t>(format.planeCount());
  for (std::size_t i = 0; planes && i < count; ++i) MRArrayAppendValue(planes, describePlane(format, i));
  // A failed append shows up as a count that is too small.
  if (!planes || MRArrayGetCount(planes) != format.planeCount()) throw std::bad_alloc();
  MRDictionaryAddValue(description, kVIPixelFormatPlanes, planes);
  if (!MRDictionaryGetValue(description, kVIPixelFormatPlanes)) throw std::bad_alloc();
  return description;
}

struct Registry {
  Mutex mutex;
  std::map<OSType, Owned<MRDictionaryRef>> descriptions
      GUARDED_BY(mutex);  // never released: others may hold one bare

  // Entries made here first are kept, since emplace doesn't replace: a code in both lists would
  // have the description of the indexed format. The map takes over the reference that give lets
  // go.
  Registry() {
    for (const OSType format : indexedFormats) {
      descriptions.emplace(format, describe(format, 1, bitsOfDepth(format), 0).give());
    }
    for (const PixelFormat& format : pixelFormats()) {
      descriptions.emplace(format.code, describe(format).give());
    }
  }
};

// Built at the first use, with all built-in formats already in it.
Registry& registry() {
  static Lasting<Registry> registry;
  return *registry;
}

// Atomic because it is read and set without the mutex.
std::atomic<bool> isOld = false;

// Unlike the lookup below, this gives the caller a copy of its own.
MRDictionaryRef createDescription(MRAllocatorRef allocator, OSType format) {
  const MRDictionaryRef known = VIPixelFormatDescriptionGetDescriptionWithPixelFormatType(format);
  return known ? MRDictionaryCreateCopy(allocator, known) : nullptr;
}

}  // namespace

// The result is not retained for the caller, and it stays valid even if the format is registered
// anew later. An unknown format gives NULL, which layOutPixels answers with paramErr.
MRDictionaryRef VIPixelFormatDescriptionGetDescriptionWithPixelFormatType(OSType format) {
  return withoutExceptions([&]() -> MRDictionaryRef {
    const Lock lock(registry().mutex);
    const auto found = registry().descriptions.find(format);
    return found == registry().descriptions.end() ? nullptr : found->second.get();
  });
}

void VIPixelFormatDescriptionRegisterDescriptionWithPixelFormatType(MRDictionaryRef description,
                                                                    OSType format) {
  withoutExceptions([&] {
    if (!description) return;
    // Later changes to the client's dictionary don't reach the registry. The copy is made before
    // the lock is taken, so others don't wait for it.
    Owned<MRDictionaryRef> copy(MRDictionaryCreateCopy(nullptr, description));
    const Lock lock(registry().mutex);
    if (!copy) return;
    Owned<MRDictionaryRef>& place = registry().descriptions[format];
    // Lets go of the old description without releasing it, because earlier callers may still use
    // their bare pointers. For a new format the place is empty and nothing happens.
    static_cast<void>(place.give());
    place = std::move(copy);
  });
}

VIPixelFormatDescriptionCreator VIFindPixelFormatDescriptionCreateWithPixelFormatType() {
  // Acts as if the function didn't exist while it is hidden; the lookup and the registration are
  // not affected.
  return isOld ? nullptr : createDescription;
}

void VIHidePixelFormatDescriptionCreateWithPixelFormatType(bool isHidden) { isOld = isHidden; }
