// What a press in a list does.
#include "host/clock.h"
#include "host/ferrow/controls/control.h"
#include "host/ferrow/lists/list.h"
#include "host/ferrow/pace.h"
#include "host/ferrow/windows/tracking.h"

namespace {

ControlRef barAt(const OpaqueList& list, Point local) {
  for (const ControlRef bar : {list.upAndDown, list.sideways}) {
    Rect bounds{};
    if (bar) GetControlBounds(bar, &bounds);
    if (PtInRect(local, &bounds)) return bar;
  }
  return nullptr;
}

// Whether it lies in the view, but behind the last row or column.
bool isBehindCells(const OpaqueList& list, Point local) {
  const ListCells& cells = list.cells;
  const Rect last = placeOf(list, {cut(cells.rows - 1), cut(cells.columns - 1)});
  return cells.rows == 0 || cells.columns == 0 || local.v >= last.bottom || local.h >= last.right;
}

void clickBehindCells(OpaqueList& list) {
  if (list.selectionFlags & clicksDoNotDeselect) return;
  list.cells.deselectAll();
  draw(list);
}

// A selection that goes on with the mouse, from the cell that was pressed. With Shift it is all from the
// first selected cell on; with Command it adds cells, or takes them away.
class DrawnSelection {
 public:
  DrawnSelection(OpaqueList& list, Cell start, std::uint16_t modifiers) : list_(list), anchor_(start) {
    ListCells& cells = list.cells;
    const bool keepsOthers =
        modifiers & (modifierCommand | modifierShift) && !(list.selectionFlags & oneCellOnly);
    if (!keepsOthers) cells.deselectAll();
    selects_ = !(keepsOthers && modifiers & modifierCommand && cells[start].isSelected);
    isExtended_ = keepsOthers && modifiers & modifierShift;
    Cell first{0, 0};
    if (isExtended_ && cells.findSelected(first)) anchor_ = first;
  }

  // False: the list has gone.
  bool follow(Point mouse) {
    if (!list_.isInUse()) return false;
    const Point local = localIn(list_.window, mouse);
    scrollTowards(local);
    const Cell cell = cellAt(list_, local);
    // Its row may have gone, or come back with something else in it.
    if (cell == last_ || !list_.cells.has(cell)) return true;
    last_ = cell;
    select(cell);
    draw(list_);
    return true;
  }

 private:
  void scrollTowards(Point local) {
    const int step = local.v < list_.view.top ? -1 : local.v >= list_.view.bottom ? 1 : 0;
    if (step && pace_.isDue()) scrollTo(list_, list_.cells.first.v + step, list_.cells.first.h);
  }
  void select(Cell cell) {
    ListCells& cells = list_.cells;
    if (list_.selectionFlags & oneCellOnly) cells.deselectAll();
    if (isExtended_) {
      cells.selectBetween(anchor_, cell);
    } else {
      cells[cell].isSelected = selects_;
    }
    list_.lastClick = cell;
  }

  OpaqueList& list_;
  Cell anchor_, last_{-1, -1};
  bool selects_ = true, isExtended_ = false;
  Pace pace_{Pace::interval};
};

}  // namespace

bool click(OpaqueList& list, Point local, std::uint16_t modifiers) {
  if (const ControlRef bar = barAt(list, local)) {
    HandleControlClick(bar, local, modifiers, scrollByBar);
    return false;
  }
  if (!PtInRect(local, &list.view)) return false;
  if (isBehindCells(list, local)) {
    clickBehindCells(list);
    return false;
  }
  constexpr std::uint32_t soon = 32;
  const Cell start = cellAt(list, local);
  const bool isDouble = start == list.lastClick && TickCount() - list.lastClickTime < soon;
  list.lastClick = start;
  DrawnSelection selection(list, start, modifiers);
  followMouse([&](Point mouse) { return selection.follow(mouse); });
  list.lastClickTime = TickCount();
  return isDouble && list.isInUse();
}
