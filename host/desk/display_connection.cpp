#include "host/desk/display_connection.h"

#include <dlfcn.h>

#include <SDL_syswm.h>

namespace {

// SDL has loaded these libraries where they are needed. Nothing here depends on them.
template <typename Function>
Function find(const char* library, const char* name) {
  void* const loaded = dlopen(library, RTLD_LAZY | RTLD_NOLOAD);
  return reinterpret_cast<Function>(loaded ? dlsym(loaded, name) : nullptr);
}

void (*serverHasGone)() = nullptr;

}  // namespace

bool isOn(std::string_view driver) {
  const char* used = SDL_GetCurrentVideoDriver();
  return used && used == driver;
}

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

void keepProgramAlive(void (*whenServerHasGone)()) {
  serverHasGone = whenServerHasGone;
#ifdef SDL_VIDEO_DRIVER_X11
  const auto onEnd = find<XIOErrorHandler (*)(XIOErrorHandler)>("libX11.so.6", "XSetIOErrorHandler");
  const auto onError = find<XErrorHandler (*)(XErrorHandler)>("libX11.so.6", "XSetErrorHandler");
  if (onError) onError([](Display*, XErrorEvent*) { return 0; });
  if (!onEnd) return;
  onEnd([](Display*) {
    serverHasGone();
    return 0;
  });
#endif
}
