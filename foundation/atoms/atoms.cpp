// Atom containers: making, finding and reading. Changes are in atom_changes.cpp.
#include "foundation/atoms.h"

#include <cstring>

#include "foundation/atom_view.h"
#include "foundation/atoms/atom_changes.h"

namespace {

bool isRootSound(const AtomView& view) {
  return view.holds(rootAtom) && view.at(rootAtom).type == emptyRoot.type &&
         view.at(rootAtom).id == emptyRoot.id;
}

bool canSearch(const AtomView& view, KMAtom parent) { return parent != rootAtom || isRootSound(view); }

// Long lists are read by asking for one child after the other, so a search begins where the last one ended.
// The first ones are looked for anew: clients may also write other atoms into the handle, which no count
// tells.
struct FoundChild {
  KMAtomContainer container = nullptr;
  std::uint32_t changesSeen = 0;
  Size size = 0;
  KMAtom parent = 0;
  AtomHeader parentHeader{};
  KMAtom child = 0;
  AtomHeader header{};
  std::int16_t index = 0;   // among the children of its type
  std::int32_t before = 0;  // of any type

  bool isStillIn(KMAtomContainer in, const AtomView& view, KMAtom of) const {
    return container == in && parent == of && changesSeen == changesOf(in) && size == view.size() &&
           view.holds(parent) && view.at(parent) == parentHeader && view.holds(child) &&
           view.at(child) == header;
  }
};
constinit thread_local FoundChild lastFound;

// The data of a leaf, or why there is none.
OSErr findData(const AtomView& view, KMAtom atom, Size* size, char** data) {
  if (!view.holds(atom)) return atomNotFound;
  if (view.at(atom).childCount != 0) return atomHasChildren;
  *size = view.contentsSize(atom);
  *data = view.contents(atom);
  return noErr;
}

}  // namespace

OSErr KMNewAtomContainer_priv(KMAtomContainer* container) {
  if (!container) return paramErr;
  OSErr error = noErr;
  *container = QRMemNewHandleClear(rootOffset + atomHeaderSize, &error);
  if (*container) AtomView(*container).at(rootAtom) = emptyRoot;
  return error;
}

OSErr KMDisposeAtomContainer_priv(KMAtomContainer container) {
  return container ? QRMemDisposeHandle(container) : containerMissing;
}

OSErr KMLockContainer_priv(KMAtomContainer container) {
  const AtomView view(container);
  if (view.size() < rootOffset) return containerMissing;
  ContainerHeader& header = view.header();
  if (header.lockCount == 0) QRMemHSetState(container, QRMemHGetState(container) | lockedHandleState);
  header.lockCount += 1;
  return noErr;
}

OSErr KMUnlockContainer_priv(KMAtomContainer container) {
  const AtomView view(container);
  if (view.size() < rootOffset) return containerMissing;
  ContainerHeader& header = view.header();
  if (header.lockCount == 0) return noErr;
  header.lockCount -= 1;
  if (header.lockCount != 0) return noErr;
  return QRMemHSetState(container, QRMemHGetState(container) & ~lockedHandleState);
}

std::int16_t KMCountChildrenOfType_priv(KMAtomContainer container, KMAtom parent, KMAtomType type) {
  const AtomView view(container);
  if (!view.holds(parent)) return 0;
  if (type == 0) return view.at(parent).childCount;
  if (!canSearch(view, parent)) return 0;
  std::int16_t count = 0;
  for (KMAtom child : AtomChildren(view, parent)) {
    if (view.at(child).type == type) {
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

KMAtomType KMGetNextChildType_priv(KMAtomContainer container, KMAtom parent, KMAtomType type) {
  const AtomView view(container);
  bool isPast = type == 0;
  for (KMAtom child : AtomChildren(view, parent)) {
    const KMAtomType childType = view.at(child).type;
    if (isPast && childType != type) return childType;
    isPast = isPast || childType == type;
  }
  return 0;
}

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
  const KMAtom after = view.end(child);
  if (after <= view.end(parent) - atomHeaderSize && view.holds(after)) *next = after;
  return noErr;
}

KMAtom KMFindChildByIndex_priv(KMAtomContainer container, KMAtom parent, KMAtomType type, std::int16_t index,
                               KMAtomID* id) {
  const AtomView view(container);
  if (index == 0 || !canSearch(view, parent)) return 0;
  constexpr std::int16_t few = 100;
  const FoundChild start = lastFound.index > few && lastFound.index <= index &&
                                   lastFound.header.type == type &&
                                   lastFound.isStillIn(container, view, parent)
                               ? lastFound
                               : FoundChild{};
  std::int16_t found = start.child ? static_cast<std::int16_t>(start.index - 1) : std::int16_t{0};
  std::int32_t before = start.before;
  for (KMAtom child : AtomChildren(view, parent, start.child, before)) {
    if (view.at(child).type == type && ++found == index) {
      lastFound = {container, changesOf(container), view.size(), parent, view.at(parent),
                   child,     view.at(child),       index,       before};
      if (id) *id = view.at(child).id;
      return child;
    }
    ++before;
  }
  return 0;
}

KMAtom KMFindChildByID_priv(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                            std::int16_t* index) {
  const AtomView view(container);
  if (!canSearch(view, parent)) return 0;
  std::int16_t sinceFirst = 0;  // from the first child of the type on, whatever lies between
  for (KMAtom child : AtomChildren(view, parent)) {
    const bool isOfType = view.at(child).type == type;
    if (isOfType || sinceFirst > 0) ++sinceFirst;
    if (!isOfType || view.at(child).id != id) continue;
    if (index) *index = sinceFirst;
    return child;
  }
  return 0;
}

KMAtom findAtomByIndexIgnoreAliases_priv(KMAtomContainer container, KMAtom parent, KMAtomType type,
                                         std::int16_t index, KMAtomID* id) {
  return KMFindChildByIndex_priv(container, parent, type, index, id);
}

KMAtom findAtomByIDIgnoreAliases_priv(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                                      std::int16_t* index) {
  return KMFindChildByID_priv(container, parent, type, id, index);
}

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

OSErr KMGetAtomDataPtr_priv(KMAtomContainer container, KMAtom atom, std::int32_t* size, void** data) {
  if (size) *size = 0;
  if (data) *data = nullptr;
  const AtomView view(container);
  Size foundSize = 0;
  char* found = nullptr;
  if (const OSErr error = findData(view, atom, &foundSize, &found); error != noErr) return error;
  if (!size && !data) return paramErr;
  if (size) *size = static_cast<std::int32_t>(foundSize);
  if (data) *data = found;
  return noErr;
}

OSErr KMCopyAtomDataToHandle_priv(KMAtomContainer container, KMAtom atom, Handle target) {
  if (!target) return paramErr;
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
  if (bufferSize < size || (bufferSize > size && !sizeOrLessOkay)) return paramErr;
  std::memcpy(buffer, data, static_cast<std::size_t>(size));
  if (actualSize) *actualSize = static_cast<std::int32_t>(size);
  return noErr;
}

std::uint32_t getAtomSize_priv(KMAtomContainer container, KMAtom atom) {
  const AtomView view(container);
  if (atom == -1) return view.holds(rootAtom) ? view.at(rootAtom).size + rootOffset : 0;
  return view.holds(atom) ? +view.at(atom).size : 0;
}

OSErr setAtomAlias_priv(KMAtomContainer container, KMAtom atom, std::uint32_t value) {
  const AtomView view(container);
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
  return view.size() < rootOffset ? 0 : +view.header().dataFlags;
}

bool findEnclosingAtoms(const AtomView& view, KMAtom atom, std::vector<KMAtom>* enclosing) {
  enclosing->clear();
  const KMAtom target = atom ? atom : rootOffset;
  if (!view.holds(rootAtom) || !view.holds(target)) return false;
  KMAtom current = rootOffset;
  while (current != target) {
    if (target > view.end(current) - atomHeaderSize) return false;
    KMAtom around = 0;
    for (KMAtom child : AtomChildren(view, current)) {
      if (child > target) break;
      if (target < view.end(child)) {
        around = child;
        break;
      }
    }
    if (!around) return false;
    enclosing->push_back(current);
    current = around;
  }
  return true;
}
