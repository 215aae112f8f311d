/*
 * Reads the 'crat' preference into two 16-bit numbers that start out as 6 and 0, so these are the
 * result when the preference or its atom is missing; a container that was obtained is disposed of
 * either way.
 */
#include "editing/content_ratings.h"

#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "host/drop_error.h"

void getContentRatingsPref(std::uint16_t* level, std::uint16_t* excluded) {
  struct {
    Big<std::uint16_t> level = 6, excluded = 0;
  } stored;
  KMAtomContainer preference = nullptr;
  if (GetKinemoPreference_priv('crat', &preference) == noErr) {
    const KMAtom atom = KMFindChildByID_priv(preference, rootAtom, 'crat', 1, nullptr);
    if (atom)
      dropError("of another size the usual ones count",
                KMCopyAtomDataToPtr_priv(preference, atom, false, sizeof stored, &stored, nullptr));
    KMDisposeAtomContainer_priv(preference);
  }
  *level = stored.level;
  *excluded = stored.excluded;
}
