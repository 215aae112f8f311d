// The texts of the update log.
#include <algorithm>
#include <cstring>

#include "host/memory.h"
#include "host/pascal_text.h"
#include "update/log.h"

namespace {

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
  return {*handle, static_cast<std::size_t>(QRMemGetHandleSize(handle))};
}

// Digits, or the next argument.
int readNumber(const char*& next, int fromArgument) {
  if (*next == '*') {
    ++next;
    return fromArgument;
  }
  int value = 0;
  constexpr int most = 4096;
  for (; *next >= '0' && *next <= '9'; ++next) value = std::min(most, value * 10 + (*next - '0'));
  return value;
}

}  // namespace

std::string formatLogText(const char* format, va_list given) {
  va_list arguments;
  va_copy(arguments, given);
  std::string line;
  for (const char* next = format; *next;) {
    if (*next != '%') {
      line += *next++;
      continue;
    }
    ++next;
    Directive directive;
    for (; *next && std::strchr("0 +x", *next); ++next) {
      if (*next == '0') directive.padding = '0';
      if (*next == ' ' && !directive.sign) directive.sign = ' ';
      if (*next == '+') directive.sign = '+';
      if (*next == 'x') directive.hasPrefix = true;
    }
    const auto shortArgument = [&] { return static_cast<std::int16_t>(va_arg(arguments, int)); };
    if (*next == '*' || (*next >= '0' && *next <= '9'))
      directive.width = readNumber(next, *next == '*' ? shortArgument() : 0);
    if (*next == '.') {
      ++next;
      directive.precision = readNumber(next, *next == '*' ? shortArgument() : 0);
    }
    for (; *next == 'h' || *next == 'l' || *next == 'L'; ++next) directive.isShort = *next == 'h';
    const char conversion = *next;
    if (!conversion) break;
    ++next;

    const auto number = [&] {
      const int value = va_arg(arguments, int);
      return directive.isShort ? std::int32_t{static_cast<std::int16_t>(value)} : std::int32_t{value};
    };
    std::string text;
    bool isZero = false;
    switch (conversion) {
      case 'd':
      case 'i': {
        const std::int32_t value = number();
        isZero = value == 0;
        text = signOf(value, directive) +
               withPrecision(digits(magnitude(value), 10, false), directive.precision);
        break;
      }
      case 'u':
      case 'x':
      case 'X': {
        const auto value = static_cast<std::uint32_t>(number());
        isZero = value == 0;
        text =
            withPrecision(digits(value, conversion == 'u' ? 10 : 16, conversion == 'X'), directive.precision);
        break;
      }
      case 'c':
        text = static_cast<char>(number());
        break;
      case 's': {
        const char* const value = va_arg(arguments, const char*);
        text = !value ? nothing
               : directive.precision < 0
                   ? std::string(value)
                   : std::string(value, strnlen(value, static_cast<std::size_t>(directive.precision)));
        break;
      }
      case 'P': {
        const auto* const value = va_arg(arguments, const unsigned char*);
        text = value ? stringOf(value) : nothing;
        break;
      }
      case 'S': {
        const char* const value = va_arg(arguments, const char*);
        text = !value                ? nothing
               : directive.width < 0 ? std::string(value)
                                     : std::string(value, static_cast<std::size_t>(directive.width));
        break;
      }
      case 'O':
        text = codeText(va_arg(arguments, std::uint32_t));
        break;
      case 'H':
        text = handleText(va_arg(arguments, Handle));
        break;
      case 'f': {
        const std::int32_t value = number();
        isZero = value == 0;
        text = signOf(value, directive) + fixedText(static_cast<std::int32_t>(value));
        break;
      }
      default:
        text = conversion;
    }
    if (directive.width > 0 && text.size() < static_cast<std::size_t>(directive.width))
      line.append(static_cast<std::size_t>(directive.width) - text.size(), directive.padding);
    if (directive.hasPrefix && !isZero) line += "0x";
    line += text;
  }
  va_end(arguments);
  return line;
}
