#include "metadata/user_data_items.h"

#include <algorithm>

#include "host/drop_error.h"
#include "kinemo/error_numbers.h"
#include "metadata/common_keys.h"
#include "metadata/language_codes.h"
#include "metadata/text_codes.h"
#include "metadata/user_data_text.h"

namespace {

constexpr std::uint32_t exactLanguage = 1;

std::uint32_t dataTypeOf(const UserDataItemName& name, std::string_view value) {
  const bool isAddress = name.type == 'href' || name.type == 'next';
  if (!holdsTexts(name.type) && !isAddress) return metaDataBytes;
  const bool isPlain = std::ranges::all_of(value, [](char c) { return static_cast<signed char>(c) >= 0; });
  if (isAddress && !isPlain && isTextIn(value, encodingUTF8)) return metaDataUTF8;
  if (isClassicCode(name.language)) return metaDataText;
  const TextEncoding encoding = encodingUnder(name.language, value);
  return encoding == encodingUTF8 ? metaDataUTF8 : encoding == encodingUTF16 ? metaDataUTF16 : metaDataBytes;
}

std::string_view givenBytes(const MetaDataItemValue& value) {
  return {static_cast<const char*>(value.bytes), value.bytes ? value.size : 0};
}
bool isTextValue(const MetaDataItemValue& value) {
  return value.dataType >= metaDataUTF8 && value.dataType <= metaDataText;
}

// The codes of a locale's language: 0 for the packed one without a language. A classic one that it shares
// with another language, as Bokmål does with Norwegian, would be read as that.
OSErr readCodes(std::string_view locale, std::uint16_t* packed, std::uint16_t* classic) {
  OSErr error = KMMetaDataPrivGetLanguageCodeInfo(locale.data(), static_cast<std::int32_t>(locale.size()),
                                                  nullptr, nullptr, packed, classic);
  if (error != noErr || *packed == 0) return error;
  std::uint16_t readAs = 0;
  error = KMGetLanguageCodeInfo_priv(*classic, languageClassic, nullptr, nullptr, &readAs, nullptr, nullptr);
  if (readAs != *packed) *classic = anyLanguage;
  return error;
}

// The code of a locale's language, of the same kind as the one before if the language has such a code. An
// empty name is no language.
OSErr codeForLocale(std::int16_t before, std::string_view locale, std::int16_t* language) {
  std::uint16_t packed = 0, classic = 0;
  const OSErr error = readCodes(locale, &packed, &classic);
  if (error != noErr) return error;
  const bool staysClassic = isClassicCode(before) && (packed == 0 || classic != anyLanguage);
  if (packed == 0) {
    *language = staysClassic ? anyLanguage : undeterminedLanguage;
  } else {
    *language = static_cast<std::int16_t>(staysClassic ? classic : packed);
  }
  return noErr;
}

}  // namespace

OSErr UserDataItems::readType(const MetaDataKey& key, OSType* type) {
  *type = 0;
  if (key.format == 0) return noErr;
  if (key.format != 'udta' && key.format != 'comn') return badKeyFormat;
  if (!key.isGiven()) return noErr;
  const OSErr error = key.readCode(type);
  if (error != noErr || key.format == 'udta' || *type == 0) return error;
  *type = findCommonKey(&CommonKey::code, *type).userData;
  return *type ? OSErr{noErr} : noSuchMetaDataItem;
}

bool UserDataItems::nextLanguage(const UserDataItemName& current, bool first, std::int16_t* language) const {
  std::uint16_t found = 0;
  const OSErr error = getNextUserDataScriptTag(list_, current.type, current.index, first,
                                               static_cast<std::uint16_t>(current.language), &found);
  if (error == noErr) *language = static_cast<std::int16_t>(found);
  return error == noErr;
}

bool UserDataItems::nextText(UserDataItemName* name) const {
  const std::uint32_t previous = names_.numberOf(*name);
  const auto wasPassed = [&] { return names_.wasPassed(previous, names_.numberOf(*name)); };
  bool isThere = nextLanguage(*name, false, &name->language);
  if (!isThere || !wasPassed()) return isThere;
  isThere = nextLanguage(*name, true, &name->language);
  while (isThere && wasPassed()) isThere = nextLanguage(*name, false, &name->language);
  return isThere;
}

bool UserDataItems::advance(UserDataItemName* name, bool staysInType) const {
  if (name->index > 0 && holdsTexts(name->type) && nextText(name)) return true;
  while (name->type) {
    const std::int16_t count = CountUserDataType_priv(list_, name->type);
    while (name->index < count) {
      ++name->index;
      name->language = anyLanguage;
      // An item whose texts are all gone has nothing to show.
      if (!holdsTexts(name->type) || nextLanguage(*name, true, &name->language)) return true;
    }
    if (staysInType) return false;
    *name = {GetNextUserDataType_priv(list_, name->type), anyLanguage, 0};
  }
  return false;
}

OSErr UserDataItems::next(ItemNumber previous, const MetaDataKey& key, ItemNumber* item) {
  OSType wanted = 0;
  if (const OSErr error = readType(key, &wanted)) return error;
  UserDataItemName name{wanted ? wanted : GetNextUserDataType_priv(list_, 0), anyLanguage, 0};
  if (previous) {
    const UserDataItemName* last = names_.find(previous);
    if (!last) return badMetaDataItem;
    if (wanted && last->type != wanted) return noSuchMetaDataItem;
    name = *last;
  }
  if (!advance(&name, wanted != 0)) return noSuchMetaDataItem;
  *item = names_.numberOf(name);
  if (holdsTexts(name.type)) names_.pass(previous, *item);
  return noErr;
}

OSErr UserDataItems::count(const MetaDataKey& key, std::uint32_t* count) {
  OSType type = 0;
  const OSErr error = readType(key, &type);
  if (error == noErr) *count = static_cast<std::uint32_t>(CountUserDataTypePriv(list_, type));
  return error == noSuchMetaDataItem ? OSErr{noErr} : error;
}

OSErr UserDataItems::add(const MetaDataKey& key, const MetaDataItemValue& value, ItemNumber* item) {
  constexpr std::int16_t mostItems = 255;
  OSType type = 0;
  OSErr error = readType(key, &type);
  if (error == noSuchMetaDataItem || (error == noErr && type == 0)) return paramErr;
  if (error != noErr) return error;
  names_.makeRoom();
  const std::string_view given = givenBytes(value);
  UserDataItemName name{type, anyLanguage, 1};
  if (holdsTexts(type)) {
    if (!isTextValue(value)) return paramErr;
    error = addText(name, value);
  } else {
    const std::int16_t count = CountUserDataType_priv(list_, type);
    if (count >= mostItems) return badMetaData;
    name.index = static_cast<std::uint16_t>(count + 1);
    OwnedHandle data;
    error = QRMemPtrToHand(given.data(), data.out(), static_cast<Size>(given.size()));
    if (error == noErr) error = AddUserData_priv(list_, data, type);
  }
  if (error == noErr) *item = names_.numberOf(name);
  return error;
}

OSErr UserDataItems::set(ItemNumber item, const MetaDataItemValue& value) {
  const UserDataItemName* known = names_.find(item);
  if (!known) return badMetaDataItem;
  UserDataItemName name = *known;
  if (!holdsTexts(name.type) || !isTextValue(value)) return write(name, givenBytes(value));
  std::int16_t language = name.language;
  OSErr error = value.locale.empty() ? OSErr{noErr} : codeForLocale(name.language, value.locale, &language);
  if (error == noErr) error = put(name, language, givenBytes(value), encodingUnder(language, value.dataType));
  if (error == noErr) names_.rename(item, name);
  return error;
}

OSErr UserDataItems::remove(ItemNumber item) {
  const UserDataItemName* known = names_.find(item);
  if (!known) return badMetaDataItem;
  const UserDataItemName name = *known;
  const auto textCount = [&] {
    return holdsTexts(name.type) ? CountUserDataStringPriv(list_, name.type, name.index) : 0;
  };
  OSErr error = noErr;
  if (textCount() > 0) {
    error = RemoveUserDataTextPriv(list_, name.type, name.index, name.language, exactLanguage);
    if (error != noErr) return error;
  }
  const bool isWholeItem = textCount() == 0;
  if (isWholeItem) error = RemoveUserData_priv(list_, name.type, name.index);
  if (error == noErr) names_.forget(name, isWholeItem);
  return error;
}

OSErr UserDataItems::removeAll(const MetaDataKey& key) {
  OSType type = 0;
  OSErr error = readType(key, &type);
  if (error == noSuchMetaDataItem) return paramErr;
  if (error == noErr && type == 0) {
    error = RemoveUserDataAllPriv(list_);
    if (error == noErr) names_.forgetAll();
    if (error == noErr) bumpOwnerSeed((*list_)->owner, (*list_)->ownerKind);
    return error;
  }
  for (std::int16_t left = error == noErr ? CountUserDataType_priv(list_, type) : std::int16_t{0};
       left > 0 && error == noErr; --left) {
    error = RemoveUserData_priv(list_, type, 1);
    if (error == noErr) names_.forget({type, anyLanguage, 1}, true);
  }
  return error;
}

// --- Values and properties

OSErr UserDataItems::read(const UserDataItemName& name, std::string_view* value) const {
  if (holdsTexts(name.type)) {
    UserDataText* text = nullptr;
    findUserDataStringPriv(list_, name.type, name.index, name.language, &text, exactLanguage);
    if (text) *value = {text->characters(), text->length};
    return text ? OSErr{noErr} : userDataNotFound;
  }
  UserDataItem* item = findUserData_priv(list_, name.type, name.index);
  if (item) *value = {item->data(), static_cast<std::size_t>(item->dataSize())};
  return item ? OSErr{noErr} : userDataNotFound;
}

OSErr UserDataItems::write(const UserDataItemName& name, std::string_view value) {
  if (!holdsTexts(name.type)) {
    const OSErr error = SetUserDataItem_priv(list_, value.data(), static_cast<std::int32_t>(value.size()),
                                             name.type, name.index);
    // Replacing an item does not count as a change of the movie by itself.
    if (error == noErr) bumpOwnerSeed((*list_)->owner, (*list_)->ownerKind);
    return error;
  }
  if (value.size() > UINT16_MAX) return badMetaDataValue;
  OwnedHandle text;
  const OSErr error = QRMemPtrToHand(value.data(), text.out(), static_cast<Size>(value.size()));
  return error == noErr
             ? AddUserDataTextPriv(list_, text, name.type, name.index, name.language, exactLanguage)
             : error;
}

OSErr UserDataItems::put(UserDataItemName& name, std::int16_t language, std::string_view text,
                         TextEncoding encoding) {
  std::optional<std::string> stored = textUnder(language, text, encoding);
  if (!stored) {
    language = packedCodeOf(language);
    stored = textUnder(language, text, encoding);
  }
  if (!stored) return badMetaDataValue;
  const UserDataItemName place{name.type, language, name.index};
  const bool isMoved = language != name.language;
  std::string_view other;
  if (isMoved && read(place, &other) == noErr) return badMetaDataValue;
  // The text is there under its new code before it goes from the old one.
  OSErr error = write(place, *stored);
  if (error == noErr && isMoved && read(name, &other) == noErr) {
    error = RemoveUserDataTextPriv(list_, name.type, name.index, name.language, exactLanguage);
  }
  if (error == noErr) name = place;
  return error;
}

OSErr UserDataItems::moveText(UserDataItemName& name, std::int16_t language) {
  if (language == name.language) return noErr;
  std::string_view found;
  if (const OSErr error = read(name, &found)) return error;
  const std::string text(found);  // the list moves
  TextEncoding encoding = encodingUnder(name.language, text);
  // Whoever wrote a classic text without a language meant the encoding of the one that it gets now.
  const TextEncoding meant = encodingUnder(language, metaDataText);
  if (name.language == anyLanguage && isTextIn(text, meant)) encoding = meant;
  return put(name, language, text, encoding);
}

OSErr UserDataItems::addText(UserDataItemName& name, const MetaDataItemValue& value) {
  std::uint16_t packed = 0, classic = anyLanguage;
  const OSErr error = readCodes(value.locale, &packed, &classic);
  if (error != noErr) return error;
  if (packed == 0) {
    name.language = value.dataType == metaDataText ? anyLanguage : undeterminedLanguage;
    return put(name, name.language, givenBytes(value), encodingUnder(name.language, value.dataType));
  }
  // A language has two codes, and a film may have a text under either, or both.
  const UserDataItemName names[] = {{name.type, static_cast<std::int16_t>(packed), name.index},
                                    {name.type, static_cast<std::int16_t>(classic), name.index}};
  const auto isThere = [&](const UserDataItemName& one) {
    std::string_view text;
    return one.language != anyLanguage && read(one, &text) == noErr;
  };
  const bool hasPacked = isThere(names[0]), hasClassic = isThere(names[1]);
  const bool goesClassic = !hasPacked && (hasClassic || value.dataType == metaDataText);
  name = names[goesClassic && names[1].language != anyLanguage];
  const OSErr result =
      put(name, name.language, givenBytes(value), encodingUnder(name.language, value.dataType));
  if (result != noErr || !hasPacked || !hasClassic) return result;
  return RemoveUserDataTextPriv(list_, name.type, name.index, names[1].language, exactLanguage);
}

OSErr UserDataItems::copyValue(ItemNumber item, void* buffer, std::uint32_t size, std::uint32_t* actualSize) {
  const UserDataItemName* name = names_.find(item);
  if (!name) return badMetaDataItem;
  std::string_view value;
  if (const OSErr error = read(*name, &value)) return error;
  const bool isCut = buffer && value.size() > size;
  *actualSize = isCut && size && holdsTexts(name->type) ? size : static_cast<std::uint32_t>(value.size());
  if (isCut && !holdsTexts(name->type)) return bufferTooSmall;
  if (buffer) value.copy(static_cast<char*>(buffer), size);
  return noErr;
}

OSErr UserDataItems::readProperty(ItemNumber item, OSType property, ItemProperty* value) {
  const UserDataItemName* name = names_.find(item);
  if (!name) return badMetaDataItem;
  constexpr std::uint32_t writable = metaDataPropertyReadable | metaDataPropertyWritable;
  const bool isText = holdsTexts(name->type);
  std::string_view bytes;
  if (property == 'valu' || property == 'dtyp' || property == 'allp') {
    if (const OSErr error = read(*name, &bytes)) return error;
  }
  switch (property) {
    case 'valu':
      value->type = 'bbuf';
      value->bytes = bytes;
      value->flags = writable;
      return noErr;
    case 'lang':
      value->set('ui16', name->language);
      if (isText) value->flags = writable;
      return noErr;
    case 'loc ': {
      std::string locale;  // stays empty for a language that is not known
      if (isText) {
        dropError("the name stays empty", KMMetaDataPrivGetLocaleCStringFromLangCode(
                                              static_cast<std::uint16_t>(name->language), &locale));
        value->flags = writable;
      }
      value->setLocale(locale);
      return noErr;
    }
    case 'dtyp':
      value->set('ui32', dataTypeOf(*name, bytes));
      return noErr;
    case 'key ':
      value->set('code', name->type);
      return noErr;
    case 'keyf':
    case 'sfmt':
      value->set('code', OSType{'udta'});
      return noErr;
    case 'ckey': {
      const OSType common = findCommonKey(&CommonKey::userData, name->type).code;
      value->set('code', common);
      if (!common) value->error = noSuchProperty;
      return noErr;
    }
    case 'allp':
      value->set('opaq', UserDataItemDescription{name->type, isText ? metaDataText : metaDataBytes,
                                                 name->language, static_cast<std::uint32_t>(bytes.size())});
      return noErr;
    default:
      return noSuchProperty;
  }
}

OSErr UserDataItems::writeProperty(ItemNumber item, OSType property, const void* value, std::uint32_t size) {
  const UserDataItemName* known = names_.find(item);
  if (!known) return badMetaDataItem;
  UserDataItemName name = *known;
  const std::string_view bytes(static_cast<const char*>(value), value ? size : 0);
  if (property == 'valu') return write(name, bytes);
  std::int16_t language = 0;
  OSErr error =
      property == 'lang' ? readValue(value, size, &language) : codeForLocale(name.language, bytes, &language);
  if (error == noErr) error = moveText(name, language);
  if (error == noErr) names_.rename(item, name);
  return error;
}
