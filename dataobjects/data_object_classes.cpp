/*
 * Keeps the registered data object classes in one linked list and decides how long each record
 * lives. Registering puts a record in the list with one hold; a subclass holds its superclass, and
 * users take holds by id or by record and must let go of them. Unregistering takes the record out
 * and marks it dead, but its memory stays until the last hold is gone. One recursive lock covers
 * all of this, and work by id first tries to register the library's own classes.
 */
#include "dataobjects/data_object_classes.h"

#include <cstring>
#include <new>

#include "host/mirel/mirel.h"
#include "host/mutex.h"
#include "metadata/metadata.h"
#include "objectmodel/data_object_classes.h"

namespace {

RecursiveMutex registry;  // also for the holds and the state of all classes
KMDataObjectClassRecord* classes GUARDED_BY(registry) = nullptr;

// The library's own classes come first, or a client could take their identifiers; while they are registered,
// their calls come here again. When there is no memory for them, the next call tries again.
OSErr initialise() {
  static bool isDone GUARDED_BY(registry) = false;
  const Lock hold(registry);
  if (isDone) return noErr;
  // Set before the work, so that the registrations below, which come back here on the same thread,
  // return at once instead of starting over. Other threads wait at the lock.
  isDone = true;
  OSErr error = RegisterFixedSizeTypes();
  for (const auto registerClass :
       {registerMetaDataClass, KMRegisterMovieDataObject, KMRegisterImageDataObject}) {
    if (error == noErr) error = registerClass();
    if (error == dataObjectClassExists) error = noErr;  // from an earlier try
  }
  isDone = error == noErr;
  return error;
}

KMDataObjectClassRecord* find(OSType id) REQUIRES(registry) {
  for (KMDataObjectClassRecord* c = classes; c; c = c->next) {
    if (c->id == id) return c;
  }
  return nullptr;
}

// Once a superclass is unregistered, its subclasses stay in the list but can no longer be held.
bool isLive(const KMDataObjectClassRecord* c) {
  for (; c; c = c->superclass) {
    if (c->isDead) return false;
  }
  return true;
}

}  // namespace

KMDataObjectClassRecord* holdLiveClass(OSType id) {
  initialise();
  const Lock hold(registry);
  KMDataObjectClassRecord* found = find(id);
  return found && holdIfLive(found) ? found : nullptr;
}

// The class must not be null, for which isLive answers true, and its record must still exist when
// the lock is taken.
bool holdIfLive(KMDataObjectClassRecord* c) {
  const Lock hold(registry);
  if (!isLive(c)) return false;
  ++c->holds;
  return true;
}

void letGoOfClass(KMDataObjectClassRecord* c) {
  const Lock hold(registry);
  // Freeing a record also ends its hold on its superclass, in the next pass, so a whole chain can
  // go. Superclass and allocator are read before the memory is given back.
  while (c && --c->holds == 0) {
    KMDataObjectClassRecord* superclass = c->superclass;
    MRAllocatorRef allocator = c->allocator;
    c->self = Word();
    MRAllocatorDeallocate(allocator, c);
    MRRelease(allocator);
    c = superclass;
  }
}

OSErr KMDataObjectRegisterClass(KMDataObjectClass* result, MRAllocatorRef allocator, OSType superclassID,
                                OSType id, const char* name, std::uint32_t nameLength, std::uint32_t flags,
                                const KMDataObjectClassCallbacks* callbacks, Word refCon) {
  if (!result || !id || !callbacks || !callbacks->instanceSize) return paramErr;
  if (const OSErr error = initialise()) return error;
  const Lock hold(registry);
  if (find(id)) return dataObjectClassExists;
  // This hold passes to the new record; it is given back here only when there is no memory.
  KMDataObjectClassRecord* superclass = superclassID ? holdLiveClass(superclassID) : nullptr;
  if (superclassID && !superclass) return noSuchDataObjectClass;

  if (!allocator) allocator = MRAllocatorGetDefault();
  if (!name) nameLength = 0;
  // The name is copied right behind the record, with a closing zero, so one deallocation frees
  // both.
  const Size size = static_cast<Size>(sizeof(KMDataObjectClassRecord)) + nameLength + 1;
  void* memory = MRAllocatorAllocate(allocator, size, 0);
  if (!memory) {
    letGoOfClass(superclass);
    return memFullErr;
  }
  auto* made = new (memory) KMDataObjectClassRecord{};
  char* ownName = reinterpret_cast<char*>(made + 1);
  if (nameLength > 0) std::memcpy(ownName, name, nameLength);
  ownName[nameLength] = 0;
  made->self = made;
  made->allocator = MRRetain(allocator);
  // The hold of the registration itself, which KMDataObjectUnregisterClass ends.
  made->holds = 1;
  made->id = id;
  made->depth = superclass ? superclass->depth + 1 : 0;
  made->superclass = superclass;
  made->callbacks = *callbacks;
  made->refCon = refCon;
  made->flags = flags & ~1u;
  made->name = ownName;
  made->next = classes;
  classes = made;
  *result = made;
  return noErr;
}

OSErr KMDataObjectUnregisterClass(KMDataObjectClass c) {
  if (!c) return paramErr;
  const Lock hold(registry);
  KMDataObjectClassRecord** place = &classes;
  while (*place && *place != c) place = &(*place)->next;
  // Only what is in the list is looked at: a class that is not may be gone.
  if (!*place) return noSuchDataObjectClass;
  *place = c->next;
  c->isDead = true;
  letGoOfClass(c);
  return noErr;
}

OSErr KMDataObjectGetSuperclassID(OSType id, OSType* superclass) {
  initialise();
  const Lock hold(registry);
  const KMDataObjectClassRecord* found = find(id);
  if (!found) return noSuchDataObjectClass;
  // The superclass may be unregistered by now, but the subclass's hold keeps its record readable.
  if (superclass) *superclass = found->superclass ? found->superclass->id : 0;
  return noErr;
}
