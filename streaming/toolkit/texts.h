// The small routines for text that the streaming client and its plug-ins share.
//
// Three forms: C texts end in a zero byte; length-prefixed texts begin with their length and have at most 255
// characters, where joining stops; counted texts are bytes inside a message. Where case does not count, only
// A to Z are folded, but for comparisons that say "as people read it": those are the host's (host/text.h).
#pragma once

#include <cstring>

#include "dataobjects/text/strings.h"  // pstrcat
#include "host/mirel/string.h"
#include "host/types.h"

inline bool isLineEnd(char character) { return character == '\r' || character == '\n'; }

// --- Copying and joining

void CopyPToCStr(ConstStr255Param from, char* to);
void CopyPToCStrn(ConstStr255Param from, char* to, std::int32_t most);
void CopyCToPStr(const char* from, unsigned char* to);
void CopyCToPStrn(const char* from, unsigned char* to, std::int32_t most);
void pstrcpy(unsigned char* to, ConstStr255Param from);
// The size is that of the whole target, with its length byte.
void pstrncpy(unsigned char* to, ConstStr255Param from, std::int32_t size);
void pstrncat(unsigned char* to, ConstStr255Param from, std::int32_t size);
void pcharcat(unsigned char* to, char character);
void pnumcat(unsigned char* to, std::int32_t number);
void postypecat(unsigned char* to, OSType code);
void charcat(char* to, char character);
void numcat(char* to, std::int32_t number);
void ostypecat(char* to, OSType code);

inline std::int32_t mystrlen(const char* text) { return static_cast<std::int32_t>(std::strlen(text)); }
void MyStrCpy(char* to, const char* from);
void MyStrnCpy(char* to, const char* from, std::int32_t most);  // `to` has room for a zero byte besides
void MyStrCat(char* to, const char* from);
void MyStrnCat(char* to, const char* from, std::int32_t most);  // of the whole
void ZeroFill(void* bytes, std::int32_t size);

// New pointers with the text and a zero byte. memFullErr and NULL when there is no memory.
[[nodiscard]] OSErr StringToCStringPtr(const void* text, std::int32_t length, Ptr* made);
[[nodiscard]] OSErr CStringToCStringPtr(const char* text, Ptr* made);
[[nodiscard]] OSErr PStringToCStringPtr(ConstStr255Param text, Ptr* made);

// Appends the text without its zero byte, behind a carriage return when `separate` says so. False for an
// empty text.
bool HandleCatIfNotNil(const char* text, Handle handle, bool separate);
// The handle holds a length-prefixed text, in which the first `find` becomes `with`; NULL removes it. Answers
// the text's length, which stays below `most`.
std::int32_t SubstituteText(Handle handle, std::int32_t most, ConstStr255Param find, ConstStr255Param with);
// Appends the template, with the replacement in place of its "^0", and then the character.
[[nodiscard]] OSErr KMSSubstituteAndAppend(ConstStr255Param text, ConstStr255Param replacement,
                                           char character, Handle handle);

// C texts in memory from `malloc`. memFullErr when there is none.
[[nodiscard]] OSErr KMSCString_New(std::uint32_t capacity, char** made);
[[nodiscard]] OSErr KMSCString_NewFromChars(const void* text, std::uint32_t length, char** made);
[[nodiscard]] OSErr KMSCString_NewFromCString(const char* text, char** made);
[[nodiscard]] OSErr KMSCString_NewFromPString(ConstStr255Param text, char** made);
[[nodiscard]] OSErr KMSCString_NewFromMRString(MRStringRef text,
                                               char** made);  // -5410 when it is not all ASCII
void KMSCString_Dispose(char* text);

// --- Comparing and searching

std::int32_t MyStrCmp(const char* a, const char* b);  // -1, 0 or 1; case and marks count
// 0 when the first characters are equal as people read them, else 1.
std::int32_t MyStrnCmp(const char* a, const char* b, std::int32_t most);
bool EqualCString(const char* a, const char* b);  // as people read it, like the next three
bool EqualChars(const void* a, const void* b, std::int32_t lengthA, std::int32_t lengthB);
bool StartsWith(const char* text, std::int32_t length, const char* prefix, std::int32_t prefixLength);
bool EndsWith(const char* text, std::int32_t length, const char* suffix, std::int32_t suffixLength);
// Where it is, whatever its case; NULL when it is not there.
const char* ScanTo(const char* text, char character, std::int32_t length);
const char* ScanToString(const char* text, std::int32_t length, const char* pattern,
                         std::int32_t patternLength);
// The next line that is not empty; 1 passes over blanks in front of it too.
const char* GetNextLine(const char* start, const char* end, std::uint32_t flags, const char** lineEnd);

char LowerCaseChar(char character);
bool IsAlphaChar(char character);
std::int32_t HexCharToValue(char character);
void BytesToHexChars(const void* bytes, std::int32_t length, char* text);  // no zero byte
void KMSUppercaseText(char* text, std::int32_t most);
void KMSLowercaseText(char* text, std::int32_t most);

// --- Numbers and codes

enum TokenFlags : std::uint32_t {
  tokenKeepsLeadingBlanks = 0x1,
  tokenKeepsTrailingBlanks = 0x2,
  tokenIsNumberOnly = 0x10000  // nothing may stand behind the number
};
// 0, and false in `isNumber`, for what does not begin with a digit or is above 32 bits.
std::uint32_t TokenToLong(const char* text, std::int32_t length, std::uint32_t flags, bool* isNumber);
void LongStringToNum(const char* text, std::int32_t length, std::int32_t* number);
// 1: a short code is filled up with zero bytes and not with blanks.
OSType StringToOSType(const char* text, std::int32_t length, std::uint32_t flags, bool* isCode);
Fixed StringToFixed(const char* text, std::int32_t length, bool* isNumber);
void KMSFixedToString(Fixed value, unsigned char* text);  // at most three digits behind the point
void PadNumToString(std::int32_t number, unsigned char* text, std::int32_t width);

// Handles like a string list resource: a count, then length-prefixed texts.
std::int16_t GetNumIndStringsFromHandle(Handle list);
void GetIndStringFromHandle(Handle list, std::int16_t index, unsigned char* text);  // from 1

// Combines every byte with the key; a second time brings them back. Answers the handle's size.
Size Convert(Handle handle, std::uint8_t key);

// --- The same under other names

inline const char* KMSStringUtil_ScanTo(const char* text, char character, std::int32_t length) {
  return ScanTo(text, character, length);
}
inline const char* KMSStringUtil_ScanToString(const char* text, std::int32_t length, const char* pattern,
                                              std::int32_t patternLength) {
  return ScanToString(text, length, pattern, patternLength);
}
inline bool KMSStringUtil_StartsWith(const char* text, std::int32_t length, const char* prefix,
                                     std::int32_t prefixLength) {
  return StartsWith(text, length, prefix, prefixLength);
}
inline bool KMSStringUtil_EqualChars(const void* a, const void* b, std::int32_t lengthA,
                                     std::int32_t lengthB) {
  return EqualChars(a, b, lengthA, lengthB);
}
inline bool KMSStringUtil_IsAlphaChar(char character) { return IsAlphaChar(character); }
inline std::uint32_t KMSStringUtil_TokenToLong(const char* text, std::int32_t length, std::uint32_t flags,
                                               bool* isNumber) {
  return TokenToLong(text, length, flags, isNumber);
}
// 1: byte by byte; else case does not count.
bool KMSStringUtil_IsEqualChars(const char* a, std::int32_t lengthA, const char* b, std::int32_t lengthB,
                                std::uint32_t flags);
void KMSStringUtil_Lowercase(char* text, std::int32_t length);
void KMSStringUtil_ConvertToLowercase(const char* text, std::int32_t length, char* out);
