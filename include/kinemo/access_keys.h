// Access keys: byte strings that are registered under the name of a key type, for this program only or for
// all programs of the user. Debug keys are settings that are kept the same way, under their own names.
#pragma once

#include "kinemo/types.h"

extern "C" {

// Registration flag: for all programs of the user.
enum : std::uint32_t { accessKeyIsSystemWide = 1 };

// A key that is there already is not added again. noMoviesOnThread before the library was entered.
OSErr KMRegisterAccessKey(ConstStr255Param type, std::uint32_t flags, Handle key);
OSErr KMUnregisterAccessKey(ConstStr255Param type, std::uint32_t flags, Handle key);
// All keys of a type as atoms 'acky' in a new container: the program's own first. The caller disposes of it.
OSErr KMGetAccessKeys(ConstStr255Param type, std::uint32_t flags, KMAtomContainer* keys);

// Names and values that a debug key's text may stand for; a NULL name ends the table.
struct DebugKeyLookup {
  const char* name;
  std::int32_t value;
};

// Read a debug key and answer whether it was found; otherwise the value is the default. A NULL table stands
// for the usual words for yes and no with a Boolean, and for plain text or a number otherwise. Debug keys are
// off unless the user has unlocked them. `mode` is `usualDebugKeyMode`, or 9 to read them in every process.
constexpr std::uint32_t usualDebugKeyMode = 0xA98A;
bool KMDebugKeysGetBoolean(const char* name, bool* value, bool defaultValue, const DebugKeyLookup* table,
                           std::uint32_t mode);
bool KMDebugKeysGetInteger(const char* name, std::int32_t* value, std::int32_t defaultValue,
                           const DebugKeyLookup* table, std::uint32_t mode);
bool KMDebugKeysGetString(const char* name, std::int32_t size, char* buffer, const char* defaultValue,
                          const DebugKeyLookup* table, std::uint32_t mode);

}  // extern "C"
