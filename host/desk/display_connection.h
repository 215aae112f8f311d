// The connection to the window system: what SDL does not tell about it.
#pragma once

#include <SDL.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Which of SDL's drivers it is: "x11", "wayland" ...
bool isOn(std::string_view driver);

// The file that has something to read when the window system sends events; -1: not known.
int connectionOf(SDL_Window* window);

// How much larger than usual the user wants everything on this desktop.
double scaleOf(SDL_Window* window);

// In UTF-8.
void setTitle(SDL_Window* window, const std::string& title);

// Shows a new window with its content where it has been put. On X11 desktops would put the frame there, and the window
// would be seen to jump when that is put right.
void showInPlace(SDL_Window* window);

// Where the window's content is at this moment, which SDL may hear only later. False: nobody can tell.
bool findCorner(SDL_Window* window, SDL_Point* corner);

// The displays as the user has set them up, with any window; empty: SDL knows them.
std::vector<SDL_Rect> displaysOf(SDL_Window* window);

// On X11 SDL goes on with the size that a display had. After watchDisplays(), with any window, a message
// tells where the displays are now; the answer is empty when it is about something else.
void watchDisplays(SDL_Window* window);
std::vector<SDL_Rect> displaysTold(const SDL_SysWMmsg& message);

// SDL has enabled the screen saver again. But on X11 it leaves the server's own one held where the desktop has no
// message bus.
void letScreenSaverReturn(SDL_Window* window);

// Who has the clipboard on X11; 0: nobody, or nobody can tell. Another program answers by way of the window,
// which must stay. Nothing: it is busy. SDL would take the clipboard away from it then.
unsigned long clipboardOwner(SDL_Window* window);
std::optional<std::string> askClipboardOwner(SDL_Window* window);

// Requests that the window system refuses do not end the program, as they would by themselves. When the
// server has gone, the procedure is called on the thread that uses the display. It must not return.
void keepProgramAlive(void (*whenServerHasGone)());
