#include "host/text/code_pages.h"

#include <iconv.h>

#include <atomic>
#include <cerrno>

#include "host/lasting.h"
#include "host/mutex.h"
#include "host/text.h"

namespace {

// Windows Latin 1 differs from Unicode in these only; its gaps are the control characters of the same number.
constexpr char16_t windowsLatin1[32] = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178,
};

CodePage makePage(char16_t (*unitOf)(int byte)) {
  CodePage page{.byUnit = std::vector<std::uint16_t>(0x10000)};
  for (int byte = 0; byte < 256; ++byte) {
    const char16_t unit = page.singles[byte] = unitOf(byte);
    if (unit != CodePage::none) page.byUnit[unit] = byte;
  }
  return page;
}

char16_t latin1Unit(int byte) { return byte >= 0x80 && byte < 0xA0 ? windowsLatin1[byte - 0x80] : byte; }

char16_t romanUnit(int byte) { return latin1Unit(byte == 0x85 ? 0xC9 : byte == 0xC9 ? 0x85 : byte); }

char16_t asciiUnit(int byte) { return byte < 0x80 ? byte : CodePage::none; }

// The C library's tables, read once. Calls that convert come by here often, so they get a table of ours.
class Iconv {
 public:
  Iconv(const char* to, const char* from) : converter_(iconv_open(to, from)) {}
  ~Iconv() {
    if (isOpen()) iconv_close(converter_);
  }
  Iconv(const Iconv&) = delete;
  Iconv& operator=(const Iconv&) = delete;
  bool isOpen() const { return converter_ != iconv_t(-1); }

  enum Result { good, cut, bad };
  // Converts one character into at most two bytes, the first one high; a single byte counts alone.
  Result convert(std::uint16_t character, std::size_t length, std::uint16_t* result) {
    char in[2] = {static_cast<char>(character >> 8), static_cast<char>(character)};
    char out[8];
    char *from = in + (2 - length), *to = out;
    std::size_t left = length, room = sizeof out;
    iconv(converter_, nullptr, nullptr, nullptr, nullptr);
    if (iconv(converter_, &from, &left, &to, &room) != 0) return errno == EINVAL ? cut : bad;
    iconv(converter_, nullptr, nullptr, &to, &room);  // what it kept to join it with a mark
    const std::size_t produced = to - out;
    if (produced < 1 || produced > 2) return bad;
    *result = static_cast<std::uint8_t>(out[0]);
    if (produced == 2) *result = *result << 8 | static_cast<std::uint8_t>(out[1]);
    return good;
  }

 private:
  iconv_t converter_;
};

bool readPage(const char* name, CodePage& page) {
  Iconv decoder("UTF-16BE", name), encoder(name, "UTF-16BE");
  if (!decoder.isOpen() || !encoder.isOpen()) return false;
  page.byUnit.resize(0x10000);
  const auto unitOf = [&](std::uint16_t bytes, std::size_t length) {
    std::uint16_t unit, back;
    const auto result = decoder.convert(bytes, length, &unit);
    if (result == Iconv::cut) return CodePage::lead;
    if (result == Iconv::bad) return CodePage::none;
    // Where two codes mean one character, the library knows which is the usual one.
    if (encoder.convert(unit, 2, &back) == Iconv::good) page.byUnit[unit] = back;
    return static_cast<char16_t>(unit);
  };
  for (int first = 0; first < 256; ++first) {
    page.singles[first] = unitOf(first, 1);
    if (page.singles[first] != CodePage::lead) continue;
    page.pairs.resize(0x10000, CodePage::none);
    for (int second = 0x40; second < 256; ++second) {
      const char16_t unit = unitOf(first << 8 | second, 2);
      page.pairs[first << 8 | second] = unit == CodePage::lead ? CodePage::none : unit;
    }
  }
  return true;
}

struct LibraryPage {
  TextEncoding encoding;
  const char* name;
  Mutex reading;
  std::atomic<bool> isThere = false;
  CodePage page;  // does not change once it is there
};

// What could not be read is looked for again: all files may just have been in use.
const CodePage* pageOf(LibraryPage& library) {
  if (library.isThere) return &library.page;
  const Lock lock(library.reading);
  if (!library.isThere) library.isThere = readPage(library.name, library.page);
  return library.isThere ? &library.page : nullptr;
}

struct LibraryPages {
  LibraryPage all[14] = {
      {0x501, "CP1250"}, {0x502, "CP1251"}, {0x503, "CP1253"}, {0x504, "CP1254"}, {0x505, "CP1255"},
      {0x506, "CP1256"}, {0x507, "CP1257"}, {0x508, "CP1258"}, {0x416, "CP861"},  {0x41D, "CP874"},
      {0x420, "CP932"},  {0x421, "CP936"},  {0x422, "CP949"},  {0x423, "CP950"},
  };
};
Lasting<LibraryPages> libraryPages;

// Classic encodings from 1 on are taken for the Windows encoding of the same languages; 0: there is none.
constexpr std::uint16_t classic[] = {
    0,     0x420, 0x423, 0x422, 0x506, 0x505, 0x503, 0x502, 0,     0x500, 0x500, 0x500, 0x500,
    0x500, 0x500, 0x500, 0x500, 0x500, 0x500, 0x500, 0x500, 0x41D, 0x500, 0,     0x507, 0x421,
    0x500, 0x500, 0x500, 0x501, 0x508, 0,     0,     0,     0,     0x504, 0x501, 0x416, 0x500,
};

}  // namespace

const CodePage* findCodePage(TextEncoding encoding) {
  encoding &= 0xFFFF;  // without variant
  if (encoding == encodingRoman || encoding == encodingFileNames) {
    static const auto* const page = new CodePage(makePage(romanUnit));
    return page;
  }
  if (encoding < std::size(classic)) encoding = classic[encoding];
  if (encoding == encodingWindowsLatin1) {
    static const auto* const page = new CodePage(makePage(latin1Unit));
    return page;
  }
  if (encoding == encodingASCII) {
    static const auto* const page = new CodePage(makePage(asciiUnit));
    return page;
  }
  for (LibraryPage& each : libraryPages->all) {
    if (each.encoding == encoding) return pageOf(each);
  }
  return nullptr;
}
