/*
 * Turns the parameters of a component message into a MetaDataRequest, which tells the item that is
 * meant, and a MetaDataValue, which holds the bytes to store and their type. A property code
 * either is a key itself or names a format, in which case the key is read from the message. For
 * values the type of the 'data' parameter picks the reader, and the message may then replace the
 * resulting data type. Keys that are codes are held in the machine's order, while stored numbers
 * and UTF-16 text have their high byte first.
 */
#include "objectmodel/metadata/requests.h"

#include <algorithm>
#include <optional>

#include "dataobjects/parameters.h"
#include "host/text.h"
#include "kinemo/object_messages.h"
#include "kinemo/text_encodings.h"
#include "metadata/common_keys.h"
#include "objectmodel/core_values.h"

namespace {

// The interface table offers fewer of these: 'artw', 'cdat', 'chap', 'keyw' and 'year' are
// accepted here without being listed there.
constexpr OSType commonKeys[] = {'albm', 'arts', 'artw', 'auth', 'cdat', 'chap', 'cmmt', 'comp',
                                 'cprt', 'desc', 'dtor', 'genr', 'info', 'keyw', 'name', 'orif',
                                 'oris', 'perf', 'prod', 'soft', 'wrtr', 'year'};
// Octal 251 is the byte 0xA9, with which these keys begin; readMetaDataRequest also accepts them
// with '@' in its place.
constexpr OSType userDataKeys[] = {
    "\251ART"_code, "\251PRD"_code, "\251alb"_code, "\251aut"_code, "\251chp"_code, "\251cmt"_code,
    "\251com"_code, "\251cpy"_code, "\251day"_code, "\251des"_code, "\251dir"_code, "\251dis"_code,
    "\251ed1"_code, "\251enc"_code, "\251fmt"_code, "\251gen"_code, "\251hst"_code, "\251inf"_code,
    "\251key"_code, "\251mak"_code, "\251mod"_code, "\251nam"_code, "\251ope"_code, "\251prd"_code,
    "\251prf"_code, "\251req"_code, "\251src"_code, "\251swr"_code, "\251trk"_code, "\251url"_code,
    "\251wrn"_code, "\251wrt"_code, 'href',         'next'};

template <std::size_t count>
bool contains(const OSType (&keys)[count], OSType key) {
  return std::find(std::begin(keys), std::end(keys), key) != std::end(keys);
}

// One type covers UTF-16 in either order because readText has turned little-endian into big-endian
// before it asks. Encodings not named here count as classic text.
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

// Means that the message has no 'vcod', so readText may choose and readData may take unknown types
// as plain bytes.
constexpr TextEncoding anyEncoding = 0xFFFFFFFF;

OSErr readText(ComponentMessage message, TextEncoding encoding, MetaDataValue* value) {
  Owned<MRStringRef> text;
  const OSErr error = getParameter(message, 'data', 'mrst', &text);
  if (error != noErr) return error;
  if (!text) return paramErr;
  // Handled before the choice below, which would find an empty text plain and store it as
  // encodingRoman.
  if (encoding == anyEncoding && MRStringGetLength(text) == 0) {
    *value = {{}, metaDataUTF16};  // and no mark of the byte order
    return noErr;
  }
  if (encoding == anyEncoding) {
    // What is beyond ASCII would be read in the classic encoding of the language that the item has or gets.
    const bool isPlain = encode(text, encodingASCII).has_value();
    // "Cafe" becomes four bytes of metaDataText, whereas "Café" becomes five bytes of
    // metaDataUTF8.
    encoding = isPlain ? encodingRoman : encodingUTF8;
  }
  // In files the high byte comes first.
  if (encoding == encodingUTF16LittleEndian) encoding = encodingUTF16BigEndian;
  const auto bytes = encode(text, encoding);
  // An encoding that the message asked for is not replaced by another one when it lacks a
  // character; the value stays as it was.
  if (!bytes) return unsupportedConversion;
  *value = {*bytes, typeOfText(encoding)};
  return noErr;
}

template <typename T>
OSErr readNumber(ComponentMessage message, OSType parameterType, std::uint32_t type, MetaDataValue* value) {
  // The value is filled in even when the parameter can't be read, so the error has to be checked
  // before it is used. As an example, the 16-bit number 258 is stored as the two bytes 01 02.
  T number{};
  const OSErr error = getParameter(message, 'data', parameterType, &number);
  const Big<T> stored = number;
  *value = {{reinterpret_cast<const char*>(&stored), sizeof stored}, type};
  return error;
}

// Whole numbers stay whole.
OSErr readAnyNumber(ComponentMessage message, MetaDataValue* value) {
  Owned<MRNumberRef> number;
  const OSErr error = getParameter(message, 'data', 'mrnm', &number);
  if (error != noErr) return error;
  if (!number) return paramErr;
  std::int64_t whole = 0;
  // Relies on the order of the type constants: those below kMRNumberFloat32 are taken as whole
  // numbers, those above it as doubles.
  if (MRNumberGetType(number) == kMRNumberFloat32)
    return readNumber<float>(message, 'sing', metaDataFloat32, value);
  if (MRNumberGetType(number) > kMRNumberFloat32)
    return readNumber<double>(message, 'doub', metaDataFloat64, value);
  MRNumberGetValue(number, kMRNumberSInt64, &whole);
  // Four bytes are used when the number survives the cast. 5 does; 3000000000 would turn into
  // -1294967296 and so is stored in eight bytes.
  if (whole == static_cast<std::int32_t>(whole))
    return readNumber<std::int32_t>(message, 'long', metaDataSigned, value);
  const Big<std::int64_t> stored = whole;
  *value = {{reinterpret_cast<const char*>(&stored), sizeof stored}, metaDataSigned};
  return noErr;
}

// An object of any kind is what it turns out to be.
OSErr readTypeOf(ComponentMessage message, OSType parameter, OSType* type) {
  // The message may say no more than 'mrty', so the object itself is then asked for its type. A
  // null object leaves 'mrty', which the callers treat as data.
  OSErr error = GetNamedComponentMessageParameterInfo(message, 0, parameter, type, nullptr, nullptr);
  if (error != noErr || *type != 'mrty') return error;
  Owned<MRTypeRef> object;
  error = getParameter(message, parameter, 'mrty', &object);
  if (error == noErr && object) *type = typeOfCoreObject(object);
  return error;
}

OSErr readBytes(ComponentMessage message, MetaDataValue* value) {
  Owned<MRDataRef> data;
  // The type is left alone, so it stays metaDataBytes unless 'dtyp' names another.
  const OSErr error = getParameter(message, 'data', 'mrdt', &data);
  if (error != noErr) return error;
  if (!data) return paramErr;
  value->bytes = bytesOf(data);
  return noErr;
}

OSErr readData(ComponentMessage message, OSType type, TextEncoding encoding, MetaDataValue* value) {
  switch (type) {
    // The three are asked for as 'int8', so a truth value is stored as one signed byte.
    case 'int8':
    case 'bool':
    case 'mrbo':
      return readNumber<std::int8_t>(message, 'int8', metaDataSigned, value);
    case 'shor':
      return readNumber<std::int16_t>(message, type, metaDataSigned, value);
    case 'long':
      return readNumber<std::int32_t>(message, type, metaDataSigned, value);
    case 'comp':
      return readNumber<std::int64_t>(message, type, metaDataSigned, value);
    case 'uin8':
      return readNumber<std::uint8_t>(message, type, metaDataUnsigned, value);
    case 'ui16':
      return readNumber<std::uint16_t>(message, type, metaDataUnsigned, value);
    case 'ui32':
      return readNumber<std::uint32_t>(message, type, metaDataUnsigned, value);
    case 'ui64':
      return readNumber<std::uint64_t>(message, type, metaDataUnsigned, value);
    case 'sing':
      return readNumber<float>(message, type, metaDataFloat32, value);
    case 'doub':
    // These have no stored form of their own and are requested from the message as doubles.
    case 'fixd':
    case 'mtme':
      return readNumber<double>(message, 'doub', metaDataFloat64, value);
    case 'mrnm':
      return readAnyNumber(message, value);
    case 'code':
    case 'cstr':
    case 'pstr':
    case 'cbuf':
    case 'text':
    case 'mrst':
    case 'mrms':
      return readText(message, encoding, value);
    default:
      // An encoding in the message marks data of an unlisted type as text.
      return encoding == anyEncoding ? readBytes(message, value) : readText(message, encoding, value);
  }
}

// The key as it is written: a code is its four characters.
OSErr readKeyBytes(ComponentMessage message, std::string* key) {
  OSType type = 0;
  OSErr error = readTypeOf(message, 'key ', &type);
  if (error != noErr) return error;
  // Numbers are accepted as codes too. They are written high byte first, so that 'albm' gives the
  // bytes a, l, b, m, just as a key sent as data would.
  if (type == 'code' || type == 'long' || type == 'ui32' || type == 'mrnm') {
    OSType code = 0;
    error = getParameter(message, 'key ', 'code', &code);
    const Big<OSType> written = code;
    key->assign(reinterpret_cast<const char*>(&written), sizeof written);
    return error;
  }
  Owned<MRDataRef> data;
  error = getParameter(message, 'key ', 'mrdt', &data);
  if (error != noErr) return error;
  if (!data) return paramErr;
  *key = bytesOf(data);
  return noErr;
}

}  // namespace

// Gives the machine's order: where the low byte comes first, 'albm' is held as m, b, l, a.
std::string bytesOf(OSType code) { return {reinterpret_cast<const char*>(&code), sizeof code}; }

bool hasCodes(OSType keyFormat) { return keyFormat == 'comn' || keyFormat == 'udta' || keyFormat == 'tnsk'; }

OSType MetaDataRequest::formatForNew() const {
  // A storage format that was given wins, then a key format other than 'comn', which serves as the
  // storage format as well.
  if (storageFormat || keyFormat != 'comn') return storageFormat ? storageFormat : keyFormat;
  // Not all common keys have a name in the usual format.
  OSType code = 0;
  // Copies four bytes at most; a shorter key leaves the rest of the code zero.
  key.copy(reinterpret_cast<char*>(&code), sizeof code);
  return findCommonKey(&CommonKey::code, code).metaData.empty() ? 'udta' : 'mdta';
}

// 'sfmt' has precedence, and 'mdsf' is looked at when the first is missing. Without both, the
// caller's default stays.
OSErr readStorageFormat(ComponentMessage message, OSType* storageFormat) {
  const OSErr error = getParameter(message, 'sfmt', 'code', storageFormat);
  // The movie's interface description calls it so.
  return error == noSuchParameter ? getOptionalParameter(message, 'mdsf', 'code', storageFormat) : error;
}

OSErr readMetaDataLocale(ComponentMessage message, std::optional<std::string>* locale) {
  // Room for 32 characters and the closing zero.
  char text[33] = "";
  const OSErr error = getParameter(message, 'loc ', 'cstr', &text);
  // An empty locale in the message is kept apart from a missing one, which leaves the optional as
  // it was.
  if (error == noErr) *locale = text;
  return error == noSuchParameter ? OSErr{noErr} : error;
}

// One of up to four bytes is a code for the formats whose keys are codes.
OSErr readMetaDataKey(ComponentMessage message, OSType storageFormat, MetaDataRequest* request) {
  OSErr error = readKeyBytes(message, &request->key);
  if (error != noErr) return error;
  const bool isShort = request->key.size() <= sizeof(OSType);
  // For 'tnrs' the length decides: a key of four bytes is 'tnsk', one of five is 'tnlk'. The
  // message can override this with 'keyf', so the default has to be set first.
  request->keyFormat = storageFormat == 'tnrs' ? (isShort ? 'tnsk' : 'tnlk') : storageFormat;
  error = getOptionalParameter(message, 'keyf', 'code', &request->keyFormat);
  if (error == noErr && hasCodes(request->keyFormat) && request->key.size() == sizeof(OSType)) {
    // The bytes came high byte first; reading them through Big and back gives the machine's order
    // that bytesOf also uses.
    Big<OSType> code;
    std::copy(request->key.begin(), request->key.end(), reinterpret_cast<char*>(&code));
    request->key = bytesOf(code);
  }
  return error;
}

OSErr readMetaDataRequest(ComponentMessage message, OSType property, bool isSet, MetaDataRequest* request) {
  // Makes '@nam', 0x406E616D, into 0xA96E616D, the form listed in userDataKeys.
  if (property >> 24 == '@') property = (property & 0xFFFFFF) | 0xA9000000;
  const bool isByKey = property == 'udat' || property == 'mdta' || property == 'tnrs';
  OSErr error = noErr;
  if (isByKey) {
    request->storageFormat = property == 'udat' ? 'udta' : property;
    error = readMetaDataKey(message, request->storageFormat, request);
  } else if (contains(userDataKeys, property)) {
    *request = {0, 'udta', bytesOf(property)};
  } else if (contains(commonKeys, property)) {
    *request = {0, 'comn', bytesOf(property)};
  } else {
    return noSuchProperty;
  }
  if (error == noErr) error = getOptionalParameter(message, 'indx', 'ui32', &request->index);
  // For a set by key the property has fixed the storage format. Otherwise the message may name
  // one; the 0 of the named keys stands for all formats.
  if (error == noErr && !(isByKey && isSet)) error = readStorageFormat(message, &request->storageFormat);
  return error == noErr ? readMetaDataLocale(message, &request->locale) : error;
}

OSErr readMetaDataValue(ComponentMessage message, MetaDataValue* value) {
  TextEncoding encoding = anyEncoding;
  // Read first because the encoding decides how the data is taken, even whether it is text.
  OSErr error = getOptionalParameter(message, 'vcod', 'ui32', &encoding);
  if (error != noErr) return error;
  OSType type = 0;
  error = readTypeOf(message, 'data', &type);
  if (error != noErr) return error;
  error = readData(message, type, encoding, value);
  if (error != noErr) return error;
  // Must follow readData, which sets a type of its own that would overwrite this one.
  error = getOptionalParameter(message, 'dtyp', 'ui32', &value->type);
  // Text that begins with its low byte is turned round.
  if (value->type == metaDataUTF16 && value->bytes.starts_with("\xFF\xFE")) {
    // The mark is turned too: FF FE 41 00 becomes FE FF 00 41. An odd byte at the end stays in
    // place.
    for (std::size_t i = 0; i + 1 < value->bytes.size(); i += 2)
      std::swap(value->bytes[i], value->bytes[i + 1]);
  }
  return error;
}
