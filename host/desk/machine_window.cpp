#include "host/desk/machine_window.h"

#include <utility>
#include <vector>

#include "host/desk/display_connection.h"
#include "host/lasting.h"

namespace {

// On Wayland SDL crashes at the next event for a window that it has destroyed. So they are only hidden there, and
// serve the next ones.
std::vector<std::unique_ptr<MachineWindow>>& hidden() {
  static Lasting<std::vector<std::unique_ptr<MachineWindow>>> all;
  return *all;
}

int isForAnother(void* window, SDL_Event* event) {
  const bool goesByWindow = event->type == SDL_WINDOWEVENT || event->type == SDL_MOUSEMOTION ||
                            event->type == SDL_MOUSEBUTTONDOWN || event->type == SDL_MOUSEBUTTONUP;
  return !goesByWindow || event->window.windowID != SDL_GetWindowID(static_cast<SDL_Window*>(window));
}

// What the other flags ask for Wayland does not have.
void makeNew(SDL_Window* window, const char* title, const SDL_Rect& place, Uint32 flags) {
  SDL_FilterEvents(isForAnother, window);  // what was still to be told of the old one
  SDL_SetWindowTitle(window, title);
  SDL_SetWindowBordered(window, SDL_bool(!(flags & SDL_WINDOW_BORDERLESS)));
  SDL_SetWindowResizable(window, SDL_bool((flags & SDL_WINDOW_RESIZABLE) != 0));
  SDL_SetWindowMinimumSize(window, 1, 1);
  SDL_SetWindowSize(window, place.w, place.h);
}

}  // namespace

std::unique_ptr<MachineWindow> takeWindow(const char* title, const SDL_Rect& place, Uint32 flags) {
  if (!hidden().empty()) {
    std::unique_ptr<MachineWindow> again = std::move(hidden().back());
    hidden().pop_back();
    makeNew(again->window, title, place, flags);
    return again;
  }
  SDL_Window* const window = SDL_CreateWindow(title, place.x, place.y, place.w, place.h,
                                              SDL_WINDOW_HIDDEN | SDL_WINDOW_ALLOW_HIGHDPI | flags);
  return window ? std::make_unique<MachineWindow>(window) : nullptr;
}

void giveBack(std::unique_ptr<MachineWindow> window) {
  if (!isOn("wayland")) {
    SDL_Window* const gone = window->window;
    window.reset();
    return SDL_DestroyWindow(gone);
  }
  if (SDL_GetWindowFlags(window->window) & SDL_WINDOW_FULLSCREEN) {
    SDL_SetWindowFullscreen(window->window, 0);
    // The desktop stays black behind it until it has got a picture of the window as it is now.
    if (const SDL_Surface* const picture = window->pixels.get())
      window->pixels.show({SDL_Rect{0, 0, picture->w, picture->h}});
  }
  SDL_HideWindow(window->window);
  window->pixels.forget();
  hidden().push_back(std::move(window));
}

void forgetWindows() { hidden().clear(); }
