// What all changes of atom containers are made with.
#pragma once

#include <atomic>
#include <vector>

#include "foundation/atom_view.h"

inline bool isLocked(Handle handle) { return QRMemHGetState(handle) & lockedHandleState; }

inline Size contentsOffset(KMAtom atom) { return (atom ? atom : rootOffset) + atomHeaderSize; }

// Counts the changes of a container, and those of some others. Every change does: what was found before may
// no longer hold then.
std::atomic<std::uint32_t>& changesOf(KMAtomContainer container);

// Makes room for `newSize` bytes where `oldSize` lie, or cuts them out. New bytes are for the caller to fill,
// and the sizes of the atoms around them too.
[[nodiscard]] OSErr resizeContainer(KMAtomContainer container, Size offset, Size oldSize, Size newSize);

inline void growAtoms(const AtomView& view, const std::vector<KMAtom>& atoms, Size change) {
  for (KMAtom atom : atoms) view.at(atom).size = static_cast<std::uint32_t>(view.at(atom).size + change);
}
