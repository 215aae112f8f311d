// What connects the host to the machine's display and sound card: a plug-in of its own, so that the host
// works where these, or SDL, are missing.
//
// The file `desk.so` lies in the host's folder. It is loaded when somebody first needs a device, and not at
// all when the environment variable HALDEN_DESK is "off".
#pragma once

#include <string>
#include <vector>

#include "host/types.h"

struct Desk {
  // Whether there is a display. The first call finds out, and connects it. It can go at any time.
  bool (*connectDisplay)();
  // Where its displays lie, the main one first, at (0, 0). What is shown there is told by the functions in
  // host/ferrow/windows/desktop.h.
  std::vector<Rect> (*displayPlaces)();
  // How many of their pixels, across and down, a point of the program's has.
  int (*pixelsPerPoint)();
  // Whether menus are seen only within the window in which they open.
  bool (*keepsMenusInWindows)();
  // The machine's clipboard, which carries UTF-8. False when no display answers.
  bool (*setClipboardText)(const std::string& text);
  bool (*getClipboardText)(std::string* text);
  // Adds the machine's sound devices, if there are any.
  void (*addSoundDevices)();
};

// The plug-in's only symbol.
extern "C" const Desk* haldenDesk();

// The plug-in's answers; NULL without one.
const Desk* desk();
