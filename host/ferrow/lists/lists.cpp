/*
 * Keeps lists of cells in windows: it makes them, changes and draws their cells, follows clicks
 * and scrolls. A list stands in allLists from its creation to LDispose, and the calls that take a
 * handle look for it there first, so that an unknown one does nothing or gives an empty answer.
 * Changes in the number of rows or columns go through reshape, and scrolling by bar, mouse or call
 * through scrollTo; both bring the bars up to date and draw. A cell is drawn by the definition's
 * procedure if there is one, else by drawPlain.
 */
#include "host/lists.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "host/clock.h"
#include "host/ferrow/controls/control.h"
#include "host/ferrow/windows/tracking.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/port.h"
#include "host/lasting.h"
#include "host/memory.h"

// Cells and selected run in parallel, row by row, with rows * columns entries each. The four
// change together in reshape; has and at rely on that.
struct OpaqueList {
  Rect view;
  int rows = 0, columns = 0;
  Point cellSize;
  ListDefinitionProcedure procedure;
  WindowRef window;
  bool draws, isActive = true;
  std::uint8_t selectionFlags = 0;
  Point first{0, 0};  // the cell in the corner
  std::vector<std::string> cells;
  std::vector<bool> selected;
  ControlRef upAndDown = nullptr, sideways = nullptr;
  Word refCon{};
  // No cell has this place, so the first click can't count as the second of a double click.
  Cell lastClick{-1, -1};
  std::uint32_t lastClickTime = 0;
  Handle data = nullptr;  // of all cells, one behind the other, for definitions
  // True from the start, so that the first GetListDataHandle fills the handle.
  bool isDataOld = true;

  bool has(Cell cell) const { return cell.v >= 0 && cell.h >= 0 && cell.v < rows && cell.h < columns; }
  // The cell must be there. With 4 columns, {2, 1} lies at 2 * 4 + 1 = 9.
  std::size_t at(Cell cell) const {
    return static_cast<std::size_t>(cell.v) * static_cast<std::size_t>(columns) +
           static_cast<std::size_t>(cell.h);
  }
};

namespace {

constexpr int barWidth = 15;

// For the main thread.
std::vector<const OpaqueList*>& allLists() {
  static Lasting<std::vector<const OpaqueList*>> all;
  return *all;
}
// Compares addresses only and reads nothing behind the pointer, which may be null or already
// deleted.
bool isList(ListHandle list) { return std::ranges::count(allLists(), list) > 0; }

// Makes the window's port current and limits drawing to the view for as long as it lives. port_
// must be declared before clip_, since clip_ starts from the current port.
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

void drawPlain(OpaqueList& list, Cell cell, const Rect& rect) {
  const bool isSelected = list.selected[list.at(cell)];
  // A selection in an inactive list stays visible, but in another colour. LActivate therefore
  // draws the list again.
  fill(rect, isSelected ? (list.isActive ? selection : groove) : paper);
  drawLine({rect.top, at(rect.left + 4), rect.bottom, at(rect.right - 2)}, list.cells[list.at(cell)], -1,
           ink);
}

// Also what lies beyond the view.
Rect wholeCell(const OpaqueList& list, Cell cell) {
  // Counted from the first cell in view, so cells scrolled out above or to the left get places
  // before the view's edge.
  const int top = list.view.top + (cell.v - list.first.v) * list.cellSize.v,
            left = list.view.left + (cell.h - list.first.h) * list.cellSize.h;
  return {at(top), at(left), at(top + list.cellSize.v), at(left + list.cellSize.h)};
}

// The cell must be there, and a ListPort must be in place, as it is this that keeps half visible
// cells from painting outside the view.
void drawOne(OpaqueList& list, Cell cell) {
  Rect rect = wholeCell(list, cell), seen;
  if (!SectRect(&rect, &list.view, &seen)) return;
  if (!list.procedure) {
    drawPlain(list, cell, rect);
    return;
  }
  std::int16_t offset = 0, length = 0;
  // The procedure gets no text, only where its bytes lie within what GetListDataHandle returns.
  LGetCellDataLocation(&offset, &length, cell, &list);
  // EraseRect paints with the background colour, so this has to come first.
  BackColor(whiteColor);
  EraseRect(&rect);
  list.procedure(ListMessage::drawCell, list.selected[list.at(cell)], &rect, cell, offset, length, &list);
}

void draw(OpaqueList& list) {
  withoutExceptions([&] {
    if (!list.draws || !IsValidWindow(list.window)) return;
    const ListPort port(list);
    // Clears the space behind the last row and column too, which the loop doesn't reach.
    fill(list.view, paper);
    Rect visible;
    GetListVisibleCells(&list, &visible);
    for (int v = visible.top; v < visible.bottom; ++v) {
      for (int h = visible.left; h < visible.right; ++h) drawOne(list, {at(v), at(h)});
    }
  });
}

// How many whole cells the view shows.
Point cellsInView(const OpaqueList& list) {
  // A view 100 high with cells of 16 has room for 6; the seventh is cut off and doesn't count. The
  // result is 0 when one cell is larger than the view. A cell size of 0 is divided as 1.
  return {at((list.view.bottom - list.view.top) / std::max<int>(list.cellSize.v, 1)),
          at((list.view.right - list.view.left) / std::max<int>(list.cellSize.h, 1))};
}

void updateBars(OpaqueList& list) {
  const Point room = cellsInView(list);
  // A bar's value is the first row or column in view, its maximum the last one that can be first.
  // With 20 rows and room for 6, it runs from 0 to 14.
  const std::pair<ControlRef, std::pair<int, int>> bars[] = {
      {list.upAndDown, {list.rows - room.v, list.first.v}},
      {list.sideways, {list.columns - room.h, list.first.h}}};
  for (const auto& [bar, range] : bars) {
    if (!bar) continue;
    const std::int32_t seen = bar == list.upAndDown ? room.v : room.h;
    // The maximum goes before the value, since a control keeps its value within its range. It is 0
    // when all cells fit.
    SetControlMaximum(bar, at(std::max(range.first, 0)));
    SetControlValue(bar, at(range.second));
    SetControlData(bar, 0, 'view', sizeof seen, &seen);
  }
}

void scrollTo(OpaqueList& list, int row, int column) {
  const Point room = cellsInView(list);
  // Stops where the last page is full: with 20 rows and room for 6, row 18 gives 14. Negative rows
  // give 0.
  const Point wanted{at(std::clamp(row, 0, std::max(list.rows - room.v, 0))),
                     at(std::clamp(column, 0, std::max(list.columns - room.h, 0)))};
  // Without this, each step against the end of the list would draw it all again.
  if (wanted == list.first) return;
  list.first = wanted;
  updateBars(list);
  draw(list);
}

void scrollByBar(ControlRef bar, std::int16_t part) {
  // makeScrollBar has put the list there.
  OpaqueList& list = *GetControlReference(bar).to<OpaqueList*>();
  const bool isUpAndDown = bar == list.upAndDown;
  // One row or column of the old page stays in view: room for 6 gives steps of 5. Room for 1 or
  // less still gives a step of 1.
  const int page = std::max<int>(isUpAndDown ? cellsInView(list).v : cellsInView(list).h, 2) - 1;
  const int steps = part == upPart         ? -1
                    : part == downPart     ? 1
                    : part == pageUpPart   ? -page
                    : part == pageDownPart ? page
                                           : 0;
  // With the thumb, the control already holds the new value. The other parts count from the first
  // cell in view.
  const int now =
      part == thumbPart ? GetControlValue(bar) : (isUpAndDown ? list.first.v : list.first.h) + steps;
  scrollTo(list, isUpAndDown ? now : list.first.v, isUpAndDown ? list.first.h : now);
}

ControlRef makeScrollBar(OpaqueList& list, const Rect& bounds) {
  // The list goes along as the control's reference, from which scrollByBar gets it. The range
  // stays empty until updateBars sets it.
  const ControlRef bar = NewControl(list.window, &bounds, nullptr, true, 0, 0, 0, scrollBar, &list);
  SetControlAction(bar, scrollByBar);
  return bar;
}

// New rows or columns leave the others as they are.
void reshape(OpaqueList& list, int rows, int columns, auto whereFrom) {
  // Filled aside, so that the list still has its old cells if memory runs out here. The function
  // whereFrom gets a new place and names the old one to take from.
  std::vector<std::string> cells(static_cast<std::size_t>(rows) * static_cast<std::size_t>(columns));
  std::vector<bool> selected(cells.size());
  for (int v = 0; v < rows; ++v) {
    for (int h = 0; h < columns; ++h) {
      const Cell from = whereFrom(v, h);
      // Worked out here because list.at still counts with the old number of columns, which the old
      // cells need.
      const std::size_t to =
          static_cast<std::size_t>(v) * static_cast<std::size_t>(columns) + static_cast<std::size_t>(h);
      // For none, and so for added rows and columns, the cell stays empty and not selected.
      if (!list.has(from)) continue;
      // Moving the bytes needs a whereFrom that names no old cell twice, or the second would find
      // nothing.
      cells[to] = std::move(list.cells[list.at(from)]);
      selected[to] = list.selected[list.at(from)];
    }
  }
  list.cells = std::move(cells);
  list.selected = std::move(selected);
  list.rows = rows;
  list.columns = columns;
  list.isDataOld = true;
  const Point room = cellsInView(list);
  // Not by scrollTo, which returns early when the first cell stays the same; the bars and the view
  // need an update even then.
  list.first = {at(std::clamp<int>(list.first.v, 0, std::max(rows - room.v, 0))),
                at(std::clamp<int>(list.first.h, 0, std::max(columns - room.h, 0)))};
  updateBars(list);
  draw(list);
}

constexpr Cell none{-1, -1};
Cell moved(int place, int first, int count, int other, bool isRow) {
  // Goes from the new place back to the old one. With 2 added before 3, places 0 to 2 stay, 3 and
  // 4 are new and give none, and 5 takes what was at 3.
  const int from = place < first ? place : place < first + count ? -1 : place - count;
  return from < 0 ? none : isRow ? Cell{at(from), at(other)} : Cell{at(other), at(from)};
}

Cell cellAt(const OpaqueList& list, Point local) {
  // The mouse may be outside the view while it is held down. The row is then worked out beyond the
  // view and clamped to the cells there are. A list without cells gives {0, 0}, which it doesn't
  // have.
  const int v = list.first.v + (local.v - list.view.top) / std::max<int>(list.cellSize.v, 1);
  const int h = list.first.h + (local.h - list.view.left) / std::max<int>(list.cellSize.h, 1);
  return {at(std::clamp(v, 0, std::max(list.rows - 1, 0))),
          at(std::clamp(h, 0, std::max(list.columns - 1, 0)))};
}

void deselectAll(OpaqueList& list) { std::fill(list.selected.begin(), list.selected.end(), false); }

}  // namespace

OSErr CreateCustomList(const Rect* view, const Rect* dataBounds, Point cellSize,
                       const ListDefinition* definition, WindowRef window, bool draws, bool hasGrow,
                       bool scrollsSideways, bool scrollsUpAndDown, ListHandle* out) {
  OpaqueList* list = nullptr;
  const OSErr error = withoutExceptions([&]() -> OSErr {
    if (!view || !dataBounds || !out || !IsValidWindow(window)) return paramErr;
    *out = nullptr;
    // Makes room before the list exists, so that push_back can't fail and leave a list that
    // LDispose wouldn't find.
    allLists().reserve(allLists().size() + 1);
    list = new OpaqueList{.view = *view,
                          .cellSize = cellSize,
                          .procedure = definition ? definition->procedure : nullptr,
                          .window = window,
                          .draws = draws};
    allLists().push_back(list);
    // A size of 0 or less asks for a default: 16 high, and as wide as lets the columns share the
    // view. A view 300 wide with 3 columns gets cells of 100.
    if (list->cellSize.v <= 0) list->cellSize.v = 16;
    const int columns = std::max(dataBounds->right - dataBounds->left, 1);
    if (list->cellSize.h <= 0) list->cellSize.h = at((view->right - view->left) / columns);
    // A lone bar ends early to leave the window's grow box free. With both bars, each ends at the
    // view and the corner between them is free anyway.
    const int corner = hasGrow ? barWidth : 0;
    if (scrollsUpAndDown) {
      list->upAndDown = makeScrollBar(
          *list, {at(view->top - 1), view->right, at(view->bottom + 1 - (scrollsSideways ? 0 : corner)),
                  at(view->right + barWidth)});
    }
    if (scrollsSideways) {
      list->sideways = makeScrollBar(*list, {view->bottom, at(view->left - 1), at(view->bottom + barWidth),
                                             at(view->right + 1 - (scrollsUpAndDown ? 0 : corner))});
    }
    list->data = NewHandle(0);
    if (!list->data) return memFullErr;
    // The procedure hears of the list while it has no rows or columns yet. They come with reshape,
    // which may already call it to draw.
    if (list->procedure) list->procedure(initializeList, false, nullptr, {0, 0}, 0, 0, list);
    // Only the height and width of the bounds count: rows and columns are numbered from 0 whatever
    // the corner.
    reshape(*list, std::max(dataBounds->bottom - dataBounds->top, 0),
            std::max(dataBounds->right - dataBounds->left, 0), [](int, int) { return none; });
    *out = list;
    return noErr;
  });
  // Takes back whatever was made so far. If the failure came before the list was made, the pointer
  // is null, isn't in allLists, and nothing happens.
  if (error != noErr) LDispose(list);
  return error;
}

void LDispose(ListHandle list) {
  if (!isList(list)) return;
  // Comes first, so that the procedure can still use the cells, the data and the reference value.
  if (list->procedure) list->procedure(closeList, false, nullptr, {0, 0}, 0, 0, list);
  // Controls go with their window, so they are disposed of here only while it exists.
  if (IsValidWindow(list->window)) {
    DisposeControl(list->upAndDown);
    DisposeControl(list->sideways);
  }
  if (list->data) DisposeHandle(list->data);
  std::erase(allLists(), list);
  delete list;
}

// --- Rows, columns and cells

std::int16_t LAddRow(std::int16_t count, std::int16_t before, ListHandle list) {
  if (!isList(list)) return {};
  return withoutExceptionsOr<std::int16_t>(0, [&]() -> std::int16_t {
    // A place beyond the end adds behind the last row: with 5 rows, before 100 gives 5. A negative
    // count adds none. The answer is the first new row, or 0 after an exception.
    const int first = std::clamp<int>(before, 0, list->rows), added = std::max<int>(count, 0);
    reshape(*list, list->rows + added, list->columns,
            [&](int v, int h) { return moved(v, first, added, h, true); });
    return at(first);
  });
}
void LDelRow(std::int16_t count, std::int16_t first, ListHandle list) {
  if (!isList(list)) return;
  withoutExceptions([&] {
    // A count of 0 takes all rows away, whatever first says. Otherwise the range is cut to the
    // rows there are: of 10 rows, first 8 and count 5 remove only 8 and 9.
    const int from = count == 0 ? 0 : std::clamp<int>(first, 0, list->rows);
    const int gone = count == 0 ? list->rows : std::clamp<int>(count, 0, list->rows - from);
    reshape(*list, list->rows - gone, list->columns, [&](int v, int h) {
      // With rows 2 to 4 gone, new row 1 is old row 1 and new row 2 is old row 5.
      return Cell{at(v < from ? v : v + gone), at(h)};
    });
  });
}
std::int16_t LAddColumn(std::int16_t count, std::int16_t before, ListHandle list) {
  if (!isList(list)) return {};
  return withoutExceptionsOr<std::int16_t>(0, [&]() -> std::int16_t {
    // As in LAddRow, but here the column is the place that shifts and the row is handed through.
    const int first = std::clamp<int>(before, 0, list->columns), added = std::max<int>(count, 0);
    reshape(*list, list->rows, list->columns + added,
            [&](int v, int h) { return moved(h, first, added, v, false); });
    return at(first);
  });
}
void LDelColumn(std::int16_t count, std::int16_t first, ListHandle list) {
  if (!isList(list)) return;
  withoutExceptions([&] {
    // The same rules as in LDelRow. Once all columns are gone no cells are left, though the number
    // of rows stays.
    const int from = count == 0 ? 0 : std::clamp<int>(first, 0, list->columns);
    const int gone = count == 0 ? list->columns : std::clamp<int>(count, 0, list->columns - from);
    reshape(*list, list->rows, list->columns - gone, [&](int v, int h) {
      return Cell{at(v), at(h < from ? h : h + gone)};
    });
  });
}

void LSetCell(const void* data, std::int16_t length, Cell cell, ListHandle list) {
  if (!isList(list)) return;
  withoutExceptions([&] {
    if (!list->has(cell)) return;
    // The list keeps its own copy of the bytes. A negative length counts as 0 and empties the
    // cell.
    list->cells[list->at(cell)].assign(static_cast<const char*>(data),
                                       static_cast<std::size_t>(std::max<int>(length, 0)));
    // The joined bytes no longer match, so GetListDataHandle has to build them again.
    list->isDataOld = true;
    LDraw(cell, list);
  });
}
void LGetCell(void* data, std::int16_t* length, Cell cell, ListHandle list) {
  // A view of the list's own bytes, or an empty one for a cell that isn't there. On entry length
  // is the room in data, on return the number of bytes copied: 10 bytes with room for 4 give 4.
  const std::string_view bytes =
      isList(list) && list->has(cell) ? list->cells[list->at(cell)] : std::string_view();
  *length = at(static_cast<int>(std::min(bytes.size(), static_cast<std::size_t>(std::max<int>(*length, 0)))));
  std::copy_n(bytes.data(), *length, static_cast<char*>(data));
}
void LGetCellDataLocation(std::int16_t* offset, std::int16_t* length, Cell cell, ListHandle list) {
  *offset = *length = -1;
  if (!isList(list) || !list->has(cell)) return;
  // Adds up the lengths of the cells before it: after cells of 3 and 5 bytes the third starts at
  // 8. A cell that isn't there has left both answers at -1.
  std::size_t place = 0;
  for (std::size_t i = 0; i < list->at(cell); ++i) place += list->cells[i].size();
  *offset = at(static_cast<int>(std::min<std::size_t>(place, INT16_MAX)));
  *length = at(static_cast<int>(list->cells[list->at(cell)].size()));
}
Handle GetListDataHandle(ListHandle list) {
  if (!isList(list)) return {};
  return withoutExceptions([&] {
    if (list->isDataOld) {
      std::string all;
      for (const std::string& cell : list->cells) all += cell;
      // Refills the same handle, which stays the list's own. If that fails the data stays old, and
      // the next call tries again.
      list->isDataOld = QRMemPtrToXHand(all.data(), list->data, static_cast<Size>(all.size())) != noErr;
    }
    return list->data;
  });
}

void GetListDataBounds(ListHandle list, Rect* bounds) {
  *bounds = isList(list) ? Rect{0, 0, at(list->rows), at(list->columns)} : Rect{};
}
void GetListViewBounds(ListHandle list, Rect* bounds) { *bounds = isList(list) ? list->view : Rect{}; }
void GetListVisibleCells(ListHandle list, Rect* cells) {
  *cells = {};
  if (!isList(list)) return;
  // Rounds up, so that a cell seen in part counts, and gives the place after the last one. From
  // row 3, a view 100 high with cells of 16 ends at 3 + 115 / 16 = 10, or at the number of rows if
  // that is less.
  const auto end = [](int first, int length, int size, int all) {
    return at(std::min(first + (length + size - 1) / std::max(size, 1), all));
  };
  *cells = {list->first.v, list->first.h,
            end(list->first.v, list->view.bottom - list->view.top, list->cellSize.v, list->rows),
            end(list->first.h, list->view.right - list->view.left, list->cellSize.h, list->columns)};
}
void GetListCellSize(ListHandle list, Point* size) { *size = isList(list) ? list->cellSize : Point{}; }
CGrafPtr GetListPort(ListHandle list) {
  if (!isList(list)) return {};
  return GetWindowPort(list->window);
}
ControlRef GetListVerticalScrollBar(ListHandle list) {
  if (!isList(list)) return {};
  return list->upAndDown;
}

// --- The selection

void SetListSelectionFlags(ListHandle list, std::uint8_t flags) {
  if (!isList(list)) return;
  list->selectionFlags = flags;
}
void LSetSelect(bool selected, Cell cell, ListHandle list) {
  if (!isList(list)) return;
  // Drawing is spared when nothing changes.
  if (!list->has(cell) || list->selected[list->at(cell)] == selected) return;
  list->selected[list->at(cell)] = selected;
  LDraw(cell, list);
}
bool LGetSelect(bool next, Cell* cell, ListHandle list) {
  if (!isList(list)) return {};
  // Without next it only answers for this cell. With next it searches from this cell on, itself
  // included, so a caller that wants the following one must step on first. The cell is left alone
  // when none is found.
  if (!next) return list->has(*cell) && list->selected[list->at(*cell)];
  if (list->columns == 0) return false;
  // A column past the end goes on in the next row: with 4 columns, {1, 9} starts at 8, which is
  // {2, 0}.
  const std::int64_t start = std::int64_t{cell->v} * list->columns + std::min<int>(cell->h, list->columns);
  for (auto i = static_cast<std::size_t>(std::max<std::int64_t>(start, 0)); i < list->selected.size(); ++i) {
    if (!list->selected[i]) continue;
    *cell = {at(static_cast<int>(i) / list->columns), at(static_cast<int>(i) % list->columns)};
    return true;
  }
  return false;
}
bool LNextCell(bool acrossColumns, bool downRows, Cell* cell, ListHandle list) {
  if (!isList(list)) return {};
  // With both directions it reads like text: in 3 columns, {0, 2} is followed by {1, 0}. With only
  // downRows it stays in its column, with only acrossColumns in its row. At the end the cell is
  // unchanged.
  if (acrossColumns && cell->h + 1 < list->columns) {
    ++cell->h;
    return true;
  }
  if (!downRows || cell->v + 1 >= list->rows) return false;
  ++cell->v;
  if (acrossColumns) cell->h = 0;
  return true;
}
void LAutoScroll(ListHandle list) {
  if (!isList(list)) return;
  withoutExceptions([&] {
    Cell cell{0, 0};
    if (!LGetSelect(true, &cell, list)) return;
    const Point room = cellsInView(*list);
    // Moves no further than needed: with first 2 and room for 6, row 9 gives 4, while row 5 leaves
    // 2.
    const auto shown = [](int first, int count, int wanted) {
      return wanted < first ? wanted : wanted >= first + count ? wanted - count + 1 : first;
    };
    scrollTo(*list, shown(list->first.v, room.v, cell.v), shown(list->first.h, room.h, cell.h));
  });
}
void LScroll(std::int16_t columns, std::int16_t rows, ListHandle list) {
  if (!isList(list)) return;
  withoutExceptions([&] { scrollTo(*list, list->first.v + rows, list->first.h + columns); });
}

static void selectBetween(OpaqueList& list, Cell a, Cell b) {
  // Takes the corners in whatever order, both included. The two cells must be there; other
  // selected cells stay selected.
  for (std::int16_t row = std::min(a.v, b.v); row <= std::max(a.v, b.v); ++row) {
    for (std::int16_t column = std::min(a.h, b.h); column <= std::max(a.h, b.h); ++column)
      list.selected[list.at({row, column})] = true;
  }
}

bool LClick(Point local, std::uint16_t modifiers, ListHandle list) {
  if (!isList(list)) return {};
  return withoutExceptions([&]() -> bool {
    for (const ControlRef bar : {list->upAndDown, list->sideways}) {
      Rect bounds{};
      // Without a bar the bounds stay empty and no point lies in them.
      if (bar) GetControlBounds(bar, &bounds);
      if (!PtInRect(local, &bounds)) continue;
      HandleControlClick(bar, local, modifiers, scrollByBar);
      return false;
    }
    if (!PtInRect(local, &list->view) || list->rows == 0 || list->columns == 0) return false;
    const Rect corner = wholeCell(*list, {at(list->rows - 1), at(list->columns - 1)});
    // Must come before cellAt, which would take a press behind the cells for one on the nearest
    // cell.
    if (local.v >= corner.bottom || local.h >= corner.right) {
      if (!(list->selectionFlags & clicksDoNotDeselect)) deselectAll(*list);
      draw(*list);
      return false;
    }
    const Cell start = cellAt(*list, local);
    constexpr std::uint32_t soon = 32;
    // Taken before the mouse is followed, while lastClickTime is set after. What counts is thus
    // the time from the last release to this press, 32 ticks being about half a second.
    const std::uint32_t now = TickCount();
    const bool isDouble = start == list->lastClick && now - list->lastClickTime < soon;
    const bool keepsOthers =
        modifiers & (modifierCommand | modifierShift) && !(list->selectionFlags & oneCellOnly);
    if (!keepsOthers) deselectAll(*list);
    // Decided once, by the cell pressed: with Command on a selected cell, all cells the mouse then
    // crosses are deselected, otherwise selected.
    const bool selects = !keepsOthers || !(modifiers & modifierCommand) || !list->selected[list->at(start)];
    // With Shift, all from the first selected cell on.
    Cell anchor = start;
    const bool isExtended = keepsOthers && modifiers & modifierShift;
    if (isExtended) {
      Cell first{0, 0};
      // If nothing is selected yet, it goes on from the pressed cell.
      if (LGetSelect(true, &first, list)) anchor = first;
    }
    Cell last = none;
    followMouse([&](Point mouse) {
      if (!IsValidWindow(list->window)) return false;
      const Point corner = cornerInPort(*list->window), content = topLeft(list->window->content);
      // From the screen to the window's port: with the mouse at 150, the content's top at 100 and
      // the port's corner at 20, the place is 70.
      const Point inPort{at(mouse.v - content.v + corner.v), at(mouse.h - content.h + corner.h)};
      if (inPort.v < list->view.top) LScroll(0, -1, list);
      if (inPort.v >= list->view.bottom) LScroll(0, 1, list);
      const Cell cell = cellAt(*list, inPort);
      // While the mouse rests in a cell there is nothing to select or draw. The first call does
      // get through, since last starts as none.
      if (cell == last) return true;
      last = cell;
      // The cell selected a moment ago gives way, so the one selection moves with the mouse.
      if (list->selectionFlags & oneCellOnly) deselectAll(*list);
      if (isExtended) {
        selectBetween(*list, anchor, cell);
      } else {
        list->selected[list->at(cell)] = selects;
      }
      draw(*list);
      return true;
    });
    // The cell where the mouse ended counts, so after a drag it is this one that a quick press
    // makes a double click.
    list->lastClick = last == none ? start : last;
    list->lastClickTime = TickCount();
    return isDouble;
  });
}
Cell LLastClick(ListHandle list) {
  if (!isList(list)) return {};
  return list->lastClick;
}

// --- Looks

void LSetDrawingMode(bool draws, ListHandle list) {
  if (!isList(list)) return;
  withoutExceptions([&] {
    list->draws = draws;
    // Shows at once what changed while drawing was off; when it is switched off, draw does
    // nothing.
    draw(*list);
  });
}
void LUpdate(RgnHandle, ListHandle list) {
  if (!isList(list)) return;
  // Draws the whole view, whatever the region.
  withoutExceptions([&] { draw(*list); });
}
void LDraw(Cell cell, ListHandle list) {
  if (!isList(list)) return;
  withoutExceptions([&] {
    if (!list->draws || !list->has(cell) || !IsValidWindow(list->window)) return;
    const ListPort port(*list);
    drawOne(*list, cell);
  });
}
void LRect(Rect* rect, Cell cell, ListHandle list) {
  *rect = {};
  if (!isList(list)) return;
  const Rect whole = wholeCell(*list, cell);
  // Gives only the part inside the view, and an empty rectangle for a cell that isn't there or is
  // scrolled out.
  if (!list->has(cell) || !SectRect(&whole, &list->view, rect)) *rect = {};
}
void LSize(std::int16_t width, std::int16_t height, ListHandle list) {
  if (!isList(list)) return;
  withoutExceptions([&] {
    // The upper left corner stays, and the bars move to the new edges. Their range depends on how
    // many cells fit, hence updateBars before drawing.
    list->view.right = at(list->view.left + width);
    list->view.bottom = at(list->view.top + height);
    if (list->upAndDown) {
      const Rect bounds{at(list->view.top - 1), list->view.right, at(list->view.bottom + 1),
                        at(list->view.right + barWidth)};
      SetControlBounds(list->upAndDown, &bounds);
    }
    if (list->sideways) {
      const Rect bounds{list->view.bottom, at(list->view.left - 1), at(list->view.bottom + barWidth),
                        at(list->view.right + 1)};
      SetControlBounds(list->sideways, &bounds);
    }
    updateBars(*list);
    draw(*list);
  });
}
void LCellSize(Point size, ListHandle list) {
  if (!isList(list)) return;
  withoutExceptions([&] {
    list->cellSize = size;
    updateBars(*list);
    draw(*list);
  });
}
void LActivate(bool active, ListHandle list) {
  if (!isList(list)) return;
  list->isActive = active;
  for (const ControlRef bar : {list->upAndDown, list->sideways}) {
    if (bar) HiliteControl(bar, active ? std::int16_t{0} : std::int16_t{inactivePart});
  }
  // The colour of the selection depends on isActive, so it must be set before.
  draw(*list);
}
bool GetListActive(ListHandle list) {
  if (!isList(list)) return {};
  return list->isActive;
}

Word GetListRefCon(ListHandle list) {
  if (!isList(list)) return {};
  return list->refCon;
}
void SetListRefCon(ListHandle list, Word value) {
  if (!isList(list)) return;
  list->refCon = value;
}
