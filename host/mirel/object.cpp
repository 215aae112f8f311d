/*
 * Counts the holds on objects and leaves equality, hashing and description to the procedures of
 * each object's class. The count sits in the object's own header: above zero it is a number of
 * holds, below zero it marks either an object that is not counted or, as `ending`, one that is
 * being finalized. When MRRelease takes the last hold away, end() runs the finalizer and gives the
 * memory back, so the pointer is dead after that.
 */
#include "host/mirel/object.h"

#include <cstdio>
#include <vector>

#include "host/errors.h"
#include "host/mirel/instance.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/text.h"

namespace {

MRObject* head(MRTypeRef object) { return static_cast<MRObject*>(const_cast<void*>(object)); }

const MRRuntimeClass& typeOf(MRTypeRef object) { return *MRRuntimeGetClass(head(object)->type); }

// The finalizer may let go of everything else that holds on to the allocator, so its own hold comes last.
void end(MRObject* object) {
  // The mark is negative, so a retain or release made by the finalizer leaves the count alone and
  // cannot start a second end.
  object->holds.store(ending, std::memory_order_relaxed);
  const MRAllocatorRef allocator = object->allocator;
  if (const auto finalize = typeOf(object).finalize) finalize(object);
  MRAllocatorDeallocate(allocator, object);
  MRRelease(allocator);
}

}  // namespace

MRTypeRef MRRetain(MRTypeRef object) {
  if (object && head(object)->holds.load(std::memory_order_relaxed) >= 0) {
    head(object)->holds.fetch_add(1, std::memory_order_relaxed);
  }
  return object;
}

void MRRelease(MRTypeRef object) {
  if (!object || head(object)->holds.load(std::memory_order_relaxed) < 0) return;
  // fetch_sub returns the count before the change, so 1 means that this was the last hold. The
  // acquire-release order lets the finalizer see what other threads did before they let go.
  if (head(object)->holds.fetch_sub(1, std::memory_order_acq_rel) == 1) end(head(object));
}

bool MRTryRetain(MRTypeRef object) {
  if (!object) return false;
  std::atomic<std::int32_t>& holds = head(object)->holds;
  std::int32_t count = holds.load(std::memory_order_relaxed);
  // A failed exchange loads the present count again. Adding only to a count above zero keeps an
  // object from coming back after its last hold has gone.
  while (count > 0) {
    if (holds.compare_exchange_weak(count, count + 1, std::memory_order_relaxed)) return true;
  }
  return count < 0 && count != ending;
}

MRIndex MRGetRetainCount(MRTypeRef object) {
  if (!object) return 0;
  // Whoever has the last hold sees what the others have done.
  const std::int32_t count = head(object)->holds.load(std::memory_order_acquire);
  if (count == ending) return 0;
  return count < 0 ? INT32_MAX : count;
}

MRTypeID MRGetTypeID(MRTypeRef object) { return object ? head(object)->type : 0; }

MRAllocatorRef MRGetAllocator(MRTypeRef object) { return object ? head(object)->allocator : nullptr; }

bool MREqual(MRTypeRef a, MRTypeRef b) {
  if (a == b) return true;
  if (!a || !b || head(a)->type != head(b)->type) return false;
  const auto equal = typeOf(a).equal;
  return equal && equal(a, b);
}

MRHashCode MRHash(MRTypeRef object) {
  if (!object) return 0;
  const auto hash = typeOf(object).hash;
  // Without a procedure the address is the hash, which agrees with MREqual for a class that has no
  // equal procedure either.
  return hash ? hash(object) : reinterpret_cast<MRHashCode>(object);
}

MRStringRef MRCopyDescription(MRTypeRef object) {
  if (!object) return MRLiteral("(null)");
  const MRRuntimeClass& type = typeOf(object);  // which stays when the object goes in its own procedure
  if (type.copyDebugDescription) {
    if (MRStringRef text = type.copyDebugDescription(object)) return text;
  }
  return MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("<%s %p>"), type.name, object);
}

void MRShow(MRTypeRef object) {
  withoutExceptions([&] {
    const Owned<MRStringRef> text(MRCopyDescription(object));
    if (!text) return;
    const MRRange all{0, MRStringGetLength(text)};
    MRIndex size = 0;
    // With no buffer this call only measures; the next one fills the bytes. The one extra byte is
    // for the line feed.
    MRStringGetBytes(text, all, encodingUTF8, '?', false, nullptr, 0, &size);
    std::vector<char> bytes(static_cast<std::size_t>(size) + 1);
    MRStringGetBytes(text, all, encodingUTF8, '?', false, bytes.data(), size, &size);
    bytes[static_cast<std::size_t>(size)] = '\n';
    std::fwrite(bytes.data(), 1, static_cast<std::size_t>(size) + 1, stderr);
  });
}
