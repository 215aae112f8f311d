/*
 * The calls by which programs make, fill, select, scroll and draw lists. Nearly all go through
 * with(), which looks the handle up among the living lists and holds the list while the call works
 * on it, so a handle that is gone does no harm. The calls check and limit what comes from outside,
 * change the list, and then have bars and cells drawn anew. The table of lists has no lock and
 * belongs to the main thread.
 */
#include "host/lists.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <type_traits>
#include <utility>

#include "host/errors.h"
#include "host/ferrow/lists/list.h"
#include "host/ferrow/theme/look.h"
#include "host/files/specs.h"
#include "host/lasting.h"
#include "host/text/units.h"

namespace {

// For the main thread.
std::vector<std::shared_ptr<OpaqueList>>& allLists() {
  static Lasting<std::vector<std::shared_ptr<OpaqueList>>> all;
  return *all;
}

// Calls the action with the list, which stays as long as the action needs it. No, 0 or NULL for a list that
// is gone, and when memory is short.
template <typename Action>
auto with(ListHandle list, Action action) -> decltype(action(*list)) {
  using Answer = decltype(action(*list));
  const auto& all = allLists();
  // Only the pointers are compared; the handle isn't followed, as it may be that of a list long
  // gone.
  const auto found = std::ranges::find(all, list, &std::shared_ptr<OpaqueList>::get);
  if (found == all.end()) return Answer();
  // A share of its own: a list's procedure may dispose of the list while the action still runs.
  const std::shared_ptr<OpaqueList> held = *found;
  if constexpr (std::is_void_v<Answer>) {
    withoutExceptions([&] { action(*held); });
  } else {
    return withoutExceptionsOr(Answer(), [&] { return action(*held); });
  }
}

void cellsHaveChanged(OpaqueList& list) {
  updateBars(list);
  draw(list);
}

// Cells are numbered with 16 bits.
int roomFor(int count, int wanted) { return std::clamp(wanted, 0, INT16_MAX - count); }

}  // namespace

// --- Making lists

OSErr CreateCustomList(const Rect* view, const Rect* dataBounds, Point cellSize,
                       const ListDefinition* definition, WindowRef window, bool draws, bool hasGrow,
                       bool scrollsSideways, bool scrollsUpAndDown, ListHandle* out) {
  // Known outside the function below, so that a list that fails halfway can be disposed of.
  ListHandle made = nullptr;
  const OSErr error = withoutExceptions([&]() -> OSErr {
    if (!view || !dataBounds || !out || !IsValidWindow(window)) return paramErr;
    *out = nullptr;
    // Entered before anything else is done, because the procedure called below may already use the
    // handle, and with() finds only lists that are in here.
    allLists().push_back(std::shared_ptr<OpaqueList>(new OpaqueList));
    const std::shared_ptr<OpaqueList> list = allLists().back();
    made = list.get();
    // Only the size of the bounds counts: from 5 to 15 makes 10 rows, numbered from 0. Bounds that
    // are upside down make none.
    const int rows = roomFor(0, dataBounds->bottom - dataBounds->top),
              columns = roomFor(0, dataBounds->right - dataBounds->left);
    list->window = window;
    list->view = *view;
    list->cellSize = cellSize;
    if (cellSize.v <= 0) list->cellSize.v = 16;
    // The columns share the width of the view: 200 for 3 columns gives 66 each. Without columns it
    // is divided by 1.
    if (cellSize.h <= 0) list->cellSize.h = cut((view->right - view->left) / std::max(columns, 1));
    list->procedure = definition ? definition->procedure : nullptr;
    list->leavesRoomToGrow = hasGrow;
    makeBars(*list, scrollsSideways, scrollsUpAndDown);
    // The procedure hears of the list before there are cells, so it can prepare for them.
    if (list->procedure) list->procedure(initializeList, false, nullptr, {0, 0}, 0, 0, made);
    list->cells.changeRows(0, rows);
    list->cells.changeColumns(0, columns);
    fitBars(*list);
    list->draws = draws;
    draw(*list);
    *out = made;
    return noErr;
  });
  // When the parameters were wrong there is no list yet; LDispose() finds nothing for NULL and
  // does nothing.
  if (error != noErr) LDispose(made);
  return error;
}

void LDispose(ListHandle list) {
  with(list, [](OpaqueList& gone) {
    // Taken away before it is called, so it hears closeList once, even if it disposes of the list
    // again.
    const auto procedure = std::exchange(gone.procedure, nullptr);
    if (procedure) procedure(closeList, false, nullptr, {0, 0}, 0, 0, &gone);
    // From here on the handle is unknown to all calls; the share held by with() keeps the object
    // until the end.
    std::erase_if(allLists(), [&](const auto& each) { return each.get() == &gone; });
    if (gone.isInUse()) {
      DisposeControl(gone.upAndDown);
      DisposeControl(gone.sideways);
    }
    // A call further out may still hold the list and must not take the window for its own any
    // longer.
    gone.window = nullptr;
  });
}

// --- Rows, columns and cells

std::int16_t LAddRow(std::int16_t count, std::int16_t before, ListHandle list) {
  return with(list, [&](OpaqueList& its) {
    // A row beyond the end means the end: before 1000 in a list of 10 appends at 10, and 10 is
    // what the caller hears.
    const int first = std::clamp<int>(before, 0, its.cells.rows);
    // With 32760 rows and a count of 20, 7 are added. A negative count adds none.
    its.cells.changeRows(first, roomFor(its.cells.rows, count));
    cellsHaveChanged(its);
    return cut(first);
  });
}
void LDelRow(std::int16_t count, std::int16_t first, ListHandle list) {
  with(list, [&](OpaqueList& its) {
    // A count of 0 means all rows, whatever the first one is.
    const int from = count == 0 ? 0 : std::clamp<int>(first, 0, its.cells.rows);
    // No more than there are: 5 from row 8 on, in a list of 10, removes 2.
    its.cells.changeRows(from, -std::clamp(count == 0 ? its.cells.rows : count, 0, its.cells.rows - from));
    cellsHaveChanged(its);
  });
}

// A cell keeps both forms: the bytes that the program gets back, and the text as units. A cell
// outside the list is ignored, and only the changed one is drawn.
static void setCell(ListHandle list, Cell cell, const std::string& bytes, const std::u16string& text) {
  with(list, [&](OpaqueList& its) {
    if (!its.cells.has(cell)) return;
    its.cells[cell].bytes = bytes;
    its.cells[cell].text = text;
    draw(its, cell);
  });
}
void LSetCell(const void* data, std::int16_t length, Cell cell, ListHandle list) {
  // No data makes the cell empty, whatever length was given.
  if (!data) length = 0;
  withoutExceptions([&] {
    const std::string bytes(static_cast<const char*>(data),
                            static_cast<std::size_t>(std::max<int>(length, 0)));
    setCell(list, cell, bytes, textForUsers(bytes));
  });
}
void LSetCellWithMRString(MRStringRef text, Cell cell, ListHandle list) {
  withoutExceptions([&] {
    const std::u16string units = unitsOf(text);
    // LGetCell() gives back bytes, so the Roman form has to be made here as well.
    setCell(list, cell, romanOf(units), units);
  });
}
void LGetCell(void* data, std::int16_t* length, Cell cell, ListHandle list) {
  // The length goes both ways: room on the way in, bytes copied on the way out. Set to 0 first, it
  // is right also when the list or the cell is missing.
  const int room = std::max<int>(std::exchange(*length, std::int16_t{0}), 0);
  with(list, [&](OpaqueList& its) {
    if (!its.cells.has(cell)) return;
    // What doesn't fit is cut off without an error: of 100 bytes with room for 32, the first 32
    // are copied.
    const std::string& bytes = its.cells[cell].bytes;
    *length = cut(static_cast<int>(std::min(bytes.size(), static_cast<std::size_t>(room))));
    std::copy_n(bytes.data(), *length, static_cast<char*>(data));
  });
}
void LGetCellDataLocation(std::int16_t* offset, std::int16_t* length, Cell cell, ListHandle list) {
  *offset = *length = -1;
  // A missing list or cell leaves both at -1.
  with(list, [&](OpaqueList& its) {
    if (!its.cells.has(cell)) return;
    const ListCells::Content* const wanted = &its.cells[cell];
    // The place is the sum of all bytes in the cells before: after cells of 3 and 5 bytes it is 8.
    // It stops at the largest 16-bit number.
    std::size_t place = 0;
    for (const ListCells::Content* each = its.cells.all().data(); each != wanted; ++each)
      place += each->bytes.size();
    *offset = cut(static_cast<int>(std::min<std::size_t>(place, INT16_MAX)));
    *length = cut(static_cast<int>(wanted->bytes.size()));
  });
}

void GetListDataBounds(ListHandle list, Rect* bounds) {
  *bounds = with(list, [](OpaqueList& its) {
    // Begins at 0 whatever bounds the list was made with. A list that is gone gives an empty
    // rectangle.
    return Rect{0, 0, cut(its.cells.rows), cut(its.cells.columns)};
  });
}
void GetListViewBounds(ListHandle list, Rect* bounds) {
  *bounds = with(list, [](OpaqueList& its) { return its.view; });
}
void GetListVisibleCells(ListHandle list, Rect* cells) {
  *cells = with(list, [](OpaqueList& its) {
    // Rounded up, so a cell that shows only in part counts: a view 100 high with cells of 16 shows
    // 7, from row 2 up to 9, which is itself no longer included. The end doesn't go past the last
    // cell, and a size of 0 is divided as 1.
    const auto end = [](int first, int length, int size, int all) {
      return cut(std::min(first + (length + size - 1) / std::max(size, 1), all));
    };
    const Cell first = its.cells.first;
    return Rect{first.v, first.h,
                end(first.v, its.view.bottom - its.view.top, its.cellSize.v, its.cells.rows),
                end(first.h, its.view.right - its.view.left, its.cellSize.h, its.cells.columns)};
  });
}
void GetListCellSize(ListHandle list, Point* size) {
  *size = with(list, [](OpaqueList& its) { return its.cellSize; });
}
CGrafPtr GetListPort(ListHandle list) {
  return with(list, [](OpaqueList& its) { return GetWindowPort(its.window); });
}
ControlRef GetListVerticalScrollBar(ListHandle list) {
  return with(list, [](OpaqueList& its) { return its.upAndDown; });
}

// --- The selection

void SetListSelectionFlags(ListHandle list, std::uint8_t flags) {
  with(list, [&](OpaqueList& its) { its.selectionFlags = flags; });
}
void LSetSelect(bool selected, Cell cell, ListHandle list) {
  with(list, [&](OpaqueList& its) {
    // Nothing is drawn when nothing changes. Other cells keep their selection; to have just one,
    // the caller clears the rest.
    if (!its.cells.has(cell) || its.cells[cell].isSelected == selected) return;
    its.cells[cell].isSelected = selected;
    draw(its, cell);
  });
}
bool LGetSelect(bool next, Cell* cell, ListHandle list) {
  return with(list, [&](OpaqueList& its) {
    // With next, the search starts at the given cell and the found one is put there; otherwise
    // only that cell is asked, and one outside the list isn't selected.
    return next ? its.cells.findSelected(*cell) : its.cells.has(*cell) && its.cells[*cell].isSelected;
  });
}
void LAutoScroll(ListHandle list) {
  with(list, [](OpaqueList& its) {
    Cell cell{0, 0};
    // Looks for the first selected cell from the top left. Without one, or when scrollToShow()
    // says no, nothing is drawn.
    if (!its.cells.findSelected(cell) || !its.cells.scrollToShow(cell)) return;
    updateBars(its);
    draw(its);
  });
}
void LScroll(std::int16_t columns, std::int16_t rows, ListHandle list) {
  // Relative to the cell now at the top left. The call has columns first, scrollTo() has rows
  // first.
  with(list, [&](OpaqueList& its) { scrollTo(its, its.cells.first.v + rows, its.cells.first.h + columns); });
}
void scrollByBar(ControlRef bar, std::int16_t part) {
  // The bar carries its list's handle as its reference. It is looked up like one from a program,
  // so a bar whose list is gone does nothing.
  with(GetControlReference(bar).to<ListHandle>(), [&](OpaqueList& its) { scrollByPart(its, bar, part); });
}
void scrollListAt(WindowRef window, Point local, int rows) {
  const auto isThere = [&](const std::shared_ptr<OpaqueList>& list) {
    Rect bar;
    GetControlBounds(list->upAndDown, &bar);
    // The wheel over the scroll bar counts as over the list; lists that don't draw are passed
    // over.
    return list->window == window && list->draws && (PtInRect(local, &list->view) || PtInRect(local, &bar));
  };
  const auto found = std::ranges::find_if(allLists(), isThere);
  // The search is over before the scrolling starts, and LScroll() takes its own hold of the list.
  if (found != allLists().end()) LScroll(0, cut(rows), found->get());
}

bool LClick(Point local, std::uint16_t modifiers, ListHandle list) {
  // Following the mouse can run a program's code; the hold in with() keeps the list until the
  // click is over.
  return with(list, [&](OpaqueList& its) { return click(its, local, modifiers); });
}
Cell LLastClick(ListHandle list) {
  return with(list, [](OpaqueList& its) { return its.lastClick; });
}

// --- Looks

void LSetDrawingMode(bool draws, ListHandle list) {
  with(list, [&](OpaqueList& its) {
    its.draws = draws;
    draw(its);
  });
}
void LUpdate(RgnHandle, ListHandle list) {
  // The region isn't looked at: the whole list is drawn.
  with(list, [](OpaqueList& its) { draw(its); });
}
void LSize(std::int16_t width, std::int16_t height, ListHandle list) {
  with(list, [&](OpaqueList& its) {
    // The top left corner stays: a view from 10 with a width of 200 ends at 210. The bars are
    // fitted before drawing, since they depend on the view.
    its.view.right = cut(its.view.left + width);
    its.view.bottom = cut(its.view.top + height);
    fitBars(its);
    draw(its);
  });
}
void LCellSize(Point size, ListHandle list) {
  with(list, [&](OpaqueList& its) {
    // Taken as it is; the sizes that stand in for 0 and less are chosen only when a list is made.
    its.cellSize = size;
    fitBars(its);
    draw(its);
  });
}

Word GetListRefCon(ListHandle list) {
  return with(list, [](OpaqueList& its) { return its.refCon; });
}
void SetListRefCon(ListHandle list, Word value) {
  // Kept for the program; the calls here do nothing with it but give it back.
  with(list, [&](OpaqueList& its) { its.refCon = value; });
}
