// Lists of missing software: containers with an atom 'miss' for each item. That holds 'desc', a component's
// description, or 'styp' and 'sstr', a type and a name; 'ldat', when the user last heard of it; and perhaps
// 'msg ', a text for the user, and 'rslt', what became of its installation.
#pragma once

#include <string>

#include "update/installing/install_package.h"

struct MissingItem {
  bool isComponent = false;
  StoredDescription description{};
  OSType type = 0;
  std::string name;
};

StoredDescription storedDescription(const ComponentDescription& description);

// False for an atom that names nothing.
bool readMissingItem(KMAtomContainer list, KMAtom atom, MissingItem* item);
// 0: it is not in the list. Names are compared without regard to ASCII case.
KMAtom findMissingItem(KMAtomContainer list, KMAtom parent, const MissingItem& item);
// One that is there already gets the date, if that is not 0. `isNew` tells whether anything changed.
[[nodiscard]] OSErr addMissingItem(KMAtomContainer list, KMAtom parent, const MissingItem& item,
                                   Handle message, std::uint32_t date, bool* isNew);
