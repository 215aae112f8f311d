/*
 * Finds, adds and changes metadata items by key, with regard to language. A lookup gathers all
 * items with the key and orders them by the requested locale or, failing that, by the user's
 * languages, then takes the one at the requested index. Setting starts from the same lookup, and
 * changes the item found or adds a new one. Texts in user data carry a language without a country,
 * so a text set for a country can concern two items, which are handled in a fixed order.
 */
#include "objectmodel/metadata/items.h"

#include <algorithm>
#include <vector>

#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "host/counting.h"
#include "host/drop_error.h"
#include "kinemo/text_encodings.h"
#include "metadata/language_codes.h"
#include "objectmodel/settings/preferences.h"

namespace {

constexpr OSType itemClass = 'mdit';

// The user's languages, the one that is liked best first.
std::vector<std::uint16_t> userLanguages() {
  std::vector<std::uint16_t> languages;
  OwnedContainer preference;
  if (GetKinemoPreference_priv('lngl', preference.out()) == noErr) {
    const KMAtom list = KMFindChildByID_priv(preference, rootAtom, 'lngl', 1, nullptr);
    // Without a list the count is 0 and the loop does not run.
    const std::int16_t count = list ? KMCountChildrenOfType_priv(preference, list, 'lnge') : std::int16_t{0};
    for (const std::int16_t i : upTo(count)) {
      Big<std::uint16_t> language;
      const KMAtom atom = KMFindChildByIndex_priv(preference, list, 'lnge', i, nullptr);
      if (KMCopyAtomDataToPtr_priv(preference, atom, false, sizeof language, &language, nullptr) == noErr) {
        languages.push_back(language);
      }
    }
  }
  // The list is never empty, so there is at least one language to rank by.
  if (languages.empty()) languages.push_back(GetKMLanguage());
  return languages;
}

// A walk through all storage formats ends with the answer of the last one, which may not know the key.
bool isEndOfItems(OSErr error, OSType storageFormat) {
  // With storage format 0, badKeyFormat therefore also counts as the end; with a definite format
  // it stays an error.
  return error == noSuchMetaDataItem || (storageFormat == 0 && error == badKeyFormat);
}

// User data keeps the language of a locale, and not the country.
std::string languageIn(const std::string& locale) {
  std::uint32_t language = 0;
  std::string name;
  KMGetLanguageCodeInfoFromLocale(locale.data(), static_cast<std::int32_t>(locale.size()), &language, nullptr,
                                  nullptr, nullptr);
  dropError("the name stays empty", KMMetaDataPrivGetLocaleCString(language, 0, &name));
  return name;
}

bool isTextOfUserData(KMMetaDataContext metaData, KMMetaDataItem item) {
  return readItemCode(metaData, item, 'sfmt') == 'udta' && readItemCode(metaData, item, 'key ') >> 24 == 0xA9;
}

// The result points at the bytes of `value`, which must outlive it.
MetaDataItemValue itemValueOf(const MetaDataValue& value, const std::string& locale) {
  return {value.bytes.data(), static_cast<std::uint32_t>(value.bytes.size()), value.type, locale};
}

}  // namespace

// Asks for the size, reads that much and then trims to the size really read. A failure gives an
// empty string, which callers cannot tell from an empty property.
std::string readItemProperty(KMMetaDataContext metaData, KMMetaDataItem item, OSType property) {
  std::uint32_t size = 0;
  if (KMMetaDataGetItemPropertyInfo_priv(metaData, item, itemClass, property, nullptr, &size, nullptr) !=
      noErr) {
    return {};
  }
  std::string value(size, '\0');
  const OSErr error =
      KMMetaDataGetItemProperty_priv(metaData, item, itemClass, property, size, value.data(), &size);
  value.resize(error == noErr ? size : 0);
  return value;
}

std::string readItemLocale(KMMetaDataContext metaData, KMMetaDataItem item) {
  // "Undetermined" is what texts in Unicode are under when nothing is known of their language.
  const std::string locale = readItemProperty(metaData, item, 'loc ').c_str();
  return locale == "und" ? "" : locale;
}

// Zero stands for a missing code, as the variable keeps it when reading fails.
OSType readItemCode(KMMetaDataContext metaData, KMMetaDataItem item, OSType property) {
  OSType code = 0;
  dropError("it has none then",
            KMMetaDataGetItemProperty_priv(metaData, item, itemClass, property, sizeof code, &code, nullptr));
  return code;
}

// `request.index` counts from 1 among the items left after choosing and sorting. `*item` is set on
// success only, and SetMetaDataValue relies on its 0 staying there otherwise.
OSErr GetMetaDataItemForKey(KMMetaDataContext metaData, const MetaDataRequest& request,
                            KMMetaDataItem* item) {
  struct Candidate {
    KMMetaDataItem item;
    std::string locale;
    std::ptrdiff_t rank;
  };
  if (request.index == 0) return paramErr;
  const auto languages = userLanguages();
  std::vector<Candidate> candidates;
  KMMetaDataItem next = 0;
  const auto keySize = static_cast<std::uint32_t>(request.key.size());
  OSErr error = noErr;
  while ((error = KMMetaDataGetNextItem_priv(metaData, request.storageFormat, next, request.keyFormat,
                                             request.key.data(), keySize, &next)) == noErr) {
    const std::string locale = readItemLocale(metaData, next);
    // This stays when the locale gives no language.
    std::uint16_t language = anyLanguage;
    KMGetLanguageCodeInfoFromLocale(locale.data(), static_cast<std::int32_t>(locale.size()), nullptr, nullptr,
                                    nullptr, &language);
    // The rank is the place in the user's list, and a language outside it gets the length of the
    // list, behind all others. With two languages, items in a third, the second and the first rank
    // 2, 1 and 0, so the last of them is taken.
    const auto place = std::find(languages.begin(), languages.end(), language);
    candidates.push_back({next, locale, place - languages.begin()});
  }
  // Another error ends the search, even if items were found before it.
  if (!isEndOfItems(error, request.storageFormat)) return error;
  const bool haveLocales =
      std::any_of(candidates.begin(), candidates.end(), [](const Candidate& c) { return !c.locale.empty(); });
  // When no item has a locale, the requested one cannot tell them apart and is disregarded.
  if (request.locale && haveLocales) {
    const std::string language = languageIn(*request.locale);
    const auto isMeant = [&](const Candidate& c) {
      // Besides an exact match, an item in user data will do when it has the language of the
      // requested locale.
      return c.locale == request.locale ||
             (c.locale == language && readItemCode(metaData, c.item, 'sfmt') == 'udta');
    };
    // Items in other languages drop out altogether, so the answer can be noSuchMetaDataItem
    // although the key exists. A setter then adds an item and does not overwrite another language.
    std::erase_if(candidates, [&](const Candidate& c) { return !isMeant(c); });
    // Exact matches go before those by language alone, each group in the order of the walk.
    std::stable_partition(candidates.begin(), candidates.end(),
                          [&](const Candidate& c) { return c.locale == request.locale; });
  } else {
    std::stable_sort(candidates.begin(), candidates.end(),
                     [](const Candidate& a, const Candidate& b) { return a.rank < b.rank; });
  }
  if (request.index > candidates.size()) return noSuchMetaDataItem;
  *item = candidates[request.index - 1].item;
  return noErr;
}

// Where a new item goes. Some programs keep a film's table of keys in the user data, and would read its items
// by a second one.
static OSType formatForNewIn(KMMetaDataContext metaData, const MetaDataRequest& request) {
  const OSType usual = request.formatForNew();
  KMMetaDataItem item = 0;
  // Looks for a first item with any key, and only if the caller left the storage format open and
  // the item would go to 'mdta'.
  const bool hasTable = request.storageFormat == 0 && usual == 'mdta' &&
                        KMMetaDataGetNextItem_priv(metaData, 'tnrs', 0, 'mdta', nullptr, 0, &item) == noErr;
  return hasTable ? 'tnrs' : usual;
}

// Adds without looking for an item that is already there; SetMetaDataValue does that first.
OSErr AddMetaDataValue(KMMetaDataContext metaData, const MetaDataRequest& request,
                       const MetaDataValue& value) {
  return addMetaDataItem(metaData, formatForNewIn(metaData, request), request.keyFormat, request.key.data(),
                         static_cast<std::uint32_t>(request.key.size()),
                         itemValueOf(value, request.locale.value_or("")), nullptr);
}

// Other programs show the text of user data, which has no countries: what is set for one is an item of its
// own beside it. The text goes along when it has no language yet, or said the same as that item.
static OSErr setSharedText(KMMetaDataContext metaData, const MetaDataRequest& request, KMMetaDataItem own,
                           const MetaDataValue& value) {
  // The same request, confined to user data. `request.locale` must be set, as SetMetaDataValue
  // makes sure before it calls.
  MetaDataRequest inUserData = request;
  inUserData.storageFormat = 'udta';
  KMMetaDataItem shared = 0;
  // With no such text there is nothing to keep in step, which is no error.
  if (GetMetaDataItemForKey(metaData, inUserData, &shared) != noErr) return noErr;
  const bool isFree = readItemLocale(metaData, shared).empty();
  if (!isFree) {
    Owned<MRTypeRef> text, other;
    // The text has a language, so it changes only if it equals the item's present value. If both
    // say "Hello" the new text goes into both; if this one says "Hi" it stays.
    if (!own || KMMetaDataCopyItemValueAsMRType_priv(metaData, &own, text.out()) != noErr ||
        KMMetaDataCopyItemValueAsMRType_priv(metaData, &shared, other.out()) != noErr ||
        !MREqual(text, other)) {
      return noErr;
    }
  }
  return setMetaDataItem(metaData, shared, itemValueOf(value, isFree ? *request.locale : ""));
}

OSErr SetMetaDataValue(KMMetaDataContext metaData, const MetaDataRequest& request,
                       const MetaDataValue& value) {
  KMMetaDataItem item = 0;
  OSErr error = GetMetaDataItemForKey(metaData, request, &item);
  // A missing item or key is no failure here: `item` is still 0, and a new item is added below.
  if (error != noErr && error != noSuchMetaDataItem && error != noSuchMetaDataKey) return error;
  if (request.storageFormat == 0) {
    // The text types are a range, so this depends on the order of their values.
    const bool isText = value.type >= metaDataUTF8 && value.type <= metaDataText;
    // A locale is for a country when it changes on being reduced to its language: "fr-CA" is, "fr"
    // is not.
    const bool isForCountry = isText && request.formatForNew() == 'mdta' && request.locale &&
                              languageIn(*request.locale) != *request.locale;
    // Numbers and countries have no place among the texts of user data.
    if (item && (!isText || isForCountry) && isTextOfUserData(metaData, item)) item = 0;
    // This must come before the item itself is changed, because the shared text is compared with
    // its old value.
    if (isForCountry && (error = setSharedText(metaData, request, item, value)) != noErr) return error;
  }
  // Zero here means that none was found, or that the one found was a text in user data which must
  // not take this value.
  if (!item) return AddMetaDataValue(metaData, request, value);
  // An item that has a language was chosen for it.
  const bool getsLocale = request.locale && readItemLocale(metaData, item).empty();
  return setMetaDataItem(metaData, item, itemValueOf(value, getsLocale ? *request.locale : ""));
}
