// Lists: cells in rows and columns, with scroll bars and a selection, in a part of a window.
//
// Cells are counted from 0, and each holds some bytes. The plain definition draws them as text in Halden
// Roman.
#pragma once

#include "host/controls.h"
#include "host/events.h"
#include "host/windows.h"

using ListHandle = struct OpaqueList*;
using Cell = Point;  // v: row, h: column

// --- Making lists

// Draws one cell. The data lies at this offset in the list's data.
enum ListMessage : std::int16_t { initializeList = 0, drawCell = 1, highlightCell = 2, closeList = 3 };
using ListDefinitionProcedure = void (*)(std::int16_t message, bool selected, Rect* rect, Cell cell,
                                         std::int16_t dataOffset, std::int16_t dataLength, ListHandle list);
struct ListDefinition {
  ListDefinitionProcedure procedure;  // NULL: the plain one
};
// The view does not include the scroll bars, which lie right of it and below, 15 pixels wide. A cell size of
// 0 is worked out from the view and the font. `hasGrow` leaves room for the window's corner.
OSErr CreateCustomList(const Rect* view, const Rect* dataBounds, Point cellSize,
                       const ListDefinition* definition, WindowRef window, bool draws, bool hasGrow,
                       bool scrollsSideways, bool scrollsUpAndDown, ListHandle* list);
void LDispose(ListHandle list);

// --- Rows, columns and cells

std::int16_t LAddRow(std::int16_t count, std::int16_t before, ListHandle list);  // answers the first new one
void LDelRow(std::int16_t count, std::int16_t first, ListHandle list);           // count 0: all
void LSetCell(const void* data, std::int16_t length, Cell cell, ListHandle list);
// A text in any letters, for the plain definition.
void LSetCellWithMRString(MRStringRef text, Cell cell, ListHandle list);
// `length` says how much room there is, then how much the cell has given.
void LGetCell(void* data, std::int16_t* length, Cell cell, ListHandle list);
void LGetCellDataLocation(std::int16_t* offset, std::int16_t* length, Cell cell, ListHandle list);

void GetListDataBounds(ListHandle list, Rect* bounds);
void GetListViewBounds(ListHandle list, Rect* bounds);
void GetListVisibleCells(ListHandle list, Rect* cells);
void GetListCellSize(ListHandle list, Point* size);
CGrafPtr GetListPort(ListHandle list);
ControlRef GetListVerticalScrollBar(ListHandle list);  // NULL: it has none

// --- The selection

enum ListSelectionFlag : std::uint8_t {
  oneCellOnly = 0x80,
  listExtendsDrag = 0x40,
  clicksDoNotDeselect = 0x4,
};
void SetListSelectionFlags(ListHandle list, std::uint8_t flags);
void LSetSelect(bool selected, Cell cell, ListHandle list);
// `next` false: whether this cell is selected. True: the first selected one from here on goes into `cell`.
bool LGetSelect(bool next, Cell* cell, ListHandle list);
void LAutoScroll(ListHandle list);  // until the first selected cell is seen
void LScroll(std::int16_t columns, std::int16_t rows, ListHandle list);

// Follows a press in the list or its scroll bars; true for a double click. The point is local.
bool LClick(Point local, std::uint16_t modifiers, ListHandle list);
Cell LLastClick(ListHandle list);

// --- Looks

void LSetDrawingMode(bool draws, ListHandle list);
void LUpdate(RgnHandle region, ListHandle list);
void LSize(std::int16_t width, std::int16_t height, ListHandle list);
void LCellSize(Point size, ListHandle list);

Word GetListRefCon(ListHandle list);
void SetListRefCon(ListHandle list, Word value);

// --- Selecting by typing

struct TypeSelectRecord {
  std::uint32_t lastKey;  // in ticks
  Str63 typed;
};
void TypeSelectClear(TypeSelectRecord* state);
// Adds the character of a key event. False: it is none that one types. What was typed a while ago is
// forgotten.
bool TypeSelectNewKey(const EventRecord* event, TypeSelectRecord* state);
// Answers the name of an item, counted from 1. False: it has none.
using TypeSelectNameProcedure = bool (*)(std::int16_t item, Word data, std::int16_t* script,
                                         ConstStr255Param* name);
// The item that fits best: the first that begins with what was typed or comes after it, else the last one.
std::int16_t TypeSelectFindItem(const TypeSelectRecord* state, std::int16_t count, std::int16_t mode,
                                TypeSelectNameProcedure name, Word data);
