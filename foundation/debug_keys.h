// Debug keys inside the library; described in kinemo/access_keys.h.
#pragma once

#include "kinemo/access_keys.h"

bool KMDebugKeysGetBoolean_priv(const char* name, bool* value, bool defaultValue, const DebugKeyLookup* table,
                                std::uint32_t mode);
bool KMDebugKeysGetInteger_priv(const char* name, std::int32_t* value, std::int32_t defaultValue,
                                const DebugKeyLookup* table, std::uint32_t mode);
bool KMDebugKeysGetString_priv(const char* name, std::int32_t size, char* buffer, const char* defaultValue,
                               const DebugKeyLookup* table, std::uint32_t mode);

// The words for no and yes; a NULL name ends the table.
extern const DebugKeyLookup sKMDebugKeysBooleanLookupTable[];
