/*
 * Tests list boxes: selecting by click, scrolling by bar and wheel, and being disposed of in the
 * middle of a press or a drawing. The fixture makes a window with a list of ten one-letter rows,
 * and selected() turns the selection into a string of those letters. Presses and wheel turns are
 * scripted before the call that handles them, and Later changes the list while such a call is
 * still running. The last test covers finding a name by typing, which needs no list.
 */
#include "host/lists.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <thread>
#include <utility>

#include "host/clock.h"
#include "host/dialogs.h"
#include "host/events.h"
#include "host/memory.h"
#include "host/testing/clock.h"
#include "host/testing/input.h"

namespace {

// A list of names with a scroll bar, in a window whose contents begin at (50, 50).
class Lists : public testing::Test {
 protected:
  Lists() {
    // The view is 64 high and the cells 16, so four rows show at a time. The scroll bar lies to
    // the right of the view, from 100 on.
    const Rect bounds{50, 50, 250, 250}, view{0, 0, 64, 100}, cells{0, 0, 0, 1};
    window = NewWindow(&bounds);
    ShowWindow(window);
    CreateCustomList(&view, &cells, {16, 100}, nullptr, window, true, false, false, true, &list);
    LAddRow(10, 0, list);
    for (std::int16_t row = 0; row < 10; ++row) LSetCell(&names[row], 1, {row, 0}, list);
  }
  ~Lists() override {
    // The list goes first, as it belongs to the window.
    LDispose(list);
    DisposeWindow(window);
  }
  std::string selected() {
    std::string rows;
    // LGetSelect moves cell on to the next selected one, and the step past it keeps the search
    // from finding it again. The letters come from row numbers, not from the cells' contents, so
    // they hold only while the rows are in their first order.
    for (Cell cell{0, 0}; LGetSelect(true, &cell, list); ++cell.v) rows += names[cell.v];
    return rows;
  }
  static constexpr char names[] = "abcdefghij";

  InputScript user;
  WindowRef window = nullptr;
  ListHandle list = nullptr;
};

// Does something on the main loop after so many seconds.
class Later {
 public:
  // The timer keeps a pointer to this object, so it must not be copied, and the destructor removes
  // the timer before the pointer goes stale. An interval of 0 makes it fire once.
  Later(double seconds, std::function<void()> action) : action_(std::move(action)) {
    const auto fire = [](EventLoopTimerRef, void* self) { static_cast<Later*>(self)->action_(); };
    InstallEventLoopTimer(GetMainEventLoop(), seconds, 0, fire, this, &timer_);
  }
  ~Later() { RemoveEventLoopTimer(timer_); }
  Later(const Later&) = delete;
  Later& operator=(const Later&) = delete;

 private:
  const std::function<void()> action_;
  EventLoopTimerRef timer_ = nullptr;
};

}  // namespace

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
    // LClick takes a point within the window, but the mouse is placed on the screen, where the
    // window's contents begin at 50, 50.
    user.moveMouse({static_cast<std::int16_t>(50 + where.v), static_cast<std::int16_t>(50 + where.h)});
    LClick(where, modifiers, list);
  };
  for (const auto& c : clicks) {
    click(c.where, c.modifiers);
    EXPECT_EQ(selected(), c.expected) << c.where.v;
  }
  // Nothing lies below the last row.
  LDelRow(8, 2, list);
  // Only a and b are left, so a click at 50 hits no cell. It clears the selection unless the flag
  // forbids it.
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
  // Three rows go from the top, so e moves from row 4 to row 1. The last click still tells 4, the
  // row as it was then.
  LDelRow(3, 0, list);
  EXPECT_EQ(LLastClick(list).v, 4);
  std::int16_t length = 1;
  char name = 0;
  LGetCell(&name, &length, {1, 0}, list);
  EXPECT_EQ(name, 'e');
}

// One row or page for a click, and more while the button is held.
TEST_F(Lists, ScrollByTheirBar) {
  const StoppedClock clock;
  LAddRow(90, 10, list);
  const struct {
    std::int16_t where;
    double seconds;
    int rows, tolerance;
  } presses[] = {{60, 0.1, 1, 0}, {5, 0.1, -1, 0}, {48, 0.1, 3, 0}, {18, 0.1, -3, 0}, {60, 1, 11, 1}};
  for (const auto& press : presses) {
    Rect before, after;
    // Going to the top first makes each press start at row 50, wherever the last one ended, with
    // room to both sides.
    LScroll(0, -100, list);
    LScroll(0, 50, list);
    GetListVisibleCells(list, &before);
    user.at(0).moveMouse({static_cast<std::int16_t>(50 + press.where), 157}).pressButton();
    user.at(press.seconds).releaseButton();
    EXPECT_FALSE(LClick({press.where, 107}, 0, list));
    GetListVisibleCells(list, &after);
    EXPECT_NEAR(after.top - before.top, press.rows, press.tolerance) << press.where;
  }
}

TEST_F(Lists, DoNotScrollPastACellThatIsLargerThanTheView) {
  // The view is now 10 high, less than one cell of 16. Scrolling must stop with the last row, 9,
  // at the top.
  LSize(60, 10, list);
  LScroll(5, 100, list);
  Rect cells;
  GetListVisibleCells(list, &cells);
  EXPECT_EQ(cells, (Rect{9, 0, 10, 1}));
}

TEST_F(Lists, ScrollByTheWheelBehindNoDialog) {
  const Rect bounds{300, 50, 400, 250}, view{0, 0, 64, 100}, cells{0, 0, 10, 1};
  // An item list begins with its count less one, so -1 means a dialog without items.
  const Big<std::int16_t> none = -1;
  Handle items = nullptr;
  QRMemPtrToHand(&none, &items, sizeof none);
  const DialogRef dialog =
      NewFeaturesDialog(nullptr, &bounds, nullptr, true, 1, inFrontOfAll, false, {}, items, 0);
  ListHandle inDialog = nullptr;
  CreateCustomList(&view, &cells, {16, 100}, nullptr, GetDialogWindow(dialog), true, false, false, true,
                   &inDialog);
  const auto turn = [&](int steps) {
    // 70 lies over the list in the window and 320 over the one in the dialog, so each call turns
    // the wheel once over both.
    for (const std::int16_t top : {70, 320}) user.moveMouse({top, 60}).turnWheel(steps);
  };
  const auto firstRows = [&] {
    Rect here, there;
    GetListVisibleCells(list, &here);
    GetListVisibleCells(inDialog, &there);
    return std::pair(here.top, there.top);
  };
  turn(1);
  EventRecord event;
  std::thread([] {
    EventRecord none;
    WaitNextEvent(0, &none, 0);
  }).join();  // a thread that waits leaves the wheel to this one
  while (GetNextEvent(everyEvent & ~(1 << eventUpdate), &event)) EXPECT_EQ(event.what, eventActivate);
  EXPECT_EQ(firstRows(), std::pair(std::int16_t{3}, std::int16_t{3}));
  turn(-1);
  // It is queued behind the wheel turns, so the filter ends the dialog only after they were
  // handled. By then only the dialog's list has gone back to 0, as the window lies behind a modal
  // dialog.
  user.post(eventMouseUp);
  std::int16_t item = 0;
  const ModalFilter untilMouseUp = [](DialogRef, EventRecord* event, std::int16_t*) {
    return event->what == eventMouseUp;
  };
  ModalDialog(untilMouseUp, &item);
  EXPECT_EQ(firstRows(), std::pair(std::int16_t{3}, std::int16_t{0}));
  LDispose(inDialog);
  DisposeDialog(dialog);
}

TEST_F(Lists, MayLoseTheirCellsOrGoWhileTheyArePressed) {
  const StoppedClock clock;
  // A count of 0 deletes all rows. The actions reach list and window through the fixture, so they
  // act on those made anew in each round.
  const std::function<void()> ends[] = {
      [&] { LDelRow(0, 0, list); },
      [&] { LDispose(list); },
      [&] { DisposeWindow(window); },
  };
  // The first point presses a cell, the second the arrow of the scroll bar.
  for (const Point where : {Point{20, 10}, Point{60, 107}}) {
    for (const auto& end : ends) {
      const Rect bounds{50, 50, 250, 250}, view{0, 0, 64, 100}, cells{0, 0, 10, 1};
      LDispose(list);
      DisposeWindow(window);
      window = NewWindow(&bounds);
      ShowWindow(window);
      ASSERT_EQ(CreateCustomList(&view, &cells, {16, 100}, nullptr, window, true, false, false, true, &list),
                noErr);
      const Later later(0.1, end);
      InputScript script;
      script.moveMouse({static_cast<std::int16_t>(50 + where.v), static_cast<std::int16_t>(50 + where.h)});
      // The action comes at 0.1, while the button is down until 0.6. The mouse moves in between,
      // so tracking that went on would have something to select.
      script.pressButton().at(0.2).moveMouse({52, 60}).at(0.6).releaseButton();
      EXPECT_FALSE(LClick(where, 0, list));
      EXPECT_TRUE(selected().size() <= 1) << "it went on without its cells";
    }
  }
}

// Its definition disposes of it in the middle of its cells.
TEST_F(Lists, MayGoWhileTheyAreDrawn) {
  static ListHandle drawn;
  static int cellsDrawn;
  const ListDefinition definition{
      [](std::int16_t message, bool, Rect*, Cell cell, std::int16_t, std::int16_t, ListHandle its) {
        if (message != ListMessage::drawCell) return;
        ++cellsDrawn;
        if (cell.v == 1) LDispose(its);
      }};
  const Rect view{0, 0, 64, 100}, cells{0, 0, 3, 1};
  ASSERT_EQ(
      CreateCustomList(&view, &cells, {16, 100}, &definition, window, false, false, false, true, &drawn),
      noErr);
  LSetDrawingMode(true, drawn);
  EXPECT_EQ(cellsDrawn, 2);
  EXPECT_EQ(GetListPort(drawn), nullptr);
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
  // Items count from 1. No name begins with b, so the next in order, fig, is found; z lies beyond
  // them all and gives the last. Case does not matter.
  for (const auto& c : cases) {
    // A fresh state for each case keeps letters typed earlier from joining the new ones.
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
