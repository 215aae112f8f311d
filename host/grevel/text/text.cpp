/*
 * Draws and measures text with the settings of the thread's current port. The calls that take
 * bytes hand them to the procedures in GVProcs. The Unicode calls lay out the whole text as a
 * PortLine each time, ask that line about offsets and places, and convert between its lengths and
 * pixels. Those that answer a number give 0 when an exception ends them.
 */
#include "host/grevel/text.h"

#include <string_view>

#include "host/cut.h"
#include "host/errors.h"
#include "host/grevel/letters/letters.h"
#include "host/grevel/ports/dispatch.h"
#include "host/grevel/region_storage.h"
#include "host/grevel/text_direction.h"
#include "host/plain_locale.h"

namespace {

constexpr Point unscaled{1, 1};

std::int16_t measure(std::int16_t count, const void* text, FontMetrics* metrics) {
  return callProcedure<&GVProcs::textMeasure>(count, text, unscaled, unscaled, metrics);
}

}  // namespace

// An invalid port yields default settings, so the caller's struct is filled in either case.
void GetPortText(CGrafPtr port, TextSettings* settings) {
  *settings = IsValidPort(port) ? port->text : TextSettings{};
}
void SetPortText(CGrafPtr port, const TextSettings* settings) {
  if (!IsValidPort(port)) return;
  port->text = *settings;
}

void DrawText(const void* text, std::int16_t first, std::int16_t count) {
  if (count <= 0) return;
  // `first` counts bytes, not letters.
  callProcedure<&GVProcs::text>(count, static_cast<const char*>(text) + first, unscaled, unscaled);
}

std::int16_t TextWidth(const void* text, std::int16_t first, std::int16_t count) {
  FontMetrics metrics;
  return count > 0 ? measure(count, static_cast<const char*>(text) + first, &metrics) : 0;
}

// --- Parts of lines

namespace {

// One line of text laid out with the current port's settings. It only views the caller's
// characters, which must outlive it. The members are initialized in the order of their
// declaration, so `text` has to stay in front of `line`, which is laid out from it. No address or
// a negative count makes an empty line.
struct PortLine {
  PortLine(const UniChar* text, std::int32_t count)
      : text(text, static_cast<std::size_t>(text ? std::max(count, 0) : 0)),
        size(currentPort()->text),
        line(layOut(this->text, LetterStyle(currentPort()->text))) {}

  std::size_t placeOf(std::int32_t offset) const {
    // Offsets from outside are pulled into the text: of 5 units, -3 becomes 0 and 9 becomes 5.
    return std::min(static_cast<std::size_t>(std::max(offset, 0)), text.size());
  }

  const std::u16string_view text;
  const LetterSize size;
  const std::shared_ptr<const LaidLine> line;
};

}  // namespace

bool UnicodeTextRunsToLeft(const UniChar* text, std::int32_t count) {
  return text && count > 0 && withoutExceptions([&] {
           return runsToLeft({text, static_cast<std::size_t>(count)});
         });
}

std::int16_t UnicodeTextWidth(const UniChar* text, std::int32_t count) {
  return withoutExceptionsOr<std::int16_t>(0, [&] {
    const PortLine port(text, count);
    // The pixels of a long line may not fit into the 16 bits of the result.
    return cut(port.size.pixelsAcross(port.line->width()));
  });
}

std::int32_t UnicodeTextPlace(const UniChar* text, std::int32_t count, std::int32_t offset) {
  return withoutExceptionsOr<std::int32_t>(0, [&] {
    const PortLine port(text, count);
    return port.size.pixelsAcross(placeIn(*port.line, port.placeOf(offset)));
  });
}

std::int32_t UnicodeTextOffset(const UniChar* text, std::int32_t count, std::int32_t place) {
  return withoutExceptionsOr<std::int32_t>(0, [&] {
    const PortLine port(text, count);
    // The way back from UnicodeTextPlace: the pixels become a length of the line first, since
    // offsetAt knows nothing of the text size.
    return static_cast<std::int32_t>(offsetAt(port.text, *port.line, port.size.lengthOf(place)));
  });
}

std::int32_t UnicodeLineEnd(const UniChar* text, std::int32_t count, std::int32_t first, std::int16_t width) {
  return withoutExceptionsOr<std::int32_t>(0, [&] {
    const PortLine port(text, count);
    return static_cast<std::int32_t>(
        endOfLine(port.text, *port.line, port.placeOf(first), port.size.lengthAcross(width)));
  });
}

void GetUnicodeTextRegion(const UniChar* text, std::int32_t count, std::int32_t first, std::int32_t end,
                          const Rect* line, RgnHandle region) {
  withoutExceptions(
      [&] {
        const PortLine port(text, count);
        SpanList shape;
        // A range of offsets can lie in several separate pieces of the line. Each becomes a
        // rectangle as high as `line`, measured from its left side, and the region is their union.
        // It is written only after all pieces are joined, so an exception before that leaves it as
        // it was.
        for (const auto& [from, to] : partsOf(*port.line, port.placeOf(first), port.placeOf(end))) {
          const Rect part{line->top, cut(line->left + port.size.pixelsAcross(from)), line->bottom,
                          cut(line->left + port.size.pixelsAcross(to))};
          combine(shape, SpanList(part), SetOperation::unite, shape);
        }
        setDrawingError(writeRegion(shape, region));
      },
      tellShortMemory);
}

// No bytes are measured; the call is made for the metrics alone, and the width is dropped.
void GetFontMetrics(FontMetrics* metrics) { measure(0, "", metrics); }

std::int16_t GetFNum(ConstStr255Param name) {
  static constexpr struct {
    std::string_view name;
    std::int16_t number;
  } fonts[] = {{"System", systemFont}, {"Application", applicationFont}, {"Legend", legendFont}};
  for (const auto& font : fonts) {
    // A Pascal string: its first byte is the length, and the characters follow. Names that are not
    // in the table give 0.
    if (isSameWithoutCase({reinterpret_cast<const char*>(name + 1), name[0]}, font.name)) return font.number;
  }
  return 0;
}
