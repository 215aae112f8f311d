/*
 * Compares two descriptions of texts and expresses what differs as atoms to append to the sample,
 * so that it can use the common description. lookWithin first makes sure that nothing differs but
 * what atoms can say, then that the sample has no styles yet, and then builds a style for the
 * whole text, a box, or both. An empty string means that nothing has to be added, whereas no value
 * means that the sample needs its own description.
 */
#include "editing/text_looks.h"

#include <cstdint>
#include <cstring>

#include "host/memory.h"
#include "kinemo/text_descriptions.h"

namespace {

// The size counts these eight bytes as well.
struct AtomStart {
  Big<std::uint32_t> size;
  Big<OSType> type;
};

// As in subtitles of MP4 files, where these follow the text.
struct StyleOfAll {
  AtomStart start;
  Big<std::uint16_t> count, first, end, font;
  std::uint8_t face, size;
  std::uint8_t red, green, blue, alpha;
};
// The records are copied into the sample byte by byte, so there must be no padding in them.
static_assert(sizeof(StyleOfAll) == 22 && alignof(StyleOfAll) == 1);
struct BoxOfText {
  AtomStart start;
  BigRect box;
};
static_assert(sizeof(BoxOfText) == 16 && alignof(BoxOfText) == 1);

// Stands in where a description gives no size above 0.
constexpr int usualSize = 12;

template <typename Record>
std::string bytesOfAtom(const Record& record) {
  return {reinterpret_cast<const char*>(&record), sizeof record};
}

// False for the descriptions of subtitles in MP4 files, which can have the same type.
bool readDescription(SampleDescriptionHandle stored, TextDescription* description) {
  const auto handle = reinterpret_cast<Handle>(stored);
  // Checked before the copy, which reads exactly this many bytes.
  if (QRMemGetHandleSize(handle) != Size{sizeof *description}) return false;
  std::memcpy(static_cast<void*>(description), *handle, sizeof *description);
  return description->type == 'text';
}

// Also true when the atoms can't be followed to the exact end of the sample. A size below 8 has to
// stop the walk, as 0 would repeat the same place forever.
bool hasStyles(const std::string& sample, std::size_t place) {
  AtomStart atom;
  while (place + sizeof atom <= sample.size()) {
    std::memcpy(static_cast<void*>(&atom), &sample[place], sizeof atom);
    if (atom.type == 'styl' || atom.size < sizeof atom) return true;
    place += atom.size;
  }
  return place != sample.size();  // nobody would find what follows
}

}  // namespace

std::optional<std::string> lookWithin(SampleDescriptionHandle common, SampleDescriptionHandle own,
                                      const std::string& sample) {
  TextDescription usual, wanted;
  if (sample.size() < 2 || !readDescription(common, &usual) || !readDescription(own, &wanted)) return {};
  const auto isSame = [](const auto& a, const auto& b) {
    return std::memcmp(static_cast<const void*>(&a), &b, sizeof a) == 0;
  };
  // Takes over from the common description what atoms can express, and the data reference, which
  // says nothing about looks. If the rest then equals it, there is no other difference.
  TextDescription rest = wanted;
  rest.dataRefIndex = usual.dataRefIndex;
  rest.box = usual.box;
  rest.face = usual.face;
  rest.fontSize = usual.fontSize;
  rest.color = usual.color;
  const int size = wanted.fontSize > 0 ? +wanted.fontSize : usualSize;
  if (!isSame(rest, usual) || size > UINT8_MAX) return {};

  // The text is preceded by its length in two bytes, higher one first: 1 and 2 mean 258. Without
  // the casts a char above 127 could turn negative.
  const auto length = static_cast<std::uint16_t>(static_cast<std::uint8_t>(sample[0]) << 8 |
                                                 static_cast<std::uint8_t>(sample[1]));
  if (length == 0) return "";
  if (hasStyles(sample, std::size_t{2} + length)) return {};
  std::string atoms;
  // One style holds face, size and colour together, so a difference in one of them writes all
  // three.
  if (wanted.face != usual.face || wanted.fontSize != usual.fontSize || !isSame(wanted.color, usual.color)) {
    const RGBColor color = wanted.color;
    // Keeps the higher byte: 0x80FF becomes 0x80.
    const auto part = [](std::uint16_t whole) { return static_cast<std::uint8_t>(whole >> 8); };
    // There are at most as many characters as bytes.
    atoms += bytesOfAtom(StyleOfAll{{sizeof(StyleOfAll), 'styl'},
                                    1,
                                    0,
                                    length,
                                    1,
                                    wanted.face,
                                    static_cast<std::uint8_t>(size),
                                    part(color.red),
                                    part(color.green),
                                    part(color.blue),
                                    UINT8_MAX});
  }
  if (!isSame(wanted.box, usual.box))
    atoms += bytesOfAtom(BoxOfText{{sizeof(BoxOfText), 'tbox'}, wanted.box});
  return atoms;
}
