// Atom containers: making, finding and reading. Changes are in atom_changes.cpp.
#include "foundation/atoms.h"

#include <algorithm>
#include <cstring>

#include "foundation/atom_view.h"
#include "foundation/atoms/atom_changes.h"

namespace {

// Only the type and ID are compared with emptyRoot, because the size and the child count of a root
// change as atoms are added.
bool isRootSound(const AtomView& view) {
  return view.holds(rootAtom) && view.at(rootAtom).type == emptyRoot.type &&
         view.at(rootAtom).id == emptyRoot.id;
}

// Only the root is tested here. For other parents this says nothing about whether the atom exists.
bool canSearch(const AtomView& view, KMAtom parent) { return parent != rootAtom || isRootSound(view); }

// Long lists are read by asking for one child after the other, so a search begins where the last one ended.
// The first ones are looked for anew: clients may also write other atoms into the handle, which no count
// tells.
struct FoundChild {
  // Null until something has been found, so an unused record matches no real container.
  KMAtomContainer container = nullptr;
  // Catches changes that are counted for the container. The size and the two headers kept below
  // catch some of those written straight into the handle.
  std::uint32_t changesSeen = 0;
  Size size = 0;
  KMAtom parent = 0;
  AtomHeader parentHeader{};
  KMAtom child = 0;
  AtomHeader header{};
  std::int16_t index = 0;              // among the children of its type
  std::int32_t before = 0;             // of any type
  std::int32_t first = 0;              // how many lie before the first one of its type
  // Leaves out the found child itself. A search by ID uses it to tell whether the wanted ID could
  // lie further ahead in the list.
  KMAtomID highestBefore = INT32_MIN;  // of its type

  // The order matters: each atom must be held by the view before its header is read for the
  // comparison.
  bool isStillIn(KMAtomContainer in, const AtomView& view, KMAtom of) const {
    return container == in && parent == of && changesSeen == changesOf(in) && size == view.size() &&
           view.holds(parent) && view.at(parent) == parentHeader && view.holds(child) &&
           view.at(child) == header;
  }
};
// One for each thread, so no lock is needed. findChild returns a pointer to it, which the next
// successful search on the same thread overwrites.
constinit thread_local FoundChild lastFound;

// The first child of a type that is the wanted one; `isBehind` tells whether that can only be the child that was
// found last, or lie behind it. NULL when there is none.
template <typename IsBehind, typename IsWanted>
const FoundChild* findChild(KMAtomContainer container, const AtomView& view, KMAtom parent, KMAtomType type,
                            IsBehind isBehind, IsWanted isWanted) {
  // Up to this index a search starts from the first child, so direct writes near the front of the
  // list are noticed.
  constexpr std::int16_t few = 100;
  // A search goes on only for the same type, and only if the wanted child cannot lie before the
  // last one found. Otherwise it starts anew, which gives the same answer more slowly.
  const bool goesOn = lastFound.index > few && lastFound.header.type == type && isBehind(lastFound) &&
                      lastFound.isStillIn(container, view, parent);
  FoundChild at = goesOn ? lastFound : FoundChild{};
  // The loop begins with the child found last and counts it again. After index 150 the count goes
  // back to 149, and the first step makes it 150. The count of children before it needs no such
  // step, as it is raised only after a child was passed.
  if (goesOn) --at.index;
  for (const KMAtom child : AtomChildren(view, parent, at.child, at.before)) {
    const AtomHeader& header = view.at(child);
    if (header.type == type) {
      // Remembered once, at the first child of the type. A resumed search keeps the value from its
      // earlier start.
      if (++at.index == 1) at.first = at.before;
      if (isWanted(header, at.index)) {
        // The values stand in the order of the fields of FoundChild, so a field added or moved
        // there must be added or moved here. A search that finds nothing leaves the old record in
        // place.
        lastFound = {container,       changesOf(container),
                     view.size(),     parent,
                     view.at(parent), child,
                     header,          at.index,
                     at.before,       at.first,
                     at.highestBefore};
        return &lastFound;
      }
      // Only children that were passed count here, so asking for the found ID again can still
      // resume at that child. The plus makes a plain value of the field, as std::max wants two of
      // one type.
      at.highestBefore = std::max(at.highestBefore, +header.id);
    }
    ++at.before;
  }
  return nullptr;
}

// The data of a leaf, or why there is none.
OSErr findData(const AtomView& view, KMAtom atom, Size* size, char** data) {
  // The outputs are set only on success. An atom holds either children or data, and one without
  // children counts as a leaf even if its data is empty.
  if (!view.holds(atom)) return atomNotFound;
  if (view.at(atom).childCount != 0) return atomHasChildren;
  *size = view.contentsSize(atom);
  *data = view.contents(atom);
  return noErr;
}

}  // namespace

// The new container has room for the container header and one atom header, the root's. Cleared
// memory gives a lock count and data flags of 0.
OSErr KMNewAtomContainer_priv(KMAtomContainer* container) {
  if (!container) return paramErr;
  OSErr error = noErr;
  *container = QRMemNewHandleClear(rootOffset + atomHeaderSize, &error);
  // Without memory there is nothing to write to, and the error from the allocation is returned.
  if (*container) AtomView(*container).at(rootAtom) = emptyRoot;
  return error;
}

OSErr KMDisposeAtomContainer_priv(KMAtomContainer container) {
  return container ? QRMemDisposeHandle(container) : containerMissing;
}

// Locks nest through a count in the container's own header. Two locks need two unlocks: the count
// goes 1, 2, 1, 0, and only the first and last steps touch the state of the handle.
OSErr KMLockContainer_priv(KMAtomContainer container) {
  const AtomView view(container);
  if (view.size() < rootOffset) return containerMissing;
  ContainerHeader& header = view.header();
  // The other bits of the handle's state are kept.
  if (header.lockCount == 0) QRMemHSetState(container, QRMemHGetState(container) | lockedHandleState);
  header.lockCount += 1;
  return noErr;
}

OSErr KMUnlockContainer_priv(KMAtomContainer container) {
  const AtomView view(container);
  if (view.size() < rootOffset) return containerMissing;
  ContainerHeader& header = view.header();
  // An unlock too many is no error and leaves the handle's state alone, so a lock set on the
  // handle by other means stays.
  if (header.lockCount == 0) return noErr;
  header.lockCount -= 1;
  if (header.lockCount != 0) return noErr;
  return QRMemHSetState(container, QRMemHGetState(container) & ~lockedHandleState);
}

std::int16_t KMCountChildrenOfType_priv(KMAtomContainer container, KMAtom parent, KMAtomType type) {
  const AtomView view(container);
  if (!view.holds(parent)) return 0;
  // Type 0 stands for all types. The total comes from the parent's header without a walk, and
  // before the root's type and ID are tested.
  if (type == 0) return view.at(parent).childCount;
  if (!canSearch(view, parent)) return 0;
  std::int16_t count = 0;
  for (KMAtom child : AtomChildren(view, parent)) {
    if (view.at(child).type == type) {
      // Counts the first unbroken run of the type and stops at the first other child behind it:
      // for the types A, A, B, A the answer for A is 2.
      ++count;
    } else if (count > 0) {
      break;
    }
  }
  return count;
}

std::int16_t KMCountChildrenOfTypeWithSizeCheck_priv(KMAtomContainer container, KMAtom parent,
                                                     KMAtomType type) {
  return KMCountChildrenOfType_priv(container, parent, type);  // which always checks
}

// Starts with type 0 for the first type, then takes the last answer to get the next. With children
// A, A, B the answers are A, B and then 0 for the end.
KMAtomType KMGetNextChildType_priv(KMAtomContainer container, KMAtom parent, KMAtomType type) {
  const AtomView view(container);
  bool isPast = type == 0;
  for (KMAtom child : AtomChildren(view, parent)) {
    const KMAtomType childType = view.at(child).type;
    // Tested before isPast is updated, so the first child of the given type only opens the way for
    // those behind it.
    if (isPast && childType != type) return childType;
    isPast = isPast || childType == type;
  }
  return 0;
}

// The end of the list is no error: the result is noErr with next at 0.
OSErr KMNextChildAnyType_priv(KMAtomContainer container, KMAtom parent, KMAtom child, KMAtom* next) {
  if (!next) return paramErr;
  *next = 0;
  const AtomView view(container);
  if (!view.holds(parent)) return atomNotFound;
  if (child == 0) {
    *next = *AtomChildren(view, parent).begin();
    return noErr;
  }
  if (!view.holds(child)) return atomNotFound;
  // Children lie one directly behind the other, so the next one starts where this one ends.
  const KMAtom after = view.end(child);
  // A whole header must still fit inside the parent. If child and parent both end at 500, an atom
  // at 500 belongs to somebody else, and next stays 0.
  if (after <= view.end(parent) - atomHeaderSize && view.holds(after)) *next = after;
  return noErr;
}

// Indexes count from 1 among the children of the type. 0 is refused at once, and a negative index
// matches no child. The ID is written only when a child was found.
KMAtom KMFindChildByIndex_priv(KMAtomContainer container, KMAtom parent, KMAtomType type, std::int16_t index,
                               KMAtomID* id) {
  const AtomView view(container);
  if (index == 0 || !canSearch(view, parent)) return 0;
  // After index 150, a search for 150 or 151 goes on from there, while one for 149 starts anew.
  const FoundChild* const found = findChild(
      container, view, parent, type, [&](const FoundChild& last) { return last.index <= index; },
      [&](const AtomHeader&, std::int16_t its) { return its == index; });
  if (found && id) *id = found->header.id;
  return found ? found->child : 0;
}

// The index given back counts children of other types too, once the first of the type is reached.
// For the types B, A, B, A the second A has 3 children before it and the first A has 1, so its
// index is 3 - 1 + 1 = 3.
KMAtom KMFindChildByID_priv(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                            std::int16_t* index) {
  const AtomView view(container);
  if (!canSearch(view, parent)) return 0;
  // If each ID passed so far is lower than the wanted one, the wanted one cannot have been passed.
  // With IDs 1 to 150 in order and the last one found, the highest before it is 149: ID 151 goes
  // on, ID 149 starts anew.
  const FoundChild* const found = findChild(
      container, view, parent, type, [&](const FoundChild& last) { return last.highestBefore < id; },
      [&](const AtomHeader& header, std::int16_t) { return header.id == id; });
  // From the first child of the type on, whatever lies between.
  if (found && index) *index = static_cast<std::int16_t>(found->before - found->first + 1);
  return found ? found->child : 0;
}

// The plain search does not follow the alias that setAtomAlias_priv stores, so both ways are the
// same.
KMAtom findAtomByIndexIgnoreAliases_priv(KMAtomContainer container, KMAtom parent, KMAtomType type,
                                         std::int16_t index, KMAtomID* id) {
  return KMFindChildByIndex_priv(container, parent, type, index, id);
}

KMAtom findAtomByIDIgnoreAliases_priv(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                                      std::int16_t* index) {
  return KMFindChildByID_priv(container, parent, type, id, index);
}

// The last of the enclosing atoms is the nearest. The root is reported as 0, both for its direct
// children and for the root itself, which has no parent; -1 means that the atom was not found.
KMAtom KMGetAtomParent_priv(KMAtomContainer container, KMAtom atom) {
  std::vector<KMAtom> enclosing;
  if (!findEnclosingAtoms(AtomView(container), atom, &enclosing)) return -1;
  return enclosing.empty() || enclosing.back() == rootOffset ? 0 : enclosing.back();
}

OSErr KMGetAtomTypeAndID_priv(KMAtomContainer container, KMAtom atom, KMAtomType* type, KMAtomID* id) {
  const AtomView view(container);
  if (!view.holds(atom)) return atomNotFound;
  if (type) *type = view.at(atom).type;
  if (id) *id = view.at(atom).id;
  return noErr;
}

// Gives a pointer into the container's own block, not a copy. It holds only while that block stays
// in place, which KMLockContainer_priv is there for.
OSErr KMGetAtomDataPtr_priv(KMAtomContainer container, KMAtom atom, std::int32_t* size, void** data) {
  if (size) *size = 0;
  if (data) *data = nullptr;
  const AtomView view(container);
  Size foundSize = 0;
  char* found = nullptr;
  if (const OSErr error = findData(view, atom, &foundSize, &found); error != noErr) return error;
  // Tested after the atom, so a wrong atom is reported as such even when neither output is wanted.
  if (!size && !data) return paramErr;
  if (size) *size = static_cast<std::int32_t>(foundSize);
  if (data) *data = found;
  return noErr;
}

OSErr KMCopyAtomDataToHandle_priv(KMAtomContainer container, KMAtom atom, Handle target) {
  if (!target) return paramErr;
  // The target has to be resized to fit the data, which a locked block does not allow.
  if (QRMemHGetState(target) & lockedHandleState) return memLockedErr;
  Size size = 0;
  char* data = nullptr;
  if (const OSErr error = findData(AtomView(container), atom, &size, &data); error != noErr) return error;
  return QRMemPtrToXHand(data, target, size);
}

OSErr KMCopyAtomDataToPtr_priv(KMAtomContainer container, KMAtom atom, bool sizeOrLessOkay,
                               std::int32_t bufferSize, void* buffer, std::int32_t* actualSize) {
  if (actualSize) *actualSize = 0;
  if (!container) return atomNotFound;
  if (bufferSize == 0 || !buffer) return paramErr;
  Size size = 0;
  char* data = nullptr;
  if (const OSErr error = findData(AtomView(container), atom, &size, &data); error != noErr) return error;
  // For 8 bytes of data a buffer of 8 always does, one of 12 only with sizeOrLessOkay, and one of
  // 4 never. As a buffer size of 0 is refused above, an empty atom can be copied only with
  // sizeOrLessOkay.
  if (bufferSize < size || (bufferSize > size && !sizeOrLessOkay)) return paramErr;
  std::memcpy(buffer, data, static_cast<std::size_t>(size));
  if (actualSize) *actualSize = static_cast<std::int32_t>(size);
  return noErr;
}

std::uint32_t getAtomSize_priv(KMAtomContainer container, KMAtom atom) {
  const AtomView view(container);
  // -1 asks for the whole container: the root atom and the container header in front of it.
  if (atom == -1) return view.holds(rootAtom) ? view.at(rootAtom).size + rootOffset : 0;
  return view.holds(atom) ? +view.at(atom).size : 0;
}

OSErr setAtomAlias_priv(KMAtomContainer container, KMAtom atom, std::uint32_t value) {
  const AtomView view(container);
  // A missing container and a missing atom give different errors.
  if (!view.holds(atom)) return container ? atomNotFound : paramErr;
  view.at(atom).alias = value;
  return noErr;
}

OSErr setAtomDataFlags_priv(KMAtomContainer container, std::uint16_t flags) {
  const AtomView view(container);
  if (view.size() < rootOffset) return paramErr;
  view.header().dataFlags = flags;
  return noErr;
}

std::uint16_t getAtomDataFlags_priv(KMAtomContainer container) {
  const AtomView view(container);
  // 0 means either that no flags are set or that there is no container header to read.
  return view.size() < rootOffset ? 0 : +view.header().dataFlags;
}

// Goes down from the root, one level each round, and lists the atoms around the target from the
// outside in, without the target itself. With B at 140 inside A from 100 to 200, the list for B is
// the root, then A. After a false result it may hold the levels reached so far.
bool findEnclosingAtoms(const AtomView& view, KMAtom atom, std::vector<KMAtom>* enclosing) {
  enclosing->clear();
  // Callers name the root by 0, while the walk works with its real offset.
  const KMAtom target = atom ? atom : rootOffset;
  if (!view.holds(rootAtom) || !view.holds(target)) return false;
  KMAtom current = rootOffset;
  while (current != target) {
    if (target > view.end(current) - atomHeaderSize) return false;
    KMAtom around = 0;
    for (KMAtom child : AtomChildren(view, current)) {
      // Children lie in rising order, so none behind this one can contain the target.
      if (child > target) break;
      if (target < view.end(child)) {
        around = child;
        break;
      }
    }
    // No child contains the target, as when an offset points into the data of a leaf. That the
    // view holds an atom there is thus not enough: it must be reached through its parents.
    if (!around) return false;
    enclosing->push_back(current);
    current = around;
  }
  return true;
}
