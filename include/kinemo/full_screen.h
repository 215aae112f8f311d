// Full-screen mode: a screen turned over to the program, and given back as it was.
#pragma once

#include "host/grevel/devices.h"
#include "host/windows.h"

enum FullScreenFlags : std::uint32_t {
  fullScreenHideCursor = 0x1,
  fullScreenKeepMenuBar = 0x4,       // and leaves its place free
  fullScreenOnlyAskForSize = 0x8,    // changes nothing, and there is no state to end
  fullScreenKeepDisplayMode = 0x10,  // only the size of the nearest mode is answered
  fullScreenCaptureDisplay = 0x20,   // both need an address for the window
  fullScreenCaptureAllDisplays = 0x40,
};

extern "C" {

// Covers a screen, NULL: the main one, with a window in one colour; NULL: the port's foreground colour. The
// display gets the mode nearest to the size that is wanted; a size of 0, or no address, keeps the mode. The
// size that is used comes back. Without an address for the window none is made. Before views go into it
// it needs windowHasStandardHandler (ChangeWindowAttributes).
// The state must be given to EndFullScreen; it is NULL after an error, which leaves the screen as it was.
OSErr BeginFullScreen(void** state, GDHandle screen, std::int16_t* width, std::int16_t* height,
                      WindowRef* window, const RGBColor* color, std::uint32_t flags);

// Gives everything back: mode, menu bar, desktop, cursor and windows. Several full screens may be ended in
// any order, and the window may be gone already. The flags are 0. paramErr for a state that was ended.
OSErr EndFullScreen(void* state, std::uint32_t flags);

}  // extern "C"
