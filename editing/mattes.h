// The mattes of tracks: a pixel map of its own, whose pixels lie in a handle.
#pragma once

#include "host/grevel/pixels.h"

// memFullErr leaves NULL in `copy`.
[[nodiscard]] OSErr CopyMatte_priv(PixMapHandle matte, PixMapHandle* copy);
// Whether they hide the same; NULL only equals NULL.
bool EqualMatte(PixMapHandle a, PixMapHandle b);
// NULL does nothing.
void DisposeMatte_priv(PixMapHandle matte);
