#include "host/big.h"
#include "host/mirel/data.h"
#include "host/mirel/runtime.h"
#include "host/plavo.h"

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
                                         if (!provider.release) return;
                                         provider.release(provider.info, provider.bytes, provider.size);
                                       }};

constexpr MRRuntimeClass spaceClass{.name = "PVColorSpace", .finalize = [](void* object) {
                                      MRRelease(static_cast<PVColorSpace*>(object)->profile);
                                    }};

// By the kind of colours that the profile names.
std::size_t componentsOf(const PVDataProvider& profile) {
  constexpr Size colorSpaceOffset = 16;
  if (profile.size < colorSpaceOffset + Size{sizeof(OSType)}) return 0;
  switch (*reinterpret_cast<const Big<OSType>*>(static_cast<const char*>(profile.bytes) + colorSpaceOffset)) {
    case 'GRAY':
      return 1;
    case 'CMYK':
      return 4;
    default:
      return 3;
  }
}

}  // namespace

PVDataProviderRef PVDataProviderCreateWithData(const void* info, const void* bytes, Size size,
                                               void (*release)(const void*, const void*, Size)) {
  static const MRTypeID type = MRRuntimeRegisterClass(&providerClass);
  auto* provider = createInstance<PVDataProvider>(nullptr, type);
  if (!provider) return nullptr;
  provider->info = info;
  provider->bytes = bytes;
  provider->size = size;
  provider->release = release;
  return provider;
}

PVColorSpaceRef PVColorSpaceCreateICCBased(std::size_t components, const float*, PVDataProviderRef profile) {
  static const MRTypeID type = MRRuntimeRegisterClass(&spaceClass);
  if (!profile || componentsOf(*profile) != components) return nullptr;
  auto* space = createInstance<PVColorSpace>(nullptr, type);
  if (!space) return nullptr;
  space->components = components;
  space->profile = MRRetain(profile);
  return space;
}

std::size_t PVColorSpaceGetNumberOfComponents(PVColorSpaceRef space) { return space->components; }

MRDataRef PVColorSpaceCopyICCProfile(PVColorSpaceRef space) {
  return MRDataCreate(nullptr, space->profile->bytes, static_cast<MRIndex>(space->profile->size));
}
