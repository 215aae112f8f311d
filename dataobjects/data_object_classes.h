// The classes of data objects that are registered now.
#pragma once

#include "kinemo/data_objects.h"

struct KMDataObjectClassRecord {
  Word self;  // the record's own address
  MRAllocatorRef allocator;
  KMDataObjectClassRecord* next;  // in the list of registered classes, the newest first
  std::uint32_t holds;            // the registration, each direct subclass, each instance
  OSType id;
  std::uint32_t depth;                  // how many classes are above it
  KMDataObjectClassRecord* superclass;  // which it holds
  KMDataObjectClassCallbacks callbacks;
  Word refCon;
  std::uint32_t flags;
  bool isDead;  // unregistered, but still in use
  const char* name;
};

// NULL for an identifier that is not registered, and when a class above it is dead. The answer is held.
KMDataObjectClassRecord* holdLiveClass(OSType id);
// The same for a class of an instance; false when it, or one above it, is dead.
bool holdIfLive(KMDataObjectClassRecord* dataObjectClass);
void letGoOfClass(KMDataObjectClassRecord* dataObjectClass);

// Registers the classes that the library itself brings: rectangles, points, matrices and colours. After an
// error it can be called again.
[[nodiscard]] OSErr RegisterFixedSizeTypes();
