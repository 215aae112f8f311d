// Text: each line is shown for two seconds.
#include <algorithm>
#include <vector>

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
constexpr std::int16_t width = 320, height = 48;

// Where a piece of text ends that is no longer than `longest`, without cutting a character of UTF-8.
std::size_t endOfPiece(const std::string& text, std::size_t start, std::size_t longest) {
  const auto isInside = [&](std::size_t place) { return (text[place] & 0xC0) == 0x80; };
  std::size_t end = start + longest;
  for (int back = 0; back < 3 && isInside(end); ++back) --end;
  return isInside(end) ? start + longest : end;
}

std::vector<std::string> linesOf(const std::string& text) {
  std::vector<std::string> lines;
  for (std::size_t start = 0; start < text.size();) {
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
  if (!text) text.reset(MRStringCreateWithBytes(nullptr, bytes.data(), length, encodingRoman, false));
  const Owned<MRDataRef> converted(text ? MRStringCreateExternalRepresentation(nullptr, text, encodingUTF8, 0)
                                        : nullptr);
  if (!converted) return linesOf(bytes);
  return linesOf({reinterpret_cast<const char*>(MRDataGetBytes(converted)),
                  static_cast<std::size_t>(MRDataGetLength(converted))});
}

// Lines lie over the pictures that the movie has, or are shown in their place, in the middle.
OSErr addLines(ImportCall call, const std::vector<std::string>& lines, bool isInParallel) {
  const OwnedHandle description(NewHandleClear(sizeof(TextDescription)));
  if (!Handle{description}) return memFullErr;
  auto& look = *reinterpret_cast<TextDescription*>(*Handle{description});
  look.size = sizeof look;
  look.type = 'text';
  look.dataRefIndex = 1;
  look.alignment = alignTextCenter;
  look.fontSize = 18;
  look.color = RGBColor{0xFFFF, 0xFFFF, 0xFFFF};
  MadeTrack made{'text', width, height, description, {}, lineDuration};
  const Rect picture = picturesIn(call.movie);
  const bool hasPictures = !EmptyRect(&picture);
  constexpr std::int16_t margin = 10;
  if (hasPictures) {
    const Point size = sizeForTexts(picture);
    made.width = size.h;
    made.height = isInParallel ? height + margin : size.v;
    look.box = Rect{static_cast<std::int16_t>((made.height - margin - height) / 2), margin, made.height,
                    static_cast<std::int16_t>(made.width - margin)};
  }
  for (const std::string& line : lines) {
    const Big<std::uint16_t> length = static_cast<std::uint16_t>(line.size());
    made.samples.push_back(std::string(reinterpret_cast<const char*>(&length), sizeof length) + line);
  }
  Track track = nullptr;
  if (!call.usedTrack) call.usedTrack = &track;
  const OSErr error = addMadeTrack(call, made);
  if (error != noErr || !hasPictures) return error;
  enlargeText(*call.usedTrack, picture, {0, 0});
  if (isInParallel) showLettersOnly(*call.usedTrack);
  return noErr;
}

}  // namespace

std::uint8_t validateText(Input& input) {
  char start[1024];
  const std::int64_t size = input.sizeWithin(sizeof start);
  if (!input.read(0, start, size)) return 0;
  const std::string_view text(start, static_cast<std::size_t>(size));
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
  if (!isRead) return input.isLate() ? dataStillArriving : OSErr{eofErr};
  const std::vector<std::string> lines = readLines(bytes);
  return lines.empty() ? OSErr{noMovieFound} : addLines(call, lines, true);
}

// Text from the clipboard, for example.
OSErr importTextFromHandle(Word, Handle data, Movie movie, Word, Track* usedTrack, TimeValue start,
                           TimeValue* added, std::uint32_t flags, std::uint32_t* did) {
  if (did) *did = 0;
  if (!data || !movie) return paramErr;
  const auto size = static_cast<std::size_t>(std::min<std::int64_t>(GetHandleSize(data), longestText));
  const std::vector<std::string> lines = readLines({*data, size});
  if (lines.empty()) return noMovieFound;
  constexpr std::uint32_t inParallel = 2;
  return addLines({nullptr, 0, movie, usedTrack, start, added}, lines, flags & inParallel);
}
