// The knob of dialogs: its value is an angle, and a small dial in it counts the turns.
#include "ui/controls/knob.h"

#include <algorithm>
#include <cstdlib>

#include "host/angles.h"
#include "host/clock.h"
#include "kinemo/dialog_items.h"

namespace {

// What run() returns for a press outside the dial, where the knob moves in steps; a press in the
// dial gives thumbPart.
constexpr std::int16_t stepPart = 1;

// One turn in the units of the control's value: 360, or 23592960 where values carry 16 bits of
// fraction.
std::int64_t turnOf(const DialogControlData& data) {
  return data.isFixed ? std::int64_t{wholeTurn} << 16 : std::int64_t{wholeTurn};
}

// Goes the shorter way round, so that a knob of several turns keeps its turns.
void ChangeControlValue(ControlRef control, std::int32_t value) {
  DialogControlData& data = *dialogControlData(control);
  const std::int64_t current = GetExtendedControlValue(control), minimum = GetExtendedControlMin(control),
                     maximum = GetExtendedControlMax(control), turn = turnOf(data);
  if (value == current) return;
  // The new value is an angle, while the current one may hold several turns. From 350 to 10 the
  // difference of -340 becomes +20, which makes 370. With limits of 0 and 360 the excess of 10
  // then counts on from the minimum.
  std::int64_t way = value - current % turn;
  if (way > turn / 2) way -= turn;
  if (way < -turn / 2) way += turn;
  std::int64_t changed = current + way;
  if (changed < minimum) {
    changed = maximum - (minimum - changed);
  } else if (changed > maximum) {
    changed = minimum + (changed - maximum);
  }
  {
    // The guard has to end before the drawing: a busy knob answers no message, so DrawOneControl
    // would show nothing.
    const BusyControl busy(data);
    SetExtendedControlValue(control,
                            static_cast<std::int32_t>(std::max(std::min(changed, maximum), minimum)));
  }
  DrawOneControl(control);  // within its bounds, which the marks around it leave
  // Comes last because the client may dispose of the control here; the record is not touched
  // afterwards.
  announceDialogControl(control);
}

// --- Following the mouse

class KnobTracking {
 public:
  explicit KnobTracking(ControlRef control)
      : control_(control), data_(*dialogControlData(control)), start_(GetExtendedControlValue(control)) {
    GetControlBounds(control, &bounds_);
    GetMouse(&pressed_);
  }
  std::int16_t run();

 private:
  void turn();
  void step();
  std::int64_t angleOf(Point where) const {
    std::int16_t angle = 0;
    PtToAngle(&bounds_, where, &angle);
    return angle;
  }
  std::int64_t scaled(std::int64_t angle) const { return data_.isFixed ? angle << 16 : angle; }

  const ControlRef control_;
  // Declared after control_, which its initializer reads.
  const FollowingControl following_{control_};
  const DialogControlData& data_;
  const std::int32_t start_;
  Rect bounds_;
  Point pressed_;
};

std::int16_t KnobTracking::run() {
  Rect dial = bounds_;
  // The same inset as in drawKnob, so the press is tested against the disc that is seen.
  InsetRect(&dial, 3, 3);
  bool isInDial = false;
  // Without memory for the region the press counts as outside, and the knob steps.
  if (const OwnedRgn oval{NewRgn()}) {
    OpenRgn();
    FrameOval(&dial);
    CloseRgn(oval.get());
    isInDial = PtInRgn(pressed_, oval.get());
  }
  selectLinkedItem(control_);
  if (isInDial) {
    turn();
  } else {
    step();
  }
  if (following_.isThere()) selectLinkedItem(control_);
  return isInDial ? +thumbPart : stepPart;
}

void KnobTracking::turn() {
  Rect slop = bounds_;
  // The mouse may stray 50 pixels from the knob; beyond that, start_ is asked for again.
  InsetRect(&slop, -50, -50);
  for (; following_.goesOn(); Delay(1)) {
    Point where;
    GetMouse(&where);
    const std::uint16_t keys = kmGetModKeys();
    std::int64_t value = start_;
    if (keys & kmControlKey) {
      value = start_ + (std::int64_t{where.h} - pressed_.h) * data_.step;
    } else if (PtInRect(where, &slop)) {
      std::int64_t angle = angleOf(where);
      // Snaps to multiples of 45 that are less than 15 degrees away: 31 becomes 45, 62 stays. The
      // marks include 360, so that 350 snaps as well. Shift turns this off.
      for (std::int64_t mark = 0; mark <= wholeTurn && !(keys & kmShiftKey); mark += 45) {
        if (std::abs(angle - mark) >= 15) continue;
        angle = mark;
        break;
      }
      value = keys & kmCommandKey && data_.resetsWithCommand ? data_.resetValue : scaled(angle);
    }
    // The sideways distance times the step can exceed 32 bits, so it is limited before it is
    // narrowed.
    ChangeControlValue(control_,
                       static_cast<std::int32_t>(std::clamp<std::int64_t>(value, INT32_MIN, INT32_MAX)));
  }
}

void KnobTracking::step() {
  const std::int64_t turn = turnOf(data_);
  StepTimer timer;
  for (; following_.goesOn(); Delay(1)) {
    if (!timer.isDue(kmGetModKeys() & kmControlKey ? 0 : 1)) continue;
    Point where;
    GetMouse(&where);
    std::int64_t value = GetExtendedControlValue(control_);
    // After several turns the value is far from any angle.
    const std::int64_t ahead = (scaled(angleOf(where)) - value) % turn;
    // Negative while the mouse is less than half a turn ahead, clockwise. At 350 with the mouse at
    // 20, ahead is -330, then 30, and way is -150: the value rises. Exactly opposite, nothing
    // moves.
    const std::int64_t way = (ahead < 0 ? ahead + turn : ahead) - turn / 2;
    if (way < 0) value += data_.step;
    if (way > 0) value -= data_.step;
    if (value < GetExtendedControlMin(control_)) {
      value += turn;
    } else if (value > GetExtendedControlMax(control_)) {
      value -= turn;
    }
    // ChangeControlValue expects an angle. From 730 to 731 it gets 11 and finds a way of 1; given
    // 731 it would move by 361.
    ChangeControlValue(control_, static_cast<std::int32_t>(value % turn));
  }
}

void initialize(ControlRef control) {
  DialogControlData* const data = makeDialogControlData(control);
  // Without a record the later messages return 0.
  if (!data) return;
  Rect bounds;
  GetControlBounds(control, &bounds);
  data->hasWideValues = 1;
  data->font = applicationFont;
  data->fontSize = 9;
  data->step = 1;
  data->tickCount = 5;
  data->hasTickLabels = data->clicksSnap = data->showsValueInMoves = 1;
  data->neededHeight = bounds.bottom - bounds.top;
}

}  // namespace

std::int32_t DialogKnobCDEF(std::int16_t, ControlRef control, std::int16_t message, Word parameter) {
  DialogControlData* const data = dialogControlData(control);
  if (data && data->isBusy) return 0;
  if (message == initializeControlMessage) {
    initialize(control);
    return 0;
  }
  // Has to precede ControlPort, which needs the window. After it the pointer is stale, and the
  // next line only tests it.
  if (message == disposeControlMessage) disposeDialogControlData(control);  // the window may be gone
  if (!data || message == disposeControlMessage) return 0;
  const ControlPort port(control);
  // Taken anew for each message that gets here, since the control may have moved.
  GetControlBounds(control, &data->track);
  constexpr std::int16_t oldRegionMessage = 2;
  switch (message) {
    case drawControlMessage:
      drawKnob(control);
      return 0;
    case hitTestControlMessage: {
      // The vertical place is in the upper half: 0x00140032 is 20 down and 50 across. The casts
      // keep negative places negative.
      const auto packed = parameter.to<std::uint32_t>();
      const Point where{static_cast<std::int16_t>(packed >> 16), static_cast<std::int16_t>(packed & 0xFFFF)};
      return GetControlHilite(control) != inactivePart && PtInRect(where, &data->track) ? +thumbPart : 0;
    }
    case oldRegionMessage:
    case controlRegionMessage:
    case indicatorRegionMessage: {
      // The old message marks a request for the indicator in the top bit of the address, which has
      // to go before the address is used. Both requests get the same rectangle.
      constexpr std::uintptr_t isIndicator = ~(UINTPTR_MAX >> 1);
      const auto address = parameter.to<std::uintptr_t>();
      RectRgn(reinterpret_cast<RgnHandle>(message == oldRegionMessage ? address & ~isIndicator : address),
              &data->track);
      return 1;
    }
    case dragControlMessage:
      return parameter.to<std::uint32_t>() & 0xFFFF ? KnobTracking(control).run() : 0;
    default:
      return 0;
  }
}
