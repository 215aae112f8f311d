// The default note allocator. Nothing plays notes here; it shows its dialog for movies and effects.
#include <algorithm>
#include <string>
#include <utility>

#include "host/components.h"
#include "host/cut.h"
#include "host/dialogs.h"
#include "host/grevel.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/stored_names.h"
#include "host/theme.h"
#include "kinemo/calls/note_allocator.h"
#include "shared/show_dialog.h"

namespace {

// Borrowed pointers for one showing: the picture and texts stay the client's, and showCopyright
// keeps this record on its stack until the dialog is gone. It puts an empty string in place of
// each missing text, so texts holds no NULL, while picture and filter may be NULL.
struct Contents {
  PicHandle picture;
  ConstStr255Param texts[3];  // name, copyright, information
  ModalFilter filter;         // the client's, or NULL
};
// Of the dialog in front; the window's own value is the client's.
const Contents* shown = nullptr;

// Item numbers count from 1, as the Dialog Manager does, while places counts from 0; hence each -
// 1 in Layout. The three texts follow firstText in the order of Contents::texts, so item 4 shows
// texts[1].
enum Item : std::int16_t { okItem = 1, pictureItemNumber = 2, firstText = 3, itemCount = 5 };
constexpr int margin = 14, width = 390;

ThemeFont fontOf(int text) { return text == 0 ? themeSystemFont : themeSmallSystemFont; }

// Name and copyright beside the picture, the information below, each as high as its text.
struct Layout {
  explicit Layout(const Contents& contents) {
    constexpr Rect picture{margin, margin, 110, 142};
    places[pictureItemNumber - 1] = picture;
    int top = margin;
    for (int i = 0; i < 3; ++i) {
      const bool isBelow = i == 2;
      if (isBelow) top = std::max<int>(top, picture.bottom + 8);
      const int left = isBelow ? margin : picture.right + margin;
      Point size{0, cut(width - margin - left)};
      const Owned<MRStringRef> text = nameFromStored(charactersOf(contents.texts[i]));
      // The width goes in as size.h, and the height comes back in size.v. A text that cannot be
      // made or measured counts as 0 high, so the dialog still appears.
      if (!text || GetThemeTextDimensions(text, fontOf(i), themeActive, true, &size, nullptr) != noErr)
        size.v = 0;
      places[firstText - 1 + i] = {cut(top), cut(left), cut(top + size.v), width - margin};
      top += size.v + 6;
    }
    top = std::max(top + 2, 174);
    places[okItem - 1] = {cut(top), 304, cut(top + 20), width - margin};
    bounds = {0, 0, cut(top + 20 + margin), width};
  }
  Rect places[itemCount], bounds;
};

void draw(DialogRef dialog, std::int16_t item) {
  Rect place{};
  GetDialogItem(dialog, item, nullptr, nullptr, &place);
  if (!shown) return;
  if (item >= firstText) {
    const ConstStr255Param text = shown->texts[item - firstText];
    const Owned<MRStringRef> string = nameFromStored(charactersOf(text));
    if (string) DrawThemeTextBox(string, fontOf(item - firstText), &place);
    return;
  }
  if (!shown->picture) return;
  const Rect frame = (**shown->picture).frame;
  const int width = frame.right - frame.left, height = frame.bottom - frame.top;
  if (width <= 0 || height <= 0) return;
  // As large as fits, in its own proportions.
  const double scale =
      std::min(double(place.right - place.left) / width, double(place.bottom - place.top) / height);
  // A frame 256 wide and 96 high in the place of 128 by 96 gets the smaller scale, 0.5, and is
  // drawn 128 by 48 from the top left corner.
  place.right = static_cast<std::int16_t>(place.left + width * scale);
  place.bottom = static_cast<std::int16_t>(place.top + height * scale);
  DrawPicture(shown->picture, &place);
}

// Return and Escape work beside what the client takes.
bool filterEvent(DialogRef dialog, EventRecord* event, std::int16_t* item) {
  // An event that the client's filter takes does not reach the standard one, which turns Return
  // and Escape into the default and cancel items that makeDialog sets, both OK.
  if (shown && shown->filter && shown->filter(dialog, event, item)) return true;
  return StdFilterProc(dialog, event, item);
}

DialogRef makeDialog(const Layout& layout, ConstStr255Param title, Word refCon) {
  // An item list begins with its count less one, so -1 is an empty list; the loop below fills it.
  const Big<std::int16_t> noItems = -1;
  Handle items = nullptr;
  if (QRMemPtrToHand(&noItems, &items, sizeof noItems) != noErr) return nullptr;
  const DialogRef dialog = NewFeaturesDialog(
      nullptr, &layout.bounds, title, false, movableModalDefinition, inFrontOfAll, false, refCon, items,
      dialogHasThemeBackground | dialogHasThemeControls | dialogIsMovableModal);
  if (!dialog) return nullptr;
  for (std::int16_t i = 0; i < itemCount; ++i) {
    const std::int16_t kind = i == 0 ? buttonItem : userItem | disabledItem;
    const ControlRef button =
        i == 0 ? NewControl(GetDialogWindow(dialog), layout.places,
                            reinterpret_cast<ConstStr255Param>("\2OK"), true, 0, 0, 1, pushButton, {})
               : nullptr;
    // i is the number of the item to insert after: 0 puts the button first, and places[i] belongs
    // to item i + 1.
    InsertDialogItem(dialog, i, kind, button, &layout.places[i]);
    if (i > 0) SetDialogItemDrawProc(dialog, static_cast<std::int16_t>(i + 1), draw);
  }
  SetDialogDefaultItem(dialog, okItem);
  SetDialogCancelItem(dialog, okItem);
  return dialog;
}

OSErr showCopyright(Word, PicHandle picture, ConstStr255Param name, ConstStr255Param copyright,
                    ConstStr255Param information, ConstStr255Param title, ModalFilter filter, Word refCon) {
  constexpr unsigned char none[] = {0};
  const auto orNone = [&](ConstStr255Param text) { return text ? text : none; };
  CGrafPtr port = nullptr;
  GetPort(&port);
  const Contents contents{picture, {orNone(name), orNone(copyright), orNone(information)}, filter};
  const DialogRef dialog = makeDialog(Layout(contents), orNone(title), refCon);
  if (!dialog) return memFullErr;
  // Set before the window is shown, since draw finds nothing without it. The old value comes back
  // afterwards, so a second dialog opened from the client's filter leaves the outer one its
  // contents.
  const Contents* const before = std::exchange(shown, &contents);
  showWhereUserIs(dialog);
  // 0: the filter has taken an event, or nobody can answer any more.
  const auto isInFront = [&] { return GetDialogFromWindow(FrontWindow()) == dialog && canUserAnswer(); };
  // An item of 0 runs the loop again; a dialog that is no longer in front ends it, also with
  // noErr.
  for (std::int16_t item = 0; item != okItem && isInFront();) ModalDialog(filterEvent, &item);
  shown = before;
  DisposeDialog(dialog);
  SetPort(port);
  return noErr;
}

constexpr ComponentOperation operations[] = {{NACopyrightDialogSelector, receiveCall<showCopyright>}};
const ComponentRegistration registrations[] = {
    {{'nota', 'nota', 'vlmr', 0, 0}, 1, "Note Allocator", operations, {}}};

}  // namespace

const ComponentRegistration* haldenComponents(std::size_t* count) {
  *count = std::size(registrations);
  return registrations;
}
