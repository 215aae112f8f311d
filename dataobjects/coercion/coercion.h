// The conversion of values inside the library. kinemo/values.h lists the types.
#pragma once

#include "kinemo/errors.h"
#include "kinemo/values.h"

// ComponentMessageCoerceValueToType itself, and then what it calls for each kind of destination, with the
// same arguments. Those get a destination and a source that are large enough for their types, no reference
// that is NULL, and an `actualSize`. After an error they need clear neither that nor the destination. Only
// the last one sees sources of type 'mrty'.
using ValueCoercion = OSErr(OSType destinationType, std::uint32_t destinationSize, void* destination,
                            OSType sourceType, std::uint32_t sourceSize, const void* source,
                            std::uint32_t* actualSize);

ValueCoercion ThingMessageCoerceValueToType;

ValueCoercion CoerceValue2Int, CoerceValue2LongInt, CoerceValue2Bool, CoerceValue2Float64,
    CoerceValue2Float32;
ValueCoercion CoerceValue2Code, CoerceValue2Fixed, CoerceValue2MRBoolean;
ValueCoercion CoerceValue2FixedPoint, CoerceValue2GVPoint, CoerceValue2GVRect, CoerceValue2PVPoint,
    CoerceValue2PVRect, CoerceValue2RGBColor, CoerceValue2Matrix;
ValueCoercion CoerceValue2CharBuff, CoerceValue2CString, CoerceValue2PString, CoerceValue2TextHandle;
ValueCoercion CoerceValue2Handle, CoerceValue2MRNumber, CoerceValue2MRString, CoerceValue2MRData,
    CoerceValue2MRTypeRef;

// A source of type 'mrty': converts the object as what it is.
[[nodiscard]] OSErr CoerceValueFromMRTypeRef(OSType destinationType, std::uint32_t destinationSize,
                                             void* destination, const void* source,
                                             std::uint32_t* actualSize);

// Asks the components of type 'mavs', one after the other. unsupportedConversion when there is none.
ValueCoercion coerceByComponents;
