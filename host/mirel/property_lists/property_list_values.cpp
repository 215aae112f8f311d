/*
 * Turns numbers, dates and base64 data into the text of a property list and back. The readers take
 * the raw text of an element and return nothing unless all of it is a proper value; the writers
 * produce text in the same forms. Times are seconds since the start of 2001, and writtenDate()
 * needs a time that isWritableTime() has accepted.
 */
#include "host/mirel/property_lists/property_list_values.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdio>

#include "host/mirel/date.h"
#include "host/mirel/number.h"
#include "host/plain_locale.h"

namespace {

constexpr std::string_view blanks = " \t\r\n";
constexpr char base64Digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

std::string_view trimmed(std::string_view text) {
  const std::size_t begin = text.find_first_not_of(blanks);
  if (begin == text.npos) return {};
  return text.substr(begin, text.find_last_not_of(blanks) + 1 - begin);
}

using Days = std::chrono::sys_days;
constexpr Days firstDay{std::chrono::year{2001} / 1 / 1};
constexpr double daySeconds = 86400;

double timeOf(std::chrono::year_month_day date) {
  return static_cast<double>((Days{date} - firstDay).count()) * daySeconds;
}

int base64Value(char c) {
  if (c >= 'A' && c <= 'Z') return c - 'A';
  if (c >= 'a' && c <= 'z') return c - 'a' + 26;
  if (c >= '0' && c <= '9') return c - '0' + 52;
  return c == '+' ? 62 : c == '/' ? 63 : -1;
}

}  // namespace

MRTypeRef readWholeNumber(MRAllocatorRef allocator, const std::string& text) {
  std::string_view digits = trimmed(text);
  const bool isNegative = digits.starts_with('-');
  // The sign is taken off here because from_chars does not accept one for an unsigned type. A
  // second sign, as in "+-5", therefore fails, while "-0x10" gives -16.
  if (isNegative || digits.starts_with('+')) digits.remove_prefix(1);
  const bool isHexadecimal = digits.starts_with("0x") || digits.starts_with("0X");
  if (isHexadecimal) digits.remove_prefix(2);
  std::uint64_t size = 0;
  const auto [end, error] =
      std::from_chars(digits.data(), digits.data() + digits.size(), size, isHexadecimal ? 16 : 10);
  // A negative number may be larger by one: for -9223372036854775808 the size is 2^63, and 0 -
  // size wraps to the same bits, which are the smallest signed value.
  const std::uint64_t limit = std::uint64_t{INT64_MAX} + isNegative;
  if (error != std::errc{} || end != digits.data() + digits.size() || size > limit) return nullptr;
  const auto value = static_cast<std::int64_t>(isNegative ? 0 - size : size);
  // The value takes the 32-bit type if it survives the narrowing, and 64 bits otherwise.
  const auto small = static_cast<std::int32_t>(value);
  if (small == value) return MRNumberCreate(allocator, kMRNumberSInt32, &small);
  return MRNumberCreate(allocator, kMRNumberSInt64, &value);
}

MRTypeRef readRealNumber(MRAllocatorRef allocator, const std::string& text) {
  const std::string digits(trimmed(text));
  char* end = nullptr;
  // The locale is passed explicitly, so the setting of the process does not decide what the
  // decimal point is. The end is compared with the full length, so trailing characters make the
  // text invalid.
  const double value = strtod_l(digits.c_str(), &end, PlainLocale::plain());
  if (digits.empty() || end != digits.c_str() + digits.size()) return nullptr;
  return MRNumberCreate(allocator, kMRNumberFloat64, &value);
}

MRTypeRef readDate(MRAllocatorRef allocator, const std::string& text) {
  int year, month, day, hour, minute, second, length = 0;
  const std::string written(trimmed(text));
  // Numbers that are read may have a sign.
  if (written.find_first_of("+- ", written.find('T')) != written.npos) return nullptr;
  // %n is reached only if everything before it matched, so `length` stays 0 on any mismatch. The
  // form is exactly 20 characters, as in 2001-01-02T00:00:01Z, which gives 86401.
  std::sscanf(written.c_str(), "%4d-%2d-%2dT%2d:%2d:%2dZ%n", &year, &month, &day, &hour, &minute, &second,
              &length);
  if (length != 20 || written.size() != 20) return nullptr;
  const std::chrono::year_month_day date{std::chrono::year{year}, std::chrono::month(month),
                                         std::chrono::day(day)};
  // The month and the day are checked against the calendar, so February 30 is refused. A second of
  // 60 is let in and comes out as the first second of the next minute.
  if (!date.ok() || hour > 23 || minute > 59 || second > 60) return nullptr;
  return MRDateCreate(allocator, timeOf(date) + hour * 3600 + minute * 60 + second);
}

std::optional<std::string> readBase64(std::string_view text) {
  std::string bytes;
  bytes.reserve(text.size() / 4 * 3);
  std::uint32_t bits = 0;
  int digits = 0, padding = 0;
  for (const char c : text) {
    if (blanks.find(c) != blanks.npos) continue;
    const int value = base64Value(c);
    if (c == '=') {
      ++padding;
    } else if (value < 0 || padding > 0) {
      return std::nullopt;
    } else {
      bits = bits << 6 | static_cast<std::uint32_t>(value);
      // The first digit of a group completes no byte; the second, third and fourth each complete
      // one, with 4, 2 and 0 bits left over. For "TQ", 19 and 16 make 1232, and shifting by 4
      // gives 77. The cast keeps the low 8 bits, so older ones do no harm.
      if (++digits % 4 != 1) bytes += static_cast<char>(bits >> (6 - 2 * ((digits - 1) % 4)));
    }
  }
  // The last group has two digits or more and is filled up to four.
  if (digits % 4 == 1 || padding > 2 || (digits + padding) % 4 != 0) return std::nullopt;
  return bytes;
}

bool isWritableTime(double time) {
  using std::chrono::year;
  // A NaN fails both comparisons and is refused. The bounds also keep the number of days small
  // enough for the cast to int in writtenDate().
  return time >= timeOf(year{1} / 1 / 1) && time < timeOf(year{10000} / 1 / 1);
}

std::string writtenDate(double time) {
  // Rounding down rather than towards zero keeps the seconds positive before 2001: a time of -1
  // gives day -1 and second 86399, written as 2000-12-31T23:59:59Z. Fractions of a second are
  // lost.
  const double days = std::floor(time / daySeconds);
  const std::chrono::year_month_day date{firstDay + std::chrono::days(static_cast<int>(days))};
  const int second = static_cast<int>(std::floor(time - days * daySeconds));
  char text[32];
  std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02dZ", static_cast<int>(date.year()),
                static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()), second / 3600,
                second / 60 % 60, second % 60);
  return text;
}

std::string writtenNumber(MRNumberRef number) {
  char text[64];
  std::to_chars_result end;
  if (MRNumberGetType(number) >= kMRNumberFloat32) {
    double value = 0;
    MRNumberGetValue(number, kMRNumberFloat64, &value);
    // This form of to_chars writes the shortest text that reads back as the same double, whatever
    // the locale.
    end = std::to_chars(text, text + sizeof text, value);
  } else {
    std::int64_t value = 0;
    MRNumberGetValue(number, kMRNumberSInt64, &value);
    end = std::to_chars(text, text + sizeof text, value);
  }
  return std::string(text, end.ptr);
}

std::string writtenBase64(const std::uint8_t* bytes, std::size_t length) {
  std::string text;
  text.reserve((length + 2) / 3 * 4);
  for (std::size_t i = 0; i < length; i += 3) {
    const std::size_t count = std::min<std::size_t>(3, length - i);
    std::uint32_t bits = 0;
    // Missing bytes count as zero. A single byte 77 gives the digits T and Q, and since k passes
    // count from 2 on, "==" follows.
    for (std::size_t k = 0; k < 3; ++k) bits = bits << 8 | (k < count ? bytes[i + k] : 0);
    for (std::size_t k = 0; k < 4; ++k) text += k <= count ? base64Digits[bits >> (18 - 6 * k) & 63] : '=';
  }
  return text;
}
