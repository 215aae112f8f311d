/*
 * Passes handle comparison, copying and typed allocation through enter to the _priv functions.
 */
#include "kinemo/handles.h"
#include "entry/enter.h"
#include "movie/handles.h"

bool EqualHandles(Handle a, Handle b) { return enter(EqualHandles_priv, a, b); }
bool SizedDataHEqual(Handle a, Handle b) { return enter(SizedDataHEqual_priv, a, b); }
// to is passed by value, so the caller must already have a destination handle; a new one could not
// be returned this way.
OSErr CopyHandleData(Handle from, Handle to) { return enter(CopyHandleData_priv, from, to); }
Handle NewTypedHandleClear(Size size, OSType type) { return enter(NewTypedHandleClear_priv, size, type); }
// error is a second result beside the handle, which NewTypedHandleClear does not offer.
Handle KMNewTypedHandle(Size size, OSType type, OSErr* error) {
  return enter(KMNewTypedHandle_priv, size, type, error);
}
Handle KMNewTypedHandleClear(Size size, OSType type, OSErr* error) {
  return enter(KMNewTypedHandleClear_priv, size, type, error);
}
