// What an open data handler's data reference says about its target.
#include "foundation/data_handlers.h"
#include "foundation/data_references.h"
#include "foundation/file_names.h"
#include "host/memory.h"
#include "host/mirel/mirel.h"
#include "host/text.h"
#include "kinemo/calls/data_handler.h"

namespace {

// Puts the question to a copy of the handler's data reference.
template <typename... Parameters, typename... Arguments>
OSErr ask(ComponentInstance handler, OSErr (*question)(Handle, OSType, Parameters...),
          Arguments... arguments) {
  // Owned here, so the copy is released on each way out, after the question has been answered.
  OwnedHandle dataRef;
  if (const ComponentResult result = DataHGetDataRef(handler, dataRef.out()); result != noErr)
    return static_cast<OSErr>(result);
  // The subtype of a data handler component is the type of the data references it handles, and it
  // completes the pair that the question needs.
  ComponentDescription description;
  if (const OSErr error = GetComponentInfo(handler, &description, nullptr); error != noErr) return error;
  return question(dataRef, description.subtype, arguments...);
}

// What the handler itself calls its target.
OSErr nameFromHandler(ComponentInstance handler, MRStringRef* name) {
  const ComponentResult result = DataHGetFileNameMRString(handler, name);
  // Only a handler that does not know the MRString call is asked for a Pascal string instead.
  // Success and other errors are final.
  if (!notImplemented(result)) return static_cast<OSErr>(result);
  Str255 text = {};
  if (const ComponentResult failed = DataHGetFileName(handler, text); failed != noErr)
    return static_cast<OSErr>(failed);
  *name = MRStringCreateWithPString(nullptr, text, GetApplicationTextEncoding());
  // No string at this point means that it could not be made from the bytes.
  return *name ? noErr : memFullErr;
}

}  // namespace

// The compiler works out the further parameters from the question's own signature, so the
// arguments here must follow its order after the handle and the type.
OSErr KMGetDataHandlerTargetName_priv(ComponentInstance handler, Handle* name) {
  return ask(handler, KMGetDataReferenceTargetName_priv, name);
}
OSErr KMGetDataHandlerTargetNameUnicode_priv(ComponentInstance handler, Handle* name) {
  return ask(handler, KMGetDataReferenceTargetNameUnicode_priv, name);
}

OSErr KMGetDataHandlerTargetNameMRString_priv(ComponentInstance handler, MRStringRef* name) {
  if (!name) return paramErr;
  const OSErr error = ask(handler, KMGetDataReferenceTargetNameMRString_priv, name);
  // Any failure of the data reference leads to the handler's own name for its target, and then the
  // handler's error is the one returned. The other name queries and the path queries have no such
  // second way.
  return error == noErr ? noErr : nameFromHandler(handler, name);
}

OSErr KMGetDataHandlerTargetNameExtension(ComponentInstance handler, OSType fileType, OSType* extension) {
  if (!extension) return paramErr;
  Owned<MRStringRef> name;
  // Goes through the MRString query to gain its second way. The name is owned here and released
  // once the extension has been read.
  const OSErr error = KMGetDataHandlerTargetNameMRString_priv(handler, name.out());
  return error != noErr ? error : KMGetFileNameExtensionMRString(name, fileType, extension);
}

// The path is worked out from the data reference alone, so an error from there goes straight to
// the caller.
OSErr KMGetDataHandlerFullPath_priv(ComponentInstance handler, std::int32_t style, Handle* path) {
  return ask(handler, KMGetDataReferenceFullPath_priv, style, path);
}
OSErr KMGetDataHandlerFullPathUnicode_priv(ComponentInstance handler, std::int32_t style, Handle* path) {
  return ask(handler, KMGetDataReferenceFullPathUnicode_priv, style, path);
}
OSErr KMGetDataHandlerFullPathMRString_priv(ComponentInstance handler, std::int32_t style,
                                            MRStringRef* path) {
  return ask(handler, KMGetDataReferenceFullPathMRString_priv, style, path);
}
// The folder comes back as a new pair of handle and type. Its type is set by the question and need
// not be the handler's subtype.
OSErr KMGetDataHandlerDirectoryDataReference_priv(ComponentInstance handler, std::uint32_t flags,
                                                  Handle* folder, OSType* folderType) {
  return ask(handler, KMGetDataReferenceDirectoryDataReference_priv, flags, folder, folderType);
}
