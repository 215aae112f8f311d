#include "host/desk/desktop_window.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "host/desk/display.h"
#include "host/desk/display_connection.h"
#include "host/desk/points.h"
#include "host/grevel/fine_pixels.h"
#include "host/grevel/geometry.h"
#include "host/grevel/mapping.h"
#include "host/grevel/screen_use.h"
#include "host/grevel/window_pixels.h"

namespace {

// How long a desktop may take to put a new window somewhere else.
constexpr Uint64 settlingMilliseconds = 1000;
// The user can make no window smaller, unless the program has.
constexpr int leastSide = 64;

Uint32 flagsFor(ShownAs kind) {
  switch (kind) {
    case ShownAs::floating:
      return SDL_WINDOW_UTILITY | SDL_WINDOW_SKIP_TASKBAR;
    case ShownAs::plain:
      return SDL_WINDOW_BORDERLESS | SDL_WINDOW_SKIP_TASKBAR;
    case ShownAs::menu:
      return SDL_WINDOW_BORDERLESS | SDL_WINDOW_POPUP_MENU;
    default:
      return 0;
  }
}

// The one that a window fills.
Rect displayOf(const Rect& window) {
  const std::vector<Rect> displays = displayPlaces();
  const Point middle{cut((window.top + window.bottom) / 2), cut((window.left + window.right) / 2)};
  const auto found =
      std::ranges::find_if(displays, [&](const Rect& each) { return PtInRect(middle, &each); });
  return found == displays.end() ? displays.front() : *found;
}

}  // namespace

DesktopWindow::DesktopWindow(const ShownWindow& shown, SDL_Window* behind)
    : shown_(shown), place_(shown.place), wish_(shown.heard) {
  // What grows when it is seen already is white there until it is drawn.
  const Rect first = shown.fillsScreen ? displayOf(place_) : place_;
  const SDL_Rect place{fromPoints(first.left), fromPoints(first.top), fromPoints(widthOf(first)),
                       fromPoints(heightOf(first))};
  machine_ = takeWindow(shown.title.c_str(), place,
                        flagsFor(shown.kind) | (shown.isResizable ? Uint32{SDL_WINDOW_RESIZABLE} : 0));
  if (!machine_) return;
  window_ = machine_->window;
  setTitle(window_, shown.title);
  limitSize();
  putRightUntil_ = SDL_GetTicks64() + settlingMilliseconds;
  stayInFrontOf(behind);
  showInPlace(window_);
  // Wayland knows a window only when it is shown.
  if (behind && isOn("wayland")) SDL_SetWindowModalFor(window_, behind);
  if (shown.fillsScreen) fill();
}

DesktopWindow::~DesktopWindow() {
  if (machine_) giveBack(std::move(machine_));
}

void DesktopWindow::follow(const ShownWindow& shown, SDL_Window* behind) {
  if (!window_) return;
  if (shown.title != shown_.title) setTitle(window_, shown.title);
  if (shown.isResizable != shown_.isResizable) SDL_SetWindowResizable(window_, SDL_bool(shown.isResizable));
  if (shown.place != shown_.place || shown.pixels != shown_.pixels) isLost_ = true;
  stayInFrontOf(behind);
  const bool hasOtherLimit = !(shown.leastSize == shown_.leastSize);
  shown_ = shown;
  if (hasOtherLimit) limitSize();
  if (shown.fillsScreen != fills_) fill();
  if (isUpToDate() && !fills_ && shown.place != place_) place(shown.place);
}

void DesktopWindow::stayInFrontOf(SDL_Window* behind) {
  const Uint32 number = behind ? SDL_GetWindowID(behind) : 0;
  if (std::exchange(behind_, number) != number && behind) SDL_SetWindowModalFor(window_, behind);
}

void DesktopWindow::limitSize() {
  if (!shown_.isResizable) return;
  const auto limit = [](int now, int wanted) {
    return fromPoints(std::clamp(now, 1, std::max(wanted, leastSide)));
  };
  SDL_SetWindowMinimumSize(window_, limit(widthOf(place_), shown_.leastSize.h),
                           limit(heightOf(place_), shown_.leastSize.v));
}

void DesktopWindow::place(const Rect& rect) {
  isNew_ = false;
  const bool isSized = widthOf(rect) != widthOf(place_) || heightOf(rect) != heightOf(place_);
  place_ = rect;
  told_ = {};
  isWherePut_ = true;
  if (isSized) {
    limitSize();
    SDL_SetWindowSize(window_, fromPoints(widthOf(rect)), fromPoints(heightOf(rect)));
  }
  SDL_SetWindowPosition(window_, fromPoints(rect.left), fromPoints(rect.top));
  putRightUntil_ = SDL_GetTicks64() + settlingMilliseconds;
}

// Without a window manager nobody makes it as large as the display.
void DesktopWindow::fill() {
  fills_ = shown_.fillsScreen;
  isLost_ = true;
  if (fills_) {
    const Rect display = displayOf(place_);
    SDL_SetWindowSize(window_, fromPoints(widthOf(display)), fromPoints(heightOf(display)));
    SDL_SetWindowPosition(window_, fromPoints(display.left), fromPoints(display.top));
  }
  SDL_SetWindowFullscreen(window_, fills_ ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);
  if (!fills_) place(shown_.place);
}

void DesktopWindow::raise() const {
  if (!window_) return;
  SDL_RaiseWindow(window_);
  // Nobody makes frames: so there is no window manager, and nobody gives it the keys.
  int frame = 0;
  SDL_GetWindowBordersSize(window_, &frame, nullptr, nullptr, nullptr);
  if (frame == 0) SDL_SetWindowInputFocus(window_);
}

// On Wayland no program puts its windows in front.
void DesktopWindow::activate() { wish_ = userActivated(number(), isOn("wayland")); }

void DesktopWindow::tell(const Rect& rect) {
  told_ = placeKnownToSdl();
  place_ = rect;
  isWherePut_ = false;
  wish_ = userPlaced(number(), rect);
}

void DesktopWindow::tellCorner(int left, int top) {
  const Rect known = placeKnownToSdl();  // its size may be new too
  tell(moved(known, left - known.left, top - known.top));
}

Rect DesktopWindow::placeKnownToSdl() const {
  SDL_Rect known;
  SDL_GetWindowPosition(window_, &known.x, &known.y);
  SDL_GetWindowSize(window_, &known.w, &known.h);
  if (isOn("wayland")) {
    // Which tells no places. The program draws nothing beyond the displays, so the window must be there.
    const auto inside = [](int place, int size, int end) {
      return std::clamp(end - size, 0, std::max(place, 0));
    };
    known.x = inside(place_.left, known.w, desktopArea().right);
    known.y = inside(place_.top, known.h, desktopArea().bottom);
  }
  return toPoints(known);
}

// Desktops like to put the frame where the content should be. A busy one does so at any time.
bool DesktopWindow::isMovedByDesktop(int left, int top) const {
  if (SDL_GetTicks64() < putRightUntil_) return true;
  int frameTop = 0, frameLeft = 0;
  SDL_GetWindowBordersSize(window_, &frameTop, &frameLeft, nullptr, nullptr);
  return isWherePut_ && frameTop > 0 && left - place_.left == toPoints(frameLeft) &&
         top - place_.top == toPoints(frameTop);
}

bool DesktopWindow::hasFrame() const {
  int top = 0;
  SDL_GetWindowBordersSize(window_, &top, nullptr, nullptr, nullptr);
  return top > 0;
}

void DesktopWindow::notePlace() {
  if (!window_ || fills_ || SDL_GetWindowFlags(window_) & SDL_WINDOW_MINIMIZED) return;
  const Rect now = placeKnownToSdl();
  if (now == place_ && isNew_ && hasFrame()) {
    // Whoever moves it from now on means it.
    putRightUntil_ = 0;
    isNew_ = false;
  }
  if (now == place_ || now == told_) return;
  const bool isOnlyMoved = widthOf(now) == widthOf(place_) && heightOf(now) == heightOf(place_);
  if (isOnlyMoved && isMovedByDesktop(now.left, now.top)) {
    putRightUntil_ = 0;
    isWherePut_ = false;
    SDL_SetWindowPosition(window_, fromPoints(place_.left), fromPoints(place_.top));
    return;
  }
  tell(now);
}

// Also while the user is on another one of several desktops.
void DesktopWindow::noteMinimizing() {
  const bool isMinimized = SDL_GetWindowFlags(window_) & (SDL_WINDOW_MINIMIZED | SDL_WINDOW_HIDDEN);
  if (std::exchange(isMinimized_, isMinimized) != isMinimized) userMinimized(number(), isMinimized);
}

void DesktopWindow::checkPlace(int x, int y) {
  if (!isOn("x11") || fills_) return;
  constexpr int fast = 8;  // the mouse has gone on since the press
  int h, v;
  SDL_GetGlobalMouseState(&h, &v);
  const int left = toPoints(h - x), top = toPoints(v - y);
  if (std::abs(left - place_.left) > fast || std::abs(top - place_.top) > fast) tellCorner(left, top);
}

// Many desktops tell where a window is only when the user lets go of it. The program draws nothing beyond the
// display, so it must hear before.
void DesktopWindow::comeIntoSight() {
  losePicture();
  SDL_Point corner;
  if (fills_ || !findCorner(window_, &corner)) return;
  const int left = toPoints(corner.x), top = toPoints(corner.y);
  if (!isMovedByDesktop(left, top) && (left != place_.left || top != place_.top)) tellCorner(left, top);
}

SDL_Point DesktopWindow::global(int x, int y) const {
  if (!fills_) return {place_.left + toPoints(x), place_.top + toPoints(y)};
  const SDL_Rect picture = pictureInWindow();
  const Rect& all = shown_.place;
  if (picture.w <= 0 || picture.h <= 0) return {all.left, all.top};
  const auto inPicture = [&](int place, int first, int side, int pixels) {
    return static_cast<int>(std::floor((place * pixelsOfUnit() - first) * side / pixels));
  };
  return {all.left + inPicture(x, picture.x, widthOf(all), picture.w),
          all.top + inPicture(y, picture.y, heightOf(all), picture.h)};
}

// In the pixels that the display has for the window. A screen that is smaller than the display is enlarged, in its
// own proportions.
SDL_Rect DesktopWindow::pictureInWindow() const {
  const int width = widthOf(shown_.place), height = heightOf(shown_.place);
  double scale = pixelsInPoint();
  if (surface_ && fills_) {
    scale = std::min(double(surface_->w) / width, double(surface_->h) / height);
  } else if (surface_ && isOn("wayland")) {
    scale = pixelsOfUnit();
  }
  const auto scaled = [&](int side) { return static_cast<int>(std::lround(side * scale)); };
  const int w = scaled(width), h = scaled(height);
  return fills_ && surface_ ? SDL_Rect{(surface_->w - w) / 2, (surface_->h - h) / 2, w, h}
                            : SDL_Rect{0, 0, w, h};
}

// Wayland's displays may have one and a half of them, or each its own number.
double DesktopWindow::pixelsOfUnit() const {
  int width = 0;
  SDL_GetWindowSize(window_, &width, nullptr);
  return surface_ && width > 0 ? double(surface_->w) / width : 1;
}

void DesktopWindow::holdMenu(const ShownWindow* menu) {
  if (!menu && !menu_) return;
  menu_ = menu ? std::optional(*menu) : std::nullopt;
  isLost_ = true;
}

void DesktopWindow::prepare() {
  if (!window_) return;
  SDL_Surface* const surface = machine_->pixels.get();
  if (surface != surface_) isLost_ = true;
  surface_ = surface;
  if (surface_ && isLost_) SDL_FillRect(surface_, nullptr, SDL_MapRGB(surface_->format, 0, 0, 0));
}

bool DesktopWindow::hasPlainPixels() const {
  const Uint32 format = surface_->format->format;
  return format == SDL_PIXELFORMAT_RGB888 || format == SDL_PIXELFORMAT_ARGB8888;
}

bool DesktopWindow::isCopiedAtOnce() const {
  const SDL_Rect picture = pictureInWindow();
  return hasPlainPixels() && picture.w == widthOf(shown_.place) * pixelsInPoint() &&
         picture.h == heightOf(shown_.place) * pixelsInPoint();
}

void DesktopWindow::copy(const std::vector<Rect>& drawn) {
  if (!surface_) return;
  if (!isCopiedAtOnce()) {
    const auto side = [](int points) {
      return static_cast<std::size_t>(points) * static_cast<std::size_t>(pixelsInPoint());
    };
    const std::size_t size = side(widthOf(shown_.place)) * side(heightOf(shown_.place));
    isLost_ ? picture_.assign(size, 0) : picture_.resize(size);
  }
  if (isLost_) {
    copyPart(shown_.pixels, shown_.place);
    copied_ = {{0, 0, surface_->w, surface_->h}};
  } else {
    for (const Rect& rect : drawn) copyPart(shown_.pixels, rect);
  }
  if (menu_ && !copied_.empty()) copyPart(menu_->pixels, menu_->place);
  isLost_ = false;
}

// Into the window, or into a picture that is fitted into it as a whole.
void DesktopWindow::copyPart(const char* source, const Rect& part) {
  const int scale = pixelsInPoint();
  const bool isAtOnce = isCopiedAtOnce();
  Rect all = shown_.place, seen = part;
  if (!SectRect(&part, &all, &seen) || !SectRect(&seen, &desktopArea(), &seen)) return;
  if (scale > 1) {
    // What is enlarged changes the pixels around it too.
    InsetRect(&seen, -1, -1);
    SectRect(&seen, &all, &seen);
    SectRect(&seen, &desktopArea(), &seen);
    seen = scaled(seen, scale);
    all = scaled(all, scale);
  }
  if (isAtOnce) {  // the user may have made the window smaller a moment ago
    seen.right = std::min(seen.right, cut(all.left + surface_->w));
    seen.bottom = std::min(seen.bottom, cut(all.top + surface_->h));
  }
  if (EmptyRect(&seen)) return;
  const int left = seen.left - all.left, top = seen.top - all.top;
  const auto rowLength = static_cast<std::size_t>(isAtOnce ? surface_->pitch / 4 : widthOf(all));
  std::uint32_t* const pixels = (isAtOnce ? static_cast<std::uint32_t*>(surface_->pixels) : picture_.data()) +
                                rowLength * static_cast<std::size_t>(top) + static_cast<std::size_t>(left);
  scale > 1 ? copyFinePixels(source, seen, shown_.place, pixels, rowLength)
            : copyShownPixels(source, seen, pixels, rowLength);
  copied_.push_back({left, top, widthOf(seen), heightOf(seen)});
}

void DesktopWindow::blitPicture() {
  const int width = widthOf(shown_.place) * pixelsInPoint(),
            height = heightOf(shown_.place) * pixelsInPoint();
  // SDL stretches smoothly only where both have the same bytes.
  const Uint32 format = hasPlainPixels() ? surface_->format->format : Uint32{SDL_PIXELFORMAT_RGB888};
  SDL_Surface* const picture =
      SDL_CreateRGBSurfaceWithFormatFrom(picture_.data(), width, height, 32, 4 * width, format);
  if (!picture) return;
  SDL_Rect place = pictureInWindow();
  if (SDL_SoftStretchLinear(picture, nullptr, surface_, &place) != 0)
    SDL_BlitScaled(picture, nullptr, surface_, &place);
  SDL_FreeSurface(picture);
  copied_ = {{0, 0, surface_->w, surface_->h}};
}

void DesktopWindow::show() {
  if (surface_ && !copied_.empty()) {
    if (!isCopiedAtOnce()) blitPicture();
    machine_->pixels.show(copied_);
    copied_.clear();
  }
  *shown_.isSeen = true;  // or never will be: there is no room for its pixels
}
