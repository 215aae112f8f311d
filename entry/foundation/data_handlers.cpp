/*
 * Finds and opens the component that handles a data reference, and asks an open one for the name,
 * path and folder of its target. GetDataHandler or one of the opening calls comes first; the other
 * calls take the instance that opening wrote through handler.
 */
#include "kinemo/data_handlers.h"

#include "entry/enter.h"
#include "foundation/data_handlers.h"

// Answers a component, not an open instance, so it cannot be given to the calls below that take a
// ComponentInstance.
Component GetDataHandler(Handle dataRef, OSType type, std::uint32_t wanted) {
  return enter(GetDataHandler_priv, dataRef, type, wanted);
}
// The time base is passed on but not kept, since enter keeps movies, tracks and media only.
OSErr OpenADataHandler(Handle dataRef, OSType type, Handle anchor, OSType anchorType, TimeBase base,
                       std::uint32_t wanted, ComponentInstance* handler) {
  return enter(OpenADataHandler_priv, dataRef, type, anchor, anchorType, base, wanted, handler);
}
// The policy stands between the time base and the wanted flags, not at the end.
OSErr OpenADataHandler2(Handle dataRef, OSType type, Handle anchor, OSType anchorType, TimeBase base,
                        KMSecurityPolicy policy, std::uint32_t wanted, ComponentInstance* handler) {
  return enter(OpenADataHandler2_priv, dataRef, type, anchor, anchorType, base, policy, wanted, handler);
}
OSErr KMGetDataHandlerTargetName(ComponentInstance handler, Handle* name) {
  return enter(KMGetDataHandlerTargetName_priv, handler, name);
}
OSErr KMGetDataHandlerTargetNameUnicode(ComponentInstance handler, Handle* name) {
  return enter(KMGetDataHandlerTargetNameUnicode_priv, handler, name);
}
// The result is an MRStringRef here, while the two calls above both write a Handle.
OSErr KMGetDataHandlerTargetNameMRString(ComponentInstance handler, MRStringRef* name) {
  return enter(KMGetDataHandlerTargetNameMRString_priv, handler, name);
}
OSErr KMGetDataHandlerFullPath(ComponentInstance handler, std::int32_t style, Handle* path) {
  return enter(KMGetDataHandlerFullPath_priv, handler, style, path);
}
OSErr KMGetDataHandlerFullPathUnicode(ComponentInstance handler, std::int32_t style, Handle* path) {
  return enter(KMGetDataHandlerFullPathUnicode_priv, handler, style, path);
}
OSErr KMGetDataHandlerFullPathMRString(ComponentInstance handler, std::int32_t style, MRStringRef* path) {
  return enter(KMGetDataHandlerFullPathMRString_priv, handler, style, path);
}
OSErr KMGetDataHandlerDirectoryDataReference(ComponentInstance handler, std::uint32_t flags, Handle* folder,
                                             OSType* folderType) {
  return enter(KMGetDataHandlerDirectoryDataReference_priv, handler, flags, folder, folderType);
}
