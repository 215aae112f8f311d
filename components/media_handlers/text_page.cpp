#include "text_page.h"

#include <algorithm>

#include "host/cut.h"
#include "host/grevel/colors.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"

namespace {

int widthOf(std::u16string_view text) {
  return UnicodeTextWidth(text.data(), static_cast<std::int32_t>(text.size()));
}

void setText(const TextSettings& settings) {
  CGrafPtr port = nullptr;
  GetPort(&port);
  SetPortText(port, &settings);
}

bool hasLettersToTheLeft(std::u16string_view text) {
  return std::ranges::any_of(
      text, [](char16_t c) { return (c >= 0x590 && c < 0x900) || (c >= 0xFB1D && c < 0xFF00); });
}

int brightnessOf(const RGBColor& color) { return (3 * color.red + 6 * color.green + color.blue) / 10; }

// Bright letters cannot be read on a bright mark.
RGBColor inkOn(const RGBColor& mark, const RGBColor& color) {
  constexpr int bright = 0x8000;
  return brightnessOf(mark) > bright && brightnessOf(color) > bright ? RGBColor{} : color;
}

}  // namespace

TextPage::TextPage(std::u16string_view text, const TextLook& look, const std::vector<TextStyle>& styles,
                   const TextMark& mark, Point trackSize)
    : text_(text),
      description_(look.description),
      mark_(mark),
      fineness_(std::clamp(16000 / std::max<int>({trackSize.h, trackSize.v, 1}), 1, 16)),
      frame_{0, 0, cut(trackSize.v * fineness_), cut(trackSize.h * fineness_)},
      settings_{description_.font, description_.face,
                cut((description_.fontSize > 0 ? +description_.fontSize : 12) * fineness_), 1} {
  const Rect box = description_.box;
  box_ = {cut(box.top * fineness_), cut(box.left * fineness_), cut(box.bottom * fineness_),
          cut(box.right * fineness_)};
  if (EmptyRect(&box_)) box_ = frame_;
  setText(settings_);
  GetFontMetrics(&metrics_);
  lineHeight_ = description_.lineHeight > 0 ? description_.lineHeight * fineness_
                                            : metrics_.ascent + metrics_.descent + metrics_.leading;
  const auto lines = breakLines(styles);
  const int free = box_.bottom - box_.top - static_cast<int>(lines.size()) * lineHeight_;
  int top = box_.top + (free <= 0 || look.vertical == 0 ? 0 : look.vertical < 0 ? free : free / 2);
  for (const auto& [first, end] : lines) {
    if (top >= box_.bottom) break;
    addLine(first, end, styles, top);
    top += std::max(lineHeight_, 1);
  }
}

std::vector<std::pair<std::size_t, std::size_t>> TextPage::breakLines(
    const std::vector<TextStyle>& styles) const {
  // Bold letters are the widest.
  TextSettings widest = settings_;
  for (const TextStyle& style : styles) widest.face |= style.face & boldFace;
  setText(widest);
  std::vector<std::pair<std::size_t, std::size_t>> lines;
  for (std::size_t first = 0; first < text_.size();) {
    const std::u16string_view paragraph =
        text_.substr(first, std::min(text_.find_first_of(u"\r\n", first), text_.size()) - first);
    const auto count = static_cast<std::int32_t>(paragraph.size());
    std::int32_t start = 0;
    do {
      const std::int32_t next = UnicodeLineEnd(paragraph.data(), count, start, cut(box_.right - box_.left));
      std::size_t end = first + static_cast<std::size_t>(next);
      while (end > first + static_cast<std::size_t>(start) && text_[end - 1] == ' ') --end;
      lines.emplace_back(first + static_cast<std::size_t>(start), end);
      if (next <= start) break;  // memory is short
      start = next;
    } while (start < count);
    // What ended the line is not shown.
    first += paragraph.size();
    first += text_.substr(first, 2) == u"\r\n" ? 2 : 1;
  }
  return lines;
}

void TextPage::addLine(std::size_t first, std::size_t end, const std::vector<TextStyle>& styles, int top) {
  const std::size_t firstRun = runs_.size();
  int width = 0;
  const auto add = [&](std::size_t from, std::size_t to, std::uint8_t face, const RGBColor& color) {
    if (from >= to) return;
    const auto offset = [&](std::int16_t character) {
      return static_cast<std::int16_t>(std::clamp<std::int64_t>(character - static_cast<std::int64_t>(from),
                                                                0, static_cast<std::int64_t>(to - from)));
    };
    Run run{text_.substr(from, to - from),
            offset(mark_.first),
            offset(mark_.end),
            settings_,
            color,
            top,
            width,
            0};
    run.settings.face = face;
    setText(run.settings);
    run.width = widthOf(run.text);
    width += run.width;
    runs_.push_back(run);
  };
  std::size_t place = first;
  for (const TextStyle& style : styles) {
    std::size_t from = std::clamp(style.first, place, end), to = std::clamp(style.end, from, end);
    if (from == to) continue;
    // Parts of a line that runs to the left as well do not simply follow each other.
    if (hasLettersToTheLeft(text_.substr(first, end - first))) {
      from = place;
      to = end;
    }
    add(place, from, settings_.face, description_.color);
    add(from, to, style.face, style.color);
    place = to;
  }
  add(place, end, settings_.face, description_.color);

  const int room = box_.right - box_.left - width;
  int left = box_.left;
  if (description_.alignment == alignTextCenter) left += room / 2;
  if (description_.alignment == alignTextRight) left += room;
  for (std::size_t i = firstRun; i < runs_.size(); ++i) runs_[i].left += left;
  // Accents and slanted letters go further.
  const int margin = settings_.size / 3;
  const Rect covered{cut(top - margin), cut(left - margin), cut(top + lineHeight_ + margin),
                     cut(left + width + margin)};
  UnionRect(&covered_, &covered, &covered_);
}

void TextPage::draw(const Rect& track) const {
  for (const Run& run : runs_) {
    setText(run.settings);
    RGBForeColor(&run.color);
    drawLetters(run, track);
    if (run.firstMarked < run.endMarked) drawMark(run, track);
  }
}

void TextPage::drawLetters(const Run& run, const Rect& track) const {
  Point place{cut(run.top + metrics_.ascent), cut(run.left)};
  MapPt(&place, &frame_, &track);
  MoveTo(place.h, place.v);
  DrawScaledUnicodeText(run.text.data(), static_cast<std::int32_t>(run.text.size()),
                        {cut(track.bottom - track.top), cut(track.right - track.left)},
                        {frame_.bottom, frame_.right});
}

void TextPage::drawMark(const Run& run, const Rect& track) const {
  const OwnedRgn marked(NewRgn());
  const SavedClip saved;
  if (!marked || !saved) return;
  const Rect place{cut(run.top), cut(run.left), cut(run.top + lineHeight_), cut(run.left)};
  GetUnicodeTextRegion(run.text.data(), static_cast<std::int32_t>(run.text.size()), run.firstMarked,
                       run.endMarked, &place, marked.get());
  MapRgn(marked.get(), &frame_, &track);
  RGBForeColor(&mark_.color);
  PaintRgn(marked.get());
  CGrafPtr port = nullptr;
  GetPort(&port);
  SetPortClipRgn(port, marked.get());
  const RGBColor ink = inkOn(mark_.color, run.color);
  RGBForeColor(&ink);
  drawLetters(run, track);
}
