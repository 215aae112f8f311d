// The library's own resources: dialogs, strings and tables. Both resource files of the library are searched,
// the localized one first. A handle that is answered is a copy and belongs to the caller.
#pragma once

#include "host/types.h"

extern "C" {

// `reserved` is not used, and `error` may be NULL. resNotFound when neither file has the
// resource.
Handle KMGetDorvikResource(OSType type, std::int16_t id, std::int32_t reserved, OSErr* error);
// The resources of a type by number, from 1: those of the localized file, then those of the main one.
Handle KMGetDorvikIndResource(OSType type, std::int16_t index, std::int32_t reserved, OSErr* error);
std::int16_t KMCountDorvikResources(OSType type, std::int32_t reserved, OSErr* error);

// The string of this number, from 1, in the string list `id`. Without one `text` is empty.
OSErr KMGetDorvikIndString(std::int16_t id, std::int16_t index, std::int32_t reserved, Str255 text);

// Makes the library's resource files current, for host calls that read from there; the reference ends that.
OSErr StartUsingDorvikResFile(std::int16_t* reference);
void StopUsingDorvikResFile(std::int16_t reference);

}  // extern "C"
