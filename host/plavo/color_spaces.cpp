/*
 * Holds ICC profiles as colour spaces and reads a few facts straight from their bytes. A data
 * provider wraps memory that belongs to the caller, and a colour space retains the provider, so
 * the bytes stay in place until the last space on them is gone. The profile's numbers are
 * big-endian and are read through Big. They come from outside, so the readers compare offsets with
 * the size first.
 */
#include <algorithm>

#include "host/big.h"
#include "host/mirel/data.h"
#include "host/mirel/runtime.h"
#include "host/mirel/string.h"
#include "host/plavo.h"
#include "host/text.h"

// The bytes are referred to, not copied; they must stay valid until release is called.
struct PVDataProvider : MRObject {
  const void* info;
  const void* bytes;
  Size size;
  void (*release)(const void* info, const void* bytes, Size size);
};

struct PVColorSpace : MRObject {
  std::size_t components;
  PVDataProviderRef profile;
};

namespace {

constexpr MRRuntimeClass providerClass{.name = "PVDataProvider", .finalize = [](void* object) {
                                         const auto& provider = *static_cast<PVDataProvider*>(object);
                                         // release may be null, for memory that needs no freeing.
                                         if (!provider.release) return;
                                         provider.release(provider.info, provider.bytes, provider.size);
                                       }};

constexpr MRRuntimeClass spaceClass{.name = "PVColorSpace", .finalize = [](void* object) {
                                      MRRelease(static_cast<PVColorSpace*>(object)->profile);
                                    }};

// By the kind of colours that the profile names.
std::size_t componentsOf(const PVDataProvider& profile) {
  // The ICC header names its colour space in the four bytes from 16 on, so fewer than 20 bytes
  // can't tell and give 0.
  constexpr Size colorSpaceOffset = 16;
  if (profile.size < colorSpaceOffset + Size{sizeof(OSType)}) return 0;
  switch (*reinterpret_cast<const Big<OSType>*>(static_cast<const char*>(profile.bytes) + colorSpaceOffset)) {
    case 'GRAY':
      return 1;
    case 'CMYK':
      return 4;
    default:
      // Every other kind counts as three components, as RGB and Lab have.
      return 3;
  }
}

}  // namespace

PVDataProviderRef PVDataProviderCreateWithData(const void* info, const void* bytes, Size size,
                                               void (*release)(const void*, const void*, Size)) {
  static const MRTypeID type = MRRuntimeRegisterClass(&providerClass);
  auto* provider = createInstance<PVDataProvider>(nullptr, type);
  // release isn't called on this way out, so the bytes still belong to the caller.
  if (!provider) return nullptr;
  provider->info = info;
  provider->bytes = bytes;
  provider->size = size;
  provider->release = release;
  return provider;
}

PVColorSpaceRef PVColorSpaceCreateICCBased(std::size_t components, const float*, PVDataProviderRef profile) {
  // The caller's count has to agree with the profile: 4 for a 'GRAY' profile gives nullptr. The
  // array of floats isn't used.
  if (!profile || componentsOf(*profile) != components) return nullptr;
  auto* space = createInstance<PVColorSpace>(nullptr, PVColorSpaceGetTypeID());
  if (!space) return nullptr;
  space->components = components;
  // With its own reference the space outlives the caller's release of the provider.
  space->profile = MRRetain(profile);
  return space;
}

MRTypeID PVColorSpaceGetTypeID() {
  static const MRTypeID type = MRRuntimeRegisterClass(&spaceClass);
  return type;
}

std::size_t PVColorSpaceGetNumberOfComponents(PVColorSpaceRef space) { return space->components; }

MRDataRef PVColorSpaceCopyICCProfile(PVColorSpaceRef space) {
  return MRDataCreate(nullptr, space->profile->bytes, static_cast<MRIndex>(space->profile->size));
}

MRStringRef PVColorSpaceCopyICCProfileDescription(PVColorSpaceRef space) {
  if (!space || !space->profile) return nullptr;
  const PVDataProvider& profile = *space->profile;
  const auto* const bytes = static_cast<const char*>(profile.bytes);
  const auto numberAt = [&](std::int64_t offset) -> std::int64_t {
    // A number that would reach outside the profile reads as 0, which the code below takes as no
    // tags or no text.
    if (offset < 0 || offset + 4 > profile.size) return 0;
    return *reinterpret_cast<const Big<std::uint32_t>*>(bytes + offset);
  };
  // After the header comes the number of tags, then for each its type, its offset and its size.
  constexpr std::int64_t countOffset = 128, tagSize = 12, mostTags = 100;
  // The limit keeps a damaged count from making the loop run for billions of steps.
  const std::int64_t count = std::min(numberAt(countOffset), mostTags);
  for (std::int64_t tag = countOffset + 4; tag < countOffset + 4 + count * tagSize; tag += tagSize) {
    if (numberAt(tag) != 'desc') continue;
    // The tag's data has its type, four reserved bytes and the length of the text before the text
    // itself. With data at 300 the length is at 308 and the text at 312. The length counts the
    // closing zero, so 5 stands for four characters.
    const std::int64_t text = numberAt(tag + 4) + 12, length = numberAt(text - 4) - 1;
    // A length of 0, also the answer for an offset outside the profile, has become -1 and is
    // refused here.
    if (length < 0 || text + length > profile.size) return nullptr;
    return MRStringCreateWithBytes(nullptr, bytes + text, static_cast<MRIndex>(length), encodingASCII, false);
  }
  return nullptr;
}
