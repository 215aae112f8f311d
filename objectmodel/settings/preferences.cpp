#include "objectmodel/settings/preferences.h"

#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "foundation/resource_file.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/memory.h"
#include "host/text.h"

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
  dropError("the usual value stays without one", getPreference('lang', &language));
  return language;
}
OSErr SetKMLanguage(std::uint16_t language) { return setPreference('lang', Big<std::uint16_t>(language)); }

OSErr GetLanguageNumFromName(ConstStr255Param name, std::int32_t* language) {
  OSErr error = noErr;
  const OwnedHandle table(KMGetDorvikResource_priv('tabL', 1024, 0, &error));
  if (error != noErr) return error;
  // Behind four bytes, each entry is a number and a text.
  constexpr Size header = 4, number = 4;
  const Size size = QRMemGetHandleSize(table);
  const auto* bytes = reinterpret_cast<const unsigned char*>(*table);
  for (Size at = header; at + number < size && at + number + bytes[at + number] < size;
       at += number + 1 + bytes[at + number]) {
    if (IdenticalString(bytes + at + number, name) != 0) continue;
    *language = *reinterpret_cast<const Big<std::int32_t>*>(bytes + at);
    return noErr;
  }
  return paramErr;
}
