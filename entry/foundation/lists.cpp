#include "kinemo/lists.h"

#include "entry/enter.h"
#include "foundation/list.h"

OSErr KMListNew(KMList* list, const char* name, std::uint32_t flags, KMListElementRef* root) {
  return enter(KMListNew_priv, list, name, flags, root);
}
OSErr KMListDispose(KMList list) { return enter(KMListDispose_priv, list); }
OSErr KMListElementRefNew(KMList list, KMListElementRef* element, std::uint32_t reserved) {
  return enter(KMListElementRefNew_priv, list, element, reserved);
}
OSErr KMListElementRefDispose(KMListElementRef element) {
  return enter(KMListElementRefDispose_priv, element);
}
KMList KMListElementRefGetList(KMListElementRef element) {
  return enter(KMListElementRefGetList_priv, element);
}
OSErr KMListElementRefClone(KMListElementRef from, KMListElementRef to) {
  return enter(KMListElementRefClone_priv, from, to);
}
OSErr KMListAttributeRefNew(KMListElementRef element, KMListAttributeRef* attribute) {
  return enter(KMListAttributeRefNew_priv, element, attribute);
}
OSErr KMListAttributeRefDispose(KMListAttributeRef attribute) {
  return enter(KMListAttributeRefDispose_priv, attribute);
}
OSErr KMListAttributeRefClone(KMListAttributeRef from, KMListAttributeRef to) {
  return enter(KMListAttributeRefClone_priv, from, to);
}
OSErr KMListFindRootElement(KMListElementRef element) { return enter(KMListFindRootElement_priv, element); }
OSErr KMListFindParentElement(KMListElementRef element) {
  return enter(KMListFindParentElement_priv, element);
}
std::int16_t KMListCountChildElements(KMListElementRef element) {
  return enter(KMListCountChildElements_priv, element);
}
OSErr KMListFindElementByIndex(KMListElementRef element, std::int16_t index, KMListElementRef found) {
  return enter(KMListFindElementByIndex_priv, element, index, found);
}
OSErr KMListFindElementByName(KMListElementRef element, const char* name, std::int16_t index,
                              KMListElementRef found) {
  return enter(KMListFindElementByName_priv, element, name, index, found);
}
OSErr KMListFindChildElementByPathName(KMListElementRef element, const char* path, KMListElementRef found) {
  return enter(KMListFindChildElementByPathName_priv, element, path, found);
}
OSErr KMListGetElementPathName(KMListElementRef base, KMListElementRef element, bool byIndex, Handle path) {
  return enter(KMListGetElementPathName_priv, base, element, byIndex, path);
}
OSErr KMListGetElementIndex(KMListElementRef element, std::int16_t* index) {
  return enter(KMListGetElementIndex_priv, element, index);
}
OSErr KMListGetElementName(KMListElementRef element, Handle name) {
  return enter(KMListGetElementName_priv, element, name);
}
OSErr KMListSetElementName(KMListElementRef element, const char* name) {
  return enter(KMListSetElementName_priv, element, name);
}
OSErr KMListInsertNewElement(KMListElementRef parent, const char* name, std::int16_t index,
                             KMListElementRef made) {
  return enter(KMListInsertNewElement_priv, parent, name, index, made);
}
OSErr KMListDeleteElement(KMListElementRef element) { return enter(KMListDeleteElement_priv, element); }
OSErr KMListValidateDataType(OSType type) { return enter(KMListValidateDataType_priv, type); }
OSErr KMListGetElementTypeAndSize(KMListElementRef element, OSType* type, std::int32_t* size) {
  return enter(KMListGetElementTypeAndSize_priv, element, type, size);
}
OSErr KMListSetElementDataAs(KMListElementRef element, OSType type, std::int32_t size, const void* data) {
  return enter(KMListSetElementDataAs_priv, element, type, size, data);
}
OSErr KMListCopyElementDataToPtr(KMListElementRef element, bool sizeOrLessOkay, std::int32_t bufferSize,
                                 void* buffer, std::int32_t* actualSize) {
  return enter(KMListCopyElementDataToPtr_priv, element, sizeOrLessOkay, bufferSize, buffer, actualSize);
}
OSErr KMListSetMatchingElementData(KMListElementRef from, KMListElementRef to) {
  return enter(KMListSetMatchingElementData_priv, from, to);
}
std::int16_t KMListCountAttributes(KMListElementRef element) {
  return enter(KMListCountAttributes_priv, element);
}
OSErr KMListFindAttributeByIndex(KMListElementRef element, std::int16_t index, KMListAttributeRef found) {
  return enter(KMListFindAttributeByIndex_priv, element, index, found);
}
OSErr KMListFindAttributeByName(KMListElementRef element, const char* name, std::int16_t index,
                                KMListAttributeRef found) {
  return enter(KMListFindAttributeByName_priv, element, name, index, found);
}
OSErr KMListFindAttributeParentElement(KMListAttributeRef attribute, KMListElementRef element) {
  return enter(KMListFindAttributeParentElement_priv, attribute, element);
}
OSErr KMListGetAttributeIndex(KMListAttributeRef attribute, std::int16_t* index) {
  return enter(KMListGetAttributeIndex_priv, attribute, index);
}
OSErr KMListGetAttributeName(KMListAttributeRef attribute, Handle name) {
  return enter(KMListGetAttributeName_priv, attribute, name);
}
OSErr KMListSetAttributeName(KMListAttributeRef attribute, const char* name) {
  return enter(KMListSetAttributeName_priv, attribute, name);
}
OSErr KMListInsertNewAttribute(KMListElementRef element, const char* name, std::int16_t index,
                               KMListAttributeRef made) {
  return enter(KMListInsertNewAttribute_priv, element, name, index, made);
}
OSErr KMListDeleteAttribute(KMListAttributeRef attribute) {
  return enter(KMListDeleteAttribute_priv, attribute);
}
OSErr KMListGetAttributeTypeAndSize(KMListAttributeRef attribute, OSType* type, std::int32_t* size) {
  return enter(KMListGetAttributeTypeAndSize_priv, attribute, type, size);
}
OSErr KMListSetAttributeDataAs(KMListAttributeRef attribute, OSType type, std::int32_t size,
                               const void* data) {
  return enter(KMListSetAttributeDataAs_priv, attribute, type, size, data);
}
OSErr KMListCopyAttributeDataToPtr(KMListAttributeRef attribute, bool sizeOrLessOkay, std::int32_t bufferSize,
                                   void* buffer, std::int32_t* actualSize) {
  return enter(KMListCopyAttributeDataToPtr_priv, attribute, sizeOrLessOkay, bufferSize, buffer, actualSize);
}
OSErr KMListCopySublist(KMListElementRef element, std::int16_t first, std::int16_t last, KMList* copy) {
  return enter(KMListCopySublist_priv, element, first, last, copy);
}
OSErr KMListCutSublist(KMListElementRef element, std::int16_t first, std::int16_t last, KMList* copy) {
  return enter(KMListCutSublist_priv, element, first, last, copy);
}
OSErr KMListDeleteSublist(KMListElementRef element, std::int16_t first, std::int16_t last) {
  return enter(KMListDeleteSublist_priv, element, first, last);
}
OSErr KMListPasteSublist(KMListElementRef from, KMListElementRef to, std::int16_t index) {
  return enter(KMListPasteSublist_priv, from, to, index);
}
OSErr KMListWriteToXML(KMListElementRef element, std::int16_t first, std::int16_t last, Handle xml) {
  return enter(KMListWriteToXML_priv, element, first, last, xml);
}
OSErr KMListReadFromXML(std::uint32_t size, const void* xml, KMListElementRef element, std::int16_t index) {
  return enter(KMListReadFromXML_priv, size, xml, element, index);
}
