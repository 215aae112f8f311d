// Drawing on the screens while windows move and displays change their mode; and what of the main screen has
// changed since it was last shown.
#pragma once

#include <vector>

#include "host/grevel/devices.h"
#include "host/grevel/spans.h"

// While a thread uses the screens, the places of all ports on them, their visible regions and the screens'
// pixels stay as they are. Any number of threads may do so at once, and nest it.
void beginScreenUse();
void endScreenUse();
struct ScreenUse {
  ScreenUse() { beginScreenUse(); }
  ~ScreenUse() { endScreenUse(); }
  ScreenUse(const ScreenUse&) = delete;
  ScreenUse& operator=(const ScreenUse&) = delete;
};

// For who changes them: no other thread uses the screens meanwhile. Foreign code must not run inside. One
// that keeps them too long, because it never ended its use, does not stop the windows: nobody waits for more
// than a second.
class ScreenChange {
 public:
  ScreenChange();
  ~ScreenChange();
  ScreenChange(const ScreenChange&) = delete;
  ScreenChange& operator=(const ScreenChange&) = delete;
};

// Somebody has drawn into a global rectangle.
void noteDrawing(const Rect& global);
void noteDrawing(CGrafPtr port, const Rect& local);  // nothing for a port that is not on the screen

// The rectangles of the main screen in which somebody has drawn since the last call, in order, without
// overlaps. They may be larger than what was drawn. For one reader, which waits for nobody.
void takeDrawnRects(std::vector<Rect>& rects);
