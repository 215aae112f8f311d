// Instances of data-object classes, and the messages that they get.
#include "kinemo/data_objects.h"

#include <cstdarg>
#include <cstring>
#include <memory>
#include <new>

#include "dataobjects/data_object_classes.h"
#include "host/mirel/mirel.h"
#include "host/mirel/object.h"
#include "host/mirel/owned.h"

namespace {

using ClassRecord = KMDataObjectClassRecord;

// What an instance keeps for one class of its chain.
struct Level {
  // Not held level by level: newInstance takes over one hold on the instance's own class, and each
  // class record holds its superclass, so that one hold keeps the whole chain.
  ClassRecord* dataObjectClass;
  std::uint32_t offset, size;  // of its data, from the start of the instance
};

// The levels follow, from the instance's own class to the root, and then their data.
struct Instance : MRObject {
  // The depth of the own class plus one, for example 3 for a class with two above it. It stays 0
  // until newInstance has filled the levels, and finalise takes 0 to mean that there is nothing to
  // undo.
  std::uint32_t levelCount;

  Level* levels() { return reinterpret_cast<Level*>(this + 1); }
  const Level* levels() const { return reinterpret_cast<const Level*>(this + 1); }
  void* data(const Level& level) { return reinterpret_cast<char*>(this) + level.offset; }
  const void* data(const Level& level) const { return reinterpret_cast<const char*>(this) + level.offset; }
  KMDataObject reference() { return reinterpret_cast<KMDataObject>(this); }
};

// For as long as procedures of its classes are called, which may let it go. Nothing for one that is going already.
Owned<Instance*> hold(Instance* instance) {
  // When MRTryRetain fails, the result is empty and lets go of nothing. The callers go on with the
  // plain pointer, so a finalize callback can still send messages to its own object.
  return Owned<Instance*>(MRTryRetain(instance) ? instance : nullptr);
}

// Rounds up so that each class can keep any ordinary type in its data. With an alignment of 16, 20
// becomes 32, 16 stays 16 and 0 stays 0. The arithmetic is 64-bit, so a size near the 32-bit limit
// does not wrap.
constexpr std::uint64_t aligned(std::uint64_t size) {
  constexpr std::uint64_t alignment = alignof(std::max_align_t);
  return (size + alignment - 1) / alignment * alignment;
}

// Runs the finalize callbacks from the instance's own class up to the root, the reverse of the
// order in which create runs. It also runs for an instance whose create failed halfway, so a
// finalize callback can meet data that its own create never filled.
void finalise(void* object) {
  auto* instance = static_cast<Instance*>(object);
  if (instance->levelCount == 0) return;
  ClassRecord* own = instance->levels()[0].dataObjectClass;
  for (std::uint32_t i = 0; i < instance->levelCount; ++i) {
    const Level& level = instance->levels()[i];
    const ClassRecord& c = *level.dataObjectClass;
    if (c.callbacks.finalize) c.callbacks.finalize(instance->reference(), instance->data(level), c.refCon);
  }
  // Comes last because the loop reads callbacks and refCon from the class records, which may go
  // away with this hold.
  letGoOfClass(own);
}

// Two instances are equal only if their chains match level by level and the equal callback of each
// class agrees; one class without that callback makes them unequal. Classes are matched by
// identifier and refCon, not by the address of their record.
bool equal(MRTypeRef a, MRTypeRef b) {
  auto* first = const_cast<Instance*>(static_cast<const Instance*>(a));
  auto* second = const_cast<Instance*>(static_cast<const Instance*>(b));
  if (first->levelCount != second->levelCount) return false;
  const Owned<Instance*> holds[] = {hold(first), hold(second)};
  for (std::uint32_t i = 0; i < first->levelCount; ++i) {
    const Level &x = first->levels()[i], &y = second->levels()[i];
    const ClassRecord& c = *x.dataObjectClass;
    if (c.id != y.dataObjectClass->id || c.refCon != y.dataObjectClass->refCon || !c.callbacks.equal ||
        !c.callbacks.equal(first->reference(), first->data(x), second->reference(), second->data(y),
                           c.refCon)) {
      return false;
    }
  }
  return true;
}

// Only the instance's own class is asked, not those above it. Without a callback the object's
// address serves as the hash.
MRHashCode hash(MRTypeRef object) {
  auto* instance = const_cast<Instance*>(static_cast<const Instance*>(object));
  const Level& own = instance->levels()[0];
  const ClassRecord& c = *own.dataObjectClass;
  if (!c.callbacks.hash) return reinterpret_cast<MRHashCode>(object);
  return c.callbacks.hash(instance->reference(), instance->data(own), c.refCon);
}

MRStringRef copyFormattingDescription(MRTypeRef object, MRDictionaryRef options) {
  auto* instance = const_cast<Instance*>(static_cast<const Instance*>(object));
  const Level& own = instance->levels()[0];
  const ClassRecord& c = *own.dataObjectClass;
  if (!c.callbacks.copyFormattingDescription) return nullptr;
  return c.callbacks.copyFormattingDescription(instance->reference(), instance->data(own), options, c.refCon);
}

MRStringRef copyDebugDescription(MRTypeRef object) {
  auto* instance = const_cast<Instance*>(static_cast<const Instance*>(object));
  const Level& own = instance->levels()[0];
  const ClassRecord& c = *own.dataObjectClass;
  if (c.callbacks.copyDebugDescription) {
    return c.callbacks.copyDebugDescription(instance->reference(), instance->data(own), c.refCon);
  }
  return MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("<KMDataObject %p [%p]>{type = %s}"), object,
                                  static_cast<const void*>(MRGetAllocator(object)), c.name);
}

MRTypeID instanceType() {
  static const MRRuntimeClass description{.name = "KMDataObject",
                                          .init = nullptr,
                                          .copy = nullptr,
                                          .finalize = finalise,
                                          .equal = equal,
                                          .hash = hash,
                                          .copyFormattingDescription = copyFormattingDescription,
                                          .copyDebugDescription = copyDebugDescription};
  static const MRTypeID type = MRRuntimeRegisterClass(&description);
  return type;
}

Instance* instanceOf(KMDataObject object) {
  return MRGetTypeID(object) == instanceType() ? reinterpret_cast<Instance*>(object) : nullptr;
}

// A cleared instance of a class that the caller holds; the hold passes to the instance. `sizeOf` answers how
// much data the class of a level keeps.
template <typename SizeOf>
Instance* newInstance(ClassRecord* own, MRAllocatorRef allocator, SizeOf sizeOf) {
  const std::uint32_t count = own->depth + 1;
  const std::uint64_t start = aligned(sizeof(Instance) + count * sizeof(Level));
  std::uint64_t size = start;
  for (const ClassRecord* c = own; c; c = c->superclass) size += aligned(sizeOf(own->depth - c->depth));
  // The limit keeps the size and each offset within 32 bits. The subtraction is there because
  // MRRuntimeCreateInstance is given the size without the MRObject header.
  auto* instance = size > INT32_MAX
                       ? nullptr
                       : static_cast<Instance*>(MRRuntimeCreateInstance(
                             allocator, instanceType(), static_cast<Size>(size - sizeof(MRObject))));
  // The hold on the class came with the call, so it is given back here, and the callers must not
  // let go of the class again.
  if (!instance) {
    letGoOfClass(own);
    return nullptr;
  }
  std::uint64_t offset = start;
  for (ClassRecord* c = own; c; c = c->superclass) {
    // Depth counts from the root, but levels count from the own class: a class of depth 2 becomes
    // level 0, its superclass of depth 1 level 1, and the root level 2.
    const std::uint32_t level = own->depth - c->depth, levelSize = sizeOf(level);
    instance->levels()[level] = {c, static_cast<std::uint32_t>(offset), levelSize};
    offset += aligned(levelSize);
  }
  instance->levelCount = count;
  return instance;
}

}  // namespace

std::int32_t KMDataObjectCreateInstance(KMDataObject* object, OSType id, MRAllocatorRef allocator,
                                        KMDataObjectPropertyItemSet* items) {
  if (!object) return paramErr;
  *object = nullptr;
  ClassRecord* own = holdLiveClass(id);
  if (!own) return noSuchDataObjectClass;
  // Asked once for each class: the answer may depend on more than the items.
  const std::unique_ptr<std::uint32_t[]> sizes(new (std::nothrow) std::uint32_t[own->depth + 1]);
  if (!sizes) {
    letGoOfClass(own);
    return memFullErr;
  }
  for (const ClassRecord* c = own; c; c = c->superclass) {
    // Kept in an array because newInstance calls sizeOf twice for a level, once for the total and
    // once for the table; two different answers would make the offsets disagree with the block.
    sizes[own->depth - c->depth] = c->callbacks.instanceSize(items, c->refCon);
  }
  Instance* instance = newInstance(own, allocator, [&](std::uint32_t level) { return sizes[level]; });
  if (!instance) return memFullErr;
  // Counts down from the root, so that a class finds the data of those above it already created.
  for (std::uint32_t i = instance->levelCount; i-- > 0;) {
    const Level& level = instance->levels()[i];
    const ClassRecord& c = *level.dataObjectClass;
    if (!c.callbacks.create) continue;
    const std::int32_t error =
        c.callbacks.create(instance->reference(), instance->data(level), items, c.refCon);
    if (error == noErr) continue;
    // Unless a callback has retained the instance, this leads to finalise, which also lets go of
    // the class.
    MRRelease(instance);
    return error;
  }
  *object = instance->reference();
  return noErr;
}

std::int32_t KMDataObjectCopy(KMDataObject* copy, KMDataObject object, MRAllocatorRef allocator) {
  if (copy) *copy = nullptr;
  Instance* source = instanceOf(object);
  if (!copy || !source) return paramErr;
  ClassRecord* own = source->levels()[0].dataObjectClass;
  // An instance can outlive the registration of its class; it still gets messages then, but it
  // cannot be copied.
  if (!holdIfLive(own)) return noSuchDataObjectClass;
  // Unlike create, copy is not optional for a class of the chain. The check comes before the
  // allocation, so that no half-made copy has to be undone.
  for (const ClassRecord* c = own; c; c = c->superclass) {
    if (c->callbacks.copy) continue;
    letGoOfClass(own);
    return paramErr;
  }
  const Owned<Instance*> held = hold(source);
  Instance* made =
      newInstance(own, allocator, [&](std::uint32_t level) { return source->levels()[level].size; });
  if (!made) return memFullErr;
  for (std::uint32_t i = made->levelCount; i-- > 0;) {
    const Level &from = source->levels()[i], &to = made->levels()[i];
    const ClassRecord& c = *to.dataObjectClass;
    const std::int32_t error =
        c.callbacks.copy(object, source->data(from), made->reference(), made->data(to), c.refCon);
    if (error == noErr) continue;
    MRRelease(made);
    return error;
  }
  *copy = made->reference();
  return noErr;
}

OSErr KMDataObjectGetClassID(KMDataObject object, OSType* id) {
  const Instance* instance = instanceOf(object);
  if (!instance) return paramErr;
  if (id) *id = instance->levels()[0].dataObjectClass->id;
  return noErr;
}

bool KMDataObjectIsMemberOfClass(KMDataObject object, OSType id) {
  const Instance* instance = instanceOf(object);
  return instance && instance->levels()[0].dataObjectClass->id == id;
}

bool KMDataObjectIsKindOfClass(KMDataObject object, OSType id) {
  const Instance* instance = instanceOf(object);
  for (std::uint32_t i = 0; instance && i < instance->levelCount; ++i) {
    if (instance->levels()[i].dataObjectClass->id == id) return true;
  }
  return false;
}

// Gives the data of the own class only, not of those above it. The pointer leads into the instance
// without holding it, so it is good only as long as the instance lives.
OSErr KMDataObjectGetDataPtr(KMDataObject object, void** data) {
  Instance* instance = instanceOf(object);
  if (!instance || !data) return paramErr;
  *data = instance->data(instance->levels()[0]);
  return noErr;
}

// --- Messages

namespace {

// Asks the classes from this level on, as long as they pass the message up.
std::int32_t deliver(Instance* instance, std::uint32_t firstLevel, OSType messageClass, OSType id,
                     void* parameters) {
  const Owned<Instance*> held = hold(instance);
  // One flag serves the whole walk and starts as false: the next class is asked only after an
  // answer of noSuchProperty with the flag set. Another result, noErr included, ends the walk at
  // once.
  bool passUp = false;
  for (std::uint32_t i = firstLevel; i < instance->levelCount; ++i) {
    const Level& level = instance->levels()[i];
    const ClassRecord& c = *level.dataObjectClass;
    if (c.callbacks.dispatch) {
      const std::int32_t result = c.callbacks.dispatch(instance->reference(), instance->data(level),
                                                       messageClass, id, parameters, &passUp, c.refCon);
      if (result != noSuchProperty) return result;
    }
    if (!passUp) break;
  }
  return noSuchProperty;
}

std::int32_t sendProperties(KMDataObject object, OSType id, KMDataObjectPropertyItemSet* items) {
  return KMDataObjectSendMessage(object, 'prop', id, items);
}

std::int32_t sendProperty(KMDataObject object, OSType id, KMDataObjectPropertyItem* item) {
  KMDataObjectPropertyItemSet items{1, item};
  const std::int32_t result = sendProperties(object, id, &items);
  // An error of the whole message goes before that of the item. If both are noErr but
  // propertyHandled is not set, no class knew the property, and the answer is noSuchProperty.
  if (result != noErr || item->result != noErr) return result != noErr ? result : item->result;
  return item->flags & propertyHandled ? noErr : noSuchProperty;
}

}  // namespace

std::int32_t KMDataObjectSendMessage(KMDataObject object, OSType messageClass, OSType id, void* parameters) {
  Instance* instance = instanceOf(object);
  return instance ? deliver(instance, 0, messageClass, id, parameters) : paramErr;
}

std::int32_t KMDataObjectSendMessageToInstanceOfClass(KMDataObject object, OSType dataObjectClass,
                                                      OSType messageClass, OSType id, void* parameters) {
  Instance* instance = instanceOf(object);
  if (!instance) return paramErr;
  for (std::uint32_t i = 0; i < instance->levelCount; ++i) {
    if (instance->levels()[i].dataObjectClass->id == dataObjectClass) {
      // Classes below the named one are passed over: in a chain A, B, C from the own class to the
      // root, naming B asks B first and leaves out A.
      return deliver(instance, i, messageClass, id, parameters);
    }
  }
  return noSuchProperty;
}

std::int32_t KMDataObjectGetPropertiesBulk(KMDataObject object, KMDataObjectPropertyItemSet* items) {
  return sendProperties(object, 'get ', items);
}
std::int32_t KMDataObjectSetPropertiesBulk(KMDataObject object, KMDataObjectPropertyItemSet* items) {
  return sendProperties(object, 'set ', items);
}

std::int32_t KMDataObjectGetProperty(KMDataObject object, OSType propertyClass, OSType property, OSType* type,
                                     std::uint32_t size, void* value, std::uint32_t* actualSize) {
  // A type of 0 lets GetDataProperty answer with whatever type it has. After an error the caller's
  // type and actualSize keep their old values.
  KMDataObjectPropertyItem item{propertyClass, property, 0, size, value, noErr, 0};
  const std::int32_t result = sendProperty(object, 'get ', &item);
  if (result != noErr) return result;
  if (type) *type = item.type;
  if (actualSize) *actualSize = item.size;
  return noErr;
}

std::int32_t KMDataObjectSetProperty(KMDataObject object, OSType propertyClass, OSType property, OSType type,
                                     std::uint32_t size, const void* value) {
  KMDataObjectPropertyItem item{propertyClass, property, type, size, const_cast<void*>(value), noErr, 0};
  return sendProperty(object, 'set ', &item);
}

// --- For dispatch procedures

namespace {
// A failed item gets its error but not propertyHandled, so a class that is asked later can still
// answer it and replace the error.
OSErr finish(KMDataObjectPropertyItem* item, OSErr result) {
  item->result = result;
  if (result == noErr) item->flags |= propertyHandled;
  return result;
}
}  // namespace

OSErr GetDataProperty(KMDataObjectPropertyItem* item, OSType type, const void* data, std::uint32_t size,
                      bool) {
  if (!item) return paramErr;
  if (item->flags & propertyHandled) return noErr;
  // Tested before anything is written, so a failed item keeps the type and size that the caller
  // gave. On success the size becomes the real one: 8 bytes of data with room for 16 leave 8.
  if (item->size < size) return finish(item, bufferTooSmall);
  if (item->type != 0 && item->type != type) return finish(item, unsupportedConversion);
  item->type = type;
  item->size = size;
  if (item->value) std::memcpy(item->value, data, size);
  return finish(item, noErr);
}

OSErr SetDataProperty(KMDataObjectPropertyItem* item, void* data, std::uint32_t dataSize, bool,
                      std::int32_t typeCount, ...) {
  if (!item) return paramErr;
  if (item->flags & propertyHandled) return noErr;
  // An empty list of types accepts any type, and so does '****' in the list.
  bool isAllowed = typeCount == 0;
  va_list types;
  va_start(types, typeCount);
  for (std::int32_t i = 0; i < typeCount; ++i) {
    const OSType type = va_arg(types, OSType);
    isAllowed = isAllowed || type == item->type || type == '****';
  }
  va_end(types);
  if (!isAllowed) return finish(item, paramErr);
  // A shorter item is accepted and fills only the first bytes of the data: 4 bytes for a target of
  // 8 leave the last 4 as they were.
  if (item->size > dataSize) return finish(item, bufferTooSmall);
  if (item->size > 0) {
    if (!item->value) return finish(item, paramErr);
    std::memcpy(data, item->value, item->size);
  }
  return finish(item, noErr);
}
