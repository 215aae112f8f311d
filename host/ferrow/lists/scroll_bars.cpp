/*
 * Keeps a list's two scroll bars in step with the cells in view. fitBars works out how many whole
 * cells the view has room for, places the bars beside it and then calls updateBars, which copies
 * counts and position into the controls. In the other direction, scrollByPart turns a pressed part
 * into a new first row or column, and scrollTo redraws bars and cells if that changed the
 * position.
 */
#include <algorithm>

#include "host/ferrow/controls/control.h"
#include "host/ferrow/lists/list.h"

namespace {

constexpr int barWidth = 15;

void updateBar(ControlRef bar, int count, int room, int first) {
  if (!bar) return;
  const std::int32_t seen = room;
  // The largest first cell that still fills the view: 20 rows with room for 8 give 12. If all fit
  // it is 0.
  SetControlMaximum(bar, cut(std::max(count - room, 0)));
  SetControlValue(bar, cut(first));
  SetControlData(bar, 0, 'view', sizeof seen, &seen);
}

int stepOf(std::int16_t part, int room) {
  // A page keeps one cell of the old view in sight: room for 8 moves by 7. Room for 1 still moves
  // by 1.
  const int page = std::max(room, 2) - 1;
  switch (part) {
    case upPart:
      return -1;
    case downPart:
      return 1;
    case pageUpPart:
      return -page;
    case pageDownPart:
      return page;
    default:
      return 0;
  }
}

// Beside the view, and below it. They share its frame.
Rect placeOfBar(const OpaqueList& list, bool isUpAndDown) {
  const Rect& view = list.view;
  // Two bars end at the view's edges, so the corner between them is free anyway; a single one must
  // be shortened for it.
  const bool reachesCorner = !list.leavesRoomToGrow || (list.upAndDown && list.sideways);
  const int corner = reachesCorner ? 0 : barWidth;
  return isUpAndDown
             ? Rect{cut(view.top - 1), view.right, cut(view.bottom + 1 - corner), cut(view.right + barWidth)}
             : Rect{view.bottom, cut(view.left - 1), cut(view.bottom + barWidth),
                    cut(view.right + 1 - corner)};
}

ControlRef makeBar(OpaqueList& list) {
  constexpr Rect later{};
  // The bar starts with empty bounds and range, so it needs fitBars before it is of use. The list
  // goes along as its reference value.
  const ControlRef bar = NewControl(list.window, &later, nullptr, true, 0, 0, 0, scrollBar, &list);
  SetControlAction(bar, scrollByBar);
  return bar;
}

}  // namespace

void makeBars(OpaqueList& list, bool scrollsSideways, bool scrollsUpAndDown) {
  if (scrollsUpAndDown) list.upAndDown = makeBar(list);
  if (scrollsSideways) list.sideways = makeBar(list);
}

void fitBars(OpaqueList& list) {
  // Also where the view is smaller than a cell: else one could scroll past the last.
  const auto whole = [](int length, int size) { return cut(std::max(length / std::max(size, 1), 1)); };
  list.cells.room = {whole(list.view.bottom - list.view.top, list.cellSize.v),
                     whole(list.view.right - list.view.left, list.cellSize.h)};
  list.cells.scrollTo(list.cells.first.v, list.cells.first.h);
  for (const ControlRef bar : {list.upAndDown, list.sideways}) {
    const Rect place = placeOfBar(list, bar == list.upAndDown);
    if (bar) SetControlBounds(bar, &place);
  }
  updateBars(list);
}

void updateBars(OpaqueList& list) {
  const ListCells& cells = list.cells;
  updateBar(list.upAndDown, cells.rows, cells.room.v, cells.first.v);
  updateBar(list.sideways, cells.columns, cells.room.h, cells.first.h);
}

void scrollTo(OpaqueList& list, int row, int column) {
  if (!list.cells.scrollTo(row, column)) return;
  updateBars(list);
  draw(list);
}

void scrollByPart(OpaqueList& list, ControlRef bar, std::int16_t part) {
  const ListCells& cells = list.cells;
  const bool isUpAndDown = bar == list.upAndDown;
  const int now = isUpAndDown ? cells.first.v : cells.first.h;
  // The thumb has already set the control's value; the other parts move from the list's own
  // position.
  const int wanted = part == thumbPart ? GetControlValue(bar)
                                       : now + stepOf(part, isUpAndDown ? cells.room.v : cells.room.h);
  scrollTo(list, isUpAndDown ? wanted : cells.first.v, isUpAndDown ? cells.first.h : wanted);
}
