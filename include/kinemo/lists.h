// Lists: named elements with attributes and values, as in a small XML document, kept in an atom container.
//
// An element holds child elements or one value, never both: storing a value removes its children, and
// inserting a child removes its value. Values are text ('str ', ended by a zero byte) or a float ('floa').
// The list itself is the root element. Everything is counted from 1.
//
// Elements and attributes are reached through references, which the caller makes and disposes of. A reference
// holds until something that lies before its element in the list changes.
//
// Errors beside those of atoms: listItemNotFound; atomHasChildren: an element with children has no value;
// atomHoldsData: one with a value takes no children; atomIndexInvalid: there are not so many children.
#pragma once

#include "kinemo/types.h"

using KMList = KMAtomContainer;

// The atom is 0 for the root element.
struct KMListElement {
  KMList list;
  KMAtom atom;
};
using KMListElementRef = KMListElement*;

// The atom is 0 while the reference names no attribute.
struct KMListAttribute {
  KMList list;
  KMAtom atom;
};
using KMListAttributeRef = KMListAttribute*;

inline constexpr OSErr listItemNotFound = -2101;  // no such element or attribute

// What a list's elements and attributes hold.
inline constexpr OSType listOfElements = 'list', listText = 'str ', listFloat = 'floa';
inline constexpr OSType emptyElement = 'empt', emptyAttribute = 'amty';

// Flags of a list, for reading and writing XML.
inline constexpr std::uint32_t listKeepsText = 1;  // text between elements becomes elements without a name
inline constexpr std::uint32_t listKeepsWhiteSpace = 2;  // blanks between elements are text as well
inline constexpr std::uint32_t listKeepsPositions = 4;   // remembers where in the XML everything stood

extern "C" {

// --- Lists and references

// `name` may be NULL, and so may `root`, which receives a new reference to the root element.
OSErr KMListNew(KMList* list, const char* name, std::uint32_t flags, KMListElementRef* root);
OSErr KMListDispose(KMList list);

// A new reference to the list's root element. `reserved` is 0.
OSErr KMListElementRefNew(KMList list, KMListElementRef* element, std::uint32_t reserved);
OSErr KMListElementRefDispose(KMListElementRef element);
KMList KMListElementRefGetList(KMListElementRef element);
// Makes `to` name what `from` names. Both must be references into the same list.
OSErr KMListElementRefClone(KMListElementRef from, KMListElementRef to);

// A new reference into the element's list, which names no attribute yet.
OSErr KMListAttributeRefNew(KMListElementRef element, KMListAttributeRef* attribute);
OSErr KMListAttributeRefDispose(KMListAttributeRef attribute);
OSErr KMListAttributeRefClone(KMListAttributeRef from, KMListAttributeRef to);

// --- Finding elements. The answer goes to `found`, an existing reference.

// These two move the reference itself; at the root element both answer listItemNotFound.
OSErr KMListFindRootElement(KMListElementRef element);
OSErr KMListFindParentElement(KMListElementRef element);

std::int16_t KMListCountChildElements(KMListElementRef element);
OSErr KMListFindElementByIndex(KMListElementRef element, std::int16_t index, KMListElementRef found);
// The index-th child of this name. With index 0 the name itself says which: "name[2]".
OSErr KMListFindElementByName(KMListElementRef element, const char* name, std::int16_t index,
                              KMListElementRef found);
// A path leads down through children by name or index: "track.3.name[2]". After an error `found` names the
// last element on the way.
OSErr KMListFindChildElementByPathName(KMListElementRef element, const char* path, KMListElementRef found);
// The path from `base`, or from the root element when that is NULL, as text ended by a zero byte.
OSErr KMListGetElementPathName(KMListElementRef base, KMListElementRef element, bool byIndex, Handle path);

// --- Elements

OSErr KMListGetElementIndex(KMListElementRef element, std::int16_t* index);
// The name with a zero byte behind it; an element without one has an empty name.
OSErr KMListGetElementName(KMListElementRef element, Handle name);
OSErr KMListSetElementName(KMListElementRef element, const char* name);

// Inserts a child before the index-th one, or behind the last for index 0. `name` and `made` may be NULL.
OSErr KMListInsertNewElement(KMListElementRef parent, const char* name, std::int16_t index,
                             KMListElementRef made);
// The reference then names the root element.
OSErr KMListDeleteElement(KMListElementRef element);

// paramErr unless values can have this type.
OSErr KMListValidateDataType(OSType type);
// The size is 0 where there is no value. One of the two addresses may be NULL.
OSErr KMListGetElementTypeAndSize(KMListElementRef element, OSType* type, std::int32_t* size);
OSErr KMListSetElementDataAs(KMListElementRef element, OSType type, std::int32_t size, const void* data);
// As KMCopyAtomDataToPtr. Without a value nothing is copied and the actual size is 0.
OSErr KMListCopyElementDataToPtr(KMListElementRef element, bool sizeOrLessOkay, std::int32_t bufferSize,
                                 void* buffer, std::int32_t* actualSize);
// Gives each element below `to` the value of the one that has the same names above it below `from`, if its
// type allows. Elements without a value give none.
OSErr KMListSetMatchingElementData(KMListElementRef from, KMListElementRef to);

// --- Attributes: as for elements

std::int16_t KMListCountAttributes(KMListElementRef element);
OSErr KMListFindAttributeByIndex(KMListElementRef element, std::int16_t index, KMListAttributeRef found);
OSErr KMListFindAttributeByName(KMListElementRef element, const char* name, std::int16_t index,
                                KMListAttributeRef found);
// listItemNotFound for attributes of the root element.
OSErr KMListFindAttributeParentElement(KMListAttributeRef attribute, KMListElementRef element);
OSErr KMListGetAttributeIndex(KMListAttributeRef attribute, std::int16_t* index);
OSErr KMListGetAttributeName(KMListAttributeRef attribute, Handle name);
OSErr KMListSetAttributeName(KMListAttributeRef attribute, const char* name);
OSErr KMListInsertNewAttribute(KMListElementRef element, const char* name, std::int16_t index,
                               KMListAttributeRef made);
// The reference then names no attribute.
OSErr KMListDeleteAttribute(KMListAttributeRef attribute);
OSErr KMListGetAttributeTypeAndSize(KMListAttributeRef attribute, OSType* type, std::int32_t* size);
OSErr KMListSetAttributeDataAs(KMListAttributeRef attribute, OSType type, std::int32_t size,
                               const void* data);
OSErr KMListCopyAttributeDataToPtr(KMListAttributeRef attribute, bool sizeOrLessOkay, std::int32_t bufferSize,
                                   void* buffer, std::int32_t* actualSize);

// --- Runs of an element's children, from `first` to `last`

// `copy` receives a new list.
OSErr KMListCopySublist(KMListElementRef element, std::int16_t first, std::int16_t last, KMList* copy);
OSErr KMListCutSublist(KMListElementRef element, std::int16_t first, std::int16_t last, KMList* copy);
OSErr KMListDeleteSublist(KMListElementRef element, std::int16_t first, std::int16_t last);
// Copies all children of `from` into `to`, before its index-th child; number of children + 1 appends.
OSErr KMListPasteSublist(KMListElementRef from, KMListElementRef to, std::int16_t index);

// --- XML: a sequence of elements, without a declaration and without one element around them

// Appends the text of the children from `first` to `last` to the handle.
OSErr KMListWriteToXML(KMListElementRef element, std::int16_t first, std::int16_t last, Handle xml);
// Inserts the elements of the text before the index-th child. After an error the list is as it was.
OSErr KMListReadFromXML(std::uint32_t size, const void* xml, KMListElementRef element, std::int16_t index);

}  // extern "C"
