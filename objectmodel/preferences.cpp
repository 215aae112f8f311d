#include "objectmodel/preferences.h"

#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "host/errors.h"

OSErr GetKMPrefsInfo(OSType type, std::int32_t size, void* value) {
  OwnedContainer preference;
  if (const OSErr error = GetKinemoPreference_priv(type, preference.out()); error != noErr) return error;
  const KMAtom atom = KMFindChildByID_priv(preference, rootAtom, type, 1, nullptr);
  return atom ? KMCopyAtomDataToPtr_priv(preference, atom, false, size, value, nullptr) : OSErr{paramErr};
}

OSErr SetKMPrefsInfo(OSType type, std::int32_t size, const void* value) {
  OwnedContainer preference;
  OSErr error = GetKinemoPreference_priv(type, preference.out());
  if (error != noErr) return error;
  const KMAtom atom = KMFindChildByID_priv(preference, rootAtom, type, 1, nullptr);
  error = atom ? KMSetAtomData_priv(preference, atom, size, value)
               : KMInsertChild_priv(preference, rootAtom, type, 1, 0, size, value, nullptr);
  return error != noErr ? error : SetKinemoPreference_priv(type, preference);
}

std::uint16_t GetKMLanguage() {
  Big<std::uint16_t> language = anyLanguage;
  getPreference('lang', &language);
  return language;
}
OSErr SetKMLanguage(std::uint16_t language) { return setPreference('lang', Big<std::uint16_t>(language)); }
