// The library's own resource files. The calls are described in kinemo/resources.h.
#pragma once

#include "host/mirel/bundle.h"
#include "host/types.h"

// The library's bundle, or NULL; found once.
MRBundleRef GetKinemoBundleRef();

// Opens both files for reading, once.
void InitDorvikResFile();

Handle KMGetDorvikResource_priv(OSType type, std::int16_t id, std::int32_t reserved, OSErr* error);
Handle KMGetDorvikIndResource_priv(OSType type, std::int16_t index, std::int32_t reserved, OSErr* error);
std::int16_t KMCountDorvikResources_priv(OSType type, std::int32_t reserved, OSErr* error);
[[nodiscard]] OSErr KMGetDorvikIndString_priv(std::int16_t id, std::int16_t index, std::int32_t reserved,
                                              Str255 text);
[[nodiscard]] OSErr StartUsingDorvikResFile_priv(std::int16_t* reference);
void StopUsingDorvikResFile_priv(std::int16_t reference);
