// The descriptions of all pixel formats.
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

namespace {

struct Packed {
  OSType format;
  std::int32_t blockWidth, bitsPerBlock, alignment;
};
constexpr Packed packedFormats[] = {{1, 1, 1},       {2, 1, 2},       {4, 1, 4},
                                    {8, 1, 8},       {33, 1, 1},      {34, 1, 2},
                                    {36, 1, 4},      {40, 1, 8},      {16, 1, 16},
                                    {24, 1, 24},     {32, 1, 32},     {'BGRA', 1, 32},
                                    {'ABGR', 1, 32}, {'RGBA', 1, 32}, {'24BG', 1, 24},
                                    {'L555', 1, 16}, {'L565', 1, 16}, {'B565', 1, 16},
                                    {'5551', 1, 16}, {'b16g', 1, 16}, {'b32a', 1, 32},
                                    {'b48r', 1, 48}, {'b64a', 1, 64}, {'2vuy', 2, 32},
                                    {'yuvs', 2, 32}, {'yuvu', 2, 32}, {'yuv2', 2, 32},
                                    {'v308', 1, 24}, {'v408', 1, 32}, {'r408', 1, 32},
                                    {'v410', 1, 32}, {'v216', 2, 64}, {'v210', 6, 128, 128}};

Owned<MRMutableDictionaryRef> dictionaryOf(
    std::initializer_list<std::pair<MRStringRef, std::int64_t>> numbers) {
  Owned<MRMutableDictionaryRef> dictionary(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  for (const auto& [key, value] : numbers) {
    if (value == 0) continue;
    const Owned<MRNumberRef> number(MRNumberCreate(nullptr, kMRNumberSInt64, &value));
    if (dictionary && number) MRDictionaryAddValue(dictionary, key, number);
    if (!dictionary || !MRDictionaryGetValue(dictionary, key)) throw std::bad_alloc();
  }
  return dictionary;
}

Owned<MRMutableDictionaryRef> describe(const Packed& packed) {
  return dictionaryOf({{kVIPixelFormatPixelFormat, packed.format},
                       {kVIPixelFormatBlockWidth, packed.blockWidth},
                       {kVIPixelFormatBitsPerBlock, packed.bitsPerBlock},
                       {kVIPixelBufferBytesPerRowAlignmentKey, packed.alignment}});
}

// Planes of brightness and of two colours, each of these with a quarter of the samples.
Owned<MRMutableDictionaryRef> describeY420() {
  const auto description = dictionaryOf({{kVIPixelFormatPixelFormat, 'y420'}});
  const auto brightness = dictionaryOf({{kVIPixelFormatBitsPerBlock, 8}});
  const auto color = dictionaryOf({{kVIPixelFormatBitsPerBlock, 8},
                                   {kVIPixelFormatHorizontalSubsampling, 2},
                                   {kVIPixelFormatVerticalSubsampling, 2}});
  const void* const planes[] = {brightness.get(), color.get(), color.get()};
  const Owned<MRArrayRef> array(MRArrayCreate(nullptr, planes, 3, &kMRObjectElements));
  if (array) MRDictionaryAddValue(description, kVIPixelFormatPlanes, array);
  if (!MRDictionaryGetValue(description, kVIPixelFormatPlanes)) throw std::bad_alloc();
  return description;
}

struct Registry {
  Mutex mutex;
  std::map<OSType, Owned<MRDictionaryRef>> descriptions
      GUARDED_BY(mutex);  // never released: others may hold one bare

  Registry() {
    for (const Packed& packed : packedFormats) descriptions.emplace(packed.format, describe(packed).give());
    descriptions.emplace('y420', describeY420().give());
  }
};

Registry& registry() {
  static Lasting<Registry> registry;
  return *registry;
}

std::atomic<bool> isOld = false;

MRDictionaryRef createDescription(MRAllocatorRef allocator, OSType format) {
  const MRDictionaryRef known = VIPixelFormatDescriptionGetDescriptionWithPixelFormatType(format);
  return known ? MRDictionaryCreateCopy(allocator, known) : nullptr;
}

}  // namespace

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
    Owned<MRDictionaryRef> copy(MRDictionaryCreateCopy(nullptr, description));
    const Lock lock(registry().mutex);
    if (!copy) return;
    Owned<MRDictionaryRef>& place = registry().descriptions[format];
    static_cast<void>(place.give());
    place = std::move(copy);
  });
}

VIPixelFormatDescriptionCreator VIFindPixelFormatDescriptionCreateWithPixelFormatType() {
  return isOld ? nullptr : createDescription;
}

void VIHidePixelFormatDescriptionCreateWithPixelFormatType(bool isHidden) { isOld = isHidden; }
