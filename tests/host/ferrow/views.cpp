/*
 * Puts views of a small test class into a window and checks what they draw, what they are told and
 * which of them has the focus. The fixture registers the class and opens the window before each
 * test, and add() creates a coloured tile in it. The handler of the tiles writes into one shared
 * string what reaches them, and tests compare that string with the order they expect. UXRect gives
 * x and y first and then the size, while Rect and Point begin with the vertical coordinate.
 */
#include "host/views.h"

#include <gtest/gtest.h>

#include <string>

#include "host/clock.h"
#include "host/controls.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/grevel/owned_rgn.h"
#include "host/mirel/string.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"

namespace {

constexpr RGBColor red{0xFFFF, 0, 0}, green{0, 0xFFFF, 0}, blue{0, 0, 0xFFFF}, white{0xFFFF, 0xFFFF, 0xFFFF};

// It outlives a single test, so a test that reads it clears it first.
std::string heard;

// Made on construct, deleted on destruct, and handed to the handler as its data in between. A
// focus of 0 means that no part has it.
struct Tile {
  UXViewRef view;
  RGBColor color;
  std::int16_t focus;
};

// T starts out zeroed, so a parameter that is absent fails the test without leaving the caller an
// undefined value.
template <typename T>
T parameter(EventRef event, OSType name, OSType type) {
  T value{};
  EXPECT_EQ(GetEventParameter(event, name, type, sizeof value, &value), noErr);
  return value;
}

// A view with one colour, which takes the focus and notes what it is told.
OSErr handleTile(EventHandlerCallRef next, EventRef event, Word data) {
  const EventType type = GetEventType(event);
  // This has to come before data is used, since no Tile exists yet. The parameter that brought the
  // view takes the new Tile back, and later events carry that pointer as their data.
  if (type == objectConstruct) {
    heard += "construct ";
    auto* tile = new Tile{parameter<UXViewRef>(event, instanceParameter, pointerType), {0, 0, 0}, 0};
    return SetEventParameter(event, instanceParameter, pointerType, sizeof tile, &tile);
  }
  auto& tile = *data.to<Tile*>();
  if (type == objectInitialize) {
    // The class below gets its turn first. The colour is then read from the same event, where
    // add() has put it.
    const OSErr error = CallNextEventHandler(next, event);
    tile.color = parameter<RGBColor>(event, 'colr', 'RGB ');
    return error;
  }
  if (type == objectDestruct) {
    heard += "destruct ";
    // The reference is dead after this, so the branch returns without touching it.
    delete &tile;
    return noErr;
  }
  if (type == controlDraw) {
    RGBForeColor(&tile.color);
    // The tile paints without bounds and relies on being clipped to its own frame and to its
    // parents.
    PaintRect(&wholePlane);
    return noErr;
  }
  if (type == controlSetFocusPart) {
    const auto part = parameter<std::int16_t>(event, partParameter, controlPartType);
    // A negative part asks for the next or previous one. A tile has a single part, so 0 becomes 1,
    // and 1 becomes 0, which lets the focus pass on to another view.
    tile.focus = part < 0 ? !tile.focus : part;
    return SetEventParameter(event, partParameter, controlPartType, sizeof tile.focus, &tile.focus);
  }
  if (type == textInput) {
    const auto character = parameter<UniChar>(event, textParameter, unicodeTextType);
    // Tab is left unhandled so that it can move the focus.
    if (character == '\t') return eventNotHandledErr;
    heard += static_cast<char>(character);
    heard += tile.color == red ? "1 " : "2 ";
    return noErr;
  }
  if (type == controlHit) heard += "hit ";
  if (type == controlBoundsChanged) heard += "bounds ";
  if (type == controlPlaceChanged) heard += "place ";
  if (type == controlVisibilityChanged) heard += UXViewIsVisible(tile.view) ? "seen " : "hidden ";
  // The notes above do not count as handling, so whoever comes next still sees these events.
  return eventNotHandledErr;
}

// Events reach handleTile only for the types listed here, so a new branch there needs its type
// added.
constexpr EventType tileEvents[] = {
    objectConstruct, objectInitialize, objectDestruct,       controlDraw,         controlSetFocusPart,
    textInput,       controlHit,       controlBoundsChanged, controlPlaceChanged, controlVisibilityChanged};

class Views : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(UXObjectRegisterClass(MRLiteral("tile"), nullptr, 0, handleTile, tileEvents, 0, &tiles), noErr);
    const Rect place{100, 100, 200, 200};
    CreateNewWindow(documentWindow, windowHasStandardHandler, &place, &window);
    ShowWindow(window);
  }
  void TearDown() override {
    // The window goes first and takes its tiles with it. A class that still has objects cannot be
    // unregistered.
    DisposeWindow(window);
    EXPECT_EQ(UXObjectUnregisterClass(tiles), noErr);
  }

  // The caller gets a pointer that it does not own. It is good for as long as the parent keeps the
  // view.
  UXViewRef add(UXViewRef parent, const UXRect& frame, const RGBColor& color) {
    const EventRef event = CreateEvent(objectInitialize, 0);
    SetEventParameter(event, 'colr', 'RGB ', sizeof color, &color);
    UXViewRef view = nullptr;
    EXPECT_EQ(UXObjectCreate(MRLiteral("tile"), event, &view), noErr);
    ReleaseEvent(event);
    UXViewSetFrame(view, &frame);
    UXViewAddSubview(parent, view);
    UXViewRelease(view);  // it belongs to its parent now
    return view;
  }

  // Takes places within the window and adds 100, where its content begins on the screen.
  RGBColor colorAt(int h, int v) {
    RGBColor color;
    GetPixel(*(*GetMainDevice())->pixMap, static_cast<std::int16_t>(100 + h),
             static_cast<std::int16_t>(100 + v), &color);
    return color;
  }

  WindowRef window = nullptr;
  UXObjectClassRef tiles = nullptr;
};

}  // namespace

TEST_F(Views, DrawFromBackToFrontInsideTheirParents) {
  const UXViewRef root = UXViewGetRoot(window);
  const UXViewRef back = add(root, {{10, 10}, 40, 40}, red);
  // In the window this covers 30 to 70, but its parent ends at 50. So 45 shows green and 55 shows
  // the window.
  const UXViewRef inner = add(back, {{20, 20}, 40, 40}, green);
  // Added last, it lies in front of the others, which is why 35, 35 is blue.
  add(root, {{30, 0}, 10, 100}, blue);
  UpdateWindows();
  EXPECT_EQ(colorAt(5, 5), white);
  EXPECT_EQ(colorAt(15, 15), red);
  EXPECT_EQ(colorAt(45, 45), green);
  EXPECT_EQ(colorAt(55, 55), white);  // beyond the parent
  EXPECT_EQ(colorAt(35, 35), blue);

  Rect place;
  UXViewGetPortRect(inner, &place);
  EXPECT_EQ(place, (Rect{30, 30, 70, 70}));
  UXPoint point{1, 2};
  // Without a view to convert to, the result is in the window's coordinates: 10 + 20 + 1 and 10 +
  // 20 + 2.
  UXViewConvertPoint(&point, inner, nullptr);
  EXPECT_EQ(point, (UXPoint{31, 32}));

  // Only what has changed is drawn again.
  SetPortWindowPort(window);
  // This blackens the window behind the back of the views and asks for no update. Black that is
  // left afterwards shows what was not drawn again.
  PaintRect(&wholePlane);
  const UXRect moved{{10, 60}, 40, 40};
  UXViewSetFrame(back, &moved);
  UpdateWindows();
  EXPECT_EQ(colorAt(15, 15), white);
  EXPECT_EQ(colorAt(15, 65), red);
  EXPECT_EQ(colorAt(35, 35), blue);
  // This place lies outside both the old frame, 10 to 50 each way, and the new one, which goes
  // from 60 to 100 down.
  EXPECT_EQ(colorAt(80, 80), (RGBColor{0, 0, 0}));
  UXViewSetVisible(back, false);
  UpdateWindows();
  EXPECT_EQ(colorAt(15, 65), white);
}

TEST_F(Views, LeaveWhatTheProgramDrawsBesideItsControls) {
  add(UXViewGetRoot(window), {{10, 10}, 40, 40}, red);
  SetPortWindowPort(window);
  const OwnedRgn all(NewRgn());
  RectRgn(all.get(), &wholePlane);
  for (const bool isUpdate : {false, true}) {
    RGBForeColor(&blue);
    PaintRect(&wholePlane);
    // Both ways of drawing controls have to paint the tile and leave the blue around it alone.
    isUpdate ? UpdateControls(window, all.get()) : DrawControls(window);
    EXPECT_EQ(colorAt(15, 15), red);
    EXPECT_EQ(colorAt(60, 60), blue);
  }
}

TEST_F(Views, AreToldWhatHappensToThem) {
  heard.clear();
  const UXViewRef outer = add(UXViewGetRoot(window), {{0, 0}, 50, 50}, red);
  add(outer, {{0, 0}, 20, 20}, green);
  heard.clear();
  const UXRect moved{{10, 10}, 50, 50};
  UXViewSetFrame(outer, &moved);
  // One pair of notes, not two: the inner tile keeps its frame within its parent and hears
  // nothing.
  EXPECT_EQ(heard, "bounds place ");
  heard.clear();
  HideWindow(window);
  EXPECT_EQ(heard, "hidden hidden ");
  heard.clear();
  EXPECT_EQ(UXObjectUnregisterClass(tiles), classHasObjectsErr);
  UXViewRetain(outer);
  // The reference taken just before keeps the view alive here. Releasing it ends the outer tile
  // and the inner one with it.
  UXViewRemoveFromSuperview(outer);
  EXPECT_TRUE(IsValidView(outer));
  UXViewRelease(outer);
  EXPECT_FALSE(IsValidView(outer));
  EXPECT_EQ(heard, "destruct destruct ");
  // The pointer is stale by now. The call has to recognise that and answer with an error.
  EXPECT_EQ(UXViewSetVisible(outer, true), paramErr);
}

TEST_F(Views, TakeClicksKeysAndTheFocus) {
  const StoppedClock clock;
  const UXViewRef root = UXViewGetRoot(window);
  const UXViewRef first = add(root, {{0, 0}, 50, 50}, red), second = add(root, {{50, 0}, 50, 50}, green);
  UXViewChangeFeatures(second, viewGetsFocusOnClick, 0);
  UXViewRef focus;
  EventRecord event;
  heard.clear();
  InputScript script;
  // The first Tab gives the focus to the red tile, which notes a1, and the second passes it to the
  // green one, which notes b2.
  script.type(48, '\t').type(0, 'a').type(48, '\t').type(0, 'b');
  EXPECT_FALSE(GetNextEvent(everyEvent, &event));
  EXPECT_EQ(heard, "a1 b2 ");
  AdvanceKeyboardFocus(window);
  GetKeyboardFocus(window, &focus);
  EXPECT_EQ(focus, first);

  // The place is 110 down and 160 across on the screen, so 10 down and 60 across in the window,
  // over the second tile.
  script.at(0.1).moveMouse({110, 160}).pressButton().at(0.2).releaseButton();
  // Thirty ticks are half a second, enough for the release at 0.2.
  EXPECT_FALSE(WaitNextEvent(everyEvent, &event, 30));
  GetKeyboardFocus(window, &focus);
  EXPECT_EQ(focus, second);
  EXPECT_EQ(heard.substr(heard.size() - 4), "hit ");
  // A view that is disabled loses the focus, and nobody inherits it.
  UXViewSetEnabled(second, false);
  GetKeyboardFocus(window, &focus);
  EXPECT_EQ(focus, nullptr);
  EXPECT_EQ(UXViewFindAt(window, {10, 60}, nullptr), nullptr);
  EXPECT_EQ(UXViewFindAt(window, {10, 10}, nullptr), first);
}

// A program's handler ends the view, and lets the event go on.
TEST_F(Views, HearNoMoreWhenTheyHaveEnded) {
  const UXViewRef view = add(UXViewGetRoot(window), {{0, 0}, 50, 50}, red);
  constexpr EventType keys[] = {textInput};
  const auto end = [](EventHandlerCallRef, EventRef, Word view) -> OSErr {
    UXViewRemoveFromSuperview(view.to<UXViewRef>());
    return eventNotHandledErr;
  };
  // Installed after the handler of the class, this one runs first. It ends the view and returns
  // the event as unhandled, so the search for a handler goes on although the Tile is deleted.
  InstallEventHandler(GetControlEventTarget(view), end, keys, view, nullptr);
  SetKeyboardFocus(window, view, -1);
  heard.clear();
  InputScript script;
  script.type(0, 'a');
  EventRecord event;
  GetNextEvent(everyEvent, &event);
  EXPECT_EQ(heard.find("a"), heard.npos);
  EXPECT_NE(heard.find("destruct"), heard.npos);
}

// As in a window that shows nothing but a film.
TEST_F(Views, TakeTheFirstKeyWithoutAClick) {
  const UXViewRef root = UXViewGetRoot(window), view = add(root, {{0, 0}, 50, 50}, red);
  UXViewRef focus;
  EventRecord event;
  GetKeyboardFocus(window, &focus);
  EXPECT_EQ(focus, nullptr) << "it must be free for whoever asks for it";
  heard.clear();
  InputScript script;
  script.type(49, ' ').type(0, 'a');
  EXPECT_FALSE(GetNextEvent(1 << eventKeyDown, &event));
  // The space is noted as a character like others, so the string begins with a blank.
  EXPECT_EQ(heard, " 1 a1 ");
  // It may have been in a window of its own meanwhile, as in full screen.
  UXViewRetain(view);
  // The extra reference keeps the view from ending while it has no parent. Back in the window it
  // gets the next key, again without a click.
  UXViewRemoveFromSuperview(view);
  UXViewAddSubview(root, view);
  UXViewRelease(view);
  heard.clear();
  script.type(0, 'c');
  EXPECT_FALSE(GetNextEvent(1 << eventKeyDown, &event));
  EXPECT_EQ(heard, "c1 ");
  // A program that takes the focus away wants the keys itself.
  ClearKeyboardFocus(window);
  script.type(0, 'b');
  // Unlike at the start, where no view had asked for the focus yet, the key now comes back as a
  // record and is not given to the view.
  EXPECT_TRUE(GetNextEvent(1 << eventKeyDown, &event));
}
