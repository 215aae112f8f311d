/*
 * Copies, joins and allocates texts of two kinds: Pascal strings, whose first byte holds a length
 * of at most 255, and C texts. Appending to Pascal strings goes through one helper that cuts off
 * what does not fit, while the C versions without a limit rely on the caller for room. New texts
 * come from two allocators that must not be mixed: the Ptr makers use KMSNewPtr, and the
 * KMSCString functions use malloc and are released by KMSCString_Dispose.
 */
#include <algorithm>
#include <cstdlib>

#include "host/errors.h"
#include "host/memory.h"
#include "host/text.h"
#include "kinemo/streaming_memory.h"
#include "streaming/toolkit/texts.h"

namespace {

constexpr std::int32_t longest = 255;

void append(unsigned char* to, const void* from, std::int32_t length, std::int32_t most = longest) {
  // With 250 characters in place and 10 to add, room is 5 and the rest is dropped without notice.
  // A string already beyond the limit stays as it is.
  const std::int32_t room = std::max(std::min(most, longest) - to[0], 0);
  length = std::clamp(length, 0, room);
  std::memmove(to + 1 + to[0], from, static_cast<std::size_t>(length));
  to[0] = static_cast<unsigned char>(to[0] + length);
}

}  // namespace

void CopyPToCStr(ConstStr255Param from, char* to) { CopyPToCStrn(from, to, longest); }

void CopyPToCStrn(ConstStr255Param from, char* to, std::int32_t most) {
  // The length is read before anything moves, so a string can be converted in its own buffer. The
  // target needs one byte more than the limit for the zero.
  const auto length = static_cast<std::size_t>(std::clamp<std::int32_t>(most, 0, from[0]));
  std::memmove(to, from + 1, length);
  to[length] = 0;
}

void CopyCToPStr(const char* from, unsigned char* to) { CopyCToPStrn(from, to, longest); }

void CopyCToPStrn(const char* from, unsigned char* to, std::int32_t most) {
  const std::size_t length = strnlen(from, static_cast<std::size_t>(std::clamp(most, 0, longest)));
  std::memmove(to + 1, from, length);
  // Written after the move: when both texts share a buffer, this byte is the first character of
  // the source.
  to[0] = static_cast<unsigned char>(length);
}

void pstrcpy(unsigned char* to, ConstStr255Param from) { std::memmove(to, from, std::size_t{from[0]} + 1); }

// The size counts the length byte: a size of 4 takes "hel" from "hello". A size of zero or less
// leaves the target untouched.
void pstrncpy(unsigned char* to, ConstStr255Param from, std::int32_t size) {
  if (size <= 0) return;
  const std::int32_t bytes = std::min(from[0] + 1, size);
  std::memmove(to, from, static_cast<std::size_t>(bytes));
  to[0] = static_cast<unsigned char>(bytes - 1);
}

// The size is that of the whole target with its length byte, not of the part to be added.
void pstrncat(unsigned char* to, ConstStr255Param from, std::int32_t size) {
  append(to, from + 1, from[0], size - 1);
}

void pcharcat(unsigned char* to, char character) { append(to, &character, 1); }

void pnumcat(unsigned char* to, std::int32_t number) {
  Str255 digits;
  NumToString(number, digits);
  pstrcat(to, digits);
}

void postypecat(unsigned char* to, OSType code) {
  // The code's four characters have to lie in memory in reading order.
  const Big<OSType> characters = code;
  append(to, &characters, sizeof characters);
}

void charcat(char* to, char character) {
  const std::size_t length = std::strlen(to);
  to[length] = character;
  to[length + 1] = 0;
}

void numcat(char* to, std::int32_t number) {
  Str255 digits;
  NumToString(number, digits);
  CopyPToCStr(digits, to + std::strlen(to));
}

void ostypecat(char* to, OSType code) {
  const Big<OSType> characters = code;
  to += std::strlen(to);
  std::memcpy(to, &characters, sizeof characters);
  to[sizeof characters] = 0;
}

void MyStrCpy(char* to, const char* from) { std::memmove(to, from, std::strlen(from) + 1); }

// Writes up to one byte more than the limit, for the zero, and unlike strncpy does not pad.
void MyStrnCpy(char* to, const char* from, std::int32_t most) {
  const std::size_t length = strnlen(from, static_cast<std::size_t>(std::max(most, 0)));
  std::memmove(to, from, length);
  to[length] = 0;
}

void MyStrCat(char* to, const char* from) { MyStrCpy(to + std::strlen(to), from); }

// The limit is for the joined text: "abc" and "xyz" with 5 give "abcxy", in a buffer of at least 6
// bytes.
void MyStrnCat(char* to, const char* from, std::int32_t most) {
  const std::int32_t length = mystrlen(to);
  if (most > length) MyStrnCpy(to + length, from, most - length);
}

void ZeroFill(void* bytes, std::int32_t size) {
  if (size > 0) std::memset(bytes, 0, static_cast<std::size_t>(size));
}

// The caller owns the result, which is null after an error. A length of zero gives a valid empty
// text, and the source may then be null.
OSErr StringToCStringPtr(const void* text, std::int32_t length, Ptr* made) {
  *made = nullptr;
  if (length < 0) return paramErr;
  *made = KMSNewPtr(Size{length} + 1, 0, nullptr);
  if (!*made) return memFullErr;
  if (length > 0) std::memcpy(*made, text, static_cast<std::size_t>(length));
  (*made)[length] = 0;
  return noErr;
}

OSErr CStringToCStringPtr(const char* text, Ptr* made) {
  return StringToCStringPtr(text, mystrlen(text), made);
}

OSErr PStringToCStringPtr(ConstStr255Param text, Ptr* made) {
  return StringToCStringPtr(text + 1, text[0], made);
}

bool HandleCatIfNotNil(const char* text, Handle handle, bool separate) {
  if (!text || !*text) return false;
  const Size before = GetHandleSize(handle);
  if (separate && PtrAndHand("\r", handle, 1) != noErr) return false;
  if (PtrAndHand(text, handle, mystrlen(text)) == noErr) return true;
  // Takes back a separator that went in before the text failed, so that the handle is as it was.
  SetHandleSize(handle, before);
  return false;
}

// The handle holds a Pascal string, and the limit counts its length byte. Only the first match is
// replaced. "Hi ^0" with "Bob" for "^0" grows from 6 bytes to 7, so the new length is 6. The
// handle keeps any bytes beyond that length.
std::int32_t SubstituteText(Handle handle, std::int32_t most, ConstStr255Param find, ConstStr255Param with) {
  const unsigned char nothing[] = {0};
  // Munger takes a null replacement pointer as a request to search only, so an empty string stands
  // in to delete the match.
  if (!with) with = nothing;
  Munger(handle, 1, find + 1, find[0], with + 1, with[0]);
  const Size length = std::clamp<Size>(std::min<Size>(most, GetHandleSize(handle)) - 1, 0, longest);
  if (GetHandleSize(handle) > 0) **handle = static_cast<char>(length);
  return static_cast<std::int32_t>(length);
}

OSErr KMSSubstituteAndAppend(ConstStr255Param text, ConstStr255Param replacement, char character,
                             Handle handle) {
  const unsigned char mark[] = {2, '^', '0'};
  // A copy, because the substitution changes the handle it works on.
  Handle whole = KMSNewHandle(text[0] + 1, 0, nullptr);
  if (!whole) return memFullErr;
  std::memcpy(*whole, text, std::size_t{text[0]} + 1);
  const std::int32_t length = SubstituteText(whole, longest + 1, mark, replacement);
  // PtrAndHand can move memory while it reads through this plain pointer, so the block must stay
  // put.
  HLock(whole);
  OSErr error = PtrAndHand(*whole + 1, handle, length);
  if (error == noErr) error = PtrAndHand(&character, handle, 1);
  DisposeHandle(whole);
  return error;
}

// The capacity leaves out the zero byte, for which one more is allocated.
OSErr KMSCString_New(std::uint32_t capacity, char** made) {
  *made = static_cast<char*>(std::malloc(std::size_t{capacity} + 1));
  if (!*made) return memFullErr;
  **made = 0;
  return noErr;
}

OSErr KMSCString_NewFromChars(const void* text, std::uint32_t length, char** made) {
  if (const OSErr error = KMSCString_New(length, made)) return error;
  if (length > 0) std::memcpy(*made, text, length);
  (*made)[length] = 0;
  return noErr;
}

OSErr KMSCString_NewFromCString(const char* text, char** made) {
  return KMSCString_NewFromChars(text, static_cast<std::uint32_t>(std::strlen(text)), made);
}

OSErr KMSCString_NewFromPString(ConstStr255Param text, char** made) {
  return KMSCString_NewFromChars(text + 1, text[0], made);
}

OSErr KMSCString_NewFromMRString(MRStringRef text, char** made) {
  constexpr OSErr noConversion = -5410;
  const MRIndex length = MRStringGetLength(text);
  if (const OSErr error = KMSCString_New(static_cast<std::uint32_t>(length), made)) return error;
  // One byte for each character is enough for ASCII. If the conversion fails, the buffer is freed
  // and the caller gets null.
  if (MRStringGetCString(text, *made, length + 1, encodingASCII)) return noErr;
  KMSCString_Dispose(*made);
  *made = nullptr;
  return noConversion;
}

void KMSCString_Dispose(char* text) { std::free(text); }
