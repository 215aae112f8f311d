/*
 * Links the element procedures of collections to objects counted by the runtime, and writes an
 * element into a description, by its address if its procedures have no text for it.
 */
#include "host/mirel/elements.h"

#include "host/mirel/collection.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"

namespace {
const void* retain(MRAllocatorRef, const void* element) { return MRRetain(element); }
void release(MRAllocatorRef, const void* element) { MRRelease(element); }
MRStringRef describe(MRAllocatorRef, const void* element) { return MRCopyDescription(element); }
bool equal(MRAllocatorRef, const void* a, const void* b) { return MREqual(a, b); }
MRHashCode hash(MRAllocatorRef, const void* element) { return MRHash(element); }
}  // namespace

// Set by position, so the order must follow the fields of MRElementProcedures.
constinit const MRElementProcedures kMRObjectElements{retain, release, describe, equal, hash};

void Elements::describe(const void* element, TextBuilder& text) const {
  const Owned<MRStringRef> own(procedures.copyDescription
                                   ? procedures.copyDescription(allocator, element)
                                   : MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("%p"), element));
  // copyDescription may answer null; then nothing is added.
  if (own) text.add(own.get()->view());
}
