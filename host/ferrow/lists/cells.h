// The cells of a list: what they hold, which are selected, and which of them the view shows. Nothing here
// knows a window.
#pragma once

#include <string>
#include <vector>

#include "host/lists.h"

struct ListCells {
  struct Content {
    std::string bytes;
    std::u16string text;  // what the plain definition draws
    bool isSelected = false;
  };

  int rows = 0, columns = 0;
  Cell first{0, 0};  // in the corner of the view
  Point room{1, 1};  // how many whole rows and columns the view shows, at least one

  bool has(Cell cell) const { return cell.v >= 0 && cell.h >= 0 && cell.v < rows && cell.h < columns; }
  // The cell must be there.
  Content& operator[](Cell cell) { return contents_[place(cell, columns)]; }
  const Content& operator[](Cell cell) const { return contents_[place(cell, columns)]; }
  // Row by row.
  const std::vector<Content>& all() const { return contents_; }

  // Adds so many before this one, or takes them away when the number is negative. The others keep what they
  // hold.
  void changeRows(int before, int number);
  void changeColumns(int before, int number);

  void deselectAll();
  void selectBetween(Cell corner, Cell opposite);
  // Goes on to the first selected cell from here on, row by row. False: there is none.
  bool findSelected(Cell& cell) const;

  // As near to that as there are cells. False: nothing moves.
  bool scrollTo(int row, int column);
  bool scrollToShow(Cell cell);

 private:
  static std::size_t place(Cell cell, int columns) {
    return static_cast<std::size_t>(cell.v) * static_cast<std::size_t>(columns) +
           static_cast<std::size_t>(cell.h);
  }
  // Takes each cell to another place, or away where there is none.
  template <typename WhereTo>
  void reshape(int newRows, int newColumns, WhereTo whereTo);

  std::vector<Content> contents_;
};
