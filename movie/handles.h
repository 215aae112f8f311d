// Handles and regions inside the library. The calls that clients have too are described in kinemo/handles.h.
#pragma once

#include "host/grevel/regions.h"
#include "host/types.h"

bool EqualHandles_priv(Handle a, Handle b);
bool SizedDataHEqual_priv(Handle a, Handle b);
[[nodiscard]] OSErr CopyHandleData_priv(Handle from, Handle to);

Handle NewTypedHandleClear_priv(Size size, OSType type);
Handle KMNewTypedHandle_priv(Size size, OSType type, OSErr* error);
Handle KMNewTypedHandleClear_priv(Size size, OSType type, OSErr* error);

// A new empty region; a failure is answered and recorded.
[[nodiscard]] OSErr CoolNewRgn_priv(RgnHandle* region);
RgnHandle CloneRgn_priv(RgnHandle region);
// NULL only equals NULL.
bool AreRegionsEqual_priv(RgnHandle a, RgnHandle b);
