#include "host/desk/display.h"

#include <array>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <future>
#include <system_error>
#include <thread>
#include <vector>

#include "host/cursors.h"
#include "host/desk/input.h"
#include "host/desk/library.h"
#include "host/displays.h"
#include "host/ferrow/input.h"
#include "host/grevel/cursor.h"
#include "host/grevel/screen_use.h"
#include "host/lasting.h"

namespace {

constexpr int refreshMilliseconds = 16;

std::atomic<bool> isWanted = false, isEnding = false;

// Everything here, and all else that SDL does with the display, belongs to one thread.
class Display {
 public:
  void run() {
    while (!isEnding) {
      SDL_Event event;
      if (SDL_WaitEventTimeout(&event, refreshMilliseconds)) {
        do handle(event);
        while (SDL_PollEvent(&event));
      }
      if (isWanted) refresh();
    }
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
  }

 private:
  void handle(const SDL_Event& event) {
    if (event.type == SDL_WINDOWEVENT) isStale_ = true;  // a new size loses the picture too
    if (event.type == SDL_RENDER_TARGETS_RESET || event.type == SDL_RENDER_DEVICE_RESET) width_ = 0;
    input_.handle(event);
  }

  void refresh() {
    const Rect screen = (**GetMainDevice()).rect;
    const int width = screen.right - screen.left, height = screen.bottom - screen.top;
    if (!window_) openWindow(width, height);
    if (!renderer_) return;
    fill();
    fit(width, height);
    if ((width != width_ || height != height_) && !makePicture(width, height)) return;
    showCursor();
    takeDrawnRects(drawn_);
    for (const Rect& rect : drawn_) copy(rect);
    if (drawn_.empty() && !isStale_) return;
    isStale_ = false;
    SDL_RenderClear(renderer_);
    SDL_RenderCopy(renderer_, picture_, nullptr, nullptr);
    SDL_RenderPresent(renderer_);
  }

  void openWindow(int width, int height) {
    window_ = SDL_CreateWindow("Halden", SDL_WINDOWPOS_CENTERED, SDL_WINDOWPOS_CENTERED, width, height,
                               SDL_WINDOW_RESIZABLE);
    renderer_ = window_ ? SDL_CreateRenderer(window_, -1, 0) : nullptr;
    fitWidth_ = width;
    fitHeight_ = height;
    if (renderer_) SDL_StartTextInput();
  }

  // The window follows the screen's mode, except while it fills the display: then when it is a window again.
  void fit(int width, int height) {
    if (isFilling_ || (width == fitWidth_ && height == fitHeight_)) return;
    SDL_SetWindowSize(window_, width, height);
    fitWidth_ = width;
    fitHeight_ = height;
  }

  bool makePicture(int width, int height) {
    if (picture_) SDL_DestroyTexture(picture_);
    picture_ =
        SDL_CreateTexture(renderer_, SDL_PIXELFORMAT_ARGB8888, SDL_TEXTUREACCESS_STREAMING, width, height);
    if (!picture_) return false;
    SDL_SetTextureBlendMode(picture_, SDL_BLENDMODE_NONE);
    SDL_RenderSetLogicalSize(renderer_, width, height);
    width_ = width;
    height_ = height;
    copy({0, 0, static_cast<std::int16_t>(height), static_cast<std::int16_t>(width)});
    isStale_ = true;
    return true;
  }

  void copy(const Rect& rect) {
    const SDL_Rect place{rect.left, rect.top, rect.right - rect.left, rect.bottom - rect.top};
    void* pixels = nullptr;
    int rowBytes = 0;
    if (SDL_LockTexture(picture_, &place, &pixels, &rowBytes) != 0) return;
    // A screen that has just changed its mode is copied whole at the next refresh.
    copyShownPixels(rect, static_cast<std::uint32_t*>(pixels), static_cast<std::size_t>(rowBytes) / 4);
    SDL_UnlockTexture(picture_);
  }

  // A display that a program has captured is the whole one.
  void fill() {
    const bool fills = PVDisplayIsCaptured(PVMainDisplayID());
    if (fills == isFilling_) return;
    isFilling_ = fills;
    isStale_ = true;
    if (fills) {
      fillByPlace();
      SDL_SetWindowFullscreen(window_, SDL_WINDOW_FULLSCREEN_DESKTOP);
    } else {
      SDL_SetWindowFullscreen(window_, 0);
      if (!SDL_RectEmpty(&place_)) put(place_);
    }
  }
  // SDL leaves it to the window manager to fill the display. A window without a frame may have none.
  void fillByPlace() {
    int frame = 0;
    SDL_Rect display;
    place_ = {};
    SDL_GetWindowBordersSize(window_, &frame, nullptr, nullptr, nullptr);
    if (frame > 0 || SDL_GetDisplayBounds(SDL_GetWindowDisplayIndex(window_), &display) != 0) return;
    SDL_GetWindowPosition(window_, &place_.x, &place_.y);
    SDL_GetWindowSize(window_, &place_.w, &place_.h);
    put(display);
  }
  void put(const SDL_Rect& place) {
    SDL_SetWindowSize(window_, place.w, place.h);
    SDL_SetWindowPosition(window_, place.x, place.y);
  }

  // The arrow is the machine's own.
  void shapeCursor() {
    Cursor wanted{};
    const bool isOwn = GetShownCursor(&wanted);
    if (!std::memcmp(&wanted, &cursor_, sizeof wanted)) return;
    cursor_ = wanted;
    std::uint8_t bits[2][32];
    for (std::size_t v = 0; v < 16; ++v) {
      const std::uint16_t rows[] = {wanted.data[v], wanted.mask[v]};
      for (std::size_t i = 0; i < 2; ++i) {
        bits[i][2 * v] = static_cast<std::uint8_t>(rows[i] >> 8);
        bits[i][2 * v + 1] = static_cast<std::uint8_t>(rows[i]);
      }
    }
    SDL_Cursor* const made =
        isOwn ? SDL_CreateCursor(bits[0], bits[1], 16, 16, wanted.hotH, wanted.hotV) : SDL_GetDefaultCursor();
    SDL_SetCursor(made);
    if (shape_) SDL_FreeCursor(shape_);
    shape_ = isOwn ? made : nullptr;
  }

  void showCursor() {
    shapeCursor();
    const bool isVisible = GetCursorState().hidden == 0;
    if (isVisible == hasCursor_) return;
    hasCursor_ = isVisible;
    SDL_ShowCursor(isVisible ? 1 : 0);
  }

  SDL_Window* window_ = nullptr;
  SDL_Renderer* renderer_ = nullptr;
  SDL_Texture* picture_ = nullptr;
  int width_ = 0, height_ = 0;        // of the picture
  int fitWidth_ = 0, fitHeight_ = 0;  // the mode that the window was last sized for
  SDL_Rect place_{};                  // where the window goes back to; empty: the window manager knows
  bool isStale_ = true, isFilling_ = false, hasCursor_ = true;
  std::vector<Rect> drawn_;
  DisplayInput input_;
  Cursor cursor_{};  // all 0: the arrow
  SDL_Cursor* shape_ = nullptr;
};

std::thread& displayThread() {
  static Lasting<std::thread> thread;
  return *thread;
}

bool hasDisplay() {
  // Without a window system SDL would take over the machine's console.
  for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY"}) {
    if (const char* value = std::getenv(name); value && *value) return true;
  }
  return false;
}

bool start() {
  if (!hasDisplay()) return false;
  std::promise<bool> started;
  try {
    const SignalsBlocked blocked;
    displayThread() = std::thread([&started] {
      const bool isReady = startPart(SDL_INIT_VIDEO);
      started.set_value(isReady);
      if (isReady) Display().run();
    });
  } catch (const std::system_error&) {
    return false;  // the system makes no more threads
  }
  if (!started.get_future().get()) {
    displayThread().join();
    return false;
  }
  addInputSource();
  // The window system's library ends with the program, and nobody may be in it then.
  std::atexit([] {
    isEnding = true;
    if (displayThread().joinable()) displayThread().join();
  });
  return true;
}

}  // namespace

bool connectDisplay() {
  static const bool isConnected = start();
  return isConnected;
}

void openDisplay() { isWanted = connectDisplay(); }
