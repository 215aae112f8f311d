// Following the mouse while its button is down.
#pragma once

#include <functional>

#include "host/events.h"
#include "host/types.h"

// WaitMouseUp, which also tells the event that it takes out of the queue; a null event: there is none.
bool isMousePressed(EventRecord* up);

// Calls `step` with the mouse's global place at every tick until it answers false or the button is let go,
// and a last time with the place where that happened: the mouse may be elsewhere when a busy program hears of
// it. Timers run meanwhile, so movies go on.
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
