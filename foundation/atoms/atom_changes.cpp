// Atom containers: changing, removing and copying atoms. Single insertions are in atom_insertion.cpp.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <string>

#include "foundation/atom_view.h"
#include "foundation/atom_writer.h"
#include "foundation/atoms.h"
#include "foundation/atoms/atom_changes.h"
#include "host/given_bytes.h"

namespace {

// Edits containers in place, where nested atoms lie in one handle and each header counts the bytes
// of all that it holds. An edit finds the atoms around its target, moves the bytes behind it,
// corrects the sizes around it, and then writes contents and child counts. Resizing may move the
// handle's block, so a view made before it is stale and a new one is made afterwards. These
// counters tell holders of kept offsets that something changed; 64 slots serve all containers, so
// one slot may count for several.
std::atomic<std::uint32_t> changes[64];

// Gives an atom contents of another size, and the atoms around it theirs. Nothing changes on an error.
OSErr resizeContents(KMAtomContainer container, KMAtom atom, Size newSize) {
  const AtomView before(container);
  std::vector<KMAtom> enclosing;
  // An offset where a header looks plausible, but which is no atom of the tree, gives paramErr;
  // otherwise it is atomNotFound.
  if (!findEnclosingAtoms(before, atom, &enclosing)) return before.holds(atom) ? paramErr : atomNotFound;
  const Size oldSize = before.contentsSize(atom);
  const OSErr error = resizeContainer(container, contentsOffset(atom), oldSize, newSize);
  if (error != noErr) return error;
  // The atom's own size changes by the same amount. When 8 bytes of contents become 20, it and
  // each atom around it grow by 12. Their headers lie before the moved bytes, so their offsets
  // still hold.
  enclosing.push_back(atom);
  growAtoms(AtomView(container), enclosing, newSize - oldSize);
  return noErr;
}

}  // namespace

// The division drops low bits that aligned addresses share: with 8-byte pointers, address 4104
// gives 513 and so slot 1. Containers that share a slot merely cause an extra search.
std::atomic<std::uint32_t>& changesOf(KMAtomContainer container) {
  return changes[reinterpret_cast<std::uintptr_t>(container) / sizeof(Ptr) % std::size(changes)];
}

OSErr resizeContainer(KMAtomContainer container, Size offset, Size oldSize, Size newSize) {
  if (!container) return containerMissing;
  if (isLocked(container)) return memLockedErr;
  const Size size = QRMemGetHandleSize(container), change = newSize - oldSize;
  // Nothing is counted here, so callers that replace children of the same total size have to count
  // the change themselves.
  if (change == 0) return noErr;
  // A cut may not reach past the end: with size 100, offset 80 and change -30, the rest would be
  // -10.
  if (offset > size || size - offset + change < 0 || size + change > INT32_MAX) return paramErr;
  ++changesOf(container);
  // Goes through the handle, so that the block's address is read again after the resize.
  char* const* bytes = container;
  if (change > 0) {
    if (const OSErr error = QRMemSetHandleSize(container, size + change); error != noErr) return error;
    // With size 100, offset 40 and change 20, bytes 40 to 99 go to 60 to 119. Old contents move
    // along with the tail, so the caller has to write the whole new range.
    std::memmove(*bytes + offset + change, *bytes + offset, static_cast<std::size_t>(size - offset));
    return noErr;
  }
  // The tail moves up before the handle is cut, or its last bytes would be lost. With size 100,
  // offset 40 and change -20, bytes 60 to 99 go to 40 to 79.
  std::memmove(*bytes + offset, *bytes + offset - change, static_cast<std::size_t>(size - offset + change));
  return QRMemSetHandleSize(container, size + change);
}

OSErr KMInsertChildren_priv(KMAtomContainer container, KMAtom parent, KMAtomContainer source) {
  if (!container) return atomNotFound;
  if (!source) return containerMissing;
  // Insertions would shift the bytes that are being read, so a container is inserted into itself
  // by way of a copy.
  if (source == container) {
    OwnedContainer copy;
    const OSErr error = KMCopyAtom_priv(source, rootAtom, copy.out());
    return error != noErr ? error : KMInsertChildren_priv(container, parent, copy);
  }
  const AtomView from(source);
  if (!from.holds(rootAtom)) return atomNotFound;
  if (from.at(rootAtom).childCount == 0) return noErr;
  const AtomView to(container);
  if (!to.holds(parent)) return atomNotFound;

  // A parent without children can take the whole contents in one piece. One that holds data is
  // refused, as an atom has either data or children.
  if (to.at(parent).childCount == 0) {
    if (to.contentsSize(parent) > 0) return atomHoldsData;
    const Size size = from.contentsSize(rootAtom);
    if (const OSErr error = resizeContents(container, parent, size); error != noErr) return error;
    const AtomView view(container);
    std::memcpy(view.contents(parent), from.contents(rootAtom), static_cast<std::size_t>(size));
    view.at(parent).childCount = from.at(rootAtom).childCount;
    return noErr;
  }

  // Each one lands behind those of its type, also when the source has them in several places.
  for (KMAtom child : AtomChildren(from, rootAtom)) {
    const AtomHeader& header = from.at(child);
    KMAtom made = 0;
    const OSErr error =
        KMInsertChild_priv(container, parent, header.type, header.id, 0,
                           static_cast<std::int32_t>(from.contentsSize(child)), from.contents(child), &made);
    // Children that were inserted before the error stay.
    if (error != noErr) return error;
    // The insertion took the child's contents as plain data and wrote a count of 0.
    AtomView(container).at(made).childCount = header.childCount;
  }
  return noErr;
}

OSErr setAtomChildren(KMAtomContainer container, KMAtom atom, const AtomWriter& children) {
  if (!children.isSound()) return paramErr;
  const std::string& bytes = children.bytes();
  const OSErr error = resizeContents(container, atom, static_cast<Size>(bytes.size()));
  if (error != noErr) return error;
  const AtomView view(container);
  std::memcpy(view.contents(atom), bytes.data(), bytes.size());
  view.at(atom).childCount = static_cast<std::int16_t>(children.childCount());
  // Counted here too, because children of the same total size replace the old ones without a
  // resize.
  ++changesOf(container);
  return noErr;
}

OSErr KMSetAtomData_priv(KMAtomContainer container, KMAtom atom, std::int32_t size, const void* data) {
  const AtomView before(container);
  if (!before.holds(atom)) return atomNotFound;
  if (before.at(atom).childCount != 0) return atomHasChildren;
  if (size < 0 || (size != 0 && !data)) return paramErr;
  // Set up before the resize, which would shift the bytes if `data` pointed into this container.
  const GivenBytes given(container, data, size);
  if (const OSErr error = resizeContents(container, atom, size); error != noErr) return error;
  if (size > 0) std::memcpy(AtomView(container).contents(atom), given.get(), static_cast<std::size_t>(size));
  return noErr;
}

OSErr KMSetAtomID_priv(KMAtomContainer container, KMAtom atom, KMAtomID id) {
  const AtomView view(container);
  std::vector<KMAtom> enclosing;
  // The first child can begin at 12 + 20 = 32. Lower offsets, the root's among them, have no
  // parent to look in.
  if (atom < rootOffset + atomHeaderSize || !findEnclosingAtoms(view, atom, &enclosing)) return atomNotFound;
  if (KMFindChildByID_priv(container, enclosing.back(), view.at(atom).type, id, nullptr)) return atomIDTaken;
  view.at(atom).id = id;
  // No byte moves, but an insertion may have kept the highest ID for the next one.
  ++changesOf(container);
  return noErr;
}

OSErr KMRemoveAtom_priv(KMAtomContainer container, KMAtom atom) {
  if (!container) return atomNotFound;
  if (atom == rootAtom || atom == rootOffset) return paramErr;
  if (isLocked(container)) return memLockedErr;
  const AtomView before(container);
  std::vector<KMAtom> enclosing;
  if (!findEnclosingAtoms(before, atom, &enclosing)) return paramErr;
  const Size size = before.at(atom).size;
  if (const OSErr error = resizeContainer(container, atom, size, 0); error != noErr) return error;
  const AtomView view(container);
  growAtoms(view, enclosing, -size);
  // Sizes shrink all the way up to the root, but just the direct parent loses a child.
  view.at(enclosing.back()).childCount -= 1;
  return noErr;
}

OSErr KMRemoveChildren_priv(KMAtomContainer container, KMAtom atom) {
  if (!container) return atomNotFound;
  // The root is not measured but cut to its bare header and written anew, so this works whatever
  // its old size says.
  if (atom == rootAtom || atom == rootOffset) {
    if (isLocked(container)) return memLockedErr;
    ++changesOf(container);
    const OSErr error = QRMemSetHandleSize(container, rootOffset + atomHeaderSize);
    if (error == noErr) AtomView(container).at(rootAtom) = emptyRoot;
    return error;
  }
  const AtomView view(container);
  if (!view.holds(atom)) return atomNotFound;
  // Contents without children are data, which stays.
  if (view.at(atom).childCount == 0) return noErr;
  const OSErr error = resizeContents(container, atom, 0);
  if (error == noErr) AtomView(container).at(atom).childCount = 0;
  return error;
}

OSErr KMReplaceAtom_priv(KMAtomContainer container, KMAtom atom, KMAtomContainer source, KMAtom sourceAtom) {
  const AtomView to(container), from(source);
  if (!to.holds(atom) || !from.holds(sourceAtom)) return atomNotFound;
  if (to.at(atom).type != from.at(sourceAtom).type) return atomTypesDiffer;
  // Header and contents are taken before the resize, since both atoms may lie in the same
  // container.
  const AtomHeader header = from.at(sourceAtom);
  const Size size = from.contentsSize(sourceAtom);
  const GivenBytes contents(container, from.contents(sourceAtom), size);
  if (const OSErr error = resizeContents(container, atom, size); error != noErr) return error;
  const AtomView view(container);
  std::memcpy(view.contents(atom), contents.get(), static_cast<std::size_t>(size));
  view.at(atom).childCount = header.childCount;
  view.at(atom).alias = header.alias;
  ++changesOf(container);
  return noErr;
}

OSErr KMSwapAtoms_priv(KMAtomContainer container, KMAtom a, KMAtom b) {
  if (!container) return atomNotFound;
  if (a == 0 || b == 0) return paramErr;
  const AtomView view(container);
  if (!view.holds(a) || !view.holds(b)) return atomNotFound;
  const KMAtomType type = view.at(a).type;
  if (type != view.at(b).type) return atomTypesDiffer;
  if (a == b) return noErr;
  const KMAtom lower = std::min(a, b), higher = std::max(a, b);
  // Both copies are made before the first replacement overwrites one of the atoms. IDs stay where
  // they are.
  OwnedContainer lowerCopy, higherCopy;
  OSErr error = KMCopyAtom_priv(container, lower, lowerCopy.out());
  if (error == noErr) error = KMCopyAtom_priv(container, higher, higherCopy.out());
  // The higher one first, so that the lower one's offset holds.
  if (error == noErr) {
    error = KMReplaceAtom_priv(container, higher, lowerCopy,
                               KMFindChildByIndex_priv(lowerCopy, 0, type, 1, nullptr));
  }
  if (error == noErr) {
    error = KMReplaceAtom_priv(container, lower, higherCopy,
                               KMFindChildByIndex_priv(higherCopy, 0, type, 1, nullptr));
  }
  return error;
}

OSErr KMCopyAtom_priv(KMAtomContainer container, KMAtom atom, KMAtomContainer* copy) {
  if (!copy) return paramErr;
  *copy = nullptr;
  const AtomView from(container);
  if (!from.holds(atom)) return atomNotFound;
  const bool isRoot = atom == rootAtom || atom == rootOffset;
  const Size size = from.at(atom).size;
  OSErr error = noErr;
  // An atom of 36 bytes needs 12 + 36 + 20 = 68, the last 20 for the new root around it. The
  // source's data flags and lock count are not copied.
  KMAtomContainer made = QRMemNewHandleClear(rootOffset + size + (isRoot ? 0 : atomHeaderSize), &error);
  if (!made) return error;
  const AtomView to(made);
  if (!isRoot) {
    to.at(rootAtom) = emptyRoot;
    // The empty root already counts its own 20 bytes, so 36 more make 56.
    to.at(rootAtom).size += static_cast<std::uint32_t>(size);
    to.at(rootAtom).childCount = 1;
  }
  std::memcpy(isRoot ? reinterpret_cast<char*>(&to.at(rootAtom)) : to.contents(rootAtom), &from.at(atom),
              static_cast<std::size_t>(size));
  *copy = made;
  return noErr;
}
