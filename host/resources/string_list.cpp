/*
 * Finds one string in a packed list by stepping from length byte to length byte until the index
 * has run down.
 */
#include "host/resources/string_list.h"

#include <cstring>

bool copyStringOfList(std::string_view list, std::int32_t index, Str255 text) {
  text[0] = 0;
  Big<std::uint16_t> count;
  if (list.size() < sizeof count) return false;
  std::memcpy(&count, list.data(), sizeof count);
  if (index < 1 || index > count) return false;
  list.remove_prefix(sizeof count);
  while (!list.empty()) {
    // The length byte counts too: a 3 there makes 4 bytes to copy or skip.
    const std::size_t whole = 1u + static_cast<unsigned char>(list[0]);
    if (whole > list.size()) return false;
    if (--index == 0) {
      std::memcpy(text, list.data(), whole);
      return true;
    }
    list.remove_prefix(whole);
  }
  return false;
}
