#include "bar.h"

#include <algorithm>
#include <utility>

#include "host/events.h"
#include "host/grevel.h"
#include "kinemo/movie_tasking.h"
#include "kinemo/movie_time.h"
#include "kinemo/movies.h"

namespace {

constexpr std::int16_t buttonWidth = 20, margin = 6, knobWidth = 5;
constexpr RGBColor ground{0xE800, 0xE800, 0xE800}, pressedGround{0xB800, 0xB800, 0xB800},
    line{0x8800, 0x8800, 0x8800}, ink{0x2800, 0x2800, 0x2800}, groove{0xC000, 0xC000, 0xC000};

void fill(const Rect& rect, const RGBColor& color) {
  RGBForeColor(&color);
  PaintRect(&rect);
}

// Draws into the port and leaves it as it was.
class Drawing {
 public:
  explicit Drawing(CGrafPtr port) {
    GetGWorld(&port_, &device_);
    SetGWorld(port, nullptr);
    GetForeColor(&color_);
    GetPenState(&pen_);
    ResetPen();
  }
  ~Drawing() {
    SetPenState(&pen_);
    RGBForeColor(&color_);
    SetGWorld(port_, device_);
  }
  Drawing(const Drawing&) = delete;
  Drawing& operator=(const Drawing&) = delete;

 private:
  CGrafPtr port_ = nullptr;
  GDHandle device_ = nullptr;
  RGBColor color_{};
  PenState pen_{};
};

// Calls `step` with the mouse in the port until its button is let go, and a last time then. The movie plays
// on meanwhile.
template <typename Step>
void followMouse(CGrafPtr port, Step step) {
  Point mouse{};
  for (bool isDown = true; isDown;) {
    isDown = WaitMouseUp();
    {
      const Drawing use(port);
      GetMouse(&mouse);
    }
    step(mouse);
    if (isDown) RunEventLoop(1.0 / 60);
  }
}

}  // namespace

Rect Bar::button() const {
  return {place_.top, place_.left, place_.bottom,
          std::min<std::int16_t>(place_.right, place_.left + buttonWidth)};
}
Rect Bar::way() const {
  const auto left = static_cast<std::int16_t>(place_.left + buttonWidth + margin);
  return {place_.top, left, place_.bottom, std::max<std::int16_t>(left, place_.right - margin)};
}

Bar::Look Bar::look() const {
  Movie movie = player_.movie();
  const Rect all = way();
  const std::int64_t duration = movie ? GetMovieDuration(movie) : 0;
  const std::int64_t time = movie ? GetMovieTime(movie, nullptr) : 0;
  const int room = std::max(all.right - all.left - knobWidth, 0);
  const auto knob = duration > 0 ? std::clamp<std::int64_t>(time * room / duration, 0, room) : 0;
  return {movie && GetMovieRate(movie) != 0, isPressed_, static_cast<std::int16_t>(all.left + knob)};
}

// Two bars while the movie plays, a triangle while it stands.
void Bar::drawSymbol() const {
  const Rect area = button();
  const auto top = static_cast<std::int16_t>(area.top + 4), left = static_cast<std::int16_t>(area.left + 7);
  if (drawn_.isPlaying) {
    for (const int h : {0, 4}) {
      fill({top, static_cast<std::int16_t>(left + h), static_cast<std::int16_t>(top + 8),
            static_cast<std::int16_t>(left + h + 2)},
           ink);
    }
    return;
  }
  RGBForeColor(&ink);
  for (std::int16_t h = 0; h < 7; ++h) {
    MoveTo(static_cast<std::int16_t>(left + h), static_cast<std::int16_t>(top + h / 2 + h % 2));
    LineBy(0, static_cast<std::int16_t>(7 - 2 * (h / 2 + h % 2)));
  }
}

void Bar::draw(CGrafPtr port) {
  if (!port || EmptyRect(&place_)) return;
  const Drawing use(port);
  drawn_ = look();
  fill(place_, ground);
  if (drawn_.isPressed) fill(button(), pressedGround);
  drawSymbol();
  const Rect all = way();
  const auto middle = static_cast<std::int16_t>((all.top + all.bottom) / 2);
  fill({static_cast<std::int16_t>(middle - 2), all.left, static_cast<std::int16_t>(middle + 2), all.right},
       groove);
  fill({static_cast<std::int16_t>(all.top + 3), drawn_.knob, static_cast<std::int16_t>(all.bottom - 3),
        static_cast<std::int16_t>(drawn_.knob + knobWidth)},
       ink);
  RGBForeColor(&line);
  FrameRect(&place_);
  MoveTo(static_cast<std::int16_t>(place_.left + buttonWidth), place_.top);
  LineTo(static_cast<std::int16_t>(place_.left + buttonWidth), static_cast<std::int16_t>(place_.bottom - 1));
}

void Bar::follow(CGrafPtr port) {
  if (!(look() == drawn_)) draw(port);
}

void Bar::press(CGrafPtr port) {
  followMouse(port, [&](Point mouse) {
    const Rect area = button();
    isPressed_ = PtInRect(mouse, &area);
    follow(port);
  });
  if (std::exchange(isPressed_, false)) player_.toggle();
  follow(port);
}

void Bar::drag(CGrafPtr port, Point start) {
  Movie movie = player_.movie();
  if (!movie) return;
  const Fixed rate = GetMovieRate(movie);
  if (rate != 0) player_.act(controllerPlay, 0);
  Point last{start.v, static_cast<std::int16_t>(start.h - 1)};
  followMouse(port, [&](Point mouse) {
    if (mouse.h == last.h || player_.movie() != movie) return;
    last = mouse;
    const Rect all = way();
    const int room = std::max(all.right - all.left - knobWidth, 1);
    const int place = std::clamp(mouse.h - all.left - knobWidth / 2, 0, room);
    TimeRecord time{};
    time.value = std::int64_t{GetMovieDuration(movie)} * place / room;
    time.scale = GetMovieTimeScale(movie);
    player_.act(controllerGoToTime, &time);
    MoviesTask(movie, 0);
    follow(port);
  });
  if (rate != 0 && player_.movie() == movie) player_.act(controllerPlay, rate);
}

void Bar::track(CGrafPtr port, Point start) {
  const Rect area = button();
  if (PtInRect(start, &area)) {
    press(port);
  } else {
    drag(port, start);
  }
}
