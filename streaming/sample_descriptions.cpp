/*
 * Keeps a sample description handle together with its media type, index and seed in an object
 * counted by references. Create hands out the first reference, Retain adds one, and the last
 * Release deletes the object, and the handle too if the object owns it. The getters take a null
 * object and answer with null, 0 or -1.
 */
#include <atomic>
#include <cstring>
#include <new>

#include "host/memory.h"
#include "kinemo/stream_components.h"

struct OpaqueKMSampleDesc {
  std::atomic<std::int32_t> references{1};
  SampleDescriptionHandle description;
  OSType mediaType;
  std::int32_t index, seed;
  // Decides whether the last Release disposes of the handle or leaves it to whoever lent it.
  bool ownsDescription;
};

namespace {

Handle bytesOf(SampleDescriptionHandle description) { return reinterpret_cast<Handle>(description); }

}  // namespace

// The handle is taken as it is, not duplicated. If this fails it remains the caller's, even when
// ownership was to pass.
OSErr KMSampleDesc_Create(SampleDescriptionHandle description, bool ownsDescription, OSType mediaType,
                          std::int32_t index, std::int32_t seed, KMSampleDesc* object) {
  if (!object) return paramErr;
  *object = new (std::nothrow) OpaqueKMSampleDesc{{1}, description, mediaType, index, seed, ownsDescription};
  return *object ? noErr : memFullErr;
}
OSErr KMSampleDesc_Copy(KMSampleDesc object, KMSampleDesc* copy) {
  if (!object || !copy) return paramErr;
  *copy = nullptr;
  SampleDescriptionHandle description = nullptr;
  // An object without a description can be copied too; the copy then has none either.
  OSErr error = object->description ? KMSampleDesc_CopySampleDescriptionHandle(object, &description) : noErr;
  if (error != noErr) return error;
  error = KMSampleDesc_Create(description, true, object->mediaType, object->index, object->seed, copy);
  // No object has taken over the duplicate, so it would be lost otherwise.
  if (error != noErr && description) QRMemDisposeHandle(bytesOf(description));
  return error;
}
void KMSampleDesc_Retain(KMSampleDesc object) {
  if (object) ++object->references;
}
void KMSampleDesc_Release(KMSampleDesc object) {
  // Lowering and testing are one atomic step, so just one of several threads sees the count reach
  // 0 and deletes.
  if (!object || --object->references > 0) return;
  if (object->ownsDescription && object->description) QRMemDisposeHandle(bytesOf(object->description));
  delete object;
}

// Lends the object's own handle, which may go with the last reference.
// KMSampleDesc_CopySampleDescriptionHandle gives one for the caller to dispose of.
SampleDescriptionHandle KMSampleDesc_GetSampleDescriptionHandle(KMSampleDesc object) {
  return object ? object->description : nullptr;
}
OSErr KMSampleDesc_CopySampleDescriptionHandle(KMSampleDesc object, SampleDescriptionHandle* copy) {
  if (!object || !copy) return paramErr;
  Handle made = bytesOf(object->description);
  // Replaces the handle in made by a duplicate; the object's own is not changed.
  const OSErr error = QRMemHandToHand(&made);
  *copy = error == noErr ? reinterpret_cast<SampleDescriptionHandle>(made) : nullptr;
  return error;
}
std::int16_t KMSampleDesc_GetDataRefIndex(KMSampleDesc object) {
  return object && object->description ? std::int16_t{(*object->description)->dataRefIndex} : std::int16_t{0};
}
std::int32_t KMSampleDesc_GetIndex(KMSampleDesc object) { return object ? object->index : -1; }
std::int32_t KMSampleDesc_GetSeedNum(KMSampleDesc object) { return object ? object->seed : -1; }
void KMSampleDesc_SetSeedNum(KMSampleDesc object, std::int32_t seed) {
  if (object) object->seed = seed;
}
OSType KMSampleDesc_GetMediaType(KMSampleDesc object) { return object ? object->mediaType : 0; }

bool KMSampleDesc_IsEqual(KMSampleDesc a, KMSampleDesc b) {
  if (!a || !b) return false;
  // The seed of a decides: -1 means that there is none to go by, and the bytes are compared. With
  // any other seed the contents are not looked at.
  return a->seed == -1 ? KMSampleDesc_IsEqualSampleDescriptionHandle(a, b->description) : a->seed == b->seed;
}
bool KMSampleDesc_IsEqualSampleDescriptionHandle(KMSampleDesc object, SampleDescriptionHandle description) {
  if (!object || !object->description || !description) return false;
  const Handle a = bytesOf(object->description), b = bytesOf(description);
  const Size size = QRMemGetHandleSize(a);
  // The sizes are compared first, so that memcmp does not read past the shorter one.
  return size == QRMemGetHandleSize(b) && std::memcmp(*a, *b, static_cast<std::size_t>(size)) == 0;
}
