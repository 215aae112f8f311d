// Data handlers inside the library. The calls are described in kinemo/data_handlers.h.
#pragma once

#include "kinemo/data_handlers.h"

// GetDataHandler_priv without the movies error: 0, or why there is none.
[[nodiscard]] OSErr chooseDataHandler(Handle dataRef, OSType type, std::uint32_t wanted, Component* best);
Component GetDataHandler_priv(Handle dataRef, OSType type, std::uint32_t wanted);
[[nodiscard]] OSErr OpenADataHandler_priv(Handle dataRef, OSType type, Handle anchor, OSType anchorType,
                                          TimeBase base, std::uint32_t wanted, ComponentInstance* handler);
[[nodiscard]] OSErr OpenADataHandler2_priv(Handle dataRef, OSType type, Handle anchor, OSType anchorType,
                                           TimeBase base, KMSecurityPolicy policy, std::uint32_t wanted,
                                           ComponentInstance* handler);

// Whether the media can use a file as its data reference of that index. True without a media, and when its
// handler does not say.
bool doesMediaLikeFile_priv(Media media, std::int16_t dataRefIndex, const FSSpec* file);

[[nodiscard]] OSErr KMGetDataHandlerTargetName_priv(ComponentInstance handler, Handle* name);
[[nodiscard]] OSErr KMGetDataHandlerTargetNameUnicode_priv(ComponentInstance handler, Handle* name);
[[nodiscard]] OSErr KMGetDataHandlerTargetNameMRString_priv(ComponentInstance handler, MRStringRef* name);
[[nodiscard]] OSErr KMGetDataHandlerFullPath_priv(ComponentInstance handler, std::int32_t style,
                                                  Handle* path);
[[nodiscard]] OSErr KMGetDataHandlerFullPathUnicode_priv(ComponentInstance handler, std::int32_t style,
                                                         Handle* path);
[[nodiscard]] OSErr KMGetDataHandlerFullPathMRString_priv(ComponentInstance handler, std::int32_t style,
                                                          MRStringRef* path);
[[nodiscard]] OSErr KMGetDataHandlerDirectoryDataReference_priv(ComponentInstance handler,
                                                                std::uint32_t flags, Handle* folder,
                                                                OSType* folderType);
// The extension of the target's name as a code, see foundation/file_names.h.
[[nodiscard]] OSErr KMGetDataHandlerTargetNameExtension(ComponentInstance handler, OSType fileType,
                                                        OSType* extension);
