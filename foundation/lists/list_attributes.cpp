// The attributes of a list's elements.
#include <memory>
#include <new>

#include "foundation/atoms.h"
#include "foundation/lists/list_items.h"
#include "foundation/live_set.h"

namespace {
// Clients keep them for longer than they live.
struct AttributeReference : KMListAttribute, RetiredLate {};
// Holds the references handed out by KMListAttributeRefNew_priv, so that disposal can tell them
// from records on the stack.
constinit LiveSet<KMListAttribute> attributeReferences;
}  // namespace

bool isReference(KMListAttributeRef attribute) { return attributeReferences.has(attribute); }

OSErr KMListAttributeRefNew_priv(KMListElementRef element, KMListAttributeRef* attribute) {
  if (!attribute) return paramErr;
  *attribute = nullptr;
  if (!element || !element->list) return paramErr;
  // An atom of 0 means no attribute yet. Allocation without exceptions lets a failure become
  // memFullErr, and the unique_ptr frees the reference when the set cannot take it.
  std::unique_ptr<AttributeReference> made(new (std::nothrow) AttributeReference{{element->list, 0}, {}});
  if (!made || !attributeReferences.add(made.get())) return memFullErr;
  *attribute = made.release();
  return noErr;
}

OSErr KMListAttributeRefDispose_priv(KMListAttributeRef attribute) {
  // Removal comes first and succeeds once per reference, so a second disposal gets paramErr
  // instead of a second delete.
  if (!attributeReferences.remove(attribute)) return paramErr;
  // The cast restores the type it was made as, which delete needs; only such objects enter the
  // set.
  delete static_cast<AttributeReference*>(attribute);
  return noErr;
}

OSErr KMListAttributeRefClone_priv(KMListAttributeRef from, KMListAttributeRef to) {
  // An atom means something only within its own list, so it is not carried to another.
  if (!from || !to || from->list != to->list) return paramErr;
  to->atom = from->atom;
  return noErr;
}

std::int16_t KMListCountAttributes_priv(KMListElementRef element) {
  if (!element) return 0;
  // Attributes lie directly under the element's atom, not in a separate atom as child elements do.
  return static_cast<std::int16_t>(itemsIn(AtomView(element->list), element->atom, attributes).size());
}

OSErr KMListFindAttributeByIndex_priv(KMListElementRef element, std::int16_t index,
                                      KMListAttributeRef found) {
  if (!element || !found || index == 0) return paramErr;
  const KMAtom atom = KMFindChildByIndex_priv(element->list, element->atom, attributes.item, index, nullptr);
  if (!atom) return listItemNotFound;
  *found = {element->list, atom};
  return noErr;
}

OSErr KMListFindAttributeByName_priv(KMListElementRef element, const char* name, std::int16_t index,
                                     KMListAttributeRef found) {
  if (!element || !name || !found) return paramErr;
  // Found in a local first, so that a failed search leaves `found` as it was.
  KMAtom atom = 0;
  const OSErr error = findNamedItem(element->list, element->atom, attributes, name, index, &atom);
  if (error == noErr) *found = {element->list, atom};
  return error;
}

OSErr KMListFindAttributeParentElement_priv(KMListAttributeRef attribute, KMListElementRef element) {
  if (!attribute || !element) return paramErr;
  // A reference at no attribute has no parent, so the tree is not asked about it.
  const KMAtom parent = attribute->atom ? KMGetAtomParent_priv(attribute->list, attribute->atom) : 0;
  if (parent <= 0) return listItemNotFound;
  *element = {attribute->list, parent};
  return noErr;
}

OSErr KMListGetAttributeIndex_priv(KMListAttributeRef attribute, std::int16_t* index) {
  if (!index) return paramErr;
  *index = 0;
  if (!attribute) return paramErr;
  // A record on the stack receives the parent, among whose attributes itemIndex then looks for
  // this one.
  KMListElement element{};
  const OSErr error = KMListFindAttributeParentElement_priv(attribute, &element);
  if (error == noErr)
    *index = itemIndex(AtomView(attribute->list), element.atom, attributes, attribute->atom);
  return error;
}

OSErr KMListGetAttributeName_priv(KMListAttributeRef attribute, Handle name) {
  return attribute && name ? getItemName(attribute->list, attribute->atom, attributes, name) : paramErr;
}

OSErr KMListSetAttributeName_priv(KMListAttributeRef attribute, const char* name) {
  // Refuses references that stand at no attribute, such as new ones or those whose attribute was
  // deleted.
  if (!attribute || !attribute->atom || !name) return paramErr;
  return setItemName(attribute->list, attribute->atom, attributes, name);
}

OSErr KMListInsertNewAttribute_priv(KMListElementRef element, const char* name, std::int16_t index,
                                    KMListAttributeRef made) {
  if (!element) return paramErr;
  KMAtom atom = 0;
  // The name is not checked here, so a null one reaches insertItem.
  const OSErr error = insertItem(element->list, element->atom, attributes, name, index, &atom);
  if (error == noErr && made) *made = {element->list, atom};
  return error;
}

OSErr KMListDeleteAttribute_priv(KMListAttributeRef attribute) {
  if (!attribute) return paramErr;
  const OSErr error = KMRemoveAtom_priv(attribute->list, attribute->atom);
  // The old atom is gone from the list, so the reference must not keep it. Other references to the
  // same attribute are not told.
  if (error == noErr) attribute->atom = 0;
  return error;
}

OSErr KMListGetAttributeTypeAndSize_priv(KMListAttributeRef attribute, OSType* type, std::int32_t* size) {
  if (!attribute) return paramErr;
  getItemTypeAndSize(attribute->list, attribute->atom, attributes, type, size);
  return noErr;
}

OSErr KMListSetAttributeDataAs_priv(KMListAttributeRef attribute, OSType type, std::int32_t size,
                                    const void* data) {
  if (!attribute || !attribute->atom || !data) return paramErr;
  // Only text and float pass. The type is checked before the data is touched, so a wrong one
  // leaves the old value.
  if (const OSErr error = KMListValidateDataType_priv(type); error != noErr) return error;
  return setItemData(attribute->list, attribute->atom, attributes, type, size, data);
}

OSErr KMListCopyAttributeDataToPtr_priv(KMListAttributeRef attribute, bool sizeOrLessOkay,
                                        std::int32_t bufferSize, void* buffer, std::int32_t* actualSize) {
  if (!attribute || !buffer) return paramErr;
  return copyItemData(attribute->list, attribute->atom, attributes, sizeOrLessOkay, bufferSize, buffer,
                      actualSize);
}
