#include "host/scrap.h"

#include <algorithm>

#include "host/desk/desk.h"
#include "host/ferrow/scrap_contents.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/mutex.h"

namespace {

Mutex scrapMutex;
ScrapContents& contents() REQUIRES(scrapMutex) {
  static Lasting<ScrapContents> all;
  return *all;
}

// Other programs may have copied since. SDL tells only the last owner of that, so ask each time.
void update() REQUIRES(scrapMutex) {
  std::string text;
  const Desk* const machine = desk();
  if (!machine || !machine->getClipboardText(&text)) return;
  const std::uint64_t stamp = stampOfScrapFile();
  if (stamp != 0 && stamp != contents().stamp) readScrapFile(&contents());
  if (!text.empty() && text != contents().text) contents() = contentsOfMachineText(text);
}

// The machine gets a text in any case, if only an empty one: that ends what another program had there.
void share() REQUIRES(scrapMutex) {
  const Desk* const machine = desk();
  if (!machine || !machine->connectDisplay()) return;
  contents().text = machineTextOf(contents());
  writeScrapFile(&contents());
  machine->setClipboardText(contents().text);
}

OSErr put(ScrapFlavor flavor) {
  const Lock lock(scrapMutex);
  withoutExceptions(update);
  std::vector<ScrapFlavor>& all = contents().flavors;
  const auto known = std::ranges::find(all, flavor.type, &ScrapFlavor::type);
  if (known == all.end()) {
    all.push_back(std::move(flavor));
  } else {
    *known = std::move(flavor);
  }
  withoutExceptions(share);
  return noErr;
}

std::string bytesAt(const void* bytes, Size size) {
  return {static_cast<const char*>(bytes), static_cast<std::size_t>(size)};
}

// Calls it with the flavour, under the lock.
template <typename Use>
OSErr with(OSType type, Use use) {
  const Lock lock(scrapMutex);
  withoutExceptions(update);
  const ScrapFlavor* const flavor = contents().find(type);
  return flavor ? use(flavor->bytes) : noTypeErr;
}

}  // namespace

const ScrapFlavor* ScrapContents::find(OSType type) const {
  const auto found = std::ranges::find(flavors, type, &ScrapFlavor::type);
  return found == flavors.end() ? nullptr : &*found;
}

void ClearScrap() {
  const Lock lock(scrapMutex);
  contents() = {};
  withoutExceptions(share);
}

OSErr PutScrapFlavor(OSType type, const void* bytes, Size size) {
  return withoutExceptions([&] { return put({type, bytesAt(bytes, size)}); });
}
OSErr PutOwnScrapFlavor(OSType type, const void* bytes, Size size) {
  return withoutExceptions([&] { return put({type, bytesAt(bytes, size), true}); });
}

std::vector<OSType> GetScrapFlavors() {
  const Lock lock(scrapMutex);
  withoutExceptions(update);
  std::vector<OSType> types;
  for (const ScrapFlavor& each : contents().flavors) types.push_back(each.type);
  return types;
}

OSErr GetScrapFlavorSize(OSType type, Size* size) {
  return with(type, [&](const std::string& bytes) -> OSErr {
    *size = static_cast<Size>(bytes.size());
    return noErr;
  });
}

OSErr GetScrapFlavorData(OSType type, Handle data) {
  return with(type, [&](const std::string& bytes) {
    return QRMemPtrToXHand(bytes.data(), data, static_cast<Size>(bytes.size()));
  });
}
