// Atom containers: everything that changes them.
#include <atomic>
#include <bitset>
#include <cstring>
#include <memory>
#include <string>

#include "foundation/atom_view.h"
#include "foundation/atom_writer.h"
#include "foundation/atoms.h"

namespace {

// Edits trees of atoms packed into one handle, where an atom is a header followed by either data
// or child atoms and is named by its offset. A change of size goes through a common pattern:
// check, find the enclosing atoms, move the bytes behind the place, then correct the sizes of the
// atoms around it and the parent's child count. Growing or cutting shifts the offsets of the atoms
// behind, so offsets a caller kept for those no longer hold. A shared change counter tells the
// thread's remembered append position when it is out of date.
bool isLocked(Handle handle) { return QRMemHGetState(handle) & lockedHandleState; }

// Counts every change of any container, so that an Appending knows whether it still holds.
std::atomic<std::uint32_t> changes{0};

// Makes room for `newSize` bytes where `oldSize` lie, or cuts them out. New bytes are for the caller to fill.
OSErr resizeContainer(Handle handle, Size offset, Size oldSize, Size newSize) {
  if (!handle) return containerMissing;
  if (isLocked(handle)) return memLockedErr;
  const Size size = QRMemGetHandleSize(handle), change = newSize - oldSize;
  if (change == 0) return noErr;
  // A cut may not reach past the end, and the whole container must stay within 32 bits.
  if (offset > size || size - offset + change < 0 || size + change > INT32_MAX) return paramErr;
  // Counted before the work is done, so a failed resize also discards remembered positions; that
  // costs only a new scan.
  ++changes;
  if (change > 0) {
    if (const OSErr error = QRMemSetHandleSize(handle, size + change); error != noErr) return error;
    // The handle is read again because resizing can move its block. With 100 bytes, 12 of them new
    // at offset 40, the last 60 move from 40 to 52.
    std::memmove(*handle + offset + change, *handle + offset, static_cast<std::size_t>(size - offset));
    return noErr;
  }
  // The tail moves down before the handle shrinks, or its last bytes would be lost. Cutting 12 of
  // 100 bytes at offset 40 moves 48 bytes from 52 to 40.
  std::memmove(*handle + offset, *handle + offset - change, static_cast<std::size_t>(size - offset + change));
  return QRMemSetHandleSize(handle, size + change);
}

// The change may be negative. The atoms listed start before the changed bytes, so their offsets
// hold after the resize.
void growAtoms(const AtomView& view, const std::vector<KMAtom>& atoms, Size change) {
  for (KMAtom atom : atoms) view.at(atom).size = static_cast<std::uint32_t>(view.at(atom).size + change);
}

Size contentsOffset(KMAtom atom) { return (atom ? atom : rootOffset) + atomHeaderSize; }

// Gives an atom contents of another size, and the atoms around it theirs. Nothing changes on an error.
OSErr resizeContents(KMAtomContainer container, KMAtom atom, Size newSize) {
  const AtomView before(container);
  std::vector<KMAtom> enclosing;
  if (!findEnclosingAtoms(before, atom, &enclosing)) return before.holds(atom) ? paramErr : atomNotFound;
  const Size oldSize = before.contentsSize(atom);
  const OSErr error = resizeContainer(container, contentsOffset(atom), oldSize, newSize);
  if (error != noErr) return error;
  // The atom's own size includes its contents, so it changes along with those around it.
  enclosing.push_back(atom);
  growAtoms(AtomView(container), enclosing, newSize - oldSize);
  return noErr;
}

// The children of one type under a parent, as far as an insertion asks.
struct Run {
  KMAtom at = 0;           // where the new atom goes
  std::int32_t count = 0;  // children of the type, up to the end of their first run
  // Looks at all children of the type, including those after the first run.
  bool idIsTaken = false;
  KMAtomID highestID = 0;
  KMAtomID lowestFreeID = 1;  // 0 when all are taken
};

// Learns everything an insertion needs in one walk over the parent's children. Position and count
// come from the first unbroken run of the type, while IDs are gathered from all its children.
Run scan(const AtomView& view, KMAtom parent, KMAtomType type, KMAtomID id, std::int32_t index) {
  Run run;
  // One bit for each 16-bit ID, 8 KB in all, kept off the stack.
  auto used = std::make_unique<std::bitset<0x10000>>();
  KMAtom afterRun = 0, atIndex = 0, afterAll = static_cast<KMAtom>(contentsOffset(parent));
  bool isInRun = true;
  for (KMAtom child : AtomChildren(view, parent)) {
    const AtomHeader& header = view.at(child);
    afterAll = view.end(child);
    if (header.type != type) {
      if (run.count > 0) isInRun = false;
      continue;
    }
    const KMAtomID childID = header.id;
    if (childID == id) run.idIsTaken = true;
    // IDs that don't fit 16 bits are left out, since the search for a free one never gets that
    // far.
    if (childID == static_cast<std::int16_t>(childID)) used->set(static_cast<std::uint16_t>(childID));
    run.highestID = std::max(run.highestID, childID);
    if (!isInRun) continue;
    ++run.count;
    afterRun = view.end(child);
    if (run.count == index) atIndex = child;
  }
  // An index that names an existing child puts the new atom before it. Otherwise it goes after the
  // run, or after all children if the type is new, which in an empty parent is where its contents
  // start.
  run.at = atIndex ? atIndex : afterRun ? afterRun : afterAll;
  // An ID of 0 asks insert to choose one, so it is never handed out.
  used->set(0);
  std::uint32_t free = 1;
  while (free < 0x10000 && used->test(free)) ++free;
  // The search runs through the positive IDs first and then wraps into the negative ones: 0x7FFF
  // is followed by 0x8000, which is -32768.
  run.lowestFreeID = free == 0x10000 ? 0 : static_cast<std::int16_t>(free);
  return run;
}

// Programs build containers by adding one atom after the other to the same parent. Remembering where the last
// one went spares them a walk over all its siblings each time.
struct Appending {
  std::uint32_t changesSeen = 0;
  KMAtomContainer container = nullptr;
  KMAtom parent = 0;
  KMAtomType type = 0;
  Run next;  // what a scan for the next insertion at the end would find, while IDs only rise
};
// Each thread remembers its own position, but the counter is shared, so a change made by another
// thread makes it stale too.
thread_local Appending appending;

// A given ID must be above the highest, which proves it free without a scan. A chosen one needs
// IDs without gaps: after 1, 2, 3 the lowest free is 4 and the memory serves, but after 1 and 5 it
// is 2, and a scan is needed.
bool canAppend(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id, std::int32_t index) {
  const Appending& last = appending;
  return last.container == container && last.changesSeen == changes && last.parent == parent &&
         last.type == type && (index == 0 || index == last.next.count + 1) &&
         (id == 0 ? last.next.lowestFreeID == last.next.highestID + 1 : id > last.next.highestID);
}

void rememberAppending(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id, KMAtom after,
                       const Run& before) {
  Run next = before;
  next.at = after;
  ++next.count;
  // The next ID is known to be free only when the new one lies above all others. With a gap
  // filled, the old value stays, and canAppend then asks for a scan.
  if (id == next.lowestFreeID && id > next.highestID) ++next.lowestFreeID;
  next.highestID = std::max(next.highestID, id);
  // Close to the end of the positive range nothing is remembered. The older entry is already
  // stale, because the insertion raised the counter.
  if (next.highestID >= INT16_MAX) return;
  appending = {changes, container, parent, type, next};
}

OSErr insert(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id, std::int16_t index,
             Size size, const void* data, KMAtom* atom) {
  const AtomView before(container);
  if (!before.holds(parent)) return atomNotFound;
  if (index < 0 || size < 0 || (size != 0 && !data) || size > INT32_MAX - atomHeaderSize) return paramErr;
  const bool canJustAppend = canAppend(container, parent, type, id, index);
  // A remembered run replaces the walk over the siblings; either way the checks below use the same
  // fields.
  Run run = canJustAppend ? appending.next : scan(before, parent, type, id, index);
  if (id != 0 && run.idIsTaken) return atomIDTaken;
  if (id == 0) id = run.lowestFreeID;
  if (id == 0) return memFullErr;
  const std::int16_t childCount = before.at(parent).childCount;
  // Contents without a child count are plain data, and an atom can't hold both.
  if (childCount == 0 && before.contentsSize(parent) > 0) return atomHoldsData;
  if (childCount < 0 || childCount == INT16_MAX) return paramErr;
  // One past the run means appending; anything higher would leave a gap.
  if (index > run.count + 1) return atomIndexInvalid;
  const bool isAtEnd = index == 0 || index == run.count + 1;

  std::vector<KMAtom> enclosing;
  // Done before the resize, so that a failure leaves the container untouched.
  if (!findEnclosingAtoms(before, parent, &enclosing)) return paramErr;
  const Size whole = size + atomHeaderSize;
  if (const OSErr error = resizeContainer(container, run.at, 0, whole); error != noErr) return error;
  const AtomView view(container);
  enclosing.push_back(parent);
  growAtoms(view, enclosing, whole);
  view.at(parent).childCount += 1;
  // The size includes the header. The child count starts at 0, so callers that insert a subtree as
  // bytes must set it afterwards.
  view.at(run.at) = {static_cast<std::uint32_t>(whole), type, id, 0, 0, 0};
  if (size > 0) std::memcpy(view.contents(run.at), data, static_cast<std::size_t>(size));
  if (atom) *atom = run.at;
  if (isAtEnd) {
    rememberAppending(container, parent, type, id, run.at + static_cast<KMAtom>(whole), run);
  }
  return noErr;
}

// A copy of what an atom holds, for when its container is about to change.
std::string contentsCopy(const AtomView& view, KMAtom atom) {
  return {view.contents(atom), static_cast<std::size_t>(view.contentsSize(atom))};
}

}  // namespace

OSErr KMInsertChild_priv(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                         std::int16_t index, std::int32_t size, const void* data, KMAtom* atom) {
  if (!container) return atomNotFound;
  if (type == 0) return atomTypeInvalid;
  if (isLocked(container)) return memLockedErr;
  return insert(container, parent ? parent : rootOffset, type, id, index, size, data, atom);
}

OSErr KMInsertChildren_priv(KMAtomContainer container, KMAtom parent, KMAtomContainer source) {
  if (!container) return atomNotFound;
  if (!source) return containerMissing;
  if (source == container) {
    // Inserting would move the very bytes being read, so the work is done from a copy.
    OwnedContainer copy;
    const OSErr error = KMCopyAtom_priv(source, rootAtom, copy.out());
    return error != noErr ? error : KMInsertChildren_priv(container, parent, copy);
  }
  const AtomView from(source);
  if (!from.holds(rootAtom)) return atomNotFound;
  if (from.at(rootAtom).childCount == 0) return noErr;
  const AtomView to(container);
  if (!to.holds(parent)) return atomNotFound;

  if (to.at(parent).childCount == 0) {
    if (to.contentsSize(parent) > 0) return atomHoldsData;
    // Headers carry sizes and no positions, so a whole block of nested atoms can be copied as it
    // is; only the parent's child count has to follow.
    const Size size = from.contentsSize(rootAtom);
    if (const OSErr error = resizeContents(container, parent, size); error != noErr) return error;
    const AtomView view(container);
    std::memcpy(view.contents(parent), from.contents(rootAtom), static_cast<std::size_t>(size));
    view.at(parent).childCount = from.at(rootAtom).childCount;
    return noErr;
  }

  for (KMAtomType type = KMGetNextChildType_priv(source, rootAtom, 0); type;
       type = KMGetNextChildType_priv(source, rootAtom, type)) {
    bool isInRun = false;
    for (KMAtom child : AtomChildren(from, rootAtom)) {
      const AtomHeader& header = from.at(child);
      if (header.type != type) {
        // Takes the first unbroken run of the type and stops where it ends.
        if (isInRun) break;
        continue;
      }
      isInRun = true;
      KMAtom made = 0;
      // Children inserted before an error stay in the container.
      const OSErr error = KMInsertChild_priv(container, parent, type, header.id, 0,
                                             static_cast<std::int32_t>(from.contentsSize(child)),
                                             from.contents(child), &made);
      if (error != noErr) return error;
      // The child went in as plain bytes; its count turns them back into a subtree.
      AtomView(container).at(made).childCount = header.childCount;
    }
  }
  return noErr;
}

// The atom pointer must not be null here, unlike in KMInsertChild_priv, because the new offset is
// read back through it to set the child count.
OSErr insertAtomWithChildren(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                             std::int16_t index, const AtomWriter& children, KMAtom* atom) {
  const std::string& bytes = children.bytes();
  if (!children.isSound() || bytes.size() > INT32_MAX) return paramErr;
  const OSErr error = KMInsertChild_priv(container, parent, type, id, index,
                                         static_cast<std::int32_t>(bytes.size()), bytes.data(), atom);
  if (error == noErr)
    AtomView(container).at(*atom).childCount = static_cast<std::int16_t>(children.childCount());
  return error;
}

OSErr setAtomChildren(KMAtomContainer container, KMAtom atom, const AtomWriter& children) {
  if (!children.isSound()) return paramErr;
  const std::string& bytes = children.bytes();
  const OSErr error = resizeContents(container, atom, static_cast<Size>(bytes.size()));
  if (error != noErr) return error;
  const AtomView view(container);
  std::memcpy(view.contents(atom), bytes.data(), bytes.size());
  view.at(atom).childCount = static_cast<std::int16_t>(children.childCount());
  // Needed because resizeContainer returns without counting when the size stays the same, although
  // the children are now others.
  ++changes;
  return noErr;
}

OSErr KMSetAtomData_priv(KMAtomContainer container, KMAtom atom, std::int32_t size, const void* data) {
  const AtomView before(container);
  if (!before.holds(atom)) return atomNotFound;
  // Atoms with children are refused, so data can't overwrite a subtree.
  if (before.at(atom).childCount != 0) return atomHasChildren;
  if (size < 0 || (size != 0 && !data)) return paramErr;
  if (const OSErr error = resizeContents(container, atom, size); error != noErr) return error;
  if (size > 0) std::memcpy(AtomView(container).contents(atom), data, static_cast<std::size_t>(size));
  return noErr;
}

OSErr KMSetAtomID_priv(KMAtomContainer container, KMAtom atom, KMAtomID id) {
  const AtomView view(container);
  std::vector<KMAtom> enclosing;
  // The root has no siblings to be told apart from, so offsets up to its header's end are refused.
  if (atom < rootOffset + atomHeaderSize || !findEnclosingAtoms(view, atom, &enclosing)) return atomNotFound;
  // IDs need to be unique only among siblings of one type. The atom itself is among those
  // searched, so its present ID counts as taken.
  if (KMFindChildByID_priv(container, enclosing.back(), view.at(atom).type, id, nullptr)) return atomIDTaken;
  view.at(atom).id = id;
  // No bytes move, but a remembered highest or free ID may now be wrong.
  ++changes;
  return noErr;
}

OSErr KMRemoveAtom_priv(KMAtomContainer container, KMAtom atom) {
  if (!container) return atomNotFound;
  if (atom == rootAtom || atom == rootOffset) return paramErr;
  if (isLocked(container)) return memLockedErr;
  const AtomView before(container);
  std::vector<KMAtom> enclosing;
  if (!findEnclosingAtoms(before, atom, &enclosing)) return paramErr;
  // The size covers the header and all descendants, so a single cut removes the whole subtree.
  const Size size = before.at(atom).size;
  if (const OSErr error = resizeContainer(container, atom, size, 0); error != noErr) return error;
  const AtomView view(container);
  growAtoms(view, enclosing, -size);
  // The last enclosing atom is the direct parent, the only one whose child count changes.
  view.at(enclosing.back()).childCount -= 1;
  return noErr;
}

OSErr KMRemoveChildren_priv(KMAtomContainer container, KMAtom atom) {
  if (!container) return atomNotFound;
  if (atom == rootAtom || atom == rootOffset) {
    if (isLocked(container)) return memLockedErr;
    ++changes;
    const OSErr error = QRMemSetHandleSize(container, rootOffset + atomHeaderSize);
    // The root is reset to its bare header. This path goes round resizeContainer, which is why it
    // checks the lock and raises the counter itself.
    if (error == noErr) AtomView(container).at(rootAtom) = emptyRoot;
    return error;
  }
  const AtomView view(container);
  if (!view.holds(atom)) return atomNotFound;
  // An atom without children may hold data, which is left alone.
  if (view.at(atom).childCount == 0) return noErr;
  const OSErr error = resizeContents(container, atom, 0);
  if (error == noErr) AtomView(container).at(atom).childCount = 0;
  return error;
}

// Takes over contents, child count and alias, while the target keeps its own ID and place among
// its siblings.
OSErr KMReplaceAtom_priv(KMAtomContainer container, KMAtom atom, KMAtomContainer source, KMAtom sourceAtom) {
  const AtomView to(container), from(source);
  if (!to.holds(atom) || !from.holds(sourceAtom)) return atomNotFound;
  if (to.at(atom).type != from.at(sourceAtom).type) return atomTypesDiffer;
  // Kept by value, because the resize can move the header when both atoms share a container.
  const AtomHeader header = from.at(sourceAtom);
  const std::string contents = source == container ? contentsCopy(from, sourceAtom) : std::string();
  const Size size = from.contentsSize(sourceAtom);
  if (const OSErr error = resizeContents(container, atom, size); error != noErr) return error;
  const AtomView view(container);
  const char* bytes = source == container ? contents.data() : from.contents(sourceAtom);
  std::memcpy(view.contents(atom), bytes, static_cast<std::size_t>(size));
  view.at(atom).childCount = header.childCount;
  view.at(atom).alias = header.alias;
  ++changes;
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
  // Both are copied first, since the first replacement overwrites what the second has to read.
  OwnedContainer lowerCopy, higherCopy;
  OSErr error = KMCopyAtom_priv(container, lower, lowerCopy.out());
  if (error == noErr) error = KMCopyAtom_priv(container, higher, higherCopy.out());
  // The higher one first, so that the lower one's offset holds.
  if (error == noErr) {
    // Each copy is a container with the atom as its only child, so index 1 finds it.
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
  // An atom other than the root gets a new root around it, which takes one more header.
  KMAtomContainer made = QRMemNewHandleClear(rootOffset + size + (isRoot ? 0 : atomHeaderSize), &error);
  if (!made) return error;
  const AtomView to(made);
  if (!isRoot) {
    to.at(rootAtom) = emptyRoot;
    to.at(rootAtom).size += static_cast<std::uint32_t>(size);
    to.at(rootAtom).childCount = 1;
  }
  // A copied root replaces the new container's root, header included; another atom goes in as the
  // root's contents.
  std::memcpy(isRoot ? reinterpret_cast<char*>(&to.at(rootAtom)) : to.contents(rootAtom), &from.at(atom),
              static_cast<std::size_t>(size));
  *copy = made;
  return noErr;
}
