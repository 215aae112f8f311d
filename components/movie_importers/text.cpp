// Text: each line is shown for two seconds.
#include <algorithm>
#include <compare>
#include <map>
#include <vector>

#include "host/grevel/port_state.h"
#include "host/grevel/text.h"
#include "host/grevel/worlds.h"
#include "host/mirel/mirel.h"
#include "host/mirel/owned.h"
#include "host/text.h"
#include "importer.h"
#include "kinemo/text_descriptions.h"
#include "made_samples.h"
#include "track_layout.h"

namespace {

constexpr TimeValue lineDuration = 2 * 600;
constexpr std::int64_t longestText = 16 << 20;
constexpr std::int16_t usualWidth = 320, usualHeight = 48, usualFontSize = 18;

// Where a piece of text ends that is no longer than `longest`, without cutting a character of UTF-8.
std::size_t endOfPiece(const std::string& text, std::size_t start, std::size_t longest) {
  // Bytes from 0x80 to 0xBF continue a character that began before them.
  const auto isInside = [&](std::size_t place) { return (text[place] & 0xC0) == 0x80; };
  std::size_t end = start + longest;
  // A character of UTF-8 has at most four bytes, so three steps back reach its first one. In
  // "abcdé", whose last letter is bytes 4 and 5, a longest of 5 moves the end from 5 to 4. If a
  // continuing byte is still found there, the text is no UTF-8 and is cut at full length. The
  // caller must make sure that the text goes on beyond start + longest.
  for (int back = 0; back < 3 && isInside(end); ++back) --end;
  return isInside(end) ? start + longest : end;
}

// An empty line in the middle is kept, but a line break at the very end adds none: "a\r\n\r\nb\n"
// gives "a", "" and "b". Empty text gives no lines at all, which both importers take as no movie.
std::vector<std::string> linesOf(const std::string& text) {
  std::vector<std::string> lines;
  for (std::size_t start = 0; start < text.size();) {
    // A line has to fit the 16 bits in which addLines stores its length. Longer ones become
    // several lines, each shown for its own two seconds.
    constexpr std::size_t longestLine = INT16_MAX;
    const std::size_t end = std::min(text.find_first_of("\r\n", start), text.size());
    if (end - start > longestLine) {
      const std::size_t next = endOfPiece(text, start, longestLine);
      lines.push_back(text.substr(start, next - start));
      start = next;
      continue;
    }
    lines.push_back(text.substr(start, end - start));
    start = end + (text.compare(end, 2, "\r\n") == 0 ? 2 : 1);
  }
  return lines;
}

// In UTF-8, which other programs read too, whatever the encoding of the file.
std::vector<std::string> readLines(const std::string& bytes) {
  const auto length = static_cast<MRIndex>(bytes.size());
  const bool isWide = bytes.starts_with("\xFE\xFF") || bytes.starts_with("\xFF\xFE");
  Owned<MRStringRef> text(
      MRStringCreateWithBytes(nullptr, bytes.data(), length, isWide ? encodingUTF16 : encodingUTF8, true));
  // Bytes that are not valid in the first encoding are read as Roman. If the conversion fails too,
  // the lines are cut from the bytes as they came.
  if (!text) text.reset(MRStringCreateWithBytes(nullptr, bytes.data(), length, encodingRoman, false));
  const Owned<MRDataRef> converted(text ? MRStringCreateExternalRepresentation(nullptr, text, encodingUTF8, 0)
                                        : nullptr);
  if (!converted) return linesOf(bytes);
  return linesOf({reinterpret_cast<const char*>(MRDataGetBytes(converted)),
                  static_cast<std::size_t>(MRDataGetLength(converted))});
}

// Tells how much room text needs.
class TextRuler {
 public:
  TextRuler() {
    constexpr Rect small{0, 0, 1, 1};
    // Nothing is drawn, so one pixel is enough. The new world has to be the current one because
    // GetFontMetrics is not told a port.
    if (NewGWorld(&port_, 32, &small, nullptr, nullptr, 0) == noErr) SetGWorld(port_, nullptr);
  }
  ~TextRuler() {
    if (port_) DisposeGWorld(port_);
  }
  TextRuler(const TextRuler&) = delete;
  TextRuler& operator=(const TextRuler&) = delete;

  // Of a paragraph that is broken into lines of a width.
  int heightOf(const std::string& utf8, std::int16_t fontSize, std::int16_t width) const {
    const Owned<MRStringRef> text(MRStringCreateWithBytes(
        nullptr, utf8.data(), static_cast<MRIndex>(utf8.size()), encodingUTF8, false));
    // Callers raise a height of 0 to the usual one, so text that cannot be measured still gets a
    // box.
    if (!port_ || !text) return 0;
    std::u16string units(static_cast<std::size_t>(MRStringGetLength(text)), 0);
    const auto count = static_cast<std::int32_t>(units.size());
    MRStringGetCharacters(text, {0, count}, units.data());
    const TextSettings settings{systemFont, plainFace, fontSize, 1};
    SetPortText(port_, &settings);
    FontMetrics font;
    GetFontMetrics(&font);
    int lines = 0;
    for (std::int32_t place = 0, next = 0; place < count; place = next, ++lines) {
      next = UnicodeLineEnd(units.data(), count, place, width);
      // Without progress the loop would never end. The lines counted so far make up the height.
      if (next <= place) break;  // memory is short
    }
    return lines * (font.ascent + font.descent + font.leading);
  }

 private:
  // Has to stay in front of port_: it is constructed before the constructor sets another world,
  // and destroyed after the destructor has disposed of that one.
  const SavedWorld saved_;
  GWorldPtr port_ = nullptr;
};

// The size of its letters, and the height that it takes.
struct TextSize {
  std::int16_t font, height;
  // Orders the keys of the map in addLines, where lines of equal font and height share a
  // description.
  auto operator<=>(const TextSize&) const = default;
};
// A long text has smaller letters where there is no room for large ones.
TextSize sizeWithin(const TextRuler& ruler, const std::string& line, std::int16_t width, int room) {
  TextSize size{usualFontSize, usualHeight};
  for (const std::int16_t font : {usualFontSize, std::int16_t{14}, std::int16_t{11}}) {
    const int height = ruler.heightOf(line, font, width);
    size = {font, static_cast<std::int16_t>(std::clamp<int>(height, usualHeight, room))};
    if (height <= room) break;
  }
  return size;
}

// Lines lie over the pictures that the movie has, or are shown in their place, in the middle.
OSErr addLines(ImportCall call, const std::vector<std::string>& lines, bool isInParallel) {
  const Rect picture = picturesIn(call.movie);
  const bool hasPictures = !EmptyRect(&picture);
  // The height comes first in a Point: without pictures the room is 240 high and 320 wide.
  const Point all = hasPictures ? sizeForTexts(picture) : Point{usualWidth * 3 / 4, usualWidth};
  const std::int16_t margin = hasPictures ? 10 : 0;
  const auto width = static_cast<std::int16_t>(all.h - 2 * margin);
  std::vector<TextSize> sizes;
  std::int16_t highest = usualHeight;
  {
    const TextRuler ruler;
    for (const std::string& line : lines) {
      sizes.push_back(sizeWithin(ruler, line, width, std::max<int>(all.v - 2 * margin, usualHeight)));
      highest = std::max(highest, sizes.back().height);
    }
  }
  MadeTrack made{'text', all.h, static_cast<std::int16_t>(highest + margin), {}, {}, lineDuration};
  // In place of pictures the track is as high as they are. Over them it is only as high as the
  // tallest text and the margin below it.
  if (hasPictures && !isInParallel) made.height = all.v;

  TextDescription look{};
  look.size = sizeof look;
  look.type = 'text';
  look.dataRefIndex = 1;
  look.alignment = alignTextCenter;
  look.color = RGBColor{0xFFFF, 0xFFFF, 0xFFFF};
  std::map<TextSize, OwnedHandle> looks;
  std::string data;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    // A new entry is empty until the first line of its size fills it. The map keeps the
    // descriptions until addMadeTrack has returned.
    OwnedHandle& description = looks[sizes[i]];
    if (!Handle{description}) {
      const int above = made.height - margin - sizes[i].height;
      look.fontSize = sizes[i].font;
      // Over pictures all texts end at the same place, the short ones too. Otherwise they are
      // centred: in a track 288 high with a margin of 10, a text of 48 leaves 230 above it and
      // begins at 115.
      look.box = Rect{static_cast<std::int16_t>(isInParallel && hasPictures ? above : above / 2), margin,
                      made.height, static_cast<std::int16_t>(made.width - margin)};
      if (const OSErr error = PtrToHand(&look, description.out(), sizeof look)) return error;
    }
    // Each sample is a length of two bytes and then the text, so "Hi" takes four. The sizes in
    // made.samples must follow the data in the same order.
    const Big<std::uint16_t> length = static_cast<std::uint16_t>(lines[i].size());
    data.append(reinterpret_cast<const char*>(&length), sizeof length).append(lines[i]);
    made.samples.push_back({description, std::int64_t{sizeof length} + std::ssize(lines[i])});
  }
  if (const OSErr error = PtrToHand(data.data(), made.data.out(), static_cast<Size>(data.size())))
    return error;
  Track track = nullptr;
  // The track is needed below even if the caller does not ask for it. The call is a copy, so the
  // caller's own stays as it was.
  if (!call.usedTrack) call.usedTrack = &track;
  const OSErr error = addMadeTrack(call, std::move(made));
  if (error != noErr || !hasPictures) return error;
  enlargeText(*call.usedTrack, picture, {0, 0});
  // Lines shown in place of the pictures keep their background.
  if (isInParallel) showLettersOnly(*call.usedTrack);
  return noErr;
}

}  // namespace

// Looks at the first 1,024 bytes at most. Many files could pass, so the answer is just 1, where
// validateWave gives 200.
std::uint8_t validateText(Input& input) {
  char start[1024];
  const std::int64_t size = input.sizeWithin(sizeof start);
  if (!input.read(0, start, size)) return 0;
  const std::string_view text(start, static_cast<std::size_t>(size));
  // This comes before the search for control characters, since UTF-16 has zero bytes in plain
  // letters: "A" is 00 41 or 41 00.
  if (text.starts_with("\xFE\xFF") || text.starts_with("\xFF\xFE")) return 1;
  constexpr auto isNoText = [](char c) { return c >= 0 && c < ' ' && c != '\t' && c != '\n' && c != '\r'; };
  return std::none_of(text.begin(), text.end(), isNoText);
}

OSErr importText(const ImportCall& call) {
  Input input(call.dataRef, call.dataRefType, call.waits);
  OSErr error = input.open();
  if (error != noErr) return error;
  // Servers call much text that is none.
  if (!validateText(input)) return input.isLate() ? dataStillArriving : OSErr{noMovieFound};
  std::string bytes(static_cast<std::size_t>(input.sizeWithin(longestText)), '\0');
  const bool isRead = input.read(0, bytes.data(), static_cast<std::int64_t>(bytes.size()));
  // Data that are still on their way are told apart from a file that cannot be read, so that the
  // caller can try again.
  if (!isRead) return input.isLate() ? dataStillArriving : OSErr{eofErr};
  const std::vector<std::string> lines = readLines(bytes);
  return lines.empty() ? OSErr{noMovieFound} : addLines(call, lines, true);
}

// Text from the clipboard, for example.
OSErr importTextFromHandle(Word, Handle data, Movie movie, Word, Track* usedTrack, TimeValue start,
                           TimeValue* added, std::uint32_t flags, std::uint32_t* did) {
  // Set before the checks, so that it is 0 after an error too.
  if (did) *did = 0;
  if (!data || !movie) return paramErr;
  const auto size = static_cast<std::size_t>(std::min<std::int64_t>(GetHandleSize(data), longestText));
  // The bytes are copied into a string here, and the handle is not used afterwards.
  const std::vector<std::string> lines = readLines({*data, size});
  if (lines.empty()) return noMovieFound;
  constexpr std::uint32_t inParallel = 2;
  // Without the flag the lines are shown in place of the pictures rather than over them.
  return addLines({nullptr, 0, movie, usedTrack, start, added}, lines, flags & inParallel);
}
