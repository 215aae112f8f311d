// Values of many types, and their conversion from one type to another.
//
// A value is a type, a size in bytes and the address of its bytes. Numbers have the machine's own byte order.
//
//   'int8' 'shor' 'long' 'comp'  signed whole numbers of 8, 16, 32 and 64 bits
//   'uin8' 'ui16' 'ui32' 'ui64'  the same without sign
//   'sing' 'doub'                float and double
//   'fixd'                       Fixed
//   'bool'                       a byte, 0 for false
//   'code'                       a four-character code
//   'mobj' 'tscl'                an object token and a time scale, 32 bits each
//   'mtme'                       a time as a double
//   'vers'                       a version as a 32-bit number: 0x07336012 is "7.3.3 b12"
//   'trcd'                       TimeRecord
//   'fpnt' 'GVpt' 'pvpt'         FixedPoint, Point, PVPoint
//   'gvrt' 'pvrt'                Rect, PVRect
//   'cRGB' 'matr'                RGBColor, MatrixRecord
//   'pstr' 'cstr'                text behind a length byte, text before a zero
//   'cbuf'                       plain characters; the value's size is their number
//   'text'                       a Handle of characters
//   'hndl' 'pict' 'kmat'         a Handle of bytes, of a picture, of an atom container
//   'mrst' 'mrms' 'mrnm' 'mrbo'  references to core objects: string, mutable string, number, Boolean,
//   'mrdt' 'mrdr' 'mrmd'         ... data, dictionary, mutable dictionary
//   'mrty'                       a reference to a core object of any kind
//
// Texts are in Halden Roman. A whole number is refused where it does not fit into another type of whole numbers; one
// from a text or a number with a fraction is limited. Only 'ui32', which also holds tokens and codes, takes the 32 bits
// of a number below 0 as they are.
#pragma once

#include "host/plavo.h"
#include "kinemo/types.h"

extern "C" {

// Converts a value into `destination`, which has room for that many bytes, and tells in `actualSize`, which
// may be NULL, how many the value takes; 0 after an error, when the destination may hold part of a text, but
// no reference. References and handles that are made belong to the caller. The destination type '****' keeps
// the type.
//
// Without a destination the call tells how many bytes the value takes as it is; for 'cbuf' that is the size
// given for the destination. The answer is bufferTooSmall where that size is less.
//
// unsupportedConversion: there is no way between these types, or not for this value. Components of type
// 'mavs', whose subtype is the type that they make, are asked before that is answered. bufferTooSmall: the
// destination is too small, or a text ends too early. paramErr: a reference that is NULL.
OSErr ComponentMessageCoerceValueToType(OSType destinationType, std::uint32_t destinationSize,
                                        void* destination, OSType sourceType, std::uint32_t sourceSize,
                                        const void* source, std::uint32_t* actualSize);

}  // extern "C"
