// Strings for several regions under one atom.
#include <algorithm>

#include "foundation/atoms.h"
#include "foundation/text.h"
#include "host/drop_error.h"
#include "host/errors.h"

namespace {

constexpr KMAtomType textType = 'text';

// A string for region r has the ID r + 1, so region 0 is ID 1 and region -1 is ID 0.
// ITextGetString_priv goes back the same way with id - 1.
KMAtomID idOfRegion(std::int16_t region) { return static_cast<std::int16_t>(region + 1); }

// Only the characters go into the atom; the length byte in text[0] is passed as the size and not
// stored.
OSErr insert(KMAtomContainer container, KMAtom parent, KMAtomID id, ConstStr255Param text) {
  KMAtom atom = 0;
  const OSErr error = KMInsertChild_priv(container, parent, textType, id, 0, text[0], text + 1, &atom);
  // Inserting takes 0 for any free ID.
  return error == noErr && id == 0 ? KMSetAtomID_priv(container, atom, id) : error;
}

}  // namespace

OSErr ITextGetString_priv(KMAtomContainer container, KMAtom parent, std::int16_t region, std::int16_t* found,
                          Str255 text) {
  // The region's own string comes first, then the one for region 0, then the one for region -1.
  // Region 5 tries the IDs 6, 1 and 0.
  for (const KMAtomID id : {idOfRegion(region), KMAtomID{1}, KMAtomID{0}}) {
    const KMAtom atom = KMFindChildByID_priv(container, parent, textType, id, nullptr);
    if (!atom) continue;
    // This can differ from the region asked for, and ITextAddString_priv relies on it to tell a
    // string of its own from a substitute.
    if (found) *found = static_cast<std::int16_t>(id - 1);
    if (text) {
      std::int32_t length = 0;
      void* data = nullptr;
      if (KMGetAtomDataPtr_priv(container, atom, &length, &data) != noErr) length = 0;
      // A Str255 has one byte for its length, so longer data is cut to 255 characters.
      length = std::clamp(length, 0, 255);
      std::copy_n(static_cast<const char*>(data), length, text + 1);
      text[0] = static_cast<unsigned char>(length);
    }
    return noErr;
  }
  return -1;
}

OSErr ITextAddString_priv(KMAtomContainer container, KMAtom parent, std::int16_t region,
                          ConstStr255Param text) {
  if (!text) return paramErr;
  Str255 old;
  std::int16_t oldRegion = 0;
  const bool hadString = ITextGetString_priv(container, parent, region, &oldRegion, old) == noErr;
  // The old string has to go first, so that its ID is free for the new one.
  dropError("there may be none", ITextRemoveString_priv(container, parent, region, 0));
  const OSErr error = insert(container, parent, idOfRegion(region), text);
  // The lookup may have found a substitute from another region, which must not be put back under
  // this one.
  if (error != noErr && hadString && oldRegion == region) insert(container, parent, idOfRegion(region), old);
  return error;
}

// A region without a string of its own is no error, and no substitute from another region is
// removed.
OSErr ITextRemoveString_priv(KMAtomContainer container, KMAtom parent, std::int16_t region, std::uint32_t) {
  const KMAtom atom = KMFindChildByID_priv(container, parent, textType, idOfRegion(region), nullptr);
  if (atom) dropError("it was just found", KMRemoveAtom_priv(container, atom));
  return noErr;
}
