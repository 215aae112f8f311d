// How long a presentation that receives its streams waits before it plays. The record is described in
// kinemo/presentations.h.
#pragma once

#include "kinemo/presentations.h"

// A new record, 'auto', with one reference.
[[nodiscard]] OSErr KMSStartMode_New(KMSStartMode** mode);
void KMSStartMode_AddRef(KMSStartMode* mode);
void KMSStartMode_RemoveRef(KMSStartMode* mode);

// Decides by the user's settings, the connection and the debug keys. Flag 1: the connection does not matter.
[[nodiscard]] OSErr KMSStartMode_ResolveAutoMode(KMSStartMode* mode, std::uint32_t flags);
// A wait below 1 is the usual one.
void KMSStartMode_SetFixedDurationMode(KMSStartMode* mode, std::int32_t milliseconds, OSType reason);
void KMSStartMode_SetInstantOnMode(KMSStartMode* mode, std::int32_t milliseconds);
bool KMSStartMode_DoInstantOnBasedOnRTT(const KMSStartMode* mode);
