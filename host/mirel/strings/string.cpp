// Strings: making, reading and changing them. Encodings, formats and searches have files of their own.
#include "host/mirel/string.h"

#include <string>
#include <unordered_map>

#include "host/errors.h"
#include "host/lasting.h"
#include "host/memory/block.h"
#include "host/mirel/strings/text.h"
#include "host/mutex.h"
#include "host/text.h"

namespace {

// Plain strings up to this length also keep their text as bytes, which MRStringPeekCString can
// then answer without converting.
constexpr std::size_t longestWithBytes = 255;

// An immutable string whose units and, if wanted, bytes are still to be written.
MRString* newString(MRAllocatorRef allocator, std::size_t length, bool hasBytes) {
  if (length > INT32_MAX) return nullptr;
  // Units and bytes lie in the same block as the string, with one byte more behind the bytes:
  // "abc" needs 6 + 4 = 10. Reckoned in 64 bits, because the longest strings would overflow 32.
  const std::uint64_t room = length * std::uint64_t{sizeof(char16_t)} + (hasBytes ? length + 1 : 0);
  if (room > PTRDIFF_MAX - sizeof(MRString)) return nullptr;
  auto* string = static_cast<MRString*>(MRRuntimeCreateInstance(
      allocator, stringType, static_cast<Size>(sizeof(MRString) - sizeof(MRObject) + room)));
  if (!string) return nullptr;
  string->units = {reinterpret_cast<char16_t*>(string + 1), static_cast<MRIndex>(length), 0};
  string->hasBytes = hasBytes;
  return string;
}

// The units may be characters or UTF-16.
template <typename Units>
MRString* copyUnits(MRAllocatorRef allocator, Units units, bool hasBytes) {
  MRString* string = newString(allocator, units.size(), hasBytes);
  if (!string) return nullptr;
  std::copy(units.begin(), units.end(), string->units.items);
  if (hasBytes)
    std::copy(units.begin(), units.end(), reinterpret_cast<char*>(string->units.items + units.size()));
  return string;
}

void finalize(void* object) {
  MRString& string = *static_cast<MRString*>(object);
  string.units.free(string.allocator);
}

bool equal(MRTypeRef a, MRTypeRef b) {
  return static_cast<MRStringRef>(a)->view() == static_cast<MRStringRef>(b)->view();
}

MRHashCode hash(MRTypeRef object) {
  const MRString& string = *static_cast<MRStringRef>(object);
  // 0 means that no hash is kept yet; a hash that really is 0 is just reckoned again. Relaxed
  // order is enough, since all threads would store the same value.
  std::uint32_t hash = string.hash.load(std::memory_order_relaxed);
  if (hash != 0) return hash;
  hash = static_cast<std::uint32_t>(hashBytes(string.units.items, string.view().size() * sizeof(char16_t)));
  // A mutable string does not keep its hash, because the next change would make it wrong.
  if (string.isImmutable()) string.hash.store(hash, std::memory_order_relaxed);
  return hash;
}

MRStringRef describe(MRTypeRef object, MRDictionaryRef) {
  return MRStringCreateCopy(nullptr, static_cast<MRStringRef>(object));
}

MRStringRef describeForDevelopers(MRTypeRef object) { return describe(object, nullptr); }

}  // namespace

// constinit has the class ready before any code runs at start-up, so strings can be made that
// early.
constinit const MRRuntimeClass stringClass{.name = "MRString",
                                           .finalize = finalize,
                                           .equal = equal,
                                           .hash = hash,
                                           .copyFormattingDescription = describe,
                                           .copyDebugDescription = describeForDevelopers};

MRTypeID MRStringGetTypeID() { return stringType; }

MRStringRef makeString(MRAllocatorRef allocator, std::u16string_view units) {
  // The length is tested first, so long strings are not searched for other than plain text.
  return copyUnits(allocator, units, units.size() <= longestWithBytes && isPlainText(units));
}

MRStringRef makeString(MRAllocatorRef allocator, std::string_view plainText) {
  return copyUnits(allocator, plainText, plainText.size() <= longestWithBytes);
}

MRStringRef MRStringMakeConstant(const char* utf8) {
  return withoutExceptions([&] {
    const WithoutFailure undisturbed;
    static Mutex lock;
    static Lasting<std::unordered_map<std::string, MRStringRef>> constants GUARDED_BY(lock);
    // Held over both the look-up and the making, so that two threads with the same text get the
    // same string.
    const Lock held(lock);
    MRStringRef& constant = (*constants)[utf8];
    // If making the string fails, null stays in the map and the next call tries again.
    if (!constant) {
      TextBuilder text;
      text.addBytes(utf8);
      constant = text.string(nullptr);
      // The map keeps the pointer for good, so the count of holds must not let a release end the
      // string.
      if (constant) const_cast<MRString*>(constant)->holds = endless;
    }
    return constant;
  });
}

MRStringRef MRStringCreateWithCharacters(MRAllocatorRef allocator, const UniChar* units, MRIndex length) {
  // Null units are accepted for length 0, which gives an empty string.
  if (length < 0 || (length > 0 && !units)) return nullptr;
  return makeString(allocator, {units, static_cast<std::size_t>(length)});
}

MRStringRef MRStringCreateWithSubstring(MRAllocatorRef allocator, MRStringRef string, MRRange range) {
  if (!string) return nullptr;
  range = string->units.cut(range);
  return makeString(allocator, string->view().substr(range.location, range.length));
}

MRStringRef MRStringCreateCopy(MRAllocatorRef allocator, MRStringRef string) {
  if (!string) return nullptr;
  // What cannot change may be shared, so a copy is then just one more hold. The allocator must be
  // the same, with null standing for the default one. The caller has to release the result in
  // either case.
  if (string->isImmutable() && string->allocator == (allocator ? allocator : &defaultAllocator)) {
    return MRRetain(string);
  }
  return makeString(allocator, string->view());
}

MRMutableStringRef MRStringCreateMutable(MRAllocatorRef allocator, MRIndex limit) {
  auto* string = createInstance<MRString>(allocator, stringType);
  // Returns both on success and when no string was made; only a failed reserve goes on to the
  // release.
  if (!string || string->units.reserve(string->allocator, limit)) return string;
  MRRelease(string);
  return nullptr;
}

MRMutableStringRef MRStringCreateMutableCopy(MRAllocatorRef allocator, MRStringRef string) {
  if (!string) return nullptr;
  const MRMutableStringRef copy = MRStringCreateMutable(allocator, string->units.count);
  if (copy) MRStringAppend(copy, string);
  return copy;
}

MRIndex MRStringGetLength(MRStringRef string) { return string ? string->units.count : 0; }

UniChar MRStringGetCharacterAtIndex(MRStringRef string, MRIndex index) {
  return index >= 0 && index < string->units.count ? string->units.items[index] : u'\0';
}

void MRStringGetCharacters(MRStringRef string, MRRange range, UniChar* buffer) {
  range = string->units.cut(range);
  // Writes no zero at the end, and the buffer must have room for the whole range.
  string->view().copy(buffer, range.length, range.location);
}

const UniChar* MRStringPeekCharacters(MRStringRef string) { return string->units.items; }

const char* MRStringPeekCString(MRStringRef string, TextEncoding encoding) {
  // Every other encoding has ASCII as it is.
  if (!string->hasBytes || isUTF16(encoding)) return nullptr;
  // The bytes begin right behind the last unit, where copyUnits has put them.
  return reinterpret_cast<const char*>(string->units.items + string->units.count);
}

std::int32_t MRStringGetIntValue(MRStringRef string) {
  const std::u16string_view text = string->view();
  // Text of nothing but white space gives no place, so the size is used and the result is 0.
  std::size_t i = std::min(text.find_first_not_of(u" \t\r\n"), text.size());
  const bool negative = i < text.size() && text[i] == '-';
  if (negative || (i < text.size() && text[i] == '+')) ++i;
  std::int64_t value = 0;
  for (; i < text.size() && text[i] >= '0' && text[i] <= '9'; ++i) {
    // Stopping at 2147483648 keeps the next multiplication from overflowing and still lets the
    // lowest negative number through. "-99999999999" gives -2147483648, and without the sign
    // 2147483647. The first unit that is no digit ends the number: "12abc" is 12.
    value = std::min<std::int64_t>(value * 10 + (text[i] - '0'), std::int64_t{INT32_MAX} + 1);
  }
  return static_cast<std::int32_t>(negative ? -value : std::min<std::int64_t>(value, INT32_MAX));
}

void MRStringAppend(MRMutableStringRef string, MRStringRef more) {
  MRStringReplace(string, {string->units.count, 0}, more);
}

void MRStringReplace(MRMutableStringRef string, MRRange range, MRStringRef with) {
  // Null counts as empty text, so the range is simply removed.
  const std::u16string_view text = with ? with->view() : std::u16string_view();
  string->units.replace(string->allocator, string->units.cut(range), text.data(),
                        static_cast<MRIndex>(text.size()));
}

void MRStringTrimWhitespace(MRMutableStringRef string) {
  constexpr std::u16string_view white = u" \t\r\n\v\f\u0085\u00A0\u2028\u2029\u3000";
  const std::u16string_view text = string->view();
  const std::size_t first = std::min(text.find_first_not_of(white), text.size());
  const std::size_t last = text.find_last_not_of(white) + 1;  // 0 when everything is white
  // The end goes first, because removing the front would shift `last`. For "  ab " the places are
  // 2 and 4. If all three units are white they are 3 and 0; the larger one makes this step remove
  // nothing, and the next removes everything.
  MRStringReplace(string, {static_cast<MRIndex>(std::max(first, last)), string->units.count}, nullptr);
  MRStringReplace(string, {0, static_cast<MRIndex>(first)}, nullptr);
}
