// Making windows, and what they have.
#include "host/windows.h"

#include <algorithm>
#include <cstring>

#include "host/ferrow/windows/desktop.h"
#include "host/ferrow/windows/window.h"
#include "host/files/specs.h"
#include "host/grevel/mapping.h"
#include "host/grevel/port_state.h"
#include "host/grevel/screens.h"
#include "host/grevel/simulatedscreen.h"
#include "host/grevel/window_pixels.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "host/text/units.h"
#include "host/theme.h"
#include "host/window_server.h"

namespace {

// Makes a window that is not yet visible and puts it into the list. Any failure gives NULL, and
// what was made until then is freed by the two unique_ptrs.
WindowRef makeWindow(WindowClass windowClass, std::uint32_t attributes, const Rect& content,
                     WindowRef behind) {
  return withoutExceptions([&]() -> WindowRef {
    setScreensChangedProcedure(redrawScreens);
    // Must come before isOnDesktop() is asked below.
    lookForDesktop();
    // Counts up for each window, so the first gets 1 and 0 is left to mean none.
    static std::uint32_t lastNumber = 0;
    auto window = std::make_unique<OpaqueWindow>();
    // Declared after the window and so destroyed before it: the port must go before the pixels it
    // may draw in, which the window's destructor frees.
    std::unique_ptr<GrevelPort, decltype(&DisposePort)> port(NewScreenPort(&content), DisposePort);
    if (!port) return nullptr;
    // Without pixels of its own the window draws into the screen's.
    if (isOnDesktop()) window->pixels = newWindowPixels();
    if (window->pixels && useWindowPixels(**GetPortPixMap(port.get()), window->pixels) != noErr)
      return nullptr;
    window->port = port.get();
    // GetWindowFromPort finds the window by this owner.
    SetPortOwner(window->port, window.get());
    window->windowClass = windowClass;
    window->attributes = attributes;
    window->hasStandardHandler = attributes & windowHasStandardHandler;
    window->takesKeys = windowClass != floatingWindow;
    window->content = content;
    window->number = ++lastNumber;
    // The record must be filled in by now, as the list and the screens read it. Only afterwards do
    // the unique_ptrs let go; from then on DisposeWindow has to free window and port.
    rearrange([&] { addWindow(window.get(), behind); });
    static_cast<void>(port.release());
    return window.release();
  });
}

// Translates a window definition number into the class and attributes that makeWindow takes.
struct Definition {
  std::int16_t number;
  WindowClass windowClass;
  std::uint32_t attributes;
};
// The first row also serves for numbers that are not in the table, so it must stay first.
constexpr Definition definitions[] = {
    {documentDefinition, documentWindow, windowIsResizable},
    {modalDefinition, modalWindow, 0},
    {plainDefinition, modalWindow, 0},
    {3, modalWindow, 0},
    {4, documentWindow, 0},
    {movableModalDefinition, movableModalWindow, 0},
    {8, documentWindow, windowIsResizable},
    {12, documentWindow, 0},
    {modalDialogDefinition, modalWindow, 0},
    {movableModalDialogDefinition, movableModalWindow, 0},
    {modalAlertDefinition, alertWindow, 0},
    {1045, movableAlertWindow, 0},
    {movableModalGrowDefinition, movableModalWindow, windowIsResizable},
    {sheetDefinition, sheetWindow, 0},
};

std::string utf8Of(MRStringRef string) {
  if (!string) return {};
  // Room for the longest possible encoding and the final zero. The surplus is cut off below by
  // strlen.
  const MRIndex size = MRStringGetMaximumSizeForEncoding(MRStringGetLength(string), encodingUTF8) + 1;
  std::string text(static_cast<std::size_t>(size), '\0');
  if (!MRStringGetCString(string, text.data(), size, encodingUTF8)) return {};
  text.resize(std::strlen(text.c_str()));
  return text;
}

// Keeps the title twice: as bytes, which GetWTitle gives back, and in UTF-8. The frame is redrawn
// only where it is seen.
void setTitle(OpaqueWindow& window, ConstStr255Param title, MRStringRef whole) {
  window.title.assign(charactersOf(title));
  window.name = utf8Of(whole);
  if (isOnDesktop()) showOnDesktop();
  drawFrame(window, window.shownStructure);
}

// The variant for windows whose definition number does not tell one, see GetWVariant.
std::int16_t variantOf(WindowClass windowClass) {
  return windowClass == movableModalWindow || windowClass == movableAlertWindow ? 5 : 0;
}

}  // namespace

WindowRef newMenuWindow(const Rect& place) {
  const WindowRef window = makeWindow(plainWindow, 0, place, inFrontOfAll);
  if (!window) return nullptr;
  window->takesKeys = false;
  window->isMenu = true;
  // makeWindow has already placed the window by its ordinary level, so after this change
  // BringToFront must place it anew before it is shown.
  window->level = INT32_MAX;
  BringToFront(window);
  ShowWindow(window);
  return window;
}

// The new window stays invisible until it is shown. Whatever makes makeWindow fail is reported as
// memFullErr.
OSErr CreateNewWindow(WindowClass windowClass, std::uint32_t attributes, const Rect* content,
                      WindowRef* window) {
  if (!content || !window) return paramErr;
  *window = makeWindow(windowClass, attributes, *content, inFrontOfAll);
  return *window ? OSErr{noErr} : OSErr{memFullErr};
}

WindowRef NewColorWindow(const Rect* content, ConstStr255Param title, bool visible, std::int16_t number,
                         WindowRef behind, bool hasCloseBox, Word refCon) {
  // An unknown number gets the class and attributes of the first definition, but the window
  // remembers the number asked for, from which GetWVariant reads.
  const auto found = std::ranges::find(definitions, number, &Definition::number);
  const Definition& definition = found != std::end(definitions) ? *found : definitions[0];
  const WindowRef window =
      makeWindow(definition.windowClass, definition.attributes | (hasCloseBox ? windowHasCloseBox : 0u),
                 *content, behind);
  if (!window) return nullptr;
  window->definition = number;
  window->refCon = refCon;
  // Set before the window is shown, so that it appears with its title.
  if (title) SetWTitle(window, title);
  if (visible) ShowWindow(window);
  return window;
}

WindowRef NewWindow(const Rect* global) {
  const WindowRef window = makeWindow(plainWindow, 0, *global, inFrontOfAll);
  if (window) ShowWindow(window);
  return window;
}

// Takes a window down in steps: its handlers hear of it while it is whole, then its sheets, its
// place on the screens, its views, its place in the list, its port and its memory go. A call for a
// window that is already gone does nothing.
void DisposeWindow(WindowRef window) {
  if (!IsValidWindow(window)) return;
  tellWindow(window, windowClosed);
  if (!IsValidWindow(window)) return;
  // Searches anew each time, since hiding a sheet may change the list. HideSheetWindow has to
  // detach the sheet or remove it, or the loop would not end.
  const auto itsSheet = [&] {
    const auto found = std::ranges::find(allWindows(), window, &OpaqueWindow::sheetParent);
    return found == allWindows().end() ? nullptr : *found;
  };
  while (const WindowRef sheet = itsSheet()) HideSheetWindow(sheet);
  // Each step calls handlers, which may dispose of the window too.
  if (!IsValidWindow(window)) return;
  // Hidden while still in the list, so the screens are brought up to date before its views and
  // port go.
  rearrange([&] { window->isVisible = false; });
  if (!IsValidWindow(window)) return;
  // The member is emptied before the release, so handlers called by it do not find a view that is
  // going away.
  if (const UXViewRef root = std::exchange(window->root, nullptr)) UXViewRelease(root);
  if (!IsValidWindow(window)) return;
  rearrange([&] { removeWindow(window); });
  // Closed before the delete, which frees the pixels the port may use.
  ClosePort(window->port);
  delete window;
}

std::int16_t GetWVariant(WindowRef window) {
  if (!IsValidWindow(window)) return {};
  // The low four bits of a definition number are its variant: 1045 is 65 * 16 + 5, which gives 5.
  // If they are 0, the class decides.
  return window->definition & 15 ? static_cast<std::int16_t>(window->definition & 15)
                                 : variantOf(window->windowClass);
}

CGrafPtr GetWindowPort(WindowRef window) { return IsValidWindow(window) ? window->port : nullptr; }
void SetPortWindowPort(WindowRef window) { SetPort(GetWindowPort(window)); }
WindowRef GetWindowFromPort(CGrafPtr port) {
  // The owner may be something other than a live window, so it is checked before use.
  const WindowRef window = port ? GetPortOwner(port).to<WindowRef>() : nullptr;
  return IsValidWindow(window) ? window : nullptr;
}
EventTargetRef GetWindowEventTarget(WindowRef window) {
  if (!IsValidWindow(window)) return {};
  // A window is itself an EventTarget, so no separate object has to be kept or freed.
  return window;
}

void SetWTitle(WindowRef window, ConstStr255Param title) {
  if (!IsValidWindow(window)) return;
  withoutExceptions([&] {
    // Films have the names of their files, which may not fit into an FSSpec.
    const std::u16string whole = textForUsers(charactersOf(title));
    // Needed only during this call, because setTitle copies the text into the window.
    const Owned<MRStringRef> name(
        MRStringCreateWithCharacters(nullptr, whole.data(), static_cast<MRIndex>(whole.size())));
    setTitle(*window, title, name);
  });
}
void GetWTitle(WindowRef window, Str255 title) {
  // An invalid window gives an empty title.
  title[0] = 0;
  if (!IsValidWindow(window)) return;
  // Fits into one byte, since setTitle takes the characters from a Pascal string of at most 255.
  title[0] = static_cast<unsigned char>(window->title.size());
  std::memcpy(title + 1, window->title.data(), title[0]);
}
void SetWindowTitleWithMRString(WindowRef window, MRStringRef title) {
  if (!IsValidWindow(window)) return;
  withoutExceptions([&] {
    // What this encoding lacks becomes a question mark. The desktop shows the whole title.
    Str255 text{};
    // A Pascal string holds 255 bytes at most. Of a title with 300 units only the first 255 are
    // converted here, while setTitle gets the whole string for the name. A null title becomes an
    // empty one.
    const MRRange all{0, title ? std::min<MRIndex>(MRStringGetLength(title), 255) : 0};
    MRIndex used = 0;
    if (title) MRStringGetBytes(title, all, encodingRoman, '?', false, text + 1, 255, &used);
    text[0] = static_cast<unsigned char>(used);
    setTitle(*window, text, title);
  });
}

Word GetWRefCon(WindowRef window) {
  // An invalid window gives an empty Word, which cannot be told from a refCon of that value.
  if (!IsValidWindow(window)) return {};
  return window->refCon;
}
void SetWRefCon(WindowRef window, Word value) {
  if (!IsValidWindow(window)) return;
  window->refCon = value;
}

OSErr ChangeWindowAttributes(WindowRef window, std::uint32_t set, std::uint32_t clear) {
  if (!IsValidWindow(window)) return paramErr;
  // Clearing comes first, so a bit in both masks ends up set: 0110 with set 0001 and clear 0100
  // becomes 0011.
  window->attributes = (window->attributes & ~clear) | set;
  window->hasStandardHandler |= (set & windowHasStandardHandler) != 0;
  drawFrame(*window, window->shownStructure);
  return noErr;
}

OSErr SetThemeWindowBackground(WindowRef window, std::int16_t brush, bool update) {
  return withoutExceptions([&]() -> OSErr {
    if (!IsValidWindow(window)) return paramErr;
    window->background = GetThemeBrushColor(static_cast<ThemeBrush>(brush));
    // Counted from the content's corner like all updates, hence 0, 0 and not the global place.
    // Hidden parts are marked too, unlike in addUpdate.
    const Rect all{0, 0, cut(heightOf(window->content)), cut(widthOf(window->content))};
    if (update) combine(window->update, SpanList(all), SetOperation::unite, window->update);
    return noErr;
  });
}

// Sets the colour in the record and in the window's port. The port must be current for the latter,
// so the caller's is saved and put back on return.
OSErr SetWindowBackground(WindowRef window, const RGBColor& color) {
  if (!IsValidWindow(window)) return paramErr;
  window->background = color;
  // Movies erase what they leave free with the colour of their port.
  const SavedWorld world;
  SetPortWindowPort(window);
  RGBBackColor(&color);
  return noErr;
}

OSErr GetWindowBackground(WindowRef window, RGBColor* color) {
  if (!IsValidWindow(window) || !color) return paramErr;
  *color = window->background;
  return noErr;
}

OSErr InstallWindowContentPaintProc(WindowRef window, WindowPaintProcedure procedure) {
  if (!IsValidWindow(window)) return paramErr;
  // Only stored here; the call itself draws nothing and marks nothing for update.
  window->paint = procedure;
  return noErr;
}
