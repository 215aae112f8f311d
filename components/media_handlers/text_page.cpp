/*
 * Breaks a text into lines and runs of equal look once, in the constructor, and then draws them
 * into whatever rectangle the track has. Layout happens in units of frame_, which is the track
 * enlarged by fineness_; drawing maps these to the target. layOutLines asks endOfLine where to
 * break and layOutLine for the horizontal places, and the constructor adds the vertical ones and
 * gathers the runs. Measuring and drawing depend on the text settings of the current port, so
 * setText has to come before them. Runs are views into the text, and description and mark are kept
 * by reference, so these must outlive the page.
 */
#include "text_page.h"

#include <algorithm>

#include "host/cut.h"
#include "host/grevel/colors.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "host/grevel/text_direction.h"

namespace {

int widthOf(std::u16string_view text) {
  return UnicodeTextWidth(text.data(), static_cast<std::int32_t>(text.size()));
}

void setText(const TextSettings& settings) {
  CGrafPtr port = nullptr;
  GetPort(&port);
  SetPortText(port, &settings);
}

// The two ranges take in the Hebrew and Arabic blocks and their presentation forms.
bool hasLettersToTheLeft(std::u16string_view text) {
  return std::ranges::any_of(
      text, [](char16_t c) { return (c >= 0x590 && c < 0x900) || (c >= 0xFB1D && c < 0xFF00); });
}

// Direction is found from the letters in settingsIn, so a face that comes with the text must not
// bring its own.
std::uint8_t withoutDirection(std::uint8_t face) { return face & ~runsToLeftFace; }

std::u16string_view withoutBlanks(std::u16string_view line) {
  // In a line of nothing but blanks the search gives npos, and npos + 1 wraps to 0, which leaves
  // an empty line.
  return line.substr(0, line.find_last_not_of(u' ') + 1);
}

int brightnessOf(const RGBColor& color) { return (3 * color.red + 6 * color.green + color.blue) / 10; }

// Bright letters cannot be read on a bright mark.
RGBColor inkOn(const RGBColor& mark, const RGBColor& color) {
  constexpr int bright = 0x8000;
  return brightnessOf(mark) > bright && brightnessOf(color) > bright ? RGBColor{} : color;
}

}  // namespace

// fineness_ is as large as the coordinates allow: a track 320 wide would give 50 and gets 16, so
// its frame is 5120 wide; one 1920 wide gets 8, and 15360. The members initialized after it depend
// on it, so their order in the class matters.
TextPage::TextPage(std::u16string_view text, const TextLook& look, const std::vector<TextStyle>& styles,
                   const TextMark& mark, Point trackSize)
    : text_(text),
      description_(look.description),
      mark_(mark),
      fineness_(std::clamp(16000 / std::max<int>({trackSize.h, trackSize.v, 1}), 1, 16)),
      frame_{0, 0, cut(trackSize.v * fineness_), cut(trackSize.h * fineness_)},
      settings_{description_.font, withoutDirection(description_.face),
                cut((description_.fontSize > 0 ? +description_.fontSize : 12) * fineness_), 1} {
  const Rect box = description_.box;
  box_ = {cut(box.top * fineness_), cut(box.left * fineness_), cut(box.bottom * fineness_),
          cut(box.right * fineness_)};
  if (EmptyRect(&box_)) box_ = frame_;
  setText(settings_);
  GetFontMetrics(&metrics_);
  lineHeight_ = description_.lineHeight > 0 ? description_.lineHeight * fineness_
                                            : metrics_.ascent + metrics_.descent + metrics_.leading;
  int free = 0;
  std::vector<Line> lines = layOutLines(styles, &free);
  const auto isLarge = [&](const TextStyle& style) { return sizeOf(style) > settings_.size; };
  // When the lines need more room than the box has and some letters are larger than usual, the
  // text is laid out again with size 0 in the styles, which sizeOf takes as the usual size. Faces
  // and colours stay.
  if (free < 0 && std::ranges::any_of(styles, isLarge)) {
    Styles usual = styles;
    for (TextStyle& style : usual) style.size = 0;
    lines = layOutLines(usual, &free);
  }
  int top = box_.top + (free <= 0 || look.vertical == 0 ? 0 : look.vertical < 0 ? free : free / 2);
  for (Line& line : lines) {
    const int height = line.front().height;
    for (Run& run : line) {
      run.top = top;
      // Accents and slanted letters go further.
      const int margin = run.settings.size / 3;
      const Rect covered{cut(top - margin), cut(run.left - margin), cut(top + height + margin),
                         cut(run.left + run.width + margin)};
      // renderText cuts its picture down to this area when the background is left out and no matte
      // is set.
      UnionRect(&covered_, &covered, &covered_);
      runs_.push_back(run);
    }
    top += height;
  }
}

// As many as are seen. `free`: the room that is left; below 0 when they need more than there is.
std::vector<TextPage::Line> TextPage::layOutLines(const Styles& styles, int* free) const {
  std::vector<Line> lines;
  *free = box_.bottom - box_.top;
  for (std::size_t first = 0; first < text_.size() && *free > 0;) {
    const std::u16string_view paragraph =
        text_.substr(first, std::min(text_.find_first_of(u"\r\n", first), text_.size()) - first);
    std::size_t start = 0;
    // The body runs once even for an empty paragraph, so that an empty line takes up its height.
    do {
      const std::size_t next = endOfLine(paragraph, start, styles);
      // Blanks at the end are dropped before measuring, or they would shift centred and
      // right-aligned lines.
      lines.push_back(layOutLine(withoutBlanks(paragraph.substr(start, next - start)), styles));
      *free -= lines.back().front().height;
      if (next <= start) break;  // memory is short
      start = next;
    } while (start < paragraph.size() && *free > 0);
    // What ended the line is not shown.
    first += paragraph.size();
    // A return with a line feed is one end of line: in "a\r\nb" the next paragraph starts at 3,
    // not at an empty line between. Behind the last paragraph the 1 moves past the end and stops
    // the loop.
    first += text_.substr(first, 2) == u"\r\n" ? 2 : 1;
  }
  return lines;
}

// Lines are broken as if all letters looked alike, with less room until what they really take fits.
std::size_t TextPage::endOfLine(std::u16string_view paragraph, std::size_t start,
                                const Styles& styles) const {
  const int whole = box_.right - box_.left;
  int smallest = settings_.size;
  for (const TextStyle& style : styles) smallest = std::min<int>(smallest, sizeOf(style));
  // Starts with the room the line would need if its letters were of the smallest size: 1000 units
  // with usual letters of 192 and smallest of 96 give 2000. Later rounds only make it less.
  int room = cut(std::int64_t{whole} * settings_.size / std::max(smallest, 1));
  for (std::size_t last = 0;;) {
    // Needed in each round, since runsOf leaves the settings of its last run in the port.
    setText(settings_);
    const auto next = static_cast<std::size_t>(
        UnicodeLineEnd(paragraph.data(), static_cast<std::int32_t>(paragraph.size()),
                       static_cast<std::int32_t>(start), static_cast<std::int16_t>(room)));
    if (styles.empty() || next == last) return next;  // a line has one letter at least
    last = next;
    const std::u16string_view line = withoutBlanks(paragraph.substr(start, next - start));
    const int alike = widthOf(line);
    int width = 0;
    for (const Run& run : runsOf(line, styles)) width += run.width;
    if (width <= whole) return next;
    // Shrinks in proportion, but at least to below the present line, so that the next try cannot
    // take as much. With 1000 units, a room of 2000, 1900 if alike and 1250 in truth, the next
    // room is 1600.
    room = std::min(alike - 1, static_cast<int>(std::int64_t{room} * whole / width));
  }
}

// The part must be a view into text_, as its place is worked out from the pointers. Direction is
// judged from the beginning of the paragraph, so a continued line keeps the direction of the lines
// before it.
TextSettings TextPage::settingsIn(std::u16string_view part) const {
  const auto start = static_cast<std::size_t>(part.data() - text_.data());
  const std::size_t before = start > 0 ? text_.find_last_of(u"\r\n", start - 1) : text_.npos,
                    first = before == text_.npos ? 0 : before + 1;
  TextSettings settings = settings_;
  if (UnicodeTextRunsToLeft(text_.data() + first, static_cast<std::int32_t>(start + part.size() - first)))
    settings.face |= runsToLeftFace;
  return settings;
}

std::int16_t TextPage::sizeOf(const TextStyle& style) const {
  return style.size > 0 ? cut(style.size * fineness_) : settings_.size;
}

// As they are read.
TextPage::Line TextPage::runsOf(std::u16string_view part, const Styles& styles) const {
  Line runs;
  const auto start = static_cast<std::size_t>(part.data() - text_.data()), end = start + part.size();
  const auto addPart = [&](std::size_t from, std::size_t to, const TextSettings& settings,
                           const RGBColor& color) {
    if (from >= to) return;
    // Turns a place in the text into one in the run, held within its ends. A mark from 3 to 8
    // covers 0 to 3 of a run from 5 to 12, and becomes empty in a run from 10 on.
    const auto offset = [&](std::int16_t character) {
      return static_cast<std::int16_t>(std::clamp<std::int64_t>(character - static_cast<std::int64_t>(from),
                                                                0, static_cast<std::int64_t>(to - from)));
    };
    const std::u16string_view text = text_.substr(from, to - from);
    setText(settings);
    runs.push_back(
        {text, offset(mark_.first), offset(mark_.end), settings, color, 0, widthOf(text), 0, 0, 0});
  };
  const TextSettings usual = settingsIn(part);
  const bool runsToLeft = hasLettersToTheLeft(part);
  const auto add = [&](std::size_t from, std::size_t to, const TextSettings& settings,
                       const RGBColor& color) {
    // On which side of its word a blank lies depends on the words beside it.
    const std::size_t word = runsToLeft ? std::min(text_.find_first_not_of(u' ', from), to) : from,
                      behind = runsToLeft ? word + withoutBlanks(text_.substr(word, to - word)).size() : to;
    // Where no letters run to the left, the first and third parts are empty and addPart drops
    // them.
    addPart(from, word, settings, color);
    addPart(word, behind, settings, color);
    addPart(behind, to, settings, color);
  };
  std::size_t place = start;
  for (const TextStyle& style : styles) {
    // Clamping to what is already covered keeps runs from overlapping: where two styles meet, the
    // earlier one in the list wins, and a style that crosses an end of the part is cut there.
    const std::size_t from = std::clamp(style.first, place, end), to = std::clamp(style.end, from, end);
    if (from == to) continue;
    add(place, from, usual, description_.color);
    TextSettings own = usual;
    own.face = withoutDirection(style.face) | (usual.face & runsToLeftFace);
    own.size = sizeOf(style);
    add(from, to, own, style.color);
    place = to;
  }
  add(place, end, usual, description_.color);
  return runs;
}

// At least one run, of no letters in an empty line.
TextPage::Line TextPage::layOutLine(std::u16string_view line, const Styles& styles) const {
  Line runs = runsOf(line, styles);
  if (runs.empty()) runs.push_back({line, 0, 0, settings_, description_.color, 0, 0, 0, 0, 0});
  if (runs.size() > 1 && hasLettersToTheLeft(line)) {
    // The parts do not simply follow each other.
    setText(settingsIn(line));
    // Adds the places of the first and last letter, which is twice the middle of the run, so the
    // order comes out the same whichever way its letters run. Places 4 and 6 give 10 and sort
    // behind 1 and 3, which give 4.
    const auto placeOf = [&](const Run& run) {
      const auto place = [&](const char16_t* letter) {
        return UnicodeTextPlace(line.data(), static_cast<std::int32_t>(line.size()),
                                static_cast<std::int32_t>(letter - line.data()));
      };
      return place(&run.text.front()) + place(&run.text.back());
    };
    std::ranges::stable_sort(runs, {}, placeOf);
  }
  int width = 0, ascent = 0, height = 0;
  for (Run& run : runs) {
    run.left = width;
    width += run.width;
    FontMetrics metrics = metrics_;
    // The line height of the description holds for the usual size; runs of another size count with
    // their own metrics. The largest ascent becomes the common baseline.
    const bool isUsual = run.settings.size == settings_.size;
    setText(run.settings);
    if (!isUsual) GetFontMetrics(&metrics);
    ascent = std::max<int>(ascent, metrics.ascent);
    height = std::max(height, isUsual ? lineHeight_ : metrics.ascent + metrics.descent + metrics.leading);
  }
  const int room = box_.right - box_.left - width;
  int left = box_.left;
  if (description_.alignment == alignTextCenter) left += room / 2;
  if (description_.alignment == alignTextRight) left += room;
  for (Run& run : runs) {
    run.left += left;
    run.ascent = ascent;
    // At least 1, so that every line uses up some of the room in layOutLines.
    run.height = std::max(height, 1);
  }
  return runs;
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
  Point place{cut(run.top + run.ascent), cut(run.left)};
  MapPt(&place, &frame_, &track);
  MoveTo(place.h, place.v);
  // The letters keep the size they were laid out with and are scaled from frame to track: with a
  // frame 5120 wide and a track drawn 640 wide, letters of 192 come out at 24. The caller sets the
  // colour.
  DrawScaledUnicodeText(run.text.data(), static_cast<std::int32_t>(run.text.size()),
                        {cut(track.bottom - track.top), cut(track.right - track.left)},
                        {frame_.bottom, frame_.right});
}

void TextPage::drawMark(const Run& run, const Rect& track) const {
  const OwnedRgn marked(NewRgn());
  const SavedClip saved;
  if (!marked || !saved) return;
  const Rect place{cut(run.top), cut(run.left), cut(run.top + run.height), cut(run.left)};
  GetUnicodeTextRegion(run.text.data(), static_cast<std::int32_t>(run.text.size()), run.firstMarked,
                       run.endMarked, &place, marked.get());
  // The region is made in units of the frame and has to be mapped before it can be painted on the
  // track.
  MapRgn(marked.get(), &frame_, &track);
  RGBForeColor(&mark_.color);
  PaintRgn(marked.get());
  CGrafPtr port = nullptr;
  GetPort(&port);
  // The mark has been painted over the letters, so they are drawn once more in a readable ink. The
  // clip keeps this second drawing inside the mark; SavedClip puts the old one back on return.
  SetPortClipRgn(port, marked.get());
  const RGBColor ink = inkOn(mark_.color, run.color);
  RGBForeColor(&ink);
  drawLetters(run, track);
}
