// The items of dialogs, and the lists that describe them.
#include <array>
#include <cstring>

#include "host/ferrow/controls/control.h"
#include "host/ferrow/dialogs/dialog.h"
#include "host/files/specs.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/pascal_text.h"

namespace {

// One set shared by all dialogs: ParamText replaces texts here, and withParameters puts in
// whatever stands here when it runs.
std::array<std::u16string, 4>& parameters() {
  static Lasting<std::array<std::u16string, 4>> all;
  return *all;
}

// The disabled bit shares the number with the kind, so kinds can be compared only without it.
constexpr std::int16_t plainKind(std::int16_t kind) {
  return static_cast<std::int16_t>(kind & ~disabledItem);
}

// What the item is made of: a title, or the number of a resource.
ControlRef makeItem(WindowRef window, std::int16_t kind, const Rect& bounds, const std::string& data) {
  Str255 text;
  copyText(data, text);
  const auto make = [&](std::int16_t control, std::int16_t value = 0, std::int16_t most = 1) {
    return NewControl(window, &bounds, text, true, value, 0, most, control, {});
  };
  // The data of an icon, picture or control item is a resource id, not a title. The title, already
  // copied from the data, is emptied so that it does not show the id's bytes. Data shorter than
  // two bytes gives id 0.
  const auto number = [&] {
    Big<std::int16_t> id{};
    if (data.size() >= sizeof id) std::memcpy(&id, data.data(), sizeof id);
    text[0] = 0;
    return +id;
  };
  switch (plainKind(kind)) {
    case buttonItem:
      return make(pushButton);
    case checkBoxItem:
      return make(checkBox);
    case radioButtonItem:
      return make(radioButton);
    case staticTextItem:
      return make(staticText);
    case editTextItem:
      return make(editText);
    case iconItem: {
      const std::int16_t id = number();
      // The id travels as the control's value, so the maximum is raised from the usual 1 to let it
      // through.
      return make(iconControl, id, INT16_MAX);
    }
    case pictureItem: {
      const std::int16_t id = number();
      // Not made through make, whose minimum of 0 would shut out negative ids.
      return NewControl(window, &bounds, text, true, id, INT16_MIN, INT16_MAX, pictureControl, {});
    }
    case controlItem: {
      const ControlRef control = GetNewControl(number(), window);
      // The bounds in the dialog's list win over those in the control's resource.
      if (control) SetControlBounds(control, &bounds);
      return control;
    }
    default:
      // An unknown kind still gets a control, so the items behind it keep their numbers.
      return make(userPane);
  }
}

void moveItem(ControlRef control, int dh) {
  Rect bounds;
  GetControlBounds(control, &bounds);
  MoveControl(control, cut(bounds.left + dh), bounds.top);
}
bool isHidden(ControlRef control) {
  Rect bounds;
  GetControlBounds(control, &bounds);
  // Half the offset is the border, since a hidden item whose left side was below 0 lies short of
  // the whole offset.
  return bounds.left > hiddenItemOffset / 2;
}

}  // namespace

std::u16string withParameters(const std::u16string& text) {
  std::u16string whole;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // With "Notes" as text 0, "Delete ^0?" becomes "Delete Notes?". A ^ at the end or before any
    // other character stays, and marks inside an inserted text are not replaced.
    const bool isMark = text[i] == '^' && i + 1 < text.size() && text[i + 1] >= '0' && text[i + 1] <= '3';
    if (isMark) {
      whole += parameters()[static_cast<std::size_t>(text[++i] - '0')];
    } else {
      whole += text[i];
    }
  }
  return whole;
}

void ParamText(ConstStr255Param text0, ConstStr255Param text1, ConstStr255Param text2,
               ConstStr255Param text3) {
  withoutExceptions([&] {
    const ConstStr255Param texts[] = {text0, text1, text2, text3};
    for (std::size_t i = 0; i < std::size(texts); ++i) {
      // Null leaves the text from an earlier call, so a caller can change one of the four alone.
      if (texts[i]) parameters()[i] = textForUsers(textOf(texts[i]));
    }
  });
}

void ParamTextWithMRString(std::int16_t number, MRStringRef text) {
  if (number < 0 || number >= static_cast<std::int16_t>(parameters().size())) return;
  withoutExceptions([&] { parameters()[static_cast<std::size_t>(number)] = unitsOf(text); });
}

// The inverse of item(): numbers count from 1, which leaves 0 free for a control that is not in
// the list.
std::int16_t OpaqueDialog::numberOf(ControlRef control) const {
  for (std::size_t i = 0; i < items.size(); ++i) {
    if (items[i].control == control) return static_cast<std::int16_t>(i + 1);
  }
  return 0;
}

void addItems(OpaqueDialog& dialog, Handle list, int dv, int dh) {
  struct Stored {
    Big<std::uint32_t> reserved;
    BigRect bounds;
    std::uint8_t kind, length;
  };
  // A copy, so that making controls below cannot move or change the bytes being read.
  const std::string bytes(*list, static_cast<std::size_t>(GetHandleSize(list)));
  Big<std::int16_t> last{};
  if (bytes.size() < sizeof last) return;
  std::memcpy(&last, bytes.data(), sizeof last);
  std::size_t place = sizeof last;
  // last counts from 0, so 5 means six items and -1 means none. The second test stops at a list
  // that is shorter than it claims.
  for (int i = 0; i <= last && place + sizeof(Stored) <= bytes.size(); ++i) {
    Stored stored;
    std::memcpy(&stored, &bytes[place], sizeof stored);
    place += sizeof stored;
    // place is at most the size here, so the subtraction cannot wrap. Items made before this one
    // stay in the dialog.
    if (stored.length > bytes.size() - place) return;
    const std::string data = bytes.substr(place, stored.length);
    // Each item begins at an even place: a length of 5 skips 6 bytes, one of 4 skips 4. If the
    // last pad byte is missing, place passes the end and the loop stops.
    place += (std::size_t{stored.length} + 1) & ~std::size_t{1};
    Rect bounds = stored.bounds;
    OffsetRect(&bounds, cut(dh), cut(dv));
    const ControlRef control = makeItem(dialog.window, stored.kind, bounds, data);
    // A control's own resource may be missing; the others fail only for want of memory.
    if (!control && (stored.kind & ~disabledItem) != controlItem) throw std::bad_alloc();
    // A control whose resource is missing is kept as null, so that the numbers behind it still fit
    // the list.
    dialog.items.push_back({stored.kind, control});
  }
}

std::int16_t CountDITL(DialogRef dialog) {
  return isDialog(dialog) ? static_cast<std::int16_t>(dialog->items.size()) : std::int16_t{0};
}

void GetDialogItem(DialogRef dialog, std::int16_t number, std::int16_t* kind, ControlHandle* control,
                   Rect* bounds) {
  // A number out of range or a dialog that is gone gives kind 0, a null control and empty bounds.
  // Each result may be left out by passing null.
  const DialogItem* const item = isDialog(dialog) ? dialog->item(number) : nullptr;
  if (kind) *kind = item ? item->kind : std::int16_t{0};
  if (control) *control = item ? item->control : nullptr;
  if (!bounds) return;
  *bounds = {};
  if (item) GetControlBounds(item->control, bounds);
}

void SetDialogItem(DialogRef dialog, std::int16_t number, std::int16_t kind, ControlHandle control,
                   const Rect* bounds) {
  DialogItem* const item = isDialog(dialog) ? dialog->item(number) : nullptr;
  if (!item) return;
  if (control && control != item->control) {
    // The dialog disposes of the control it gives up. Passing null or the same control keeps the
    // old one and changes only kind and bounds.
    DisposeControl(item->control);
    item->control = control;
  }
  item->kind = kind;
  if (bounds) SetControlBounds(item->control, bounds);
}

OSErr GetDialogItemAsControl(DialogRef dialog, std::int16_t number, ControlRef* control) {
  GetDialogItem(dialog, number, nullptr, control, nullptr);
  return *control ? OSErr{noErr} : paramErr;
}

OSErr InsertDialogItem(DialogRef dialog, std::int16_t after, std::int16_t kind, ControlHandle control,
                       const Rect* bounds) {
  return withoutExceptions([&]() -> OSErr {
    if (!isDialog(dialog) || after < 0 || after > CountDITL(dialog) || !bounds) return paramErr;
    if (!control) control = makeItem(dialog->window, kind, *bounds, "");
    if (!control) return memFullErr;
    SetControlBounds(control, bounds);
    // after is the number of items in front of the new one: with 2 it becomes item 3 and the old
    // item 3 becomes 4, while 0 puts it first.
    dialog->items.insert(dialog->items.begin() + after, {kind, control});
    return noErr;
  });
}

OSErr RemoveDialogItems(DialogRef dialog, std::int16_t number, std::int16_t count, bool disposeItems) {
  return withoutExceptions([&]() -> OSErr {
    if (!isDialog(dialog) || number < 1 || count < 0 || number - 1 + count > CountDITL(dialog))
      return paramErr;
    const auto first = dialog->items.begin() + (number - 1);
    // The items leave the list before any control is disposed of, so code that runs during the
    // disposal finds none of them there. With disposeItems false the controls themselves stay.
    const std::vector<DialogItem> gone(first, first + count);
    dialog->items.erase(first, first + count);
    for (const DialogItem& item : gone) {
      if (disposeItems) DisposeControl(item.control);
    }
    return noErr;
  });
}

void HideDialogItem(DialogRef dialog, std::int16_t number) {
  const DialogItem* const item = isDialog(dialog) ? dialog->item(number) : nullptr;
  // Without the test a second call would push the item out by the offset once more.
  if (item && !isHidden(item->control)) moveItem(item->control, hiddenItemOffset);
}
OSErr MoveDialogItem(DialogRef dialog, std::int16_t number, std::int16_t h, std::int16_t v) {
  const DialogItem* const item = isDialog(dialog) ? dialog->item(number) : nullptr;
  if (!item) return paramErr;
  MoveControl(item->control, h, v);
  return noErr;
}
OSErr SizeDialogItem(DialogRef dialog, std::int16_t number, std::int16_t width, std::int16_t height) {
  const DialogItem* const item = isDialog(dialog) ? dialog->item(number) : nullptr;
  if (!item) return paramErr;
  SizeControl(item->control, width, height);
  return noErr;
}
// Counts from 0, unlike item numbers, with -1 for none. Where items overlap, the lowest number
// wins.
std::int16_t FindDialogItem(DialogRef dialog, Point local) {
  for (std::int16_t i = 0; i < CountDITL(dialog); ++i) {
    Rect bounds;
    GetDialogItem(dialog, static_cast<std::int16_t>(i + 1), nullptr, nullptr, &bounds);
    if (PtInRect(local, &bounds)) return i;
  }
  return -1;
}

void SetDialogItemText(ControlHandle item, ConstStr255Param text) { SetControlTitle(item, text); }
void GetDialogItemText(ControlHandle item, Str255 text) { GetControlTitle(item, text); }
void SelectDialogItemText(DialogRef dialog, std::int16_t number, std::int16_t start, std::int16_t end) {
  const DialogItem* const item = isDialog(dialog) ? dialog->item(number) : nullptr;
  if (!item || plainKind(item->kind) != editTextItem) return;
  SetKeyboardFocus(dialog->window, item->control, 1);  // it may have it already
  const std::int16_t range[] = {start, end};
  SetControlData(item->control, 0, 'sele', sizeof range, range);
}

void SetDialogItemDrawProc(DialogPtr dialog, std::int16_t number, DialogItemDrawProc procedure) {
  const DialogItem* const item = isDialog(dialog) ? dialog->item(number) : nullptr;
  if (!item) return;
  // The number goes first, so that it is in place once the procedure can be called.
  SetControlData(item->control, 0, 'uidi', sizeof number, &number);
  SetControlData(item->control, 0, 'uidp', sizeof procedure, &procedure);
}
