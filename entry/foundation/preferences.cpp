#include "kinemo/preferences.h"
#include "kinemo/access_keys.h"

#include "entry/enter.h"
#include "foundation/access_keys.h"
#include "foundation/debug_keys.h"
#include "foundation/preferences.h"

OSErr GetKinemoPreference(KMAtomType type, KMAtomContainer* preference) {
  return enter(GetKinemoPreference_priv, type, preference);
}
OSErr SetKinemoPreference(KMAtomType type, KMAtomContainer preference) {
  return enter(SetKinemoPreference_priv, type, preference);
}
OSErr GetKinemoPreferences(KMAtomContainer* preferences) {
  return enter(GetKinemoPreferences_priv, preferences);
}
OSErr ReleaseKinemoPreferences(KMAtomContainer preferences, bool save) {
  return enter(ReleaseKinemoPreferences_priv, preferences, save);
}
OSErr GetKinemoPreferencesForReading(KMAtomContainer* preferences) {
  return enter(GetKinemoPreferencesForReading_priv, preferences);
}
OSErr ReleaseKinemoPreferencesForReading(KMAtomContainer preferences) {
  return enter(ReleaseKinemoPreferencesForReading_priv, preferences);
}
OSErr GetKinemoPreferencesForWriting(KMAtomContainer* preferences) {
  return enter(GetKinemoPreferencesForWriting_priv, preferences);
}
OSErr ReleaseKinemoPreferencesForWriting(KMAtomContainer preferences, bool save) {
  return enter(ReleaseKinemoPreferencesForWriting_priv, preferences, save);
}
OSErr KMRegisterAccessKey(ConstStr255Param type, std::uint32_t flags, Handle key) {
  return enter(KMRegisterAccessKey_priv, type, flags, key);
}
OSErr KMUnregisterAccessKey(ConstStr255Param type, std::uint32_t flags, Handle key) {
  return enter(KMUnregisterAccessKey_priv, type, flags, key);
}
OSErr KMGetAccessKeys(ConstStr255Param type, std::uint32_t flags, KMAtomContainer* keys) {
  return enter(KMGetAccessKeys_priv, type, flags, keys);
}
bool KMDebugKeysGetBoolean(const char* name, bool* value, bool defaultValue, const DebugKeyLookup* table,
                           std::uint32_t mode) {
  return enter(KMDebugKeysGetBoolean_priv, name, value, defaultValue, table, mode);
}
bool KMDebugKeysGetInteger(const char* name, std::int32_t* value, std::int32_t defaultValue,
                           const DebugKeyLookup* table, std::uint32_t mode) {
  return enter(KMDebugKeysGetInteger_priv, name, value, defaultValue, table, mode);
}
bool KMDebugKeysGetString(const char* name, std::int32_t size, char* buffer, const char* defaultValue,
                          const DebugKeyLookup* table, std::uint32_t mode) {
  return enter(KMDebugKeysGetString_priv, name, size, buffer, defaultValue, table, mode);
}
