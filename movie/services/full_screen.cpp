/*
 * Turns a display into a full screen and later gives it back. BeginFullScreen_priv lets Beginning
 * save the desktop, capture the display, choose a size and make a window, and notes the changes in
 * a FullScreenState. From these notes undo works backwards, both after a failed start and for
 * EndFullScreen_priv. The list in allStates holds what has begun, and a state that ends may hand
 * its saved mode or desktop to a newer one. The pointer that the client gets is the state itself.
 */
#include "movie/full_screen.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "host/displays.h"
#include "host/drop_error.h"
#include "host/grevel.h"
#include "host/grevel/cursor.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/port_state.h"
#include "host/menus.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/number.h"
#include "host/mirel/string.h"
#include "host/window_server.h"

namespace {

// What must be undone. Each change is noted when it is made.
struct FullScreenState {
  WindowRef window = nullptr;
  // Empty once it has been handed to a newer state, which then has to put it back.
  OwnedRgn savedDesktopRgn;
  bool cursorHidden = false;
  bool menuBarHidden = false;
  // True after a successful switch, or when an older state has handed over its saved mode.
  bool displayModeSwitched = false;
  bool displayCaptured = false;
  bool allDisplaysCaptured = false;
  MRDictionaryRef savedDisplayMode = nullptr;  // lives as long as the program
  PVDirectDisplayID displayID = 0;
  // Made only for a captured display, where the window needs a level of its own.
  WindowGroupRef windowGroup = nullptr;
};

// Those that have begun and not ended, the oldest first.
std::vector<FullScreenState*>& allStates() {
  // Never freed, so the list can still be used while the program is ending.
  static auto* all = new std::vector<FullScreenState*>;
  return *all;
}

// Full screens inside each other may end in any order. What an older one has saved is not put back while a
// newer one still needs its own: that one gets it, and puts it back in the end.
template <typename Condition>
FullScreenState* newerState(const FullScreenState& state, Condition condition) {
  // Searches behind the state's own place. With A, B and C begun in this order, A is answered with
  // B or C, whichever fits first, and C with NULL. A state that is not listed, as after a failed
  // start, also gets NULL.
  const auto& all = allStates();
  auto place = std::ranges::find(all, &state);
  if (place != all.end()) ++place;
  const auto found = std::find_if(place, all.end(), [&](auto* each) { return condition(*each); });
  return found == all.end() ? nullptr : *found;
}

// Leaves the value as it was when the key is missing or holds something other than a number.
bool readNumber(MRDictionaryRef mode, MRStringRef key, std::int16_t* value) {
  const auto number = static_cast<MRNumberRef>(MRDictionaryGetValue(mode, key));
  if (!number || MRGetTypeID(number) != MRNumberGetTypeID()) return false;
  std::int32_t whole = 0;
  MRNumberGetValue(number, kMRNumberSInt32, &whole);
  *value = static_cast<std::int16_t>(whole);
  return true;
}

// Keeps the present depth, and the refresh rate if the current mode names one. Whether the match
// is exact is not passed on, so the caller reads the size back from the mode.
MRDictionaryRef nearestMode(PVDirectDisplayID display, MRDictionaryRef current, int width, int height) {
  const auto wantedWidth = static_cast<std::size_t>(width), wantedHeight = static_cast<std::size_t>(height);
  const std::size_t depth = PVDisplayBitsPerPixel(display);
  const auto rate = static_cast<MRNumberRef>(MRDictionaryGetValue(current, MRLiteral("RefreshRate")));
  std::uint32_t exact = 0;
  double refreshRate = 0;
  if (rate && MRGetTypeID(rate) == MRNumberGetTypeID() &&
      MRNumberGetValue(rate, kMRNumberFloat64, &refreshRate)) {
    return PVDisplayBestModeForParametersAndRefreshRate(display, depth, wantedWidth, wantedHeight,
                                                        refreshRate, &exact);
  }
  return PVDisplayBestModeForParameters(display, depth, wantedWidth, wantedHeight, &exact);
}

// Carries one full screen from the saved desktop to the painted window. It stops at the first
// error and cleans up nothing itself; the caller hands the state to undo.
class Beginning {
 public:
  Beginning(FullScreenState& state, GDHandle screen, std::uint32_t flags)
      : state_(state), screen_(screen), flags_(flags), isMain_(screen == GetMainDevice()) {}

  OSErr run(std::int16_t* width, std::int16_t* height, bool wantsWindow, const RGBColor* color) {
    OSErr error = saveDesktop();
    // A capture that fails is no error: the full screen goes on without it. Asking for the size
    // alone ends before the screen is cleared.
    if (error == noErr) capture();
    if (error == noErr) error = chooseSize(width, height);
    if (error != noErr || flags_ & fullScreenOnlyAskForSize) return error;
    clearScreen();
    return wantsWindow ? makeWindow(color) : OSErr{noErr};
  }

 private:
  OSErr saveDesktop() {
    OwnedRgn desktop(NewRgn());
    if (desktop) CopyRgn(GetGrayRgn(), desktop.get());
    // A region that could not be made or copied must not reach the state, since undo would put it
    // back as the desktop.
    if (const OSErr error = GVError(); error != noErr) return error;
    state_.savedDesktopRgn = std::move(desktop);
    return noErr;
  }

  PVWindowLevelKey levelKey() const {
    return flags_ & fullScreenKeepMenuBar ? menuBarLevelKey : screenSaverLevelKey;
  }

  void capture() {
    // The display is looked up even when only the size is asked for, because chooseSize needs it.
    if (DMGetDisplayIDByGDevice(screen_, &state_.displayID, false) != noErr) return;
    if (flags_ & fullScreenOnlyAskForSize) return;
    // Capturing all displays wins when both flags are given.
    if (flags_ & fullScreenCaptureAllDisplays) {
      state_.allDisplaysCaptured = PVCaptureAllDisplays() == noErr;
    } else if (flags_ & fullScreenCaptureDisplay) {
      state_.displayCaptured = PVDisplayCapture(state_.displayID) == noErr;
    }
    if (!isCaptured()) return;
    // Uses the same level key as raiseWindow, so that the shield and the window agree.
    PVSSetWindowLevel(_PVSDefaultConnection(), PVShieldingWindowID(state_.displayID),
                      PVWindowLevelForKey(levelKey()));
  }
  bool isCaptured() const { return state_.displayCaptured || state_.allDisplaysCaptured; }

  OSErr chooseSize(std::int16_t* width, std::int16_t* height) {
    // Both sizes must be given and not 0 to count as a wish. A wish for 640 by 0 on a screen of
    // 1440 by 900 searches no mode and is answered with 1440 and 900. The same happens when no
    // mode is found.
    if (width && height && *width && *height) {
      state_.savedDisplayMode = PVDisplayCurrentMode(state_.displayID);
      if (!state_.savedDisplayMode) return paramErr;
      const MRDictionaryRef mode = nearestMode(state_.displayID, state_.savedDisplayMode, *width, *height);
      if (mode) {
        readNumber(mode, MRLiteral("Width"), width);
        readNumber(mode, MRLiteral("Height"), height);
        return switchTo(mode);
      }
    }
    const Rect& rect = (**screen_).rect;
    if (width) *width = static_cast<std::int16_t>(rect.right - rect.left);
    if (height) *height = static_cast<std::int16_t>(rect.bottom - rect.top);
    return noErr;
  }

  OSErr switchTo(MRDictionaryRef mode) {
    // The size has been written by now, so the client learns what the nearest mode would give
    // although nothing is switched.
    if (flags_ & (fullScreenOnlyAskForSize | fullScreenKeepDisplayMode)) return noErr;
    const auto error = static_cast<OSErr>(PVDisplaySwitchToMode(state_.displayID, mode));
    // Noted only on success, so that undo does not set a mode that was never left.
    state_.displayModeSwitched = error == noErr;
    return error;
  }

  // Makes room on the desktop, and takes away what lies over it.
  void clearScreen() {
    Rect bounds = (**screen_).rect;
    const bool keepsMenuBar = isMain_ && flags_ & fullScreenKeepMenuBar;
    // Only the main screen leaves the strip of the menu bar out. With a bar of 22 the top moves
    // from 0 to 22.
    if (keepsMenuBar) bounds.top = static_cast<std::int16_t>(bounds.top + GetMBarHeight());
    if (const OwnedRgn region{NewRgn()}) {
      RectRgn(region.get(), &bounds);
      // Changes the system's own region in place, which is why saveDesktop has to copy it
      // beforehand.
      UnionRgn(region.get(), GetGrayRgn(), GetGrayRgn());
    }
    if (isMain_ && !keepsMenuBar) {
      HideMenuBar();
      state_.menuBarHidden = true;
    }
    if (flags_ & fullScreenHideCursor) {
      HideCursor();
      state_.cursorHidden = true;
    }
  }

  // Leaves nothing for the system to paint.
  static OSErr OurPaintRoutine(CGrafPtr, GDHandle, WindowRef, RgnHandle, RgnHandle toPaint) {
    SetEmptyRgn(toPaint);
    return noErr;
  }

  OSErr makeWindow(const RGBColor* color) {
    constexpr std::uint32_t attributes = 0x200000;
    OSErr error = CreateNewWindow(overlayWindow, attributes, &(**screen_).rect, &state_.window);
    // Success without a window is treated as lack of memory, since the steps below need one.
    if (error == noErr && !state_.window) error = memFullErr;
    // Raised while still hidden, so that it is first seen at its proper level. If this fails, the
    // window is already noted and undo disposes of it.
    if (error == noErr && isCaptured()) error = raiseWindow();
    if (error != noErr) return error;
    // In place only while the window is being shown; the content is then filled by paint in the
    // right color.
    InstallWindowContentPaintProc(state_.window, OurPaintRoutine);
    ShowWindow(state_.window);
    InstallWindowContentPaintProc(state_.window, nullptr);
    makeOpaque();
    paint(color);
    return noErr;
  }

  OSErr raiseWindow() {
    constexpr std::uint32_t groupAttributes = 9;
    const OSErr error = CreateWindowGroup(groupAttributes, &state_.windowGroup);
    if (error != noErr) return error;
    SetWindowGroupLevel(state_.windowGroup, PVWindowLevelForKey(levelKey()));
    SetWindowGroup(state_.window, state_.windowGroup);
    return noErr;
  }

  void makeOpaque() {
    Rect bounds;
    GetWindowBounds(state_.window, contentRegion, &bounds);
    const PVRect rect = MapGVRectToPVSRect(&bounds);
    PVSRegion region;
    // Without the region only the note that nothing shines through is lost, and the window works
    // as before.
    if (PVSNewRegionWithRect(&rect, &region) != noErr) return;
    PVSSetWindowOpaqueShape(GetPVSConnectionID(), GVGetNativeWindowFromPort(GetWindowPort(state_.window)),
                            region);
    PVSReleaseRegion(region);
  }

  void paint(const RGBColor* color) {
    const SavedWorld world;
    SetPortWindowPort(state_.window);
    RGBColor background;
    // If the client names no color, the port's foreground color fills the window.
    GetForeColor(&background);
    if (color) background = *color;
    SetWindowBackground(state_.window, background);  // also beside the views that clients add
    Rect bounds;
    GetPortBounds(GetWindowPort(state_.window), &bounds);
    EraseRect(&bounds);
    // Sends the filled area to the screen now instead of at some later flush.
    GVFlushPortBuffer(GetWindowPort(state_.window), nullptr);
  }

  FullScreenState& state_;
  const GDHandle screen_;
  const std::uint32_t flags_;
  const bool isMain_;
};

// What the desktop gets back is black until somebody draws it.
void blackenOutside(WindowRef window, RgnHandle desktop) {
  const SavedWorld world;
  SetPortWindowPort(window);
  const SavedColors colors;
  ForeColor(blackColor);
  Rect bounds;
  GetPortBounds(GetWindowPort(window), &bounds);
  const OwnedRgn outside(NewRgn());
  // Without a region the whole window turns black, not just the part outside the desktop.
  if (!outside) return PaintRect(&bounds);
  // The saved desktop is in global coordinates, painting in local ones. For a window whose content
  // begins at 100 across and 50 down, the corner becomes -100, -50. Moving the bounds by 100, 50
  // makes them global, and moving the difference by -100, -50 makes it local again.
  Point corner{0, 0};
  GlobalToLocal(&corner);
  Rect global = bounds;
  OffsetRect(&global, static_cast<std::int16_t>(-corner.h), static_cast<std::int16_t>(-corner.v));
  RectRgn(outside.get(), &global);
  DiffRgn(outside.get(), desktop, outside.get());
  OffsetRgn(outside.get(), corner.h, corner.v);
  PaintRgn(outside.get());
}

// What the display shows when the full screen has ended. NULL: what it has.
MRDictionaryRef nextMode(FullScreenState& state) {
  const auto hasDisplay = [&](const FullScreenState& other) { return other.displayID == state.displayID; };
  FullScreenState* const newer = newerState(state, hasDisplay);
  if (!newer) return state.displayModeSwitched ? state.savedDisplayMode : nullptr;
  if (state.displayModeSwitched) {
    // The newer one saved only the mode that this one had set. If this one went from A to B and
    // the newer one from B to C, the newer one now gets A and goes back to it when it ends; C
    // stays until then.
    newer->savedDisplayMode = state.savedDisplayMode;
    newer->displayModeSwitched = true;
  }
  // Not NULL, so that undo sets the mode again after the release.
  return PVDisplayCurrentMode(state.displayID);
}

void restoreDesktop(FullScreenState& state) {
  const auto hasDesktop = [](const FullScreenState& other) { return other.savedDesktopRgn != nullptr; };
  // The newer state's own copy already includes the area that this one added, so the older copy
  // replaces it.
  if (FullScreenState* const newer = newerState(state, hasDesktop)) {
    newer->savedDesktopRgn = std::move(state.savedDesktopRgn);
  } else {
    CopyRgn(state.savedDesktopRgn.get(), GetGrayRgn());
  }
}

// Also takes a state that got only halfway: each step looks at its own note and is left out if the
// change was never made.
void undo(FullScreenState& state) {
  const bool hasWindow = IsValidWindow(state.window);  // the client may have disposed of it
  if (hasWindow) {
    if (state.savedDesktopRgn) blackenOutside(state.window, state.savedDesktopRgn.get());
    HideWindow(state.window);
  }
  // Must be asked before the release, which can change the current mode.
  const MRDictionaryRef mode = nextMode(state);
  if (state.displayCaptured) {
    PVDisplayRelease(state.displayID);
  } else if (state.allDisplaysCaptured) {
    PVReleaseAllDisplays();
  }
  // A display that is released goes back to what it had when it was captured.
  if (mode) PVDisplaySwitchToMode(state.displayID, mode);
  if (state.menuBarHidden) ShowMenuBar();
  if (state.savedDesktopRgn) restoreDesktop(state);
  if (state.cursorHidden) ShowCursor();
  if (hasWindow) DisposeWindow(state.window);
  if (state.windowGroup) ReleaseWindowGroup(state.windowGroup);
  DrawMenuBar();
}

}  // namespace

OSErr BeginFullScreen_priv(void** out, GDHandle screen, std::int16_t* width, std::int16_t* height,
                           WindowRef* window, const RGBColor* color, std::uint32_t flags) {
  if (!out) return paramErr;
  *out = nullptr;
  if (screen && !*screen) return paramErr;
  // A capture demands a place for the window, or the client would have a covered display and
  // nothing to draw in.
  if (flags & (fullScreenCaptureDisplay | fullScreenCaptureAllDisplays) && !window) return paramErr;
  std::unique_ptr<FullScreenState> made(new (std::nothrow) FullScreenState);
  if (!made) return memFullErr;
  FullScreenState& state = *made;
  const OSErr error =
      Beginning(state, screen ? screen : GetMainDevice(), flags).run(width, height, window, color);
  // Asking for the size also passes through undo, which frees the state's copy and puts back a
  // desktop that has not changed.
  if (error != noErr || flags & fullScreenOnlyAskForSize) {
    undo(state);
    return error;
  }
  if (state.window) HiliteWindow(state.window, true);
  if (window) *window = state.window;
  // Only a full screen that has begun is listed. From here on it belongs to whoever ends it, no
  // longer to this function.
  allStates().push_back(&state);
  *out = made.release();
  return noErr;
}

OSErr EndFullScreen_priv(void* ended, std::uint32_t) {
  // Compares addresses without following the pointer. One that has ended is no longer listed, so
  // ending it twice gives paramErr.
  const auto found = std::ranges::find(allStates(), ended, [](auto* each) -> void* { return each; });
  if (!ended || found == allStates().end()) return paramErr;
  const std::unique_ptr<FullScreenState> state(*found);
  undo(*state);
  // Comes after undo, which needs the state's place in the list to find the newer ones.
  std::erase(allStates(), state.get());
  return noErr;
}

void endAllFullScreens() {
  // Goes from the newest to the oldest, so nothing has to be handed on. Each round takes one state
  // off the list, which ends the loop.
  while (!allStates().empty())
    dropError("the display is given back in any case", EndFullScreen_priv(allStates().back(), 0));
}
