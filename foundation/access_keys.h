// The store of access keys, which also holds the debug keys.
#pragma once

#include <string_view>

#include "kinemo/access_keys.h"

[[nodiscard]] OSErr KMRegisterAccessKey_priv(ConstStr255Param type, std::uint32_t flags, Handle key);
[[nodiscard]] OSErr KMUnregisterAccessKey_priv(ConstStr255Param type, std::uint32_t flags, Handle key);
[[nodiscard]] OSErr KMGetAccessKeys_priv(ConstStr255Param type, std::uint32_t flags, KMAtomContainer* keys);

// The store lies under an atom: for each key type 'ackt' with its name and, with the same ID, 'acks' with its
// keys. The answer is the 'acks' atom, or 0. The first form compares names as the host does, the second
// without case.
KMAtom findAccessKeyType(KMAtomContainer container, KMAtom parent, ConstStr255Param name);
KMAtom findAccessKeyTypeGivenCString(KMAtomContainer container, KMAtom parent, const char* name);
