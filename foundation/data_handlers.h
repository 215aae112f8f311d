// Data handlers inside the library. The calls are described in kinemo/data_handlers.h.
#pragma once

#include "kinemo/data_handlers.h"

// GetDataHandler_priv without the movies error: 0, or why there is none.
OSErr chooseDataHandler(Handle dataRef, OSType type, std::uint32_t wanted, Component* best);
Component GetDataHandler_priv(Handle dataRef, OSType type, std::uint32_t wanted);
OSErr OpenADataHandler_priv(Handle dataRef, OSType type, Handle anchor, OSType anchorType, TimeBase base,
                            std::uint32_t wanted, ComponentInstance* handler);
OSErr OpenADataHandler2_priv(Handle dataRef, OSType type, Handle anchor, OSType anchorType, TimeBase base,
                             KMSecurityPolicy policy, std::uint32_t wanted, ComponentInstance* handler);

// Whether the media can use a file as its data reference of that index. True without a media, and when its
// handler does not say.
bool doesMediaLikeFile_priv(Media media, std::int16_t dataRefIndex, const FSSpec* file);

OSErr KMGetDataHandlerTargetName_priv(ComponentInstance handler, Handle* name);
OSErr KMGetDataHandlerTargetNameUnicode_priv(ComponentInstance handler, Handle* name);
OSErr KMGetDataHandlerTargetNameMRString_priv(ComponentInstance handler, MRStringRef* name);
OSErr KMGetDataHandlerFullPath_priv(ComponentInstance handler, std::int32_t style, Handle* path);
OSErr KMGetDataHandlerFullPathUnicode_priv(ComponentInstance handler, std::int32_t style, Handle* path);
OSErr KMGetDataHandlerFullPathMRString_priv(ComponentInstance handler, std::int32_t style, MRStringRef* path);
OSErr KMGetDataHandlerDirectoryDataReference_priv(ComponentInstance handler, std::uint32_t flags,
                                                  Handle* folder, OSType* folderType);
// The extension of the target's name as a code, see foundation/file_names.h.
OSErr KMGetDataHandlerTargetNameExtension(ComponentInstance handler, OSType fileType, OSType* extension);
