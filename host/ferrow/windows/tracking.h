// Following the mouse while its button is down.
#pragma once

#include <functional>

#include "host/types.h"

// Calls `step` with the mouse's global place at every tick until it answers false or the button is let go,
// and a last time then. Timers run meanwhile, so movies go on.
void followMouse(const std::function<bool(Point mouse)>& step);

// A rectangle drawn over the screens, which leaves their pixels as they were.
class DraggedRect {
 public:
  DraggedRect() = default;
  ~DraggedRect() { moveTo({}); }
  DraggedRect(const DraggedRect&) = delete;
  DraggedRect& operator=(const DraggedRect&) = delete;
  void moveTo(const Rect& rect);

 private:
  Rect rect_{};
};
