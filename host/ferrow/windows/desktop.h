// Where the machine has a display, each window is a window of its desktop, with the frame, title and buttons
// that windows have there. The main thread tells the display's thread which windows there are; that one tells
// what the user did with them. Without a display the windows share simulated screens.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "host/events.h"
#include "host/windows.h"

// --- For the main thread

// Decides it once, when the first window is made or somebody asks for the display: then the main screen gets
// the display's size. Other threads may call it too, and change nothing.
void lookForDesktop();
bool isOnDesktop();
// The displays, the main one first, whose size stays when a program gives its screen another one. They are
// all in global coordinates. Empty: there is no desktop.
std::vector<Rect> desktopDisplays();

// Publishes the windows as they are now. Nobody may use the screens meanwhile.
void showOnDesktop();
// The program puts a window in front. What the desktop did before no longer counts.
void noteChoice();

// Takes over a new size of the displays, and does with the windows what the user has done with them on the
// desktop, up to the next press of the mouse.
void followDesktop();
// The window that was pressed last. On the desktop it may lie in front of others of this program that come
// first in the program's order.
WindowRef pressedOnDesktop();
// Where a menu can be seen that opens at a global point: on the screen there, or in its window where the desktop has
// menus nowhere else.
Rect roomForMenu(Point where);

// The display has gone on which windows were shown, and with it whoever could answer.
bool hasDesktopGone();

// --- For the display's thread

enum class ShownAs { document, dialog, floating, plain, menu };

struct ShownWindow {
  std::uint32_t number = 0;
  ShownAs kind = ShownAs::document;
  Rect place{};              // global, with the strip for menus, without the desktop's frame
  std::uint32_t behind = 0;  // the window that it always stays in front of; 0: none
  std::uint32_t around = 0;  // the window in which a menu opens; 0: none, or it is no menu
  std::string title;         // UTF-8
  bool isResizable = false, takesKeys = true;
  Point leastSize{};         // the user can make it no smaller
  bool fillsScreen = false;  // of whatever size that is
  std::uint16_t heard = 0;   // the last wish of the user's that this place takes into account
  const char* pixels = nullptr;
  std::shared_ptr<std::atomic<bool>> isSeen;  // becomes true with the first picture in it
};
// From front to back. Never NULL.
using ShownWindows = std::shared_ptr<const std::vector<ShownWindow>>;
ShownWindows shownWindows();

// The update that the program is in the middle of, each with a number of its own; 0: none, or it takes too long.
std::uint64_t halfDrawnUpdate();

// What the user did. The answer is the number of this wish, which comes back as `heard`.
std::uint16_t userPlaced(std::uint32_t window, const Rect& place);
// `isFinal`: whatever the program has chosen meanwhile.
std::uint16_t userActivated(std::uint32_t window, bool isFinal);
void userPressed(std::uint32_t window);  // before the press itself
void userClosed(std::uint32_t window);
void userMinimized(std::uint32_t window, bool isMinimized);  // or brought it back
void userSwitched(bool isToProgram);                         // from another one, or to it
void displaysHaveChanged();                                  // one came, went, or got another size
void desktopHasGone();
