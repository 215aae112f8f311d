// XML from outside becomes a list or an error. What was read is written and read again: after the second
// time, when all line ends and blanks have their final form, the text stays the same.
#include <algorithm>
#include <cstdlib>
#include <string>

#include "foundation/atoms.h"
#include "foundation/list.h"
#include "host/errors.h"
#include "host/memory.h"

namespace {

// What the library wrote must be readable. Only letters beyond ASCII may fail, in names: whether they are
// read as UTF-8 depends on the rest of the text, which can be gone.
bool isPlain(const std::string& xml) {
  return std::all_of(xml.begin(), xml.end(), [](char c) { return c >= 0; });
}

std::string readAndWrite(const std::string& xml, std::uint32_t flags, bool isOwn) {
  OwnedContainer list;
  if (KMListNew_priv(list.out(), nullptr, flags, nullptr) != noErr) std::abort();
  KMListElement root{list, rootAtom};
  const auto size = static_cast<std::uint32_t>(xml.size());
  if (KMListReadFromXML_priv(size, xml.data(), &root, 1) != noErr) {
    if (isOwn && isPlain(xml)) __builtin_trap();
    return {};
  }
  const std::int16_t count = KMListCountChildElements_priv(&root);
  if (count == 0) return {};
  OwnedHandle text(QRMemNewHandle(0));
  if (KMListWriteToXML_priv(&root, 1, count, text) != noErr) __builtin_trap();
  return {*text, static_cast<std::size_t>(QRMemGetHandleSize(text))};
}

}  // namespace

// The last byte holds the list's flags.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  const std::uint32_t flags = data[size - 1] & (listKeepsText | listKeepsPositions);
  const std::string first =
      readAndWrite({reinterpret_cast<const char*>(data), size - 1}, data[size - 1] & 7, false);
  if (first.empty()) return 0;
  const std::string second = readAndWrite(first, flags, true);
  const std::string third = second.empty() ? "" : readAndWrite(second, flags, true);
  if (!third.empty() && third != second) __builtin_trap();
  return 0;
}
