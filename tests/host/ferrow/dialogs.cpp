/*
 * Runs dialogs, alerts and file panels with no person present. An InputScript queues keys, clicks
 * and their times, and ModalDialog, StandardAlert or a panel then uses them up and answers with
 * the item that was hit. The input is queued before the call, because the call itself runs the
 * event loop. The Dialogs fixture gives its tests one dialog with four numbered items; the tests
 * after it make their own. Results are read back as item numbers, texts and pixels of the dialog's
 * port.
 */
#include "host/dialogs.h"

#include <gtest/gtest.h>

#include <cstring>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "host/cursors.h"
#include "host/events.h"
#include "host/file_panels.h"
#include "host/grevel/cursor.h"
#include "host/grevel/simulatedscreen.h"
#include "host/memory.h"
#include "host/menus.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/scrap.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"
#include "host/text.h"
#include "host/text_edit.h"
#include "host/window_server.h"

namespace {

Handle noItems() {
  // An item list begins with the number of its items less one, in big-endian order, so -1 stands
  // for an empty list.
  const Big<std::int16_t> none = -1;
  Handle items = nullptr;
  QRMemPtrToHand(&none, &items, sizeof none);
  return items;
}

// OK, Cancel, a check box and a name, in a window whose contents begin at (100, 100).
class Dialogs : public testing::Test {
 protected:
  Dialogs() {
    const Rect bounds{100, 100, 300, 400};
    dialog = NewFeaturesDialog(nullptr, &bounds, nullptr, true, 1, inFrontOfAll, false, {}, noItems(),
                               dialogHasThemeControls);
    // Items are numbered from 1 in the order they are added, and the tests use these numbers: 1
    // OK, 2 Cancel, 3 the check box, 4 the name. Places are local to the window, so a click at
    // global {280, 345} is local {180, 245} and hits OK.
    add(buttonItem, {170, 200, 190, 290}, "\2OK");
    add(buttonItem, {170, 100, 190, 190}, "\6Cancel");
    add(checkBoxItem, {10, 10, 28, 200}, "\4Loop");
    add(editTextItem, {40, 10, 60, 200}, "\5movie");
    SetDialogDefaultItem(dialog, 1);
    SetDialogCancelItem(dialog, 2);
  }
  // Some tests have already disposed of the dialog, so DisposeDialog must accept one that is gone.
  ~Dialogs() override { DisposeDialog(dialog); }

  // Adds behind the last item, so after the insertion the count is also the number of the new
  // item. The title is a Pascal string with its length in front.
  void add(std::int16_t kind, const Rect& place, const char* title) {
    InsertDialogItem(dialog, CountDITL(dialog), kind, nullptr, &place);
    SetControlTitle(control(CountDITL(dialog)), reinterpret_cast<ConstStr255Param>(title));
  }
  ControlRef control(std::int16_t item) {
    ControlRef found = nullptr;
    GetDialogItemAsControl(dialog, item, &found);
    return found;
  }
  std::string textOfItem(std::int16_t item) {
    Str255 text{};
    GetDialogItemText(control(item), text);
    return stringOf(text);
  }
  // Reads the text as Unicode, where textOfItem() gets one byte a letter and shows "?" for those
  // it has no byte for. An item without text gives an empty string.
  std::string unicodeOfItem(std::int16_t item) {
    Owned<MRStringRef> text;
    Size size = 0;
    GetControlData(control(item), 0, 'cfst', sizeof(MRStringRef), text.out(), &size);
    char utf8[256] = {};
    if (text) MRStringGetCString(text, utf8, sizeof utf8, encodingUTF8);
    return utf8;
  }
  // Draws the dialog afresh and collects the green part of each pixel row by row, so that two
  // looks can be compared with ==.
  std::vector<std::uint16_t> pictureOf(std::int16_t item) {
    DrawDialog(dialog);
    Rect place;
    GetDialogItem(dialog, item, nullptr, nullptr, &place);
    std::vector<std::uint16_t> picture;
    for (std::int16_t v = place.top; v < place.bottom; ++v) {
      for (std::int16_t h = place.left; h < place.right; ++h) {
        RGBColor color;
        GetPixel(*GetPortPixMap(GetDialogPort(dialog)), h, v, &color);
        picture.push_back(color.green);
      }
    }
    return picture;
  }
  std::int16_t runModal() {
    // Begins with -1, so an item that was never set is not taken for the 0 of a dialog that has
    // ended.
    std::int16_t item = -1;
    ModalDialog(nullptr, &item);
    return item;
  }

  // These members are made before the body of the constructor runs. The clock is then stopped and
  // the input there when the dialog is created; without a user none would be made, as the last
  // test shows.
  const StoppedClock clock;
  InputScript user;
  DialogRef dialog = nullptr;
};

}  // namespace

TEST_F(Dialogs, AnswerTheButtonThatEndsThem) {
  user.type(keyReturn, '\r');
  EXPECT_EQ(runModal(), 1);
  user.type(keyEscape, '\x1B');
  EXPECT_EQ(runModal(), 2);
  // Local {180, 145}, on Cancel.
  user.moveMouse({280, 245}).pressButton().at(0.1).releaseButton();
  EXPECT_EQ(runModal(), 2);
  HiliteControl(control(1), inactivePart);
  // If the Return were taken, the answer would be 1. It has to be passed over, so that Escape ends
  // the dialog with 2.
  user.type(keyReturn, '\r').type(keyEscape, '\x1B');
  EXPECT_EQ(runModal(), 2) << "a button that is off is not pressed";
  HiliteControl(control(1), 0);
  DeactivateControl(control(1));
  // Now OK is clicked and Return typed, and both must have no effect before the Escape at 0.3.
  user.at(0.1).moveMouse({280, 345}).pressButton().at(0.2).releaseButton();
  user.type(keyReturn, '\r').at(0.3).type(keyEscape, '\x1B');
  EXPECT_EQ(runModal(), 2) << "nor is an inactive one";
}

TEST_F(Dialogs, TellWhatIsClickedAndTyped) {
  user.moveMouse({115, 115}).pressButton().at(0.1).releaseButton();
  EXPECT_EQ(runModal(), 3);
  // Selects all of "movie", so the first letter typed replaces it.
  SelectDialogItemText(dialog, 4, 0, 5);
  user.type(0, 'f');
  EXPECT_EQ(runModal(), 4);
  EXPECT_EQ(textOfItem(4), "f");
  // Home, a letter, End, Page Up, another letter
  for (const char key : {'\1', 'a', '\4', '\xB', 'z'}) {
    // After "f", Home and 'a' give "af". End goes behind the f, Page Up leaves the insertion point
    // there, and 'z' comes last. Keys that only move also answer with the item.
    user.type(0, key);
    EXPECT_EQ(runModal(), 4);
  }
  EXPECT_EQ(textOfItem(4), "afz");
  user.type(51, '\b');
  EXPECT_EQ(runModal(), 4);
  EXPECT_EQ(textOfItem(4), "af");
  // The mouse goes out over the text and back: nothing is selected.
  user.at(0.1).moveMouse({150, 112}).pressButton().at(0.2).moveMouse({150, 180});
  // The mouse is back where it was pressed, at the front of the text, so the hyphen is inserted
  // there and replaces nothing.
  user.at(0.3).moveMouse({150, 112}).at(0.4).releaseButton();
  EXPECT_EQ(runModal(), 4);
  user.type(0, '-');
  EXPECT_EQ(runModal(), 4);
  EXPECT_EQ(textOfItem(4), "-af");
}

// Return and Escape press their buttons from everywhere, so Tab passes over those.
TEST_F(Dialogs, CanBeFilledInByKeys) {
  add(buttonItem, {70, 10, 90, 100}, "\7Options");
  const MenuRef menu = NewMenu(77, PascalText("Rates"));
  AppendMenu(menu, PascalText("Low;High"));
  InsertMenu(menu, -1);
  constexpr Rect place{100, 10, 120, 200};
  ControlRef rates = nullptr;
  // Made straight in the window, not as an item of the dialog: it has no item number but still
  // takes its turn with Tab.
  ASSERT_EQ(CreatePopupButtonControl(GetDialogWindow(dialog), &place, nullptr, 77, &rates), noErr);
  SelectDialogItemText(dialog, 4, 0, 5);
  user.type(48, '\t').type(49, ' ');
  EXPECT_EQ(runModal(), 5);
  constexpr char down = 31;
  // Tab leads to the pop-up, Space opens it, Down goes from Low to High and Return picks it. The
  // next Tab passes over OK and Cancel to the check box, which Space presses: item 3, and the
  // pop-up has the value 2.
  user.type(48, '\t').type(49, ' ').type(125, down).type(36, '\r').type(48, '\t').type(49, ' ');
  EXPECT_EQ(runModal(), 3);
  EXPECT_EQ(GetControlValue(rates), 2);
  user.type(48, '\t').type(0, 'x');
  EXPECT_EQ(runModal(), 4);
  DisposeMenu(menu);
}

TEST_F(Dialogs, TakeAndShowEveryLetter) {
  add(staticTextItem, {70, 10, 90, 200}, "");
  for (const std::int16_t item : {1, 3, 4, 5}) {
    SetControlTitleWithMRString(control(item), MRLiteral("\320\226\321\203\320\272"));
    const auto picture = pictureOf(item);
    // This is what the item would look like if its letters were lost, so the first picture has to
    // differ from it.
    SetDialogItemText(control(item), ConstStr255Param("\3???"));
    EXPECT_NE(pictureOf(item), picture) << item;
  }
  SelectDialogItemText(dialog, 4, 0, INT16_MAX);
  // Two letters, a picture of two halves, a letter of Halden Roman, one with a mark of its own.
  const auto type = [&](std::u16string_view text) {
    user.type(text);
    // Input goes by UTF-16 units and each one answers once: the film picture takes two, so the
    // text below takes seven rounds.
    for (std::size_t i = 0; i < text.size(); ++i) EXPECT_EQ(runModal(), 4);
  };
  type(u"Ёж🎬éи\u0306");
  EXPECT_EQ(unicodeOfItem(4), "Ёж🎬éи\u0306");
  // The first backspace takes the last letter together with its mark, the second the é.
  type(u"\b\b");
  EXPECT_EQ(unicodeOfItem(4), "Ёж🎬");
  EXPECT_EQ(textOfItem(4).substr(0, 2), "??");
  SelectDialogItemText(dialog, 4, 0, INT16_MAX);
  DialogCopy(dialog);
  // The third step to the right passes both halves of the picture, and the backspace then deletes
  // them together.
  type(u"\x1C\x1D\x1D\x1D\b");  // to the front, and over three letters
  EXPECT_EQ(unicodeOfItem(4), "Ёж");
  DialogPaste(dialog);
  EXPECT_EQ(unicodeOfItem(4), "ЁжЁж🎬");
}

TEST_F(Dialogs, GoOnWhileOtherWindowsWaitForTheirUpdates) {
  // Static because the filter is a plain function pointer and its lambda can capture nothing.
  static int calls, nullEvents;
  calls = nullEvents = 0;
  constexpr Rect beside{100, 500, 200, 600}, all{0, 0, 100, 100};
  const WindowRef other = NewWindow(&beside);
  InvalWindowRect(other, &all);
  SelectWindow(GetDialogWindow(dialog));
  user.at(1).type(keyReturn, '\r');
  const ModalFilter count = [](DialogRef dialog, EventRecord* event, std::int16_t* item) {
    nullEvents += event->what == eventNull;
    // Ends the dialog after 200 calls, so that a loop that spins makes the test fail instead of
    // hang.
    return ++calls > 200 || StdFilterProc(dialog, event, item);
  };
  std::int16_t item = 0;
  ModalDialog(count, &item);
  EXPECT_EQ(item, 1);
  // Return comes only after a second. Until then null events must keep coming although an update
  // waits, and the upper limit says that the waiting update does not wake the loop over and over.
  EXPECT_GE(nullEvents, 9);
  EXPECT_LE(calls, 40);
  EventRecord event;
  WaitNextEvent(0, &event, 0);
  EXPECT_TRUE(WaitNextEvent(1 << eventUpdate, &event, 0)) << "it is still to be drawn";
  EXPECT_EQ(event.message.to<WindowRef>(), other);
  DisposeWindow(other);
}

// The name of a file would seem to end where the field does.
TEST_F(Dialogs, KeepALongNameInOneLine) {
  TEHandle edit = nullptr;
  GetControlData(control(4), 0, 'than', sizeof edit, &edit, nullptr);
  ASSERT_TRUE(edit);
  SelectDialogItemText(dialog, 4, 0, 5);
  for (int i = 0; i < 20; ++i) {
    // Two keys, so two answers. After 20 rounds the text has 40 letters, more than the field is
    // wide.
    user.type(0, 'w').type(49, ' ');
    EXPECT_EQ(runModal(), 4);
    EXPECT_EQ(runModal(), 4);
  }
  EXPECT_EQ((*edit)->lineCount, 1);
  EXPECT_LT((*edit)->destination.left, (*edit)->view.left) << "its end is seen while it is typed";
}

TEST_F(Dialogs, PasteWholeLinesAsNames) {
  ClearScrap();
  ASSERT_EQ(PutScrapFlavor('TEXT', "one\rtwo\r", 8), noErr);
  SelectDialogItemText(dialog, 4, 0, 5);
  DialogPaste(dialog);
  // The return between the lines becomes a blank, and the one at the end is dropped.
  EXPECT_EQ(textOfItem(4), "one two");
}

// Older dialogs have fields that are lower than a line of today's fonts.
TEST_F(Dialogs, ShowTextInTheMiddleOfLowFields) {
  add(editTextItem, {80, 10, 93, 200}, "\3jjj");
  // Whether row v has a dark pixel near the beginning of the text.
  const auto hasInk = [&](std::int16_t v) {
    for (std::int16_t h = 12; h < 40; ++h) {
      RGBColor color;
      GetPixel(*GetPortPixMap(GetDialogPort(dialog)), h, v, &color);
      if (color.red < 0x4000) return true;
    }
    return false;
  };
  DrawDialog(dialog);
  EXPECT_TRUE(hasInk(90)) << "the letters go on below their line";
  SelectDialogItemText(dialog, 5, 3, 3);
  const std::vector<std::uint16_t> before = pictureOf(5);
  // A letter and a backspace restore the text and the insertion point, so the picture must be the
  // same as before.
  user.type(0, 'j').type(51, 8);
  EXPECT_EQ(runModal(), 5);
  EXPECT_EQ(runModal(), 5);
  EXPECT_EQ(pictureOf(5), before) << "typing does not move it";
}

TEST_F(Dialogs, SelectTextByShiftAndDoubleClicks) {
  constexpr char left = 28, right = 29, home = 1, end = 4;
  // Queues the keys, with Shift held around them if asked, and then takes one answer for each
  // before it reads the text.
  const auto type = [&](std::initializer_list<char> keys, bool isShifted) {
    if (isShifted) user.press(keyShift);
    for (const char key : keys) user.type(0, key);
    if (isShifted) user.release(keyShift);
    for (std::size_t i = 0; i < keys.size(); ++i) EXPECT_EQ(runModal(), 4);
    return textOfItem(4);
  };
  SelectDialogItemText(dialog, 4, 5, 5);
  // From 5 the selection goes back to 2 and forward again to 3, so it covers "ie", and the 'e'
  // turns "movie" into "move".
  type({left, left, left, right}, true);  // too far, and back
  EXPECT_EQ(type({'e'}, false), "move");
  type({home}, true);
  EXPECT_EQ(type({'-'}, false), "-");
  type({left}, false);
  type({end}, true);
  EXPECT_EQ(type({'\xE9', 't', '\xE9', ' ', '1', '9'}, false), "\xE9t\xE9 19");
  user.at(0).moveMouse({150, 116});
  // Two clicks 0.1 seconds apart on the first word. They must select all of it, accented letters
  // too, but not the blank, so '4' gives "4 19".
  for (const double time : {0.0, 0.1}) user.at(time).pressButton().at(time + 0.05).releaseButton();
  EXPECT_EQ(runModal(), 4);
  EXPECT_EQ(runModal(), 4);
  EXPECT_EQ(type({'4'}, false), "4 19");
}

TEST_F(Dialogs, ShowATextCursorOverTextsToEdit) {
  CursorRecord cursor;
  SetDialogTracksCursor(dialog, true);
  SelectDialogItemText(dialog, 4, 0, 5);
  for (const bool isOverText : {true, false, true}) {
    // 150 is local 50, inside the field from 40 to 60; 220 is below it. The key gives the loop an
    // answer to return with.
    user.moveMouse({isOverText ? std::int16_t{150} : std::int16_t{220}, 150}).type(0, 'x');
    EXPECT_EQ(runModal(), 4);
    EXPECT_EQ(GetShownCursor(&cursor), isOverText);
  }
  // The mouse is over the text at this point, so the text cursor has to go with the dialog.
  DisposeDialog(dialog);
  EXPECT_FALSE(GetShownCursor(&cursor));
}

TEST_F(Dialogs, ShowTheCursorThatAProgramHides) {
  static int hidden;
  HideCursor();
  user.type(keyReturn, '\r');
  std::int16_t item = 0;
  ModalDialog(
      [](DialogRef running, EventRecord* event, std::int16_t* hit) {
        // Noted while the dialog runs: it shows the cursor for that time and hides it again
        // afterwards, so the count is 0 inside and 1 after.
        hidden = GetCursorState().hidden;
        return StdFilterProc(running, event, hit);
      },
      &item);
  EXPECT_EQ(hidden, 0);
  EXPECT_EQ(GetCursorState().hidden, 1);
  // Balances the HideCursor above, as the count outlives this test.
  ShowCursor();
}

TEST_F(Dialogs, EndWithTheirWindow) {
  user.post(eventUpdate);  // wakes the loop
  std::int16_t item = -1;
  ModalDialog(
      [](DialogRef running, EventRecord*, std::int16_t*) {
        DisposeDialog(running);
        return false;
      },
      &item);
  // No item was hit, so the answer is 0. The reference may still be asked for its window and gives
  // null.
  EXPECT_EQ(item, 0);
  EXPECT_EQ(GetDialogWindow(dialog), nullptr);
}

TEST_F(Dialogs, MayEndWhileTheyAreDrawn) {
  const Rect place{70, 10, 90, 100};
  InsertDialogItem(dialog, CountDITL(dialog), userItem, nullptr, &place);
  static bool ends = false;
  // The procedure is installed while `ends` is still false, so the dialog goes away in a drawing
  // made by ModalDialog and not in an earlier one.
  SetDialogItemDrawProc(dialog, 5, [](DialogPtr drawn, std::int16_t) {
    if (ends) DisposeDialog(drawn);
  });
  ends = true;
  InvalWindowRect(GetDialogWindow(dialog), &place);
  EXPECT_EQ(runModal(), 0);
  EXPECT_EQ(GetDialogWindow(dialog), nullptr);
}

TEST_F(Dialogs, HaveNoFilterAfterTheirEnd) {
  const EventLoopTimerProcedure dispose = [](EventLoopTimerRef timer, void* dialog) {
    RemoveEventLoopTimer(timer);
    DisposeDialog(static_cast<DialogRef>(dialog));
  };
  InstallEventLoopTimer(GetMainEventLoop(), 0.01, 0, dispose, dialog, nullptr);
  std::int16_t item = -1;
  ModalDialog(
      [](DialogRef running, EventRecord*, std::int16_t*) {
        // The timer disposes of the dialog inside the loop. The filter must not be called for it
        // after that, though the loop has yet to return.
        EXPECT_NE(GetDialogWindow(running), nullptr);
        return false;
      },
      &item);
  EXPECT_EQ(item, 0);
}

TEST(Alerts, StandInFrontOfAFullScreen) {
  const Rect screen{0, 0, 768, 1024};
  WindowRef window = nullptr;
  ASSERT_EQ(CreateNewWindow(overlayWindow, 0, &screen, &window), noErr);
  WindowGroupRef group = nullptr;
  CreateWindowGroup(0, &group);
  SetWindowGroupLevel(group, PVWindowLevelForKey(screenSaverLevelKey));
  SetWindowGroup(window, group);
  // The window covers the screen at the level of a screen saver, so the alert must get above it to
  // be answered.
  ShowWindow(window);
  InputScript user;
  user.type(keyReturn, '\r');
  std::int16_t item = 0;
  EXPECT_EQ(StandardAlert(stopAlert, ConstStr255Param("\2No"), nullptr, nullptr, &item), noErr);
  EXPECT_EQ(item, 1);
  DisposeWindow(window);
  ReleaseWindowGroup(group);
}

// The user has the film on the second one.
TEST(Alerts, AndPanelsComeUpOnTheScreenOfTheWindowInFront) {
  // The second screen lies right of the first, from 1024 to 2048, and the film is on it.
  const ScreenSetup screens[] = {{{0, 0, 768, 1024}, 32}, {{0, 1024, 768, 2048}, 32}};
  ASSERT_EQ(ConfigureScreens(screens, 2), noErr);
  const Rect place{100, 1200, 300, 1500};
  WindowRef film = nullptr;
  ASSERT_EQ(CreateNewWindow(documentWindow, 0, &place, &film), noErr);
  ShowWindow(film);
  const StoppedClock clock;
  static std::vector<bool> areBesideIt;
  const auto look = [](EventLoopTimerRef timer, void*) {
    RemoveEventLoopTimer(timer);
    Rect bounds{};
    GetWindowBounds(FrontWindow(), contentRegion, &bounds);
    // Looks while the alert or panel is still open: the timer fires at 0.1 and Escape closes it at
    // 0.2.
    areBesideIt.push_back(bounds.left >= 1024);
  };
  InputScript user;
  const auto answerLater = [&] {
    InstallEventLoopTimer(GetMainEventLoop(), 0.1, 0, look, nullptr, nullptr);
    user.at(0.2).type(keyEscape, '\x1B');
  };
  std::int16_t item = 0;
  FSSpec file{};
  answerLater();
  StandardAlert(stopAlert, ConstStr255Param("\2No"), nullptr, nullptr, &item);
  answerLater();
  ChooseFileToSave(ConstStr255Param("\4Save"), &file);
  EXPECT_EQ(areBesideIt, (std::vector{true, true}));
  DisposeWindow(film);
}

TEST(DialogTexts, ShowNoPartsOfLines) {
  InputScript user;  // somebody is there
  const Rect bounds{100, 100, 200, 300}, place{10, 10, 28, 190};
  const DialogRef dialog =
      NewColorDialog(nullptr, &bounds, nullptr, true, 1, inFrontOfAll, false, {}, noItems());
  ASSERT_TRUE(dialog);
  ASSERT_EQ(InsertDialogItem(dialog, 0, staticTextItem, nullptr, &place), noErr);
  ControlRef text = nullptr;
  ASSERT_EQ(GetDialogItemAsControl(dialog, 1, &text), noErr);
  SetControlTitle(text, ConstStr255Param("\66HHHHH HHHHH HHHHH HHHHH HHHHH HHHHH HHHHH HHHHH HHHHH"));
  DrawDialog(dialog);
  const auto hasInk = [&](int top, int bottom) {
    for (int v = top; v < bottom; ++v) {
      for (int h = place.left; h < place.right; ++h) {
        RGBColor color;
        GetPixel(*GetPortPixMap(GetDialogPort(dialog)), static_cast<std::int16_t>(h),
                 static_cast<std::int16_t>(v), &color);
        if (color.red < 0x4000) return true;
      }
    }
    return false;
  };
  EXPECT_TRUE(hasInk(10, 21));
  // The item is 18 pixels high and its text needs several lines. Those that do not fit must be
  // left out entirely, not cut off.
  EXPECT_FALSE(hasInk(23, 28)) << "there is no room for a second line";
  DisposeDialog(dialog);
}

TEST(Alerts, HaveRoomForTheirButtons) {
  const StoppedClock clock;
  static int inside;
  inside = 0;
  const auto look = [](EventLoopTimerRef timer, void*) {
    RemoveEventLoopTimer(timer);
    const DialogRef alert = GetDialogFromWindow(FrontWindow());
    Rect window{}, button{}, common{};
    GetPortBounds(GetDialogPort(alert), &window);
    for (std::int16_t i = 1; i <= 3; ++i) {
      GetDialogItem(alert, i, nullptr, nullptr, &button);
      // Counts a button only if its common part with the window is the whole button, so 3 means
      // that none is cut off.
      inside += SectRect(&window, &button, &common) && common == button;
    }
  };
  InputScript user;
  InstallEventLoopTimer(GetMainEventLoop(), 0.1, 0, look, nullptr, nullptr);
  user.at(0.2).type(keyEscape, '\x1B');
  const AlertButtons buttons{ConstStr255Param("\35Replace the film all the same"),
                             ConstStr255Param("\32Leave everything as it was"),
                             ConstStr255Param("\33Choose another name for it")};
  std::int16_t item = 0;
  StandardAlert(cautionAlert, ConstStr255Param("\2No"), nullptr, &buttons, &item);
  EXPECT_EQ(inside, 3);
}

TEST(DialogsForNobody, AreNotMade) {
  const Rect bounds{0, 0, 100, 100};
  // This test makes no InputScript, so there is nobody to answer: no dialog is created, the alert
  // counts as cancelled and the panel chooses no file, instead of waiting for ever.
  EXPECT_EQ(NewColorDialog(nullptr, &bounds, nullptr, true, 1, inFrontOfAll, false, {}, noItems()), nullptr);
  std::int16_t item = 5;
  EXPECT_EQ(StandardAlert(stopAlert, ConstStr255Param("\2No"), nullptr, nullptr, &item), userCanceledErr);
  FSSpec file{};
  EXPECT_FALSE(ChooseFileToOpen(-1, nullptr, nullptr, &file));
}
