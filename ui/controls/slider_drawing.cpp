/*
 * Draws a slider into its window: title, track, ticks, their labels and a balloon with the current
 * value. drawSlider puts the title straight into the window, lets drawParts draw the rest into an
 * offscreen world, and show copies that to the window, mirrored when the slider is upside down.
 * Texts come from textFor, which writes a number and lets a stored label replace it. The label
 * bytes, the world and the number of ticks drawn stay in the control's data between calls. The
 * text measurements depend on the font of the current port, so that has to be set before balloon
 * or labels are laid out.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "foundation/resource_file.h"
#include "host/drop_error.h"
#include "host/grevel/screen_pixels.h"
#include "host/handle_contents.h"
#include "host/memory.h"
#include "host/text.h"
#include "kinemo/dialog_items.h"
#include "ui/controls/slider.h"

namespace {

// --- The text of a value

constexpr std::int16_t labelStrings = -19069, firstLabel = 3;
// 32 bits wide because makeLabels writes it as the first four bytes of the label data. Behind it
// come, for each label, a 32-bit value and a Pascal string.
constexpr std::int32_t labelCount = 5;

// 64 bits, since a range over the whole of std::int32_t is 4294967295 long.
std::int64_t rangeOf(const SliderCall& slider) {
  return std::int64_t{GetExtendedControlMax(slider.control)} - GetExtendedControlMin(slider.control);
}

// A number for the range and where it begins.
std::uint32_t markOf(const SliderCall& slider) {
  // Ranges of equal length that begin elsewhere must differ: 0 to 100 gives 100, 10 to 110 gives
  // 100 + 10 * factor. The factor is odd, so with wrapping 32-bit arithmetic two minimums cannot
  // meet in one mark.
  constexpr std::uint32_t factor = 0x9E3779B1;
  return static_cast<std::uint32_t>(rangeOf(slider)) +
         factor * static_cast<std::uint32_t>(GetExtendedControlMin(slider.control));
}

// Names for the ends of the range and what lies evenly between them. The range itself follows them.
void makeLabels(const SliderCall& slider) {
  const std::int64_t range = rangeOf(slider), minimum = GetExtendedControlMin(slider.control);
  std::string bytes(reinterpret_cast<const char*>(&labelCount), sizeof labelCount);
  for (std::int16_t i = 0; i < labelCount; ++i) {
    // For 0 to 255 the five values are 0, 63, 127, 191 and 255. textFor truncates in the same way
    // when it looks for them, so both roundings have to change together.
    const auto value = static_cast<std::int32_t>(minimum + i * range / (labelCount - 1));
    // Cleared first, so that a lookup that fails and writes nothing leaves an empty name, which
    // findLabel passes over.
    Str255 name{};
    dropError("without its text the mark is there too",
              KMGetDorvikIndString_priv(labelStrings, static_cast<std::int16_t>(firstLabel + i), 0, name));
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
    bytes.append(reinterpret_cast<const char*>(name), std::size_t{name[0]} + 1);
  }
  // These four bytes at the end tell needsLabels which range the labels were made for.
  const std::uint32_t madeFor = markOf(slider);
  bytes.append(reinterpret_cast<const char*>(&madeFor), sizeof madeFor);
  // The field is null before the new handle is made, so a failed allocation does not leave a
  // disposed handle in it.
  if (slider.data->labels) QRMemDisposeHandle(std::exchange(slider.data->labels, nullptr));
  QRMemPtrToHand(bytes.data(), &slider.data->labels, static_cast<Size>(bytes.size()));
}

// Calls a function with each value and its text, until it answers true. Answers what follows the labels.
template <typename Function>
std::string_view forEachLabel(std::string_view bytes, Function isEnough) {
  // The count is skipped, not read; the length of the data ends the loop.
  bytes.remove_prefix(std::min(sizeof labelCount, bytes.size()));
  // An entry takes at least five bytes, a value and a length byte. The four bytes of the mark are
  // therefore left over and end the loop.
  for (std::int32_t value = 0; bytes.size() > sizeof value;) {
    std::memcpy(&value, bytes.data(), sizeof value);
    bytes.remove_prefix(sizeof value);
    // The text keeps its length byte. A length that points beyond the data is cut by substr.
    const std::string_view text = bytes.substr(0, static_cast<std::uint8_t>(bytes[0]) + 1u);
    // After an early end the answer still begins with the text just found, so the answer is a
    // proper rest just when the function stays false throughout, as in needsLabels.
    if (isEnough(value, text)) break;
    bytes.remove_prefix(text.size());
  }
  return bytes;
}

// A view owns nothing: it must not be used after makeLabels has replaced the handle.
std::string_view labelsOf(const DialogControlData& data) { return bytesIn(data.labels); }

// True when there are no labels yet, or when the library's own were made for another range. Labels
// without exactly four bytes behind them are left as they are.
bool needsLabels(const SliderCall& slider) {
  const std::string_view all = labelsOf(*slider.data);
  if (all.empty()) return true;
  const std::string_view rest = forEachLabel(all, [](std::int32_t, std::string_view) { return false; });
  std::uint32_t madeFor = 0;
  if (rest.size() != sizeof madeFor) return false;  // a client's own
  std::memcpy(&madeFor, rest.data(), sizeof madeFor);
  return madeFor != markOf(slider);
}

// False: the value has no name.
bool findLabel(const DialogControlData& data, std::int32_t value, Str255 text) {
  bool isFound = false;
  forEachLabel(labelsOf(data), [&](std::int32_t labelled, std::string_view name) {
    // A size of 1 is a length byte alone, an empty name. The search then goes on, and without a
    // match `text` keeps the number that textFor wrote.
    isFound = labelled == value && name.size() > 1;
    if (isFound) std::memcpy(text, name.data(), name.size());
    return isFound;
  });
  return isFound;
}

struct ValueText {
  Str255 text;
  bool isLabel;
  std::int32_t value;  // that the label stands for
};

// Writes the number first, as fixed, percentage or plain, and then looks for a label that replaces
// it. Labels are remade here on demand, so a changed range is noticed at the next text.
ValueText textFor(const SliderCall& slider, std::int32_t value) {
  DialogControlData& data = *slider.data;
  const std::int32_t minimum = GetExtendedControlMin(slider.control),
                     maximum = GetExtendedControlMax(slider.control);
  if (data.showsPercent && data.hasTickLabels && needsLabels(slider)) makeLabels(slider);
  ValueText result{{}, false, value};
  // Computed as double, because the difference of two 32-bit ends can overflow.
  const double range = double{1} * maximum - minimum, scale = data.highPercent - data.lowPercent;
  // The value is in 65536ths: 98304 is written as 1.5. This goes before percentages. A range of 0
  // falls through to the plain number, which avoids a division by zero.
  if (data.isFixed) {
    kmConvertDoubleToString(value / 65536.0, result.text, static_cast<std::int16_t>(data.fractionDigits));
  } else if (data.showsPercent && range != 0) {
    // With 0 to 100 percent over 0 to 255, the value 128 gives 50.196 + 0.5, truncated to 50.
    const double percent = std::trunc(data.lowPercent + scale * (double{1} * value - minimum) / range + 0.5);
    NumToString(static_cast<std::int32_t>(percent), result.text);
    // In a long range, values that share a percentage share its name too.
    if (scale != 0 && range > std::abs(scale)) {
      // Goes back from the percentage to the value that makeLabels would have used: 127 and 128
      // both show 50 percent, and 255 * 50 / 100 truncates to 127, the middle label.
      const double labelled = minimum + std::trunc(range * (percent - data.lowPercent) / scale);
      result.value =
          static_cast<std::int32_t>(std::max<double>(std::min<double>(labelled, maximum), minimum));
    }
  } else {
    NumToString(value, result.text);
  }
  result.isLabel = findLabel(data, result.value, result.text);
  return result;
}

// Creation can fail, so callers test the string before they use it.
Owned<MRStringRef> stringOf(ConstStr255Param text) {
  return Owned(MRStringCreateWithPString(nullptr, text, encodingRoman));
}

// Measures in the same theme font that drawValueText draws with; a string that cannot be made
// counts as 0 wide.
int widthOf(ConstStr255Param text) {
  Point size{};
  const Owned<MRStringRef> string = stringOf(text);
  if (string) GetThemeTextDimensions(string, themeSmallSystemFont, themeActive, false, &size, nullptr);
  return size.h;
}

// Under the track, around the value's place, and inside of the control.
void drawValueText(const SliderCall& slider, std::int32_t value) {
  FontMetrics font;
  GetFontMetrics(&font);
  const ValueText shown = textFor(slider, value);
  const int width = widthOf(shown.text);
  const bool isNegativeNumber = !shown.isLabel && shown.text[0] > 0 && shown.text[1] == '-';
  // A number is centred by its digits, not its minus sign. If "-50" is 20 wide and the sign 6, the
  // text begins 13 left of the place instead of 9.
  int left = slider.placeOf(value) -
             (isNegativeNumber ? widthOf(ConstStr255Param("\1-")) / 2 + width / 2 : width / 2 - 1);
  // The left limit is applied last, so a text wider than the track begins at its left edge.
  left = std::max(std::min(left, slider.track.right - width), +slider.track.left);
  // This follows the limits, so it also moves the end labels inward where those limits have just
  // put them.
  if (shown.isLabel && shown.value == GetExtendedControlMin(slider.control)) left += 4;
  if (shown.isLabel && shown.value == GetExtendedControlMax(slider.control)) left -= 3;
  // The top of the letters lies at least 26 below the top of the track, under labelsBelowTrack, so
  // show can move the labels without cutting them.
  MoveTo(asPlace(left), asPlace(slider.track.top + font.ascent + font.leading + 21 + 5));
  if (const Owned<MRStringRef> string = stringOf(shown.text)) {
    DrawThemeText(string, themeSmallSystemFont, isDimmed(slider.control) ? themeInactive : themeActive);
  }
}

// --- Ticks

struct Ticks {
  std::int32_t count, minimum;
  std::int64_t range;
  std::int32_t value(std::int32_t i) const {
    // The product is 64 bits wide. The last tick falls exactly on the maximum, and a single one on
    // the minimum without a division by zero.
    return static_cast<std::int32_t>(minimum + (count > 1 ? i * range / (count - 1) : 0));
  }
};

// So many that their labels find room: 0 or at least 2.
std::int32_t fittingTicks(const SliderCall& slider, Ticks ticks) {
  const int width = slider.track.right - slider.track.left;
  int sum = 0, widest = 0, lastSum = 0;
  // Tries ever fewer ticks and measures the labels anew each time, since other counts stand at
  // other values.
  for (; ticks.count > 1; --ticks.count) {
    sum = widest = 0;
    for (std::int32_t i = 0; i < ticks.count; ++i) {
      const int each = widthOf(textFor(slider, ticks.value(i)).text);
      sum += each;
      widest = std::max(widest, each);
    }
    // In a track 224 wide, labels may take 200 together. Five ticks leave 40 for each, so one
    // label of 45 makes the loop try four, with 50 each.
    const bool isTooMuch = sum > width - 24, isTooWide = widest > (width - 24) / ticks.count;
    if (!isTooMuch && !isTooWide) return ticks.count;
    lastSum = isTooMuch ? sum : 2 * (width - 28);
  }
  // Not even two passed the even division. Both ends may still be kept by a looser rule: with
  // width 128, margin 10 and a widest label of 70, 2 * 60 - 23 = 97 is below 100.
  const bool endsFit = 2 * (widest - slider.data->margin) - 23 < width - 28;
  return endsFit && lastSum > width - 28 ? 2 : 0;
}

void drawTicks(const SliderCall& slider) {
  DialogControlData& data = *slider.data;
  // Set before the early return, so that the field is right without ticks too; the end of the
  // function replaces it with the count that was drawn.
  data.drawnTickCount = data.tickCount;
  if (data.tickCount <= 1) return;
  // More than there are pixels cannot be told apart.
  const std::int32_t most = std::max(2, slider.track.right - slider.track.left);
  const std::int32_t minimum = GetExtendedControlMin(slider.control);
  Ticks ticks{std::min(data.tickCount, most), minimum,
              std::int64_t{GetExtendedControlMax(slider.control)} - minimum};
  if (data.hasTickLabels && !data.showsPercent) ticks.count = fittingTicks(slider, ticks);
  const int top = slider.track.top;
  for (std::int32_t i = 0; i < ticks.count; ++i) {
    const std::int32_t value = ticks.value(i);
    const std::int16_t place = slider.placeOf(value);
    // Two pixels wide, and it ends at 23, where labelsBelowTrack begins: the mark is mirrored with
    // the track, the labels are not.
    const Rect mark{asPlace(top + 19), place, asPlace(top + 23), asPlace(place + 2)};
    DrawThemeTickMark(&mark, isDimmed(slider.control) ? themeInactive : themeActive);
    if (data.hasTickLabels) drawValueText(slider, value);
  }
  data.drawnTickCount = ticks.count;
}

// --- Through an offscreen world, so that nothing flickers

std::int16_t screenDepth() { return (*(*GetMainDevice())->pixMap)->pixelSize; }

// NULL: there is no memory for one, and drawing goes to the window.
GWorldPtr offscreenOf(const SliderCall& slider) {
  // A reference to the field, so that a new world is kept for the next drawing and a disposed one
  // is forgotten at once.
  GWorldPtr& world = slider.data->offscreen;
  if (world) {
    Rect bounds;
    GetPortBounds(world, &bounds);
    if (EqualRect(&bounds, &slider.track) && (*GetPortPixMap(world))->pixelSize == screenDepth())
      return world;
    DisposeGWorld(std::exchange(world, nullptr));
  }
  constexpr std::uint32_t temporaryMemory = 4;
  // The world has the bounds of the track in window coordinates. The same drawing code thus works
  // in either port without an offset.
  if (NewGWorld(&world, screenDepth(), &slider.track, nullptr, nullptr, temporaryMemory) == noErr)
    GiveFinePixels(world);
  return world;
}

void copy(CGrafPtr from, CGrafPtr to, const Rect& source, const Rect& target) {
  CopyBits(*GetPortPixMap(from), *GetPortPixMap(to), &source, &target, copyMode, nullptr);
}

// Copies one row at a time in reverse order. Rows 10 to 12 with `top` 10 land on 12, 11 and 10.
void copyUpsideDown(CGrafPtr from, CGrafPtr to, const Rect& source, int top) {
  for (std::int16_t row = source.top; row < source.bottom; ++row) {
    const int target = top + source.bottom - 1 - row;
    copy(from, to, {row, source.left, asPlace(row + 1), source.right},
         {asPlace(target), source.left, asPlace(target + 1), source.right});
  }
}

void show(const SliderCall& slider, GWorldPtr world) {
  const CGrafPtr window = slider.port.port();
  SetPort(window);
  // CopyBits tints what it copies with the port's colours; black on white leaves the pixels as
  // they are.
  ForeColor(blackColor);
  BackColor(whiteColor);
  const Rect& track = slider.track;
  if (!slider.data->isUpsideDown) {
    copy(world, window, track, track);
    return;
  }
  const bool hasTicks = slider.data->tickCount > 1, hasLabels = hasTicks && slider.data->hasTickLabels;
  // Letters must not be mirrored. For a track from 0 to 40 with labels, rows 23 to 39 move upright
  // to 0, and rows 0 to 22 follow mirrored from 17, so that row 0 ends at 39.
  const std::int16_t labelsTop = asPlace(std::min<int>(track.top + labelsBelowTrack, track.bottom));
  int top = track.top;
  if (hasLabels) {
    const std::int16_t height = asPlace(track.bottom - labelsTop);
    copy(world, window, {labelsTop, track.left, track.bottom, track.right},
         {track.top, track.left, asPlace(track.top + height), track.right});
    top += height;
  }
  copyUpsideDown(world, window, {track.top, track.left, labelsTop, track.right}, top);
}

// Draws into whichever port is current; drawSlider chooses it. Without memory for the two regions
// nothing is drawn.
void drawParts(const SliderCall& slider, bool showBalloon) {
  const OwnedRgn balloon{NewRgn()}, rest{NewRgn()};
  if (!balloon || !rest) return;
  RGBColor background;
  if (GetWindowBackground(GetControlOwner(slider.control), &background) == noErr) RGBBackColor(&background);
  // Must come before makeBalloon and the value text, which both read the metrics of the current
  // font.
  slider.useValueFont();
  if (showBalloon) makeBalloon(slider, balloon.get());
  RectRgn(rest.get(), &slider.track);
  // The balloon's area is left out here and erased just before it is filled, which spares it a
  // blank moment when drawing goes straight to the window.
  DiffRgn(rest.get(), balloon.get(), rest.get());
  EraseRgn(rest.get());
  const ThemeTrackDrawInfo info = slider.trackInfo();
  DrawThemeTrack(&info);
  drawTicks(slider);
  if (!showBalloon) return;
  // Comes after the ticks, because the balloon covers those that lie beneath it.
  EraseRgn(balloon.get());
  FrameRgn(balloon.get());
  drawValueText(slider, GetExtendedControlValue(slider.control));
}

}  // namespace

// The value font must already be set in the current port, and `region` must exist. Near an end of
// the track the box is shifted inward while the tip stays at the value's place.
void makeBalloon(const SliderCall& slider, RgnHandle region) {
  FontMetrics font;
  GetFontMetrics(&font);
  const std::int32_t value = GetExtendedControlValue(slider.control);
  const int tipWidth = font.descent, x = slider.placeOf(value);
  // The lower limit keeps a short text from making the box narrower than its tip. With a descent
  // of 3 and a text 17 wide, half is 10 and the box 26 wide.
  const int half = std::max((widthOf(textFor(slider, value).text) + tipWidth) / 2, tipWidth + 4);
  const int top = slider.track.top + 27 - tipWidth, bottom = top + 2 * tipWidth + font.ascent + font.leading;
  const int width = 2 * half + 6;
  const int left = std::max<int>(std::min(x - half - 3, slider.track.right - width), slider.track.left);
  const Point corners[] = {{asPlace(top), asPlace(x + tipWidth)},
                           {asPlace(top), asPlace(left + width)},
                           {asPlace(bottom), asPlace(left + width)},
                           {asPlace(bottom), asPlace(left)},
                           {asPlace(top), asPlace(left)},
                           {asPlace(top), asPlace(x - tipWidth)},
                           {asPlace(top - tipWidth), asPlace(x)}};
  // Between OpenRgn and CloseRgn lines are collected, not drawn. The corners run clockwise from
  // the right of the tip and end at the tip, which closes the outline.
  OpenRgn();
  MoveTo(asPlace(x), asPlace(top - tipWidth));
  for (const Point& corner : corners) LineTo(corner.h, corner.v);
  CloseRgn(region);
}

void drawSlider(const SliderCall& slider, bool showBalloon) {
  const Rect& track = slider.track;
  constexpr int least = 15;
  if (track.bottom - track.top <= least || track.right - track.left <= least) return;
  // A named object, so it lasts until the function returns, also through the return without a
  // world.
  const BusyControl busy(*slider.data);
  Str255 title;
  GetControlTitle(slider.control, title);
  if (title[0]) {
    slider.useTitleFont();
    FontMetrics font;
    GetFontMetrics(&font);
    // Drawn before the port changes: the title lies outside the track, and the world covers just
    // the track.
    MoveTo(slider.bounds.left, asPlace(track.top + 11 + font.ascent / 2));  // beside the track
    DrawText(title, 1, title[0]);
  }
  const GWorldPtr world = offscreenOf(slider);
  if (!world) {
    drawParts(slider, showBalloon);
    return;
  }
  SetGWorld(world, nullptr);
  drawParts(slider, showBalloon);
  // The window has to be current again before show copies, and it stays so for the caller.
  SetGWorld(slider.port.port(), GetMainDevice());
  show(slider, world);
}
