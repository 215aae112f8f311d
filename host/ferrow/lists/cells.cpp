/*
 * Keeps a grid of cells in one vector, row by row, and changes its size, its selection and the
 * part that is seen. Adding and removing both go through reshape, which asks a function where each
 * old cell goes, fills a new vector, and only then takes over the new sizes. It ends in scrollTo,
 * so that the first cell fits the new grid.
 */
#include "host/ferrow/lists/cells.h"

#include <algorithm>
#include <utility>

#include "host/counting.h"
#include "host/grevel/mapping.h"

namespace {

// Where a row or column comes to lie; -1: it goes.
int moved(int index, int before, int number) {
  // With before 2 and number -3, index 1 stays, 2 to 4 go, and 5 becomes 2. With number 3, index 2
  // becomes 5.
  if (index < before) return index;
  return index < before - number ? -1 : index + number;
}

// The nearest first one with which the view shows this one too.
int firstThatShows(int wanted, int first, int room) {
  // With first 2 and room 5, wanted 6 leaves 2, and wanted 8 gives 4.
  return wanted < first ? wanted : std::max(first, wanted - room + 1);
}

}  // namespace

template <typename WhereTo>
void ListCells::reshape(int newRows, int newColumns, WhereTo whereTo) {
  std::vector<Content> contents(place({cut(newRows), 0}, newColumns));
  for (int v = 0; v < rows; ++v) {
    for (int h = 0; h < columns; ++h) {
      const Cell to = whereTo(v, h);
      if (to.v >= 0 && to.h >= 0) contents[place(to, newColumns)] = std::move((*this)[{cut(v), cut(h)}]);
    }
  }
  // The sizes follow only now: the loop reads the old cells through the old number of columns.
  contents_ = std::move(contents);
  rows = newRows;
  columns = newColumns;
  scrollTo(first.v, first.h);
}

void ListCells::changeRows(int before, int number) {
  reshape(rows + number, columns, [&](int v, int h) { return Cell{cut(moved(v, before, number)), cut(h)}; });
}
void ListCells::changeColumns(int before, int number) {
  reshape(rows, columns + number, [&](int v, int h) { return Cell{cut(v), cut(moved(h, before, number))}; });
}

void ListCells::deselectAll() {
  for (Content& each : contents_) each.isSelected = false;
}

void ListCells::selectBetween(Cell corner, Cell opposite) {
  for (const std::int16_t v : fromTo(std::min(corner.v, opposite.v), std::max(corner.v, opposite.v))) {
    for (const std::int16_t h : fromTo(std::min(corner.h, opposite.h), std::max(corner.h, opposite.h))) {
      if (has({v, h})) (*this)[{v, h}].isSelected = true;
    }
  }
}

bool ListCells::findSelected(Cell& cell) const {
  if (columns == 0) return false;
  // A column past the end means the next row: with 4 columns, {1, 9} starts at 8, which is {2, 0}.
  const std::int64_t start = std::int64_t{cell.v} * columns + std::min<int>(cell.h, columns);
  for (auto i = static_cast<std::size_t>(std::max<std::int64_t>(start, 0)); i < contents_.size(); ++i) {
    if (!contents_[i].isSelected) continue;
    cell = {cut(static_cast<int>(i) / columns), cut(static_cast<int>(i) % columns)};
    return true;
  }
  return false;
}

bool ListCells::scrollTo(int row, int column) {
  const Cell wanted{cut(std::clamp(row, 0, std::max(rows - room.v, 0))),
                    cut(std::clamp(column, 0, std::max(columns - room.h, 0)))};
  return std::exchange(first, wanted) != wanted;
}

bool ListCells::scrollToShow(Cell cell) {
  return scrollTo(firstThatShows(cell.v, first.v, room.v), firstThatShows(cell.h, first.h, room.h));
}
