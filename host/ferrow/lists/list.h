// The record of a list, and what its files do for each other.
#pragma once

#include "host/ferrow/lists/cells.h"
#include "host/ferrow/reused_late.h"

// Those who work on one hold it. Its own procedure, or a timer while the user presses it, may dispose of it
// or change its cells: ask isInUse() and cells.has() after each call out.
struct OpaqueList : ReusedLate<OpaqueList> {
  bool isInUse() const { return IsValidWindow(window); }

  ListCells cells;
  Rect view{};
  Point cellSize{};
  ListDefinitionProcedure procedure = nullptr;
  WindowRef window = nullptr;  // NULL once it was disposed of
  bool draws = false, leavesRoomToGrow = false;
  std::uint8_t selectionFlags = 0;
  ControlRef upAndDown = nullptr, sideways = nullptr;
  Word refCon{};
  Cell lastClick{-1, -1};
  std::uint32_t lastClickTime = 0;
};

// --- Places, in the coordinates of the window's port

// Also what lies beyond the view.
Rect placeOf(const OpaqueList& list, Cell cell);
// The nearest cell.
Cell cellAt(const OpaqueList& list, Point local);

// --- Drawing. Short memory leaves old pixels, never an exception.

void draw(OpaqueList& list);
void draw(OpaqueList& list, Cell cell);

// --- Scroll bars

void makeBars(OpaqueList& list, bool scrollsSideways, bool scrollsUpAndDown);
// After the view or the size of the cells has changed.
void fitBars(OpaqueList& list);
// After the cells have, or the first one.
void updateBars(OpaqueList& list);
void scrollByPart(OpaqueList& list, ControlRef bar, std::int16_t part);
// Their action.
void scrollByBar(ControlRef bar, std::int16_t part);
void scrollTo(OpaqueList& list, int row, int column);

// Follows a press. True: a double click.
bool click(OpaqueList& list, Point local, std::uint16_t modifiers);

// Scrolls the one that is seen at this place of the window's port, if there is one.
void scrollListAt(WindowRef window, Point local, int rows);
