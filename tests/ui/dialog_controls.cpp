/*
 * Tests the sliders and knobs of dialogs, and the helpers that write numbers into dialog items.
 * The fixture opens a real dialog on a stopped clock; make puts a control into it, drag plays a
 * scripted mouse through TrackControl, and pixelsOf reads back what is on the screen. The tests
 * then compare values, the text of the linked item, or two pictures. Points and rectangles name
 * the vertical place first, and are relative to the dialog unless they are converted.
 */
#include "kinemo/dialog_controls.h"

#include <gtest/gtest.h>

#include <string>

#include "host/clock.h"
#include "host/dialogs.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/memory.h"
#include "host/pascal_text.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "host/theme.h"
#include "kinemo/dialog_items.h"
#include "kinemo/library.h"
#include "ui/controls/dialog_control.h"
#include "ui/controls/knob.h"
#include "ui/controls/slider.h"

namespace {

// A dialog whose contents begin at (100, 100), with an edit text as item 1.
class DialogControls : public testing::Test {
 protected:
  DialogControls() {
    EnterMovies();
    // An item list begins with the number of its items less one, so -1 is an empty list.
    const Big<std::int16_t> none = -1;
    Handle items = nullptr;
    QRMemPtrToHand(&none, &items, sizeof none);
    const Rect bounds{100, 100, 400, 500}, text{200, 10, 220, 100};
    dialog = NewFeaturesDialog(nullptr, &bounds, nullptr, true, 1, inFrontOfAll, false, {}, items, 0);
    // Inserted after item 0, that is at the front, which makes it item 1.
    InsertDialogItem(dialog, 0, editTextItem, nullptr, &text);
  }
  ~DialogControls() override {
    DisposeDialog(dialog);
    ExitMovies();
  }

  // The new control becomes the one that drag uses. The reference points into the control's own
  // data, so it is good only until the control is disposed of.
  DialogControlData& make(std::int16_t kind, const Rect& place, std::int16_t value, std::int16_t minimum,
                          std::int16_t maximum) {
    control = NewControl(GetDialogWindow(dialog), &place, nullptr, true, value, minimum, maximum, kind, {});
    return **GetControlReference(control).to<DialogControlData**>();
  }
  // Presses there, moves to the other place and lets go.
  void drag(Point from, Point to) {
    // The script moves the mouse on the screen, while TrackControl takes places in the dialog,
    // which begins at (100, 100).
    const auto onScreen = [](Point where) {
      return Point{static_cast<std::int16_t>(where.v + 100), static_cast<std::int16_t>(where.h + 100)};
    };
    // The whole gesture is laid down beforehand, because TrackControl returns only after the
    // button is released.
    user.moveMouse(onScreen(from)).pressButton().at(0.1).moveMouse(onScreen(to)).at(0.2).releaseButton();
    SetPort(GetDialogPort(dialog));
    TrackControl(control, from);
    EventRecord event;
    // Removes the mouse events that the script left behind, so that the next drag does not meet
    // them.
    while (WaitNextEvent(1 << eventMouseDown | 1 << eventMouseUp, &event, 0)) {
    }
  }
  // Three bytes a pixel, row by row: the upper byte of each 16-bit colour part. It reads the
  // screen, so it sees what is really shown there.
  static std::string pixelsOf(const Rect& place) {
    std::string pixels;
    for (std::int16_t v = place.top; v < place.bottom; ++v) {
      for (std::int16_t h = place.left; h < place.right; ++h) {
        RGBColor color{};
        GetPixel(*(**GetMainDevice()).pixMap, static_cast<std::int16_t>(h + 100),
                 static_cast<std::int16_t>(v + 100), &color);
        for (const int part : {color.red, color.green, color.blue}) pixels += static_cast<char>(part >> 8);
      }
    }
    return pixels;
  }
  std::string textOfItem(std::int16_t item) {
    ControlRef found = nullptr;
    Str255 text{};
    GetDialogItemAsControl(dialog, item, &found);
    GetDialogItemText(found, text);
    return stringOf(text);
  }

  StoppedClock clock;
  InputScript user;
  DialogRef dialog = nullptr;
  ControlRef control = nullptr;
};

// The plain kinds; variations such as sliderHasNoTicks are added to them.
constexpr std::int16_t sliderKind = 1600, knobKind = 1632;

}  // namespace

TEST_F(DialogControls, TakeTheValuesOfTheirTable) {
  struct {
    // A count and then the values without a gap, as the control reads its table.
    std::int32_t count = 3, values[3] = {0, 10, 20};
  } table;
  make(sliderKind, {10, 10, 54, 210}, 0, 0, 30).snapTable = reinterpret_cast<DialogControlSnapTable*>(&table);
  // The nearest value wins: 14 is 4 away from 10 and 6 from 20. 15 lies midway and goes up. What
  // is outside the table takes its first or last value, even 25, which the range up to 30 would
  // allow.
  const struct { std::int32_t set, taken; } cases[] = {{14, 10}, {15, 20}, {-5, 0}, {25, 20}, {10, 10}};
  for (const auto& c : cases) {
    SetExtendedControlValue(control, c.set);
    EXPECT_EQ(GetExtendedControlValue(control), c.taken) << c.set;
  }
}

TEST_F(DialogControls, HaveWideValuesWhereTheirOwnAreAllZero) {
  // Value, minimum and maximum all zero is the sign for 32-bit values, whose range is then set in
  // the data.
  DialogControlData& data = make(sliderKind, {10, 10, 54, 210}, 0, 0, 0);
  EXPECT_TRUE(data.hasWideValues);
  data.maximum = 1000000;
  SetExtendedControlValue(control, 500000);
  EXPECT_EQ(GetExtendedControlValue(control), 500000);
  // The 16-bit value stays at zero; only the extended calls know the wide one.
  EXPECT_EQ(GetControlValue(control), 0);
  const SliderCall call(control);
  // Half of the range belongs in the middle of the track, give or take two pixels.
  EXPECT_NEAR(call.placeOf(500000), (call.track.left + call.track.right) / 2.0, 2);
}

TEST_F(DialogControls, SlidersFollowTheMouseAndTellAboutIt) {
  // Static, because the callback is a plain function and its lambda can capture nothing.
  static int changes = 0;
  DialogControlData& data = make(sliderKind + sliderHasNoTicks, {10, 10, 54, 210}, 0, 0, 100);
  data.linkedItem = 1;
  data.changed = [](ControlRef, Word) { ++changes; };
  // At value 0 the thumb is at the left end, so this press takes hold of it and pulls it to the
  // right end.
  drag({20, 24}, {20, 197});
  EXPECT_EQ(GetControlValue(control), 100);
  EXPECT_EQ(textOfItem(1), "100");
  // The callback has to come during the movement, not just once at the end.
  EXPECT_GT(changes, 1);
  drag({20, 30}, {20, 30});  // beside the thumb: towards the mouse, step by step
  EXPECT_LT(GetControlValue(control), 100);
  // An inactive control must not follow the mouse, so the same press as at first changes nothing.
  HiliteControl(control, inactivePart);
  const std::int16_t value = GetControlValue(control);
  drag({20, 24}, {20, 100});
  EXPECT_EQ(GetControlValue(control), value);
}

TEST_F(DialogControls, SlidersTakeTheTickThatIsClicked) {
  make(sliderKind, {10, 10, 54, 110}, 0, 0, 10);  // five ticks, two and a half apart
  DrawOneControl(control);
  // The ticks are at 0, 2.5, 5, 7.5 and 10, but values are whole: those between count as 2 and 7.
  // Every click asks for another value than the one before left, so a click without effect would
  // be noticed.
  for (const std::int32_t tick : {5, 2, 7, 10, 0}) {
    const Point where{32, SliderCall(control).placeOf(tick)};
    drag(where, where);
    EXPECT_EQ(GetControlValue(control), tick);
  }
}

TEST_F(DialogControls, MayGoWhileTheyAreMoved) {
  for (const std::int16_t kind : {sliderKind, knobKind}) {
    for (const Point from : {Point{30, 30}, Point{40, 100}}) {
      // The control vanishes inside its own callback, while TrackControl is still at work on it.
      // That it is no longer valid afterwards also shows that the callback was called.
      make(kind, {10, 10, 54, 210}, 0, 0, 100).changed = [](ControlRef control, Word) {
        DisposeControl(control);
      };
      drag(from, {50, 120});
      EXPECT_FALSE(IsValidView(control));
    }
  }
  DialogControlData& data = make(sliderKind, {10, 10, 54, 210}, 0, 0, 100);
  // The callback gets this as its second argument, and so can take away the whole dialog together
  // with the control.
  data.changedRefCon = dialog;
  data.changed = [](ControlRef, Word dialog) { DisposeDialog(dialog.to<DialogRef>()); };
  drag({20, 100}, {20, 120});
  EXPECT_FALSE(IsValidView(control));
}

// The names of the values, the marks around the knob and the background are those of a control that was made
// just now with the same values.
TEST_F(DialogControls, LookLikeNewOnesAfterEveryChange) {
  constexpr Rect place{10, 10, 54, 210};
  SetThemeWindowBackground(GetDialogWindow(dialog), modelessDialogBackground, true);
  const auto look = [&] { return pixelsOf(place); };
  for (const std::int16_t kind : {sliderKind, knobKind}) {
    SCOPED_TRACE(kind);
    make(kind, place, 0, 0, 100);
    DrawDialog(dialog);
    SetControlMaximum(control, 360);
    // For the knob the maximum in its data is set as well, so that its range is the 360 of the new
    // one below.
    if (kind == knobKind) dialogControlData(control)->maximum = 360;
    drag({30, 30}, {45, 180});
    const std::int32_t value = GetExtendedControlValue(control);
    // At zero the drag would have changed nothing, and the comparison would prove little.
    EXPECT_NE(value, 0);
    const std::string changed = look();
    DisposeControl(control);
    // The same value and range from the start, without any history of changes.
    make(kind, place, static_cast<std::int16_t>(value), 0, 360);
    DrawDialog(dialog);
    EXPECT_TRUE(changed == look());
    DisposeControl(control);
  }
  // Names and percentages go by the place in the range.
  std::string looks[2];
  // 40 in 0 to 100 and 140 in 100 to 200 are both at 40 percent, so the pictures must be equal.
  for (const std::int16_t first : {0, 100}) {
    make(sliderKind, place, static_cast<std::int16_t>(first + 40), first,
         static_cast<std::int16_t>(first + 100));
    DrawDialog(dialog);
    looks[first / 100] = look();
    DisposeControl(control);
  }
  EXPECT_TRUE(looks[0] == looks[1]);
  // In a short range each value has a name of its own, whatever that of its neighbour is.
  for (const char first : {'W', 'i'}) {
    DialogControlData& data = make(sliderKind + sliderHasNoLabels, place, 1, 0, 3);
    // The labels are a count and then, for each, a 32-bit value and a Pascal string. With one
    // letter each that makes 4 + 2 * 6 = 16 bytes.
    const std::int32_t count = 2;
    std::string labels(reinterpret_cast<const char*>(&count), sizeof count);
    for (const std::int32_t value : {0, 1}) {
      labels.append(reinterpret_cast<const char*>(&value), sizeof value);
      labels += {'\1', value == 0 ? first : 'M'};
    }
    QRMemPtrToHand(labels.data(), &data.labels, static_cast<Size>(labels.size()));
    DrawDialog(dialog);
    looks[first == 'i'] = look();
    DisposeControl(control);
  }
  EXPECT_TRUE(looks[0] == looks[1]);
}

TEST_F(DialogControls, LeaveNothingWhereTheyWereHidden) {
  constexpr Rect around{0, 0, 100, 100};
  DrawDialog(dialog);
  const std::string before = pixelsOf(around);
  for (const std::int16_t kind : {sliderKind, knobKind}) {
    make(kind, {20, 20, 64, 64}, 0, 0, 360);
    drag({42, 42}, {60, 50});
    // Makes sure that there was something to leave behind.
    EXPECT_TRUE(pixelsOf(around) != before);
    HideControl(control);
    EventRecord update;
    // Hiding only asks for an update; the dialog draws its background again when DialogSelect gets
    // the event.
    while (WaitNextEvent(1 << eventUpdate, &update, 0)) {
      DialogRef updated = nullptr;
      std::int16_t item = 0;
      DialogSelect(&update, &updated, &item);
    }
    EXPECT_TRUE(pixelsOf(around) == before) << kind;
    DisposeControl(control);
  }
}

TEST_F(DialogControls, DrawWithoutARange) {
  for (const std::int16_t kind : {sliderKind, knobKind}) {
    // Minimum and maximum are equal but not zero, so this is an empty range and not the sign for
    // wide values. Nothing is compared: the drawing only has to come to its end.
    make(kind, {10, 10, 54, 210}, 5, 5, 5);
    DrawDialog(dialog);
    DisposeControl(control);
  }
}

TEST_F(DialogControls, KnobsKeepTheirTurns) {
  // A turn is 360, with 0 at the top and then clockwise, so 720 is two turns. Each drag starts in
  // the centre, at (60, 60). From 700 the short way to the right would be 810, which is too much
  // and becomes 90; from 10 to the left it would be -90, which becomes 630.
  const struct {
    std::int16_t value;
    Point to;
    std::int32_t expected;
  } cases[] = {
      {90, {110, 60}, 180},  // down
      {350, {10, 60}, 360},  // up: the shorter way goes on
      {700, {60, 110}, 90},  // beyond the last turn: wraps into the first
      {10, {60, 10}, 630},   // and back
  };
  for (const auto& c : cases) {
    make(knobKind, {10, 10, 110, 110}, c.value, 0, 720);
    drag({60, 60}, c.to);
    EXPECT_EQ(GetExtendedControlValue(control), c.expected) << c.value;
    DisposeControl(control);
  }
}

// Beside the dial, at 45 degrees.
TEST_F(DialogControls, KnobsStepTowardsTheMouseInEveryTurn) {
  // The mouse is at the upper right, so the aim is 45 within the present turn: 20 goes up to it
  // and 80 down. 740 and 800 are the same places two turns later, where the aim is 765.
  const struct {
    std::int16_t value;
    bool goesOn;
  } cases[] = {{20, true}, {80, false}, {740, true}, {800, false}};
  for (const auto& c : cases) {
    make(knobKind, {10, 10, 110, 110}, c.value, 0, 1440);
    drag({12, 107}, {12, 107});
    const std::int32_t value = GetExtendedControlValue(control);
    EXPECT_TRUE(c.goesOn ? value > c.value : value < c.value) << c.value << " " << value;
    DisposeControl(control);
  }
}

TEST(KnobPointers, ReachTheEdge) {
  const Rect square{0, 0, 40, 40};
  // The distance from the centre to the edge of the square, not to a circle: at 45 degrees it is
  // the corner, 20 both ways. Up is negative.
  const struct {
    std::int16_t angle, dx, dy;
  } cases[] = {{0, 0, -20}, {45, 20, -20}, {90, 20, 0}, {135, 20, 20}, {180, 0, 20}, {270, -20, 0}};
  for (const auto& c : cases) {
    std::int16_t dx = 0, dy = 0;
    Fixed slope = 0;
    SetupForAngleDraw(&square, c.angle, &dx, &dy, &slope);
    EXPECT_EQ(dx, c.dx) << c.angle;
    EXPECT_NEAR(dy, c.dy, 1) << c.angle;
  }
}

TEST_F(DialogControls, ItemsShowNumbers) {
  kmSetItemNumber(dialog, 1, -42);
  EXPECT_EQ(textOfItem(1), "-42");
  // 0x18000 is 1.5 in 16.16 fixed point. The two digits are a limit: no zero is added.
  kmSetItemFixed(dialog, 1, 0x18000, 2);
  EXPECT_EQ(textOfItem(1), "1.5");
  // The last argument asks for the colon.
  kmSetItemText(dialog, 1, ConstStr255Param("\4Size"), true);
  EXPECT_EQ(textOfItem(1), "Size:");
  kmSetItemNumber(dialog, 2, 7);  // there is none
}

TEST(DialogNumbers, AreWrittenWithTheirDigits) {
  const struct {
    double value;
    std::int16_t digits;
    std::string expected;
  } cases[] = {{0, 2, "0"},   {0.5, 2, "0.5"},    {3.14159, 2, "3.14"},
               {2.6, 0, "3"}, {-1.26, 1, "-1.3"}, {1.123456789, -1, "1.1234568"}};
  for (const auto& c : cases) {
    Str255 text;
    kmConvertDoubleToString(c.value, text, c.digits);
    EXPECT_EQ(stringOf(text), c.expected) << c.value << " " << c.digits;
  }
  InputScript user;
  user.press(keyCommand).press(keyOption);
  // 0x0100 for the command key and 0x0800 for the option key.
  EXPECT_EQ(kmGetModKeys(), 0x0900);
}
