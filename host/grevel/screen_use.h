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

// What the screens show has changed: pixels, windows or the cursor.
void noteChange();
// For the one who shows it: forget the changes, look at everything, then sleep. The procedure is called once,
// at the next change, on the thread that makes it. False: there has been one meanwhile, so look again.
void forgetChanges();
bool sleepsUntilChange(void (*wake)());

// Somebody has drawn into a global rectangle.
void noteDrawing(const Rect& global);
void noteDrawing(const BitMap& record, const Rect& local);  // nothing for pixels that are not on the screen

// Whether somebody has drawn on the main screen past all windows that have pixels of their own.
bool isScreenItselfDrawn();
void forgetScreenItself();

// The rectangles of the main screen in which somebody has drawn since the last call, in order, without
// overlaps. They may be larger than what was drawn. For one reader, which waits for nobody.
void takeDrawnRects(std::vector<Rect>& rects);

// Copies a part of the main screen, or of a window's own pixels, as numbers 0xAARRGGBB. `rowLength` counts
// those of a row of `out`. False when the screen has another size by now.
bool copyShownPixels(const char* pixels, const Rect& part, std::uint32_t* out, std::size_t rowLength);
// The same for a display that has several pixels in a point: `part` counts those, and `all` is the whole picture, in
// points, beyond which nothing is seen.
bool copyFinePixels(const char* pixels, const Rect& part, const Rect& all, std::uint32_t* out,
                    std::size_t rowLength);
