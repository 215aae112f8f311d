// The types that there are, and making instances of them.
#include <cstring>

#include "host/errors.h"
#include "host/mirel/instance.h"
#include "host/mutex.h"

namespace {

constexpr MRTypeID mostTypes = 4096;

// Read without a lock: nobody has a type's number before its record is in place.
constinit const MRRuntimeClass* types[mostTypes] = {
    nullptr,       &allocatorClass, &stringClass, &arrayClass, &dictionaryClass, &numberClass,
    &booleanClass, &dataClass,      &dateClass,   &uuidClass,  &localeClass};
// Records are copied here, so the caller's own need not outlive the registration.
constinit MRRuntimeClass registered[mostTypes]{};  // what no type has used costs nothing
constinit MRTypeID typeCount = firstRegisteredType;
Mutex registration;

bool sameRecord(const MRRuntimeClass& a, const MRRuntimeClass& b) {
  return std::strcmp(a.name, b.name) == 0 && a.init == b.init && a.copy == b.copy &&
         a.finalize == b.finalize && a.equal == b.equal && a.hash == b.hash &&
         a.copyFormattingDescription == b.copyFormattingDescription &&
         a.copyDebugDescription == b.copyDebugDescription;
}

}  // namespace

MRTypeID MRRuntimeRegisterClass(const MRRuntimeClass* type) {
  if (!type || !type->name) return 0;
  const Lock lock(registration);
  for (MRTypeID i = firstRegisteredType; i < typeCount; ++i) {
    // Registering an identical record again gives the earlier number instead of using up another
    // place. Built-in types are not compared, as the search starts behind them.
    if (sameRecord(*types[i], *type)) return i;
  }
  // 0 means failure; its place in the table is NULL, so no instance can be made with it.
  if (typeCount == mostTypes) return 0;
  types[typeCount] = &(registered[typeCount] = *type);
  return typeCount++;
}

const MRRuntimeClass* MRRuntimeGetClass(MRTypeID type) { return type < mostTypes ? types[type] : nullptr; }

void* MRRuntimeCreateInstance(MRAllocatorRef allocator, MRTypeID type, Size extraBytes) {
  const MRRuntimeClass* record = MRRuntimeGetClass(type);
  // Checking against the limit less the header keeps the sum below from overflowing.
  if (!record || extraBytes < 0 || extraBytes > PTRDIFF_MAX - Size{sizeof(MRObject)}) return nullptr;
  if (!allocator) allocator = &defaultAllocator;
  const Size size = extraBytes + Size{sizeof(MRObject)};
  void* block = MRAllocatorAllocate(allocator, size, 0);
  if (!block) return nullptr;
  // Whatever follows the header starts as zero, which types without an init procedure can build
  // on.
  std::memset(block, 0, static_cast<std::size_t>(size));
  // The instance holds a reference to its allocator, so that the allocator is still there to take
  // the block back.
  new (block) MRObject{1, type, MRRetain(allocator)};
  const bool isSetUp = !record->init || withoutExceptions([&] {
    record->init(block);
    return true;
  });
  if (isSetUp) return block;
  // The block goes first, because releasing the allocator may end it.
  MRAllocatorDeallocate(allocator, block);
  MRRelease(allocator);
  return nullptr;
}
