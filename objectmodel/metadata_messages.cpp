/*
 * Answers the messages that get, set, add and remove metadata in a KMMetaDataContext. The three
 * functions at the end first turn the message into a Request and, for storing, a Value, and then
 * act on the items of the context. GetMetaDataItemForKey makes the choice among items for getting,
 * setting, removing and the plain dictionaries, so index and locale work alike there. The
 * properties 'meta' and 'metx' take another path, which walks through the items and builds a
 * dictionary. Nothing is kept here between calls; errors are passed on as OSErr codes.
 */
#include <algorithm>
#include <bit>
#include <optional>
#include <string>
#include <vector>

#include "dataobjects/parameters.h"
#include "dataobjects/text_output.h"
#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "host/mirel/mirel.h"
#include "host/text.h"
#include "kinemo/object_messages.h"
#include "kinemo/text_encodings.h"
#include "metadata/metadata.h"
#include "objectmodel/core_values.h"
#include "objectmodel/preferences.h"

namespace {

// ---- What is asked for

constexpr OSType commonKeys[] = {'albm', 'arts', 'artw', 'auth', 'cdat', 'chap', 'cmmt', 'comp',
                                 'cprt', 'desc', 'dtor', 'genr', 'info', 'keyw', 'name', 'orif',
                                 'oris', 'perf', 'prod', 'soft', 'wrtr', 'year'};
// Octal 251 is the byte 0xA9. readRequest looks here before it looks at commonKeys, and a code in
// neither list is no property.
constexpr OSType userDataKeys[] = {
    "\251ART"_code, "\251PRD"_code, "\251alb"_code, "\251aut"_code, "\251chp"_code, "\251cmt"_code,
    "\251com"_code, "\251cpy"_code, "\251day"_code, "\251des"_code, "\251dir"_code, "\251dis"_code,
    "\251ed1"_code, "\251enc"_code, "\251fmt"_code, "\251gen"_code, "\251hst"_code, "\251inf"_code,
    "\251key"_code, "\251mak"_code, "\251mod"_code, "\251nam"_code, "\251ope"_code, "\251prd"_code,
    "\251prf"_code, "\251req"_code, "\251src"_code, "\251swr"_code, "\251trk"_code, "\251url"_code,
    "\251wrn"_code, "\251wrt"_code, 'href',         'next'};

// The array is taken by reference, so its length is known at compile time and a new key needs no
// count to be changed.
template <std::size_t count>
bool contains(const OSType (&keys)[count], OSType key) {
  return std::find(std::begin(keys), std::end(keys), key) != std::end(keys);
}

struct Request {
  // A storage format of 0 makes the search go through all formats.
  OSType storageFormat = 0, keyFormat = 0;
  std::string key;  // the bytes; a code in the machine's order
  // Counts from 1 among the items that fit; 0 is refused by GetMetaDataItemForKey.
  std::uint32_t index = 1;
  // Empty means that no locale was asked for.
  std::string locale;
};

// Copies the code as it lies in memory, in the machine's order, which is the form Request holds
// its keys in.
std::string bytesOf(OSType code) { return {reinterpret_cast<const char*>(&code), sizeof code}; }
// Goes by the length and not by a closing zero, so zero bytes within the data are kept. The
// reference must not be null; the callers test that.
std::string bytesOf(MRDataRef data) {
  return {reinterpret_cast<const char*>(MRDataGetBytes(data)),
          static_cast<std::size_t>(MRDataGetLength(data))};
}

OSErr readLocale(ComponentMessage message, std::string* locale) {
  // Starts out empty, so a message without 'loc ' gives an empty locale. There is room for 32
  // characters and the closing zero.
  char text[33] = "";
  const OSErr error = getOptionalParameter(message, 'loc ', 'cstr', &text);
  *locale = text;
  return error;
}

// A key in the message. One of up to four bytes is a code for the formats whose keys are codes.
OSErr readKey(ComponentMessage message, OSType storageFormat, Request* request) {
  Owned<MRDataRef> data;
  OSErr error = getParameter(message, 'key ', 'mrdt', &data);
  if (error != noErr) return error;
  // The parameter can be there and still hold a null reference, which bytesOf could not take.
  if (!data) return paramErr;
  request->key = bytesOf(data);
  const bool isShort = request->key.size() <= sizeof(OSType);
  // With 'tnrs' the length of the key decides: four bytes give 'tnsk', five give 'tnlk'. Other
  // storage formats lend the key format their own code. This is the default that 'keyf' may
  // replace in the next step.
  request->keyFormat = storageFormat == 'tnrs' ? (isShort ? 'tnsk' : 'tnlk') : storageFormat;
  error = getOptionalParameter(message, 'keyf', 'code', &request->keyFormat);
  const bool isCode =
      request->keyFormat == 'comn' || request->keyFormat == 'udta' || request->keyFormat == 'tnsk';
  // Tested after 'keyf' has been read, since that may change whether the key is a code. The four
  // bytes come high byte first and are put into the machine's order; keys of another length stay
  // as they came.
  if (error == noErr && isCode && request->key.size() == sizeof(OSType)) {
    Big<OSType> code;
    std::copy(request->key.begin(), request->key.end(), reinterpret_cast<char*>(&code));
    request->key = bytesOf(code);
  }
  return error;
}

// `setsFormat`: where a value is stored that has no other place.
OSErr readRequest(ComponentMessage message, OSType property, bool isSet, Request* request) {
  // Lets a sender write '@' for the byte 0xA9: '@nam' is 0x406E616D and becomes 0xA96E616D, which
  // userDataKeys contains.
  if (property >> 24 == '@') property = (property & 0xFFFFFF) | 0xA9000000;
  const bool isByKey = property == 'udat' || property == 'mdta' || property == 'tnrs';
  OSErr error = noErr;
  // A search may leave the storage format open as 0, but storing needs a definite place. For a
  // set, a user data key therefore gets 'udta' and a common key 'mdta', unless 'sfmt' says
  // otherwise further down.
  if (isByKey) {
    // The property is called 'udat' while the format is 'udta'; the other two share their code
    // with the format.
    request->storageFormat = property == 'udat' ? 'udta' : property;
    error = readKey(message, request->storageFormat, request);
  } else if (contains(userDataKeys, property)) {
    *request = {isSet ? OSType{'udta'} : OSType{0}, 'udta', bytesOf(property)};
  } else if (contains(commonKeys, property)) {
    *request = {isSet ? OSType{'mdta'} : OSType{0}, 'comn', bytesOf(property)};
  } else {
    return noSuchProperty;
  }
  if (error == noErr) error = getOptionalParameter(message, 'indx', 'ui32', &request->index);
  // A set by key leaves 'sfmt' unread, as the property has already named the format.
  if (error == noErr && !(isByKey && isSet)) {
    error = getOptionalParameter(message, 'sfmt', 'code', &request->storageFormat);
  }
  return error == noErr ? readLocale(message, &request->locale) : error;
}

// ---- Values

struct Value {
  // What goes into the item unchanged, with numbers and UTF-16 text already in file order.
  std::string bytes;
  // Remains for raw data unless the message has a 'dtyp'; the readers of text and numbers replace
  // it.
  std::uint32_t type = metaDataBytes;
};

// The text as bytes; nothing when the encoding lacks a character.
std::optional<std::string> encode(MRStringRef text, TextEncoding encoding) {
  // The reference is owned here and released once its bytes are copied. A null result becomes
  // nullopt, which readText uses both as a test and as an error.
  const Owned<MRDataRef> data(MRStringCreateExternalRepresentation(nullptr, text, encoding, 0));
  return data ? std::optional(bytesOf(data)) : std::nullopt;
}

// Both byte orders of UTF-16 share a type, as readText stores big-endian text even if
// little-endian was asked for. Encodings not listed are classic ones.
std::uint32_t typeOfText(TextEncoding encoding) {
  switch (encoding) {
    case encodingUTF8:
      return metaDataUTF8;
    case encodingUTF16:
    case encodingUTF16BigEndian:
    case encodingUTF16LittleEndian:
      return metaDataUTF16;
    default:
      return metaDataText;
  }
}

constexpr TextEncoding anyEncoding = 0xFFFFFFFF;  // the classic one where that will do

OSErr readText(ComponentMessage message, TextEncoding encoding, Value* value) {
  Owned<MRStringRef> text;
  const OSErr error = getParameter(message, 'data', 'mrst', &text);
  if (error != noErr) return error;
  if (!text) return paramErr;
  if (encoding == anyEncoding) {
    // A trial run whose bytes are dropped; it shows whether encodingRoman has each character of
    // the text.
    const bool isClassic = encode(text, encodingRoman).has_value();
    // The length is tested first because an empty text would also pass as classic. A text with a
    // character that encodingRoman lacks goes to UTF-8.
    encoding = MRStringGetLength(text) == 0 ? encodingUTF16 : isClassic ? encodingRoman : encodingUTF8;
  }
  // In files the high byte comes first.
  if (encoding == encodingUTF16LittleEndian) encoding = encodingUTF16BigEndian;
  const auto bytes = encode(text, encoding);
  // Reached when the chosen encoding can't hold the text, for example an ASCII encoding named in
  // 'vcod' and a text with an accent. The value is then left untouched.
  if (!bytes) return unsupportedConversion;
  *value = {*bytes, typeOfText(encoding)};
  return noErr;
}

template <typename T>
OSErr readNumber(ComponentMessage message, OSType parameterType, std::uint32_t type, Value* value) {
  T number{};
  const OSErr error = getParameter(message, 'data', parameterType, &number);
  // Puts the high byte first whatever the machine does: the 16-bit number 258 becomes 01 02. This
  // happens even after an error, so the caller must check the result before it uses the value.
  const Big<T> stored = number;
  *value = {{reinterpret_cast<const char*>(&stored), sizeof stored}, type};
  return error;
}

OSErr readValue(ComponentMessage message, Value* value) {
  TextEncoding encoding = anyEncoding;
  // Comes before the data, since an encoding turns data of an unlisted type into text.
  OSErr error = getOptionalParameter(message, 'vcod', 'ui32', &encoding);
  if (error != noErr) return error;
  OSType type = 0;
  // Asks for the type alone; the data is fetched by the reader chosen below, in the form that
  // suits it.
  error = GetNamedComponentMessageParameterInfo(message, 0, 'data', &type, nullptr, nullptr);
  if (error != noErr) return error;
  switch (type) {
    case 'int8':
    case 'bool':
    case 'mrbo':
      // Truth values are requested as 'int8' as well and take one signed byte.
      error = readNumber<std::int8_t>(message, 'int8', metaDataSigned, value);
      break;
    case 'shor':
      error = readNumber<std::int16_t>(message, type, metaDataSigned, value);
      break;
    case 'long':
      error = readNumber<std::int32_t>(message, type, metaDataSigned, value);
      break;
    case 'comp':
      error = readNumber<std::int64_t>(message, type, metaDataSigned, value);
      break;
    case 'uin8':
      error = readNumber<std::uint8_t>(message, type, metaDataUnsigned, value);
      break;
    case 'ui16':
      error = readNumber<std::uint16_t>(message, type, metaDataUnsigned, value);
      break;
    case 'ui32':
      error = readNumber<std::uint32_t>(message, type, metaDataUnsigned, value);
      break;
    case 'ui64':
      error = readNumber<std::uint64_t>(message, type, metaDataUnsigned, value);
      break;
    case 'sing':
      error = readNumber<float>(message, type, metaDataFloat32, value);
      break;
    case 'doub':
    // A number object is stored as a double even if it is whole: 5 takes eight bytes of
    // metaDataFloat64.
    case 'mrnm':
      error = readNumber<double>(message, 'doub', metaDataFloat64, value);
      break;
    case 'cstr':
    case 'pstr':
    case 'cbuf':
    case 'text':
    case 'mrst':
    case 'mrms':
      error = readText(message, encoding, value);
      break;
    default: {
      // Without an encoding the data is taken as it is and its type stays metaDataBytes.
      if (encoding != anyEncoding) {
        error = readText(message, encoding, value);
        break;
      }
      Owned<MRDataRef> data;
      error = getParameter(message, 'data', 'mrdt', &data);
      if (error != noErr) return error;
      if (!data) return paramErr;
      value->bytes = bytesOf(data);
    }
  }
  // Has to come after the switch, whose readers set a type and would overwrite the one in the
  // message. The bytes are not converted to the new type.
  if (error == noErr) error = getOptionalParameter(message, 'dtyp', 'ui32', &value->type);
  // Text that begins with its low byte is turned round.
  if (value->type == metaDataUTF16 && value->bytes.starts_with("\xFF\xFE")) {
    // Swaps the mark along with the text: FF FE 41 00 becomes FE FF 00 41. The bound i + 1 leaves
    // a single last byte where it is.
    for (std::size_t i = 0; i + 1 < value->bytes.size(); i += 2)
      std::swap(value->bytes[i], value->bytes[i + 1]);
  }
  return error;
}

// ---- Items

constexpr OSType itemClass = 'mdit';

// Asks for the size first and for the bytes afterwards. A property that is missing or can't be
// read gives an empty string, so callers can't tell it from an empty one.
std::string readItemProperty(KMMetaDataContext metaData, KMMetaDataItem item, OSType property) {
  std::uint32_t size = 0;
  if (KMMetaDataGetItemPropertyInfo_priv(metaData, item, itemClass, property, nullptr, &size, nullptr) !=
      noErr) {
    return {};
  }
  std::string value(size, '\0');
  const OSErr error =
      KMMetaDataGetItemProperty_priv(metaData, item, itemClass, property, size, value.data(), &size);
  // The second call may report another size than the first, and the string is cut to it.
  value.resize(error == noErr ? size : 0);
  return value;
}

std::string readItemLocale(KMMetaDataContext metaData, KMMetaDataItem item) {
  // The trip through c_str ends the text at its first zero. setLocale stores that zero with the
  // locale, and with it "en" would be three characters long and unequal to the "en" of a request.
  return readItemProperty(metaData, item, 'loc ').c_str();
}

OSType readItemCode(KMMetaDataContext metaData, KMMetaDataItem item, OSType property) {
  // Remains 0 when the item lacks the property; describeItem and CreateMetaDataDictionary read a
  // 'ckey' of 0 as no common key.
  OSType code = 0;
  KMMetaDataGetItemProperty_priv(metaData, item, itemClass, property, sizeof code, &code, nullptr);
  return code;
}

// The user's languages, the one that is liked best first.
std::vector<std::uint16_t> userLanguages() {
  std::vector<std::uint16_t> languages;
  OwnedContainer preference;
  if (GetKinemoPreference_priv('lngl', preference.out()) == noErr) {
    const KMAtom list = KMFindChildByID_priv(preference, rootAtom, 'lngl', 1, nullptr);
    // Without a list the count is 0, and the loop does not run.
    const std::int16_t count = list ? KMCountChildrenOfType_priv(preference, list, 'lnge') : std::int16_t{0};
    // The children are counted from 1, and their order is the order of preference.
    for (std::int16_t i = 1; i <= count; ++i) {
      Big<std::uint16_t> language;
      const KMAtom atom = KMFindChildByIndex_priv(preference, list, 'lnge', i, nullptr);
      // An entry that can't be read is skipped, and the later ones move up.
      if (KMCopyAtomDataToPtr_priv(preference, atom, false, sizeof language, &language, nullptr) == noErr) {
        languages.push_back(language);
      }
    }
  }
  // So the list is not empty, and there is a language to rank by even without a preference.
  if (languages.empty()) languages.push_back(GetKMLanguage());
  return languages;
}

// A walk through all storage formats ends with the answer of the last one, which may not know the key.
bool isEndOfItems(OSErr error, OSType storageFormat) {
  // When one storage format was named, badKeyFormat is a real error and not the end of the walk.
  return error == noSuchMetaDataItem || (storageFormat == 0 && error == badKeyFormat);
}

// Among items of the same key the user's languages decide, unless a locale is given.
OSErr GetMetaDataItemForKey(KMMetaDataContext metaData, const Request& request, KMMetaDataItem* item) {
  struct Candidate {
    KMMetaDataItem item;
    std::string locale;
    // The place in the user's list, where lower is better. With two languages the ranks are 0 and
    // 1, and an item in neither gets 2.
    std::ptrdiff_t rank;
  };
  // The index is lowered by one at the end, and 0 would wrap round to a huge number.
  if (request.index == 0) return paramErr;
  const auto languages = userLanguages();
  std::vector<Candidate> candidates;
  KMMetaDataItem next = 0;
  const auto keySize = static_cast<std::uint32_t>(request.key.size());
  OSErr error = noErr;
  // The item found last is also where the search goes on, and 0 starts it. The loop ends with an
  // error in any case, which the test after it sorts out.
  while ((error = KMMetaDataGetNextItem_priv(metaData, request.storageFormat, next, request.keyFormat,
                                             request.key.data(), keySize, &next)) == noErr) {
    const std::string locale = readItemLocale(metaData, next);
    // Set for each item anew, so that a locale without a known language does not inherit the one
    // before.
    std::uint16_t language = anyLanguage;
    KMGetLanguageCodeInfoFromLocale(locale.data(), static_cast<std::int32_t>(locale.size()), nullptr, nullptr,
                                    nullptr, &language);
    const auto place = std::find(languages.begin(), languages.end(), language);
    candidates.push_back({next, locale, place - languages.begin()});
  }
  if (!isEndOfItems(error, request.storageFormat)) return error;
  // Tells whether the locales can be used at all. If no item has one, the locale asked for is
  // disregarded and the ranking applies.
  const bool haveLocales =
      std::any_of(candidates.begin(), candidates.end(), [](const Candidate& c) { return !c.locale.empty(); });
  if (!request.locale.empty() && haveLocales) {
    // With items "en" and "fr" and a request for "fr", one candidate remains, and the index counts
    // among those that remain.
    std::erase_if(candidates, [&](const Candidate& c) { return c.locale != request.locale; });
  } else {
    // Items of equal rank must keep the order of the walk, or the same index could mean different
    // items.
    std::stable_sort(candidates.begin(), candidates.end(),
                     [](const Candidate& a, const Candidate& b) { return a.rank < b.rank; });
  }
  // Also catches the case that nothing was found, since the index is at least 1.
  if (request.index > candidates.size()) return noSuchMetaDataItem;
  *item = candidates[request.index - 1].item;
  return noErr;
}

OSErr setLocale(KMMetaDataContext metaData, KMMetaDataItem item, const std::string& locale) {
  // Stays 0 if the question fails, and the property then counts as not writable.
  std::uint32_t flags = 0;
  KMMetaDataGetItemPropertyInfo_priv(metaData, item, itemClass, 'loc ', nullptr, nullptr, &flags);
  // An item that can't take a locale is no error; it is stored without one.
  if (locale.empty() || !(flags & metaDataPropertyWritable)) return noErr;
  // One more than the length, so that the closing zero is stored too.
  return KMMetaDataSetItemProperty_priv(metaData, item, itemClass, 'loc ',
                                        static_cast<std::uint32_t>(locale.size() + 1), locale.c_str());
}

OSErr AddMetaDataValue(KMMetaDataContext metaData, const Request& request, const Value& value) {
  KMMetaDataItem item = 0;
  OSErr error = KMMetaDataAddItem_priv(metaData, request.storageFormat, request.keyFormat, request.key.data(),
                                       static_cast<std::uint32_t>(request.key.size()), value.bytes.data(),
                                       static_cast<std::uint32_t>(value.bytes.size()), value.type, &item);
  if (error != noErr) return error;
  error = setLocale(metaData, item, request.locale);
  // An item whose locale can't be set is taken out again, so a failed call leaves no half-finished
  // item. The first error is the one returned.
  if (error != noErr) KMMetaDataRemoveItem_priv(metaData, item);
  return error;
}

OSErr SetMetaDataValue(KMMetaDataContext metaData, const Request& request, const Value& value) {
  KMMetaDataItem item = 0;
  // Uses the index and locale of the request. If there is an item in "en" and "fr" is asked for,
  // none is found, and a second item is added beside the first.
  OSErr error = GetMetaDataItemForKey(metaData, request, &item);
  if (error == noErr) {
    // Replaces bytes and type in place, so the item keeps its identity.
    error = KMMetaDataSetItem_priv(metaData, item, value.bytes.data(),
                                   static_cast<std::uint32_t>(value.bytes.size()), value.type);
  }
  if (error == noSuchMetaDataItem || error == noSuchMetaDataKey)
    return AddMetaDataValue(metaData, request, value);
  // The locale is written after the value. If that fails, the new value stays in the item.
  return error == noErr ? setLocale(metaData, item, request.locale) : error;
}

// ---- Dictionaries with everything

Owned<MRStringRef> stringOf(const std::string& text) { return coreString(text, encodingUTF8); }
// Turns the code into its four characters; a plain conversion to text would give a number.
Owned<MRStringRef> stringOf(OSType code) { return coreString(fourCharacters(code)); }

// These keys are read as codes, and those of other formats as text.
bool isCodeFormat(OSType keyFormat) {
  return keyFormat == 'comn' || keyFormat == 'udta' || keyFormat == 'tnsk';
}

Owned<MRStringRef> keyOf(KMMetaDataContext metaData, KMMetaDataItem item) {
  if (isCodeFormat(readItemCode(metaData, item, 'keyf')))
    return stringOf(readItemCode(metaData, item, 'key '));
  // Ends the key at its first zero byte.
  return stringOf(readItemProperty(metaData, item, 'key ').c_str());
}

void put(MRMutableDictionaryRef dictionary, MRStringRef key, MRTypeRef value) {
  // Lets callers pass on what they could not create or read: a null value leaves the entry out.
  if (value) MRDictionarySetValue(dictionary, key, value);
}

Owned<MRMutableDictionaryRef> describeItem(KMMetaDataContext metaData, KMMetaDataItem item) {
  auto one = newDictionary();
  if (!one) return one;
  put(one, MRLiteral("StorageFormat"), stringOf(readItemCode(metaData, item, 'sfmt')));
  put(one, MRLiteral("KeyFormat"), stringOf(readItemCode(metaData, item, 'keyf')));
  // A common key of 0 means there is none, and the entry is left out.
  if (const OSType common = readItemCode(metaData, item, 'ckey'))
    put(one, MRLiteral("CommonKey"), stringOf(common));
  put(one, MRLiteral("Key"), keyOf(metaData, item));
  const auto type = static_cast<std::int32_t>(readItemCode(metaData, item, 'dtyp'));
  put(one, MRLiteral("DataType"), Owned<MRNumberRef>(MRNumberCreate(nullptr, kMRNumberSInt32, &type)));
  Owned<MRTypeRef> value;
  // The result is not checked, because value stays null on failure and put then omits "Value"; the
  // rest of the description remains useful.
  KMMetaDataCopyItemValueAsMRType_priv(metaData, &item, value.out());
  put(one, MRLiteral("Value"), value);
  const std::string locale = readItemLocale(metaData, item);
  if (!locale.empty()) put(one, MRLiteral("Locale"), stringOf(locale));
  return one;
}

// The first two give one value for a key, under the common key where there is one or under the
// item's own key. The third gives an array of descriptions with an entry for each item.
enum class Listing { byCommonKey, byOwnKey, extended };

OSErr CreateMetaDataDictionary(KMMetaDataContext metaData, OSType storageFormat, const std::string& locale,
                               Listing listing, Owned<MRMutableDictionaryRef>* result) {
  *result = newDictionary();
  if (!*result) return memFullErr;
  KMMetaDataItem item = 0;
  OSErr error = noErr;
  // Key format 0 and no key let the walk visit items whatever their key. The item found last is
  // the point to go on from.
  while ((error = KMMetaDataGetNextItem_priv(metaData, storageFormat, item, 0, nullptr, 0, &item)) == noErr) {
    const OSType common = listing == Listing::byOwnKey ? 0 : readItemCode(metaData, item, 'ckey');
    // An item with the common key 'name' is listed as "name"; one without a common key goes under
    // its own.
    const Owned<MRStringRef> key = common ? stringOf(common) : keyOf(metaData, item);
    if (!key) continue;
    const void* there = MRDictionaryGetValue(*result, key);
    if (listing == Listing::extended) {
      // The dictionary owns the array it returns, so a reference is retained here to match the
      // release by Owned.
      auto items =
          Owned<MRMutableArrayRef>::retained(static_cast<MRMutableArrayRef>(const_cast<void*>(there)));
      // The first item with this key starts the array.
      if (!items) items.reset(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
      const auto one = describeItem(metaData, item);
      if (!items || !one) return memFullErr;
      MRArrayAppendValue(items, one);
      put(*result, key, items);
      continue;
    }
    // The first item of a key settles the entry. If no value could be read for it, nothing was
    // put, and the next item with the key tries again.
    if (there) continue;
    // Of several items with this key the one that suits the user.
    Request same{storageFormat, common ? OSType{'comn'} : readItemCode(metaData, item, 'keyf'),
                 common ? bytesOf(common) : readItemProperty(metaData, item, 'key '), 1, locale};
    KMMetaDataItem chosen = 0;
    Owned<MRTypeRef> value;
    // The item chosen may differ from the one the walk has reached. The search takes the same
    // storage format and locale with index 1, so the dictionary shows what a single question
    // would. A failure leaves the key out and does not stop the listing.
    if (GetMetaDataItemForKey(metaData, same, &chosen) == noErr &&
        KMMetaDataCopyItemValueAsMRType_priv(metaData, &chosen, value.out()) == noErr) {
      put(*result, key, value);
    }
  }
  // Running out of items is the normal end; other errors are passed on.
  return error == noSuchMetaDataItem ? noErr : error;
}

OSErr getDictionary(OSType property, ComponentMessage message, KMMetaDataContext metaData) {
  constexpr std::uint32_t byOwnKeys = 0x1;
  OSType storageFormat = 0;
  std::uint32_t flags = 0;
  std::string locale;
  OSErr error = getOptionalParameter(message, 'sfmt', 'code', &storageFormat);
  if (error == noErr) error = readLocale(message, &locale);
  if (error == noErr) error = getOptionalParameter(message, 'flag', 'ui32', &flags);
  if (error != noErr) return error;
  // 'metx' goes before the flag, which matters for 'meta' alone. The extended listing also makes
  // no use of the locale, as it leaves no item out.
  const Listing listing = property == 'metx'  ? Listing::extended
                          : flags & byOwnKeys ? Listing::byOwnKey
                                              : Listing::byCommonKey;
  Owned<MRMutableDictionaryRef> dictionary;
  error = CreateMetaDataDictionary(metaData, storageFormat, locale, listing, &dictionary);
  return error != noErr ? error : setResult(message, 'mrdr', dictionary);
}

// Passes the address of the local reference with the size of a pointer, not the size of the
// object.
OSErr setReplyObject(ComponentMessage message, OSType name, OSType type, MRTypeRef object) {
  return SetNamedComponentMessageParameter(message, 0, name, type, sizeof object, &object,
                                           replyParameter | coreObjectParameter);
}

}  // namespace

OSErr KMGetMetaDataPropertyWithMessage(OSType, OSType property, ComponentMessage message,
                                       KMMetaDataContext metaData) {
  return withoutExceptions([&]() -> OSErr {
    // Tested before readRequest, which knows neither code and would answer noSuchProperty.
    if (property == 'meta' || property == 'metx') return getDictionary(property, message, metaData);
    Request request;
    KMMetaDataItem item = 0;
    Owned<MRTypeRef> value;
    OSErr error = readRequest(message, property, false, &request);
    if (error == noErr) error = GetMetaDataItemForKey(metaData, request, &item);
    // A step is taken only if those before it succeeded, so item has been found by now.
    if (error == noErr) error = KMMetaDataCopyItemValueAsMRType_priv(metaData, &item, value.out());
    if (error == noErr) error = setResult(message, 'mrty', value);
    // Reports the locale of the chosen item, which may differ from the one asked for.
    if (error == noErr)
      error = setReplyObject(message, 'loc ', 'mrst', stringOf(readItemLocale(metaData, item)));
    if (error != noErr) return error;
    return setReplyParameter(message, 'dtyp', 'ui32', readItemCode(metaData, item, 'dtyp'));
  });
}

OSErr KMSetMetaDataPropertyWithMessage(OSType, OSType property, ComponentMessage message,
                                       KMMetaDataContext metaData) {
  return withoutExceptions([&]() -> OSErr {
    Request request;
    Value value;
    OSErr error = readRequest(message, property, true, &request);
    if (error == noErr) error = readValue(message, &value);
    if (error == noErr) error = SetMetaDataValue(metaData, request, value);
    // Tells the sender the type that was stored, which readValue may have chosen itself.
    if (error == noErr) error = setReplyParameter(message, 'dtyp', 'ui32', value.type);
    // The locale sent back is that of the request, even if the item could not take it.
    return error == noErr ? setReplyObject(message, 'loc ', 'mrst', stringOf(request.locale)) : error;
  });
}

OSErr KMDoMetaDataCommandWithMessage(OSType command, ComponentMessage message, KMMetaDataContext metaData) {
  return withoutExceptions([&]() -> OSErr {
    // Refuses other commands before anything is read from the message.
    if (command != 'amta' && command != 'rmta') return unknownCommand;
    Request request;
    // The default when 'sfmt' is missing. It must be settled before readKey, which derives the key
    // format from it.
    request.storageFormat = 'mdta';
    OSErr error = getOptionalParameter(message, 'sfmt', 'code', &request.storageFormat);
    if (error == noErr) error = readKey(message, request.storageFormat, &request);
    if (error != noErr) return error;
    if (command == 'amta') {
      Value value;
      // Read for adding alone; a removal leaves the locale empty.
      error = readLocale(message, &request.locale);
      if (error == noErr) error = readValue(message, &value);
      return error != noErr ? error : AddMetaDataValue(metaData, request, value);
    }
    KMMetaDataItem item = 0;
    error = getOptionalParameter(message, 'indx', 'ui32', &request.index);
    // With no locale and the index left at 1, the item that suits the user's languages best is
    // removed, which need not be the first one stored.
    if (error == noErr) error = GetMetaDataItemForKey(metaData, request, &item);
    return error != noErr ? error : KMMetaDataRemoveItem_priv(metaData, item);
  });
}
