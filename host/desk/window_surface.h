// The pixels that the display has for a window. On Wayland SDL's own surface has one for each point, however many the
// display has.
#pragma once

#include <SDL.h>

#include <vector>

class WindowSurface {
 public:
  explicit WindowSurface(SDL_Window* window) : window_(window) {}
  ~WindowSurface();
  WindowSurface(const WindowSurface&) = delete;
  WindowSurface& operator=(const WindowSurface&) = delete;

  // Another one when the window has got another size; NULL when it has none now.
  SDL_Surface* get();
  void show(const std::vector<SDL_Rect>& changed);
  void forget();

 private:
  void make(int width, int height);

  SDL_Window* const window_;
  SDL_Renderer* renderer_ = nullptr;
  SDL_Texture* texture_ = nullptr;
  SDL_Surface* surface_ = nullptr;
};
