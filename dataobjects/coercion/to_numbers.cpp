// Values to numbers, codes and Booleans.
#include <algorithm>
#include <cmath>

#include "dataobjects/coercion/parsers.h"
#include "dataobjects/coercion/sources.h"
#include "host/fixed.h"

// Cut off toward zero and limited; 0 for what is no number.
static std::int64_t wholePart(double value, std::int64_t low, std::int64_t high) {
  // Must be first: NaN fails both comparisons below and would reach the cast, which is undefined
  // for it.
  if (std::isnan(value)) return 0;
  // The limits are tested before the cast, with "or equal" because INT64_MAX becomes 2^63 as a
  // double, which no longer fits. Between them -2.7 gives -2.
  if (value >= static_cast<double>(high)) return high;
  return value <= static_cast<double>(low) ? low : static_cast<std::int64_t>(value);
}

// For products that are already scaled by 65536.
static Fixed limitedFixed(std::int64_t value) {
  return static_cast<Fixed>(std::clamp<std::int64_t>(value, INT32_MIN, INT32_MAX));
}

namespace {
// Both ends belong to the range.
struct IntegerRange {
  std::int64_t low, high;
};
}  // namespace

// What a text or a number with a fraction is limited to. 32 bits without sign also take negative numbers, and from
// such sources nothing needs the 64th bit.
static IntegerRange rangeOf(OSType type) {
  switch (type) {
    case 'int8':
      return {-128, 127};
    case 'uin8':
      return {0, 255};
    case 'shor':
      return {INT16_MIN, INT16_MAX};
    case 'ui16':
      return {0, 65535};
    case 'ui32':
    case 'mobj':
      return {INT32_MIN, UINT32_MAX};
    case 'comp':
      return {INT64_MIN, INT64_MAX};
    case 'ui64':
      return {0, INT64_MAX};
  }
  return {INT32_MIN, INT32_MAX};
}

// The whole number of a source for this type of destination, which need not have room for it.
static OSErr wholeNumber(OSType destinationType, OSType type, std::uint32_t size, const void* source,
                         std::int64_t* number) {
  // Integers are passed on as they are, even if the destination has no room for them. The callers
  // compare with the range.
  if (const auto integer = readInteger(type, source)) {
    *number = *integer;
    return noErr;
  }
  if (const auto longInteger = readLongInteger(type, source)) {
    *number = *longInteger;
    return noErr;
  }
  // Small types refuse what they have no room for, so these are limited as for a type of 32 bits.
  const bool isSmall = sizeOfValueType(destinationType) < 4;
  // So 300.7 for a 'uin8' arrives as 300 and is refused by CoerceValue2Int. Limited to 255 here,
  // it would pass as a valid value.
  const auto [low, high] = rangeOf(isSmall ? 'ui32' : destinationType);
  switch (type) {
    case 'bool':
      *number = readValue<std::uint8_t>(source) != 0;
      return noErr;
    case 'mrbo':
      *number = MRBooleanGetValue(readValue<MRBooleanRef>(source));
      return noErr;
    case 'mrnm':
      MRNumberGetValue(readValue<MRNumberRef>(source), kMRNumberSInt64, number);
      *number = std::clamp(*number, low, high);
      return noErr;
    // Rounded, where floating numbers are cut off: 2.5 is 0x28000, plus 0x8000 is 0x30000, so 3.
    // Halves go up, and -1.5 gives -1. The sum needs 64 bits, since 0x7FFFFFFF plus 0x8000 does
    // not fit into 32.
    case 'fixd':
      *number = (std::int64_t{readValue<Fixed>(source)} + 0x8000) >> 16;
      return noErr;
    case 'sing':
      *number = wholePart(readValue<float>(source), low, high);
      return noErr;
    case 'doub':
    case 'mtme':
      *number = wholePart(readValue<double>(source), low, high);
      return noErr;
  }
  if (!isTextType(type)) return unsupportedConversion;
  // A core string that has to be copied may have 79 characters here; a longer one is
  // bufferTooSmall.
  const SourceText text(type, size, source, 80);
  if (text.error() != noErr) return text.error();
  const OSErr error = coercion::readWhole(number, text.begin(), text.length(), nullptr);
  // Texts are limited to the real destination, small or not: "300" for a 'uin8' becomes 255, where
  // the number 300 is refused.
  const auto range = rangeOf(destinationType);
  *number = std::clamp(*number, range.low, range.high);
  return error;
}

OSErr CoerceValue2Int(OSType destinationType, std::uint32_t destinationSize, void* destination,
                      OSType sourceType, std::uint32_t sourceSize, const void* source,
                      std::uint32_t* actualSize) {
  std::int64_t number = 0;
  const OSErr error = wholeNumber(destinationType, sourceType, sourceSize, source, &number);
  // Only after the source has been read, in case both share memory. A 'shor' in a destination of 8
  // bytes leaves the other six zero, and after an error all are zero.
  std::memset(destination, 0, destinationSize);
  if (error != noErr) return error;
  const auto [low, high] = rangeOf(destinationType);
  // Catches integers that are too large and what was limited only to 32 bits above.
  if (number < low || number > high) return unsupportedConversion;
  const std::uint32_t size = sizeOfValueType(destinationType);
  // The unsigned types just keep the low bits: -1 is stored as 0xFF in an 'int8' and as 0xFFFFFFFF
  // in a 'ui32'.
  if (size == 1) return storeValue(destination, static_cast<std::uint8_t>(number), actualSize);
  if (size == 2) return storeValue(destination, static_cast<std::uint16_t>(number), actualSize);
  return storeValue(destination, static_cast<std::uint32_t>(number), actualSize);
}

OSErr CoerceValue2LongInt(OSType destinationType, std::uint32_t, void* destination, OSType sourceType,
                          std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  // Taken apart from the rest because wholeNumber would limit it to INT64_MAX. A 'ui64'
  // destination gets all 64 bits, a 'comp' refuses what would turn negative.
  if (sourceType == 'ui64') {
    const auto number = readValue<std::uint64_t>(source);
    if (destinationType == 'comp' && number > INT64_MAX) return unsupportedConversion;
    return storeValue(destination, number, actualSize);
  }
  std::int64_t number = 0;
  const OSErr error = wholeNumber(destinationType, sourceType, sourceSize, source, &number);
  if (error != noErr) return error;
  // Only the lower end needs a test: it keeps negative numbers out of a 'ui64', and no
  // std::int64_t is above the upper end of either type.
  if (number < rangeOf(destinationType).low) return unsupportedConversion;
  return storeValue(destination, number, actualSize);
}

OSErr CoerceValue2Code(OSType, std::uint32_t, void* destination, OSType sourceType, std::uint32_t sourceSize,
                       const void* source, std::uint32_t* actualSize) {
  OSType code = 0;
  switch (sourceType) {
    case 'long':
    case 'ui32':
    case 'code':
    case 'fixd':
    case 'sing':
    case 'doub':
    case 'mtme':
    case 'mrnm':
      // The number itself becomes the code, with fractions handled as for a 'ui32'. A source
      // 'code' with bit 31 set is read as negative, which that range admits, and is stored with
      // the same bits.
      return CoerceValue2Int('ui32', sizeof code, destination, sourceType, sourceSize, source, actualSize);
  }
  if (!isTextType(sourceType)) return unsupportedConversion;
  const SourceText text(sourceType, sourceSize, source, 32);
  if (text.error() != noErr) return text.error();
  // Texts may be a number or the characters of the code; CharBuff2OSType decides.
  const OSErr error = coercion::CharBuff2OSType(&code, text.begin(), text.length(), nullptr);
  return error != noErr ? error : storeValue(destination, code, actualSize);
}

static OSErr readTruth(OSType type, std::uint32_t size, const void* source, bool* truth) {
  switch (type) {
    case 'int8':
    case 'uin8':
    case 'shor':
    case 'ui16':
    case 'long':
    case 'ui32':
    case 'code':
    case 'fixd':
    case 'sing':
    case 'doub':
    case 'mtme':
    case 'mrnm':
    case 'bool':
    case 'mrbo': {
      std::int64_t number = 0;
      // The whole number decides, not the value: a 'doub' of 0.5 is cut to 0 and is false, a
      // 'fixd' of 0.5 is rounded to 1 and is true.
      const OSErr error = wholeNumber('ui32', type, size, source, &number);
      *truth = number != 0;
      return error;
    }
  }
  // Types without a case above, such as 'comp', 'mobj' and 'vers', are refused here.
  if (!isTextType(type)) return unsupportedConversion;
  const SourceText text(type, size, source, 32);
  if (text.error() != noErr) return text.error();
  return coercion::CharBuff2Boolean(truth, text.begin(), text.length());
}

OSErr CoerceValue2Bool(OSType, std::uint32_t, void* destination, OSType sourceType, std::uint32_t sourceSize,
                       const void* source, std::uint32_t* actualSize) {
  bool truth = false;
  const OSErr error = readTruth(sourceType, sourceSize, source, &truth);
  return error != noErr ? error : storeValue(destination, truth, actualSize);
}

OSErr CoerceValue2MRBoolean(OSType, std::uint32_t, void* destination, OSType sourceType,
                            std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  bool truth = false;
  const OSErr error = readTruth(sourceType, sourceSize, source, &truth);
  if (error != noErr) return error;
  // The destination gets a reference of its own, which its receiver has to release. It is retained
  // only once nothing can fail any more.
  return storeValue(destination, MRRetain(truth ? kMRBooleanTrue : kMRBooleanFalse), actualSize);
}

static OSErr readFixed(OSType type, std::uint32_t size, const void* source, Fixed* result) {
  switch (type) {
    // Refused by name because wholeNumber, at the end, would take them as integers.
    case 'mobj':
    case 'vers':
      return unsupportedConversion;
    case 'fixd':
      *result = readValue<Fixed>(source);
      return noErr;
    case 'bool':
      *result = readValue<std::uint8_t>(source) ? fixedOne : 0;
      return noErr;
    case 'mrbo':
      *result = MRBooleanGetValue(readValue<MRBooleanRef>(source)) ? fixedOne : 0;
      return noErr;
    // Scaled first and cut off afterwards, so the fraction survives: 1.5 becomes 98304, which is
    // 0x18000. 40000 is too large and gives 0x7FFFFFFF.
    case 'sing':
      *result = static_cast<Fixed>(wholePart(readValue<float>(source) * 65536.0f, INT32_MIN, INT32_MAX));
      return noErr;
    case 'doub':
    case 'mtme':
      *result = static_cast<Fixed>(wholePart(readValue<double>(source) * 65536.0, INT32_MIN, INT32_MAX));
      return noErr;
    // Read as a double, since wholeNumber would lose the fraction.
    case 'mrnm': {
      double value = 0;
      MRNumberGetValue(readValue<MRNumberRef>(source), kMRNumberFloat64, &value);
      *result = static_cast<Fixed>(wholePart(value * 65536.0, INT32_MIN, INT32_MAX));
      return noErr;
    }
  }
  if (isTextType(type)) {
    const SourceText text(type, size, source, 80);
    if (text.error() != noErr) return text.error();
    return coercion::CharBuff2Fixed(result, text.begin(), text.length(), nullptr);
  }
  std::int64_t number = 0;
  // What is left are integers, and types that wholeNumber refuses.
  const OSErr error = wholeNumber('ui32', type, size, source, &number);
  if (error != noErr) return error;
  // 40000 passes and is limited to 0x7FFFFFFF below, but 5000000000 from a 'comp' is refused. The
  // test also keeps the product with 0x10000 within 64 bits.
  if (number < INT32_MIN || number > UINT32_MAX) return unsupportedConversion;
  *result = limitedFixed(number * 0x10000);
  return noErr;
}

OSErr CoerceValue2Fixed(OSType, std::uint32_t, void* destination, OSType sourceType, std::uint32_t sourceSize,
                        const void* source, std::uint32_t* actualSize) {
  Fixed value = 0;
  const OSErr error = readFixed(sourceType, sourceSize, source, &value);
  return error != noErr ? error : storeValue(destination, value, actualSize);
}

static OSErr readDouble(OSType type, std::uint32_t size, const void* source, double* result) {
  *result = 0;
  // Must come before readInteger, which would take a version for a number. A 'mobj' is accepted
  // here, unlike in readFixed.
  if (type == 'vers') return unsupportedConversion;
  if (const auto integer = readInteger(type, source)) {
    *result = static_cast<double>(*integer);
    return noErr;
  }
  switch (type) {
    case 'comp':
      *result = static_cast<double>(readValue<std::int64_t>(source));
      return noErr;
    // Read directly, because readLongInteger would limit the upper half of the range.
    case 'ui64':
      *result = static_cast<double>(readValue<std::uint64_t>(source));
      return noErr;
    case 'trcd':
      *result = static_cast<double>(readValue<TimeRecord>(source).value);
      return noErr;
    // Divided as a float, so large values keep only 24 bits: 0x7FFFFFFF gives exactly 32768.
    case 'fixd':
      *result = static_cast<float>(readValue<Fixed>(source)) / 65536.0f;
      return noErr;
    case 'sing':
      *result = readValue<float>(source);
      return noErr;
    case 'doub':
    case 'mtme':
      *result = readValue<double>(source);
      return noErr;
    case 'bool':
      *result = readValue<std::uint8_t>(source) != 0;
      return noErr;
    case 'mrnm':
      MRNumberGetValue(readValue<MRNumberRef>(source), kMRNumberFloat64, result);
      return noErr;
  }
  if (!isTextType(type)) return unsupportedConversion;
  const SourceText text(type, size, source, 80);
  if (text.error() != noErr) return text.error();
  // Words such as "inf" count as numbers here, which the fixed and whole readers do not offer.
  return coercion::CharBuff2Float64(result, text.begin(), text.length(), nullptr);
}

OSErr CoerceValue2Float64(OSType, std::uint32_t, void* destination, OSType sourceType,
                          std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  double value = 0;
  const OSErr error = readDouble(sourceType, sourceSize, source, &value);
  // Stored only after success, so a failure leaves the destination as it was.
  return error != noErr ? error : storeValue(destination, value, actualSize);
}

OSErr CoerceValue2Float32(OSType, std::uint32_t, void* destination, OSType sourceType,
                          std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  double value = 0;
  const OSErr error = readDouble(sourceType, sourceSize, source, &value);
  // The way through a double changes nothing for a 'sing', as each float has an exact double.
  // Other sources are rounded here.
  return error != noErr ? error : storeValue(destination, static_cast<float>(value), actualSize);
}
