// Lists inside the library: the same operations, which leave the thread's movies error alone. They are
// described in kinemo/lists.h. References may also be records on the stack here, except when disposed of.
#pragma once

#include "kinemo/lists.h"

// Whether it was made by a call, and not yet disposed of.
bool isReference(KMListElementRef element);
bool isReference(KMListAttributeRef attribute);

OSErr KMListNew_priv(KMList* list, const char* name, std::uint32_t flags, KMListElementRef* root);
OSErr KMListDispose_priv(KMList list);
OSErr KMListElementRefNew_priv(KMList list, KMListElementRef* element, std::uint32_t reserved);
OSErr KMListElementRefDispose_priv(KMListElementRef element);
KMList KMListElementRefGetList_priv(KMListElementRef element);
OSErr KMListElementRefClone_priv(KMListElementRef from, KMListElementRef to);
OSErr KMListAttributeRefNew_priv(KMListElementRef element, KMListAttributeRef* attribute);
OSErr KMListAttributeRefDispose_priv(KMListAttributeRef attribute);
OSErr KMListAttributeRefClone_priv(KMListAttributeRef from, KMListAttributeRef to);
OSErr KMListFindRootElement_priv(KMListElementRef element);
OSErr KMListFindParentElement_priv(KMListElementRef element);
std::int16_t KMListCountChildElements_priv(KMListElementRef element);
OSErr KMListFindElementByIndex_priv(KMListElementRef element, std::int16_t index, KMListElementRef found);
OSErr KMListFindElementByName_priv(KMListElementRef element, const char* name, std::int16_t index,
                                   KMListElementRef found);
OSErr KMListFindChildElementByPathName_priv(KMListElementRef element, const char* path,
                                            KMListElementRef found);
OSErr KMListGetElementPathName_priv(KMListElementRef base, KMListElementRef element, bool byIndex,
                                    Handle path);
OSErr KMListGetElementIndex_priv(KMListElementRef element, std::int16_t* index);
OSErr KMListGetElementName_priv(KMListElementRef element, Handle name);
OSErr KMListSetElementName_priv(KMListElementRef element, const char* name);
OSErr KMListInsertNewElement_priv(KMListElementRef parent, const char* name, std::int16_t index,
                                  KMListElementRef made);
OSErr KMListDeleteElement_priv(KMListElementRef element);
OSErr KMListValidateDataType_priv(OSType type);
OSErr KMListGetElementTypeAndSize_priv(KMListElementRef element, OSType* type, std::int32_t* size);
OSErr KMListSetElementDataAs_priv(KMListElementRef element, OSType type, std::int32_t size, const void* data);
OSErr KMListCopyElementDataToPtr_priv(KMListElementRef element, bool sizeOrLessOkay, std::int32_t bufferSize,
                                      void* buffer, std::int32_t* actualSize);
OSErr KMListSetMatchingElementData_priv(KMListElementRef from, KMListElementRef to);
std::int16_t KMListCountAttributes_priv(KMListElementRef element);
OSErr KMListFindAttributeByIndex_priv(KMListElementRef element, std::int16_t index, KMListAttributeRef found);
OSErr KMListFindAttributeByName_priv(KMListElementRef element, const char* name, std::int16_t index,
                                     KMListAttributeRef found);
OSErr KMListFindAttributeParentElement_priv(KMListAttributeRef attribute, KMListElementRef element);
OSErr KMListGetAttributeIndex_priv(KMListAttributeRef attribute, std::int16_t* index);
OSErr KMListGetAttributeName_priv(KMListAttributeRef attribute, Handle name);
OSErr KMListSetAttributeName_priv(KMListAttributeRef attribute, const char* name);
OSErr KMListInsertNewAttribute_priv(KMListElementRef element, const char* name, std::int16_t index,
                                    KMListAttributeRef made);
OSErr KMListDeleteAttribute_priv(KMListAttributeRef attribute);
OSErr KMListGetAttributeTypeAndSize_priv(KMListAttributeRef attribute, OSType* type, std::int32_t* size);
OSErr KMListSetAttributeDataAs_priv(KMListAttributeRef attribute, OSType type, std::int32_t size,
                                    const void* data);
OSErr KMListCopyAttributeDataToPtr_priv(KMListAttributeRef attribute, bool sizeOrLessOkay,
                                        std::int32_t bufferSize, void* buffer, std::int32_t* actualSize);
OSErr KMListCopySublist_priv(KMListElementRef element, std::int16_t first, std::int16_t last, KMList* copy);
OSErr KMListCutSublist_priv(KMListElementRef element, std::int16_t first, std::int16_t last, KMList* copy);
OSErr KMListDeleteSublist_priv(KMListElementRef element, std::int16_t first, std::int16_t last);
OSErr KMListPasteSublist_priv(KMListElementRef from, KMListElementRef to, std::int16_t index);
OSErr KMListWriteToXML_priv(KMListElementRef element, std::int16_t first, std::int16_t last, Handle xml);
OSErr KMListReadFromXML_priv(std::uint32_t size, const void* xml, KMListElementRef element,
                             std::int16_t index);
