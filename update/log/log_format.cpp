// The texts of the update log.
#include <algorithm>
#include <cstring>

#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "update/log.h"

namespace {

// A list of arguments that can be handed on by reference.
struct Arguments {
  explicit Arguments(va_list from) { va_copy(list, from); }
  ~Arguments() { va_end(list); }
  Arguments(const Arguments&) = delete;
  Arguments& operator=(const Arguments&) = delete;

  std::int16_t takeShort() { return static_cast<std::int16_t>(va_arg(list, int)); }
  std::int32_t takeNumber(bool isShort) { return isShort ? takeShort() : va_arg(list, int); }

  va_list list;
};

// What stands between the "%" and its letter.
struct Directive {
  char padding = ' ', sign = 0;
  bool hasPrefix = false;  // "0x"
  bool isShort = false;
  int width = -1, precision = -1;
};

std::string digits(std::uint32_t value, unsigned base, bool capitals) {
  const char* const set = capitals ? "0123456789ABCDEF" : "0123456789abcdef";
  std::string text;
  do {
    text.insert(text.begin(), set[value % base]);
  } while ((value /= base) != 0);
  return text;
}

std::string withPrecision(std::string text, int precision) {
  if (precision > 0 && text.size() < static_cast<std::size_t>(precision))
    text.insert(0, static_cast<std::size_t>(precision) - text.size(), '0');
  return text;
}

std::uint32_t magnitude(std::int32_t value) {
  return value < 0 ? 0u - static_cast<std::uint32_t>(value) : static_cast<std::uint32_t>(value);
}
std::string signOf(std::int32_t value, const Directive& directive) {
  return value < 0 ? "-" : std::string(directive.sign != 0, directive.sign);
}

std::string fixedText(std::int32_t value) {
  constexpr std::uint32_t scale = 10000;
  const std::uint32_t size = magnitude(value);
  std::uint32_t whole = size >> 16, part = ((size & 0xFFFF) * scale + 0x8000) >> 16;
  if (part == scale) {
    ++whole;
    part = 0;
  }
  std::string text = digits(whole, 10, false) + "." + withPrecision(digits(part, 10, false), 4);
  text.erase(text.find_last_not_of('0') + 1);
  return text;
}

std::string codeText(std::uint32_t code) {
  std::string text;
  for (int shift = 24; shift >= 0; shift -= 8) {
    const auto byte = static_cast<unsigned char>(code >> shift);
    text += byte < 0x20 || byte > 0x7F ? '.' : static_cast<char>(byte);
  }
  return text;
}

constexpr char nothing[] = "[NULL]";

std::string handleText(Handle handle) {
  if (!handle || !*handle) return nothing;
  return std::string(bytesIn(handle));
}

// Digits, or "*" for the next argument.
int readNumber(const char*& next, Arguments& arguments) {
  if (*next == '*') {
    ++next;
    return arguments.takeShort();
  }
  int value = 0;
  constexpr int most = 4096;
  for (; *next >= '0' && *next <= '9'; ++next) value = std::min(most, value * 10 + (*next - '0'));
  return value;
}

Directive readDirective(const char*& next, Arguments& arguments) {
  Directive directive;
  for (; *next && std::strchr("0 +x", *next); ++next) {
    if (*next == '0') directive.padding = '0';
    if (*next == ' ' && !directive.sign) directive.sign = ' ';
    if (*next == '+') directive.sign = '+';
    if (*next == 'x') directive.hasPrefix = true;
  }
  if (*next == '*' || (*next >= '0' && *next <= '9')) directive.width = readNumber(next, arguments);
  if (*next == '.') directive.precision = readNumber(++next, arguments);
  for (; *next == 'h' || *next == 'l' || *next == 'L'; ++next) directive.isShort = *next == 'h';
  return directive;
}

struct Converted {
  std::string text;
  bool isZero = false;
};

Converted convertNumber(char letter, const Directive& directive, std::int32_t value) {
  const auto bits = static_cast<std::uint32_t>(value);
  switch (letter) {
    case 'f':
      return {signOf(value, directive) + fixedText(value), value == 0};
    case 'd':
    case 'i':
      return {
          signOf(value, directive) + withPrecision(digits(magnitude(value), 10, false), directive.precision),
          value == 0};
    default:
      return {withPrecision(digits(bits, letter == 'u' ? 10 : 16, letter == 'X'), directive.precision),
              value == 0};
  }
}

Converted convert(char letter, const Directive& directive, Arguments& arguments) {
  switch (letter) {
    case 'd':
    case 'i':
    case 'u':
    case 'x':
    case 'X':
    case 'f':
      return convertNumber(letter, directive, arguments.takeNumber(directive.isShort));
    case 'c':
      return {std::string(1, static_cast<char>(arguments.takeNumber(directive.isShort)))};
    case 's': {
      const char* const value = va_arg(arguments.list, const char*);
      if (!value) return {nothing};
      if (directive.precision < 0) return {value};
      return {std::string(value, strnlen(value, static_cast<std::size_t>(directive.precision)))};
    }
    case 'S': {  // the width says how many characters there are
      const char* const value = va_arg(arguments.list, const char*);
      if (!value) return {nothing};
      return {directive.width < 0 ? value : std::string(value, static_cast<std::size_t>(directive.width))};
    }
    case 'P': {
      const auto* const value = va_arg(arguments.list, const unsigned char*);
      return {value ? stringOf(value) : nothing};
    }
    case 'O':
      return {codeText(va_arg(arguments.list, std::uint32_t))};
    case 'H':
      return {handleText(va_arg(arguments.list, Handle))};
    default:
      return {std::string(1, letter)};
  }
}

}  // namespace

std::string formatLogText(const char* format, va_list given) {
  Arguments arguments(given);
  std::string line;
  for (const char* next = format; *next;) {
    if (*next != '%') {
      line += *next++;
      continue;
    }
    const Directive directive = readDirective(++next, arguments);
    if (!*next) break;
    const Converted converted = convert(*next++, directive, arguments);
    if (directive.width > 0 && converted.text.size() < static_cast<std::size_t>(directive.width))
      line.append(static_cast<std::size_t>(directive.width) - converted.text.size(), directive.padding);
    if (directive.hasPrefix && !converted.isZero) line += "0x";
    line += converted.text;
  }
  return line;
}
