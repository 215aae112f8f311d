// Scaling with Rastra.
#pragma once

#include "host/rastra.h"

using ScaleRoutine = OSErr (*)(const RastraBuffer& source, const RastraBuffer& destination, void* scratch,
                               std::uint32_t flags);

// Rows of the same height are only stretched.
[[nodiscard]] OSErr icmImageScale_Planar8(const RastraBuffer& source, const RastraBuffer& destination,
                                          void* scratch, std::uint32_t flags);
[[nodiscard]] OSErr icmImageScale_ARGB8888(const RastraBuffer& source, const RastraBuffer& destination,
                                           void* scratch, std::uint32_t flags);
// Pixels of 'b64a'.
[[nodiscard]] OSErr icmImageScale_ARGB16(const RastraBuffer& source, const RastraBuffer& destination,
                                         void* scratch, std::uint32_t flags);

// With two fields, the even and the odd rows each on their own.
[[nodiscard]] OSErr icmScale(const RastraBuffer& source, const RastraBuffer& destination, void* scratch,
                             std::uint32_t flags, ScaleRoutine scale, bool hasTwoFields);
