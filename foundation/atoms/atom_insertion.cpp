// Inserting one atom into a container.
#include <algorithm>
#include <cstring>

#include "foundation/atom_writer.h"
#include "foundation/atoms.h"
#include "foundation/atoms/atom_changes.h"
#include "host/given_bytes.h"
#include "host/thread_owned.h"

namespace {

// The children of one type under a parent. They need not lie together: only the first run of them counts for
// indices.
struct Siblings {
  std::int32_t count = 0;  // in the run
  KMAtom end = 0;          // of the run, where one more goes
  KMAtomID highestID = 0;
  KMAtomID lowestFreeID = 1;

  void append(KMAtomID id, Size size) {
    ++count;
    end += static_cast<KMAtom>(size);
    if (id == lowestFreeID && id > highestID) ++lowestFreeID;
    highestID = std::max(highestID, id);
  }
};

// Programs build containers by adding one atom behind the other, and children to the atom that they added
// last. What such an insertion found is kept for the next one, which would otherwise walk over all atoms
// before it.
struct Level {
  KMAtom parent;
  KMAtom last = 0;      // the child that was inserted last; the next level is about its children
  KMAtomType type = 0;  // of the siblings that are known; 0: none are
  Siblings siblings{};
  AtomHeader parentHeader{}, lastHeader{};

  // Clients may also write other atoms into the handle, which no count tells.
  bool isStillIn(const AtomView& view) const {
    return view.holds(parent) && view.at(parent) == parentHeader &&
           (last == 0 || (view.holds(last) && view.at(last) == lastHeader));
  }
  void hold(const AtomView& view) {
    parentHeader = view.at(parent);
    if (last) lastHeader = view.at(last);
  }
  // As long as IDs only rise, nobody has to look which ones are taken. A few are looked through all the same:
  // the headers that are compared do not tell of each other atom that a client may have written.
  bool knowsEndFor(KMAtomType newType, KMAtomID id, std::int32_t index) const {
    constexpr std::int32_t few = 100;
    if (siblings.count < few || type != newType || (index != 0 && index != siblings.count + 1)) return false;
    return id == 0 ? siblings.lowestFreeID > siblings.highestID : id > siblings.highestID;
  }
};

struct Trail {
  KMAtomContainer container = nullptr;
  std::uint32_t changesSeen = 0;
  Size size = 0;
  std::vector<Level> levels;  // from the root down to the parent of the last insertion

  bool leadTo(KMAtomContainer to, const AtomView& view, KMAtom parent) {
    const auto isStill = [&view](const Level& level) { return level.isStillIn(view); };
    if (container != to || changesSeen != changesOf(to) || size != view.size() ||
        !std::all_of(levels.begin(), levels.end(), isStill)) {
      levels.clear();
    }
    for (; !levels.empty(); levels.pop_back()) {
      if (levels.back().parent == parent) return true;
      if (levels.back().last != parent) continue;
      levels.push_back({parent});
      return true;
    }
    std::vector<KMAtom> enclosing;
    if (!findEnclosingAtoms(view, parent, &enclosing)) return false;
    for (KMAtom atom : enclosing) levels.push_back({atom});
    levels.push_back({parent});
    container = to;
    hold(view);
    return true;
  }
  void hold(const AtomView& view) {
    changesSeen = changesOf(container);
    size = view.size();
    for (Level& level : levels) level.hold(view);
  }
};

constinit thread_local ThreadOwned<Trail> threadTrail;

struct Place {
  KMAtom at;
  Siblings siblings;
  bool idIsTaken = false;
};

Place findPlace(const AtomView& view, KMAtom parent, KMAtomType type, KMAtomID id, std::int32_t index) {
  Place place{0, {}};
  Siblings& siblings = place.siblings;
  // The lowest free ID is at most one above the number of children.
  std::vector<bool> used(static_cast<std::size_t>(std::max<std::int16_t>(view.at(parent).childCount, 0)) + 2);
  auto afterAll = static_cast<KMAtom>(contentsOffset(parent));
  bool isInRun = true;
  for (KMAtom child : AtomChildren(view, parent)) {
    const AtomHeader& header = view.at(child);
    afterAll = view.end(child);
    if (header.type != type) {
      if (siblings.count > 0) isInRun = false;
      continue;
    }
    const KMAtomID childID = header.id;
    if (childID == id) place.idIsTaken = true;
    if (childID > 0 && static_cast<std::size_t>(childID) < used.size())
      used[static_cast<std::size_t>(childID)] = true;
    siblings.highestID = std::max(siblings.highestID, childID);
    if (!isInRun) continue;
    if (++siblings.count == index) place.at = child;
    siblings.end = view.end(child);
  }
  while (used[static_cast<std::size_t>(siblings.lowestFreeID)]) ++siblings.lowestFreeID;
  if (siblings.count == 0) siblings.end = afterAll;
  if (place.at == 0) place.at = siblings.end;
  return place;
}

OSErr insert(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id, std::int16_t index,
             Size size, const void* data, KMAtom* atom, std::int16_t ownChildren) {
  const AtomView before(container);
  if (!before.holds(parent)) return atomNotFound;
  Trail& trail = threadTrail.get();
  if (!trail.leadTo(container, before, parent)) return paramErr;
  Level& level = trail.levels.back();
  const Place place = level.knowsEndFor(type, id, index) ? Place{level.siblings.end, level.siblings}
                                                         : findPlace(before, parent, type, id, index);
  if (id != 0 && place.idIsTaken) return atomIDTaken;
  if (id == 0) id = place.siblings.lowestFreeID;
  const std::int16_t childCount = before.at(parent).childCount;
  if (childCount == 0 && before.contentsSize(parent) > 0) return atomHoldsData;
  if (childCount < 0 || childCount == INT16_MAX) return paramErr;
  if (index < 0 || size < 0 || (size != 0 && !data) || size > INT32_MAX - atomHeaderSize) return paramErr;
  if (index > place.siblings.count + 1) return atomIndexInvalid;

  const GivenBytes given(container, data, size);
  const Size whole = size + atomHeaderSize;
  if (const OSErr error = resizeContainer(container, place.at, 0, whole); error != noErr) return error;
  const AtomView view(container);
  for (Level& around : trail.levels) {
    view.at(around.parent).size += static_cast<std::uint32_t>(whole);
    around.siblings.end += static_cast<KMAtom>(whole);
  }
  view.at(parent).childCount += 1;
  view.at(place.at) = {static_cast<std::uint32_t>(whole), type, id, 0, ownChildren, 0};
  if (size > 0) std::memcpy(view.contents(place.at), given.get(), static_cast<std::size_t>(size));
  if (atom) *atom = place.at;

  level.last = place.at;
  level.type = place.at == place.siblings.end ? type : 0;
  level.siblings = place.siblings;
  level.siblings.append(id, whole);
  trail.hold(view);
  return noErr;
}

OSErr checkedInsert(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                    std::int16_t index, std::int32_t size, const void* data, KMAtom* atom,
                    std::int16_t ownChildren) {
  if (!container) return atomNotFound;
  if (type == 0) return atomTypeInvalid;
  if (isLocked(container)) return memLockedErr;
  return insert(container, parent ? parent : rootOffset, type, id, index, size, data, atom, ownChildren);
}

}  // namespace

OSErr KMInsertChild_priv(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                         std::int16_t index, std::int32_t size, const void* data, KMAtom* atom) {
  return checkedInsert(container, parent, type, id, index, size, data, atom, 0);
}

OSErr insertAtomWithChildren(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id,
                             std::int16_t index, const AtomWriter& children, KMAtom* atom) {
  const std::string& bytes = children.bytes();
  if (!children.isSound() || bytes.size() > INT32_MAX) return paramErr;
  return checkedInsert(container, parent, type, id, index, static_cast<std::int32_t>(bytes.size()),
                       bytes.data(), atom, static_cast<std::int16_t>(children.childCount()));
}
