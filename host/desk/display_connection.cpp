/*
 * Asks the window system directly for things around SDL's windows: a descriptor to wait on, the
 * displays and their scale, where a window is, its title and the clipboard. The X11 functions work
 * alike: they take the native handles from an SDL window, look up the library's functions at run
 * time, and give a neutral answer (-1, 1, false, 0 or nothing) when a handle or function is
 * missing, so callers can use them under any driver. The only state kept here is the function to
 * call when the X11 connection breaks.
 */
#include "host/desk/display_connection.h"

#include <dlfcn.h>

#include <climits>
#include <cstdlib>

#include <SDL_syswm.h>
#ifdef SDL_VIDEO_DRIVER_X11_XRANDR
#include <X11/extensions/Xrandr.h>
#endif

#include "host/plain_locale.h"

namespace {

// SDL has loaded these libraries where they are needed. Nothing here depends on them.
template <typename Function>
Function find(const char* library, const char* name) {
  // RTLD_NOLOAD gives a handle only for a library that is in the process already, so this yields
  // null until SDL's video part has started. The handle is not closed, which keeps the functions
  // found valid.
  void* const loaded = dlopen(library, RTLD_LAZY | RTLD_NOLOAD);
  // The cast checks nothing: Function has to match the real signature. Callers use decltype of the
  // header's declaration where there is one, which needs no linking.
  return reinterpret_cast<Function>(loaded ? dlsym(loaded, name) : nullptr);
}

// Xlib's handler gets nothing but the display, so what it shall call has to be kept here.
void (*serverHasGone)() = nullptr;

#ifdef SDL_VIDEO_DRIVER_X11
// A window as X11 knows it; no display where SDL uses another window system.
struct X11Window {
  Display* display = nullptr;
  Window window = 0;
};
X11Window onX11(SDL_Window* window) {
  SDL_SysWMinfo info;
  // SDL reads the version to know the layout of the structure, and refuses the call without it.
  SDL_VERSION(&info.version);
  // The handles lie in a union, so the X11 ones mean something only after this check.
  if (!SDL_GetWindowWMInfo(window, &info) || info.subsystem != SDL_SYSWM_X11) return {};
  return {info.info.x11.display, info.info.x11.window};
}
#endif

#ifdef SDL_VIDEO_DRIVER_X11_XRANDR
// As users have divided their screens, which is not always by outputs.
std::vector<SDL_Rect> monitorsOf(Display* display) {
  std::vector<SDL_Rect> monitors;
  const auto get = find<decltype(&XRRGetMonitors)>("libXrandr.so.2", "XRRGetMonitors");
  const auto free = find<decltype(&XRRFreeMonitors)>("libXrandr.so.2", "XRRFreeMonitors");
  int count = 0;
  // Without the function that frees the list it isn't fetched at all. True leaves out monitors
  // that are not active.
  XRRMonitorInfo* const all = get && free ? get(display, DefaultRootWindow(display), True, &count) : nullptr;
  for (int i = 0; all && i < count; ++i)
    monitors.push_back({all[i].x, all[i].y, all[i].width, all[i].height});
  if (all) free(all);
  return monitors;
}
#endif

}  // namespace

// False for every name as long as SDL has no video driver, since its name is null then.
bool isOn(std::string_view driver) {
  const char* used = SDL_GetCurrentVideoDriver();
  return used && used == driver;
}

// The descriptor stays the library's: wait on it, but don't read or close it. With -1 poll skips
// the entry, and the display's loop relies on shorter waits instead.
int connectionOf(SDL_Window* window) {
  SDL_SysWMinfo info;
  SDL_VERSION(&info.version);
  if (!SDL_GetWindowWMInfo(window, &info)) return -1;
#ifdef SDL_VIDEO_DRIVER_X11
  if (info.subsystem == SDL_SYSWM_X11) return ConnectionNumber(info.info.x11.display);
#endif
#ifdef SDL_VIDEO_DRIVER_WAYLAND
  if (info.subsystem == SDL_SYSWM_WAYLAND) {
    const auto fileOf = find<int (*)(wl_display*)>("libwayland-client.so.0", "wl_display_get_fd");
    if (fileOf) return fileOf(info.info.wl.display);
  }
#endif
  return -1;
}

double scaleOf(SDL_Window* window) {
#ifdef SDL_VIDEO_DRIVER_X11
  constexpr double usual = 96;  // dots per inch, of which desktops make twice as many for twice the size
  Display* const display = onX11(window).display;
  const auto setting = find<decltype(&XGetDefault)>("libX11.so.6", "XGetDefault");
  if (!setting || !display) return 1;
  const char* const dots = setting(display, "Xft", "dpi");
  // A setting of 144 gives 1.5, and none gives 1. The locale is passed so that the program's own
  // can't change what counts as the decimal point.
  return dots ? strtod_l(dots, nullptr, PlainLocale::plain()) / usual : 1;
#else
  return 1;
#endif
}

// On X11 SDL has the title converted by the rules of the program's locale. In that which C++ programs begin with, titles
// with a dash or joined emoji come to nothing, and desktops show something else.
void setTitle(SDL_Window* window, const std::string& title) {
  SDL_SetWindowTitle(window, title.c_str());
#ifdef SDL_VIDEO_DRIVER_X11
  constexpr int bits = 8;
  const auto [display, own] = onX11(window);
  const auto atom = find<decltype(&XInternAtom)>("libX11.so.6", "XInternAtom");
  const auto change = find<decltype(&XChangeProperty)>("libX11.so.6", "XChangeProperty");
  if (!atom || !change || !display) return;
  // This must come after SDL's call, which would otherwise replace the property. The length is in
  // bytes, without the final zero.
  change(display, own, atom(display, "_NET_WM_NAME", False), atom(display, "UTF8_STRING", False), bits,
         PropModeReplace, reinterpret_cast<const unsigned char*>(title.data()),
         static_cast<int>(title.size()));
#endif
}

// SDL takes the frame into account when it moves a window: so this holds for the first time only.
void showInPlace(SDL_Window* window) {
#ifdef SDL_VIDEO_DRIVER_X11
  const X11Window known = onX11(window);
  const auto get = find<decltype(&XGetWMNormalHints)>("libX11.so.6", "XGetWMNormalHints");
  const auto set = find<decltype(&XSetWMNormalHints)>("libX11.so.6", "XSetWMNormalHints");
  const bool isOnX11 = get && set && known.display;
  const auto setGravity = [&](int gravity) {
    XSizeHints hints{};
    long supplied = 0;
    // The present hints are read first, so that only the gravity changes and size limits stay.
    if (!isOnX11 || !get(known.display, known.window, &hints, &supplied)) return;
    hints.flags |= PWinGravity;
    hints.win_gravity = gravity;
    set(known.display, known.window, &hints);
  };
  // With static gravity the position means the window's content, and the frame goes around it.
  setGravity(StaticGravity);
  SDL_ShowWindow(window);
  setGravity(NorthWestGravity);
#else
  SDL_ShowWindow(window);
#endif
}

bool findCorner(SDL_Window* window, SDL_Point* corner) {
#ifdef SDL_VIDEO_DRIVER_X11
  const auto [display, own] = onX11(window);
  const auto translate = find<decltype(&XTranslateCoordinates)>("libX11.so.6", "XTranslateCoordinates");
  if (!translate || !display) return false;
  Window child;
  // The window's own origin is translated to the root window's coordinates, so the frame is not
  // included.
  return translate(display, own, DefaultRootWindow(display), 0, 0, &corner->x, &corner->y, &child);
#else
  return false;
#endif
}

void watchDisplays(SDL_Window* window) {
#ifdef SDL_VIDEO_DRIVER_X11_XRANDR
  Display* const display = onX11(window).display;
  const auto select = find<decltype(&XRRSelectInput)>("libXrandr.so.2", "XRRSelectInput");
  if (!select || !display) return;
  // Servers keep the choice that SDL has made until it ends.
  select(display, DefaultRootWindow(display), 0);
  select(display, DefaultRootWindow(display),
         RRScreenChangeNotifyMask | RRCrtcChangeNotifyMask | RROutputChangeNotifyMask);
  // SDL drops these events by default; without this line displaysTold would never be asked.
  SDL_EventState(SDL_SYSWMEVENT, SDL_ENABLE);
#endif
}

// An empty result means that SDL's own list has to serve.
std::vector<SDL_Rect> displaysOf(SDL_Window* window) {
#ifdef SDL_VIDEO_DRIVER_X11_XRANDR
  Display* const display = onX11(window).display;
  if (display) return monitorsOf(display);
#endif
  return {};
}

std::vector<SDL_Rect> displaysTold(const SDL_SysWMmsg& message) {
#ifdef SDL_VIDEO_DRIVER_X11_XRANDR
  constexpr int firstOfExtensions = 64;
  const XAnyEvent& event = message.msg.x11.event.xany;
  // Core events have numbers below 64. Any extension's event makes the whole list be read again,
  // so its details don't matter.
  if (message.subsystem == SDL_SYSWM_X11 && event.type >= firstOfExtensions) return monitorsOf(event.display);
#endif
  return {};
}

void letScreenSaverReturn(SDL_Window* window) {
#ifdef SDL_VIDEO_DRIVER_X11
  Display* const display = onX11(window).display;
  const auto suspend = find<void (*)(Display*, Bool)>("libXss.so.1", "XScreenSaverSuspend");
  const auto flush = find<decltype(&XFlush)>("libX11.so.6", "XFlush");
  if (!suspend || !flush || !display) return;
  suspend(display, False);
  // Xlib only buffers the request; nothing else here would send it.
  flush(display);
#endif
}

unsigned long clipboardOwner(SDL_Window* window) {
#ifdef SDL_VIDEO_DRIVER_X11
  Display* const display = onX11(window).display;
  const auto atom = find<decltype(&XInternAtom)>("libX11.so.6", "XInternAtom");
  const auto owner = find<decltype(&XGetSelectionOwner)>("libX11.so.6", "XGetSelectionOwner");
  if (!atom || !owner || !display) return 0;
  return owner(display, atom(display, "CLIPBOARD", False));
#else
  return 0;
#endif
}

// No value means that the owner couldn't be asked or didn't answer within a second; an empty
// string means that it answered without text.
std::optional<std::string> askClipboardOwner(SDL_Window* window) {
#ifdef SDL_VIDEO_DRIVER_X11
  constexpr Uint64 patience = 1000;
  const auto [display, own] = onX11(window);
  const auto atom = find<decltype(&XInternAtom)>("libX11.so.6", "XInternAtom");
  const auto convert = find<decltype(&XConvertSelection)>("libX11.so.6", "XConvertSelection");
  const auto check = find<decltype(&XCheckTypedWindowEvent)>("libX11.so.6", "XCheckTypedWindowEvent");
  const auto get = find<decltype(&XGetWindowProperty)>("libX11.so.6", "XGetWindowProperty");
  const auto free = find<decltype(&XFree)>("libX11.so.6", "XFree");
  if (!atom || !convert || !check || !get || !free || !display) return {};
  const Atom unicode = atom(display, "UTF8_STRING", False), answer = atom(display, "HALDEN_TEXT", False);
  convert(display, atom(display, "CLIPBOARD", False), unicode, answer, own, CurrentTime);
  XEvent event;
  // The check takes only this window's answer from the queue and leaves other events to SDL. When
  // it finds none it also sends the buffered request.
  for (const Uint64 end = SDL_GetTicks64() + patience; !check(display, own, SelectionNotify, &event);) {
    if (SDL_GetTicks64() >= end) return {};
    SDL_Delay(1);
  }
  std::string text;
  if (event.xselection.property == None) return text;  // it has something else
  Atom type = None;
  int format = 0;
  unsigned long count = 0, rest = 0;
  unsigned char* bytes = nullptr;
  get(display, own, answer, 0, INT_MAX / 4, False, unicode, &type, &format, &count, &rest, &bytes);
  // The count is in units of the property's format, which are bytes for this type.
  if (bytes && type == unicode) text.assign(reinterpret_cast<const char*>(bytes), count);
  if (bytes) free(bytes);
  return text;
#else
  return {};
#endif
}

// Call it after SDL's video part has started, or the libraries aren't found.
void keepProgramAlive(void (*whenServerHasGone)()) {
  serverHasGone = whenServerHasGone;
#ifdef SDL_VIDEO_DRIVER_X11
  const auto onEnd = find<XIOErrorHandler (*)(XIOErrorHandler)>("libX11.so.6", "XSetIOErrorHandler");
  const auto onError = find<XErrorHandler (*)(XErrorHandler)>("libX11.so.6", "XSetErrorHandler");
  // Xlib's own handler would end the program at any failed request.
  if (onError) onError([](Display*, XErrorEvent*) { return 0; });
  if (!onEnd) return;
  // Xlib ends the process once this handler returns, so the function given must not return. It is
  // stored before the handler is set.
  onEnd([](Display*) {
    serverHasGone();
    return 0;
  });
#endif
}
