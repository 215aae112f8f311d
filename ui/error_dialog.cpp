// The dialog that shows all errors of a list.
#include "ui/error_dialog.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "foundation/atoms.h"
#include "foundation/library_dialog.h"
#include "foundation/live_set.h"
#include "host/clock.h"
#include "host/counting.h"
#include "host/cut.h"
#include "host/dialogs.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/grevel.h"
#include "host/lists.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/resources.h"
#include "host/stored_names.h"
#include "host/text.h"
#include "ui/dialog_drawing.h"
#include "ui/dialogs.h"

// Timers of the client run while the user holds the mouse button, and may dispose of the dialog.
struct ErrorDialogRecord : KeptRecord {
  DialogRef dialog = nullptr;     // NULL: it is gone
  Str255 details{};               // of the selected error
  std::int32_t selectedKind = 0;  // MovieErrorKind
  // Errors count from 1 in the container, but from 0 as rows of the list; the code adds 1 when it
  // goes from a row to an error.
  std::int32_t count = 0;
  std::int32_t overallKind = 0;  // of all errors, or `severalKinds`
  ListHandle list = nullptr;     // NULL: there is only one
  // Belongs to the caller and is not disposed of here. The texts are read from it again whenever a
  // row is drawn or selected, so it must last as long as the dialog.
  KMAtomContainer errors = nullptr;
  // The list is made closed; toggleList is what opens it.
  bool detailsOpen = false;
  bool hasCancel = false;  // beside OK
  // Stays -1 until the library's resource file is in use, which tells takeDown whether there is
  // anything to stop.
  std::int16_t resFile = -1;
};

namespace {

// A dialog is entered here once it is complete. The calls look up the client's pointer here before
// they use it, so one already disposed of is not followed.
constinit LiveSet<ErrorDialogRecord> dialogs;

// Also the number of a string among the summaries, just as a single kind is.
constexpr std::int32_t severalKinds = 4;
constexpr OSType stringTag = 'cfst';  // of a control's text
constexpr std::int16_t dialogID = -19096, summariesID = -19094;
enum Item : std::int16_t {
  okItem = 1,
  cancelItem = 2,
  iconItem = 3,
  messageItem = 4,
  detailsItem = 5,
  summaryItem = 6,
  listItem = 7,
  // Its height tells how much the window grows when the list opens.
  growthItem = 8,
};

struct ErrorTexts {
  Str255 message{}, details{};
  std::int32_t kind = 0, number = 0;
};

// One error is spread over four atoms, 'errs', 'erre', 'type' and 'enum', which belong together by
// having the same index within their type. Leaving one out would shift those of the later errors.
KMAtom atomOf(KMAtomContainer list, KMAtomType type, std::int32_t index) {
  return KMFindChildByIndex_priv(list, rootAtom, type, static_cast<std::int16_t>(index), nullptr);
}

void readText(KMAtomContainer list, KMAtomType type, std::int32_t index, Str255 text) {
  std::int32_t size = 0;
  text[0] = 0;
  dropError("empty when there is none",
            KMCopyAtomDataToPtr_priv(list, atomOf(list, type, index), true, 256, text, &size));
  // The atom's own length byte counts no further than the bytes that came: 5 bytes that claim 200
  // characters give 4. Without an atom the size is 0 and the text stays empty.
  text[0] = static_cast<std::uint8_t>(std::clamp<std::int32_t>(size - 1, 0, text[0]));
}
std::int32_t readNumber(KMAtomContainer list, KMAtomType type, std::int32_t index) {
  Big<std::int32_t> value{};
  dropError("0 when there is none",
            KMCopyAtomDataToPtr_priv(list, atomOf(list, type, index), false, sizeof value, &value, nullptr));
  return value;
}
ErrorTexts readError(KMAtomContainer list, std::int32_t index) {
  ErrorTexts error;
  readText(list, 'errs', index, error.message);
  readText(list, 'erre', index, error.details);
  error.kind = readNumber(list, 'type', index);
  error.number = readNumber(list, 'enum', index);
  return error;
}

// The finished texts go back into the list.
void finishTexts(ErrorDialogRecord& record, ConstStr255Param fileName) {
  // Must run before the heights are measured, because measuring, showing and drawing read the
  // texts back from the container. The caller's own atoms are changed by this.
  for (std::int32_t i = 1; i <= record.count; ++i) {
    ErrorTexts error = readError(record.errors, i);
    PerformStandardReplacements(error.message, fileName, error.number);
    PerformStandardReplacements(error.details, fileName, error.number);
    // The length byte is stored with the characters, hence one byte more.
    dropError("the text stays as it was", KMSetAtomData_priv(record.errors, atomOf(record.errors, 'errs', i),
                                                             error.message[0] + 1, error.message));
    dropError("the text stays as it was", KMSetAtomData_priv(record.errors, atomOf(record.errors, 'erre', i),
                                                             error.details[0] + 1, error.details));
    if (i == 1) record.overallKind = error.kind;
    // Kinds 1, 1, 2 give 1, 1, 4. Once it is 4 it stays so, since a further 1 differs from 4 as
    // well.
    if (error.kind != record.overallKind) record.overallKind = severalKinds;
  }
}

Rect boundsOf(DialogRef dialog, std::int16_t item) {
  Rect bounds{};
  GetDialogItem(dialog, item, nullptr, nullptr, &bounds);
  return bounds;
}

// How high the text is when it is wrapped to the rectangle's width.
std::int32_t heightOf(ConstStr255Param text, const Rect& rect, ThemeFont font) {
  const Owned<MRStringRef> string = nameFromStored(charactersOf(text));
  // The width goes in as h, and the wrapped height comes back as v. When the text cannot be
  // measured the height is 0, which asks for no growth.
  Point size{0, static_cast<std::int16_t>(rect.right - rect.left)};
  return string && GetThemeTextDimensions(string, font, themeActive, true, &size, nullptr) == noErr ? size.v
                                                                                                    : 0;
}

// Makes the item high enough for the longest text, and moves those below it.
void growItem(ErrorDialogRecord& record, std::int16_t item, bool isSmall) {
  // All errors are measured, not just the one shown first, so that selecting another never has to
  // move anything.
  const Rect bounds = boundsOf(record.dialog, item);
  std::int32_t growth = 0;
  for (std::int32_t i = 1; i <= record.count; ++i) {
    const ErrorTexts error = readError(record.errors, i);
    const std::int32_t height = isSmall ? heightOf(error.details, bounds, themeSmallSystemFont)
                                        : heightOf(error.message, bounds, themeSystemFont);
    // In an item 32 high, texts of 48 and 64 make it grow by 32; shorter texts do not shrink it.
    growth = std::max(growth, height - (bounds.bottom - bounds.top));
  }
  if (growth <= 0) return;
  // The limit keeps the new places within 16-bit coordinates even for absurdly high text.
  const auto by = static_cast<std::int16_t>(std::min(growth, 1000));
  for (const std::int16_t each : upTo(CountDITL(record.dialog))) {
    // The icon and the message lie above what moves; the growing item stays and gets larger
    // instead.
    if (each == iconItem || each == messageItem || each == item) continue;
    const Rect place = boundsOf(record.dialog, each);
    MoveDialogItem(record.dialog, each, place.left, static_cast<std::int16_t>(place.top + by));
  }
  SizeDialogItem(record.dialog, item, static_cast<std::int16_t>(bounds.right - bounds.left),
                 static_cast<std::int16_t>(bounds.bottom - bounds.top + by));
  const WindowRef window = GetDialogWindow(record.dialog);
  Rect content{};
  GetWindowBounds(window, contentRegion, &content);
  // The window grows by as much as the items moved, which keeps the margin below them.
  SizeWindow(window, static_cast<std::int16_t>(content.right - content.left),
             static_cast<std::int16_t>(content.bottom - content.top + by), true);
}

void setUpButtons(DialogRef dialog, bool hasOk, bool hasCancel) {
  // With both buttons the template is right as it is. Otherwise a single button remains, and it is
  // always the OK item.
  if (hasOk && hasCancel) return;
  ControlRef ok = nullptr, cancel = nullptr;
  GetDialogItemAsControl(dialog, okItem, &ok);
  GetDialogItemAsControl(dialog, cancelItem, &cancel);
  // Here there is no OK, so its item takes over the title of Cancel. A click on it is still
  // answered as okItem.
  if (hasCancel) {
    Str255 title;
    GetControlTitle(cancel, title);
    SetControlTitle(ok, title);
  }
  HideDialogItem(dialog, cancelItem);
}

std::int16_t selectedRow(const ErrorDialogRecord& record) {
  Cell cell{0, 0};
  // Without a list this is row 0, so the code for a single error, and for the time before the list
  // is made, reads the first one.
  return record.list && LGetSelect(true, &cell, record.list) ? cell.v : std::int16_t{0};
}

void setTexts(ErrorDialogRecord& record) {
  const ErrorTexts error = readError(record.errors, selectedRow(record) + 1);
  ControlRef message = nullptr;
  GetDialogItemAsControl(record.dialog, messageItem, &message);
  const Owned<MRStringRef> string = nameFromStored(charactersOf(error.message));
  const MRStringRef text = string;
  if (text) SetControlData(message, 0, stringTag, sizeof text, &text);
  // The details and the icon are drawn by update and not by controls, so what they show is kept in
  // the record and their places are marked for redrawing.
  std::memcpy(record.details, error.details, sizeof record.details);
  record.selectedKind = error.kind;
  for (const std::int16_t item : {detailsItem, iconItem}) {
    const Rect bounds = boundsOf(record.dialog, item);
    InvalWindowRect(GetDialogWindow(record.dialog), &bounds);
  }
}

// One line, cut where it ends.
void drawLine(const Rect& line, ConstStr255Param text, ThemeFont font) {
  Str255 cut;
  // TruncString shortens the text where it stands, so it works on a copy; the size has the length
  // byte in it.
  std::memcpy(cut, text, std::size_t{text[0]} + 1);
  CGrafPtr port = nullptr;
  TextSettings before{};
  GetPort(&port);
  GetPortText(port, &before);
  // TruncString measures with the port's font. The line's font is therefore set for the measuring,
  // and the port gets its own settings back before anything is drawn.
  if (font != themeCurrentPortFont) UseThemeFont(font);
  TruncString(static_cast<std::int16_t>(line.right - line.left), cut, truncateEnd);
  SetPortText(port, &before);
  const Owned<MRStringRef> string = nameFromStored(charactersOf(cut));
  if (string) DrawThemeTextBox(string, font, &line);
}

// Each row of the list has a line for the message and one for its details.
constexpr int lineGap = 4;
int lineHeight() {
  // Depends on the font of the current port, so the port of the dialog must be set when the list
  // is made.
  FontMetrics font{};
  GetFontMetrics(&font);
  return font.ascent + font.descent;
}

void ErrorLDEF(std::int16_t message, bool selected, Rect* rect, Cell cell, std::int16_t, std::int16_t,
               ListHandle list) {
  const auto* const record = GetListRefCon(list).to<const ErrorDialogRecord*>();
  if (!record || (message != drawCell && message != highlightCell)) return;
  // The row alone picks the error; what the cell holds is not read.
  const ErrorTexts error = readError(record->errors, cell.v + 1);
  ThemeDrawingState state = nullptr;
  GetThemeDrawingState(&state);
  // The drawing below changes the background colour, so the state is saved before and put back at
  // the end.
  NormalizeThemeDrawingState();
  const RGBColor background = selected ? highlightColor : RGBColor{0xFFFF, 0xFFFF, 0xFFFF};
  RGBBackColor(&background);
  EraseRect(rect);
  const Rect icon = rectOf(rect->top + 2, rect->left + 2, rect->top + 18, rect->left + 18);
  plotErrorIcon(error.kind, &icon);
  const int height = lineHeight();
  const Rect first = rectOf(rect->top, rect->left + 20, rect->top + height, rect->right);
  drawLine(first, error.message, themeCurrentPortFont);
  // With a line height of 12, the message takes 0 to 12 below the top of the row and the details
  // 16 to 28, indented by 8 more.
  const Rect second =
      rectOf(first.bottom + lineGap, first.left + 8, first.bottom + lineGap + height, rect->right);
  drawLine(second, error.details, themeSmallSystemFont);
  SetThemeDrawingState(state, true);
}

OSErr makeList(ErrorDialogRecord& record) {
  Rect view = boundsOf(record.dialog, listItem);
  // Leaves one pixel for the frame, and below 15 more at the right for the scroll bar.
  InsetRect(&view, 1, 1);
  view.right = static_cast<std::int16_t>(view.right - 15);
  const Rect cells = rectOf(0, 0, record.count, 1);
  // With room for 130 and a line height of 16, a row needs 36: 3 rows fit, each 43 high. At least
  // one row is counted, which also keeps the division below from having 0.
  const int room = view.bottom - view.top, rows = std::clamp(room / (2 * lineHeight() + lineGap), 1, 4);
  const Point size{static_cast<std::int16_t>(room / rows), static_cast<std::int16_t>(view.right - view.left)};
  const ListDefinition definition{ErrorLDEF};
  // Drawing is off at first, because the list is closed; toggleList turns it on.
  const OSErr error = CreateCustomList(&view, &cells, size, &definition, GetDialogWindow(record.dialog),
                                       false, false, false, true, &record.list);
  if (error != noErr) return error;
  // ErrorLDEF finds the errors through this, and draws nothing before it is set.
  SetListRefCon(record.list, &record);
  SetListSelectionFlags(record.list, oneCellOnly | clicksDoNotDeselect);
  for (std::int32_t row = 0; row < record.count; ++row)
    LSetCell(&row, sizeof row, {static_cast<std::int16_t>(row), 0}, record.list);
  // Agrees with the texts, which already show the first error.
  LSetSelect(true, {0, 0}, record.list);
  if (const ControlRef bar = GetListVerticalScrollBar(record.list)) HideControl(bar);
  return noErr;
}

OSErr build(ErrorDialogRecord& record, ConstStr255Param title, ConstStr255Param fileName, bool hasOk,
            bool hasCancel) {
  // The order matters: finished texts, then the heights that depend on them, then the list in its
  // final place, and the window is shown last. After an error the record is left half built for
  // the caller to take down.
  finishTexts(record, fileName);
  record.hasCancel = hasOk && hasCancel;
  // Cancel is announced to the dialog only if it stays a button of its own.
  const std::uint32_t both = record.hasCancel ? +dialogHasCancelItem : 0U;
  record.dialog =
      KMGetNewDialog_priv(dialogID, nullptr, inFrontOfAll, dialogHasDefaultItem | dialogTracksCursor | both);
  if (!record.dialog) return memFullErr;
  const WindowRef window = GetDialogWindow(record.dialog);
  SetWRefCon(window, &record);
  SetPort(GetDialogPort(record.dialog));
  // The message grows first and pushes the details down; the second call then reads the places as
  // they have become.
  growItem(record, messageItem, false);
  growItem(record, detailsItem, true);
  if (title) SetWTitle(window, title);
  setUpButtons(record.dialog, hasOk, hasCancel);
  setTexts(record);
  if (record.count > 1) {
    // A single error has no list, and then neither summary nor triangle is drawn.
    if (const OSErr error = makeList(record)) return error;
  }
  ShowWindow(window);
  return noErr;
}

// ---- Events

Rect triangleOf(const ErrorDialogRecord& record) {
  // The triangle is the left end of the summary item. Drawing and toggling both take it from here,
  // so that they agree.
  Rect triangle = boundsOf(record.dialog, summaryItem);
  triangle.right = static_cast<std::int16_t>(triangle.left + 16);
  constexpr int lineHeight = 12;
  triangle.bottom = static_cast<std::int16_t>(triangle.top + lineHeight);
  return triangle;
}

void drawList(const ErrorDialogRecord& record) {
  const Rect frame = boundsOf(record.dialog, listItem);
  // The list's background is set for the erasing and the rows, and the dialog's must come back
  // afterwards for what is drawn next.
  SetThemeBackground(listBackground, 32, true);
  EraseRect(&frame);
  const RgnHandle visible = NewRgn();
  // Without memory for the region the rows are left out, but the frame and the scroll bar are
  // still drawn.
  if (visible) {
    GetPortVisRgn(GetDialogPort(record.dialog), visible);
    LUpdate(visible, record.list);
    DisposeRgn(visible);
  }
  if (const ControlRef bar = GetListVerticalScrollBar(record.list)) DrawOneControl(bar);
  DrawThemeListBoxFrame(&frame, themeActive);
  SetThemeBackground(dialogBackground, 32, true);
}

void toggleList(ErrorDialogRecord& record) {
  const Rect triangle = triangleOf(record);
  // Shows the triangle between its two states while the button is held; it settles after the
  // release. After a key press there is nothing to wait for.
  DrawOpenClose(&triangle, record.detailsOpen, !record.detailsOpen);
  while (StillDown()) Delay(5);
  record.detailsOpen = !record.detailsOpen;
  DrawOpenClose(&triangle, record.detailsOpen, record.detailsOpen);

  const Rect growth = boundsOf(record.dialog, growthItem);
  // If the growth item is 120 high, opening moves things by 120 and closing by -120, so the two
  // cancel out exactly.
  const int delta = (growth.bottom - growth.top) * (record.detailsOpen ? 1 : -1);
  LSetDrawingMode(record.detailsOpen, record.list);
  if (const ControlRef bar = GetListVerticalScrollBar(record.list))
    (record.detailsOpen ? ShowControl : HideControl)(bar);
  // Hiding the scroll bar does not remove the rows and the frame, so their place is erased while
  // it is still inside the window.
  if (!record.detailsOpen) {
    Rect area = boundsOf(record.dialog, listItem);
    area = {static_cast<std::int16_t>(area.top - 2), static_cast<std::int16_t>(area.left - 1), area.bottom,
            static_cast<std::int16_t>(area.right + 16)};
    EraseRect(&area);
  }
  // Only the buttons lie below the list, and the window changes by the same amount.
  for (const std::int16_t item : {okItem, cancelItem}) {
    const Rect place = boundsOf(record.dialog, item);
    MoveDialogItem(record.dialog, item, place.left, static_cast<std::int16_t>(place.top + delta));
  }
  const WindowRef window = GetDialogWindow(record.dialog);
  Rect content{};
  GetWindowBounds(window, contentRegion, &content);
  SizeWindow(window, static_cast<std::int16_t>(content.right - content.left),
             static_cast<std::int16_t>(content.bottom - content.top + delta), true);
}

void select(ErrorDialogRecord& record, std::int16_t row) {
  const std::int16_t before = selectedRow(record);
  // An arrow key at either end asks for row -1 or for the row after the last, and the selection
  // then stays where it is.
  if (row == before || row < 0 || row >= record.count) return;
  LSetSelect(false, {before, 0}, record.list);
  LSetSelect(true, {row, 0}, record.list);
  LAutoScroll(record.list);
  // Reads the row from the list's selection, so it must come after the selection has changed.
  setTexts(record);
}

void clickList(ErrorDialogRecord& record, const EventRecord& event) {
  const std::int16_t before = selectedRow(record);
  SetThemeBackground(listBackground, 32, true);
  Point where = event.where;
  // LClick wants the point in the port's coordinates; handle has set the port to the dialog's.
  GlobalToLocal(&where);
  LClick(where, event.modifiers, record.list);
  SetThemeBackground(dialogBackground, 32, true);
  // LClick keeps control until the button is released. If the dialog was disposed of meanwhile,
  // takeDown has set the list to NULL, and nothing more may be touched.
  if (!record.list) return;
  Cell cell{0, 0};
  // One error is to be selected at all times, so if the click left none, the former row is
  // selected again.
  if (!LGetSelect(true, &cell, record.list)) {
    LSetSelect(true, {before, 0}, record.list);
  } else if (cell.v != before) {
    setTexts(record);
  }
}

// Answers the item that the key stands for.
std::int16_t pressKey(ErrorDialogRecord& record, const EventRecord& event, std::int16_t item) {
  enum : std::uint32_t { left = 0x7B, right = 0x7C, down = 0x7D, up = 0x7E };
  // The key code is in bits 8 to 15 of the message: 0x7D1F gives 0x7D, down.
  const std::uint32_t code = event.message.to<std::uint32_t>() >> 8 & 0xFF;
  // Answering the summary item makes handle toggle the list as if the triangle had been clicked.
  if (code == left || code == right) return summaryItem;
  // In a closed list the arrows do nothing, as the user would not see what they select.
  if (record.detailsOpen && (code == down || code == up))
    select(record, static_cast<std::int16_t>(selectedRow(record) + (code == down ? 1 : -1)));
  return item;
}

void drawSmallText(const Rect& rect, ConstStr255Param text) {
  const Owned<MRStringRef> string = nameFromStored(charactersOf(text));
  if (string) DrawThemeTextBox(string, themeSmallSystemFont, &rect);
}

void update(const ErrorDialogRecord& record) {
  if (record.count > 1) {
    Str255 summary{}, count;
    {
      // The library's resources are in use just for reading this string, until the inner block
      // ends.
      const LibraryResourcesInUse resources;
      GetIndString(summary, summariesID, static_cast<std::int16_t>(record.overallKind));
    }
    NumToString(record.count, count);
    // The 2 is the length byte of the Pascal string. With 3 errors, ^0 in the summary becomes 3.
    ZeroStringSub(summary, reinterpret_cast<ConstStr255Param>("\2^0"), count);
    const Rect triangle = triangleOf(record);
    Rect line = boundsOf(record.dialog, summaryItem);
    line.left = static_cast<std::int16_t>(triangle.right + 4);
    drawSmallText(line, summary);
    DrawOpenClose(&triangle, record.detailsOpen, record.detailsOpen);
  }
  // Icon and details are erased before drawing, because the new text may be shorter than the one
  // it replaces.
  SetThemeBackground(dialogBackground, 32, true);
  const Rect icon = boundsOf(record.dialog, iconItem), details = boundsOf(record.dialog, detailsItem);
  EraseRect(&icon);
  plotErrorIcon(record.selectedKind, &icon);
  EraseRect(&details);
  drawSmallText(details, record.details);
  if (record.detailsOpen) drawList(record);
}

std::int16_t handle(ErrorDialogRecord& record, EventRecord* event, std::int16_t item) {
  const WindowRef window = GetDialogWindow(record.dialog);
  // The message names a window in activate and update events; the result is used for those two
  // alone.
  const bool isOwn = event->message.to<WindowRef>() == window;
  SetPort(GetDialogPort(record.dialog));
  const bool hasList = record.count > 1;
  // Keys come before the items, because a key may turn into the summary item, which is handled two
  // lines further down.
  if (hasList && (event->what == eventKeyDown || event->what == eventAutoKey))
    item = pressKey(record, *event, item);
  if (hasList && item == listItem) clickList(record, *event);
  if (hasList && item == summaryItem) toggleList(record);
  // The whole window is marked, and the update event that follows draws it.
  if ((event->what == eventActivate && isOwn) || event->what == eventSystem) {
    Rect all{};
    GetPortBounds(GetDialogPort(record.dialog), &all);
    InvalWindowRect(window, &all);
  }
  if (event->what == eventUpdate && isOwn) update(record);
  // 0 means that the dialog goes on. Clicks on the list and the summary are dealt with above and
  // not reported.
  return item == okItem || item == cancelItem ? item : std::int16_t{0};
}

// Also of a dialog that is only half there.
void takeDown(ErrorDialogRecord* record) {
  // The list goes before the window it draws in. The fields become NULL because an event call
  // further out may still hold the record and look at them.
  if (record->list) LDispose(std::exchange(record->list, nullptr));
  if (record->resFile != -1) StopUsingDorvikResFile_priv(record->resFile);
  if (record->dialog) KMCloseDialog_priv(std::exchange(record->dialog, nullptr));
  letGo(record);
}

}  // namespace

OSErr CreateKinemoErrorDialog_priv(KinemoErrorDialog* out, ConstStr255Param title, ConstStr255Param fileName,
                                   bool hasOk, bool hasCancel, KMAtomContainer errors) {
  if (QRGetComponentsThreadMode() != 0) return componentNotThreadSafeErr;
  if (!out) return paramErr;
  *out = nullptr;
  // From here on a failure leaves the client with NULL, which was stored just above.
  if (!errors) return paramErr;
  auto* const record = makeRecord<ErrorDialogRecord>();
  if (!record) return memFullErr;
  CGrafPtr port = nullptr;
  GetPort(&port);
  const std::int16_t current = CurResFile();
  // An error does not return at once: the port and the resource file are put back below in either
  // case, and a single takeDown clears whatever was made.
  OSErr error = StartUsingDorvikResFile_priv(&record->resFile);
  record->errors = errors;
  record->count = KMCountChildrenOfType_priv(errors, rootAtom, 'errs');
  if (error == noErr) error = build(*record, title, fileName, hasOk, hasCancel);
  // Added last, so that events cannot reach a dialog that is half built.
  if (error == noErr && !dialogs.add(record)) error = memFullErr;
  SetPort(port);
  UseResFile(current);
  if (error == noErr) {
    *out = record;
  } else {
    takeDown(record);
  }
  return error;
}

std::int16_t ProcessOneKinemoErrorDialogEvent_priv(KinemoErrorDialog dialog, EventRecord* event) {
  // Holds the record until the call returns, even if the dialog is disposed of while the event is
  // handled.
  const Kept<ErrorDialogRecord> held = dialogs.find(dialog);
  if (!held || !event) return 0;
  const ErrorDialogRecord& record = *dialog;
  // Answering a button ends a client's loop that waits for one; Cancel is preferred where there is
  // such a button.
  if (!canUserAnswer()) return record.hasCancel ? cancelItem : okItem;  // the display has gone
  CGrafPtr port = nullptr;
  GetPort(&port);
  std::int16_t result = 0;
  if (IsDialogEvent(event)) {
    DialogRef hit = nullptr;
    std::int16_t item = 0;
    // The window's own drawing comes first, and ours on top of it.
    const bool isHit = DialogSelect(event, &hit, &item);
    if (!isHit) item = 0;
    // DialogSelect may name no dialog. Update and activate events then tell the window themselves,
    // and other events belong to the front one.
    if (!hit)
      hit = GetDialogFromWindow(event->what == eventUpdate || event->what == eventActivate
                                    ? event->message.to<WindowRef>()
                                    : FrontWindow());
    // Events of other dialogs have had their DialogSelect, but are answered with 0.
    if (hit && hit == record.dialog) {
      std::int16_t filtered = 0;
      // Lets keys stand for the default and Cancel buttons; an item found here replaces the one
      // that was hit.
      if (StdFilterProc(hit, event, &filtered) && filtered) item = filtered;
      // Checked again, since the dialog may have gone during the calls above.
      if (record.dialog) result = handle(*dialog, event, item);
    }
  } else if (event->what == eventMouseDown) {
    WindowRef hit = nullptr;
    if (FindWindow(event->where, &hit) == inDrag && hit == GetDialogWindow(record.dialog)) {
      DragWindow(hit, event->where, nullptr);
      // The drag has used up the event, so the client must not handle it a second time.
      event->what = eventNull;
    }
  }
  SetPort(port);
  return result;
}

OSErr DisposeKinemoErrorDialog_priv(KinemoErrorDialog dialog) {
  // The removal succeeds once for each dialog, so a second call, or one with an unknown pointer,
  // does nothing and still answers noErr.
  if (dialogs.remove(dialog)) takeDown(dialog);
  return noErr;
}
