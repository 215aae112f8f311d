// Values to handles and core objects, all of which belong to the caller.
#include "dataobjects/coercion/parsers.h"
#include "dataobjects/coercion/sources.h"
#include "dataobjects/text/strings.h"
#include "host/text.h"

// The size of a value whose bytes are taken as they are; 0 for references and texts.
static std::uint32_t plainSize(OSType type) {
  return isHandleType(type) || isCoreObjectType(type) ? 0 : sizeOfValueType(type);
}

// A handle is duplicated, data and texts are copied with the length that each of them carries, and
// the rest by plainSize. A type for which that gives 0 is refused, so the bytes of a reference do
// not end up in a handle.
static OSErr newHandle(OSType type, std::uint32_t size, const void* source, Handle* handle) {
  if (isHandleType(type)) {
    // QRMemHandToHand replaces the handle in its argument by the duplicate, so it works on a local
    // copy. The result is set only on success; otherwise the caller's OwnedHandle would take the
    // source's own handle for one that it has to free.
    Handle copy = readValue<Handle>(source);
    const OSErr error = QRMemHandToHand(&copy);
    if (error == noErr) *handle = copy;
    return error;
  }
  switch (type) {
    case 'mrdt': {
      const auto data = readValue<MRDataRef>(source);
      return QRMemPtrToHand(MRDataGetBytes(data), handle, MRDataGetLength(data));
    }
    case 'pstr':
      // The length byte goes along, hence one byte more than the count in it: a string of 3
      // characters makes a handle of 4 bytes.
      return QRMemPtrToHand(source, handle, *static_cast<const unsigned char*>(source) + 1);
    case 'cbuf':
      return QRMemPtrToHand(source, handle, static_cast<Size>(size));
    case 'cstr': {
      const SourceText text(type, size, source, 0);
      const OSErr error = QRMemPtrToHand(text.begin(), handle, static_cast<Size>(text.length()));
      // The closing zero is a second step, because the length of a SourceText does not count it.
      // If this fails, the handle already exists, and the OwnedHandle in CoerceValue2Handle has to
      // dispose of it.
      return error != noErr ? error : QRMemPtrAndHand("", *handle, 1);
    }
    case 'fpnt':
      return unsupportedConversion;
  }
  const std::uint32_t bytes = plainSize(type);
  return bytes == 0 ? unsupportedConversion : QRMemPtrToHand(source, handle, bytes);
}

OSErr CoerceValue2Handle(OSType, std::uint32_t, void* destination, OSType sourceType,
                         std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  OwnedHandle handle;
  const OSErr error = newHandle(sourceType, sourceSize, source, handle.out());
  return error != noErr ? error : storeValue(destination, handle.release(), actualSize);
}

// Stores a new object; memFullErr when it could not be made.
template <typename Reference>
static OSErr storeNewObject(void* destination, Reference object, std::uint32_t* actualSize) {
  return object ? storeValue(destination, object, actualSize) : memFullErr;
}

// ---- Numbers

template <typename T>
static MRNumberRef newNumber(MRNumberKind kind, T value) {
  return MRNumberCreate(nullptr, kind, &value);
}

// A number of so many bytes, or of more when a value without sign needs them.
static MRNumberRef newWholeNumber(std::int64_t value, std::uint32_t size) {
  // Only the upper limit is tested, as a value from so few bytes cannot be too low for the signed
  // kind of the same size. An unsigned byte of 200 fails here and becomes a 16-bit number; an
  // unsigned 32-bit 3000000000 fails all three tests and becomes a 64-bit one.
  if (size == 1 && value <= INT8_MAX) return newNumber(kMRNumberSInt8, static_cast<std::int8_t>(value));
  if (size <= 2 && value <= INT16_MAX) return newNumber(kMRNumberSInt16, static_cast<std::int16_t>(value));
  if (size <= 4 && value <= INT32_MAX) return newNumber(kMRNumberSInt32, static_cast<std::int32_t>(value));
  return newNumber(kMRNumberSInt64, value);
}

// Integers that readInteger knows come first and keep their size where they can; the switch has
// the other types. Each branch that makes a number leaves one reference for the caller to release,
// and storeNewObject turns a null one into memFullErr.
OSErr CoerceValue2MRNumber(OSType, std::uint32_t, void* destination, OSType sourceType,
                           std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  if (const auto integer = readInteger(sourceType, source)) {
    return storeNewObject(destination, newWholeNumber(*integer, sizeOfValueType(sourceType)), actualSize);
  }
  MRNumberRef number = nullptr;
  switch (sourceType) {
    case 'comp':
    case 'ui64':
    case 'trcd': {
      const std::int64_t value = *readLongInteger(sourceType, source);
      // The widest integer kind used here is signed, so an unsigned value above INT64_MAX is
      // stored as a double, which may round it: 18446744073709551615 becomes 18446744073709551616.
      const bool isLimited = sourceType == 'ui64' && readValue<std::uint64_t>(source) > INT64_MAX;
      number = isLimited ? newNumber(kMRNumberFloat64, static_cast<double>(readValue<std::uint64_t>(source)))
                         : newWholeNumber(value, sizeof value);
      break;
    }
    case 'doub':
    case 'mtme':
      number = newNumber(kMRNumberFloat64, readValue<double>(source));
      break;
    case 'sing':
      number = newNumber(kMRNumberFloat32, readValue<float>(source));
      break;
    case 'fixd':
      // A Fixed has 16 bits of fraction: 98304 / 65536 gives 1.5. A float holds 24 significant
      // bits, so large values with a long fraction are rounded.
      number = newNumber(kMRNumberFloat32, static_cast<float>(readValue<Fixed>(source)) / 65536.0f);
      break;
    case 'bool':
      number = newWholeNumber(readValue<std::uint8_t>(source) != 0, 1);
      break;
    case 'mrnm':
      // No new number is made: the same object gets one more reference, which the caller gives
      // back like that of a new one.
      number = MRRetain(readValue<MRNumberRef>(source));
      break;
    default: {
      if (!isTextType(sourceType)) return unsupportedConversion;
      const SourceText text(sourceType, sourceSize, source, 80);
      if (text.error() != noErr) return text.error();
      double value = 0;
      const OSErr error = coercion::CharBuff2Float64(&value, text.begin(), text.length(), nullptr);
      if (error != noErr) return error;
      number = newNumber(kMRNumberFloat64, value);
    }
  }
  return storeNewObject(destination, number, actualSize);
}

// ---- Strings

static OSErr newString(OSType type, std::uint32_t size, const void* source, Owned<MRStringRef>* string) {
  if (type == 'mrst' || type == 'mrms') {
    string->reset(MRStringCreateCopy(nullptr, readValue<MRStringRef>(source)));
  } else if (type == 'mrnm') {
    string->reset(
        MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("%@"), readValue<MRNumberRef>(source)));
  } else if (isTextType(type)) {
    if (!source && type == 'cstr') return memFullErr;
    const SourceText text(type, size, source, 0);
    if (text.error() != noErr) return text.error();
    string->reset(MRStringCreateWithBytes(nullptr, text.begin(), static_cast<MRIndex>(text.length()),
                                          encodingRoman, false));
  } else {
    // Other types go through their written form. The buffer takes up to 511 characters and the
    // closing zero; a longer form ends in the error of CoerceValue2CString, not in a cut string.
    char text[512];
    std::uint32_t length = 0;
    const OSErr error = CoerceValue2CString('cstr', sizeof text, text, type, size, source, &length);
    if (error != noErr) return error;
    string->reset(MRStringCreateWithCString(nullptr, text, encodingRoman));
  }
  return *string ? noErr : memFullErr;
}

OSErr CoerceValue2MRString(OSType destinationType, std::uint32_t, void* destination, OSType sourceType,
                           std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  Owned<MRStringRef> string;
  const OSErr error = newString(sourceType, sourceSize, source, &string);
  if (error != noErr) return error;
  if (destinationType == 'mrst') return storeNewObject(destination, string.give(), actualSize);
  // Types other than 'mrst' get a mutable copy, and the string made first stays with Owned, which
  // releases it on return. In the 'mrst' case give() hands that string over instead.
  return storeNewObject(destination, MRStringCreateMutableCopy(nullptr, string), actualSize);
}

// ---- Data

// In the encoding that most readers know, of those that have all of the string's characters.
static MRDataRef newStringData(MRStringRef string) {
  for (const TextEncoding encoding :
       {TextEncoding{encodingRoman}, TextEncoding{encodingUTF8}, MRStringGetSmallestEncoding(string)}) {
    // A null result is taken to mean that the encoding lacks some character, and the next one is
    // tried: a text with Cyrillic letters is stored as UTF-8, not as Roman.
    if (const MRDataRef data = MRStringCreateExternalRepresentation(nullptr, string, encoding, 0))
      return data;
  }
  return nullptr;
}

// Data gets the bare characters of a text: unlike CoerceValue2Handle, it takes a 'pstr' without
// its length byte and a 'cstr' without its closing zero.
OSErr CoerceValue2MRData(OSType, std::uint32_t, void* destination, OSType sourceType,
                         std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  const auto store = [&](const void* bytes, std::size_t length) {
    return storeNewObject(destination, MRDataCreate(nullptr, bytes, static_cast<MRIndex>(length)),
                          actualSize);
  };
  if (isHandleType(sourceType)) {
    const Handle handle = readValue<Handle>(source);
    OSErr error = noErr;
    const Size length = QRMemGetHandleSize(handle, &error);
    if (error != noErr) return error;
    // The lock keeps the block in place while MRDataCreate copies from it; the address is read
    // from the handle only after locking, since the block could have moved before.
    const HandleLock lock(handle);
    return store(*handle, length);
  }
  switch (sourceType) {
    case 'mrdt':
      return storeValue(destination, MRRetain(readValue<MRDataRef>(source)), actualSize);
    case 'cbuf':
    case 'pstr':
    case 'cstr': {
      const SourceText text(sourceType, sourceSize, source, 0);
      return store(text.begin(), text.length());
    }
    case 'mrst':
    case 'mrms': {
      const MRDataRef data = newStringData(readValue<MRStringRef>(source));
      return data ? storeValue(destination, data, actualSize) : unsupportedConversion;
    }
    case 'mrbo': {
      const std::uint8_t truth = MRBooleanGetValue(readValue<MRBooleanRef>(source));
      return store(&truth, 1);
    }
    case 'mrnm': {
      const auto number = readValue<MRNumberRef>(source);
      std::uint64_t value = 0;
      // The number writes its value in its own kind at the start of the 8 bytes, and only as many
      // bytes as that kind has are stored: a 16-bit number gives 2 bytes, in the byte order of the
      // machine.
      MRNumberGetValue(number, MRNumberGetType(number), &value);
      return store(&value, MRNumberGetByteSize(number));
    }
    case 'vers':
      return unsupportedConversion;
  }
  const std::uint32_t bytes = plainSize(sourceType);
  return bytes == 0 ? unsupportedConversion : store(source, bytes);
}

// ---- Whatever fits best

static bool isNumber(OSType type, const void* source) {
  // The two readers are asked only whether they know the type, so a value of 0 is a number as
  // well.
  return type == 'fixd' || type == 'sing' || type == 'doub' || type == 'mtme' || readInteger(type, source) ||
         readLongInteger(type, source);
}

OSErr CoerceValue2MRTypeRef(OSType, std::uint32_t destinationSize, void* destination, OSType sourceType,
                            std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  if (isCoreObjectType(sourceType)) {
    return storeValue(destination, MRRetain(readValue<MRTypeRef>(source)), actualSize);
  }
  // A string is what remains when no test below applies. That is how a 'text' handle, excepted
  // from the handle test, becomes a string and not data.
  ValueCoercion* coerce = CoerceValue2MRString;
  if (sourceType == 'bool') {
    coerce = CoerceValue2MRBoolean;
  } else if (isHandleType(sourceType) && sourceType != 'text') {
    coerce = CoerceValue2MRData;
  } else if (isNumber(sourceType, source)) {
    coerce = CoerceValue2MRNumber;
  }
  // The type 'mrst' makes CoerceValue2MRString return the immutable string itself; the number and
  // data functions here do not look at it.
  return coerce('mrst', destinationSize, destination, sourceType, sourceSize, source, actualSize);
}
