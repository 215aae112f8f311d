// What a list looks like.
#include <algorithm>

#include "host/ferrow/lists/list.h"
#include "host/ferrow/theme/look.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/port.h"

namespace {

// The order of the members matters: port_ comes before clip_, which is made from the port that is
// current by then. They are destroyed the other way round.
class ListPort {
 public:
  explicit ListPort(const OpaqueList& list) : port_(GetWindowPort(list.window)), clip_(*currentPort()) {
    clip_.cutTo(list.view);
  }
  ListPort(const ListPort&) = delete;
  ListPort& operator=(const ListPort&) = delete;

 private:
  const CurrentPort port_;
  const PenAndColors colors_;
  const KeptClip clip_;
};

void drawPlain(const ListCells::Content& cell, const Rect& rect) {
  fill(rect, cell.isSelected ? selection : paper);
  drawLine({rect.top, cut(rect.left + 4), rect.bottom, cut(rect.right - 2)}, cell.text, -1, ink);
}

void drawOne(OpaqueList& list, Cell cell) {
  // Asked again for each cell, as the procedure that drew the one before may have disposed of the
  // list or changed its cells.
  if (!list.isInUse() || !list.cells.has(cell)) return;
  Rect rect = placeOf(list, cell), seen;
  if (!SectRect(&rect, &list.view, &seen)) return;
  if (!list.procedure) return drawPlain(list.cells[cell], rect);
  std::int16_t offset = 0, length = 0;
  LGetCellDataLocation(&offset, &length, cell, &list);
  BackColor(whiteColor);
  EraseRect(&rect);
  list.procedure(ListMessage::drawCell, list.cells[cell].isSelected, &rect, cell, offset, length, &list);
}

}  // namespace

Rect placeOf(const OpaqueList& list, Cell cell) {
  // With the view's top at 10, cells 16 high and row 3 first, row 5 starts at 10 + 2 * 16 = 42.
  const int top = list.view.top + (cell.v - list.cells.first.v) * list.cellSize.v,
            left = list.view.left + (cell.h - list.cells.first.h) * list.cellSize.h;
  return {cut(top), cut(left), cut(top + list.cellSize.v), cut(left + list.cellSize.h)};
}

Cell cellAt(const OpaqueList& list, Point local) {
  const ListCells& cells = list.cells;
  // A size of 0 counts as 1, so the division holds. Points outside the view give rows beyond it,
  // which the clamp brings back to the cells there are; without cells it gives {0, 0}.
  const int v = cells.first.v + (local.v - list.view.top) / std::max<int>(list.cellSize.v, 1);
  const int h = cells.first.h + (local.h - list.view.left) / std::max<int>(list.cellSize.h, 1);
  return {cut(std::clamp(v, 0, std::max(cells.rows - 1, 0))),
          cut(std::clamp(h, 0, std::max(cells.columns - 1, 0)))};
}

void draw(OpaqueList& list) {
  withoutExceptions([&] {
    if (!list.draws || !list.isInUse()) return;
    const ListPort port(list);
    // Clears what no cell covers, behind the last row and column.
    fill(list.view, paper);
    Rect visible;
    GetListVisibleCells(&list, &visible);
    for (std::int16_t v = visible.top; v < visible.bottom; ++v) {
      for (std::int16_t h = visible.left; h < visible.right; ++h) drawOne(list, {v, h});
    }
  });
}

void draw(OpaqueList& list, Cell cell) {
  withoutExceptions([&] {
    if (!list.draws || !list.isInUse()) return;
    const ListPort port(list);
    drawOne(list, cell);
  });
}
