/*
 * Gives clients lists and lets them walk, read and change these through references to elements and
 * attributes. Calls that work on references pass through enterWithReferences, which looks for ones
 * that are gone before enter runs the operation. Making a list or an element reference, disposing,
 * and checking a data type go straight to enter. Many results come back through a reference that
 * the client made beforehand, so KMListElementRefNew or KMListAttributeRefNew comes before the
 * calls that find something.
 */
#include "kinemo/lists.h"

#include "entry/enter.h"
#include "foundation/list.h"

namespace {

// Takes whatever is not itself a reference, such as numbers, names and result pointers. For the
// two reference types the overloads below match equally well and win because they are not
// templates.
bool isGone(const auto&) { return false; }
// Null does not count as gone: it goes on unchanged, and the operation gives its answer for none.
bool isGone(KMListElementRef element) { return element && !isReference(element); }
bool isGone(KMListAttributeRef attribute) { return attribute && !isReference(attribute); }

// The same choice of overloads as for isGone: other arguments come back as they were, and only the
// two reference types turn into null.
auto withoutReference(auto argument) { return argument; }
KMListElementRef withoutReference(KMListElementRef) { return nullptr; }
KMListAttributeRef withoutReference(KMListAttributeRef) { return nullptr; }

// After a reference that was disposed of, none is given on: so the call answers that it needs one.
template <typename Result, typename... Parameters>
Result enterWithReferences(Result (*operation)(Parameters...), Parameters... arguments) {
  // One gone reference empties them all. With a gone from and a live to, KMListElementRefClone's
  // operation gets null twice, so it cannot act on the live one alone. The other arguments keep
  // their values. Parameters is deduced from the operation and from the arguments, so an entry
  // point must pass exactly the types its operation declares.
  if ((isGone(arguments) || ...)) return enter(operation, withoutReference(arguments)...);
  return enter(operation, arguments...);
}

}  // namespace

// The root comes back through a pointer to a reference, so there is nothing to check yet.
OSErr KMListNew(KMList* list, const char* name, std::uint32_t flags, KMListElementRef* root) {
  return enter(KMListNew_priv, list, name, flags, root);
}
OSErr KMListDispose(KMList list) { return enter(KMListDispose_priv, list); }
OSErr KMListElementRefNew(KMList list, KMListElementRef* element, std::uint32_t reserved) {
  return enter(KMListElementRefNew_priv, list, element, reserved);
}
// Goes straight to enter, so a gone reference arrives as the client gave it and is not turned into
// null. The operation itself has to cope with a second disposal.
OSErr KMListElementRefDispose(KMListElementRef element) {
  return enter(KMListElementRefDispose_priv, element);
}
KMList KMListElementRefGetList(KMListElementRef element) {
  return enterWithReferences(KMListElementRefGetList_priv, element);
}
OSErr KMListElementRefClone(KMListElementRef from, KMListElementRef to) {
  return enterWithReferences(KMListElementRefClone_priv, from, to);
}
// Only the element is checked. The attribute is a pointer to a reference, which takes the general
// isGone, so its old content does not matter here.
OSErr KMListAttributeRefNew(KMListElementRef element, KMListAttributeRef* attribute) {
  return enterWithReferences(KMListAttributeRefNew_priv, element, attribute);
}
OSErr KMListAttributeRefDispose(KMListAttributeRef attribute) {
  return enter(KMListAttributeRefDispose_priv, attribute);
}
OSErr KMListAttributeRefClone(KMListAttributeRef from, KMListAttributeRef to) {
  return enterWithReferences(KMListAttributeRefClone_priv, from, to);
}
// No second reference is passed for the result, and the answer is only an error. The same holds
// for KMListFindParentElement. A client that still needs its old place clones the reference first.
OSErr KMListFindRootElement(KMListElementRef element) {
  return enterWithReferences(KMListFindRootElement_priv, element);
}
OSErr KMListFindParentElement(KMListElementRef element) {
  return enterWithReferences(KMListFindParentElement_priv, element);
}
// A count cannot carry an error code. If memory runs short, only the movies error tells.
std::int16_t KMListCountChildElements(KMListElementRef element) {
  return enterWithReferences(KMListCountChildElements_priv, element);
}
// The result reference is passed by value, so it is checked like the one searched from. If found
// is gone, element is emptied as well and no search starts from it.
OSErr KMListFindElementByIndex(KMListElementRef element, std::int16_t index, KMListElementRef found) {
  return enterWithReferences(KMListFindElementByIndex_priv, element, index, found);
}
OSErr KMListFindElementByName(KMListElementRef element, const char* name, std::int16_t index,
                              KMListElementRef found) {
  return enterWithReferences(KMListFindElementByName_priv, element, name, index, found);
}
OSErr KMListFindChildElementByPathName(KMListElementRef element, const char* path, KMListElementRef found) {
  return enterWithReferences(KMListFindChildElementByPathName_priv, element, path, found);
}
// Emptying both references matters here: a gone base does not turn into a call that merely has no
// base.
OSErr KMListGetElementPathName(KMListElementRef base, KMListElementRef element, bool byIndex, Handle path) {
  return enterWithReferences(KMListGetElementPathName_priv, base, element, byIndex, path);
}
OSErr KMListGetElementIndex(KMListElementRef element, std::int16_t* index) {
  return enterWithReferences(KMListGetElementIndex_priv, element, index);
}
OSErr KMListGetElementName(KMListElementRef element, Handle name) {
  return enterWithReferences(KMListGetElementName_priv, element, name);
}
OSErr KMListSetElementName(KMListElementRef element, const char* name) {
  return enterWithReferences(KMListSetElementName_priv, element, name);
}
// The reference for the new element has to exist before the call. If made is gone, parent reaches
// the operation as null too, so nothing is inserted under it.
OSErr KMListInsertNewElement(KMListElementRef parent, const char* name, std::int16_t index,
                             KMListElementRef made) {
  return enterWithReferences(KMListInsertNewElement_priv, parent, name, index, made);
}
OSErr KMListDeleteElement(KMListElementRef element) {
  return enterWithReferences(KMListDeleteElement_priv, element);
}
// Takes a type and no reference, so plain enter is enough.
OSErr KMListValidateDataType(OSType type) { return enter(KMListValidateDataType_priv, type); }
OSErr KMListGetElementTypeAndSize(KMListElementRef element, OSType* type, std::int32_t* size) {
  return enterWithReferences(KMListGetElementTypeAndSize_priv, element, type, size);
}
OSErr KMListSetElementDataAs(KMListElementRef element, OSType type, std::int32_t size, const void* data) {
  return enterWithReferences(KMListSetElementDataAs_priv, element, type, size, data);
}
// The buffer, its size and actualSize go on even when the element is gone, since only references
// are emptied.
OSErr KMListCopyElementDataToPtr(KMListElementRef element, bool sizeOrLessOkay, std::int32_t bufferSize,
                                 void* buffer, std::int32_t* actualSize) {
  return enterWithReferences(KMListCopyElementDataToPtr_priv, element, sizeOrLessOkay, bufferSize, buffer,
                             actualSize);
}
OSErr KMListSetMatchingElementData(KMListElementRef from, KMListElementRef to) {
  return enterWithReferences(KMListSetMatchingElementData_priv, from, to);
}
std::int16_t KMListCountAttributes(KMListElementRef element) {
  return enterWithReferences(KMListCountAttributes_priv, element);
}
OSErr KMListFindAttributeByIndex(KMListElementRef element, std::int16_t index, KMListAttributeRef found) {
  return enterWithReferences(KMListFindAttributeByIndex_priv, element, index, found);
}
OSErr KMListFindAttributeByName(KMListElementRef element, const char* name, std::int16_t index,
                                KMListAttributeRef found) {
  return enterWithReferences(KMListFindAttributeByName_priv, element, name, index, found);
}
// The two kinds of reference are mixed here. Each is tested by its own overload, and either one
// being gone empties both.
OSErr KMListFindAttributeParentElement(KMListAttributeRef attribute, KMListElementRef element) {
  return enterWithReferences(KMListFindAttributeParentElement_priv, attribute, element);
}
OSErr KMListGetAttributeIndex(KMListAttributeRef attribute, std::int16_t* index) {
  return enterWithReferences(KMListGetAttributeIndex_priv, attribute, index);
}
OSErr KMListGetAttributeName(KMListAttributeRef attribute, Handle name) {
  return enterWithReferences(KMListGetAttributeName_priv, attribute, name);
}
OSErr KMListSetAttributeName(KMListAttributeRef attribute, const char* name) {
  return enterWithReferences(KMListSetAttributeName_priv, attribute, name);
}
// The parent is an element and the result an attribute reference, so both overloads of isGone take
// part.
OSErr KMListInsertNewAttribute(KMListElementRef element, const char* name, std::int16_t index,
                               KMListAttributeRef made) {
  return enterWithReferences(KMListInsertNewAttribute_priv, element, name, index, made);
}
OSErr KMListDeleteAttribute(KMListAttributeRef attribute) {
  return enterWithReferences(KMListDeleteAttribute_priv, attribute);
}
OSErr KMListGetAttributeTypeAndSize(KMListAttributeRef attribute, OSType* type, std::int32_t* size) {
  return enterWithReferences(KMListGetAttributeTypeAndSize_priv, attribute, type, size);
}
OSErr KMListSetAttributeDataAs(KMListAttributeRef attribute, OSType type, std::int32_t size,
                               const void* data) {
  return enterWithReferences(KMListSetAttributeDataAs_priv, attribute, type, size, data);
}
OSErr KMListCopyAttributeDataToPtr(KMListAttributeRef attribute, bool sizeOrLessOkay, std::int32_t bufferSize,
                                   void* buffer, std::int32_t* actualSize) {
  return enterWithReferences(KMListCopyAttributeDataToPtr_priv, attribute, sizeOrLessOkay, bufferSize, buffer,
                             actualSize);
}
// The copy is a whole KMList written through a pointer, so it needs no reference made beforehand.
// KMListCutSublist gives its list back in the same way.
OSErr KMListCopySublist(KMListElementRef element, std::int16_t first, std::int16_t last, KMList* copy) {
  return enterWithReferences(KMListCopySublist_priv, element, first, last, copy);
}
OSErr KMListCutSublist(KMListElementRef element, std::int16_t first, std::int16_t last, KMList* copy) {
  return enterWithReferences(KMListCutSublist_priv, element, first, last, copy);
}
OSErr KMListDeleteSublist(KMListElementRef element, std::int16_t first, std::int16_t last) {
  return enterWithReferences(KMListDeleteSublist_priv, element, first, last);
}
// Source and target are both checked before the operation starts, so a gone target cannot lead to
// half a paste.
OSErr KMListPasteSublist(KMListElementRef from, KMListElementRef to, std::int16_t index) {
  return enterWithReferences(KMListPasteSublist_priv, from, to, index);
}
OSErr KMListWriteToXML(KMListElementRef element, std::int16_t first, std::int16_t last, Handle xml) {
  return enterWithReferences(KMListWriteToXML_priv, element, first, last, xml);
}
// The reference stands third here. Its place does not matter, because every argument is tested by
// its type.
OSErr KMListReadFromXML(std::uint32_t size, const void* xml, KMListElementRef element, std::int16_t index) {
  return enterWithReferences(KMListReadFromXML_priv, size, xml, element, index);
}
