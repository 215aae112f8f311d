// Making the library's dialogs, and small things that all of them use.
#include "ui/dialogs.h"

#include <algorithm>
#include <cstring>

#include "host/cut.h"
#include "host/errors.h"
#include "host/grevel.h"
#include "host/grevel/owned_rgn.h"
#include "host/memory.h"
#include "host/resources.h"
#include "host/system.h"

namespace {

// The fixed head of a 'DLOG' resource, byte for byte. The characters of the title follow its
// length, and behind them may come a word for the position.
struct Template {
  BigRect bounds;
  Big<std::int16_t> definition;
  std::uint8_t isVisible, filler1, hasCloseBox, filler2;
  Big<std::int32_t> refCon;
  Big<std::int16_t> items;
  std::uint8_t titleLength;
};
// Fails to compile if padding slips in, which would shift the fields against the stored bytes.
static_assert(sizeof(Template) == 21);

// A copy that belongs to the caller.
OwnedHandle detached(OSType type, std::int16_t id) {
  // The handle from GetResource belongs to the Resource Manager. QRMemHandToHand puts a new handle
  // in its place, and that one may be changed and disposed of freely.
  Handle copy = GetResource(type, id);
  if (!copy || QRMemHandToHand(&copy) != noErr) return {};
  return OwnedHandle(copy);
}

// Where the template wants the window: with one in front that it belongs to, and without.
struct Placement {
  std::uint16_t word;
  PositionMethod withParent, alone;
};
// The last six name a parent and fall back to the main screen when no window is in front.
constexpr Placement placements[] = {
    {0x280A, centerOnMainScreen, centerOnMainScreen},   {0x300A, alertOnMainScreen, alertOnMainScreen},
    {0x380A, cascadeOnMainScreen, cascadeOnMainScreen}, {0x680A, centerOnParentScreen, centerOnMainScreen},
    {0x700A, alertOnParentScreen, alertOnMainScreen},   {0x780A, cascadeOnParentScreen, cascadeOnMainScreen},
    {0xA80A, centerOnParent, centerOnMainScreen},       {0xB00A, alertOnParent, alertOnMainScreen},
    {0xB80A, cascadeOnParent, cascadeOnMainScreen}};

// An unknown word leaves the window where the template's bounds put it.
void place(WindowRef window, std::uint16_t word) {
  const auto found = std::find_if(std::begin(placements), std::end(placements),
                                  [&](const Placement& each) { return each.word == word; });
  if (found == std::end(placements)) return;
  // The new window is still invisible, so FrontWindow finds the one that was there before. Showing
  // it earlier would make it its own parent.
  const WindowRef parent = FrontWindow();
  RepositionWindow(window, parent, parent ? found->withParent : found->alone);
}

// Modal kinds become sheets; other definitions pass unchanged.
std::int16_t sheetOf(std::int16_t definition) {
  constexpr std::int16_t modalKinds[] = {modalDefinition, movableModalDefinition, modalDialogDefinition,
                                         movableModalDialogDefinition, movableModalGrowDefinition};
  const bool isModal =
      std::find(std::begin(modalKinds), std::end(modalKinds), definition) != std::end(modalKinds);
  return isModal ? std::int16_t{sheetDefinition} : definition;
}

}  // namespace

// Reads the template, works out definition and features, makes the dialog invisible, finishes it
// and then shows it if the template says so. NULL when a resource is missing, too short for its
// title, or the dialog cannot be made.
DialogRef KMGetNewDialog_priv(std::int16_t id, void* storage, WindowRef, std::uint32_t flags) {
  const OwnedHandle resource = detached('DLOG', id);
  if (!Handle{resource}) return nullptr;
  const Size size = GetHandleSize(resource);
  Template stored;
  if (size < static_cast<Size>(sizeof stored)) return nullptr;
  std::memcpy(&stored, *Handle{resource}, sizeof stored);
  // The title's length comes from the resource itself, so the size is checked again before that
  // many bytes are copied.
  if (size < static_cast<Size>(sizeof stored) + stored.titleLength) return nullptr;
  OwnedHandle items = detached('DITL', stored.items);
  if (!Handle{items}) return nullptr;
  Str255 title;
  // Copies from the length byte on, which gives a complete Pascal string.
  std::memcpy(title, *Handle{resource} + offsetof(Template, titleLength),
              std::size_t{stored.titleLength} + 1);

  std::int16_t definition =
      flags & dialogIsMovable ? std::int16_t{movableModalDefinition} : +stored.definition;
  // Asked before sheetOf replaces the definition, because a sheet's definition no longer tells
  // that the window could be resized.
  const bool grows = flags & dialogIsSheet && definition == movableModalGrowDefinition;
  if (flags & dialogIsSheet) definition = sheetOf(definition);
  // Uses the definition after that change, so a movable dialog that became a sheet is not marked
  // as movable modal.
  const std::uint32_t features = dialogHasThemeBackground | dialogHasThemeControls |
                                 (flags & dialogItemsHoldOthers ? +dialogHasControlHierarchy : 0u) |
                                 (definition == movableModalDefinition ? +dialogIsMovableModal : 0u);
  const Rect bounds = stored.bounds;
  // The dialog takes over the item list, hence release() and a copy of its own: disposing of the
  // dialog must not free the resource's handle.
  const DialogRef dialog = NewFeaturesDialog(storage, &bounds, title, false, definition, inFrontOfAll,
                                             stored.hasCloseBox, +stored.refCon, items.release(), features);
  if (!dialog) return nullptr;
  const WindowRef window = GetDialogWindow(dialog);
  if (grows) ChangeWindowAttributes(window, windowIsResizable, 0);
  // The word lies at the next even offset behind the title: titles of 4 and of 5 characters both
  // put it at 26. A template that ends earlier has no such word.
  const Size placeOfWord = (static_cast<Size>(sizeof stored) + stored.titleLength + 1) & ~Size{1};
  if (size >= placeOfWord + 2) {
    Big<std::uint16_t> word;
    std::memcpy(&word, *Handle{resource} + placeOfWord, sizeof word);
    place(window, word);
  }
  if (flags & dialogHasDefaultItem) SetDialogDefaultItem(dialog, 1);
  if (flags & dialogHasCancelItem) SetDialogCancelItem(dialog, 2);
  if (flags & dialogTracksCursor) SetDialogTracksCursor(dialog, true);
  if (stored.isVisible) ShowWindow(window);
  return dialog;
}

void KMCloseDialog_priv(DialogRef dialog) { DisposeDialog(dialog); }

bool KMStdDialogFilterProc_priv(DialogRef dialog, EventRecord* event, std::int16_t* item) {
  if (!event || !item) return false;
  ModalFilter standard = nullptr;
  // The standard filter sees the event first; its answer stands unless a drag follows.
  const bool isHandled = GetStdFilterProc(&standard) == noErr && standard(dialog, event, item);
  const WindowRef window = GetDialogWindow(dialog);
  constexpr std::int16_t isMovable = 5;
  if (event->what != eventMouseDown || GetWVariant(window) != isMovable) return isHandled;
  WindowRef hit = nullptr;
  // In a movable modal dialog the title bar drags the window. Another window moves just with the
  // command key held.
  if (FindWindow(event->where, &hit) != inDrag || (hit != window && !(event->modifiers & modifierCommand)))
    return isHandled;
  const Rect limits = (**GetMainDevice()).rect;
  DragWindow(hit, event->where, &limits);
  *item = 0;
  // The drag has used up the event, and item 0 tells the caller that no item was hit.
  return true;
}

void KMFrameGrayRect_priv(const Rect* rect) {
  const OwnedRgn clip(NewRgn()), band(NewRgn()), inside(NewRgn());
  if (!rect || !clip || !band || !inside) return;
  // The clip is kept to be put back at the end. In between it is narrowed to the frame, so that
  // erasing and drawing spare what lies inside.
  GetClip(clip.get());
  Rect outer = *rect, inner = *rect;
  InsetRect(&outer, -2, -2);
  InsetRect(&inner, 1, 1);
  // Two pixels outside and one inside the rectangle make a ring three pixels wide.
  RectRgn(band.get(), &outer);
  RectRgn(inside.get(), &inner);
  DiffRgn(band.get(), inside.get(), band.get());
  SectRgn(band.get(), clip.get(), band.get());
  // The corners are round, and reach further in.
  constexpr std::int16_t corner = 5;
  const auto add = [&](std::int16_t top, std::int16_t left) {
    const Rect square{top, left, static_cast<std::int16_t>(top + corner),
                      static_cast<std::int16_t>(left + corner)};
    // `inside` has done its work by now and serves as scratch space for the corner squares.
    RectRgn(inside.get(), &square);
    UnionRgn(band.get(), inside.get(), band.get());
  };
  const auto bottom = static_cast<std::int16_t>(outer.bottom - corner),
             right = static_cast<std::int16_t>(outer.right - corner);
  add(outer.top, outer.left);
  add(outer.top, right);
  add(bottom, outer.left);
  add(bottom, right);
  SetClip(band.get());
  EraseRect(&outer);
  constexpr int leastBox = 8;
  // A rectangle less than 8 wide or high has no room for a box, so it is drawn as a separator: one
  // 100 wide and 4 high, for example.
  const bool isLine = rect->right - rect->left < leastBox || rect->bottom - rect->top < leastBox;
  (isLine ? DrawThemeSeparator : DrawThemePrimaryGroup)(&outer, themeActive);
  SetClip(clip.get());
}

void KMDrawGrayDialogBox_priv(DialogRef dialog, std::int16_t item) {
  Rect bounds;
  GetDialogItem(dialog, item, nullptr, nullptr, &bounds);
  KMFrameGrayRect_priv(&bounds);
}

// The size is tested before the tag and the parent, so that a shorter structure is not read beyond
// its end.
bool KMIsSheet_priv(const KMSheetDescriptor* sheet) {
  return sheet && sheet->size >= static_cast<Size>(sizeof *sheet) && sheet->tag == 'ferr' && sheet->parent;
}

// Shrinks and moves a rectangle into the box around the displays, below the menu bar. `smallest`
// gives the least width in `right` and the least height in `bottom`.
Rect placeOnDisplays(Rect wanted, const Rect& smallest) {
  Rect desk{};
  GetRegionBounds(GetGrayRgn(), &desk);
  desk.top = cut(desk.top + GetMBarHeight());  // room for the title
  const auto fit = [](std::int16_t* start, std::int16_t* end, int from, int to, int least) {
    // The least size wins over the room, and the inner max also keeps the upper bound from falling
    // below the lower, which std::clamp requires. From 900 to 1100 on a desk of 0 to 1000 becomes
    // 800 to 1000.
    const int size = std::clamp(*end - *start, least, std::max(to - from, least));
    *start = cut(std::clamp<int>(*start, from, std::max(to - size, from)));
    *end = cut(*start + size);
  };
  fit(&wanted.left, &wanted.right, desk.left, desk.right, smallest.right);
  fit(&wanted.top, &wanted.bottom, desk.top, desk.bottom, smallest.bottom);
  return wanted;
}

// A sheet hangs from its parent, which may reach beyond the displays. Its buttons must not.
static void bringOntoDisplays(WindowRef window) {
  Rect content{};
  GetWindowBounds(window, contentRegion, &content);
  // Its own size is given as the least, so the window is moved but not shrunk.
  const Rect place =
      placeOnDisplays(content, {0, 0, cut(content.bottom - content.top), cut(content.right - content.left)});
  if (place != content) MoveWindow(window, place.left, place.top, false);
}

// Answers noErr in either case, since a refused sheet is shown as an ordinary window.
OSErr KMShowSheetWindow_priv(WindowRef window, const KMSheetDescriptor* sheet) {
  if (KMIsSheet_priv(sheet) && ShowSheetWindow(window, sheet->parent) == noErr) {
    // Comes after showing, because the sheet takes its place at the parent only then.
    bringOntoDisplays(window);
  } else {
    ShowWindow(window);  // a loop would wait for ever for a sheet that was refused
  }
  return noErr;
}
OSErr KMHideSheetWindow_priv(WindowRef window, const KMSheetDescriptor* sheet) {
  // The fallback serves a window that had to be shown without being a sheet, for which
  // HideSheetWindow fails.
  if (KMIsSheet_priv(sheet) && HideSheetWindow(window) != noErr) HideWindow(window);
  return noErr;
}
