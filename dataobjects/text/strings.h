// The library's own string routines, on text in four forms:
//
//   CString, CStr, str     bytes before a zero
//   PString, PStr, pstr    a length byte (0 to 255) and that many characters; the storage has 256 bytes
//   CharBuff               an address and a number of bytes
//   TextHandle, Handle     a handle whose size is the length
//
// Only blank and tab are white space, and only ASCII letters have two cases. Comparisons answer a number
// below, at or above 0; bytes count as signed, so those beyond ASCII come first. No copy checks the room
// unless it says so.
#pragma once

#include "host/errors.h"
#include "host/types.h"

inline constexpr char hexChars[] = "0123456789abcdef";

constexpr bool isBlank(char c) { return c == ' ' || c == '\t'; }
constexpr bool isDigit(char c) { return c >= '0' && c <= '9'; }
constexpr char upperCase(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 0x20) : c; }

// ---- Scanning

// The first character that is not white, or the end.
const char* SkipWhite(const char* text);
// The same in a buffer; what was skipped is taken off its length.
const char* SkipCharBuffWhite(const char* text, std::uint32_t* length);
// The first white character, or the end.
const char* SkipToWhite(const char* text);
std::uint32_t mmstrlen(const char* text);
// The value of a hexadecimal digit; 0 for any other character.
std::int16_t char2Num(char digit);
// A part of a colour from its hexadecimal digits: as many of the highest one are 65535. Four count.
std::uint16_t colorPart(const char* digits, std::uint32_t count);

// ---- Comparing and finding

// Compares up to `limit` characters without regard to case. Two texts are also equal when one begins with the
// other, unless just one of them is empty. `end`, which may be NULL, receives the place in `a` where it
// stopped: behind a keyword `b` that `a` begins with.
std::int32_t kmstrncasecmp(const char* a, const char* b, std::uint32_t limit, const char** end = nullptr);
// Compares the whole texts without regard to case. `end` receives the end of `a` when they are equal.
std::int32_t kmstrcasecmp(const char* a, const char* b, const char** end = nullptr);
std::int32_t mystrncmp(const char* a, const char* b, std::uint32_t limit);
bool pstrequal(ConstStr255Param a, ConstStr255Param b);
// Whether the length bytes and the first `count` characters are the same.
bool pstrnequal(ConstStr255Param a, ConstStr255Param b, std::uint32_t count);
// Without regard to case.
std::int32_t pstrcasecmp(ConstStr255Param a, ConstStr255Param b);

// The first keyword, in a table that ends with NULL, that the key begins with, as kmstrncasecmp sees it: its
// index, or -1 and false. `end` receives the place behind the keyword.
bool StringLookup(std::int32_t* index, const char* key, std::uint32_t keyLength, const char* const* keywords,
                  const char** end = nullptr);
bool IDLookup(std::int32_t* index, std::uint32_t value, const std::uint32_t* values, std::int32_t count);

// Where the pattern stands in the text, without regard to case and counted from 1; 0 when it does not. Counts
// bytes for script 0, else characters.
std::uint32_t StringOffset(std::int16_t script, const char* pattern, const char* text,
                           std::uint32_t patternLength, std::uint32_t textLength);
std::uint32_t CountChars(std::int16_t script, const char* start, const char* end);

// The same for texts that differ only in the case of their letters.
std::uint32_t HashString(const void* bytes, std::uint32_t length);

// ---- Copying and joining

char* mystrcpy(char* to, const char* from);
// Writes exactly `count` bytes: characters, then zeros. A longer text has no zero.
char* mystrncpy(char* to, const char* from, std::uint32_t count);
char* mystrcat(char* to, const char* from);
// Writes what mystrncpy writes behind the text that is there.
char* mystrncat(char* to, const char* from, std::uint32_t count);

unsigned char* mypstrcpy(unsigned char* to, ConstStr255Param from);
// Appends as much as there is room for in 255 characters.
unsigned char* pstrcat(unsigned char* to, ConstStr255Param from);
// These two tell whether all of it fitted into 255 characters.
bool myc2pstrcpy(unsigned char* to, const char* from);
bool myc2pstrcat(unsigned char* to, const char* from);
char* myp2cstrcpy(char* to, ConstStr255Param from);

// Takes characters up to the stop byte, the end or 255 of them, and moves the position to what stopped it.
void CollectPStrToChar(const char** position, unsigned char* to, char stop);
void* mymemset(void* to, std::uint8_t value, std::uint32_t count);
void AppendTwoHexDigitsToPString(unsigned char* text, std::uint8_t value);
// Appends the separator and the number and answers how many characters that were.
std::int32_t NumAndPString(unsigned char* text, std::int32_t number, char separator);

// ---- From one form to another

// Copies as much as fits. Answers the length when all of it did, else how many bytes did not.
std::int32_t CharBuffCpy(void* to, std::int32_t room, const void* from, std::int32_t length);
std::int32_t PString2CharBuff(char* to, std::int32_t room, ConstStr255Param from);
std::int32_t CString2CharBuff(char* to, std::int32_t room, const char* from);
// Copies the bytes alone: no closing zero, and no length byte (at most 256 bytes). Both answer their number.
std::uint32_t CharBuff2CString(char* to, const void* from, std::uint32_t length);
std::uint32_t CharBuff2PString(unsigned char* to, const void* from, std::uint32_t length);
// No closing zero. Answers the length.
Size TextHandle2CString(char* to, Handle text);
// At most 255 characters.
std::uint8_t TextHandle2PString(unsigned char* to, Handle text);

// These replace what the handle holds ...
[[nodiscard]] OSErr PString2TextHandle(Handle text, ConstStr255Param from);
[[nodiscard]] OSErr CString2TextHandle(Handle text, const char* from);
[[nodiscard]] OSErr TextHandleCopyData(Handle text, const void* bytes, std::uint32_t length);
[[nodiscard]] OSErr TextHandleCpy(Handle to, Handle from);
// ... and these append to it.
[[nodiscard]] OSErr PStrAndHandle(Handle text, ConstStr255Param more);
[[nodiscard]] OSErr CStrAndHandle(Handle text, const char* more);
// Appends a zero unless there is one at the end.
[[nodiscard]] OSErr ZeroTerminateHandle(Handle text);

// ---- New copies, which belong to the caller; the handles have a closing zero.

// An empty text for NULL.
[[nodiscard]] OSErr NewCStrHandleFromPStr(ConstStr255Param from, Handle* text);
[[nodiscard]] OSErr NewCStrHandleFromCStr(const char* from, Handle* text);
// Blocks for QRMemDisposePtr. paramErr for NULL. A length-prefixed text takes at most 255 characters.
[[nodiscard]] OSErr NewCStrPointerFromCharBuff(char** text, const void* from, std::uint32_t length);
[[nodiscard]] OSErr NewCStrPointerFromCStr(char** text, const char* from);
[[nodiscard]] OSErr NewPStrPointerFromCharBuff(unsigned char** text, const void* from, std::uint32_t length);
[[nodiscard]] OSErr NewPStrPointerFromCStr(unsigned char** text, const char* from);
