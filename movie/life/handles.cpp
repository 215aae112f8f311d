#include "movie/handles.h"

#include <cstring>

#include "foundation/movies_error.h"
#include "host/memory.h"
#include "kinemo/handles.h"

bool EqualHandles_priv(Handle a, Handle b) {
  const Size size = QRMemGetHandleSize(a);
  return size == QRMemGetHandleSize(b) &&
         (size == 0 || std::memcmp(*a, *b, static_cast<std::size_t>(size)) == 0);
}

bool SizedDataHEqual_priv(Handle a, Handle b) {
  const Size sizeA = QRMemGetHandleSize(a), sizeB = QRMemGetHandleSize(b);
  const Size head = sizeof(Big<std::int32_t>);
  if (sizeA < head || sizeB < head) return false;
  const std::int32_t size = *reinterpret_cast<Big<std::int32_t>*>(*a);
  if (size != *reinterpret_cast<Big<std::int32_t>*>(*b)) return false;
  return size <= 0 ||
         (size <= sizeA && size <= sizeB && std::memcmp(*a, *b, static_cast<std::size_t>(size)) == 0);
}

OSErr CopyHandleData_priv(Handle from, Handle to) {
  OSErr error = noErr;
  const Size size = QRMemGetHandleSize(from, &error);
  if (error == noErr) error = QRMemSetHandleSize(to, size);
  if (error == noErr && size > 0) std::memcpy(*to, *from, static_cast<std::size_t>(size));
  return error;
}

namespace {

Handle typedHandle(Handle (*make)(Size, OSErr*), Size size, OSType type, OSErr* error) {
  if (size < static_cast<Size>(sizeof type)) {
    if (error) *error = paramErr;
    return nullptr;
  }
  Handle handle = make(size, error);
  if (handle) std::memcpy(*handle, &type, sizeof type);
  return handle;
}

}  // namespace

Handle KMNewTypedHandle_priv(Size size, OSType type, OSErr* error) {
  return typedHandle(QRMemNewHandle, size, type, error);
}

Handle KMNewTypedHandleClear_priv(Size size, OSType type, OSErr* error) {
  return typedHandle(QRMemNewHandleClear, size, type, error);
}

Handle NewTypedHandleClear_priv(Size size, OSType type) {
  OSErr error = noErr;
  Handle handle = KMNewTypedHandleClear_priv(size, type, &error);
  LMSetMemErr(error);
  return handle;
}

OSErr CoolNewRgn_priv(RgnHandle* region) {
  *region = NewRgn();
  const OSErr error = *region ? noErr : GVError();
  return recorded(error);
}

RgnHandle CloneRgn_priv(RgnHandle region) {
  RgnHandle copy = nullptr;
  if (!region || CoolNewRgn_priv(&copy) != noErr) return nullptr;
  CopyRgn(region, copy);
  const OSErr error = GVError();
  if (error == noErr) return copy;
  RSetMoviesError_priv(error);
  DisposeRgn(copy);
  return nullptr;
}

bool AreRegionsEqual_priv(RgnHandle a, RgnHandle b) { return a && b ? EqualRgn(a, b) : a == b; }

Handle KMNewRegionForStorage(RgnHandle region) {
  OwnedHandle storage(QRMemNewHandle(sizeof(std::int32_t)));
  if (!storage || RgnToHandle(region, storage) != noErr) return nullptr;
  return storage.release();
}

RgnHandle KMNewRegionFromStorage(Handle storage) {
  RgnHandle region = NewRgn();
  if (region && HandleToRgn(storage, region) != noErr) {
    DisposeRgn(region);
    return nullptr;
  }
  return region;
}
