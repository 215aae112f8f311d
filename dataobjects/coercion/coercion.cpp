/*
 * Converts a value between types named by four-letter codes or, without a destination, tells how
 * large the source value is. Both message functions lead to the same path: convert or querySize
 * does the work, components are asked about what these do not support, and a failure clears the
 * result. convert checks pointers and sizes before it calls the function that coercionTo selects.
 * An object of unknown kind is first given its actual type and then sent down the same path again.
 */
#include "dataobjects/coercion/coercion.h"

#include <algorithm>

#include "dataobjects/coercion/sources.h"
#include "dataobjects/parameters.h"

static constexpr OSType anyType = 0x2A2A2A2A;  // '****'

// Selects by the destination alone; the function gets the source type as an argument and has to
// deal with it. NULL means that no conversion here leads to this type.
static ValueCoercion* coercionTo(OSType type) {
  switch (type) {
    case 'int8':
    case 'uin8':
    case 'shor':
    case 'ui16':
    case 'long':
    case 'ui32':
    case 'mobj':
    case 'tscl':
      return CoerceValue2Int;
    case 'comp':
    case 'ui64':
      return CoerceValue2LongInt;
    case 'bool':
      return CoerceValue2Bool;
    case 'doub':
    case 'mtme':
      return CoerceValue2Float64;
    case 'sing':
      return CoerceValue2Float32;
    case 'code':
      return CoerceValue2Code;
    case 'fixd':
      return CoerceValue2Fixed;
    case 'mrbo':
      return CoerceValue2MRBoolean;
    case 'pvpt':
      return CoerceValue2PVPoint;
    case 'pvrt':
      return CoerceValue2PVRect;
    case 'fpnt':
      return CoerceValue2FixedPoint;
    case 'GVpt':
      return CoerceValue2GVPoint;
    case 'gvrt':
      return CoerceValue2GVRect;
    case 'cRGB':
      return CoerceValue2RGBColor;
    case 'matr':
      return CoerceValue2Matrix;
    case 'cbuf':
      return CoerceValue2CharBuff;
    case 'cstr':
      return CoerceValue2CString;
    case 'pstr':
      return CoerceValue2PString;
    case 'text':
      return CoerceValue2TextHandle;
    case 'hndl':
    case 'pict':
    case 'kmat':
      return CoerceValue2Handle;
    case 'mrnm':
      return CoerceValue2MRNumber;
    case 'mrst':
    case 'mrms':
      return CoerceValue2MRString;
    case 'mrdt':
      return CoerceValue2MRData;
    case 'mrty':
      return CoerceValue2MRTypeRef;
  }
  return nullptr;
}

// How many bytes the value must have. A text that ends with its size is whole.
static std::uint32_t neededSize(OSType type, std::uint32_t size, const void* source) {
  // A Pascal string begins with its length, so a first byte of 5 calls for 6 bytes. With a size of
  // 0 the source is not read, and the answer of 1 makes the check in convert fail.
  if (type != 'pstr') return sizeOfValueType(type);
  return size > 0 ? *static_cast<const unsigned char*>(source) + 1 : 1;
}

static OSErr convert(OSType destinationType, std::uint32_t destinationSize, void* destination,
                     OSType sourceType, std::uint32_t sourceSize, const void* source,
                     std::uint32_t* actualSize) {
  // Any type will do, so the bytes are copied as they are. memmove allows source and destination
  // to overlap.
  if (destinationType == anyType) {
    if (!source && sourceSize > 0) return paramErr;
    if (destinationSize < sourceSize) return bufferTooSmall;
    if (sourceSize > 0) std::memmove(destination, source, sourceSize);
    *actualSize = sourceSize;
    return noErr;
  }
  ValueCoercion* const coerce = coercionTo(destinationType);
  if (!coerce) return unsupportedConversion;
  if (destinationSize < sizeOfValueType(destinationType)) return bufferTooSmall;
  // Only a C string or an empty character buffer may come without a source. This has to precede
  // the size check, which reads the length byte of a Pascal string.
  if (!source && sourceType != 'cstr' && (sourceType != 'cbuf' || sourceSize > 0)) return paramErr;
  // A text handle takes what there is of a text.
  const bool takesParts = destinationType == 'text' && sourceType == 'pstr';
  if (!takesParts && sourceSize < neededSize(sourceType, sourceSize, source)) return bufferTooSmall;
  // The source holds a reference, not the object itself. Its size has been checked by now, so
  // reading it stays within the value.
  if (isCoreObjectType(sourceType) && !readValue<MRTypeRef>(source)) return paramErr;
  if (sourceType == 'mrty' && destinationType != 'mrty') {
    // This answer is not final: the caller goes on to ask the components.
    if (destinationType == 'pvpt' || destinationType == 'pvrt') return unsupportedConversion;
    return CoerceValueFromMRTypeRef(destinationType, destinationSize, destination, source, actualSize);
  }
  return coerce(destinationType, destinationSize, destination, sourceType, sourceSize, source, actualSize);
}

static OSErr querySize(std::uint32_t destinationSize, OSType type, std::uint32_t size, const void* source,
                       std::uint32_t* actualSize) {
  // Measures the source; the wanted type plays no part. A C string counts with its end, so "abc"
  // in a buffer of 10 takes 4 bytes.
  if (type == 'pstr' || type == 'cstr') {
    if (!source) return paramErr;
    const auto* const text = static_cast<const char*>(source);
    *actualSize =
        type == 'pstr' ? neededSize(type, size, source) : static_cast<std::uint32_t>(strnlen(text, size)) + 1;
  } else {
    *actualSize = type == 'cbuf' ? destinationSize : sizeOfValueType(type);
    if (*actualSize == 0 && type != 'cbuf') return unsupportedConversion;
  }
  return destinationSize < *actualSize ? bufferTooSmall : noErr;
}

OSErr ThingMessageCoerceValueToType(OSType destinationType, std::uint32_t destinationSize, void* destination,
                                    OSType sourceType, std::uint32_t sourceSize, const void* source,
                                    std::uint32_t* actualSize) {
  std::uint32_t unwanted = 0;
  // Lets the code below write the size without asking whether the caller wants it.
  if (!actualSize) actualSize = &unwanted;
  const auto askComponents = [&] {
    return coerceByComponents(destinationType, destinationSize, destination, sourceType, sourceSize, source,
                              actualSize);
  };
  // Whoever brings a component for numbers of 64 bits knows better what its values mean.
  const bool isLong = destinationType == 'comp' || destinationType == 'ui64';
  // For 64-bit numbers the components come first, and convert gets its turn only if they do not
  // support the pair.
  OSErr error = destination && isLong ? askComponents() : OSErr{unsupportedConversion};
  if (error == unsupportedConversion) {
    error = destination ? convert(destinationType, destinationSize, destination, sourceType, sourceSize,
                                  source, actualSize)
                        : querySize(destinationSize, sourceType, sourceSize, source, actualSize);
  }
  // The second condition keeps components that were already asked from being asked twice.
  if (error == unsupportedConversion && !(destination && isLong)) error = askComponents();
  // When only the size was asked for, bufferTooSmall still comes with a useful answer, so the size
  // is not reset.
  if (error == noErr || (!destination && error == bufferTooSmall)) return error;
  *actualSize = 0;
  if (destination) {
    // A number or a text of 0, and no reference that somebody might let go of.
    const std::uint32_t size = std::max(sizeOfValueType(destinationType), 1u);
    // Never clears more than the caller's buffer: a type of 8 bytes with room for 4 gets 4 zeros.
    std::memset(destination, 0, std::min(size, destinationSize));
  }
  return error;
}

OSErr ComponentMessageCoerceValueToType(OSType destinationType, std::uint32_t destinationSize,
                                        void* destination, OSType sourceType, std::uint32_t sourceSize,
                                        const void* source, std::uint32_t* actualSize) {
  return ThingMessageCoerceValueToType(destinationType, destinationSize, destination, sourceType, sourceSize,
                                       source, actualSize);
}

// 0 stands for a kind of object that is not converted here.
OSType typeOfCoreObject(MRTypeRef object) {
  const MRTypeID kind = MRGetTypeID(object);
  return kind == MRBooleanGetTypeID()      ? 'mrbo'
         : kind == MRNumberGetTypeID()     ? 'mrnm'
         : kind == MRStringGetTypeID()     ? 'mrms'
         : kind == MRDataGetTypeID()       ? 'mrdt'
         : kind == MRDictionaryGetTypeID() ? 'mrmd'
                                           : 0;
}

// Finds out what the object really is and starts over with that type. The source still points to
// the reference, hence the size of a pointer. typeOfCoreObject never answers 'mrty', so convert
// does not come back here.
OSErr CoerceValueFromMRTypeRef(OSType destinationType, std::uint32_t destinationSize, void* destination,
                               const void* source, std::uint32_t* actualSize) {
  const auto object = source ? readValue<MRTypeRef>(source) : nullptr;
  if (!object) return paramErr;
  const OSType type = typeOfCoreObject(object);
  if (type == 0) return unsupportedConversion;
  return ThingMessageCoerceValueToType(destinationType, destinationSize, destination, type, sizeof object,
                                       source, actualSize);
}
