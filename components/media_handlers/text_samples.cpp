// Two layouts of descriptions say how text looks: the library's own, and that of subtitles in MP4 files,
// which other programs write under the type 'text' too. Samples have one form: the length of the text, then
// the text, in UTF-8 or in the classic encoding of the media's language.
#include "text_samples.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <string_view>

#include "handler.h"
#include "host/grevel/text.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/text.h"
#include "kinemo/media.h"
#include "kinemo/text_encodings.h"

namespace {

struct SmallColor {
  std::uint8_t red, green, blue, alpha;
  operator BigColor() const {
    // Times 0x101 the byte fills both halves of the 16 bits: 0xFF becomes 0xFFFF, 0x80 becomes
    // 0x8080. Alpha gets lost here, so convert() looks at it separately.
    const auto whole = [](std::uint8_t part) { return static_cast<std::uint16_t>(part * 0x101); };
    return RGBColor{whole(red), whole(green), whole(blue)};
  }
};

struct SubtitleDescription {
  Big<std::int32_t> size;
  Big<OSType> type;
  std::uint8_t reserved[6];
  Big<std::int16_t> dataRefIndex;
  Big<std::uint32_t> displayFlags;
  std::int8_t alignment, verticalAlignment;
  SmallColor background;
  BigRect box;
  Big<std::uint16_t> firstCharacter, endCharacter, font;
  std::uint8_t face, fontSize;
  SmallColor color;
  // The fonts, by the numbers that samples and this description use.
  Big<std::uint32_t> fontsSize;
  Big<OSType> fontsType;  // 'ftab'
};
// Stored bytes are copied straight over the struct, so padding would shift every field behind it.
static_assert(sizeof(SubtitleDescription) == 54);

void convert(const SubtitleDescription& from, TextLook* look) {
  look->description.alignment = from.alignment;
  look->description.background = from.background;
  look->description.box = from.box;
  look->description.face = from.face;
  look->description.fontSize = from.fontSize;
  look->description.color = from.color;
  look->vertical = from.verticalAlignment;
  // Only an alpha of 0 takes the background away; with 1 to 255 it is painted in its full colour.
  look->hasNoBackground = from.background.alpha == 0;
}

struct StoredStyle {
  Big<std::uint16_t> first, end;  // in characters
  Big<std::uint16_t> font;
  std::uint8_t face, size;
  SmallColor color;
};
static_assert(sizeof(StoredStyle) == 12);

// Where each character begins: those beyond 16 bits have two units.
std::vector<std::size_t> startsOfCharacters(std::u16string_view text) {
  std::vector<std::size_t> starts;
  // Behind a high surrogate the next unit is skipped: three characters of which the second has two
  // units begin at 0, 1 and 3.
  for (std::size_t unit = 0; unit < text.size(); unit += text[unit] >= 0xD800 && text[unit] < 0xDC00 ? 2 : 1)
    starts.push_back(unit);
  return starts;
}

// Behind the length there may be more that is no text.
std::string_view textIn(Handle data) {
  // The view points into the handle, so the caller keeps that locked for as long as it reads.
  const std::string_view bytes = bytesIn(data);
  if (bytes.size() < 2) return {};
  const std::size_t length = *reinterpret_cast<const Big<std::uint16_t>*>(bytes.data());
  // A length beyond the data is cut to what is there: 10 in a sample of 7 bytes gives 5 bytes of
  // text.
  return bytes.substr(2, std::min(length, std::size_t{SHRT_MAX}));
}

}  // namespace

bool readTextLook(Handle description, TextLook* look) {
  const auto size = static_cast<std::size_t>(QRMemGetHandleSize(description));
  SubtitleDescription subtitles{};
  // A shorter description leaves zeros in the remaining fields, so the tests below never read
  // beyond the handle.
  std::memcpy(&subtitles, *description, std::min(size, sizeof subtitles));
  *look = {};
  // The type alone does not tell, as subtitles come under 'text' too; then the mark of the font
  // table does.
  if (subtitles.type == 'tx3g' || subtitles.fontsType == 'ftab') {
    convert(subtitles, look);
    // The fields up to the font table have to be there, which is 46 bytes. The look is filled in
    // even where the answer is false.
    return size >= offsetof(SubtitleDescription, fontsSize);
  }
  std::memcpy(static_cast<void*>(&look->description), *description, std::min(size, sizeof look->description));
  return size >= sizeof look->description;
}

// The text has to be that of the same sample: styles count characters, and the answer counts the
// units of this string.
std::vector<TextStyle> stylesIn(MediaHandler* handler, const ShownSample& shown, std::u16string_view text) {
  OwnedHandle description, data;
  if (readSample(handler, shown.number, description.out(), data.out()) != noErr) return {};
  const HandleLock lock(data);
  const std::string_view all = bytesIn(data);
  if (all.size() < 2) return {};
  struct Head {
    Big<std::uint32_t> size;
    Big<OSType> type;
  };
  // Unlike in textIn() the length has no upper limit here, because the boxes begin behind all of
  // the stored text.
  const auto& length = *reinterpret_cast<const Big<std::uint16_t>*>(all.data());
  const std::vector<std::size_t> starts = startsOfCharacters(text);
  const auto unitOf = [&](std::size_t character) {
    // A style that reaches beyond the last character ends with the text.
    return character < starts.size() ? starts[character] : text.size();
  };
  std::vector<TextStyle> styles;
  for (std::size_t place = 2 + std::size_t{length}; place + sizeof(Head) + 2 <= all.size();) {
    const auto& head = *reinterpret_cast<const Head*>(all.data() + place);
    const std::size_t size = std::min<std::size_t>(head.size, all.size() - place);
    // A box that claims less than its head and count would hardly move the place on, and with a
    // size of 0 the loop would not end.
    if (size < sizeof(Head) + 2) break;
    const auto* const stored = reinterpret_cast<const StoredStyle*>(all.data() + place + sizeof(Head) + 2);
    // The number of styles follows from the size of the box, not from the count stored in it, so
    // none is read beyond the data: 34 bytes give (34 - 10) / 12 = 2.
    const std::size_t count = head.type == 'styl' ? (size - sizeof(Head) - 2) / sizeof(StoredStyle) : 0;
    for (std::size_t i = 0; i < count; ++i) {
      const BigColor color = stored[i].color;
      styles.push_back(
          {unitOf(stored[i].first), unitOf(stored[i].end), stored[i].face, stored[i].size, color});
    }
    place += size;
  }
  return styles;
}

std::u16string lettersOf(MRStringRef text) {
  std::u16string letters(static_cast<std::size_t>(MRStringGetLength(text)), 0);
  MRStringGetCharacters(text, {0, MRStringGetLength(text)}, letters.data());
  return letters;
}

std::uint32_t plainEncodingOf(const MediaHandler& handler) {
  constexpr std::uint32_t unknown = 0xFFFF;
  std::uint32_t encoding = 0;
  KMGetTextEncodingFromLangCode(static_cast<std::uint16_t>(GetMediaLanguage(handler.media)), &encoding,
                                nullptr, nullptr);
  // The result of the call is not looked at, only the encoding that it leaves; one that is unknown
  // becomes Roman.
  return encoding == unknown ? encodingRoman : encoding;
}

// Tries the encodings from the strictest sign to the weakest: a mark of UTF-16, then UTF-8, then
// the language's own. A NULL string means that the bytes do not fit, and the next one gets its
// turn. The string belongs to the caller.
OSErr copyTextOf(MediaHandler* handler, const ShownSample& shown, MRStringRef* text) {
  OwnedHandle description, data;
  const OSErr error = readSample(handler, shown.number, description.out(), data.out(), shown.waits);
  if (error != noErr) return error;
  const HandleLock lock(data);
  const std::string_view bytes = textIn(data);
  const auto size = static_cast<MRIndex>(bytes.size());
  // Who writes Unicode names no language that says so. Subtitles may be in UTF-16 behind its mark.
  if (bytes.starts_with("\xFE\xFF") || bytes.starts_with("\xFF\xFE")) {
    *text = MRStringCreateWithBytes(nullptr, bytes.data(), size, encodingUTF16, true);
    if (*text) return noErr;
  }
  *text = MRStringCreateWithBytes(nullptr, bytes.data(), size, encodingUTF8, false);
  if (*text) return noErr;
  *text = MRStringCreateWithBytes(nullptr, bytes.data(), size, plainEncodingOf(*handler), false);
  return *text ? OSErr{noErr} : paramErr;
}
