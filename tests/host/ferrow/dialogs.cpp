#include "host/dialogs.h"

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <string>

#include "host/cursors.h"
#include "host/events.h"
#include "host/file_panels.h"
#include "host/files.h"
#include "host/grevel/cursor.h"
#include "host/lists.h"
#include "host/memory.h"
#include "host/text.h"
#include "host/window_server.h"
#include "tests/support/host_folder.h"

namespace {

std::string textOf(ConstStr255Param text) { return {reinterpret_cast<const char*>(text + 1), text[0]}; }

Handle noItems() {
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
    add(buttonItem, {170, 200, 190, 290}, "\2OK");
    add(buttonItem, {170, 100, 190, 190}, "\6Cancel");
    add(checkBoxItem, {10, 10, 28, 200}, "\4Loop");
    add(editTextItem, {40, 10, 60, 200}, "\5movie");
    SetDialogDefaultItem(dialog, 1);
    SetDialogCancelItem(dialog, 2);
  }
  ~Dialogs() override { DisposeDialog(dialog); }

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
    return textOf(text);
  }
  std::int16_t runModal() {
    std::int16_t item = -1;
    ModalDialog(nullptr, &item);
    return item;
  }

  InputScript user;
  DialogRef dialog = nullptr;
};

// A list of names with a scroll bar, in a window whose contents begin at (50, 50).
class Lists : public testing::Test {
 protected:
  Lists() {
    const Rect bounds{50, 50, 250, 250}, view{0, 0, 64, 100}, cells{0, 0, 0, 1};
    window = NewWindow(&bounds);
    ShowWindow(window);
    CreateCustomList(&view, &cells, {16, 100}, nullptr, window, true, false, false, true, &list);
    LAddRow(10, 0, list);
    for (std::int16_t row = 0; row < 10; ++row) LSetCell(&names[row], 1, {row, 0}, list);
  }
  ~Lists() override {
    LDispose(list);
    DisposeWindow(window);
  }
  std::string selected() {
    std::string rows;
    for (Cell cell{0, 0}; LGetSelect(true, &cell, list); ++cell.v) rows += names[cell.v];
    return rows;
  }
  static constexpr char names[] = "abcdefghij";

  InputScript user;
  WindowRef window = nullptr;
  ListHandle list = nullptr;
};

}  // namespace

TEST_F(Dialogs, AnswerTheButtonThatEndsThem) {
  user.type(keyReturn, '\r');
  EXPECT_EQ(runModal(), 1);
  user.type(keyEscape, '\x1B');
  EXPECT_EQ(runModal(), 2);
  user.moveMouse({280, 245}).pressButton().at(0.1).releaseButton();
  EXPECT_EQ(runModal(), 2);
  HiliteControl(control(1), inactivePart);
  user.type(keyReturn, '\r').type(keyEscape, '\x1B');
  EXPECT_EQ(runModal(), 2) << "a button that is off is not pressed";
  HiliteControl(control(1), 0);
  DeactivateControl(control(1));
  user.at(0.1).moveMouse({280, 345}).pressButton().at(0.2).releaseButton();
  user.type(keyReturn, '\r').at(0.3).type(keyEscape, '\x1B');
  EXPECT_EQ(runModal(), 2) << "nor is an inactive one";
}

TEST_F(Dialogs, TellWhatIsClickedAndTyped) {
  user.moveMouse({115, 115}).pressButton().at(0.1).releaseButton();
  EXPECT_EQ(runModal(), 3);
  SelectDialogItemText(dialog, 4, 0, 5);
  user.type(0, 'f');
  EXPECT_EQ(runModal(), 4);
  EXPECT_EQ(textOfItem(4), "f");
  // Home, a letter, End, Page Up, another letter
  for (const char key : {'\1', 'a', '\4', '\xB', 'z'}) {
    user.type(0, key);
    EXPECT_EQ(runModal(), 4);
  }
  EXPECT_EQ(textOfItem(4), "afz");
  user.type(51, '\b');
  EXPECT_EQ(runModal(), 4);
  EXPECT_EQ(textOfItem(4), "af");
  // The mouse goes out over the text and back: nothing is selected.
  user.at(0.1).moveMouse({150, 112}).pressButton().at(0.2).moveMouse({150, 180});
  user.at(0.3).moveMouse({150, 112}).at(0.4).releaseButton();
  EXPECT_EQ(runModal(), 4);
  user.type(0, '-');
  EXPECT_EQ(runModal(), 4);
  EXPECT_EQ(textOfItem(4), "-af");
}

TEST_F(Dialogs, ShowATextCursorOverTextsToEdit) {
  Cursor cursor;
  SetDialogTracksCursor(dialog, true);
  SelectDialogItemText(dialog, 4, 0, 5);
  for (const bool isOverText : {true, false, true}) {
    user.moveMouse({isOverText ? std::int16_t{150} : std::int16_t{220}, 150}).type(0, 'x');
    EXPECT_EQ(runModal(), 4);
    EXPECT_EQ(GetShownCursor(&cursor), isOverText);
  }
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
        hidden = GetCursorState().hidden;
        return StdFilterProc(running, event, hit);
      },
      &item);
  EXPECT_EQ(hidden, 0);
  EXPECT_EQ(GetCursorState().hidden, 1);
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
  EXPECT_EQ(item, 0);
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
  ShowWindow(window);
  InputScript user;
  user.type(keyReturn, '\r');
  std::int16_t item = 0;
  EXPECT_EQ(StandardAlert(stopAlert, ConstStr255Param("\2No"), nullptr, nullptr, &item), noErr);
  EXPECT_EQ(item, 1);
  DisposeWindow(window);
  ReleaseWindowGroup(group);
}

TEST(DialogsForNobody, AreNotMade) {
  const Rect bounds{0, 0, 100, 100};
  EXPECT_EQ(NewColorDialog(nullptr, &bounds, nullptr, true, 1, inFrontOfAll, false, {}, noItems()), nullptr);
  std::int16_t item = 5;
  EXPECT_EQ(StandardAlert(stopAlert, ConstStr255Param("\2No"), nullptr, nullptr, &item), userCanceledErr);
  FSSpec file{};
  EXPECT_FALSE(ChooseFileToOpen(-1, nullptr, nullptr, &file));
}

TEST_F(Lists, SelectWhatIsClicked) {
  EXPECT_EQ(selected(), "");
  const struct {
    Point where;
    std::uint16_t modifiers;
    std::string expected;
  } clicks[] = {
      {{20, 10}, 0, "b"},
      {{52, 10}, modifierShift, "bcd"},
      {{20, 10}, modifierCommand, "cd"},
      {{4, 10}, 0, "a"},
  };
  const auto click = [&](Point where, std::uint16_t modifiers) {
    user.moveMouse({static_cast<std::int16_t>(50 + where.v), static_cast<std::int16_t>(50 + where.h)});
    LClick(where, modifiers, list);
  };
  for (const auto& c : clicks) {
    click(c.where, c.modifiers);
    EXPECT_EQ(selected(), c.expected) << c.where.v;
  }
  // Nothing lies below the last row.
  LDelRow(8, 2, list);
  click({20, 10}, 0);
  SetListSelectionFlags(list, clicksDoNotDeselect);
  click({50, 10}, 0);
  EXPECT_EQ(selected(), "b");
  SetListSelectionFlags(list, 0);
  click({50, 10}, 0);
  EXPECT_EQ(selected(), "");
  LAddRow(8, 2, list);
  for (std::int16_t row = 0; row < 10; ++row) LSetCell(&names[row], 1, {row, 0}, list);

  LScroll(0, 4, list);
  click({4, 10}, 0);
  EXPECT_EQ(selected(), "e");
  LDelRow(3, 0, list);
  EXPECT_EQ(LLastClick(list).v, 4);
  std::int16_t length = 1;
  char name = 0;
  LGetCell(&name, &length, {1, 0}, list);
  EXPECT_EQ(name, 'e');
}

TEST(TypeSelect, FindsTheNextNameInOrder) {
  static const char* const names[] = {"\5apple", "\3fig", "\5grape", "\4pear"};
  const auto name = [](std::int16_t item, Word, std::int16_t*, ConstStr255Param* text) {
    *text = reinterpret_cast<ConstStr255Param>(names[item - 1]);
    return true;
  };
  const struct {
    const char* typed;
    std::int16_t item;
  } cases[] = {{"a", 1}, {"b", 2}, {"g", 3}, {"GR", 3}, {"z", 4}};
  for (const auto& c : cases) {
    TypeSelectRecord state{};
    for (const char* each = c.typed; *each; ++each) {
      EventRecord key{};
      key.what = eventKeyDown;
      key.message = std::int32_t{*each};
      EXPECT_TRUE(TypeSelectNewKey(&key, &state));
    }
    EXPECT_EQ(TypeSelectFindItem(&state, 4, 0, name, {}), c.item) << c.typed;
  }
}

TEST(FilePanels, SaveUnderANameAndAskBeforeTheyReplace) {
  setenv("HOME", scratchFolder().c_str(), 1);  // where the panel begins
  InputScript user;
  FSSpec file{};
  std::memcpy(file.name, "\7new.mov", 8);
  user.type(keyReturn, '\r');
  ASSERT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  EXPECT_EQ(textOf(file.name), "new.mov");
  ASSERT_EQ(FSpCreate(&file, 'test', 'test', 0), noErr);
  // Once more: "Replace" is taken back, then the panel is left.
  user.type(keyReturn, '\r').type(keyEscape, '\x1B').type(keyEscape, '\x1B');
  EXPECT_FALSE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  user.type(keyReturn, '\r').type(keyReturn, '\r');
  EXPECT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  FSpDelete(&file);
  // A folder of that name is not replaced but opened.
  const std::filesystem::path folder = scratchFolder() / "new.mov";
  std::filesystem::create_directory(folder);
  user.type(keyReturn, '\r').type(keyReturn, '\r');
  ASSERT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  ASSERT_EQ(FSpCreate(&file, 'test', 'test', 0), noErr);
  EXPECT_TRUE(std::filesystem::exists(folder / "new.mov"));
}
