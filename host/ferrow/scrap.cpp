#include "host/scrap.h"

#include <algorithm>
#include <mutex>

#include "host/lasting.h"
#include "host/memory.h"

namespace {

struct Flavor {
  OSType type;
  std::vector<char> bytes;
};

std::mutex scrapMutex;
std::vector<Flavor>& flavors() {
  static Lasting<std::vector<Flavor>> all;
  return *all;
}

auto find(OSType type) {
  return std::find_if(flavors().begin(), flavors().end(),
                      [&](const Flavor& flavor) { return flavor.type == type; });
}

}  // namespace

void ClearScrap() {
  const std::lock_guard lock(scrapMutex);
  flavors().clear();
}

OSErr PutScrapFlavor(OSType type, const void* bytes, Size size) {
  const auto first = static_cast<const char*>(bytes);
  return withoutExceptions([&]() -> OSErr {
    Flavor flavor{type, {first, first + size}};
    const std::lock_guard lock(scrapMutex);
    const auto known = find(type);
    if (known == flavors().end()) {
      flavors().push_back(std::move(flavor));
    } else {
      *known = std::move(flavor);
    }
    return noErr;
  });
}

std::vector<OSType> GetScrapFlavors() {
  const std::lock_guard lock(scrapMutex);
  std::vector<OSType> types;
  for (const Flavor& flavor : flavors()) types.push_back(flavor.type);
  return types;
}

OSErr GetScrapFlavorSize(OSType type, Size* size) {
  const std::lock_guard lock(scrapMutex);
  const auto flavor = find(type);
  if (flavor == flavors().end()) return noTypeErr;
  *size = static_cast<Size>(flavor->bytes.size());
  return noErr;
}

OSErr GetScrapFlavorData(OSType type, Handle data) {
  const std::lock_guard lock(scrapMutex);
  const auto flavor = find(type);
  if (flavor == flavors().end()) return noTypeErr;
  return QRMemPtrToXHand(flavor->bytes.data(), data, static_cast<Size>(flavor->bytes.size()));
}
