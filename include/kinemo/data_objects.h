// Data objects: instances of classes that are registered by name while the program runs.
//
// A class has a four-character identifier, a set of procedures and at most one superclass. An instance is a
// core object, retained and released like all of them, with one area of data for each class from its own up
// to the root. A message goes to its own class first, and on to the superclass when that one passes it on.
//
// Classes may be registered and instances made on any thread; an instance belongs to one thread at a time.
#pragma once

#include "host/mirel/object.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

using KMDataObject = struct OpaqueKMDataObject*;
using KMDataObjectClass = struct KMDataObjectClassRecord*;

// One property to read or to set.
struct KMDataObjectPropertyItem {
  OSType propertyClass, property;
  OSType type;         // when reading, 0 for any; receives the type that was delivered
  std::uint32_t size;  // of the value, or of the room for it
  void* value;
  OSErr result;         // what became of this item
  std::uint16_t flags;  // propertyHandled
};
inline constexpr std::uint16_t propertyHandled = 1;  // a class knew the property

// Properties are read and set by messages of class 'prop', 'get ' and 'set ', with such a set as parameters.
struct KMDataObjectPropertyItemSet {
  std::uint32_t count;
  KMDataObjectPropertyItem* items;
};

// The procedures of a class. Each gets the class's own data in the instance and, last, the reference constant
// with which the class was registered. All but `instanceSize` may be NULL.
struct KMDataObjectClassCallbacks {
  Word version;

  // Fills the data, which is cleared, from the root class down. An error ends the making of the instance.
  std::int32_t (*create)(KMDataObject object, void* data, KMDataObjectPropertyItemSet* items, Word refCon);

  // Lets go of what the data holds, from the instance's class up; after an error of a `create` procedure it
  // is called for all classes, also for those whose data is still cleared.
  void (*finalize)(KMDataObject object, void* data, Word refCon);

  // Without them instances cannot be copied, and are equal only to themselves.
  std::int32_t (*copy)(KMDataObject source, const void* sourceData, KMDataObject copy, void* data,
                       Word refCon);
  bool (*equal)(KMDataObject object, const void* data, KMDataObject other, const void* otherData,
                Word refCon);

  MRHashCode (*hash)(KMDataObject object, const void* data, Word refCon);
  MRStringRef (*copyFormattingDescription)(KMDataObject object, const void* data, MRDictionaryRef options,
                                           Word refCon);
  MRStringRef (*copyDebugDescription)(KMDataObject object, const void* data, Word refCon);

  // How many bytes of data an instance that is made with these items needs.
  std::uint32_t (*instanceSize)(KMDataObjectPropertyItemSet* items, Word refCon);

  // Answers a message. `noSuchProperty` together with `*passUp = true` hands it to the superclass; any other
  // answer is the sender's. Once set, `passUp` stays set. Without the procedure a class answers nothing and hands
  // on nothing, unless one below it has set `passUp`: its instances have no properties.
  std::int32_t (*dispatch)(KMDataObject object, void* data, OSType messageClass, OSType id, void* parameters,
                           bool* passUp, Word refCon);
};

inline constexpr OSErr noSuchDataObjectClass = -3030;
inline constexpr OSErr dataObjectClassExists = -3031;

extern "C" {

// ---- Classes

// `superclass` is 0 for a root class. The callbacks and the name, which needs no closing zero, are copied.
OSErr KMDataObjectRegisterClass(KMDataObjectClass* result, MRAllocatorRef allocator, OSType superclass,
                                OSType id, const char* name, std::uint32_t nameLength, std::uint32_t flags,
                                const KMDataObjectClassCallbacks* callbacks, Word refCon);

// The identifier is free again at once. Instances that there are go on working.
OSErr KMDataObjectUnregisterClass(KMDataObjectClass dataObjectClass);

OSErr KMDataObjectGetSuperclassID(OSType id, OSType* superclass);

// ---- Instances

// `items` are initial values, for the procedures of the class, and may be NULL. After an error the answer is
// NULL.
std::int32_t KMDataObjectCreateInstance(KMDataObject* object, OSType id, MRAllocatorRef allocator,
                                        KMDataObjectPropertyItemSet* items);
// paramErr when a class of the instance has no `copy`.
std::int32_t KMDataObjectCopy(KMDataObject* copy, KMDataObject object, MRAllocatorRef allocator);

OSErr KMDataObjectGetClassID(KMDataObject object, OSType* id);
bool KMDataObjectIsMemberOfClass(KMDataObject object, OSType id);  // of this class itself
bool KMDataObjectIsKindOfClass(KMDataObject object, OSType id);    // ... or of one below it

// The data of the instance's own class.
OSErr KMDataObjectGetDataPtr(KMDataObject object, void** data);

// ---- Messages and properties. noSuchProperty when no class answered.

std::int32_t KMDataObjectSendMessage(KMDataObject object, OSType messageClass, OSType id, void* parameters);
// Begins with this class; those below it are not asked.
std::int32_t KMDataObjectSendMessageToInstanceOfClass(KMDataObject object, OSType dataObjectClass,
                                                      OSType messageClass, OSType id, void* parameters);

// Each item's result and flags say what became of it.
std::int32_t KMDataObjectGetPropertiesBulk(KMDataObject object, KMDataObjectPropertyItemSet* items);
std::int32_t KMDataObjectSetPropertiesBulk(KMDataObject object, KMDataObjectPropertyItemSet* items);

// One property. The answer is its own result: bufferTooSmall, unsupportedConversion for another type than the
// property has, noSuchProperty when no class knows it.
std::int32_t KMDataObjectGetProperty(KMDataObject object, OSType propertyClass, OSType property, OSType* type,
                                     std::uint32_t size, void* value, std::uint32_t* actualSize);
std::int32_t KMDataObjectSetProperty(KMDataObject object, OSType propertyClass, OSType property, OSType type,
                                     std::uint32_t size, const void* value);

// ---- For `dispatch` procedures: a property that is a field of the data. `swap` counts for nothing.

// Answers an item that is being read. bufferTooSmall; unsupportedConversion when another type is wanted.
OSErr GetDataProperty(KMDataObjectPropertyItem* item, OSType type, const void* data, std::uint32_t size,
                      bool swap);

// Puts an item's value into a field, if its type is one of the `typeCount` types that follow; '****' takes
// any, and so does a count of 0. paramErr for another type, bufferTooSmall for a larger value.
OSErr SetDataProperty(KMDataObjectPropertyItem* item, void* data, std::uint32_t dataSize, bool swap,
                      std::int32_t typeCount, ...);

}  // extern "C"
