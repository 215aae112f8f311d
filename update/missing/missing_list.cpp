#include "update/missing/missing_list.h"

#include <cstring>

#include "host/counting.h"
#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "update/packages/package_list.h"
#include "update/texts.h"

StoredDescription storedDescription(const ComponentDescription& d) {
  return {d.type, d.subtype, d.manufacturer, d.flags, d.flagsMask};
}

bool readMissingItem(KMAtomContainer list, KMAtom atom, MissingItem* item) {
  *item = {};
  std::string bytes;
  if (getAtomText(list, atom, 'desc', sizeof item->description, &bytes)) {
    if (bytes.size() != sizeof item->description) return false;
    std::memcpy(&item->description, bytes.data(), sizeof item->description);
    item->isComponent = true;
    return true;
  }
  Big<OSType> type;
  if (!getAtomText(list, atom, 'styp', sizeof type, &bytes) || bytes.size() != sizeof type) return false;
  std::memcpy(&type, bytes.data(), sizeof type);
  item->type = type;
  return getAtomText(list, atom, 'sstr', INT32_MAX, &item->name);
}

KMAtom findMissingItem(KMAtomContainer list, KMAtom parent, const MissingItem& item) {
  const std::int16_t count = KMCountChildrenOfType_priv(list, parent, 'miss');
  for (const std::int16_t i : upTo(count)) {
    const KMAtom atom = KMFindChildByIndex_priv(list, parent, 'miss', i, nullptr);
    MissingItem other;
    if (!readMissingItem(list, atom, &other) || other.isComponent != item.isComponent) continue;
    const bool isSame = item.isComponent
                            ? std::memcmp(&other.description, &item.description, sizeof item.description) == 0
                            : other.type == item.type && equalsIgnoringCase(other.name, item.name);
    if (isSame) return atom;
  }
  return 0;
}

OSErr addMissingItem(KMAtomContainer list, KMAtom parent, const MissingItem& item, Handle message,
                     std::uint32_t date, bool* isNew) {
  const Big<std::uint32_t> storedDate = date;
  const KMAtom known = findMissingItem(list, parent, item);
  *isNew = !known || date != 0;
  if (known) {
    if (date == 0) return noErr;
    if (const KMAtom old = KMFindChildByID_priv(list, known, 'ldat', 1, nullptr))
      return KMSetAtomData_priv(list, old, sizeof storedDate, &storedDate);
    return KMInsertChild_priv(list, known, 'ldat', 1, 0, sizeof storedDate, &storedDate, nullptr);
  }
  KMAtom atom = 0;
  OSErr error = KMInsertChild_priv(list, parent, 'miss', 0, 0, 0, nullptr, &atom);
  const auto add = [&](KMAtomType type, const void* data, std::size_t size) {
    if (error == noErr)
      error = KMInsertChild_priv(list, atom, type, 1, 0, static_cast<std::int32_t>(size), data, nullptr);
  };
  if (item.isComponent) {
    add('desc', &item.description, sizeof item.description);
  } else {
    const Big<OSType> type = item.type;
    add('styp', &type, sizeof type);
    add('sstr', item.name.data(), item.name.size());
  }
  add('ldat', &storedDate, sizeof storedDate);
  if (message) {
    const HandleLock lock(message);
    add('msg ', *message, bytesIn(message).size());
  }
  if (error != noErr && atom) dropError("it was just made", KMRemoveAtom_priv(list, atom));
  return error;
}
