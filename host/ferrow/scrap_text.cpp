#include "host/ferrow/scrap_contents.h"

#include <algorithm>

#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/text.h"

namespace {

std::string convert(const std::string& text, TextEncoding from, TextEncoding to) {
  const Owned<MRStringRef> string(
      MRStringCreateWithBytes(nullptr, text.data(), static_cast<MRIndex>(text.size()), from, false));
  if (!string) return {};
  const MRRange all{0, MRStringGetLength(string)};
  MRIndex size = 0;
  MRStringGetBytes(string, all, to, '?', false, nullptr, 0, &size);
  std::string converted(static_cast<std::size_t>(size), '\0');
  MRStringGetBytes(string, all, to, '?', false, converted.data(), size, &size);
  return converted;
}

// Lines end with a return here and with a line feed there; some programs bring both.
std::string withReturns(const std::string& text) {
  std::string lines;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '\n' && i > 0 && text[i - 1] == '\r') continue;
    lines += text[i] == '\n' ? '\r' : text[i];
  }
  return lines;
}

}  // namespace

std::string machineTextOf(const ScrapContents& contents) {
  std::string text;
  if (const ScrapFlavor* const unicode = contents.find('utxt')) {
    text = convert(unicode->bytes, encodingUTF16BigEndian, encodingUTF8);
  } else if (const ScrapFlavor* const roman = contents.find('TEXT')) {
    text = convert(roman->bytes, encodingRoman, encodingUTF8);
  }
  std::string lines = withReturns(text.substr(0, text.find('\0')));
  std::ranges::replace(lines, '\r', '\n');
  return lines;
}

ScrapContents contentsOfMachineText(const std::string& text) {
  const std::string lines = withReturns(text);
  return {{{'TEXT', convert(lines, encodingUTF8, encodingRoman)},
           {'utxt', convert(lines, encodingUTF8, encodingUTF16BigEndian)}},
          text};
}
