/*
 * Locales are identifiers brought to one spelling, with language and country cut out of them once,
 * at creation. takePart splits at '-' or '_', the canonical form is put together from the parts,
 * and MRLocaleCreate splits that form again to find the two values. Equality, hash and description
 * rest on the canonical identifier alone, so "EN-us" and "en_US" make equal locales.
 */
#include "host/mirel/locale.h"

#include <string>

#include "host/errors.h"
#include "host/mirel/instance.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/mirel/strings/text.h"

struct MRLocale : MRObject {
  MRStringRef identifier, language, country;  // the last two may be NULL
};

namespace {

bool isLetter(char16_t unit) { return unit >= u'a' && unit <= u'z'; }

// Small and capital ASCII letters lie 32 apart: 'a' is 97, 'A' is 65.
char16_t capital(char16_t unit) { return isLetter(unit) ? unit - 32 : unit; }

// A country is two letters or three digits: "US", "419".
bool isCountry(std::u16string_view part) {
  if (part.size() == 2) return isLetter(smallLetter(part[0])) && isLetter(smallLetter(part[1]));
  return part.size() == 3 && part.find_first_not_of(u"0123456789") == part.npos;
}

// Takes the first part of an identifier off its front.
std::u16string takePart(std::u16string_view& rest) {
  const std::size_t end = std::min(rest.find_first_of(u"-_"), rest.size());
  const std::u16string part(rest.substr(0, end));
  // The separator goes too: "en_US" gives "en" and leaves "US". Without a separator end is the
  // size, and the limit keeps the cut inside the view.
  rest.remove_prefix(std::min(end + 1, rest.size()));
  return part;
}

void finalizeLocale(void* object) {
  const MRLocale& locale = *static_cast<MRLocale*>(object);
  // A locale that MRLocaleCreate gave up halfway comes here too, with the parts not yet made still
  // null.
  for (MRStringRef part : {locale.identifier, locale.language, locale.country}) MRRelease(part);
}

bool equalLocales(MRTypeRef a, MRTypeRef b) {
  return MREqual(static_cast<MRLocaleRef>(a)->identifier, static_cast<MRLocaleRef>(b)->identifier);
}

MRHashCode hashLocale(MRTypeRef object) { return MRHash(static_cast<MRLocaleRef>(object)->identifier); }

MRStringRef describeLocale(MRTypeRef object) {
  return MRRetain(static_cast<MRLocaleRef>(object)->identifier);
}

}  // namespace

constinit const MRRuntimeClass localeClass{.name = "MRLocale",
                                           .finalize = finalizeLocale,
                                           .equal = equalLocales,
                                           .hash = hashLocale,
                                           .copyDebugDescription = describeLocale};

const MRStringRef kMRLocaleLanguageCode = MRLiteral("locale:language code");
const MRStringRef kMRLocaleCountryCode = MRLiteral("locale:country code");

MRStringRef MRLocaleCreateCanonicalLocaleIdentifierFromString(MRAllocatorRef allocator,
                                                              MRStringRef identifier) {
  return withoutExceptions([&]() -> MRStringRef {
    if (!identifier) return nullptr;
    std::u16string_view rest = identifier->view();
    std::u16string text = takePart(rest);
    for (char16_t& unit : text) unit = smallLetter(unit);
    while (!rest.empty()) {
      std::u16string part = takePart(rest);
      // Case and separator depend on this test: "ZH-hant-tw" becomes "zh", then "-Hant", then
      // "_TW".
      if (isCountry(part)) {
        for (char16_t& unit : part) unit = capital(unit);
        text += u'_' + part;
      } else {
        // A script has a capital in front: "zh-Hant_TW".
        for (char16_t& unit : part) unit = smallLetter(unit);
        if (part.size() == 4) part[0] = capital(part[0]);
        text += u'-' + part;
      }
    }
    return makeString(allocator, text);
  });
}

MRLocaleRef MRLocaleCreate(MRAllocatorRef allocator, MRStringRef identifier) {
  return withoutExceptions([&]() -> MRLocaleRef {
    const Owned<MRStringRef> canonical(
        MRLocaleCreateCanonicalLocaleIdentifierFromString(allocator, identifier));
    if (!canonical) return nullptr;
    auto* locale = createInstance<MRLocale>(allocator, localeType);
    // Releases the unfinished locale on the early returns below; give hands it to the caller at
    // the end.
    Owned<MRLocaleRef> made(locale);
    if (!locale) return nullptr;
    locale->identifier = MRRetain(canonical.get());
    std::u16string_view rest = canonical.get()->view();
    const std::u16string language = takePart(rest);
    if (!language.empty() && !(locale->language = makeString(allocator, language))) return nullptr;
    // The first country ends the search: in "zh-Hant_TW", "Hant" is passed over and "TW" taken.
    // "en" leaves the country null.
    while (!rest.empty() && !locale->country) {
      const std::u16string part = takePart(rest);
      if (isCountry(part) && !(locale->country = makeString(allocator, part))) return nullptr;
    }
    return made.give();
  });
}

MRTypeRef MRLocaleGetValue(MRLocaleRef locale, MRStringRef key) {
  if (!locale) return nullptr;
  // The value still belongs to the locale; a caller who keeps it longer must retain it.
  if (MREqual(key, kMRLocaleLanguageCode)) return locale->language;
  return MREqual(key, kMRLocaleCountryCode) ? locale->country : nullptr;
}
