// Input on its way to windows: as records or through handlers, each piece once.
#include <gtest/gtest.h>

#include <string>

#include "host/dialogs.h"
#include "host/events.h"
#include "host/grevel.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "host/windows.h"

namespace {

// Filled by note(), and cleared by the tests that compare it.
std::string heard;

WindowRef newDocument(const Rect& place, std::uint32_t attributes) {
  WindowRef window;
  CreateNewWindow(documentWindow, attributes, &place, &window);
  ShowWindow(window);
  return window;
}

// Writes down what arrives and passes it on, so that standard behaviour such as closing still
// follows.
OSErr note(EventHandlerCallRef next, EventRef event, Word) {
  const EventType type = GetEventType(event);
  if (type == windowActivated) heard += "+";
  if (type == windowDeactivated) heard += "-";
  if (type == windowDrawContent) heard += "draw ";
  if (type == windowClose) heard += "close ";
  if (type == rawKeyDown) {
    char character = 0;
    GetEventParameter(event, keyCharacterParameter, characterType, 1, &character);
    heard += character;
  }
  return CallNextEventHandler(next, event);
}
constexpr EventType noted[] = {windowActivated, windowDeactivated, windowDrawContent, windowClose,
                               rawKeyDown};

Rect contentOf(WindowRef window) {
  Rect bounds{};
  GetWindowBounds(window, contentRegion, &bounds);
  return bounds;
}

}  // namespace

TEST(WindowEvents, ComeAsRecordsToProgramsThatAskForThem) {
  const StoppedClock clock;
  InputScript script;
  // Without the standard handler these windows leave their events to the program. The second one
  // is made last and so lies in front.
  const WindowRef back = newDocument({100, 100, 200, 200}, 0), front = newDocument({300, 100, 400, 200}, 0);
  script.type(0, 'a');
  EventRecord event;
  ASSERT_TRUE(GetNextEvent(everyEvent, &event));
  // The key was queued first, yet the activation comes ahead of it, and only for the window that
  // ended up in front.
  EXPECT_EQ(event.what, eventActivate);
  EXPECT_EQ(event.message, Word(front));
  EXPECT_EQ(event.modifiers, modifierActive);
  // This yields two records: the front window is deactivated, with modifiers of 0, and then the
  // other is activated. The key follows them.
  SelectWindow(back);
  ASSERT_TRUE(GetNextEvent(everyEvent, &event));
  EXPECT_EQ(event.message, Word(front));
  EXPECT_EQ(event.modifiers, 0);
  ASSERT_TRUE(GetNextEvent(everyEvent, &event));
  EXPECT_EQ(event.message, Word(back));
  ASSERT_TRUE(GetNextEvent(everyEvent, &event));
  EXPECT_EQ(event.what, eventKeyDown);
  // Updates come after input, from the front window to the back. Their order has changed with
  // SelectWindow.
  for (const WindowRef window : {back, front}) {
    ASSERT_TRUE(GetNextEvent(everyEvent, &event));
    EXPECT_EQ(event.what, eventUpdate);
    EXPECT_EQ(event.message, Word(window));
    // BeginUpdate empties the region that waits for drawing. Without it the same update would be
    // reported again.
    BeginUpdate(window);
    EndUpdate(window);
  }
  EXPECT_FALSE(GetNextEvent(everyEvent, &event));
  DisposeWindow(front);
  DisposeWindow(back);
}

TEST(WindowEvents, GoToHandlersOfWindowsThatHaveTheStandardOne) {
  const StoppedClock clock;
  InputScript script;
  heard.clear();
  const WindowRef window =
      newDocument({100, 100, 200, 200}, windowHasStandardHandler | windowHasCloseBox | windowIsResizable);
  InstallEventHandler(GetWindowEventTarget(window), note, noted, 0, nullptr);
  EventRecord event;
  script.type(0, 'a');
  ASSERT_TRUE(GetNextEvent(everyEvent, &event));  // nobody has taken it
  EXPECT_EQ(event.what, eventKeyDown);
  EXPECT_FALSE(GetNextEvent(everyEvent, &event));
  // Activation, key and drawing come in the same order as with records, but through the handler.
  // The key, which nobody took, came as a record as well.
  EXPECT_EQ(heard, "+adraw ");

  // The press is 10 above the content, in the title bar. Moving 5 down and 20 across shifts all
  // four edges by as much.
  script.moveMouse({90, 150}).pressButton().at(0.1).moveMouse({95, 170}).at(0.2).releaseButton();
  EXPECT_FALSE(GetNextEvent(everyEvent, &event));
  EXPECT_EQ(contentOf(window), (Rect{105, 120, 205, 220}));

  // The content now ends at 205 and 220, so this press is in its corner. Moving 10 down and 20
  // across changes the bottom to 215 and the right to 240, while the other edges stay.
  script.at(0.1).moveMouse({200, 215}).pressButton().at(0.2).moveMouse({210, 235}).at(0.3).releaseButton();
  EXPECT_FALSE(WaitNextEvent(everyEvent, &event, 60));
  EXPECT_EQ(contentOf(window), (Rect{105, 120, 215, 240}));

  heard.clear();
  // The content begins at 105 and 120, so this is 11 above it and 13 from its left, on the close
  // box.
  script.at(0.1).moveMouse({94, 133}).pressButton().at(0.2).releaseButton();
  EXPECT_FALSE(WaitNextEvent(everyEvent, &event, 60));
  EXPECT_EQ(heard, "close ");
  EXPECT_FALSE(IsValidWindow(window));
}

TEST(WindowEvents, AModalLoopKeepsInputFromWindowsBehind) {
  const StoppedClock clock;
  heard.clear();
  const WindowRef back = newDocument({100, 100, 200, 200}, windowHasStandardHandler);
  const WindowRef front = newDocument({300, 100, 400, 200}, windowHasStandardHandler);
  EXPECT_EQ(RunAppModalLoopForWindow(front), userCanceledErr);  // nobody is there to end it
  const auto end = [](EventHandlerCallRef, EventRef, Word window) {
    // The result of this call is also the handler's, so the key counts as handled when the loop
    // has been told to end.
    return QuitAppModalLoopForWindow(window.to<WindowRef>());
  };
  InstallEventHandler(GetWindowEventTarget(front), end, rawKeyDown, front, nullptr);
  InputScript script;
  // The click falls into the window behind and must not bring it to the front. The key goes to the
  // front window, whose handler ends the loop.
  script.at(0.1).moveMouse({150, 150}).pressButton().releaseButton().at(0.2).type(0, 'x');
  EXPECT_EQ(RunAppModalLoopForWindow(front), noErr);
  EXPECT_EQ(FrontWindow(), front);
  DisposeWindow(front);
  EXPECT_EQ(RunAppModalLoopForWindow(front), paramErr);
  DisposeWindow(back);
}

TEST(WindowEvents, DialogsAndSheetsKeepPressesFromTheWindowBehind) {
  const StoppedClock clock;
  const auto count = [](EventHandlerCallRef, EventRef, Word presses) {
    ++*presses.to<int*>();
    return OSErr{noErr};
  };
  int presses = 0;
  const WindowRef back = newDocument({100, 100, 600, 900}, windowHasStandardHandler);
  InstallEventHandler(GetWindowEventTarget(back), count, mouseDown, &presses, nullptr);
  InputScript script;
  // The place is 10 pixels inside the lower right corner of the window, where neither the alert
  // nor the sheet should cover it.
  const auto press = [&] { script.at(0.1).moveMouse({590, 890}).pressButton().at(0.2).releaseButton(); };
  EventRecord event;
  press();
  WaitNextEvent(everyEvent, &event, 30);
  // This first press shows that the window gets it when nothing is in the way, so later counts
  // mean something.
  EXPECT_EQ(presses, 1);

  press();
  // The press at 0.1 comes while the alert is open, and Return at 0.3 then chooses its default
  // button, item 1.
  script.at(0.3).type(keyReturn, '\r');
  std::int16_t item = 0;
  StandardAlert(stopAlert, ConstStr255Param("\2No"), nullptr, nullptr, &item);
  EXPECT_EQ(item, 1);
  EXPECT_EQ(presses, 1);

  WindowRef sheet = nullptr;
  const Rect place{0, 0, 100, 200};
  CreateNewWindow(sheetWindow, windowHasStandardHandler, &place, &sheet);
  ShowSheetWindow(sheet, back);
  press();
  WaitNextEvent(everyEvent, &event, 30);
  const Rect before = contentOf(sheet);
  // The press is in the title bar of the window behind. It can still be dragged and takes its
  // sheet along, 10 pixels to the right.
  script.at(0.1).moveMouse({90, 500}).pressButton().at(0.2).moveMouse({95, 510}).at(0.3).releaseButton();
  WaitNextEvent(everyEvent, &event, 30);
  EXPECT_EQ(presses, 1);
  EXPECT_EQ(contentOf(sheet).left, before.left + 10);
  HideSheetWindow(sheet);
  press();
  WaitNextEvent(everyEvent, &event, 30);
  // With the sheet hidden the window gets its presses again.
  EXPECT_EQ(presses, 2);
  DisposeWindow(sheet);
  DisposeWindow(back);
}

// A handler may end everything that the event was on its way through.
TEST(WindowEvents, HandlersMayDisposeOfTheirWindow) {
  const WindowRef window = newDocument({100, 100, 200, 200}, windowHasStandardHandler);
  const auto dispose = [](EventHandlerCallRef next, EventRef event, Word data) {
    DisposeWindow(data.to<WindowRef>());
    return CallNextEventHandler(next, event);
  };
  EventHandlerRef handler;
  InstallEventHandler(GetWindowEventTarget(window), note, noted, 0, nullptr);
  // Installed later, this handler runs before note(). It disposes of the window and then still
  // calls the next handler, which must not fail on what is gone.
  InstallEventHandler(GetWindowEventTarget(window), dispose, windowDrawContent, window, &handler);
  UpdateWindows();
  EXPECT_FALSE(IsValidWindow(window));
  // The handler went with its window, so its reference is no longer accepted.
  EXPECT_EQ(RemoveEventHandler(handler), paramErr);
}
