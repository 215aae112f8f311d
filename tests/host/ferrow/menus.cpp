/*
 * Drives menus as a user would and checks what programs get back. Tests queue mouse moves, clicks
 * and keys in an InputScript before they call MenuSelect or PopUpMenuSelect, because those calls
 * keep control until the user has finished. Their result holds the menu's ID in the high 16 bits
 * and the item's number in the low 16, and 0 means that nothing was chosen. Points give the
 * vertical coordinate first, so {50, 40} is 50 down and 40 across. Later tests follow commands
 * from menus to event handlers and ask what lies under the place of the menu bar.
 */
#include "host/menus.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string>

#include "host/clock.h"
#include "host/controls.h"
#include "host/events.h"
#include "host/ferrow/input.h"
#include "host/files.h"
#include "host/grevel.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "host/windows.h"
#include "tests/support/host_folder.h"

namespace {

// A Str255 begins with its length and has no terminator, so the string is built from text + 1 with
// text[0] characters. For "Open..." that length is 7.
std::string textOf(MenuRef menu, std::uint16_t item) {
  Str255 text;
  GetMenuItemText(menu, item, text);
  return {reinterpret_cast<char*>(text + 1), text[0]};
}

bool isInDesktop(Point place) { return PtInRgn(place, GetGrayRgn()); }

}  // namespace

TEST(Menus, ReadMarksOnlyWhereTheyAreMeant) {
  const MenuRef menu = NewMenu(5, PascalText("Export"));
  // AppendMenu reads marks: a semicolon parts items, a slash gives the key, a parenthesis
  // disables, and a lone hyphen is a dividing line. This makes three items.
  AppendMenu(menu, PascalText("Open.../O;-;(Close"));
  // InsertMenuItemText takes the same marks as plain text. Put after item 1, the new item is
  // number 2 and pushes the line to 3 and Close to 4.
  InsertMenuItemText(menu, PascalText("A;B (C/D)"), 1);
  ASSERT_EQ(CountMenuItems(menu), 4);
  EXPECT_EQ(textOf(menu, 1), "Open...");
  EXPECT_EQ(textOf(menu, 2), "A;B (C/D)");
  EXPECT_TRUE(IsMenuItemEnabled(menu, 2));
  EXPECT_FALSE(IsMenuItemEnabled(menu, 3));
  EXPECT_FALSE(IsMenuItemEnabled(menu, 4));
  // The text is UTF-8. The accented letter fits into one byte of the item's text, \xE9, while the
  // Cyrillic one has no such byte and is read back as a question mark.
  EXPECT_EQ(SetMenuItemTextWithMRString(menu, 3, MRLiteral("Caf\xC3\xA9 \xD0\x96")), noErr);
  EXPECT_EQ(textOf(menu, 3), "Caf\xE9 ?") << "what cannot be shown is no reason to keep the old text";
  const std::int16_t narrow = GetMenuWidth(menu);
  // The width was asked for once already, so this fails if the menu keeps its old measure after an
  // item's text has changed.
  SetMenuItemText(menu, 4, PascalText("Close everything without asking"));
  EXPECT_GT(GetMenuWidth(menu), narrow);
  DisposeMenu(menu);
  EXPECT_EQ(CountMenuItems(menu), 0);
}

// An FSSpec has no place for every name. Users see the whole one, and programs find the file by what they gave.
TEST(Menus, ListFilesByTheirNames) {
  const std::string file = scratchFolder() / "\u0424\u0438\u043B\u044C\u043C.mov";
  FSSpec spec;
  std::ofstream(file) << "film";
  ASSERT_EQ(NativePathNameToFSSpec(file.c_str(), &spec), noErr);
  const MenuRef menu = NewMenu(5, PascalText("Films")), same = NewMenu(6, PascalText("Films"));
  InsertMenuItemText(menu, spec.name, 0);
  EXPECT_EQ(textOf(menu, 1), stringOf(spec.name));
  AppendMenu(same, PascalText("x"));
  SetMenuItemTextWithMRString(same, 1, MRLiteral("\u0424\u0438\u043B\u044C\u043C.mov"));
  // Both menus have the same title, so their widths depend on the item. They agree if the first
  // menu draws the file's whole name, though its text is what the FSSpec holds.
  EXPECT_EQ(GetMenuWidth(menu), GetMenuWidth(same));
  DisposeMenu(menu);
  DisposeMenu(same);
}

TEST(Menus, LetTheUserChoose) {
  const StoppedClock clock;
  const MenuRef file = NewMenu(1, PascalText("File")), edit = NewMenu(2, PascalText("Edit"));
  AppendMenu(file, PascalText("New/N;Open/O"));
  AppendMenu(edit, PascalText("(Undo/Z;Cut;Copy"));
  InsertMenu(file, 0);
  InsertMenu(edit, 0);
  // The whole gesture is queued first: press at 0, move at 0.1, release at 0.2. HiliteMenu(0) then
  // takes the highlight off the title, which MenuSelect leaves to its caller.
  const auto choose = [&](Point from, Point to) {
    InputScript script;
    script.moveMouse(from).pressButton().at(0.1).moveMouse(to).at(0.2).releaseButton();
    const std::int32_t choice = MenuSelect(from);
    HiliteMenu(0);
    return choice;
  };
  // Menu 1 in the high half and item 2 in the low half make 0x10002.
  EXPECT_EQ(choose({10, 30}, {50, 40}), 0x10002);
  EXPECT_EQ(choose({10, 60}, {70, 70}), 0x20003);
  EXPECT_EQ(choose({10, 60}, {32, 70}), 0);    // disabled
  EXPECT_EQ(choose({10, 60}, {300, 300}), 0);  // beside it
  EXPECT_EQ(MenuKey('o'), 0x10002);
  // The key belongs to Undo, which is disabled, so it chooses nothing. The line before shows that
  // lower case finds a key given in upper case.
  EXPECT_EQ(MenuKey('z'), 0);

  // This takes the menu out of the list but does not dispose of it, so the same handle can be
  // inserted again below.
  DeleteMenu(2);
  EXPECT_EQ(GetMenuHandle(2), nullptr);
  // With -1 the menu can be found by its ID but gets no title in the bar, as menus that pop up
  // need.
  InsertMenu(edit, -1);
  EXPECT_EQ(GetMenuHandle(2), edit);
  InputScript script;
  script.moveMouse({200, 210}).pressButton().at(0.1).moveMouse({220, 210}).at(0.2).releaseButton();
  // Item 2 is placed with its top at 190. The press at 200 is therefore over it, and 220 is one
  // item further down, over item 3.
  EXPECT_EQ(PopUpMenuSelect(edit, 190, 200, 2), 0x20003);
}

TEST(Menus, ScrollToWhatTheScreenHasNoRoomFor) {
  const StoppedClock clock;
  const MenuRef menu = NewMenu(1, PascalText("Chapters"));
  for (int i = 0; i < 100; ++i) AppendMenu(menu, PascalText("Chapter"));
  InsertMenu(menu, 0);
  InputScript script;
  // The pointer rests on the bottom edge from 0.1 to 8, long enough to scroll through 100 items.
  // It then goes up by 10 pixels, onto the last item, before the release.
  script.moveMouse({10, 30}).pressButton().at(0.1).moveMouse({767, 40}).at(8).moveMouse({757, 40});
  script.at(8.1).releaseButton();
  EXPECT_EQ(MenuSelect({10, 30}), 0x10000 + 100);
  // The way back up ends under the title.
  script.at(0).moveMouse({10, 30}).pressButton().at(0.1).moveMouse({767, 40}).at(8).moveMouse({22, 40});
  // Resting just below the bar until 16 has scrolled back to the top, so 30 down is over item 1
  // again.
  script.at(16).moveMouse({30, 40}).at(16.1).releaseButton();
  EXPECT_EQ(MenuSelect({10, 30}), 0x10001);
  script.at(0).moveMouse({10, 30}).pressButton().at(0.5).moveMouse({60, 40}).turnWheel(4).at(0.6);
  script.releaseButton();
  // The pointer starts over item 2, and four turns of the wheel move three items each: 2 + 12 =
  // 14.
  EXPECT_EQ(MenuSelect({10, 30}), 0x10000 + 2 + 4 * 3);
  // One that pops up shows the item that is chosen now.
  script.at(0).moveMouse({305, 210}).pressButton().at(0.1).releaseButton();
  // Item 50 has its top at 300, so a press and release at 305 hits it without any scrolling.
  EXPECT_EQ(PopUpMenuSelect(menu, 300, 200, 50), 0x10000 + 50);
  DisposeMenu(menu);
}

TEST(Menus, StayOpenAfterAClick) {
  const StoppedClock clock;
  const MenuRef file = NewMenu(1, PascalText("File")), edit = NewMenu(2, PascalText("Edit"));
  AppendMenu(file, PascalText("New;Open"));
  AppendMenu(edit, PascalText("Cut;Copy"));
  InsertMenu(file, 0);
  InsertMenu(edit, 0);
  // Here the press is fetched as an event first and its place handed to MenuSelect, as in a
  // program's own event loop. The release that follows at 0.1 must not close the menu.
  const auto choose = [] {
    EventRecord press;
    EXPECT_TRUE(GetNextEvent(1 << eventMouseDown, &press));
    const std::int32_t choice = MenuSelect(press.where);
    HiliteMenu(0);
    return choice;
  };
  // The second click chooses an item, falls beside the menu, or hits the title of the open menu
  // again. The last two close it with 0.
  const struct {
    Point second;
    std::int32_t choice;
  } clicks[] = {{{50, 40}, 0x10002}, {{300, 300}, 0}, {{10, 30}, 0}};
  for (const auto& click : clicks) {
    InputScript script;
    script.moveMouse({10, 30}).pressButton().at(0.1).releaseButton().at(1).moveMouse(click.second);
    script.at(2).pressButton().at(2.1).releaseButton();
    EXPECT_EQ(choose(), click.choice) << click.second.v;
  }
  // To the next title, and away with Escape.
  InputScript script;
  // With a menu open, moving over another title is enough to switch to it, without a button. The
  // click at 3 then finds the first item of Edit.
  script.moveMouse({10, 30}).pressButton().at(0.1).releaseButton().at(1).moveMouse({10, 60});
  script.at(2).moveMouse({30, 70}).at(3).pressButton().at(3.1).releaseButton();
  EXPECT_EQ(choose(), 0x20001);
  script.at(0).moveMouse({10, 30}).pressButton().at(0.1).releaseButton().at(1).moveMouse({30, 40});
  // Had Escape not closed the menu, the click at 3 would choose item 1 and the result would be
  // 0x10001.
  script.at(2).type(keyEscape, '\x1B').at(3).pressButton().at(3.1).releaseButton();
  EXPECT_EQ(choose(), 0);
  DisposeMenu(file);
  DisposeMenu(edit);
}

TEST(Menus, FollowTheKeysWhileTheyAreOpen) {
  constexpr char enter = 13, left = 28, right = 29, up = 30, down = 31;
  const StoppedClock clock;
  const MenuRef file = NewMenu(1, PascalText("File")), edit = NewMenu(2, PascalText("Edit"));
  AppendMenu(file, PascalText("New;Open;-;Quit"));
  AppendMenu(edit, PascalText("(Undo;Cut;Copy"));
  InsertMenu(file, 0);
  InsertMenu(edit, 0);
  // Up and down pass over what cannot be chosen and wrap round: from nothing, three downs go 1, 2,
  // 4, and a fourth returns to 1. Left and right wrap round the bar likewise, so left from File
  // opens Edit. Enter with no item chosen gives 0.
  const struct {
    std::string keys;
    std::int32_t choice;
  } cases[] = {
      {{down, down, down, enter}, 0x10004},  // over the line
      {{down, down, down, down, ' '}, 0x10001},
      {{up, up, enter}, 0x10002},
      {{right, down, enter}, 0x20003},  // the first that can be chosen is so already
      {{left, right, enter}, 0x10001},
      {{down, 27}, 0},
      {{enter}, 0},
  };
  for (const auto& each : cases) {
    InputScript script;
    script.moveMouse({10, 30}).pressButton().at(0.1).releaseButton().at(1);
    for (const char key : each.keys) script.type(key == 27 ? keyEscape : 0, key);
    // A click beside the menu ends the loop if the keys have left it open, so that a failing case
    // cannot wait for ever.
    script.at(3).moveMouse({300, 300}).pressButton().at(3.1).releaseButton();
    EventRecord press;
    EXPECT_TRUE(GetNextEvent(1 << eventMouseDown, &press));
    EXPECT_EQ(MenuSelect(press.where), each.choice) << &each - cases;
    HiliteMenu(0);
  }
  DisposeMenu(file);
  DisposeMenu(edit);
}

// Windows can be narrower than their menu bar.
TEST(Menus, CanAllBeReachedWhereTheBarIsNarrow) {
  constexpr char enter = 13, left = 28, down = 31;
  const StoppedClock clock;
  for (std::int16_t id = 1; id <= 4; ++id) {
    const MenuRef menu = NewMenu(id, PascalText(std::string(100, 'M')));  // more than half of the screen
    AppendMenu(menu, PascalText("Item"));
    InsertMenu(menu, 0);
  }
  // No second click is queued here. Either the keys finish the choice, or MenuSelect has to return
  // by itself, as it does for a press at the right end of the bar.
  const auto press = [](Point place, const std::string& keys) {
    InputScript script;
    script.moveMouse(place).pressButton().at(0.1).releaseButton().at(1);
    for (const char key : keys) script.type(0, key);
    EventRecord event;
    EXPECT_TRUE(GetNextEvent(1 << eventMouseDown, &event));
    const std::int32_t choice = MenuSelect(event.where);
    HiliteMenu(0);
    return choice;
  };
  constexpr Point title{10, 30}, more{10, 1018};
  for (std::int32_t id = 1; id <= 5; ++id) {
    // One title fits at a time, and each press on the right end brings the next one to the left.
    // The fifth round gives (5 - 1) % 4 = 0, so menu 1 has come round again.
    EXPECT_EQ(press(title, {down, enter}), (id - 1) % 4 * 0x10000 + 0x10001);
    EXPECT_EQ(press(more, ""), 0);
  }
  // Five presses on the right end have left menu 2 in front. Left goes to 1, and left again wraps
  // to 4.
  EXPECT_EQ(press(title, {left, left, enter}), 0x40001);
  for (std::int16_t id = 1; id <= 4; ++id) DisposeMenu(GetMenuHandle(id));
}

// Programs build menus anew whenever their windows change.
TEST(Menus, MayChangeWhileTheyAreOpen) {
  const StoppedClock clock;
  // Static, because lambdas that serve as plain function pointers cannot capture it.
  static MenuRef menu;
  const EventLoopTimerProcedure changes[] = {
      [](EventLoopTimerRef, void*) { DisposeMenu(menu); },
      [](EventLoopTimerRef, void*) { DeleteMenuItem(menu, 1); },
      [](EventLoopTimerRef, void*) { AppendMenu(menu, PascalText("Third")); },
  };
  // The pointer is over item 2 when the change comes. A disposed menu gives nothing, and with item
  // 1 deleted there is no second item left. Appending a third does not disturb the second.
  const std::int32_t chosen[] = {0, 0, 0x10002};
  for (std::size_t i = 0; i < std::size(changes); ++i) {
    menu = NewMenu(1, PascalText("Window"));
    AppendMenu(menu, PascalText("First;Second"));
    InsertMenu(menu, 0);
    EventLoopTimerRef timer;
    // The timer fires once at 0.15, between the move at 0.1 and the release at 0.2, so the change
    // happens inside MenuSelect.
    InstallEventLoopTimer(GetMainEventLoop(), 0.15, 0, changes[i], nullptr, &timer);
    InputScript script;
    script.moveMouse({10, 30}).pressButton().at(0.1).moveMouse({50, 40}).at(0.2).releaseButton();
    EXPECT_EQ(MenuSelect({10, 30}), chosen[i]) << i;
    RemoveEventLoopTimer(timer);
    DisposeMenu(menu);
  }
}

TEST(PopUpButtons, BeginWithTheFirstItem) {
  const MenuRef menu = NewMenu(128, PascalText("Size"));
  AppendMenu(menu, PascalText("Small;Large"));
  // The button looks its menu up by the ID 128, so the menu must be in the list before the button
  // is created.
  InsertMenu(menu, -1);
  const Rect bounds{100, 100, 200, 300}, place{10, 10, 30, 150};
  const WindowRef window = NewWindow(&bounds);
  ControlRef button = nullptr;
  ASSERT_EQ(CreatePopupButtonControl(window, &place, nullptr, 128, &button), noErr);
  EXPECT_EQ(GetControlValue(button), 1);
  EXPECT_EQ(GetControlMaximum(button), 2);
  DisposeWindow(window);
  DisposeMenu(menu);
}

// From a click in the bar, or a key, to whoever carries the command out.
TEST(Menus, SendCommands) {
  const StoppedClock clock;
  const MenuRef file = NewMenu(1, PascalText("File"));
  AppendMenu(file, PascalText("Go/G;Quit/Q"));
  SetMenuItemCommandID(file, 1, 'go  ');
  SetMenuItemCommandID(file, 2, quitCommand);
  InsertMenu(file, 0);
  DrawMenuBar();
  static int commands;
  static bool looksOpen;
  // Item 1 starts disabled, and the handler enables it when asked for its status. The commands can
  // be counted only if that question comes before the choice.
  DisableMenuItem(file, 1);
  const auto count = [](EventHandlerCallRef, EventRef event, Word) -> OSErr {
    CommandRecord command;
    GetEventParameter(event, directObject, commandType, sizeof command, &command);
    // Quit is turned away too, so that it goes on to the handler that ends the event loop.
    if (command.command != 'go  ') return eventNotHandledErr;
    if (GetEventType(event) == updateCommandStatus) {
      EnableMenuItem(command.menu, command.item);
    } else {
      ++commands;
      RGBColor beside, title;
      GetPixel(*(**GetMainDevice()).pixMap, 5, 3, &beside);
      GetPixel(*(**GetMainDevice()).pixMap, 12, 3, &title);
      // The first pixel lies left of the title and the second within it. They differ while the
      // title is highlighted, and |= remembers it if that happens even once.
      looksOpen |= title != beside;
    }
    return noErr;
  };
  constexpr EventType types[] = {processCommand, updateCommandStatus};
  EventHandlerRef handler;
  InstallEventHandler(GetApplicationEventTarget(), count, types, 0, &handler);
  InputScript script;
  script.moveMouse({10, 30}).pressButton().at(0.1).moveMouse({30, 40}).at(0.2).releaseButton();
  script.at(0.5).press(keyCommand).type(5, 'g').type(12, 'q').release(keyCommand);
  RunApplicationEventLoop();
  // One command came from the click and one from Command-G. Command-Q ended the loop.
  EXPECT_EQ(commands, 2);
  // F10 opens the first menu, where Return chooses the first item.
  script.at(0.1)
      .type(keyMenuBar, functionKey)
      .at(0.2)
      .type(keyReturn, '\r')
      .at(0.3)
      .type(keyMenuBar, functionKey);
  // Down and Return choose Quit at 0.4. Command-Q at 5 ends the loop if that fails, and the check
  // of the time below tells the two apart.
  script.at(0.4).type(0, '\x1F').type(keyReturn, '\r').at(5).press(keyCommand).type(12, 'q');
  const double begin = GetCurrentEventTime();
  RunApplicationEventLoop();
  EXPECT_EQ(commands, 3);
  EXPECT_LT(GetCurrentEventTime(), begin + 1) << "the second item ends the loop";
  EXPECT_FALSE(looksOpen) << "the menu, while the command is carried out";
  RemoveEventHandler(handler);
}

TEST(MenuBar, GivesItsPlaceToTheDesktopWhileItIsHidden) {
  EXPECT_FALSE(isInDesktop({5, 5}));
  const Rect whole = (**GetMainDevice()).rect;
  WindowRef window;
  // This window covers the screen with the bar's place, so FindWindow shows which of the two comes
  // first there.
  CreateNewWindow(overlayWindow, 0, &whole, &window);
  ShowWindow(window);
  WindowRef found;
  EXPECT_EQ(FindWindow({5, 5}, &found), inMenuBar);
  HideMenuBar();
  // Hiding is counted: after two calls to hide, one call to show leaves the bar hidden, and the
  // second brings it back.
  HideMenuBar();
  ShowMenuBar();
  EXPECT_TRUE(isInDesktop({5, 5}));
  EXPECT_EQ(FindWindow({5, 5}, &found), inContent);
  ShowMenuBar();
  EXPECT_FALSE(isInDesktop({5, 5}));
  EXPECT_EQ(FindWindow({5, 5}, &found), inMenuBar);
  DisposeWindow(window);
}
