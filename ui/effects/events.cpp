// How the parameter dialog answers the user.
#include <algorithm>
#include <cstdlib>

#include "host/clock.h"
#include "host/cursors.h"
#include "host/cut.h"
#include "host/drop_error.h"
#include "host/grevel/owned_rgn.h"
#include "host/resources.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/calls/note_allocator.h"
#include "ui/dialog_drawing.h"
#include "ui/dialogs.h"
#include "ui/effects/dialog_resources.h"
#include "ui/effects/parameter_dialog.h"

namespace {

enum CursorNumber : std::int16_t {
  arrowCursor = 0,
  textCursor = 1,
  gripCursor = -19097,
  dragCursor = -19096
};

// Hidden items are moved far to the right, so a left edge beyond half that offset means hidden. A
// disabled field has another bit set in its kind and does not match either.
bool isEditText(DialogRef dialog, std::int16_t item) {
  std::int16_t kind = 0;
  Rect rect{};
  GetDialogItem(dialog, item, &kind, nullptr, &rect);
  return kind == editTextItem && rect.left < hiddenItemOffset / 2;
}

// The grip and drag shapes are set just when they change, as null events ask for them over and
// over. For the arrow, the position decides: a text field gets the text cursor, and over the panel
// the shape is left alone so that one set by the effect survives.
void ChangeCursor(StandardParameterDialogRecord& record, std::int16_t cursor, Point where) {
  if (cursor == gripCursor || cursor == dragCursor) {
    const CursHandle shape = record.cursor == cursor ? nullptr : GetCursor(cursor);
    if (shape) SetCursor(*shape);
    record.cursor = cursor;
    return;
  }
  // FindDialogItem counts from 0 and gives -1 for none, so adding 1 makes an item number, or 0 for
  // none.
  const auto item = static_cast<std::int16_t>(FindDialogItem(record.dialog, where) + 1);
  if (item > 0 && isEditText(record.dialog, item)) {
    if (const CursHandle shape = GetCursor(textCursor)) SetCursor(*shape);
    record.cursor = textCursor;
  } else {
    if (!PtInRect(where, &record.panelRect)) InitCursor();
    record.cursor = arrowCursor;
  }
}

// The part of a bar that can be dragged; 0: none.
std::int16_t gripAt(const StandardParameterDialogRecord& record, Point where) {
  for (const std::int16_t item : {horizontalBar, verticalBar}) {
    Rect raw{};
    GetDialogItem(record.dialog, item, nullptr, nullptr, &raw);
    const int h = (raw.left + raw.right) / 2, v = (raw.top + raw.bottom) / 2;
    if (!PtInRect(where, &raw)) continue;
    // Just the 16 pixels on either side of the middle take hold: a horizontal bar from 0 to 400
    // can be gripped from 184 to 216. The raw rectangle of a hidden bar is out of the mouse's
    // reach.
    if (std::abs(item == horizontalBar ? where.h - h : where.v - v) <= 16) return item;
  }
  return 0;
}

void dragBar(StandardParameterDialogRecord& record, std::int16_t item, Point start) {
  ChangeCursor(record, dragCursor, start);
  const Rect bar = itemRect(record.dialog, item), list = itemRect(record.dialog, effectListItem);
  const bool isHorizontal = item == horizontalBar;
  const int h = (bar.left + bar.right) / 2, v = (bar.top + bar.bottom) / 2;
  // Adding both edges of the bar gives the full extent of the window when the margins are equal: a
  // bar from 10 to 390 makes a line from 0 to 400.
  const Rect line = isHorizontal ? rectOf(v - 1, 0, v + 1, bar.right + bar.left)
                                 : rectOf(0, h - 1, bar.bottom + bar.top, h + 1);
  // The limits leave room on both sides of the bar: a horizontal one keeps 48 pixels below the top
  // of the list and 64 above the bottom of the panel. They apply to the mouse, not to the outline.
  const Rect limits = isHorizontal
                          ? rectOf(list.top + 48, bar.left, record.panelRect.bottom - 64, bar.right)
                          : rectOf(bar.top, list.left + 108, bar.bottom, record.panelRect.right - 319);
  Rect slop = limits;
  InsetRect(&slop, -75, -75);
  const OwnedRgn outline(NewRgn()), grip(NewRgn());
  if (outline && grip) {
    constexpr std::int16_t onlyAcross = 1, onlyDown = 2;
    const Rect square = rectOf(v - 3, h - 3, v + 3, h + 3);
    RectRgn(outline.get(), &line);
    RectRgn(grip.get(), &square);
    UnionRgn(outline.get(), grip.get(), outline.get());
    const std::int32_t moved =
        DragGrayRgn(outline.get(), start, &limits, &slop, isHorizontal ? onlyDown : onlyAcross, nullptr);
    // The high word is the vertical distance and the low word the horizontal one: 0x00140000 is 20
    // pixels down. A bar that did not move needs no new layout.
    if (moved != 0)
      AdjustSplitBars(record, static_cast<std::int16_t>(moved >> 16), static_cast<std::int16_t>(moved));
  }
  // ChangeCursor leaves the shape alone over the panel, so the drag shape has to be removed here
  // first. The second call then also corrects the number kept in the record.
  InitCursor();
  Point mouse{};
  GetMouse(&mouse);
  ChangeCursor(record, arrowCursor, mouse);
}

// ---- Menus

bool MovableModalMenus(StandardParameterDialogRecord& record, std::int32_t chosen, bool isByKey) {
  // Returns whether the command has been taken. chosen has the menu in its high word and the item
  // in its low word, and is 0 when nothing was chosen. After a key the highlighted title is held
  // for a moment before HiliteMenu takes it away.
  constexpr std::uint32_t longEnoughToSee = 2;
  if (chosen && isByKey) Delay(longEnoughToSee);
  HiliteMenu(0);
  const auto menu = static_cast<std::int16_t>(chosen >> 16),
             item = static_cast<std::int16_t>(chosen & 0xFFFF);
  if (menu == 0) return false;
  if (menu != record.editMenu) return menu == record.secondMenu;
  // The effect gets the command first, because the focus may be in one of its own fields. The
  // dialog works on its text field just when the effect declines.
  if (record.effect && tellEffect(record, effectDoEditCommand, item) == noErr) return true;
  constexpr void (*commands[])(DialogRef) = {DialogCut, DialogCopy, DialogPaste, DialogDelete};
  // The commands start at item 3 of the menu: item 4 picks index 1, which is copying. Items
  // outside 3 to 6 do nothing here.
  constexpr int first = 3;
  if (item < first || item >= first + static_cast<int>(std::size(commands))) return menu == record.secondMenu;
  commands[item - first](record.dialog);
  return true;
}

// ---- The list

void selectRow(StandardParameterDialogRecord& record, std::int16_t row) {
  selectEffectRow(record, row);
  dropError("the panel says that the effect cannot be shown", SelectNewComponent(record, row, true));
  ChangeAndDrawCurrentSelectedArea(record, false);
}

// The parameter dialog behind the information is still drawn.
bool CopyrightFilter(DialogRef dialog, EventRecord* event, std::int16_t*) {
  // The information dialog carries the record as its reference value, since ShowEffectInformation
  // passes it along. Events of other windows are left to that dialog.
  auto* const record = GetWRefCon(GetDialogWindow(dialog)).to<StandardParameterDialogRecord*>();
  if ((event->what != eventUpdate && event->what != eventActivate) ||
      event->message.to<WindowRef>() != record->window()) {
    return false;
  }
  // This goes back into the dialog's public entry while an outer call is still at work. No
  // exception may leave here, because the caller is not this code.
  withoutExceptions([&] { return KMIsStandardParameterDialogEvent_priv(event, record); });
  return true;
}

void ShowEffectInformation(StandardParameterDialogRecord& record) {
  ComponentInstance notes = nullptr;
  if (!record.effect || OpenADefaultComponent('nota', 'nota', &notes) != noErr) return;
  const auto text = [&](OSType type, Str255 out) {
    std::int32_t size = 0;
    out[0] = 0;
    const KMAtom atom = KMFindChildByID_priv(record.description, rootAtom, type, 1, nullptr);
    if (atom)
      dropError("empty when there is none",
                KMCopyAtomDataToPtr_priv(record.description, atom, true, 256, out, &size));
    // The atom is a Pascal string, and its length byte is kept within what was read: with 11 bytes
    // a length of 200 becomes 10. Without an atom the length is 0.
    out[0] = static_cast<std::uint8_t>(std::clamp<std::int32_t>(size - 1, 0, out[0]));
    return out;
  };
  OwnedHandle picture(QRMemNewHandle(0));
  const KMAtom atom = KMFindChildByID_priv(record.description, rootAtom, "\251pix"_code, 1, nullptr);
  // If the picture is missing or cannot be copied, a null handle is passed instead of an empty
  // one.
  if (!atom || KMCopyAtomDataToHandle_priv(record.description, atom, picture) != noErr) picture = {};
  Str255 name, copyright, information, wanted;
  NACopyrightDialog(notes, Handle{picture}, text("\251nam"_code, name), text("\251cpy"_code, copyright),
                    text("\251inf"_code, information), text("\251wnt"_code, wanted), CopyrightFilter,
                    &record);
  CloseComponent(notes);
}

void clickList(StandardParameterDialogRecord& record, const EventRecord& event, Point where) {
  const std::int16_t before = selectedEffectRow(record);
  const Rect place = itemRect(record.dialog, effectListItem);
  // The brush is needed while LClick tracks the mouse and redraws rows, and the lambda gives it
  // back right after that.
  const bool isDouble = [&] {
    const ThemeBrushInUse brush(listBackground);
    return LClick(where, event.modifiers, record.list);
  }();
  if (where.h >= place.right - 15) return;  // the scroll bar
  std::int16_t row = selectedEffectRow(record);
  // A click below the last row clears the selection. The last row is taken instead, so that the
  // code below has a row to work with.
  if (row < 0) {
    row = static_cast<std::int16_t>(rowCount(record) - 1);
    selectEffectRow(record, row);
  }
  bool isOther = row != before;
  // The first 20 pixels of a row belong to the triangle; a double click anywhere in the row does
  // the same. With the command key the other groups follow the one that was clicked.
  if (isDouble || where.h < place.left + 20) {
    const TwistResult twisted = HandleTwistOpenClose(record, row, twistToggle);
    if (event.modifiers & modifierCommand && twisted != nothingTwisted) {
      twistAll(record, twisted == twistOpened ? twistOpen : twistClose);
      row = selectedEffectRow(record);  // it has moved with the groups above
    }
    // Selecting again covers the case where the row has moved, and setting isOther makes the panel
    // follow although the row number may equal the old one.
    if (twisted == twistOpened) {
      selectEffectRow(record, row);
      isOther = true;
    }
  }
  if (isOther)
    dropError("the panel says that the effect cannot be shown", SelectNewComponent(record, row, true));
  // The list has no focus of its own; a text field stands in for it, and giving the focus to that
  // field sends the keys to the list.
  SelectDialogItemText(record.dialog, listFocusItem, 0, 32767);
  ChangeAndDrawCurrentSelectedArea(record, false);
  if (isDouble) ShowEffectInformation(record);
}

// ---- Keys

bool moveFocus(StandardParameterDialogRecord& record, bool isBackward) {
  const std::int16_t count = CountDITL(record.dialog);
  std::int16_t item = GetDialogKeyboardFocusItem(record.dialog);
  // Without a focus the search starts so that its first step reaches the first item going forward,
  // or the last one going backward.
  if (item < 1) item = isBackward ? std::int16_t{1} : count;
  for (std::int16_t i = 0; i < count; ++i) {
    // Items count from 1, hence the -1 and +1 around the remainder. Going back adds count - 1 to
    // avoid a negative value: of 12 items, 1 leads to 12. The loop ends after one full round, back
    // at the starting item.
    item = static_cast<std::int16_t>((item - 1 + (isBackward ? count - 1 : 1)) % count + 1);
    if (!isEditText(record.dialog, item) || (item == listFocusItem && !record.list)) continue;
    SelectDialogItemText(record.dialog, item, 0, 32767);
    record.lastItemHit = item;
    return true;
  }
  return false;
}

bool pressListKey(StandardParameterDialogRecord& record, const EventRecord& event) {
  const std::int16_t focus = GetDialogKeyboardFocusItem(record.dialog);
  // With the focus in another text field the keys belong to that field.
  if (!record.list || (focus > 0 && focus != listFocusItem)) return false;
  const std::int16_t selected = selectedEffectRow(record);
  std::int16_t row = selected;
  enum : std::uint32_t { left = 0x7B, right = 0x7C, down = 0x7D, up = 0x7E };
  // The key code is the second lowest byte: a message of 0x7D1F gives 0x7D, the down arrow.
  const std::uint32_t code = event.message.to<std::uint32_t>() >> 8 & 0xFF;
  const bool hasCommand = event.modifiers & modifierCommand;
  if (code == left || code == right) {
    const TwistOperation operation = code == left ? twistClose : twistOpen;
    // Row numbers change when all groups are opened or closed, but the entry stays the same, so it
    // is used to find the row again and select it.
    const EffectListEntry* const entry = entryOfRow(record, selected);
    if (HandleTwistOpenClose(record, selected, operation) != nothingTwisted && hasCommand) {
      twistAll(record, operation);
      for (std::int16_t i = 0; i < rowCount(record); ++i) {
        if (entryOfRow(record, i) == entry) selectEffectRow(record, i);
      }
    }
    return true;
  }
  if (hasCommand) return false;
  if (code == down) {
    // The selection stops at both ends and does not wrap. Without a selection, which is -1, both
    // arrows lead to row 0.
    row = std::min<std::int16_t>(static_cast<std::int16_t>(row + 1),
                                 static_cast<std::int16_t>(rowCount(record) - 1));
  } else if (code == up) {
    row = std::max<std::int16_t>(static_cast<std::int16_t>(row - 1), 0);
  } else if (TypeSelectNewKey(&event, &record.typed)) {
    // The search counts from 1. A result of 0 becomes -1, and the test of the row below then
    // leaves the selection alone.
    row = static_cast<std::int16_t>(
        TypeSelectFindItem(&record.typed, rowCount(record), 0, GrabItemString, &record) - 1);
  } else {
    return false;
  }
  // An unchanged row is not selected again, which would set up the same effect anew.
  if (row != selected && row >= 0) selectRow(record, row);
  record.lastItemHit = listFocusItem;
  return true;
}

// True means that the key is used up. Menu commands come first; Enter, Return and Escape are left
// to the dialog's standard filter, which handle calls later; Tab moves the focus, and other keys
// go to the list.
bool pressKey(StandardParameterDialogRecord& record, EventRecord& event) {
  const auto character = static_cast<char>(event.message.to<std::uint32_t>() & 0xFF);
  if (event.modifiers & modifierCommand && MovableModalMenus(record, MenuKey(character), true)) return true;
  enum : char { enter = 3, tab = 9, returnKey = 13, escape = 27 };
  if (character == enter || character == returnKey || character == escape) return false;
  if (character != tab) return pressListKey(record, event);
  if (event.modifiers & modifierCommand) return false;
  // The effect may have fields of its own in the panel, so it is offered the Tab before the focus
  // moves among the dialog's fields.
  if (record.effect) {
    const auto answer =
        static_cast<OSErr>(ImageCodecIsStandardParameterDialogEvent(record.effect, &event, record.panel));
    if (answer != parameterEventNotTaken) return true;
  }
  return moveFocus(record, event.modifiers & modifierShift);
}

// ---- Items

// 0: the dialog stays, because the effect cannot work with these values.
OSErr accept(StandardParameterDialogRecord& record) {
  OwnedContainer values;
  Str255 text{};
  // The values go into a container of their own for the check, so a refusal leaves
  // record.parameters untouched.
  if (record.effect && KMNewAtomContainer_priv(values.out()) == noErr) {
    dropError("the effect checks what it has given",
              tellEffect(record, effectGetValues, values.operator KMAtomContainer()));
    const auto answer = static_cast<OSErr>(
        ImageCodecValidateParameters(record.effect, values.operator KMAtomContainer(), 1, text));
    // Just paramErr together with a text keeps the dialog open. Any other answer, such as that of
    // an effect without this call, lets the values pass.
    if (answer != paramErr || text[0] == 0) return parametersAccepted;
  } else {
    const EffectListEntry* const entry = entryOfRow(record, selectedEffectRow(record));
    // Without an open effect the dialog can be accepted if the user picked the entry for no
    // effect, if the parameters name none and that entry exists, or if there is no list to choose
    // from. Otherwise the user is asked to choose one.
    const bool isTakenAway = entry && entry->kind == noEffectEntry,
               hasNone = record.hasNoEffectEntry && effectOf(record.parameters) == 0;
    if (isTakenAway || hasNone || !record.list) return parametersAccepted;
    constexpr std::int16_t texts = -19099, chooseOne = 4;
    GetIndString(text, texts, chooseOne);
  }
  dropError("there is no other way to tell the user",
            KMStandardParameterDialogDoAction_priv(&record, dialogShowError, text));
  return noErr;
}

OSErr hitItem(StandardParameterDialogRecord& record, std::int16_t item, Point where) {
  record.lastItemHit = item;
  switch (item) {
    case okButton: {
      const OSErr answer = accept(record);
      // A refused press must not remain as the last item hit, as the dialog is still open.
      if (answer != parametersAccepted) record.lastItemHit = 0;
      return answer;
    }
    case cancelButton:
      return parametersCancelled;
    case panelItem:
    case previewItem:
    case effectListItem:
      return noErr;
    case panelMenuItem: {
      ControlRef menu = nullptr;
      GetDialogItemAsControl(record.dialog, panelMenuItem, &menu);
      if (record.hasPanelMenu && menu)
        dropError("the panel stays as it is", tellEffect(record, effectShowPanel, GetControlValue(menu)));
      return noErr;
    }
    case openButton:
      openSettings(record);
      return noErr;
    case saveButton:
      saveSettings(record);
      return noErr;
    case horizontalBar:
    case verticalBar:
      if (gripAt(record, where) == item) dragBar(record, item, where);
      return parameterEventNotTaken;
    default:
      return parameterEventNotTaken;
  }
}

// ---- Events

struct Handled {
  bool isDone = false;
  OSErr answer = parameterEventNotTaken;
};

Handled press(StandardParameterDialogRecord& record, EventRecord& event, Point where) {
  WindowRef hit = nullptr;
  const WindowPart part = FindWindow(event.where, &hit);
  Rect port{};
  GetPortBounds(GetDialogPort(record.dialog), &port);
  const bool isCorner = record.cornerGrows && where.h > port.right - 15 && where.v > port.bottom - 15;
  if (part == inMenuBar) {
    InitCursor();
    MovableModalMenus(record, MenuSelect(event.where), false);
    return {true, noErr};
  }
  // The dialog is modal, so a click elsewhere just beeps. As a null event it can no longer act on
  // an item.
  if (hit != record.window()) {
    SysBeep(1);
    event.what = eventNull;
  } else if (part == inDrag) {
    DragWindow(hit, event.where, nullptr);
    event.what = eventNull;
  } else if (part == inGrow || (part == inContent && isCorner)) {
    // In these limits top and left hold the smallest height and width, bottom and right the
    // largest.
    const Rect limits{record.minimumSize.bottom, record.minimumSize.right, 32767, 32767};
    // 0 means unchanged. Otherwise the high word is the height and the low word the width:
    // 0x01900258 is 600 wide and 400 high.
    const std::int32_t size = GrowWindow(hit, event.where, &limits);
    if (size)
      AdjustWindowSize(record, static_cast<std::int16_t>(size & 0xFFFF),
                       static_cast<std::int16_t>(size >> 16), true);
    event.what = eventNull;
    return {true, parameterEventNotTaken};
  } else if (const std::int16_t bar = part == inContent ? gripAt(record, where) : std::int16_t{0}) {
    // At once, while the button is down.
    return {true, hitItem(record, bar, where)};
  } else if (record.list && part == inContent) {
    const Rect list = itemRect(record.dialog, effectListItem);
    if (PtInRect(where, &list)) {
      clickList(record, event, where);
      return {true, noErr};
    }
  }
  return {};
}

// Offers the event in turn to the dialog's own drawing, its keys, the effect, the standard filter,
// mouse presses and at last DialogSelect; the first to take it ends the search. Local coordinates
// need the dialog's port to be current, which DialogResources in the caller sees to.
OSErr handle(StandardParameterDialogRecord& record, EventRecord& event) {
  Point where = event.where;
  GlobalToLocal(&where);
  gInfo = &record;
  followWindow(record);
  if (record.isDismissed) return parametersCancelled;
  // The window draws its items first, and the frames around them come on top.
  DialogRef hit = nullptr;
  std::int16_t item = 0;
  const bool isUpdate = event.what == eventUpdate && event.message.to<WindowRef>() == record.window();
  if (isUpdate) {
    // BeginUpdate limits drawing to the damaged area and clears it; without this pair the same
    // update event would keep coming. The effect draws last, on top of the dialog.
    BeginUpdate(record.window());
    DrawDialog(record.dialog);
    dropError("the dialog has taken its part of the event", UpdateActivateEventProc(&event));
    // What the effect draws itself.
    if (record.effect) ImageCodecIsStandardParameterDialogEvent(record.effect, &event, record.panel);
    EndUpdate(record.window());
    return noErr;
  }
  dropError("the dialog has taken its part of the event", UpdateActivateEventProc(&event));
  const bool isKey = event.what == eventKeyDown || event.what == eventAutoKey;
  if (isKey && pressKey(record, event)) {
    ChangeAndDrawCurrentSelectedArea(record, false);
    return noErr;
  }
  // The panel menu lies on the frame of the panel, so a press on it must be kept from the effect,
  // which could take it as its own.
  const Rect menu = itemRect(record.dialog, panelMenuItem);
  const bool isMenuPress = record.hasPanelMenu && event.what == eventMouseDown && PtInRect(where, &menu);
  if (record.effect && !isMenuPress) {
    const auto answer =
        static_cast<OSErr>(ImageCodecIsStandardParameterDialogEvent(record.effect, &event, record.panel));
    // The effect's answer is passed on unchanged, so it can also end the dialog.
    if (answer != parameterEventNotTaken) {
      ChangeAndDrawCurrentSelectedArea(record, false);
      return answer;
    }
  }
  // The filter can take an event without hitting an item, and then item is still 0.
  if (KMStdDialogFilterProc_priv(record.dialog, &event, &item))
    return item ? hitItem(record, item, where) : OSErr{noErr};
  // Idle events change the cursor just after the mouse has moved.
  if (event.what == eventNull && !(event.where == record.lastMouse)) {
    record.lastMouse = event.where;
    ChangeCursor(record, gripAt(record, where) ? gripCursor : arrowCursor, where);
  }
  if (event.what == eventMouseDown) {
    const Handled handled = press(record, event, where);
    if (handled.isDone) return handled.answer;
  }
  if (IsDialogEvent(&event) && DialogSelect(&event, &hit, &item) && hit == record.dialog)
    return hitItem(record, item, where);
  return parameterEventNotTaken;
}

void show(StandardParameterDialogRecord& record) {
  // Cleared before anything is shown, so later events do not show the window again.
  record.showPending = false;
  if (!record.isSheet) {
    ShowWindow(record.window());
    return;
  }
  // A sheet needs a window to hang on; without a given parent it takes the front one, which must
  // be found while the sheet is still hidden.
  if (!record.sheet.parent) record.sheet.parent = FrontWindow();
  SetThemeBackground(record.brush, 32, true);
  dropError("then the dialog stands by itself", KMShowSheetWindow_priv(record.window(), &record.sheet));
}

}  // namespace

// With an event this answers it and returns; with null it runs its own loop until the dialog ends.
// The guards last for the whole call and restore the caller's resource file and port on every
// return.
OSErr KMIsStandardParameterDialogEvent_priv(EventRecord* event, KMParameterDialog dialog) {
  if (!isParameterDialog(dialog)) return paramErr;
  if (!canUserAnswer()) return parametersCancelled;  // the display has gone
  const DialogCall call(*dialog);
  const DialogResources resources(*dialog);
  const WindowRef window = dialog->window();
  if (dialog->showPending) show(*dialog);
  if (event) return handle(*dialog, *event);
  for (;;) {
    EventRecord own;
    // The short wait keeps null events coming, which the effect and the cursor depend on.
    WaitNextEvent(everyEvent, &own, 1);
    const OSErr answer = handle(*dialog, own);
    // noErr and an event nobody took both mean that the dialog goes on; any other answer,
    // including an error, ends the loop.
    if (answer != noErr && answer != parameterEventNotTaken) return answer;
    // Answering an event can dismiss the dialog or close its window, so this is checked before the
    // next round, with the window noted at the start.
    if (dialog->isDismissed || !IsValidWindow(window) || !canUserAnswer()) return parametersCancelled;
  }
}
