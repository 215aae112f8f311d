// What arrays and dictionaries share: calling the element procedures.
#pragma once

#include "host/mirel/elements.h"
#include "host/mirel/strings/text.h"

// The procedures of a collection with its allocator. Each of them may change the very collection that it is
// called for, so callers hold no address into it across a call, and look again at what they found before.
struct Elements {
  MRAllocatorRef allocator;
  MRElementProcedures procedures;

  static Elements of(MRAllocatorRef allocator, const MRElementProcedures* procedures) {
    return {allocator, procedures ? *procedures : MRElementProcedures{}};
  }

  const void* retain(const void* element) const {
    return procedures.retain ? procedures.retain(allocator, element) : element;
  }
  void release(const void* element) const {
    if (procedures.release) procedures.release(allocator, element);
  }
  bool equal(const void* a, const void* b) const {
    return procedures.equal ? procedures.equal(allocator, a, b) : a == b;
  }
  MRHashCode hash(const void* element) const {
    if (procedures.hash) return procedures.hash(allocator, element);
    return procedures.equal ? 0 : reinterpret_cast<MRHashCode>(element);
  }
  // A plain word is described by its value.
  void describe(const void* element, TextBuilder& text) const;
};
