// The default note allocator. Nothing plays notes here; it shows its dialog for movies and effects.
#include <algorithm>
#include <string>
#include <utility>

#include "host/components.h"
#include "host/dialogs.h"
#include "host/grevel.h"
#include "host/memory.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/text.h"
#include "kinemo/calls/note_allocator.h"

namespace {

struct Contents {
  PicHandle picture;
  ConstStr255Param texts[3];  // name, copyright, information
  ModalFilter filter;         // the client's, or NULL
};
// Of the dialog in front; the window's own value is the client's.
const Contents* shown = nullptr;

enum Item : std::int16_t { okItem = 1, pictureItemNumber = 2, firstText = 3, itemCount = 5 };
constexpr Rect places[itemCount] = {
    {174, 304, 194, 376}, {14, 14, 110, 142}, {14, 156, 46, 376}, {50, 156, 82, 376}, {118, 14, 166, 376}};

void draw(DialogRef dialog, std::int16_t item) {
  Rect place{};
  GetDialogItem(dialog, item, nullptr, nullptr, &place);
  if (!shown) return;
  if (item >= firstText) {
    const ConstStr255Param text = shown->texts[item - firstText];
    const Owned<MRStringRef> string(MRStringCreateWithPString(nullptr, text, encodingRoman));
    if (string) DrawThemeTextBox(string, item == firstText ? themeSystemFont : themeSmallSystemFont, &place);
    return;
  }
  if (!shown->picture) return;
  const Rect frame = (**shown->picture).frame;
  const int width = frame.right - frame.left, height = frame.bottom - frame.top;
  if (width <= 0 || height <= 0) return;
  // As large as fits, in its own proportions.
  const double scale =
      std::min(double(place.right - place.left) / width, double(place.bottom - place.top) / height);
  place.right = static_cast<std::int16_t>(place.left + width * scale);
  place.bottom = static_cast<std::int16_t>(place.top + height * scale);
  DrawPicture(shown->picture, &place);
}

// Return and Escape work beside what the client takes.
bool filterEvent(DialogRef dialog, EventRecord* event, std::int16_t* item) {
  if (shown && shown->filter && shown->filter(dialog, event, item)) return true;
  return StdFilterProc(dialog, event, item);
}

DialogRef makeDialog(ConstStr255Param title, Word refCon) {
  const Big<std::int16_t> noItems = -1;
  Handle items = nullptr;
  if (QRMemPtrToHand(&noItems, &items, sizeof noItems) != noErr) return nullptr;
  constexpr Rect bounds{0, 0, 208, 390};
  const DialogRef dialog =
      NewFeaturesDialog(nullptr, &bounds, title, false, movableModalDefinition, inFrontOfAll, false, refCon,
                        items, dialogHasThemeBackground | dialogHasThemeControls | dialogIsMovableModal);
  if (!dialog) return nullptr;
  for (std::int16_t i = 0; i < itemCount; ++i) {
    const std::int16_t kind = i == 0 ? buttonItem : userItem | disabledItem;
    const ControlRef button =
        i == 0 ? NewControl(GetDialogWindow(dialog), places, reinterpret_cast<ConstStr255Param>("\2OK"), true,
                            0, 0, 1, pushButton, {})
               : nullptr;
    InsertDialogItem(dialog, i, kind, button, &places[i]);
    if (i > 0) SetDialogItemDrawProc(dialog, static_cast<std::int16_t>(i + 1), draw);
  }
  SetDialogDefaultItem(dialog, okItem);
  SetDialogCancelItem(dialog, okItem);
  RepositionWindow(GetDialogWindow(dialog), nullptr, alertOnMainScreen);
  return dialog;
}

OSErr showCopyright(Word, PicHandle picture, ConstStr255Param name, ConstStr255Param copyright,
                    ConstStr255Param information, ConstStr255Param title, ModalFilter filter, Word refCon) {
  constexpr unsigned char none[] = {0};
  const auto orNone = [&](ConstStr255Param text) { return text ? text : none; };
  CGrafPtr port = nullptr;
  GetPort(&port);
  const DialogRef dialog = makeDialog(orNone(title), refCon);
  if (!dialog) return memFullErr;
  const Contents contents{picture, {orNone(name), orNone(copyright), orNone(information)}, filter};
  const Contents* const before = std::exchange(shown, &contents);
  ShowWindow(GetDialogWindow(dialog));
  // 0: the filter has taken an event, or nobody can answer any more.
  const auto isInFront = [&] { return GetDialogFromWindow(FrontWindow()) == dialog && canUserAnswer(); };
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
