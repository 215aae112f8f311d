// Lists inside the library: the same operations, which leave the thread's movies error alone. They are
// described in kinemo/lists.h. References may also be records on the stack here, except when disposed of.
#pragma once

#include "kinemo/lists.h"

// Whether it was made by a call, and not yet disposed of.
bool isReference(KMListElementRef element);
bool isReference(KMListAttributeRef attribute);

// The name and root may be null. On failure *list is null, and flags of 0 are not stored.
[[nodiscard]] OSErr KMListNew_priv(KMList* list, const char* name, std::uint32_t flags,
                                   KMListElementRef* root);
// References to the list do not go with it; each needs its own disposal.
OSErr KMListDispose_priv(KMList list);
// The new reference stands at the root element. The reserved value is ignored.
[[nodiscard]] OSErr KMListElementRefNew_priv(KMList list, KMListElementRef* element, std::uint32_t reserved);
// paramErr for a record on the stack or a reference already disposed of.
OSErr KMListElementRefDispose_priv(KMListElementRef element);
KMList KMListElementRefGetList_priv(KMListElementRef element);
// Moves `to` where `from` stands; paramErr when they belong to different lists.
[[nodiscard]] OSErr KMListElementRefClone_priv(KMListElementRef from, KMListElementRef to);
// The new reference stands at no attribute until a find, an insertion or a clone gives it one.
[[nodiscard]] OSErr KMListAttributeRefNew_priv(KMListElementRef element, KMListAttributeRef* attribute);
[[nodiscard]] OSErr KMListAttributeRefDispose_priv(KMListAttributeRef attribute);
[[nodiscard]] OSErr KMListAttributeRefClone_priv(KMListAttributeRef from, KMListAttributeRef to);
// Moves the reference itself. When it is at the root already, the result is listItemNotFound and
// it stays there.
[[nodiscard]] OSErr KMListFindRootElement_priv(KMListElementRef element);
// Moves the reference itself, so pass a copy to keep the place.
[[nodiscard]] OSErr KMListFindParentElement_priv(KMListElementRef element);
std::int16_t KMListCountChildElements_priv(KMListElementRef element);
// An index of 0 is paramErr. `found` is written only on success and may be `element` itself, which
// then steps down the tree in place.
[[nodiscard]] OSErr KMListFindElementByIndex_priv(KMListElementRef element, std::int16_t index,
                                                  KMListElementRef found);
[[nodiscard]] OSErr KMListFindElementByName_priv(KMListElementRef element, const char* name,
                                                 std::int16_t index, KMListElementRef found);
[[nodiscard]] OSErr KMListFindChildElementByPathName_priv(KMListElementRef element, const char* path,
                                                          KMListElementRef found);
[[nodiscard]] OSErr KMListGetElementPathName_priv(KMListElementRef base, KMListElementRef element,
                                                  bool byIndex, Handle path);
[[nodiscard]] OSErr KMListGetElementIndex_priv(KMListElementRef element, std::int16_t* index);
[[nodiscard]] OSErr KMListGetElementName_priv(KMListElementRef element, Handle name);
[[nodiscard]] OSErr KMListSetElementName_priv(KMListElementRef element, const char* name);
// `made` may be null, or the parent itself. A parent that holds a value loses it to its first
// child.
[[nodiscard]] OSErr KMListInsertNewElement_priv(KMListElementRef parent, const char* name, std::int16_t index,
                                                KMListElementRef made);
// Afterwards the reference stands at the root.
[[nodiscard]] OSErr KMListDeleteElement_priv(KMListElementRef element);
[[nodiscard]] OSErr KMListValidateDataType_priv(OSType type);
// At least one of type and size must be asked for; the attribute counterpart does not check this.
[[nodiscard]] OSErr KMListGetElementTypeAndSize_priv(KMListElementRef element, OSType* type,
                                                     std::int32_t* size);
[[nodiscard]] OSErr KMListSetElementDataAs_priv(KMListElementRef element, OSType type, std::int32_t size,
                                                const void* data);
// A buffer size of 0 is paramErr here, while the attribute counterpart passes it on.
[[nodiscard]] OSErr KMListCopyElementDataToPtr_priv(KMListElementRef element, bool sizeOrLessOkay,
                                                    std::int32_t bufferSize, void* buffer,
                                                    std::int32_t* actualSize);
[[nodiscard]] OSErr KMListSetMatchingElementData_priv(KMListElementRef from, KMListElementRef to);
// 0 for a null element as well.
std::int16_t KMListCountAttributes_priv(KMListElementRef element);
[[nodiscard]] OSErr KMListFindAttributeByIndex_priv(KMListElementRef element, std::int16_t index,
                                                    KMListAttributeRef found);
[[nodiscard]] OSErr KMListFindAttributeByName_priv(KMListElementRef element, const char* name,
                                                   std::int16_t index, KMListAttributeRef found);
// Writes the parent's list and atom into `element`, whatever it stood at before; the attribute
// reference stays where it is.
[[nodiscard]] OSErr KMListFindAttributeParentElement_priv(KMListAttributeRef attribute,
                                                          KMListElementRef element);
// The index is set to 0 first and stays so when the parent is not found.
[[nodiscard]] OSErr KMListGetAttributeIndex_priv(KMListAttributeRef attribute, std::int16_t* index);
[[nodiscard]] OSErr KMListGetAttributeName_priv(KMListAttributeRef attribute, Handle name);
[[nodiscard]] OSErr KMListSetAttributeName_priv(KMListAttributeRef attribute, const char* name);
// `made` may be null and is written only on success.
[[nodiscard]] OSErr KMListInsertNewAttribute_priv(KMListElementRef element, const char* name,
                                                  std::int16_t index, KMListAttributeRef made);
// Afterwards the reference stands at no attribute, and the calls that set a name or data refuse
// it.
[[nodiscard]] OSErr KMListDeleteAttribute_priv(KMListAttributeRef attribute);
[[nodiscard]] OSErr KMListGetAttributeTypeAndSize_priv(KMListAttributeRef attribute, OSType* type,
                                                       std::int32_t* size);
[[nodiscard]] OSErr KMListSetAttributeDataAs_priv(KMListAttributeRef attribute, OSType type,
                                                  std::int32_t size, const void* data);
[[nodiscard]] OSErr KMListCopyAttributeDataToPtr_priv(KMListAttributeRef attribute, bool sizeOrLessOkay,
                                                      std::int32_t bufferSize, void* buffer,
                                                      std::int32_t* actualSize);
[[nodiscard]] OSErr KMListCopySublist_priv(KMListElementRef element, std::int16_t first, std::int16_t last,
                                           KMList* copy);
[[nodiscard]] OSErr KMListCutSublist_priv(KMListElementRef element, std::int16_t first, std::int16_t last,
                                          KMList* copy);
[[nodiscard]] OSErr KMListDeleteSublist_priv(KMListElementRef element, std::int16_t first, std::int16_t last);
[[nodiscard]] OSErr KMListPasteSublist_priv(KMListElementRef from, KMListElementRef to, std::int16_t index);
[[nodiscard]] OSErr KMListWriteToXML_priv(KMListElementRef element, std::int16_t first, std::int16_t last,
                                          Handle xml);
[[nodiscard]] OSErr KMListReadFromXML_priv(std::uint32_t size, const void* xml, KMListElementRef element,
                                           std::int16_t index);
