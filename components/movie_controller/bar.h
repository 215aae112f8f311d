// The bar under a movie: a button that plays and pauses, where in the movie it stands and how much of it is
// there, and on wide bars steps and the volume.
#pragma once

#include <array>
#include <optional>

#include "host/windows.h"
#include "kinemo/controller_views.h"
#include "player.h"

// Where the bar is seen: in a port, or in a view that has it drawn.
struct BarSurface {
  CGrafPtr port = nullptr;
  RgnHandle clip = nullptr;  // in the port; NULL: no limit
  ControllerNeedsDisplayProcedure needsDisplay = nullptr;
  Word needsDisplayData;
  ControllerTranslationProcedure translate = nullptr;
  Word translateData;

  // In the coordinates of the bar's place.
  Point mouse() const;
};

class Bar {
 public:
  explicit Bar(Player& player) : player_(player) {}

  // In the coordinates of the port or view. Empty: there is none to see.
  const Rect& place() const { return place_; }
  void setPlace(const Rect& place) { place_ = place; }

  void draw(const BarSurface& surface);
  // Draws only when something looks different by now.
  void follow(const BarSurface& surface);
  // Draws it with its corner there.
  void drawAt(const BarSurface& surface, Point corner);

  // From a press in the bar until the button is let go. On the way it selects, or moves the film's time.
  void track(const BarSurface& surface, Point start, bool selects);

 private:
  enum Part { button, way, stepBack, stepForward, volume, partCount };
  struct Look {
    bool isPlaying = false, hasSound = false;
    Part pressed = partCount;
    std::int16_t knob = 0, loaded = 0, volume = 0;
    std::int16_t selectionStart = 0, selectionEnd = 0;  // on the way
    bool operator==(const Look&) const = default;
  };
  Look look() const;
  Rect partPlace(Part part) const;
  void drawButton(Part part) const;
  void drawWay() const;
  void press(const BarSurface& surface, Part part);
  void drag(const BarSurface& surface, Point start, bool selects);
  TimeValue timeAt(Point mouse) const;
  TimeValue nearestShownTime(TimeValue time) const;
  void dragVolume(const BarSurface& surface, Point start);

  Player& player_;
  Rect place_{};
  Look drawn_;
  Part pressed_ = partCount;
  std::optional<TimeValue> dragged_;  // the time under the mouse
};
