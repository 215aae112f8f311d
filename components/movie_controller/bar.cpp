/*
 * Draws the bar under a movie and carries out what the mouse does on it. look() turns the state of
 * the player into pixels and flags; the last such picture is kept, and follow() draws again only
 * when a new one differs. track() finds the part under the mouse and hands over to a loop that
 * runs until the button is let go. All places are derived from one rectangle, for drawing and for
 * the mouse alike. Any action of the player can replace the movie, so dragging compares it again
 * after each.
 */
#include "bar.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "host/clock.h"
#include "host/cut.h"
#include "host/events.h"
#include "host/fixed.h"
#include "host/grevel.h"
#include "host/memory.h"
#include "kinemo/arriving_movies.h"
#include "kinemo/interesting_times.h"
#include "kinemo/movie_sound.h"
#include "kinemo/movie_tasking.h"
#include "kinemo/movie_time.h"
#include "kinemo/movies.h"

namespace {

constexpr std::int16_t buttonWidth = 20, stepWidth = 14, volumeWidth = 34, margin = 6, knobWidth = 5;
constexpr int signHeight = 8;  // of triangles and all that stands beside them, in the middle of the bar
// Narrower bars have only the button and the way.
constexpr std::int16_t widthForAll = 200;
// A movie's volume has eight bits behind the point, so this is 1.0.
constexpr std::int16_t fullVolume = 0x100;
constexpr RGBColor ground{0xE800, 0xE800, 0xE800}, pressedGround{0xB800, 0xB800, 0xB800},
    line{0x8800, 0x8800, 0x8800}, ink{0x2800, 0x2800, 0x2800}, groove{0xD000, 0xD000, 0xD000},
    loadedGroove{0xA800, 0xA800, 0xA800}, playedGroove{0x6000, 0x6000, 0x6000},
    selected{0x3800, 0x7000, 0xD800};

// In a part from 0 to 16 the signs begin at row 4.
int signTop(const Rect& part) { return (part.top + part.bottom - signHeight) / 2; }

void fill(const Rect& rect, const RGBColor& color) {
  RGBForeColor(&color);
  PaintRect(&rect);
}

// Draws into the port and leaves it as it was.
class Drawing {
 public:
  // Pen, colour and clip belong to the port, so the surface's port has to be the current one
  // before they are read.
  explicit Drawing(const BarSurface& surface) {
    GetGWorld(&port_, &device_);
    SetGWorld(surface.port, nullptr);
    if (surface.clip) clip_.reset(reinterpret_cast<Handle>(NewRgn()));
    if (clip_) {
      GetClip(clip());
      // The intersection gets a region of its own, since the old clip must stay as it was for the
      // destructor. SetClip copies it, so it may go at the end of this block.
      const OwnedHandle both(reinterpret_cast<Handle>(NewRgn()));
      const auto limit = reinterpret_cast<RgnHandle>(both.operator Handle());
      SectRgn(clip(), surface.clip, limit);
      SetClip(limit);
    }
    GetForeColor(&color_);
    GetPenState(&pen_);
    ResetPen();
  }
  // The former port comes back last: until then, all that is restored goes to the surface's port.
  ~Drawing() {
    SetPenState(&pen_);
    RGBForeColor(&color_);
    if (clip_) SetClip(clip());
    SetGWorld(port_, device_);
  }
  Drawing(const Drawing&) = delete;
  Drawing& operator=(const Drawing&) = delete;

 private:
  RgnHandle clip() const { return reinterpret_cast<RgnHandle>(clip_.operator Handle()); }

  CGrafPtr port_ = nullptr;
  GDHandle device_ = nullptr;
  OwnedHandle clip_;
  RGBColor color_{};
  PenState pen_{};
};

// Calls `step` with the mouse until its button is let go, and a last time then. The movie plays on meanwhile.
template <typename Step>
void followMouse(const BarSurface& surface, Step step) {
  for (bool isDown = true; isDown;) {
    // The step comes after this question, so the place where the button was let go is followed
    // too.
    isDown = WaitMouseUp();
    step(surface.mouse());
    // Events are served here, so anything can happen to the movie between two steps.
    if (isDown) RunEventLoop(1.0 / 60);
  }
}

// How much of one colour is in another, from 0 to 1.
RGBColor mixed(const RGBColor& color, const RGBColor& other, double part) {
  // Half of 0x2800 in 0xE800 gives 0x8800.
  const auto mix = [&](int a, int b) { return static_cast<std::uint16_t>(a * part + b * (1 - part)); };
  return {mix(color.red, other.red), mix(color.green, other.green), mix(color.blue, other.blue)};
}

// A triangle from its upright side on, and `size` columns wide. Its slopes are smooth.
void drawTriangle(int top, int side, int size, bool pointsRight, const RGBColor& under) {
  // Each row of pixels is cut into eight thinner ones, and what they cover of a pixel is added up.
  constexpr int rows = signHeight, parts = 8;
  for (int row = 0; row < rows; ++row) {
    for (int i = 0; i < size; ++i) {
      double covered = 0;  // of this pixel
      for (int part = 0; part < parts; ++part) {
        // With size 8, the thin rows of the top row are 0.125 to 1.875 long. They cover 0.75 of
        // the first pixel and 0.25 of the second.
        const double height = row + (part + 0.5) / parts,
                     length = size * (1 - std::abs(2 * height / rows - 1));
        covered += std::clamp(length - i, 0.0, 1.0) / parts;
      }
      // To the left, `side` is the rightmost column that is drawn.
      const int column = pointsRight ? side + i : side - i;
      fill(rectOf(top + row, column, top + row + 1, column + 1), mixed(ink, under, covered));
    }
  }
}

}  // namespace

Point BarSurface::mouse() const {
  Point mouse{};
  // A client without a usable port gives the mouse by this function, and no port is touched.
  if (translate) {
    std::uint32_t which = inControllerBar;
    translate(translateMouse, &which, &mouse, translateData);
    return mouse;
  }
  // GetMouse answers in the coordinates of the current port, so the surface's has to be that
  // meanwhile.
  const Drawing use(*this);
  GetMouse(&mouse);
  return mouse;
}

// Parts that have no room get an empty rectangle, which isn't drawn and which no point lies in.
// Drawing and tracking rely on that instead of asking for the width again.
Rect Bar::partPlace(Part part) const {
  const int left = place_.left, right = place_.right;
  const bool hasAll = right - left >= widthForAll;
  const bool hasVolume = hasAll && player_.info() & controllerHasSound;
  // In a bar of 300 with sound this is 238: the way goes from 26 to 232, the steps begin at 238
  // and 252, the volume at 266.
  const int end = hasAll ? right - 2 * stepWidth - (hasVolume ? volumeWidth : margin) : right;
  switch (part) {
    case button:
      return rectOf(place_.top, left, place_.bottom, std::min(right, left + buttonWidth));
    case way: {
      const int start = left + buttonWidth + margin;
      // In a very narrow bar the way gets the width 0, not a negative one.
      return rectOf(place_.top, start, place_.bottom, std::max(start, end - margin));
    }
    case stepBack:
    case stepForward: {
      const int start = end + (part == stepForward ? stepWidth : 0);
      return hasAll ? rectOf(place_.top, start, place_.bottom, start + stepWidth) : Rect{};
    }
    case volume:
      return hasVolume ? rectOf(place_.top, right - volumeWidth, place_.bottom, right) : Rect{};
    default:
      return {};
  }
}

// Times become pixels here, so a change too small to be seen makes no difference between two
// looks.
Bar::Look Bar::look() const {
  Look now;
  now.pressed = pressed_;
  Movie movie = player_.movie();
  if (!movie) return now;
  const Rect all = partPlace(way);
  const std::int64_t duration = GetMovieDuration(movie);
  const auto placeOf = [&](std::int64_t time, int room) {
    // The product needs 64 bits. With a duration of 120 and room for 200 pixels, time 30 is at 50;
    // a movie without duration has everything at 0.
    return static_cast<std::int16_t>(duration > 0 ? std::clamp<std::int64_t>(time * room / duration, 0, room)
                                                  : 0);
  };
  now.isPlaying = player_.rate() != 0;
  // While the mouse drags, the knob stands where it is, even if the film shows an earlier picture.
  // The knob's width is taken off the room, so that it ends inside the way.
  now.knob =
      placeOf(dragged_.value_or(GetMovieTime(movie, nullptr)), std::max(all.right - all.left - knobWidth, 0));
  TimeValue start = 0, length = 0, loaded = 0;
  GetMovieSelection(movie, &start, &length);
  if (player_.canBeEdited && length > 0) {
    const int room = std::max(all.right - all.left, 0);
    now.selectionStart = placeOf(start, room);
    now.selectionEnd = placeOf(std::int64_t{start} + length, room);
  }
  // If this can't be told, the whole film counts as loaded.
  if (GetMaxLoadedTimeInMovie(movie, &loaded) != noErr) loaded = static_cast<TimeValue>(duration);
  now.loaded = placeOf(loaded, std::max(all.right - all.left, 0));
  now.hasSound = player_.info() & controllerHasSound;
  // A negative volume, as of a muted movie, looks like silence.
  now.volume = std::clamp<std::int16_t>(GetMovieVolume(movie), 0, fullVolume);
  return now;
}

// The button has two bars while the movie plays, a triangle while it stands.
void Bar::drawButton(Part part) const {
  const Rect area = partPlace(part);
  if (EmptyRect(&area)) return;
  // The triangle needs this colour too, to mix its edges with.
  const RGBColor& under = drawn_.pressed == part ? pressedGround : ground;
  fill(area, under);
  const int top = signTop(area), bottom = top + signHeight;
  if (part == button && drawn_.isPlaying) {
    for (const int h : {7, 11}) fill(rectOf(top, area.left + h, bottom, area.left + h + 2), ink);
    return;
  }
  if (part == button) {
    drawTriangle(top, area.left + 7, 8, true, under);
  } else if (part == stepForward) {
    drawTriangle(top, area.left + 5, 6, true, under);
    fill(rectOf(top, area.left + 3, bottom, area.left + 4), ink);
  } else {
    drawTriangle(top, area.right - 6, 6, false, under);
    fill(rectOf(top, area.right - 4, bottom, area.right - 3), ink);
  }
}

void Bar::drawWay() const {
  const Rect all = partPlace(way);
  if (all.right - all.left < knobWidth) return;  // the film is very small
  const int middle = (all.top + all.bottom) / 2;
  // Each layer covers part of the one before: groove, loaded, played, selection and at last the
  // knob.
  fill(rectOf(middle - 2, all.left, middle + 2, all.right), groove);
  fill(rectOf(middle - 2, all.left, middle + 2, all.left + drawn_.loaded), loadedGroove);
  fill(rectOf(middle - 2, all.left, middle + 2, all.left + drawn_.knob), playedGroove);
  if (drawn_.selectionEnd > 0) {
    // Even the shortest selection is one pixel wide.
    const int end = std::max<int>(drawn_.selectionEnd, drawn_.selectionStart + 1);
    fill(rectOf(middle - 2, all.left + drawn_.selectionStart, middle + 2, all.left + end), selected);
  }
  const int knob = all.left + drawn_.knob;
  fill(rectOf(all.top + 3, knob, all.bottom - 3, knob + knobWidth), ink);
  const Rect loudness = partPlace(volume);
  if (EmptyRect(&loudness)) return;
  // Columns that rise, dark up to the volume.
  constexpr int columns = signHeight;
  const int bottom = signTop(loudness) + signHeight;
  for (int i = 0; i < columns; ++i) {
    const int left = loudness.left + 5 + i * 3;
    // At half volume, 0x80, the first four of the eight columns are dark. At 0 none is.
    fill(rectOf(bottom - 1 - i, left, bottom, left + 2),
         drawn_.volume * columns > i * fullVolume ? ink : groove);
  }
}

void Bar::drawAt(const BarSurface& surface, Point corner) {
  if (!surface.port || EmptyRect(&place_)) return;
  const Drawing use(surface);
  const Rect place = place_;
  // All parts are placed from place_, so moving it moves the whole drawing. It has to be put back
  // at the end, or the mouse would be looked for in the wrong place.
  OffsetRect(&place_, static_cast<std::int16_t>(corner.h - place.left),
             static_cast<std::int16_t>(corner.v - place.top));
  // The functions below read only this, so the picture is of one moment, and follow() compares
  // with what is really there.
  drawn_ = look();
  fill(place_, ground);
  drawWay();
  for (const Part part : {button, stepBack, stepForward}) drawButton(part);
  RGBForeColor(&line);
  FrameRect(&place_);
  if (place_.right - place_.left > buttonWidth) {
    MoveTo(static_cast<std::int16_t>(place_.left + buttonWidth), place_.top);
    LineTo(static_cast<std::int16_t>(place_.left + buttonWidth),
           static_cast<std::int16_t>(place_.bottom - 1));
  }
  place_ = place;
}

void Bar::draw(const BarSurface& surface) {
  if (EmptyRect(&place_)) return;
  if (surface.needsDisplay) {
    // Nothing is drawn yet, but the look counts as drawn, so that follow() doesn't ask again for
    // the same change. The client's later call of drawAt takes a fresh look.
    drawn_ = look();
    surface.needsDisplay(0, 0, static_cast<float>(place_.right - place_.left),
                         static_cast<float>(place_.bottom - place_.top), surface.needsDisplayData, true);
  } else {
    drawAt(surface, {place_.top, place_.left});
  }
}

void Bar::follow(const BarSurface& surface) {
  if (!(look() == drawn_)) draw(surface);
}

void Bar::press(const BarSurface& surface, Part part) {
  followMouse(surface, [&](Point mouse) {
    const Rect area = partPlace(part);
    // The part comes up when the mouse leaves it and goes down again when it returns.
    pressed_ = PtInRect(mouse, &area) ? part : partCount;
    follow(surface);
  });
  // Only a button that was let go over its own part acts. It is up before the action, so whatever
  // is drawn meanwhile shows it so.
  if (std::exchange(pressed_, partCount) == part) {
    if (part == button) {
      player_.toggle();
    } else {
      player_.act(controllerStep, part == stepForward ? 1 : -1);
    }
  }
  follow(surface);
}

TimeValue Bar::timeAt(Point mouse) const {
  const Rect all = partPlace(way);
  // At least 1, as it is divided by below.
  const int room = std::max(all.right - all.left - knobWidth, 1);
  // Half the knob's width is taken off, so that its middle comes under the mouse.
  const int place = std::clamp(mouse.h - all.left - knobWidth / 2, 0, room);
  return static_cast<TimeValue>(std::int64_t{GetMovieDuration(player_.movie())} * place / room);
}

// Where the film has a picture that needs no others before it; the time itself where its own needs none.
TimeValue Bar::nearestShownTime(TimeValue time) const {
  // Looks backwards from the time, which itself counts too. If there is none, the result stays -1.
  const auto before = [&](std::int16_t what) {
    constexpr OSType visual = 'eyes';
    TimeValue found = -1;
    GetMovieNextInterestingTime(player_.movie(), static_cast<std::int16_t>(what | nextTimeEdgeOK), 1, &visual,
                                time, -fixedOne, &found, nullptr);
    return found;
  };
  const TimeValue key = before(nextTimeSyncSample);
  // With a picture every 10 and full ones at 0 and 100, time 47 gives 0, because its picture
  // starts at 40. Time 104 stays, since its picture is the full one at 100.
  return key < 0 || key == before(nextTimeMediaSample) ? time : key;
}

// The film shows the time under the mouse, and while that moves only what can be shown at once. What was
// selected before is so no more in a film that can be edited.
void Bar::drag(const BarSurface& surface, Point start, bool selects) {
  Movie movie = player_.movie();
  if (!movie) return;
  const Fixed rate = player_.rate();
  if (rate != 0) player_.act(controllerPlay, 0);
  // Stopping the movie can already have replaced it.
  if (player_.movie() != movie) return;
  const TimeValue first = timeAt(start);
  // One column beside the start, so that the first step counts as a movement and a mere click
  // moves the film too.
  Point last{start.v, static_cast<std::int16_t>(start.h - 1)};
  std::uint32_t movedAt = 0;  // ticks
  bool isExact = true;
  const auto show = [&](TimeValue now) {
    TimeRecord time{};
    time.value = now;
    time.scale = GetMovieTimeScale(movie);
    // False while an earlier picture stands in for the time under the mouse.
    isExact = now == *dragged_;
    player_.act(controllerGoToTime, &time);
    if (player_.movie() == movie) player_.serveMovie();
    follow(surface);
  };
  followMouse(surface, [&](Point mouse) {
    constexpr std::uint32_t rest = 6;
    if (player_.movie() != movie) return;
    if (mouse.h == last.h) {
      // Once the mouse has rested for 6 ticks, a tenth of a second, there is time for the exact
      // picture.
      if (!isExact && TickCount() - movedAt >= rest) show(*dragged_);
      return;
    }
    last = mouse;
    movedAt = TickCount();
    dragged_ = timeAt(mouse);
    // Without `selects` both ends are the same, which leaves an empty selection.
    if (player_.canBeEdited) player_.selectBetween(selects ? first : *dragged_, *dragged_);
    if (player_.movie() != movie) return;
    // The knob moves before the picture, which can take longer.
    follow(surface);
    show(nearestShownTime(*dragged_));
  });
  // The button may have been let go before the mouse had rested long enough.
  if (!isExact && player_.movie() == movie) show(*dragged_);
  // From here on the knob follows the movie's own time again.
  dragged_.reset();
  if (rate != 0 && player_.movie() == movie) player_.act(controllerPlay, rate);
}

void Bar::dragVolume(const BarSurface& surface, Point start) {
  const auto set = [&](Point mouse) {
    const Rect area = partPlace(volume);
    // The columns without the space beside them, 24 pixels. A mouse 12 pixels into them sets 128,
    // half the volume.
    const int room = volumeWidth - 2 * 5;
    player_.act(controllerSetVolume, std::clamp(mouse.h - area.left - 5, 0, room) * fullVolume / room);
    follow(surface);
  };
  set(start);
  followMouse(surface, set);
}

// What is neither a button nor the volume moves the film, even in the margins beside the way,
// where timeAt limits the place.
void Bar::track(const BarSurface& surface, Point start, bool selects) {
  for (const Part part : {button, stepBack, stepForward}) {
    const Rect area = partPlace(part);
    if (PtInRect(start, &area)) return press(surface, part);
  }
  const Rect loudness = partPlace(volume);
  if (PtInRect(start, &loudness)) {
    dragVolume(surface, start);
  } else {
    drag(surface, start, selects);
  }
}
