/*
 * Copies and appends text between C strings, Pascal strings and counted buffers. Appending to a
 * Pascal string keeps its length byte in step with the characters. Pascal and C strings bound for
 * a buffer with a given room go through CharBuffCpy, which does the cutting.
 */
#include <algorithm>
#include <cstring>

#include "dataobjects/text/strings.h"
#include "host/text.h"

char* mystrcpy(char* to, const char* from) { return std::strcpy(to, from); }

// Exactly `count` bytes are written: "ab" with 4 gets two zeros behind it, and a text of `count`
// or more characters gets no closing zero.
char* mystrncpy(char* to, const char* from, std::uint32_t count) {
  const std::size_t length = strnlen(from, count);
  std::memcpy(to, from, length);
  std::memset(to + length, 0, count - length);
  return to;
}

char* mystrcat(char* to, const char* from) { return std::strcat(to, from); }

char* mystrncat(char* to, const char* from, std::uint32_t count) {
  mystrncpy(to + std::strlen(to), from, count);
  return to;
}

unsigned char* mypstrcpy(unsigned char* to, ConstStr255Param from) {
  std::memmove(to, from, from[0] + 1);
  return to;
}

unsigned char* pstrcat(unsigned char* to, ConstStr255Param from) {
  // The length byte holds at most 255, so 10 characters added to 250 are cut to 5.
  const int count = std::min<int>(from[0], 255 - to[0]);
  std::memmove(to + 1 + to[0], from + 1, count);
  to[0] = static_cast<unsigned char>(to[0] + count);
  return to;
}

bool myc2pstrcpy(unsigned char* to, const char* from) {
  to[0] = 0;
  return myc2pstrcat(to, from);
}

bool myc2pstrcat(unsigned char* to, const char* from) {
  const std::size_t room = 255 - to[0], count = strnlen(from, room);
  std::memcpy(to + 1 + to[0], from, count);
  to[0] = static_cast<unsigned char>(to[0] + count);
  // strnlen stops at the room, so this is the closing zero only if everything fitted.
  return from[count] == 0;
}

char* myp2cstrcpy(char* to, ConstStr255Param from) {
  // The length is kept first because `to` may be the same buffer, and the move then overwrites the
  // length byte.
  const std::size_t length = from[0];
  std::memmove(to, from + 1, length);
  to[length] = 0;
  return to;
}

// The position is left on `stop` itself, which the caller has to step over to read on.
void CollectPStrToChar(const char** position, unsigned char* to, char stop) {
  const char* const begin = *position;
  while (**position && **position != stop && *position - begin < 255) ++*position;
  to[0] = static_cast<unsigned char>(*position - begin);
  std::memcpy(to + 1, begin, to[0]);
}

void* mymemset(void* to, std::uint8_t value, std::uint32_t count) { return std::memset(to, value, count); }

void AppendTwoHexDigitsToPString(unsigned char* text, std::uint8_t value) {
  text[++text[0]] = static_cast<unsigned char>(hexChars[value >> 4]);
  text[++text[0]] = static_cast<unsigned char>(hexChars[value & 15]);
}

std::int32_t NumAndPString(unsigned char* text, std::int32_t number, char separator) {
  const int before = text[0];
  Str255 digits;
  NumToString(number, digits);
  text[++text[0]] = static_cast<unsigned char>(separator);
  pstrcat(text, digits);
  return text[0] - before;
}

std::int32_t CharBuffCpy(void* to, std::int32_t room, const void* from, std::int32_t length) {
  const std::int32_t count = std::min(room, length);
  if (count > 0) std::memmove(to, from, count);
  // Text that does not fit answers with the number of characters left over: 10 into a room of 4
  // copies 4 and answers 6.
  return length <= room ? length : length - room;
}

std::int32_t PString2CharBuff(char* to, std::int32_t room, ConstStr255Param from) {
  return CharBuffCpy(to, room, from + 1, from[0]);
}

std::int32_t CString2CharBuff(char* to, std::int32_t room, const char* from) {
  return CharBuffCpy(to, room, from, static_cast<std::int32_t>(mmstrlen(from)));
}

std::uint32_t CharBuff2CString(char* to, const void* from, std::uint32_t length) {
  std::memmove(to, from, length);
  return length;
}

std::uint32_t CharBuff2PString(unsigned char* to, const void* from, std::uint32_t length) {
  const std::uint32_t count = std::min(length, 256u);
  std::memmove(to, from, count);
  return count;
}
