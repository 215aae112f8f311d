#include "foundation/access_keys.h"

#include "foundation/app_globals.h"
#include "foundation/atoms.h"
#include "foundation/mutexes.h"
#include "foundation/preferences.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "host/plain_locale.h"
#include "kinemo/errors.h"

namespace {

std::string_view dataOf(KMAtomContainer container, KMAtom atom) {
  std::int32_t size = 0;
  void* data = nullptr;
  if (KMGetAtomDataPtr_priv(container, atom, &size, &data) != noErr) return {};
  return {static_cast<const char*>(data), static_cast<std::size_t>(size)};
}

template <typename Matches>
KMAtom findType(KMAtomContainer container, KMAtom parent, Matches matches) {
  if (!container) return 0;
  KMAtomID id = 0;
  for (std::int16_t i = 1; KMAtom atom = KMFindChildByIndex_priv(container, parent, 'ackt', i, &id); ++i) {
    if (matches(dataOf(container, atom))) return KMFindChildByID_priv(container, parent, 'acks', id, nullptr);
  }
  return 0;
}

KMAtom findKey(KMAtomContainer container, KMAtom keys, Handle key) {
  for (std::int16_t i = 1; KMAtom atom = KMFindChildByIndex_priv(container, keys, 'acky', i, nullptr); ++i) {
    if (dataOf(container, atom) == bytesIn(key)) return atom;
  }
  return 0;
}

// The atom of the preferences that holds the keys of all programs, made when it is missing.
OSErr systemKeysAtom(KMAtomContainer preferences, KMAtom* atom) {
  *atom = KMFindChildByIndex_priv(preferences, rootAtom, 'akey', 1, nullptr);
  return *atom ? noErr : KMInsertChild_priv(preferences, rootAtom, 'akey', 0, 0, 0, nullptr, atom);
}

OSErr addKey(KMAtomContainer container, KMAtom parent, ConstStr255Param type, Handle key) {
  KMAtom keys = findAccessKeyType(container, parent, type);
  if (!keys) {
    KMAtomID id = 0;
    OSErr error = KMInsertChild_priv(container, parent, 'acks', 0, 0, 0, nullptr, &keys);
    if (error == noErr) error = KMGetAtomTypeAndID_priv(container, keys, nullptr, &id);
    if (error == noErr)
      error = KMInsertChild_priv(container, parent, 'ackt', id, 0, type[0], type + 1, nullptr);
    if (error != noErr) return error;
    keys = KMFindChildByID_priv(container, parent, 'acks', id, nullptr);
  }
  if (findKey(container, keys, key)) return noErr;
  const std::string_view bytes = bytesIn(key);
  return KMInsertChild_priv(container, keys, 'acky', 0, 0, static_cast<std::int32_t>(bytes.size()),
                            bytes.data(), nullptr);
}

OSErr removeKey(KMAtomContainer container, KMAtom parent, ConstStr255Param type, Handle key) {
  const KMAtom keys = findAccessKeyType(container, parent, type);
  const KMAtom atom = keys ? findKey(container, keys, key) : 0;
  if (!atom) return noErr;
  OSErr error = KMRemoveAtom_priv(container, atom);
  if (error != noErr || KMCountChildrenOfType_priv(container, keys, 'acky') > 0) return error;
  KMAtomID id = 0;
  dropError("it was just found", KMGetAtomTypeAndID_priv(container, keys, nullptr, &id));
  error = KMRemoveAtom_priv(container, keys);
  if (error != noErr) return error;
  return KMRemoveAtom_priv(container, KMFindChildByID_priv(container, parent, 'ackt', id, nullptr));
}

using Change = OSErr (*)(KMAtomContainer, KMAtom, ConstStr255Param, Handle);

OSErr changeSystemKeys(ConstStr255Param type, Handle key, Change change) {
  Preferences preferences(Preferences::toChange);
  if (preferences.error != noErr) return preferences.error;
  KMAtom parent = 0;
  OSErr error = systemKeysAtom(preferences.container(), &parent);
  if (error == noErr) error = change(preferences.container(), parent, type, key);
  const OSErr saveError = preferences.save();
  return error != noErr ? error : saveError;
}

OSErr checkArguments(ConstStr255Param type, Handle key) {
  if (!GetAppGlobals_priv()) return noMoviesOnThread;
  return type && type[0] && key ? noErr : paramErr;
}

OSErr copyKeys(KMAtomContainer container, KMAtom parent, ConstStr255Param type, KMAtomContainer result) {
  const KMAtom keys = findAccessKeyType(container, parent, type);
  if (!keys) return noErr;
  for (std::int16_t i = 1; KMAtom atom = KMFindChildByIndex_priv(container, keys, 'acky', i, nullptr); ++i) {
    const std::string_view bytes = dataOf(container, atom);
    const OSErr error = KMInsertChild_priv(result, rootAtom, 'acky', 0, 0,
                                           static_cast<std::int32_t>(bytes.size()), bytes.data(), nullptr);
    if (error != noErr) return error;
  }
  return noErr;
}

}  // namespace

KMAtom findAccessKeyType(KMAtomContainer container, KMAtom parent, ConstStr255Param name) {
  const std::string_view wanted = charactersOf(name);
  return findType(container, parent, [&](std::string_view found) { return isSameText(found, wanted); });
}

KMAtom findAccessKeyTypeGivenCString(KMAtomContainer container, KMAtom parent, const char* name) {
  return findType(container, parent, [&](std::string_view found) { return isSameWithoutCase(found, name); });
}

OSErr KMRegisterAccessKey_priv(ConstStr255Param type, std::uint32_t flags, Handle key) {
  if (const OSErr error = checkArguments(type, key); error != noErr) return error;
  if (flags & accessKeyIsSystemWide) return changeSystemKeys(type, key, addKey);
  AppGlobals* globals = GetAppGlobals_priv();
  const MutexHold hold(globals->debugKeyMutex);
  if (!globals->accessKeys) {
    if (const OSErr error = KMNewAtomContainer_priv(&globals->accessKeys); error != noErr) return error;
  }
  return addKey(globals->accessKeys, rootAtom, type, key);
}

OSErr KMUnregisterAccessKey_priv(ConstStr255Param type, std::uint32_t flags, Handle key) {
  if (const OSErr error = checkArguments(type, key); error != noErr) return error;
  if (flags & accessKeyIsSystemWide) return changeSystemKeys(type, key, removeKey);
  AppGlobals* globals = GetAppGlobals_priv();
  const MutexHold hold(globals->debugKeyMutex);
  return globals->accessKeys ? removeKey(globals->accessKeys, rootAtom, type, key) : noErr;
}

OSErr KMGetAccessKeys_priv(ConstStr255Param type, std::uint32_t, KMAtomContainer* keys) {
  if (keys) *keys = nullptr;
  const AppGlobals* globals = GetAppGlobals_priv();
  if (!globals) return noMoviesOnThread;
  if (!type || !keys) return paramErr;
  OSErr error = KMNewAtomContainer_priv(keys);
  if (error == noErr) {
    const MutexHold hold(globals->debugKeyMutex);
    error = copyKeys(globals->accessKeys, rootAtom, type, *keys);
  }
  if (error != noErr) return error;
  const Preferences preferences;
  if (preferences.error != noErr) return preferences.error;
  const KMAtom parent = KMFindChildByIndex_priv(preferences.container(), rootAtom, 'akey', 1, nullptr);
  return parent ? copyKeys(preferences.container(), parent, type, *keys) : noErr;
}
