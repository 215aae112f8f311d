/*
 * Keeps reference-counted contexts, each a small table of values under a class and property, with
 * an optional procedure that releases a value when it is replaced or the context ends. Creating a
 * context links it into a global list, from which it can be found by its identifier; finalising
 * unlinks it and then releases its values one by one. A mutex guards the list and the setting of
 * identifiers, but not the tables of values, so callers must keep threads from changing and
 * reading the same table at once.
 */
#include "kinemo/work_context.h"

#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>
#include <vector>

#include "foundation/mutexes.h"
#include "host/errors.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"

namespace {

struct Value {
  OSType propertyClass, property;
  std::uint32_t size;
  KMWorkContextReleaseInfo release;
  char bytes[sizeof(Word)];

  void letGo() const {
    // Without a procedure the bytes are simply dropped, and whatever they refer to stays with the
    // client.
    if (!release.release) return;
    // A reference fills the bytes; a small number lies at their start.
    Word value;
    if (size == sizeof(Word)) {
      std::memcpy(static_cast<void*>(&value), bytes, sizeof value);
    } else if (size == 4) {
      // Goes through a 32-bit number, so the Word gets the value itself and not four bytes
      // followed by whatever lies behind them.
      std::uint32_t number;
      std::memcpy(&number, bytes, sizeof number);
      value = number;
    }
    release.release(value, release.refCon);
  }
};

struct Context : MRObject {
  Context* next;  // in the list of all contexts, the newest first
  KMUUID identifier;
  std::vector<Value> values;
  bool isGoing;

  Value* find(OSType propertyClass, OSType property) {
    for (Value& value : values) {
      if (value.propertyClass == propertyClass && value.property == property) return &value;
    }
    return nullptr;
  }
};

Context* contexts = nullptr;

// Made on first use, which the language guards against two threads at once, and never destroyed,
// so late releases can still lock it.
KMMLMutex* listMutex() {
  static KMMLMutex* mutex = KMMLCreateMutex();
  return mutex;
}

void initialise(void* object) {
  auto* context = static_cast<Context*>(object);
  // The runtime allocates the object and no constructor runs, so the vector is built in place here
  // and destroyed by hand in finalise.
  new (&context->values) std::vector<Value>;
  MutexHold hold(listMutex());
  context->next = contexts;
  contexts = context;
}

void finalise(void* object) {
  auto* context = static_cast<Context*>(object);
  {
    // Out of the list first, so that nobody finds a context that is going.
    MutexHold hold(listMutex());
    // The walk needs no check for the end, since initialise has put each context into the list.
    Context** place = &contexts;
    while (*place != context) place = &(*place)->next;
    *place = context->next;
  }
  // Whoever lets one go may still ask for others.
  context->isGoing = true;
  // The value is blanked before its release runs, so a procedure that looks it up under its old
  // key does not get what is being released. The blank is erased only afterwards. As isGoing makes
  // KMWorkContextSetValue refuse, no procedure can add values and the loop comes to an end.
  for (; !context->values.empty(); context->values.erase(context->values.begin())) {
    const Value first = std::exchange(context->values.front(), Value{});
    first.letGo();
  }
  context->values.~vector();
}

MRStringRef describe(MRTypeRef) { return MRRetain(MRLiteral("[KMWorkContext]")); }

Context* contextOf(KMWorkContext context) { return reinterpret_cast<Context*>(context); }

bool isIdentifier(OSType propertyClass, OSType property) {
  return propertyClass == 'kmim' && property == 'uuid';
}

}  // namespace

MRTypeID KMWorkContextGetTypeID() {
  static const MRRuntimeClass description{
      .name = "KMWorkContext",
      .init = initialise,
      .copy = nullptr,
      .finalize = finalise,
      .equal = nullptr,
      .hash = nullptr,
      .copyFormattingDescription = [](MRTypeRef object, MRDictionaryRef) { return describe(object); },
      .copyDebugDescription = describe};
  static const MRTypeID type = MRRuntimeRegisterClass(&description);
  return type;
}

OSErr KMWorkContextCreate(MRAllocatorRef allocator, KMWorkContext* context) {
  if (!context) return paramErr;
  *context = reinterpret_cast<KMWorkContext>(createInstance<Context>(allocator, KMWorkContextGetTypeID()));
  return *context ? noErr : memFullErr;
}

KMWorkContext KMWorkContextRetain(KMWorkContext context) { return MRRetain(context); }
void KMWorkContextRelease(KMWorkContext context) { MRRelease(context); }

// On success the context takes the value over and will call the release procedure for it once. On
// an error the procedure is not called and the value remains the caller's. The bytes and the
// release info are both copied, so neither needs to outlive the call.
OSErr KMWorkContextSetValue(KMWorkContext reference, OSType propertyClass, OSType property,
                            std::uint32_t size, const void* bytes, const KMWorkContextReleaseInfo* release) {
  if (!reference || (size > 0 && !bytes) || contextOf(reference)->isGoing) return paramErr;
  // Keeps the copy below within the bytes of a Value. With a Word of eight bytes, sizes 0 to 4 and
  // 8 pass, while 6 or 12 are refused.
  if (size > 4 && size != sizeof(Word)) return workContextMismatch;
  Value value{propertyClass, property, size, release ? *release : KMWorkContextReleaseInfo{}, {}};
  if (size > 0) std::memcpy(value.bytes, bytes, size);
  Context* context = contextOf(reference);
  if (Value* old = context->find(propertyClass, property)) {
    // Replaced before it is let go: the release may come back to this context.
    std::swap(*old, value);
    // After the swap this holds the old value with its own release procedure.
    value.letGo();
    return noErr;
  }
  // Growing the vector can throw, which must not reach the client.
  return withoutExceptions([&]() -> OSErr {
    context->values.push_back(value);
    return noErr;
  });
}

// Copies the bytes and retains nothing: a reference got this way still belongs to the context and
// may go when the value is replaced. A larger buffer is fine, and sizeUsed is written only on
// success.
OSErr KMWorkContextGetValue(KMWorkContext context, OSType propertyClass, OSType property, std::uint32_t size,
                            void* buffer, std::uint32_t* sizeUsed) {
  if (!context || !buffer) return paramErr;
  const Value* value = contextOf(context)->find(propertyClass, property);
  if (!value) return noSuchProperty;
  if (size < value->size) return bufferTooSmall;
  std::memcpy(buffer, value->bytes, value->size);
  if (sizeUsed) *sizeUsed = value->size;
  return noErr;
}

// A null context counts as having no value, and size is written only when one is found.
bool KMWorkContextHasValue(KMWorkContext context, OSType propertyClass, OSType property,
                           std::uint32_t* size) {
  const Value* value = context ? contextOf(context)->find(propertyClass, property) : nullptr;
  if (value && size) *size = value->size;
  return value != nullptr;
}

void KMWorkContextReleaseProcForMRType(Word value, Word) { MRRelease(value.to<const void*>()); }
void KMWorkContextReleaseProcForHandle(Word value, Word) {
  if (value != Word()) DisposeHandle(value.to<Handle>());
}
void KMWorkContextReleaseProcForKMCalloc(Word value, Word) { std::free(value.to<void*>()); }

const KMWorkContextReleaseInfo* KMWorkContextGetReleaseInfoForMRType() {
  // A static, so the pointer stays good and there is nothing for the caller to free.
  static const KMWorkContextReleaseInfo info{KMWorkContextReleaseProcForMRType, 0};
  return &info;
}
const KMWorkContextReleaseInfo* KMWorkContextGetReleaseInfoForHandle() {
  static const KMWorkContextReleaseInfo info{KMWorkContextReleaseProcForHandle, 0};
  return &info;
}
const KMWorkContextReleaseInfo* KMWorkContextGetReleaseInfoForKMCalloc() {
  static const KMWorkContextReleaseInfo info{KMWorkContextReleaseProcForKMCalloc, 0};
  return &info;
}

// The answer depends on the property alone; the context is not looked at and may be null.
OSErr KMWorkContextGetPropertyInfo(KMWorkContext, OSType propertyClass, OSType property, OSType* type,
                                   std::uint32_t* size, std::uint32_t* flags) {
  if (!isIdentifier(propertyClass, property)) return noSuchProperty;
  if (type) *type = 'uuid';
  if (size) *size = sizeof(KMUUID);
  if (flags) *flags = 0x2 | 0x8;  // can be set and read
  return noErr;
}

OSErr KMWorkContextGetProperty(KMWorkContext context, OSType propertyClass, OSType property,
                               std::uint32_t size, void* value, std::uint32_t* sizeUsed) {
  if (!isIdentifier(propertyClass, property)) return noSuchProperty;
  if (size < sizeof(KMUUID)) return bufferTooSmall;
  if (!context || !value) return paramErr;
  std::memcpy(value, &contextOf(context)->identifier, sizeof(KMUUID));
  if (sizeUsed) *sizeUsed = sizeof(KMUUID);
  return noErr;
}

OSErr KMWorkContextSetProperty(KMWorkContext context, OSType propertyClass, OSType property,
                               std::uint32_t size, const void* value) {
  if (!isIdentifier(propertyClass, property)) return noSuchProperty;
  // Setting needs the exact size, whereas getting also accepts a larger buffer.
  if (size != sizeof(KMUUID)) return bufferTooSmall;
  if (!context || !value) return paramErr;
  MutexHold hold(listMutex());  // others look contexts up by it
  std::memcpy(&contextOf(context)->identifier, value, sizeof(KMUUID));
  return noErr;
}

// The caller gets a reference of its own and has to release it. If several contexts carry the
// identifier, the newest that can still be retained is taken.
OSErr KMWorkContextCopyForMediaContextID(const KMUUID* identifier, KMWorkContext* context) {
  if (!identifier || !context) return paramErr;
  // finalise needs the same lock to unlink a context, so none met on this walk can be freed under
  // it.
  MutexHold hold(listMutex());
  for (Context* found = contexts; found; found = found->next) {
    // One whose last release has begun is as good as gone.
    if (found->identifier != *identifier || !MRTryRetain(found)) continue;
    *context = reinterpret_cast<KMWorkContext>(found);
    return noErr;
  }
  return workContextMismatch;
}
