// Inserting one atom into a container.
#include <algorithm>
#include <cstring>

#include "foundation/atom_changes.h"
#include "foundation/atom_writer.h"
#include "foundation/atoms.h"
#include "host/thread_owned.h"

namespace {

// The children of one type under a parent, as far as an insertion asks.
struct Run {
  KMAtom at = 0;           // where the new atom goes
  std::int32_t count = 0;  // children of the type, up to the end of their first run
  bool idIsTaken = false;
  KMAtomID highestID = 0;
  KMAtomID lowestFreeID = 1;
};

Run scan(const AtomView& view, KMAtom parent, KMAtomType type, KMAtomID id, std::int32_t index) {
  Run run;
  // The lowest free ID is at most one above the number of children.
  std::vector<bool> used(static_cast<std::size_t>(std::max<std::int16_t>(view.at(parent).childCount, 0)) + 2);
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
    if (childID > 0 && static_cast<std::size_t>(childID) < used.size())
      used[static_cast<std::size_t>(childID)] = true;
    run.highestID = std::max(run.highestID, childID);
    if (!isInRun) continue;
    ++run.count;
    afterRun = view.end(child);
    if (run.count == index) atIndex = child;
  }
  run.at = atIndex ? atIndex : afterRun ? afterRun : afterAll;
  while (used[static_cast<std::size_t>(run.lowestFreeID)]) ++run.lowestFreeID;
  return run;
}

// Programs build containers by adding one atom behind the other, and children to the atom that they added
// last. What such an insertion found is kept for the next one, which would otherwise walk over all atoms
// before it.
struct Level {
  KMAtom parent;
  KMAtom last = 0;      // the child that was inserted last; the next level is about its children
  KMAtomType type = 0;  // its type, or 0 when nothing is known of the run
  Run next{};           // what a scan for an insertion behind it would find, while IDs only rise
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

  bool canAppend(KMAtomType newType, KMAtomID id, std::int32_t index) const {
    if (type != newType || (index != 0 && index != next.count + 1)) return false;
    return id == 0 ? next.lowestFreeID > next.highestID : id > next.highestID;
  }
  void remember(KMAtomType newType, KMAtomID id, const Run& run, Size size) {
    last = run.at;
    type = newType;
    next = run;
    next.idIsTaken = false;  // said something about the ID of this one
    next.at += static_cast<KMAtom>(size);
    ++next.count;
    if (id == next.lowestFreeID && id > next.highestID) ++next.lowestFreeID;
    next.highestID = std::max(next.highestID, id);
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

OSErr insert(KMAtomContainer container, KMAtom parent, KMAtomType type, KMAtomID id, std::int16_t index,
             Size size, const void* data, KMAtom* atom, std::int16_t ownChildren) {
  const AtomView before(container);
  if (!before.holds(parent)) return atomNotFound;
  Trail& trail = threadTrail.get();
  if (!trail.leadTo(container, before, parent)) return paramErr;
  Level& level = trail.levels.back();
  const Run run = level.canAppend(type, id, index) ? level.next : scan(before, parent, type, id, index);
  if (id != 0 && run.idIsTaken) return atomIDTaken;
  if (id == 0) id = run.lowestFreeID;
  const std::int16_t childCount = before.at(parent).childCount;
  if (childCount == 0 && before.contentsSize(parent) > 0) return atomHoldsData;
  if (childCount < 0 || childCount == INT16_MAX) return paramErr;
  if (index < 0 || size < 0 || (size != 0 && !data) || size > INT32_MAX - atomHeaderSize) return paramErr;
  if (index > run.count + 1) return atomIndexInvalid;

  const Size whole = size + atomHeaderSize;
  if (const OSErr error = resizeContainer(container, run.at, 0, whole); error != noErr) return error;
  const AtomView view(container);
  for (Level& around : trail.levels) {
    view.at(around.parent).size += static_cast<std::uint32_t>(whole);
    around.next.at += static_cast<KMAtom>(whole);
  }
  view.at(parent).childCount += 1;
  view.at(run.at) = {static_cast<std::uint32_t>(whole), type, id, 0, ownChildren, 0};
  if (size > 0) std::memcpy(view.contents(run.at), data, static_cast<std::size_t>(size));
  if (atom) *atom = run.at;
  const bool isAtEnd = index == 0 || index == run.count + 1;
  level.remember(isAtEnd ? type : 0, id, run, whole);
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
