// Copying, cutting and pasting children of an element. A changed set of children is written anew and takes
// the old one's place in one step, so that a failure changes nothing.
#include <unordered_set>

#include "foundation/atoms.h"
#include "foundation/lists/list_items.h"
#include "host/drop_error.h"

namespace {

// Children on their way into an element. No two may have the same ID: a copy whose ID is taken gets the
// highest one that is free.
class Children {
 public:
  // Whichever child is added first keeps its ID, so the order of calls matters. If three children
  // come in with ID 5, the first keeps it, the second gets 0xFFFFFF and the third, finding that
  // taken too, 0xFFFFFE.
  void add(const AtomView& from, KMAtom element) {
    KMAtomID id = from.at(element).id;
    if (!ids_.insert(id).second) {
      while (!ids_.insert(highestFree_).second) --highestFree_;
      id = highestFree_;
    }
    atoms_.copy(from, element, id);
  }

  // What else lies in the atom stays, behind the elements.
  OSErr replaceIn(KMList list, KMAtom parent) {
    const AtomView view(list);
    for (KMAtom child : AtomChildren(view, parent)) {
      // These keep their IDs without a check against `ids_`, which holds those of elements. Left
      // out here, they would be lost, because the new set takes the place of all children.
      if (view.at(child).type != elements.item) atoms_.copy(view, child, view.at(child).id);
    }
    return setAtomChildren(list, parent, atoms_);
  }

 private:
  AtomWriter atoms_;
  std::unordered_set<KMAtomID> ids_;
  KMAtomID highestFree_ = 0xFFFFFF;
};

// The children from first to last, counted from 0 in `all`.
struct Run {
  std::vector<KMAtom> all;
  std::size_t first, end;
};

OSErr findRun(KMListElementRef element, std::int16_t first, std::int16_t last, Run* run) {
  if (!element || first == 0 || last == 0) return paramErr;
  const AtomView view(element->list);
  run->all = itemsIn(view, childrenOf(view, element->atom), elements);
  // Once `first` is at least 1 and `last` is not below it, the cast can't turn a negative number
  // into a huge one. Of five children, 2 to 4 become `first` 1 and `end` 4, which are the indexes
  // 1, 2 and 3.
  if (first < 1 || last < first || static_cast<std::size_t>(last) > run->all.size()) return atomIndexInvalid;
  run->first = static_cast<std::size_t>(first - 1);
  run->end = static_cast<std::size_t>(last);
  return noErr;
}

}  // namespace

OSErr KMListCopySublist_priv(KMListElementRef element, std::int16_t first, std::int16_t last, KMList* copy) {
  if (!copy) return paramErr;
  *copy = nullptr;
  Run run;
  if (const OSErr error = findRun(element, first, last, &run); error != noErr) return error;
  const AtomView view(element->list);
  Children children;
  for (std::size_t i = run.first; i < run.end; ++i) children.add(view, run.all[i]);
  OwnedContainer made;
  OSErr error = KMListNew_priv(made.out(), nullptr, listFlags(element->list), nullptr);
  if (error == noErr) error = children.replaceIn(made, childrenOf(AtomView(made), rootAtom));
  if (error == noErr) *copy = made.release();
  return error;
}

OSErr KMListDeleteSublist_priv(KMListElementRef element, std::int16_t first, std::int16_t last) {
  Run run;
  if (const OSErr error = findRun(element, first, last, &run); error != noErr) return error;
  const AtomView view(element->list);
  Children rest;
  for (std::size_t i = 0; i < run.all.size(); ++i) {
    if (i < run.first || i >= run.end) rest.add(view, run.all[i]);
  }
  return rest.replaceIn(element->list, childrenOf(view, element->atom));
}

OSErr KMListCutSublist_priv(KMListElementRef element, std::int16_t first, std::int16_t last, KMList* copy) {
  // The copy comes first, so that nothing is deleted unless the copy exists. If the deletion then
  // fails, the copy is disposed of and the caller is left with null.
  OSErr error = KMListCopySublist_priv(element, first, last, copy);
  if (error != noErr) return error;
  error = KMListDeleteSublist_priv(element, first, last);
  if (error != noErr) {
    KMListDispose_priv(*copy);
    *copy = nullptr;
  }
  return error;
}

OSErr KMListPasteSublist_priv(KMListElementRef from, KMListElementRef to, std::int16_t index) {
  if (!from || !to || index == 0) return paramErr;
  const AtomView source(from->list), target(to->list);
  KMAtom parent = childrenOf(target, to->atom);
  const std::vector<KMAtom> old = itemsIn(target, parent, elements);
  if (index < 0 || static_cast<std::size_t>(index) > old.size() + 1) return atomIndexInvalid;
  const KMAtom added = childrenOf(source, from->atom);
  // An element with a data atom but no list of children holds a plain value, and pasting into it
  // is refused. One with neither gets a list further down.
  const bool holdsValue = parent == noAtom && firstChildOfType(target, to->atom, elements.data);
  if (added == noAtom || holdsValue) return atomHoldsData;

  Children children;
  // `index` counts from 1, and one past the last child appends. With old IDs 1, 2, 3 and a pasted
  // 3 at index 2, the order is old 1, pasted 3, old 2, old 3, and the last gets 0xFFFFFF because
  // the pasted one was added before it.
  const auto before = old.begin() + (index - 1);
  for (auto child = old.begin(); child != before; ++child) children.add(target, *child);
  for (KMAtom child : itemsIn(source, added, elements)) children.add(source, child);
  for (auto child = before; child != old.end(); ++child) children.add(target, *child);
  if (parent != noAtom) return children.replaceIn(to->list, parent);

  OSErr error = KMInsertChild_priv(to->list, to->atom, elements.data, listOfElements, 1, 0, nullptr, &parent);
  // An exception must not leave here, or the list made above would stay in the element, empty.
  if (error == noErr) error = withoutExceptions([&] { return children.replaceIn(to->list, parent); });
  if (error != noErr && parent != noAtom) dropError("it was just made", KMRemoveAtom_priv(to->list, parent));
  return error;
}
