// The slider of dialogs: a track with ticks, names or numbers under it, and a balloon that shows the value.
#include "ui/controls/slider.h"

#include <algorithm>
#include <cstdlib>

#include "host/clock.h"
#include "kinemo/dialog_items.h"

// Measures the control afresh for each call. The title font has to be current while the track is
// placed, because its ascent moves the track down and the title's width moves it right; the value
// font is left set for the drawing. While the control is being initialized there is no record yet,
// and the port's font serves instead.
SliderCall::SliderCall(ControlRef control)
    : control(control), data(dialogControlData(control)), port(control) {
  constexpr int highest = 44;
  GetControlBounds(control, &bounds);
  bounds.bottom = std::min(bounds.bottom, asPlace(bounds.top + highest));
  if (data) useTitleFont();
  FontMetrics font;
  GetFontMetrics(&font);
  track = bounds;
  track.top = asPlace(track.top + font.ascent / 2 - 4);
  Str255 title;
  // The first byte is the length, so the text starts at 1.
  GetControlTitle(control, title);
  if (title[0]) track.left = asPlace(track.left + TextWidth(title, 1, title[0]) + TextWidth(" ", 0, 1));
  if (!data) return;
  data->track = track;
  useValueFont();
}

void SliderCall::useTitleFont() const { useFont(data->titleFont, data->titleFontSize, data->titleFontFace); }
void SliderCall::useValueFont() const { useFont(data->font, data->fontSize, data->fontFace); }
// Starts from the port's saved settings, so that only font, size and face differ. ControlPort puts
// the old ones back.
void SliderCall::useFont(std::int16_t font, std::int16_t size, std::uint8_t face) const {
  CGrafPtr current;
  GetPort(&current);
  TextSettings text = port.font();
  text.font = font;
  text.size = size;
  text.face = face;
  SetPortText(current, &text);
}

// The horizontal place of a value. With a track from 0 to 240 and a margin of 2, values start at
// 13 and span 213 pixels, so 50 of 0 to 100 is at 119. Equal limits would divide by zero and give
// the start. The sums are done in double because they can exceed 32 bits.
std::int16_t SliderCall::placeOf(std::int32_t value) const {
  const std::int32_t minimum = GetExtendedControlMin(control), maximum = GetExtendedControlMax(control);
  const int start = track.left + data->margin + 11, width = track.right - track.left - 2 * data->margin - 23;
  if (minimum == maximum) return asPlace(start);
  return asPlace(start + static_cast<std::int64_t>((double{1} * value - minimum) * width /
                                                   (double{1} * maximum - minimum)));
}

// The box around the thumb as it would be at the given value, whatever the control holds now.
// Empty without memory for the region.
Rect SliderCall::thumb(std::int32_t value) const {
  ThemeTrackDrawInfo info = trackInfo();
  info.value = value;
  Rect place{};
  if (const OwnedRgn region{NewRgn()}) {
    GetThemeTrackThumbRgn(&info, region.get());
    GetRegionBounds(region.get(), &place);
  }
  return place;
}

// Limits and value are read at each call, so the result is current only until the value changes.
ThemeTrackDrawInfo SliderCall::trackInfo() const {
  ThemeTrackDrawInfo info{};
  info.kind = themeMediumSlider;
  info.bounds = {track.top, asPlace(track.left + 5), asPlace(track.top + 22), asPlace(track.right - 5)};
  info.minimum = GetExtendedControlMin(control);
  info.maximum = GetExtendedControlMax(control);
  info.value = GetExtendedControlValue(control);
  info.attributes = trackIsHorizontal | trackShowsThumb | trackThumbIsNotGhost;
  info.state = isDimmed(control) ? themeInactive : themeActive;
  info.direction = thumbDownward;
  return info;
}

namespace {

// What hitPart() finds and track() later acts on: the thumb and the tick area drag, the two sides
// page.
enum SliderPart : std::int16_t { tickArea = 1, leftOfThumb = pageUpPart, rightOfThumb = pageDownPart };

Rect grown(const Rect& rect, int by) {
  return {asPlace(rect.top - by), asPlace(rect.left - by), asPlace(rect.bottom + by),
          asPlace(rect.right + by)};
}

// --- Where the mouse is

std::int16_t hitPart(const SliderCall& slider, Point where) {
  const Rect& track = slider.track;
  if (GetControlHilite(slider.control) == inactivePart || !PtInRect(where, &track)) return 0;
  Rect thumb = slider.thumb(GetExtendedControlValue(slider.control));
  // Two pixels more on each side make the thumb easier to catch.
  thumb.left = asPlace(thumb.left - 2);
  thumb.right = asPlace(thumb.right + 2);
  const bool hasTicks = slider.data->tickCount > 1;
  if (slider.data->isUpsideDown && hasTicks && slider.data->hasTickLabels)
    OffsetRect(&thumb, 0, asPlace(std::max(track.bottom - track.top - labelsBelowTrack, 0)));
  // The thumb goes first, because it can overlap the tick area.
  if (PtInRect(where, &thumb)) return thumbPart;
  Rect ticks{asPlace(track.top + 12), track.left, track.bottom, track.right};
  if (slider.data->isUpsideDown) {
    // Upside down, the ticks are above the track: a strip of 16 pixels with labels, 8 with ticks
    // alone, 4 with neither.
    ticks.top = track.top;
    ticks.bottom = asPlace(track.top + (!hasTicks ? 4 : slider.data->hasTickLabels ? 16 : 8));
  }
  if (PtInRect(where, &ticks)) return tickArea;
  return where.h < thumb.left ? leftOfThumb : rightOfThumb;
}

// The reverse of placeOf, rounded to the nearest value. With a track from 0 to 240, the default
// margin and limits of 0 and 100, a mouse at 119 gives 50. Fewer than two ticks mean no snapping.
std::int32_t valueAt(const SliderCall& slider, int h, std::int32_t tickCount) {
  const DialogControlData& data = *slider.data;
  const std::int64_t minimum = GetExtendedControlMin(slider.control),
                     range = GetExtendedControlMax(slider.control) - minimum;
  const int margin = data.margin > 2 ? data.margin : 0;
  const std::int64_t left = slider.track.left + 13 + margin, right = slider.track.right - 14 - margin;
  // A track too narrow for any travel would divide by zero below.
  if (right <= left) return static_cast<std::int32_t>(minimum);
  const std::int64_t raw = ((h - left) * range + (right - left) / 2) / (right - left);
  std::int64_t value = minimum + raw;
  // With fewer values than gaps the ticks would coincide. This also keeps a range of zero out of
  // the division.
  if (const std::int64_t gaps = tickCount - 1; gaps > 0 && range >= gaps) {
    // Five ticks over 0 to 100 make four gaps: a raw value of 30 rounds to gap 1, so the tick is
    // 25. It is taken only when it lies within 22 pixels of the mouse.
    const std::int64_t tick = minimum + range * ((raw * gaps + range / 2) / range) / gaps;
    constexpr int near = 22;
    if (std::abs(slider.placeOf(static_cast<std::int32_t>(tick)) - h) <= near) value = tick;
  }
  return static_cast<std::int32_t>(std::clamp(value, minimum, minimum + range));
}

// --- Following the mouse

class SliderTracking {
 public:
  SliderTracking(SliderCall& slider, const FollowingControl& following, std::int16_t variation)
      : slider_(slider), following_(following), variation_(variation), slop_(grown(slider.track, 10)) {}

  void drag(bool snaps);
  void page(bool goesRight);

 private:
  static Point mouse() {
    Point where;
    GetMouse(&where);
    return where;
  }
  void set(std::int32_t value) {
    ChangeControlValue(slider_.control, value, true, false);
    // The change has been announced by now, and the client may have disposed of the control.
    if (following_.isThere()) callAction();
  }
  void callAction() const {
    const ControlActionProcedure action = GetControlAction(slider_.control);
    // An action of -1 is a marker and not an address, so it can't be called.
    if (action && reinterpret_cast<std::intptr_t>(action) != -1) action(slider_.control, variation_);
  }
  bool isReset() const { return slider_.data->resetsWithCommand && kmGetModKeys() & kmCommandKey; }
  // False: there is no further value in that direction.
  bool step(bool goesRight);

  SliderCall& slider_;
  const FollowingControl& following_;
  const std::int16_t variation_;
  const Rect slop_;
};

// Follows the mouse until the button is up. Control moves the value from where it began by the
// distance times the step, without regard to the slop. Otherwise the value is the one under the
// mouse, and outside the slop it goes back to the start.
void SliderTracking::drag(bool snaps) {
  const ControlRef control = slider_.control;
  const std::int32_t start = GetExtendedControlValue(control);
  const Point pressed = mouse();
  // Forced, because the value is the same and only the balloon is new.
  ChangeControlValue(control, start, true, true);
  const Rect thumb = slider_.thumb(start);
  // A press on the thumb changes nothing until the mouse leaves it, so a plain click keeps the
  // value. Option skips the wait.
  if (PtInRect(pressed, &thumb) && !(kmGetModKeys() & kmOptionKey)) {
    for (Point where = pressed; PtInRect(where, &thumb); where = mouse()) {
      if (!following_.goesOn()) return;
      Delay(1);
    }
  }
  bool isFirst = true;
  for (std::int32_t last = start; following_.goesOn(); Delay(1)) {
    const Point where = mouse();
    std::int32_t value = start;
    if (kmGetModKeys() & kmControlKey) {
      const std::int64_t moved = start + (std::int64_t{where.h} - pressed.h) * slider_.data->step;
      value = static_cast<std::int32_t>(std::clamp<std::int64_t>(moved, INT32_MIN, INT32_MAX));
    } else if (PtInRect(where, &slop_)) {
      value = isReset() ? slider_.data->resetValue
                        : valueAt(slider_, where.h, snaps ? slider_.data->drawnTickCount : 0);
    }
    // A resting mouse causes no further calls. The first pass goes through even with an unchanged
    // value, so the action runs at least once.
    if (value == last && !isFirst) continue;
    isFirst = false;
    last = value;
    set(value);
  }
}

bool SliderTracking::step(bool goesRight) {
  const std::int32_t value = GetExtendedControlValue(slider_.control);
  const int thumb = slider_.placeOf(value), where = mouse().h;
  // The thumb has reached the mouse, and a further step would take it past.
  if (goesRight ? thumb >= where : thumb <= where) return false;
  const DialogControlSnapTable* const table = slider_.data->snapTable;
  if (!table || table->count < 1) {
    // Added in 64 bits, so a step at the end of the 32-bit range stops there and does not wrap.
    const std::int64_t next = std::int64_t{value} + (goesRight ? 1 : -1) * std::int64_t{slider_.data->step};
    set(static_cast<std::int32_t>(std::clamp<std::int64_t>(next, INT32_MIN, INT32_MAX)));
    return true;
  }
  const std::int32_t* const end = table->values + table->count;
  const std::int32_t* const found = std::find(table->values, end, value);
  // A value that the table lacks counts as its first entry. At the ends the index stays: in a
  // table of 0, 25 and 50, a step right from 50 gives 50 again.
  const auto index = found == end ? 0 : found - table->values;
  set(table->values[std::clamp<std::ptrdiff_t>(index + (goesRight ? 1 : -1), 0, table->count - 1)]);
  return true;
}

void SliderTracking::page(bool goesRight) {
  StepTimer timer;
  for (; following_.goesOn(); Delay(1)) {
    const Point where = mouse();
    if (!PtInRect(where, &slop_)) {
      // After the mouse has been away, the steps begin slowly again.
      timer.restart();
    } else if (timer.isDue(kmGetModKeys() & kmControlKey ? INT32_MIN / 2 : 1)) {
      if (isReset()) {
        set(slider_.data->resetValue);
      } else {
        // The result is not needed: at the mouse nothing moves, but the loop goes on, since the
        // mouse may move farther.
        step(goesRight);
      }
    }
  }
}

// Relies on the part that the hit test stored in the record, so that message has to come first.
// The control is retained before selectLinkedItem, and its presence is checked again after each
// stretch in which the client may have disposed of it.
std::int32_t track(SliderCall& slider, std::int16_t variation) {
  const auto part = static_cast<std::int16_t>(slider.data->hitPart);
  const FollowingControl following(slider.control);
  selectLinkedItem(slider.control);
  SliderTracking tracking(slider, following, variation);
  if (part == thumbPart || part == tickArea) {
    // thumbSnaps holds for both kinds of drag, clicksSnap only for a press in the tick area.
    tracking.drag(slider.data->thumbSnaps || (part == tickArea && slider.data->clicksSnap));
  } else if (part != 0) {
    tracking.page(part == rightOfThumb);
  }
  if (!following.isThere()) return part;
  // Leaves the balloon up for a moment. The value does not change afterwards, so the drawing
  // without the balloon has to be forced.
  Delay(10);
  ChangeControlValue(slider.control, GetExtendedControlValue(slider.control), false, true);
  if (following.isThere()) selectLinkedItem(slider.control);
  return part;
}

// --- Life

void initialize(SliderCall& slider, Collection collection) {
  const ControlRef control = slider.control;
  DialogControlData* const data = makeDialogControlData(control);
  if (!data) return;
  std::int16_t variation = 0;
  Size size = sizeof variation;
  // Without the item no flag is set, which gives five ticks with labels and a percentage that
  // stays visible.
  if (!collection || GetCollectionItem(collection, 'ted1', 0, &size, &variation) != noErr) variation = 0;
  Str255 name;
  GetThemeFont(themeSmallSystemFont, name, &data->fontSize, &data->fontFace);
  data->font = applicationFont;
  data->step = 1;
  data->tickCount = data->drawnTickCount = variation & sliderHasNoTicks ? 0 : 5;
  data->hasTickLabels = !(variation & sliderHasNoLabels);
  data->showsPercent = data->alwaysShowsValue = !(variation & sliderShowsNumbers);
  data->clicksSnap = !(variation & sliderClicksMissTicks);
  data->showsValueInMoves = 1;
  data->margin = 2;
  data->highPercent = 100;
  // Wide values are chosen only when limits and value in the record are all zero.
  data->hasWideValues = !data->minimum && !data->maximum && !data->value;
  const TextSettings& font = slider.port.font();
  data->titleFont = font.font;
  data->titleFontSize = font.size;
  data->titleFontFace = font.face;
  FontMetrics title, value;
  // The title is measured in the port's own font. The record has to be in the slider before
  // useValueFont, which reads the font from it.
  SetPortText(slider.port.port(), &font);
  GetFontMetrics(&title);
  slider.data = data;
  slider.useValueFont();
  GetFontMetrics(&value);
  // With a title ascent of 12 and a value font of 9, 2 and 1 this is 6 + 11 + 12 + 7 = 36.
  data->neededHeight = title.ascent / 2 + 11 + value.ascent + value.descent + value.leading + 7;
}

// The labels and the offscreen image belong to the record, so they go before it, while their
// handles can still be read. No window is needed.
void dispose(ControlRef control) {
  const DialogControlData* const data = dialogControlData(control);
  if (!data) return;
  if (data->labels) QRMemDisposeHandle(data->labels);
  if (data->offscreen) DisposeGWorld(data->offscreen);
  disposeDialogControlData(control);
}

std::int32_t fillRegion(const SliderCall& slider, RgnHandle region, bool isIndicator) {
  if (!isIndicator) {
    RectRgn(region, &slider.track);
    return 1;
  }
  const ThemeTrackDrawInfo info = slider.trackInfo();
  GetThemeTrackThumbRgn(&info, region);
  // A balloon that stays visible counts as part of the indicator. Without memory for it, the thumb
  // alone is returned.
  if (slider.data->alwaysShowsValue) {
    if (const OwnedRgn balloon{NewRgn()}) {
      makeBalloon(slider, balloon.get());
      UnionRgn(region, balloon.get(), region);
    }
  }
  return 1;
}

}  // namespace

// The one way by which tracking changes the value: limit, store, draw, announce. The forced form
// redraws an unchanged value, which is needed when only the balloon appears or goes.
void ChangeControlValue(ControlRef control, std::int32_t value, bool showBalloon, bool force) {
  SliderCall slider(control);
  if (!slider.data) return;
  DialogControlData& data = *slider.data;
  // Limits may be the wrong way round.
  value = std::max(std::min(value, GetExtendedControlMax(control)), GetExtendedControlMin(control));
  showBalloon = (showBalloon && data.showsValueInMoves) || data.alwaysShowsValue;
  if (value == GetExtendedControlValue(control) && !force) return;
  {
    // Ends before drawSlider. Storing the value makes the host send a draw message, which the busy
    // record turns away, so the slider is drawn once, with the right balloon.
    const BusyControl busy(data);
    SetExtendedControlValue(control, value);
  }
  drawSlider(slider, showBalloon);
  announceDialogControl(control);
}

std::int32_t DialogSliderCDEF(std::int16_t variation, ControlRef control, std::int16_t message,
                              Word parameter) {
  // Tested before SliderCall, so that a busy control costs no change of port or font.
  if (const DialogControlData* const data = dialogControlData(control); data && data->isBusy) return 0;
  if (message == disposeControlMessage) {  // the window may be gone
    dispose(control);
    return 0;
  }
  // Built before the record exists when the message is to initialize; initialize() fills in its
  // data.
  SliderCall slider(control);
  if (message == initializeControlMessage) {
    initialize(slider, parameter.to<Collection>());
    return 0;
  }
  if (!slider.data) return 0;
  constexpr std::int16_t oldRegionMessage = 2;
  switch (message) {
    case drawControlMessage:
      // A parameter of 1 asks for the balloon.
      drawSlider(slider, parameter.to<std::int32_t>() == 1 || slider.data->alwaysShowsValue);
      return 0;
    case hitTestControlMessage: {
      // Vertical in the upper half, horizontal in the lower, both signed.
      const auto packed = parameter.to<std::uint32_t>();
      const Point where{static_cast<std::int16_t>(packed >> 16), static_cast<std::int16_t>(packed & 0xFFFF)};
      slider.data->hitPart = hitPart(slider, where);
      // Any part but none makes the host hand the mouse to us.
      return slider.data->hitPart ? +thumbPart : 0;
    }
    case oldRegionMessage: {
      // The top bit of the address tells the indicator from the whole control, and is removed
      // before the address is used.
      constexpr std::uintptr_t isIndicator = ~(UINTPTR_MAX >> 1);
      const auto address = parameter.to<std::uintptr_t>();
      return fillRegion(slider, reinterpret_cast<RgnHandle>(address & ~isIndicator), address & isIndicator);
    }
    case dragControlMessage:
      return track(slider, variation);
    case controlRegionMessage:
    case indicatorRegionMessage:
      return fillRegion(slider, parameter.to<RgnHandle>(), message == indicatorRegionMessage);
    default:
      return 0;
  }
}
