// Strings from within.
#pragma once

#include <string_view>

#include "host/mirel/row.h"

// The units lie behind the record when the string is immutable. Short ones that are all ASCII have their
// bytes there too, with a closing zero.
struct MRString : MRObject {
  Row<char16_t> units;
  bool hasBytes;
  mutable std::atomic<std::uint32_t> hash;  // of an immutable string, once somebody asked; else 0

  std::u16string_view view() const { return {units.items, static_cast<std::size_t>(units.count)}; }
  bool isImmutable() const { return units.items && units.capacity == 0; }
};

// Whether the text, characters or units, is all ASCII without a zero. Looks at eight bytes at a time.
template <typename Unit>
bool isPlainText(std::basic_string_view<Unit> text) {
  constexpr std::uint64_t ones = sizeof(Unit) == 1 ? 0x0101010101010101 : 0x0001000100010001;
  const auto isPlain = [](std::uint64_t units) { return ((units | (units - ones)) & ~(ones * 0x7F)) == 0; };
  constexpr std::size_t step = sizeof(std::uint64_t) / sizeof(Unit);
  std::uint64_t units;
  for (; text.size() >= step; text.remove_prefix(step)) {
    std::memcpy(&units, text.data(), sizeof units);
    if (!isPlain(units)) return false;
  }
  if (text.empty()) return true;
  units = ones;
  std::memcpy(&units, text.data(), text.size() * sizeof(Unit));
  return isPlain(units);
}

// A new immutable string, from units or from plain text.
MRStringRef makeString(MRAllocatorRef allocator, std::u16string_view units);
MRStringRef makeString(MRAllocatorRef allocator, std::string_view plainText);

// What an immutable string is made from: text that grows, in a block of the default allocator.
class TextBuilder {
 public:
  TextBuilder() = default;
  TextBuilder(const TextBuilder&) = delete;
  TextBuilder& operator=(const TextBuilder&) = delete;
  ~TextBuilder() { row_.free(&defaultAllocator); }

  void add(std::u16string_view more) {
    const MRIndex length = static_cast<MRIndex>(std::min<std::size_t>(more.size(), INT32_MAX));
    if (!row_.replace(&defaultAllocator, {row_.count, 0}, more.data(), length)) complete_ = false;
  }
  void add(std::size_t count, char16_t unit) {
    for (; count > 0 && complete_; --count) add({&unit, 1});
  }
  // Bytes of UTF-8; those that are none are read as Halden Roman.
  void addBytes(std::string_view bytes);

  std::u16string_view view() const { return {row_.items, static_cast<std::size_t>(row_.count)}; }

  bool isComplete() const { return complete_; }  // false: memory ran out on the way

  // NULL when the text is not complete.
  MRStringRef string(MRAllocatorRef allocator) const {
    return complete_ ? makeString(allocator, view()) : nullptr;
  }

 private:
  Row<char16_t> row_{};
  bool complete_ = true;
};

// Adds text after a format; see MRStringCreateWithFormat.
void addFormat(TextBuilder& text, MRDictionaryRef options, std::u16string_view format, va_list arguments);

// Unicode encodings have a form in the bits from 26 on; 2 is UTF-8.
constexpr bool isUTF8(TextEncoding encoding) {
  return (encoding & 0xFF00) == 0x100 && (encoding >> 26 & 15) == 2;
}
constexpr bool isUTF16(TextEncoding encoding) { return (encoding & 0xFF00) == 0x100 && !isUTF8(encoding); }

// The unit as it counts when case does not.
char16_t smallLetter(char16_t unit);
