/*
 * Turns dotted IPv4 addresses into numbers and back, and tells whether a peer's address is a
 * multicast one. The number carries the first field in its highest byte. Reading a field is shared
 * by the parser and the multicast test, which falls back on the peer's name when the number is
 * zero.
 */
#include <algorithm>
#include <string>

#include "streaming/toolkit/internet_texts.h"
#include "streaming/toolkit/texts.h"

namespace {

constexpr std::uint32_t wholeToken = tokenIsNumberOnly | tokenKeepsLeadingBlanks | tokenKeepsTrailingBlanks;

bool readByte(const char* text, const char* end, std::uint32_t* number) {
  bool isNumber = false;
  *number = TokenToLong(text, static_cast<std::int32_t>(end - text), wholeToken, &isNumber);
  return isNumber && *number <= 255;
}

}  // namespace

bool INet_AddressStringToNum(const char* text, std::int32_t length, std::uint32_t* number) {
  *number = 0;
  const char* const end = text + std::max(length, 0);
  std::uint32_t whole = 0;
  for (int field = 1; field <= 4; ++field) {
    const char* const behind = field < 4 ? std::find(text, end, '.') : end;
    std::uint32_t byte = 0;
    if (!readByte(text, behind, &byte) || (field < 4 && behind == end)) return false;
    whole = whole << 8 | byte;
    text = behind + 1;
  }
  *number = whole;
  return true;
}

void INet_NumToAddressString(std::uint32_t number, std::uint16_t port, char* text) {
  std::string address;
  for (int shift = 24; shift >= 0; shift -= 8) {
    address += std::to_string(number >> shift & 255);
    if (shift > 0) address += '.';
  }
  if (port) address += ':' + std::to_string(port);
  MyStrCpy(text, address.c_str());
}

bool INet_IsMulticastNetAddress(const KMSNetAddress* address) {
  if ((address->transport != 'udp ' && address->transport != 'tcp ') || address->kind != 4) return false;
  std::uint32_t first = address->address >> 24;
  if (address->address == 0) {
    const char* const end = address->name + address->nameLength;
    if (!readByte(address->name, std::find(address->name, end, '.'), &first)) return false;
  }
  // The top four bits are 1110 for 224 to 239, the multicast range.
  return first >> 4 == 0xE;
}
