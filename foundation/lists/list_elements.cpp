// Lists, references to their elements, and single elements.
#include <memory>
#include <new>

#include "foundation/atoms.h"
#include "foundation/lists/list_items.h"
#include "foundation/live_set.h"
#include "host/drop_error.h"

namespace {
// Clients keep them for longer than they live.
struct ElementReference : KMListElement, RetiredLate {};
// Filled by KMListElementRefNew_priv alone. KMListElementRefDispose_priv deletes nothing that is
// not in it, which rules out records on the stack and second disposals.
constinit LiveSet<KMListElement> elementReferences;
}  // namespace

bool isReference(KMListElementRef element) { return elementReferences.has(element); }

OSErr KMListNew_priv(KMList* list, const char* name, std::uint32_t flags, KMListElementRef* root) {
  if (!list) return paramErr;
  *list = nullptr;
  // The list is built here and released to the caller only at the end, so an error at any step
  // disposes of it.
  OwnedContainer made;
  OSErr error = KMNewAtomContainer_priv(made.out());
  if (error == noErr) {
    // The root starts with an empty atom for children, so its first child goes straight in and no
    // value has to make way.
    error = KMInsertChild_priv(made, rootAtom, elements.data, listOfElements, 1, 0, nullptr, nullptr);
  }
  if (error == noErr && name) error = setItemName(made, rootAtom, elements, name);
  if (error == noErr && flags) {
    // Stored big-endian, whatever the machine's own order.
    const Big<std::uint32_t> stored = flags;
    error = KMInsertChild_priv(made, rootAtom, 'cflg', 1, 1, sizeof stored, &stored, nullptr);
  }
  // Comes after the other steps that can fail, for nothing here would dispose of the root
  // reference if a later one did.
  if (error == noErr && root) error = KMListElementRefNew_priv(made, root, 0);
  if (error == noErr) *list = made.release();
  return error;
}

OSErr KMListDispose_priv(KMList list) { return KMDisposeAtomContainer_priv(list); }

OSErr KMListElementRefNew_priv(KMList list, KMListElementRef* element, std::uint32_t) {
  if (!element) return paramErr;
  *element = nullptr;
  if (!list) return paramErr;
  // References begin at the root, unlike those to attributes, which begin nowhere.
  std::unique_ptr<ElementReference> made(new (std::nothrow) ElementReference{{list, rootAtom}, {}});
  if (!made || !elementReferences.add(made.get())) return memFullErr;
  *element = made.release();
  return noErr;
}

OSErr KMListElementRefDispose_priv(KMListElementRef element) {
  if (!elementReferences.remove(element)) return paramErr;
  delete static_cast<ElementReference*>(element);
  return noErr;
}

KMList KMListElementRefGetList_priv(KMListElementRef element) { return element ? element->list : nullptr; }

OSErr KMListElementRefClone_priv(KMListElementRef from, KMListElementRef to) {
  if (!from || !to || from->list != to->list) return paramErr;
  to->atom = from->atom;
  return noErr;
}

OSErr KMListFindRootElement_priv(KMListElementRef element) {
  if (!element) return paramErr;
  // Fails also when the root has no atom for children; the reference then keeps its place.
  if (element->atom == rootAtom || childrenOf(AtomView(element->list), rootAtom) == noAtom)
    return listItemNotFound;
  element->atom = rootAtom;
  return noErr;
}

OSErr KMListFindParentElement_priv(KMListElementRef element) {
  if (!element || !element->list) return paramErr;
  const AtomView view(element->list);
  std::vector<KMAtom> around;
  // The parent, its atom with the children, and then the element.
  if (!findEnclosingAtoms(view, element->atom, &around) || around.size() < 2) return listItemNotFound;
  // The last enclosing atom holds the children, so the parent is the one before it. For an element
  // B in A, with A under the root, the trail runs root, its children atom, A, A's children atom,
  // and entry 4 - 2 = 2 is A.
  const KMAtom parent = around[around.size() - 2];
  // The root is no item atom, so it is exempt from the type test; below it is turned from an
  // offset into rootAtom, the form that references use.
  if (parent != rootOffset && view.at(parent).type != elements.item) return listItemNotFound;
  element->atom = parent == rootOffset ? rootAtom : parent;
  return noErr;
}

std::int16_t KMListCountChildElements_priv(KMListElementRef element) {
  if (!element) return 0;
  const AtomView view(element->list);
  // Child elements lie one level down, in the atom that childrenOf finds, not beside the
  // attributes.
  return static_cast<std::int16_t>(itemsIn(view, childrenOf(view, element->atom), elements).size());
}

OSErr KMListFindElementByIndex_priv(KMListElementRef element, std::int16_t index, KMListElementRef found) {
  if (!element || !found || index == 0) return paramErr;
  const KMAtom children = childrenOf(AtomView(element->list), element->atom);
  const KMAtom child = KMFindChildByIndex_priv(element->list, children, elements.item, index, nullptr);
  if (!child) return listItemNotFound;
  *found = {element->list, child};
  return noErr;
}

OSErr KMListFindElementByName_priv(KMListElementRef element, const char* name, std::int16_t index,
                                   KMListElementRef found) {
  if (!element || !name || !found) return paramErr;
  const KMAtom children = childrenOf(AtomView(element->list), element->atom);
  KMAtom child = 0;
  const OSErr error = findNamedItem(element->list, children, elements, name, index, &child);
  if (error == noErr) *found = {element->list, child};
  return error;
}

OSErr KMListGetElementIndex_priv(KMListElementRef element, std::int16_t* index) {
  if (!index) return paramErr;
  *index = 0;
  if (!element) return paramErr;
  // KMListFindParentElement_priv moves the reference it is given, so a copy goes up and `element`
  // stays.
  KMListElement parent = *element;
  if (KMListFindParentElement_priv(&parent) != noErr) return listItemNotFound;
  const AtomView view(element->list);
  *index = itemIndex(view, childrenOf(view, parent.atom), elements, element->atom);
  return noErr;
}

OSErr KMListGetElementName_priv(KMListElementRef element, Handle name) {
  return element && name ? getItemName(element->list, element->atom, elements, name) : paramErr;
}

OSErr KMListSetElementName_priv(KMListElementRef element, const char* name) {
  return element && name ? setItemName(element->list, element->atom, elements, name) : paramErr;
}

OSErr KMListInsertNewElement_priv(KMListElementRef parent, const char* name, std::int16_t index,
                                  KMListElementRef made) {
  if (!parent) return paramErr;
  const auto [list, owner] = *parent;  // the caller may want the new one in its place
  KMAtom children = childrenOf(AtomView(list), owner), child = 0;
  // With an atom for children already there, the parent has no value to give up.
  if (children != noAtom) {
    const OSErr error = insertItem(list, children, elements, name, index, &child);
    if (error == noErr && made) *made = {list, child};
    return error;
  }
  // The value goes only when the element is there.
  const KMAtom value = firstChildOfType(AtomView(list), owner, elements.data);
  // The new atom goes in at index 1 and has the same type as the value, which thus becomes number
  // 2.
  OSErr error = KMInsertChild_priv(list, owner, elements.data, listOfElements, 1, 0, nullptr, &children);
  if (error != noErr) return error;
  error = insertItem(list, children, elements, name, index, &child);
  if (error != noErr) {
    // Takes the empty atom out again, so that a failed insertion leaves the parent with its value
    // as before.
    dropError("it was just made", KMRemoveAtom_priv(list, children));
    return error;
  }
  if (made) *made = {list, child};
  // `value` was found before the insertions, so it serves only as a yes or no here; the atom
  // itself is looked up anew by its index, 2.
  if (!value) return noErr;
  return KMRemoveAtom_priv(list, KMFindChildByIndex_priv(list, owner, elements.data, 2, nullptr));
}

OSErr KMListDeleteElement_priv(KMListElementRef element) {
  if (!element) return paramErr;
  const OSErr error = KMRemoveAtom_priv(element->list, element->atom);
  // The reference must not keep an atom that is gone, so it goes back to the root, where new
  // references start too.
  if (error == noErr) element->atom = rootAtom;
  return error;
}

OSErr KMListValidateDataType_priv(OSType type) {
  // The setters for elements and for attributes both rely on this test, so a further type would
  // have to be admitted here.
  return type == listText || type == listFloat ? noErr : paramErr;
}

OSErr KMListGetElementTypeAndSize_priv(KMListElementRef element, OSType* type, std::int32_t* size) {
  if (!element || (!type && !size)) return paramErr;
  getItemTypeAndSize(element->list, element->atom, elements, type, size);
  return noErr;
}

OSErr KMListSetElementDataAs_priv(KMListElementRef element, OSType type, std::int32_t size,
                                  const void* data) {
  if (!element || !data || KMListValidateDataType_priv(type) != noErr) return paramErr;
  return setItemData(element->list, element->atom, elements, type, size, data);
}

OSErr KMListCopyElementDataToPtr_priv(KMListElementRef element, bool sizeOrLessOkay, std::int32_t bufferSize,
                                      void* buffer, std::int32_t* actualSize) {
  // A buffer of size 0 is refused whatever sizeOrLessOkay says.
  if (!element || !buffer || bufferSize == 0) return paramErr;
  return copyItemData(element->list, element->atom, elements, sizeOrLessOkay, bufferSize, buffer, actualSize);
}
