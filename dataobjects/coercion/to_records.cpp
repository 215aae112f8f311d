// Values to points, rectangles, colours and matrices.
#include "dataobjects/coercion/parsers.h"
#include "dataobjects/coercion/sources.h"
#include "dataobjects/text/scan.h"
#include "host/fixed.h"

using coercion::readFixedList;
using coercion::readFloatList;
using coercion::readShortList;

// Hands the characters of a text source to `read`, as two addresses; unsupportedConversion for other sources.
template <typename Read>
static OSErr readText(OSType type, std::uint32_t size, const void* source, std::uint32_t room, Read read) {
  if (!isTextType(type)) return unsupportedConversion;
  // The characters are reached through this local object, so the callback must not keep the
  // addresses it is given: they are good only until it returns.
  const SourceText text(type, size, source, room);
  return text.error() != noErr ? text.error() : read(text.begin(), text.begin() + text.length());
}

// The nearest number, halves away from zero; false beyond 16 bits.
static bool roundToShort(float value, std::int16_t* result) {
  // The range is tested before the conversion, which C++ leaves undefined for values that do not
  // fit. The negated form also refuses NaN, for which both comparisons are false. Adding half and
  // cutting the fraction turns 2.5 into 3 and -2.5 into -3.
  if (!(value >= -32768.0f && value <= 32767.0f)) return false;
  *result = static_cast<std::int16_t>(value < 0 ? value - 0.5f : value + 0.5f);
  return true;
}

// Cuts what is finer than 1/65536 and, unlike roundToShort, limits values out of range instead of
// refusing them: 1.5 gives 98304, 40000 gives INT32_MAX and -40000 gives INT32_MIN.
static Fixed floatToFixed(float value) {
  const float scaled = value * 65536.0f;
  // NaN fails this comparison and also the one with 0, and so becomes 0; only a real value below
  // the range gives INT32_MIN.
  if (!(scaled >= -2147483648.0f)) return scaled < 0 ? INT32_MIN : 0;
  // The limit is 2147483648 and not INT32_MAX, which a float cannot hold exactly.
  return scaled >= 2147483648.0f ? INT32_MAX : static_cast<Fixed>(scaled);
}

OSErr CoerceValue2FixedPoint(OSType, std::uint32_t, void* destination, OSType sourceType,
                             std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  FixedPoint point = {};
  OSErr error = noErr;
  if (sourceType == 'fpnt') {
    point = readValue<FixedPoint>(source);
  } else if (sourceType == 'GVpt') {
    const auto from = readValue<Point>(source);
    // A 16-bit coordinate times 65536 fits into 32 bits at both ends: -32768 gives INT32_MIN, and
    // 3 gives 0x30000.
    point = {from.h * 0x10000, from.v * 0x10000};
  } else if (sourceType == 'pvpt') {
    const auto from = readValue<PVPoint>(source);
    point = {floatToFixed(from.x), floatToFixed(from.y)};
  } else {
    error = readText(sourceType, sourceSize, source, 128, [&](const char* text, const char* end) {
      Fixed numbers[2] = {};
      const OSErr result = readFixedList(numbers, 2, text, end);
      // The point is filled even when the list could not be read, but the error then keeps it from
      // being stored.
      point = {numbers[0], numbers[1]};
      return result;
    });
  }
  return error != noErr ? error : storeValue(destination, point, actualSize);
}

OSErr CoerceValue2GVPoint(OSType, std::uint32_t, void* destination, OSType sourceType,
                          std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  Point point = {};
  if (sourceType == 'GVpt') {
    point = readValue<Point>(source);
  } else if (sourceType == 'fpnt') {
    const auto from = readValue<FixedPoint>(source);
    // A Point has v before h, so y comes first.
    point = {FixRound(from.y), FixRound(from.x)};
  } else if (sourceType == 'pvpt') {
    const auto from = readValue<PVPoint>(source);
    // One coordinate beyond 16 bits refuses the whole point; a half that was already set is not
    // stored.
    if (!roundToShort(from.x, &point.h) || !roundToShort(from.y, &point.v)) return unsupportedConversion;
  } else {
    std::int16_t numbers[2];
    const OSErr error = readText(sourceType, sourceSize, source, 128, [&](const char* text, const char* end) {
      return readShortList(numbers, 2, text, end);
    });
    if (error != noErr) return error;
    // The first number of a text is v and the second is h: 10 and 20 give v = 10 and h = 20,
    // whereas CoerceValue2PVPoint takes the first number as x.
    point = {numbers[0], numbers[1]};
  }
  return storeValue(destination, point, actualSize);
}

OSErr CoerceValue2GVRect(OSType, std::uint32_t, void* destination, OSType sourceType,
                         std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  Rect rect = {};
  if (sourceType == 'gvrt') {
    rect = readValue<Rect>(source);
  } else if (sourceType == 'pvrt') {
    const auto from = readValue<PVRect>(source);
    // The edges are rounded, not the width and height, so the same edge in two rectangles comes
    // out the same. With x 0.6 and width 1.6, left becomes 1, and right becomes 2, from 2.2.
    if (!roundToShort(from.origin.x, &rect.left) || !roundToShort(from.origin.y, &rect.top) ||
        !roundToShort(from.origin.x + from.width, &rect.right) ||
        !roundToShort(from.origin.y + from.height, &rect.bottom)) {
      return unsupportedConversion;
    }
  } else {
    std::int16_t numbers[4];
    const OSErr error = readText(sourceType, sourceSize, source, 128, [&](const char* text, const char* end) {
      return readShortList(numbers, 4, text, end);
    });
    if (error != noErr) return error;
    // A Rect starts with top and left, so the four numbers of a text are top, left, bottom and
    // right; CoerceValue2PVRect reads them as x, y, width and height.
    rect = {numbers[0], numbers[1], numbers[2], numbers[3]};
  }
  return storeValue(destination, rect, actualSize);
}

OSErr CoerceValue2PVPoint(OSType, std::uint32_t, void* destination, OSType sourceType,
                          std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  PVPoint point = {};
  if (sourceType == 'pvpt') {
    point = readValue<PVPoint>(source);
  } else if (sourceType == 'GVpt') {
    const auto from = readValue<Point>(source);
    point = {static_cast<float>(from.h), static_cast<float>(from.v)};
  } else {
    float numbers[2];
    const OSErr error = readText(sourceType, sourceSize, source, 256, [&](const char* text, const char* end) {
      return readFloatList(numbers, 2, text, end);
    });
    if (error != noErr) return error;
    point = {numbers[0], numbers[1]};
  }
  return storeValue(destination, point, actualSize);
}

OSErr CoerceValue2PVRect(OSType, std::uint32_t, void* destination, OSType sourceType,
                         std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  PVRect rect = {};
  if (sourceType == 'pvrt') {
    rect = readValue<PVRect>(source);
  } else if (sourceType == 'gvrt') {
    const auto from = readValue<Rect>(source);
    // A PVRect has a size instead of a second corner. The subtraction is done in int, so left
    // -30000 and right 30000 give a width of 60000, which 16 bits could not hold.
    rect = {{static_cast<float>(from.left), static_cast<float>(from.top)},
            static_cast<float>(from.right - from.left),
            static_cast<float>(from.bottom - from.top)};
  } else {
    float numbers[4];
    const OSErr error = readText(sourceType, sourceSize, source, 128, [&](const char* text, const char* end) {
      return readFloatList(numbers, 4, text, end);
    });
    if (error != noErr) return error;
    rect = {{numbers[0], numbers[1]}, numbers[2], numbers[3]};
  }
  return storeValue(destination, rect, actualSize);
}

OSErr CoerceValue2RGBColor(OSType, std::uint32_t, void* destination, OSType sourceType,
                           std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  RGBColor color = {};
  if (sourceType == 'cRGB') {
    color = readValue<RGBColor>(source);
  } else {
    const OSErr error = readText(sourceType, sourceSize, source, 128, [&](const char* text, const char* end) {
      return coercion::CharBuff2RGBColor(&color, text, static_cast<std::uint32_t>(end - text), nullptr);
    });
    if (error != noErr) return error;
  }
  return storeValue(destination, color, actualSize);
}

// Three rows of three numbers; a line end between rows may be missing.
static OSErr readMatrix(MatrixRecord* matrix, const char* text, const char* end) {
  Fixed rows[3][3];
  for (auto& row : rows) {
    // readFixedList moves text on past the numbers it has read, so each pass starts where the last
    // one stopped.
    const OSErr error = readFixedList(row, 3, text, end);
    if (error != noErr) return error;
    if (text < end && *text == '\r') ++text;
    // The third column of a MatrixRecord is in Fract, with 30 bits of fraction instead of 16, but
    // the list reader gives Fixed: a 1 arrives as 0x00010000 and has to become 0x40000000.
    row[2] = fixedToFract(row[2]);
  }
  // Copied only when all nine numbers have been read; the rows lie in memory in the order of the
  // record's fields.
  std::memcpy(matrix, rows, sizeof *matrix);
  return noErr;
}

OSErr CoerceValue2Matrix(OSType, std::uint32_t, void* destination, OSType sourceType,
                         std::uint32_t sourceSize, const void* source, std::uint32_t* actualSize) {
  MatrixRecord matrix = {};
  if (sourceType == 'matr') {
    matrix = readValue<MatrixRecord>(source);
  } else {
    const OSErr error = readText(sourceType, sourceSize, source, 512, [&](const char* text, const char* end) {
      return readMatrix(&matrix, text, end);
    });
    if (error != noErr) return error;
  }
  return storeValue(destination, matrix, actualSize);
}
