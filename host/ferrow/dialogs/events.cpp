// What clicks and keys do in a dialog.
#include "host/events.h"

#include "host/clock.h"
#include "host/cursors.h"
#include "host/ferrow/controls/control.h"
#include "host/ferrow/dialogs/dialog.h"
#include "host/ferrow/dispatch.h"
#include "host/ferrow/input.h"
#include "host/ferrow/windows/window.h"
#include "host/grevel/cursor_shapes.h"

namespace {

enum : UniChar { enterKey = 3, tabKey = 9, returnKey = 13, escapeKey = 27 };

// makeItem does not pass the disabledItem bit on to the control, so the item and its control are
// both asked.
bool isEnabled(const DialogItem& item) {
  return !(item.kind & disabledItem) && IsControlEnabled(item.control) && item.control->isActivated &&
         GetControlHilite(item.control) < disabledPart;
}

// The kind is not looked at: whatever enabled item is named as default or cancel can be hit by its
// key.
bool isButton(const DialogItem* item) { return item && isEnabled(*item) && item->control; }

Point inPort(const OpaqueDialog& dialog, Point where) {
  const CurrentPort port(GetWindowPort(dialog.window));
  GlobalToLocal(&where);
  return where;
}

std::int16_t itemAround(const OpaqueDialog& dialog, UXViewRef view) {
  std::int16_t item = 0;
  // A hit may land on a view inside an item's control. The way up through the superviews ends at
  // the first view that is an item, or with 0 past the root.
  for (; view && !item; view = UXViewGetSuperview(view)) item = dialog.numberOf(view);
  return item;
}

// The item that a press hits; 0: none that is enabled. Views follow the mouse by themselves, in an item or
// beside all of them; controls that a program has put over an item are left to the program.
std::int16_t press(OpaqueDialog& dialog, const EventRecord& event) {
  const Point local = inPort(dialog, event.where);
  ControlRef control = nullptr;
  std::int16_t part = FindControl(local, dialog.window, &control);
  if (!isDialog(&dialog)) return 0;
  const std::int16_t item = itemAround(dialog, control);
  const bool isPlainView = control && !control->control;
  if (!item && !isPlainView) {
    // Texts to read and signs have no parts, but may be clicked.
    const auto text = static_cast<std::int16_t>(FindDialogItem(&dialog, local) + 1);
    // FindDialogItem counts from 0 and gives -1 for none, so adding 1 turns none into 0, for which
    // item() gives null.
    const DialogItem* const found = dialog.item(text);
    return found && isEnabled(*found) ? text : std::int16_t{0};
  }
  // Kept apart from the dialog: the click may dispose of it, and its record must not be read again
  // before the window proves valid.
  const WindowRef window = dialog.window;
  part = HandleControlClick(control, local, event.modifiers, GetControlAction(control));
  if (part == 0 || !IsValidWindow(window)) return 0;
  const DialogItem* const found = dialog.item(item);
  return found && isEnabled(*found) ? item : std::int16_t{0};
}

std::int16_t type(OpaqueDialog& dialog, const EventRecord& event) {
  const UniChar character = characterOf(event);
  if (character == tabKey) {
    (event.modifiers & modifierShift ? ReverseKeyboardFocus : AdvanceKeyboardFocus)(dialog.window);
    return 0;
  }
  UXViewRef focus = nullptr;
  if (GetKeyboardFocus(dialog.window, &focus) != noErr || !focus) return 0;
  // The key code is the second lowest byte of the message: 0x240D gives 0x24.
  const auto code = static_cast<std::int16_t>(event.message.to<std::uint32_t>() >> 8 & 0xFF);
  const auto state = stateOf(focus);
  const bool isTaken = state && state->press(character, code, event.modifiers) != 0;
  // Handling the key may have disposed of the dialog, so this comes before its record is read
  // again.
  if (!isTaken || !isDialog(&dialog)) return 0;
  const std::int16_t item = dialog.numberOf(focus);
  const DialogItem* const found = dialog.item(item);
  return found && isEnabled(*found) ? item : std::int16_t{0};
}

void update(OpaqueDialog& dialog) {
  // Kept here so that EndUpdate can follow BeginUpdate even if drawing takes the dialog away.
  // Without the pair the window would go on asking for updates.
  const WindowRef window = dialog.window;
  BeginUpdate(window);
  DrawDialog(&dialog);
  EndUpdate(window);
}

DialogRef dialogOf(const EventRecord& event) {
  // Update and activate events carry their window. A press counts only in a window's content, so
  // one in the title bar has no dialog here and ModalDialog gives it to pressOutside. Other events
  // belong to the window in front.
  switch (event.what) {
    case eventUpdate:
    case eventActivate:
      return GetDialogFromWindow(event.message.to<WindowRef>());
    case eventMouseDown: {
      WindowRef window = nullptr;
      return FindWindow(event.where, &window) == inContent ? GetDialogFromWindow(window) : nullptr;
    }
    default:
      return GetDialogFromWindow(FrontWindow());
  }
}

// Moves a modal dialog by its title bar. Other presses outside are refused.
void pressOutside(OpaqueDialog& dialog, const EventRecord& event) {
  WindowRef window = nullptr;
  if (FindWindow(event.where, &window) == inDrag && window == dialog.window) {
    DragWindow(window, event.where, nullptr);
  } else {
    SysBeep(1);
  }
}

void trackCursor(OpaqueDialog& dialog, Point where) {
  const DialogItem* const item =
      dialog.item(static_cast<std::int16_t>(FindDialogItem(&dialog, inPort(dialog, where)) + 1));
  const bool isText = item && (item->kind & ~disabledItem) == editTextItem;
  // The cursor is set only when the pointer crosses into or out of a text field, not at each
  // event.
  if (isText == dialog.showsTextCursor) return;
  dialog.showsTextCursor = isText;
  const CursHandle text = isText ? GetCursor(textCursor) : nullptr;
  if (text) {
    SetCursor(*text);
  } else {
    showArrow();
  }
}

}  // namespace

OpaqueDialog::~OpaqueDialog() {
  // Otherwise the text cursor would outlive the dialog that set it.
  if (showsTextCursor) showArrow();
}

void flash(OpaqueDialog& dialog, std::int16_t number) {
  const DialogItem* const item = dialog.item(number);
  if (!item) return;
  // Copied, because item points into the dialog's list, which may be gone after the event loop has
  // run.
  const ControlRef control = item->control;
  HiliteControl(control, buttonPart);
  RunEventLoop(0.1);          // movies go on
  HiliteControl(control, 0);  // nothing, if it has gone meanwhile
}

bool StdFilterProc(DialogRef dialog, EventRecord* event, std::int16_t* item) {
  return withoutExceptions([&]() -> bool {
    if (!isDialog(dialog)) return false;
    if (dialog->tracksCursor) trackCursor(*dialog, event->where);
    if (event->what != eventKeyDown) return false;
    const UniChar character = characterOf(*event);
    const bool isDefault = character == returnKey || character == enterKey;
    const bool isCancel = character == escapeKey || (character == '.' && event->modifiers & modifierCommand);
    const std::int16_t wanted = isDefault  ? dialog->defaultItem
                                : isCancel ? dialog->cancelItem
                                           : std::int16_t{0};
    // Any other key leaves wanted at 0, which has no item, so the event goes on to DialogSelect.
    if (!isButton(dialog->item(wanted))) return false;
    flash(*dialog, wanted);
    *item = wanted;
    return true;
  });
}
OSErr GetStdFilterProc(ModalFilter* filter) {
  *filter = StdFilterProc;
  return noErr;
}

void ModalDialog(ModalFilter filter, std::int16_t* item) {
  *item = 0;
  const DialogRef dialog = GetDialogFromWindow(FrontWindow());
  if (!dialog) return;
  // In ticks: without input a null event comes about every tenth of a second, which keeps
  // IdleControls going.
  constexpr std::uint32_t blink = 6;
  const InputLoop loop(dialog->window);
  const CursorIsNeeded cursor;
  while (isDialog(dialog) && !loop.isDone) {
    EventRecord event;
    WaitNextEvent(everyEvent, &event, blink);
    if (!isDialog(dialog)) return;  // a timer has disposed of it
    // A filter that returns true ends the dialog with the item it has set. StdFilterProc runs only
    // if no filter is given, so a program's own filter has to see to Return and Escape or call it.
    if ((filter ? filter : StdFilterProc)(dialog, &event, item)) return;
    if (!isDialog(dialog)) return;
    if (event.what == eventNull) {
      if (!canUserAnswer()) return;  // nobody can end it any more
      IdleControls(dialog->window);
    } else if (event.what == eventMouseDown && dialogOf(event) != dialog) {
      pressOutside(*dialog, event);
    } else if (IsDialogEvent(&event)) {
      DialogRef hit = nullptr;
      // Only a hit in the dialog this call began with ends it; one in another dialog is forgotten.
      if (DialogSelect(&event, &hit, item) && hit == dialog) return;
      *item = 0;
    }
  }
}

bool IsDialogEvent(const EventRecord* event) { return dialogOf(*event); }

// The dialog is reported before the event is handled, so it may be gone when this returns. The
// result is true only if an enabled item was hit; otherwise item is 0.
bool DialogSelect(const EventRecord* event, DialogRef* dialog, std::int16_t* item) {
  const DialogRef found = dialogOf(*event);
  if (dialog) *dialog = found;
  *item = 0;
  if (!found) return false;
  switch (event->what) {
    case eventMouseDown:
      *item = press(*found, *event);
      break;
    case eventKeyDown:
    case eventAutoKey:
      *item = type(*found, *event);
      break;
    case eventUpdate:
      update(*found);
      break;
    case eventNull:
      IdleControls(found->window);
      break;
    default:
      break;
  }
  return *item != 0;
}
