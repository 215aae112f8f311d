// The effect list: drawing its rows, opening and closing its groups.
#include <cstring>

#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "ui/dialog_drawing.h"
#include "ui/effects/parameter_dialog.h"

namespace {

// A cell holds the index of its entry and not the name. Rows shift when groups open and close,
// while the indexes stay valid.
void fill(std::int16_t row, std::int32_t entry, ListHandle list) {
  LSetCell(&entry, sizeof entry, {row, 0}, list);
}

std::int32_t indexOfRow(const StandardParameterDialogRecord& record, std::int16_t row) {
  std::int32_t index = -1;
  // LGetCell takes the room in length and puts the number of bytes there that the cell had. A cell
  // not yet filled therefore gives -1.
  std::int16_t length = sizeof index;
  LGetCell(&index, &length, {row, 0}, record.list);
  return length == sizeof index ? index : -1;
}

}  // namespace

EffectListEntry* entryOfRow(StandardParameterDialogRecord& record, std::int16_t row) {
  // Without a list the first entry is answered, whatever the row. The pointer goes into the
  // vector, and is void once entries are added or removed.
  const std::int32_t index = record.list ? indexOfRow(record, row) : 0;
  return index >= 0 && index < static_cast<std::int32_t>(record.entries.size())
             ? &record.entries[static_cast<std::size_t>(index)]
             : nullptr;
}

std::int16_t rowCount(const StandardParameterDialogRecord& record) {
  // Counts the rows that the list has at present: effects in closed groups have none. The bottom
  // bound is one past the last row, and 0 without a list.
  Rect cells{};
  if (record.list) GetListDataBounds(record.list, &cells);
  return cells.bottom;
}

std::int16_t selectedEffectRow(const StandardParameterDialogRecord& record) {
  Cell cell{0, 0};
  return record.list && LGetSelect(true, &cell, record.list) ? cell.v : std::int16_t{-1};
}

void selectEffectRow(StandardParameterDialogRecord& record, std::int16_t row) {
  // Each search continues from the cell just deselected, so the loop ends after the last selected
  // one. The list must exist here.
  for (Cell cell{0, 0}; LGetSelect(true, &cell, record.list);) LSetSelect(false, cell, record.list);
  LSetSelect(true, {row, 0}, record.list);
  LAutoScroll(record.list);
}

TwistResult HandleTwistOpenClose(StandardParameterDialogRecord& record, std::int16_t row,
                                 TwistOperation operation) {
  // Only headers twist. Opening an open group or closing a closed one changes nothing, and
  // twistToggle does whichever is possible.
  EffectListEntry* const entry = entryOfRow(record, row);
  if (!entry) return nothingTwisted;
  const std::int32_t index = indexOfRow(record, row);
  const auto next = static_cast<std::int16_t>(row + 1), count = static_cast<std::int16_t>(entry->group);
  if (entry->kind == closedHeader && operation != twistClose) {
    entry->kind = openHeader;
    // The cell gets the index it had; setting it again has the list draw the header with its new
    // kind.
    fill(row, index, record.list);
    // A header in row 2 with index 5 and 3 effects gets the new rows 3 to 5, filled with the
    // indexes 6 to 8.
    LAddRow(count, next, record.list);
    for (std::int16_t i = 0; i < count; ++i)
      fill(static_cast<std::int16_t>(next + i), index + 1 + i, record.list);
    return twistOpened;
  }
  if (entry->kind == openHeader && operation != twistOpen) {
    entry->kind = closedHeader;
    fill(row, index, record.list);
    // LDelRow would take a count of 0 as all rows.
    if (count > 0) LDelRow(count, next, record.list);
    return twistClosed;
  }
  return nothingTwisted;
}

void twistAll(StandardParameterDialogRecord& record, TwistOperation operation) {
  // The count is asked anew each time, because opening a group adds rows. Those are effects, which
  // the loop passes without change.
  for (std::int16_t row = 0; row < rowCount(record); ++row) {
    HandleTwistOpenClose(record, row, operation);
    // Makes the kinds equal, so that a later drawing does not show the triangles turning.
    if (EffectListEntry* const entry = entryOfRow(record, row)) entry->drawnKind = entry->kind;
  }
}

void TwistDownLDEF(std::int16_t message, bool selected, Rect* rect, Cell cell, std::int16_t,
                   std::int16_t length, ListHandle list) {
  auto* const record = GetListRefCon(list).to<StandardParameterDialogRecord*>();
  // A row just added is still empty until it is filled, and has no entry to draw yet.
  if ((message != drawCell && message != highlightCell) || !record || length == 0) return;
  EffectListEntry* const entry = entryOfRow(*record, cell.v);
  if (!entry) return;
  const ThemeBrushInUse brush(listBackground);
  const auto at = [&](int distance) { return static_cast<std::int16_t>(rect->left + distance); };
  const Rect column{rect->top, rect->left, rect->bottom, at(18)};
  EraseRect(&column);
  const bool isHeader = entry->kind == closedHeader || entry->kind == openHeader;
  if (isHeader) {
    const Rect triangle{rect->top, at(4), rect->bottom, at(18)};
    // If the kind has changed since the last drawing, the triangle is drawn first with the old and
    // the new state, then settled in the new one. drawnKind catches up below, so the next drawing
    // does this once.
    DrawOpenClose(&triangle, entry->drawnKind == openHeader, entry->kind == openHeader);
    if (entry->drawnKind != entry->kind)
      DrawOpenClose(&triangle, entry->kind == openHeader, entry->kind == openHeader);
  }
  entry->drawnKind = entry->kind;

  // Effects are indented under their header. The entry without an effect has no triangle, so its
  // highlight starts at the left edge.
  const int highlight = isHeader ? 18 : entry->kind == effectEntry ? 28 : 0;
  const int text = isHeader ? 20 : entry->kind == effectEntry ? 28 : 4;
  Rect rest{rect->top, at(highlight), rect->bottom, rect->right};
  constexpr RGBColor white{0xFFFF, 0xFFFF, 0xFFFF};
  RGBBackColor(selected ? &highlightColor : &white);
  EraseRect(&rest);
  FontMetrics font{};
  GetFontMetrics(&font);
  Str255 name{};
  copyText(entry->name, name);
  // For an effect in a row from 10 to 210 the text starts at 38 and may be 170 wide, which leaves
  // 2 at the right.
  TruncString(static_cast<std::int16_t>(rect->right - at(text) - 2), name, truncateEnd);
  MoveTo(at(text), static_cast<std::int16_t>(rect->bottom - font.descent));
  const Owned<MRStringRef> string = nameFromStored(charactersOf(name));
  if (string) DrawThemeText(string, themeCurrentPortFont, themeActive);
}

bool GrabItemString(std::int16_t item, Word data, std::int16_t* script, ConstStr255Param* name) {
  // Items count from 1 and rows from 0. The name answered lies in the record, and the next call
  // overwrites it.
  auto& record = *data.to<StandardParameterDialogRecord*>();
  const EffectListEntry* const entry = entryOfRow(record, static_cast<std::int16_t>(item - 1));
  if (!entry) return false;
  copyText(entry->name, record.typedName);
  *script = 0;
  *name = record.typedName;
  return true;
}
