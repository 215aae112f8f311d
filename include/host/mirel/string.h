// Strings: text as UTF-16 units.
#pragma once

#include <atomic>
#include <cstdarg>

#include "host/mirel/object.h"

// Positions and lengths count units; a character beyond U+FFFF is two of them. A range that reaches beyond
// the string is cut to it. Encodings are those of the text converter (host/text.h); 0x100 means big-endian
// bytes on every machine, while UniChar is the machine's own.
enum MRStringOptions : std::uint32_t {
  kMRCompareCaseInsensitive = 1,
  kMRCompareBackwards = 4,  // searches from the end
};

// A constant string that is never freed: MRLiteral("text"). Characters beyond ASCII are UTF-8. It is NULL as
// long as memory is too short to make it.
#define MRLiteral(text)                                    \
  ([]() -> MRStringRef {                                   \
    static std::atomic<MRStringRef> literal;               \
    if (!literal) literal = MRStringMakeConstant("" text); \
    return literal;                                        \
  }())

extern "C" {

MRTypeID MRStringGetTypeID();

// --- Making strings. NULL when the bytes are no text in that encoding.

MRStringRef MRStringCreateWithCString(MRAllocatorRef allocator, const char* text, TextEncoding encoding);
MRStringRef MRStringCreateWithPString(MRAllocatorRef allocator, ConstStr255Param text, TextEncoding encoding);

// With `external` a byte-order mark at the front decides the order of the bytes and is left out.
MRStringRef MRStringCreateWithBytes(MRAllocatorRef allocator, const void* bytes, MRIndex length,
                                    TextEncoding encoding, bool external);

MRStringRef MRStringCreateWithCharacters(MRAllocatorRef allocator, const UniChar* units, MRIndex length);
MRStringRef MRStringCreateWithSubstring(MRAllocatorRef allocator, MRStringRef string, MRRange range);

// A string that does not change. For one from this allocator that is immutable already, this is another hold
// on it.
MRStringRef MRStringCreateCopy(MRAllocatorRef allocator, MRStringRef string);

// An empty string that can change. The limit says how long it will get; it may get longer. 0: not known.
MRMutableStringRef MRStringCreateMutable(MRAllocatorRef allocator, MRIndex limit);
MRMutableStringRef MRStringCreateMutableCopy(MRAllocatorRef allocator, MRStringRef string);

// The string of a literal, one for each text. Use MRLiteral.
MRStringRef MRStringMakeConstant(const char* utf8);

// Formats are those of the C library, always with a decimal point, and "%@" for an object: a string's text, a
// number in plain decimal, another object's description. "%s" takes UTF-8. "%n" is not obeyed. The options
// are handed to the objects' descriptions and may be NULL.
MRStringRef MRStringCreateWithFormat(MRAllocatorRef allocator, MRDictionaryRef options, MRStringRef format,
                                     ...);
MRStringRef MRStringCreateWithFormatAndArguments(MRAllocatorRef allocator, MRDictionaryRef options,
                                                 MRStringRef format, va_list arguments);

// --- Reading

MRIndex MRStringGetLength(MRStringRef string);
UniChar MRStringGetCharacterAtIndex(MRStringRef string, MRIndex index);  // 0 beyond the end
void MRStringGetCharacters(MRStringRef string, MRRange range, UniChar* buffer);

// The string's own memory, valid until it changes or goes, or NULL: then copy. The first has no closing zero.
const UniChar* MRStringPeekCharacters(MRStringRef string);
const char* MRStringPeekCString(MRStringRef string, TextEncoding encoding);

// The whole number that the text begins with after blanks, limited to 32 bits; 0 when there is none.
std::int32_t MRStringGetIntValue(MRStringRef string);

// The text with a closing zero or a length byte in front. False when it does not fit or convert as a whole;
// the buffer then holds an empty text.
bool MRStringGetCString(MRStringRef string, char* buffer, MRIndex size, TextEncoding encoding);
bool MRStringGetPString(MRStringRef string, unsigned char* buffer, MRIndex size, TextEncoding encoding);

// Converts a range into a buffer of `size` bytes and answers how many units were converted; `used` receives
// the number of bytes. It never writes part of a character. A character that the encoding lacks becomes the
// loss byte; without one (0) the conversion ends there. `external` puts a byte-order mark in front of UTF-16
// (0x100, not the two forms that name an order). With a buffer of NULL it only measures, whatever the size.
MRIndex MRStringGetBytes(MRStringRef string, MRRange range, TextEncoding encoding, std::uint8_t lossByte,
                         bool external, void* buffer, MRIndex size, MRIndex* used);

// No string of that many units needs more bytes. Limited to INT32_MAX.
MRIndex MRStringGetMaximumSizeForEncoding(MRIndex length, TextEncoding encoding);

// An encoding that has every character of the string, in as few bytes as any.
TextEncoding MRStringGetSmallestEncoding(MRStringRef string);

// All of the string as bytes, with a byte-order mark where there is one. NULL when it does not convert.
MRDataRef MRStringCreateExternalRepresentation(MRAllocatorRef allocator, MRStringRef string,
                                               TextEncoding encoding, std::uint8_t lossByte);

// --- Changing

void MRStringAppend(MRMutableStringRef string, MRStringRef more);
void MRStringAppendCString(MRMutableStringRef string, const char* more, TextEncoding encoding);
void MRStringAppendFormat(MRMutableStringRef string, MRDictionaryRef options, MRStringRef format, ...);
void MRStringReplace(MRMutableStringRef string, MRRange range, MRStringRef with);

// Replaces every place where `find` stands in the range and answers how many there were.
MRIndex MRStringFindAndReplace(MRMutableStringRef string, MRStringRef find, MRStringRef with, MRRange range,
                               std::uint32_t options);

// Removes blanks, tabs and line ends from both ends.
void MRStringTrimWhitespace(MRMutableStringRef string);

// --- Comparing and searching

// -1, 0 or 1. Without options the order is that of the units.
std::int32_t MRStringCompare(MRStringRef a, MRStringRef b, std::uint32_t options);

// The first place in the range where `find` stands, or the last one with kMRCompareBackwards. An empty string
// is found nowhere. `found` may be NULL.
bool MRStringFind(MRStringRef string, MRStringRef find, MRRange range, std::uint32_t options, MRRange* found);

// "a,,b" split at "," has three parts, the second one empty.
MRArrayRef MRStringSplit(MRStringRef string, MRStringRef separator);
MRStringRef MRStringJoin(MRArrayRef strings, MRStringRef separator);

bool MRCharacterIsUppercase(UniChar unit);
}
