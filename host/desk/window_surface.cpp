/*
 * Gives callers a surface with a window's pixels and puts changed parts of it on the screen.
 * Outside Wayland both steps go straight to SDL's window surface. On Wayland get() makes a
 * renderer, a surface of its output size and a texture to match, and show() copies changed
 * rectangles into the texture and presents it. The renderer's existence decides which way show()
 * goes, so get() must come first.
 */
#include "host/desk/window_surface.h"

#include "host/desk/display_connection.h"

WindowSurface::~WindowSurface() {
  forget();
  // After the texture, which the renderer owns and would free along with itself.
  if (renderer_) SDL_DestroyRenderer(renderer_);
}

SDL_Surface* WindowSurface::get() {
  if (!isOn("wayland")) return SDL_GetWindowSurface(window_);
  if (!renderer_) renderer_ = SDL_CreateRenderer(window_, -1, 0);
  int width = 0, height = 0;
  if (!renderer_ || SDL_GetRendererOutputSize(renderer_, &width, &height) != 0) return nullptr;
  if (!surface_ || surface_->w != width || surface_->h != height) make(width, height);
  return surface_;
}

// Opaque, if the renderer knows such pixels.
static Uint32 formatOf(SDL_Renderer* renderer) {
  SDL_RendererInfo info{};
  SDL_GetRendererInfo(renderer, &info);
  for (Uint32 i = 0; i < info.num_texture_formats; ++i) {
    const Uint32 format = info.texture_formats[i];
    if (!SDL_ISPIXELFORMAT_FOURCC(format) && !SDL_ISPIXELFORMAT_ALPHA(format)) return format;
  }
  return SDL_PIXELFORMAT_ARGB8888;
}

void WindowSurface::make(int width, int height) {
  const Uint32 format = formatOf(renderer_);
  // Before the old one goes, or it might have the same address.
  SDL_Surface* const fresh = SDL_CreateRGBSurfaceWithFormat(0, width, height, 32, format);
  forget();
  surface_ = fresh;
  texture_ = SDL_CreateTexture(renderer_, format, SDL_TEXTUREACCESS_STREAMING, width, height);
  // The fallback format has alpha; blended, pixels with an alpha of zero would vanish.
  SDL_SetTextureBlendMode(texture_, SDL_BLENDMODE_NONE);
}

void WindowSurface::forget() {
  if (surface_) SDL_FreeSurface(surface_);
  if (texture_) SDL_DestroyTexture(texture_);
  surface_ = nullptr;
  texture_ = nullptr;
}

void WindowSurface::show(const std::vector<SDL_Rect>& changed) {
  if (!renderer_)
    return void(SDL_UpdateWindowSurfaceRects(window_, changed.data(), static_cast<int>(changed.size())));
  if (!surface_ || !texture_) return;
  const SDL_Rect all{0, 0, surface_->w, surface_->h};
  for (const SDL_Rect& each : changed) {
    SDL_Rect part;
    // A rectangle from x -5 with width 20 becomes x 0 with width 15, so the row pointer below
    // stays inside the surface.
    if (!SDL_IntersectRect(&each, &all, &part)) continue;
    const auto* const row =
        static_cast<const Uint8*>(surface_->pixels) + std::ptrdiff_t{surface_->pitch} * part.y;
    SDL_UpdateTexture(texture_, &part, row + std::ptrdiff_t{4} * part.x, surface_->pitch);
  }
  // All of the texture, since SDL does not promise that the back buffer survives a present.
  SDL_RenderCopy(renderer_, texture_, nullptr, nullptr);
  SDL_RenderPresent(renderer_);
}
