// The preferences that are made from the user's preferred languages.

#include <cstring>

#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/mirel/mirel.h"
#include "host/plain_locale.h"
#include "host/text.h"
#include "kinemo/text_encodings.h"

namespace {

// A language may stand under several names: "Norwegian", "no" and "nb" all give 9. getCode takes
// the first entry that matches, whatever the case of its letters.
constexpr struct {
  const char* name;
  std::int16_t code;
} knownLanguages[] = {
    {"English", 0},
    {"en", 0},
    {"French", 1},
    {"fr", 1},
    {"German", 2},
    {"de", 2},
    {"Italian", 3},
    {"it", 3},
    {"Dutch", 4},
    {"nl", 4},
    {"Swedish", 5},
    {"sv", 5},
    {"Spanish", 6},
    {"es", 6},
    {"Danish", 7},
    {"da", 7},
    {"Portuguese", 8},
    {"pt", 8},
    {"Norwegian", 9},
    {"no", 9},
    {"nb", 9},
    {"Japanese", 11},
    {"ja", 11},
    {"Finnish", 13},
    {"fi", 13},
    {"Traditional Chinese", 19},
    {"zh_TW", 19},
    {"zh-Hant", 19},
    {"Korean", 23},
    {"ko", 23},
    {"Polish", 25},
    {"pl", 25},
    {"Russian", 32},
    {"ru", 32},
    {"Simplified Chinese", 33},
    {"zh_CN", 33},
    {"zh-Hans", 33},
};

// noLanguage for one that has none.
OSErr getCode(MRStringRef language, std::int16_t* code) {
  *code = noLanguage;
  // A name that is not ASCII, or does not fit in 128 bytes with its closing zero, counts as a
  // language without a code. One odd entry so does not cost the whole list.
  char name[128];
  constexpr TextEncoding ascii = 0x600;
  if (!MRStringGetCString(language, name, sizeof name, ascii)) return noErr;
  for (const auto& known : knownLanguages) {
    if (!isSameWithoutCase(name, known.name)) continue;
    *code = known.code;
    return noErr;
  }
  // The table has no such name, so it is looked up as a locale. Of the four answers just the
  // classic code is used.
  std::uint32_t languageCode = 0, region = 0;
  std::uint16_t packed = 0, classic = 0;
  const OSErr error = KMGetLanguageCodeInfoFromLocale(name, static_cast<std::int32_t>(std::strlen(name)),
                                                      &languageCode, &region, &packed, &classic);
  if (error == noErr) *code = static_cast<std::int16_t>(classic);
  // Want of memory is passed on. Any other failure leaves noLanguage, which addPreferredLanguages
  // skips.
  return error == memFullErr ? memFullErr : noErr;
}

// One 'lnge' atom with the code of each preferred language that has one.
OSErr addPreferredLanguages(KMAtomContainer list) {
  const Owned<MRTypeRef> value{MRCopyPreference(MRLiteral("VelmarLanguages"), nullptr)};
  // A preference that is absent or no array leaves the list empty without an error. The type has
  // to be checked before the cast.
  if (!value || MRGetTypeID(value) != MRArrayGetTypeID()) return noErr;
  const auto languages = static_cast<MRArrayRef>(value.get());
  for (MRIndex i = 0; i < MRArrayGetCount(languages); ++i) {
    std::int16_t code = noLanguage;
    OSErr error = getCode(static_cast<MRStringRef>(MRArrayGetValueAtIndex(languages, i)), &code);
    if (error == noErr && code == noLanguage) continue;
    const Big<std::int16_t> stored = code;
    if (error == noErr)
      error = KMInsertChild_priv(list, rootAtom, 'lnge', 0, 0, sizeof stored, &stored, nullptr);
    if (error != noErr) return error;
  }
  return noErr;
}

}  // namespace

// The container is built in `result` and handed over at the end, so a failure leaves *preference
// as it was. 'lngl' gets one atom with the whole list beneath it, another type an atom with the
// first code alone. If no language has a code, the first has no children and the second is
// missing, both with noErr.
OSErr makeLanguagePreference(KMAtomType type, KMAtomContainer* preference) {
  OwnedContainer result, list;
  OSErr error = KMNewAtomContainer_priv(result.out());
  if (error == noErr) error = KMNewAtomContainer_priv(list.out());
  if (error == noErr) error = addPreferredLanguages(list);
  if (error != noErr) return error;

  const KMAtom first = KMFindChildByIndex_priv(list, rootAtom, 'lnge', 1, nullptr);
  if (type == 'lngl') {
    KMAtom all = 0;
    error = KMInsertChild_priv(result, rootAtom, type, 1, 0, 0, nullptr, &all);
    if (error == noErr) error = KMInsertChildren_priv(result, all, list);
  } else if (first) {
    std::int32_t size = 0;
    void* code = nullptr;
    // `code` points to data that `list` holds, so the list must stay unchanged until the insertion
    // below.
    dropError("it was just found", KMGetAtomDataPtr_priv(list, first, &size, &code));
    error = KMInsertChild_priv(result, rootAtom, type, 1, 0, size, code, nullptr);
  }
  if (error == noErr) *preference = result.release();
  return error;
}

std::int16_t languageOfUser() {
  OwnedContainer preference;
  // Set beforehand, so that a missing atom gives the same answer as a failed call.
  Big<std::int16_t> language = noLanguage;
  if (GetKinemoPreference_priv('lang', preference.out()) != noErr) return noLanguage;
  const KMAtom atom = KMFindChildByID_priv(preference, rootAtom, 'lang', 1, nullptr);
  if (atom)
    dropError("of another size it says no language",
              KMCopyAtomDataToPtr_priv(preference, atom, false, sizeof language, &language, nullptr));
  return language;
}
