/*
 * Turns values that are no text into characters. TextForm::write picks the form by type and
 * collects the pieces in its own buffer; the functions for reals, matrices and versions build
 * theirs in a local one first and hand it to `place`, which copies it whole or not at all.
 * `length` is both the result and the place where the next piece goes. Nothing sets it back, so a
 * TextForm serves for one value.
 */
#include "dataobjects/coercion/text_forms.h"

#include <algorithm>
#include <charconv>
#include <string_view>

#include "dataobjects/coercion/sources.h"
#include "dataobjects/text/printers.h"
#include "dataobjects/text/scan.h"
#include "host/drop_error.h"

namespace coercion {

// When the text does not fit, neither the buffer nor the length is touched. `length` may be NULL.
static OSErr place(std::string_view text, std::uint32_t capacity, char* buffer, std::uint32_t* length) {
  if (text.size() > capacity) return bufferTooSmall;
  std::copy(text.begin(), text.end(), buffer);
  if (length) *length = static_cast<std::uint32_t>(text.size());
  return noErr;
}

OSErr Float64ToCharBuff(std::uint32_t capacity, char* buffer, double value, std::uint32_t* length) {
  constexpr std::size_t minimumWidth = 5;
  char text[79];
  char* end = nullptr;
  // The range is tested before the cast, which is undefined for a double that does not fit. NaN
  // fails the comparisons and goes to the other branch.
  if (value >= INT32_MIN && value <= INT32_MAX && value == static_cast<std::int32_t>(value)) {
    end = std::to_chars(text, std::end(text), static_cast<std::int32_t>(value)).ptr;
  } else {
    // 2.5 becomes "2.500" and then "2.5"; one digit stays behind the point, so 3000000000 is
    // "3000000000.0". A number that needs more than the 79 characters, such as 1e100, is
    // bufferTooSmall.
    const auto result = std::to_chars(text, std::end(text), value, std::chars_format::fixed, 3);
    if (result.ec != std::errc()) return bufferTooSmall;
    end = result.ptr;
    while (end[-1] == '0' && end[-2] != '.') --end;
    // Only "inf" and "nan" are shorter.
    if (std::none_of(text, end, [](char c) { return c == '.'; })) {
      // "inf" gets two blanks in front, "-inf" one.
      const std::size_t blanks = minimumWidth - (end - text);
      // Copied from the back because the old and the new place overlap.
      std::copy_backward(text, end, end + blanks);
      std::fill_n(text, blanks, ' ');
      end += blanks;
    }
  }
  return place({text, static_cast<std::size_t>(end - text)}, capacity, buffer, length);
}

static float fixedToFloat(Fixed value) { return static_cast<float>(value) / 65536.0f; }

OSErr Matrix2CharBuff(std::uint32_t capacity, char* buffer, const MatrixRecord& m, std::uint32_t* length) {
  // The last column is brought to Fixed first, so that one conversion serves all nine.
  const Fixed elements[] = {m.a,  m.b,  fractToFixed(m.u), m.c, m.d, fractToFixed(m.v),
                            m.tx, m.ty, fractToFixed(m.w)};
  // An element takes at most 10 characters, as "-32767.999" does. Nine of them, six separators of
  // two and two line ends make 104.
  char text[160];
  std::uint32_t size = 0;
  for (int i = 0; i < 9; ++i) {
    // A comma and a blank inside a row, a return between rows, nothing before the first number.
    if (i % 3 != 0) {
      text[size++] = ',';
      text[size++] = ' ';
    } else if (i != 0) {
      text[size++] = '\r';
    }
    std::uint32_t count = 0;
    dropError("the text is long enough",
              Float64ToCharBuff(sizeof text - size, text + size, fixedToFloat(elements[i]), &count));
    size += count;
  }
  return place({text, size}, capacity, buffer, length);
}

OSErr BCDVersion2CharBuff(std::uint32_t capacity, char* buffer, std::uint32_t version,
                          std::uint32_t* length) {
  char text[32];
  const std::int32_t size = Version2CString(text, version);
  return place({text, static_cast<std::size_t>(size)}, capacity, buffer, length);
}

// Appends at `length` and moves it by what was written; to_chars adds no closing zero.
template <typename T>
void TextForm::addWhole(T number) {
  char* const begin = characters + length;
  length += static_cast<std::uint32_t>(std::to_chars(begin, std::end(characters), number).ptr - begin);
}

void TextForm::addWhole(std::initializer_list<std::int32_t> numbers) {
  for (const std::int32_t& number : numbers) {
    // Compares addresses, not values: in {0, 0} the second number is still not the first. The loop
    // variable has to be a reference for this.
    if (&number != numbers.begin()) {
      add(',');
      add(' ');
    }
    addWhole(number);
  }
}

OSErr TextForm::addReal(std::initializer_list<double> numbers) {
  for (const double& number : numbers) {
    if (&number != numbers.begin()) {
      add(',');
      add(' ');
    }
    std::uint32_t count = 0;
    // Offers only the room that is left. After an error the numbers before it stay in the buffer.
    const OSErr error = Float64ToCharBuff(sizeof characters - length, characters + length, number, &count);
    if (error != noErr) return error;
    length += count;
  }
  return noErr;
}

OSErr TextForm::write(OSType type, const void* value) {
  switch (type) {
    case 'bool':
    case 'mrbo': {
      const bool truth = type == 'bool' ? readValue<std::uint8_t>(value) != 0
                                        : MRBooleanGetValue(readValue<MRBooleanRef>(value));
      return place(truth ? "true" : "false", sizeof characters, characters, &length);
    }
    case 'code':
      for (int shift = 24; shift >= 0; shift -= 8) {
        // `left` is zero only until the first byte that is not, so zeros in front are dropped and
        // later ones are kept. 0x00006162 gives "ab", and 0 an empty text.
        const OSType left = readValue<OSType>(value) >> shift;
        if (left != 0) add(static_cast<char>(left));
      }
      return noErr;
    case 'vers':
      return BCDVersion2CharBuff(sizeof characters, characters, readValue<std::uint32_t>(value), &length);
    case 'sing':
      return addReal({readValue<float>(value)});
    case 'doub':
    case 'mtme':
      return addReal({readValue<double>(value)});
    case 'fixd':
      return addReal({fixedToFloat(readValue<Fixed>(value))});
    case 'mrnm': {
      double number = 0;
      MRNumberGetValue(readValue<MRNumberRef>(value), kMRNumberFloat64, &number);
      return addReal({number});
    }
    case 'fpnt': {
      const auto point = readValue<FixedPoint>(value);
      return addReal({fixedToFloat(point.x), fixedToFloat(point.y)});
    }
    case 'pvpt': {
      const auto point = readValue<PVPoint>(value);
      return addReal({point.x, point.y});
    }
    case 'pvrt': {
      const auto rect = readValue<PVRect>(value);
      return addReal({rect.origin.x, rect.origin.y, rect.width, rect.height});
    }
    case 'GVpt': {
      const auto point = readValue<Point>(value);
      // The vertical coordinate comes first, as in the rectangle below with top before left.
      addWhole({point.v, point.h});
      return noErr;
    }
    case 'gvrt': {
      const auto rect = readValue<Rect>(value);
      addWhole({rect.top, rect.left, rect.bottom, rect.right});
      return noErr;
    }
    case 'cRGB': {
      const auto color = readValue<RGBColor>(value);
      addWhole({color.red, color.green, color.blue});
      return noErr;
    }
    case 'matr':
      return Matrix2CharBuff(sizeof characters, characters, readValue<MatrixRecord>(value), &length);
  }
  // Must come before readLongInteger, which limits this type: 2^63 would be printed as
  // 9223372036854775807.
  if (type == 'ui64') {
    addWhole(readValue<std::uint64_t>(value));
  } else if (const auto longInteger = readLongInteger(type, value)) {
    addWhole(*longInteger);
  } else if (const auto integer = readInteger(type, value)) {
    addWhole(*integer);
  } else {
    // Texts, handles and the remaining core objects end here.
    return unsupportedConversion;
  }
  return noErr;
}

}  // namespace coercion
