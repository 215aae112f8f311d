// The bar under a movie: a button that plays and pauses, and where in the movie it stands.
#pragma once

#include "host/windows.h"
#include "player.h"

class Bar {
 public:
  static constexpr std::int16_t height = 16;

  explicit Bar(Player& player) : player_(player) {}

  // In the coordinates of the port. Empty: there is none to see.
  const Rect& place() const { return place_; }
  void setPlace(const Rect& place) { place_ = place; }

  void draw(CGrafPtr port);
  // Draws only when the movie stands elsewhere by now, or has begun or ended to play.
  void follow(CGrafPtr port);

  // From a press in the bar until the button is let go.
  void track(CGrafPtr port, Point start);

 private:
  struct Look {
    bool isPlaying = false, isPressed = false;
    std::int16_t knob = 0;
    bool operator==(const Look&) const = default;
  };
  Look look() const;
  Rect button() const;
  Rect way() const;
  void drawSymbol() const;
  void press(CGrafPtr port);
  void drag(CGrafPtr port, Point start);

  Player& player_;
  Rect place_{};
  Look drawn_;
  bool isPressed_ = false;
};
