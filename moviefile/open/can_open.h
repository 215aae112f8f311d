// Judging files before they are opened. The calls are described in kinemo/importers.h.
#pragma once

#include "kinemo/importers.h"

// Declares the questions whether a file or a data reference can open as an image or a movie, and
// the lookup that turns a file extension into a file type and creator.
[[nodiscard]] OSErr CanKinemoOpenFile_priv(const FSSpec* file, OSType fileType, OSType extension,
                                           bool* asImage, bool* asMovie, bool* betterAsImage,
                                           std::uint32_t flags);
[[nodiscard]] OSErr CanKinemoOpenDataRef_priv(Handle dataRef, OSType dataRefType, bool* asImage,
                                              bool* asMovie, bool* betterAsImage, std::uint32_t flags);
// Either output may be NULL; both are set to 0 first and stay so when the lookup fails.
[[nodiscard]] OSErr KMFileExtensionToFileType_priv(OSType extension, OSType* fileType, OSType* creator);
