/*
 * Turns a format and its arguments into text and hands that to an output function piece by piece.
 * vstrprintf walks the format once: plain characters go straight to Output, while at a "%"
 * readSpec gathers what stands before the letter, convert takes the argument, and the parts of the
 * resulting Converted are put out. One argument list is shared by all steps, so width, precision
 * and value must be taken in the order in which the format names them. The parts of a Converted
 * are only views, into Characters or the caller's text, and have to be put out while those still
 * exist.
 */
#include "dataobjects/text/format.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>
#include <optional>
#include <string_view>

#include "dataobjects/text/printers.h"
#include "dataobjects/text/strings.h"
#include "host/pascal_text.h"
#include "host/text.h"

namespace {

// Collects characters and hands them on 80 at a time.
class Output {
 public:
  Output(DataOutFcn output, void* refCon) : output_(output), refCon_(refCon) {}

  // A full buffer is emptied at once, so there is room for one more character on every entry.
  void put(char c) {
    buffer_[count_++] = c;
    ++total_;
    if (count_ == sizeof buffer_) flush();
  }
  void put(std::string_view text) {
    for (const char c : text) put(c);
  }
  void putZeros(std::size_t count) {
    for (; count > 0; --count) put('0');
  }
  // The closing zero goes the way of the text and may fill a piece or need one of its own: 79
  // characters make one piece of 80 bytes, 80 characters make pieces of 80 and 1. It is taken off
  // the total again.
  std::int32_t finish() {
    put('\0');
    if (count_ > 0) flush();
    return total_ - 1;
  }

 private:
  // What the output function answers is not looked at. Printing goes on after an error, so a
  // function that can fail has to remember that itself.
  void flush() {
    output_(buffer_, count_, refCon_);
    count_ = 0;
  }

  DataOutFcn output_;
  void* refCon_;
  char buffer_[80];
  std::int32_t count_ = 0, total_ = 0;
};

// A list of arguments that can be handed on by reference.
struct Arguments {
  // Works on a copy, so the caller's list is not moved on and the caller still has to end it.
  explicit Arguments(va_list from) { va_copy(list, from); }
  ~Arguments() { va_end(list); }
  // Smaller integers arrive widened to 32 bits, so this serves characters and short numbers too.
  std::uint32_t word() { return va_arg(list, std::uint32_t); }
  va_list list;
};

// The text of an argument: `zeros` stand between its two parts. `firstWord` is whether the first 32 bits of
// the argument were not 0.
struct Converted {
  // The sign is the head and the digits are the tail, so that zeros can go between them: -7 with
  // "%.4d" is "-", two zeros and "7".
  std::string_view head, tail;
  std::size_t zeros = 0;
  bool firstWord = false;
  std::size_t size() const { return head.size() + zeros + tail.size(); }
};

// Digits from 1 on; a 0 in front is not one of them.
std::uint16_t readNumber(const char*& at, Arguments& arguments) {
  // Takes an argument of its own, ahead of the value, and keeps its low 16 bits.
  if (*at == '*') {
    ++at;
    return static_cast<std::uint16_t>(arguments.word());
  }
  std::uint16_t number = 0;
  if (*at != '0') {
    for (; isDigit(*at); ++at) number = static_cast<std::uint16_t>(number * 10 + (*at - '0'));
  }
  return number;
}

// Flags may come in any order, and of "+" and a blank the later one counts. Zeros are used up here
// as flags, so a width starts with a digit from 1 on. Leaves `at` on the letter of the conversion.
FormatSpec readSpec(const char*& at, Arguments& arguments) {
  FormatSpec spec = {};
  for (;; ++at) {
    if (*at == '+') {
      spec.sign = 1;
    } else if (*at == ' ') {
      spec.sign = 2;
    } else if (*at == '#') {
      spec.alternate = 1;
    } else if (*at == '0') {
      spec.zeroPad = 2;
    } else {
      break;
    }
  }
  spec.width = readNumber(at, arguments);
  if (*at == '.') spec.precision = readNumber(++at, arguments);
  if (*at == 'h') {
    spec.length = 2;
    ++at;
  } else if (*at == 'l' || *at == 'L') {
    spec.length = 3;
    ++at;
  }
  return spec;
}

// A minus goes before whatever the flags ask for.
std::string_view signOf(const FormatSpec& spec, bool isNegative) {
  return isNegative ? "-" : spec.sign == 1 ? "+" : spec.sign == 2 ? " " : "";
}

// A precision of 0 means that none was given, so it cuts nothing. The view was made from the whole
// text, so a text for %s needs its closing zero even when a precision shortens it.
Converted cut(std::string_view text, const FormatSpec& spec) {
  if (spec.precision > 0) text = text.substr(0, spec.precision);
  return {{}, text, 0, true};
}

// `buffer` needs 10 bytes, for the digits of 4294967295. The sign is not stored there.
Converted convertNumber(std::uint32_t word, char letter, const FormatSpec& spec, char* buffer) {
  // Looked at before "h" drops the upper half, so 0x10000 counts as not 0 although it prints as 0.
  const bool firstWord = word != 0, isSigned = letter == 'd' || letter == 'i';
  if (spec.length == 2) {
    word = isSigned ? static_cast<std::uint32_t>(static_cast<std::int16_t>(word))
                    : static_cast<std::uint16_t>(word);
  }
  const bool isNegative = isSigned && static_cast<std::int32_t>(word) < 0;
  // Negated without a sign, so that the lowest number works as well: 0x80000000 stays as it is and
  // prints as 2147483648 behind the minus.
  if (isNegative) word = 0 - word;
  const int base = letter == 'x' || letter == 'X' ? 16 : 10;
  char* const end = std::to_chars(buffer, buffer + 10, word, base).ptr;
  if (letter == 'X') std::transform(buffer, end, buffer, upperCase);
  const std::size_t digits = end - buffer;
  // "%.4x" with 0x1F wants 3 digits and has 2, which gives "01f". Without a precision the
  // subtraction yields -1, a huge number here, and `pads` keeps that from being used. The number 0
  // is never filled up.
  const std::size_t wanted = std::min(spec.precision - 1, base == 16 ? 8 : 10);
  const bool pads = spec.precision > 1 && word != 0 && wanted > digits;
  return {signOf(spec, isNegative), {buffer, digits}, pads ? wanted - digits : 0, firstWord};
}

// The width is used up here as the count of digits before the point, and set to 0 so that
// vstrprintf does not fill up a second time. "%5.2f" wants 5 - 2 = 3 digits there, so 3.14 gets
// two zeros in front.
Converted convertDouble(double value, FormatSpec& spec, unsigned char* text) {
  const int precision = std::max<int>(spec.precision, 1);
  const std::size_t wanted = std::max(spec.width - precision, 0);
  spec.width = 0;
  printDecimal(value, precision, text);
  std::string_view number = charactersOf(text);
  const bool isNegative = number.starts_with('-');
  if (isNegative) number.remove_prefix(1);
  while (wanted == 0 && number.starts_with('0')) number.remove_prefix(1);
  // A text that does not start with a digit gets no zeros.
  const std::size_t digits = std::find_if_not(number.begin(), number.end(), isDigit) - number.begin();
  // The upper half holds sign and exponent; it is 0 only for 0.0 and the very smallest positive
  // numbers.
  return {signOf(spec, isNegative), number, digits > 0 && wanted > digits ? wanted - digits : 0,
          std::bit_cast<std::uint64_t>(value) >> 32 != 0};
}

// Where the characters of a converted argument lie.
struct Characters {
  // The longest text here is a Fixed with its sign, such as "-32767.9999", which takes 12 bytes
  // with the closing zero.
  char few[20];
  Str255 many;
};

// Nothing for a letter that no argument goes with.
std::optional<Converted> convert(char letter, FormatSpec& spec, Arguments& arguments, Characters& room) {
  switch (letter) {
    case 'c': {
      const std::uint32_t word = arguments.word();
      room.few[0] = static_cast<char>(word);
      return Converted{{}, {room.few, 1}, 0, word != 0};
    }
    case 'd':
    case 'i':
    case 'u':
    case 'x':
    case 'X':
      return convertNumber(arguments.word(), letter, spec, room.few);
    case 's':
      return cut(va_arg(arguments.list, const char*), spec);
    case 'P':
      return cut(charactersOf(va_arg(arguments.list, const unsigned char*)), spec);
    case 'O': {
      const OSType code = arguments.word();
      OSType2CharBuff(room.few, 4, code);
      return Converted{{}, {room.few, 4}, 0, code != 0};
    }
    case 'F': {
      const auto value = static_cast<Fixed>(arguments.word());
      // The sign is already in this text, so the head stays empty.
      const std::size_t length = ConvertFixedToCString(value, room.few, &spec);
      return Converted{{}, {room.few, length}, 0, value != 0};
    }
    case 'f':
      return convertDouble(va_arg(arguments.list, double), spec, room.many);
    default:
      return {};
  }
}

}  // namespace

std::int32_t vstrprintf(DataOutFcn output, void* refCon, const char* format, va_list list) {
  Output out(output, refCon);
  Arguments arguments(list);
  for (const char* at = format; *at;) {
    if (*at != '%') {
      out.put(*at++);
      continue;
    }
    FormatSpec spec = readSpec(++at, arguments);
    const char letter = *at;
    // A "%" with no letter behind it ends the printing, and nothing is printed for it.
    if (!letter) break;
    ++at;
    // Has to outlive `text`, which may point into it.
    Characters room;
    const auto text = convert(letter, spec, arguments, room);
    if (!text) {
      // "%%" comes this way too and gives a single "%".
      out.put('%');
      if (letter != '%') out.put(letter);
      continue;
    }
    // After %F and %f the width is 0, so nothing is added for them.
    if (spec.zeroPad && spec.width > text->size()) out.putZeros(spec.width - text->size());
    // 31 with "%#x" becomes "0x1f", while 0 stays "0".
    if (spec.alternate && text->firstWord) {
      out.put('0');
      out.put(letter);
    }
    out.put(text->head);
    out.putZeros(text->zeros);
    out.put(text->tail);
  }
  return out.finish();
}

std::int32_t strprintf(DataOutFcn output, void* refCon, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::int32_t count = vstrprintf(output, refCon, format, arguments);
  va_end(arguments);
  return count;
}

// `to` needs 12 bytes at most. Without a spec only a minus is written, never a plus or a blank.
std::int32_t ConvertFixedToCString(Fixed value, char* to, FormatSpec* spec) {
  const std::string_view sign = spec ? signOf(*spec, value < 0) : value < 0 ? "-" : "";
  if (spec) spec->width = 0;
  const std::uint32_t magnitude =
      value < 0 ? 0 - static_cast<std::uint32_t>(value) : static_cast<std::uint32_t>(value);
  char* at = std::copy(sign.begin(), sign.end(), to);
  at = std::to_chars(at, at + 5, magnitude >> 16).ptr;
  *at++ = '.';
  // 0.1 cut down to 6553/65536 would print as "0999"; with 3 added it gives 6556 * 10000 / 65536 =
  // 1000. Above 65531 nothing is added, so the fraction never reaches 65536 and needs no carry
  // into the whole part.
  std::uint32_t fraction = magnitude & 0xFFFF;
  // What %F prints reads back as the same number up to the last bits.
  if (fraction <= 65531) fraction += 3;
  fraction = fraction * 10000 / 65536;
  if (fraction == 0) {
    *at++ = '0';
  } else {
    // Always four digits, zeros in front included: 1/16 gives 625 and prints as "0625".
    for (std::uint32_t unit = 1000; unit > 0; unit /= 10)
      *at++ = static_cast<char>('0' + fraction / unit % 10);
  }
  *at = 0;
  return static_cast<std::int32_t>(at - to);
}

std::int32_t Fixed2CString(char* to, Fixed value) { return ConvertFixedToCString(value, to, nullptr); }
