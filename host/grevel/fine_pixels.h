// Where a point of the program's has several pixels of the display, a window has fine pixels besides its own, which
// are one to a point. Grevel draws into both. Codecs and programs may change the window's own at any time: where
// those are no longer what they were when the fine ones were drawn, they are shown, enlarged. Worlds in which pictures
// for windows are put together can have some as well (fine_worlds.h).
#pragma once

#include "host/grevel/spans.h"
#include "host/grevel/surface.h"

// Coordinates are so many times larger there. They may not fit.
bool fitsScaled(const Rect& rect, int scale);
Rect scaled(const Rect& rect, int scale);
void enlarge(SpanList& list, int scale);

// Those of a record; none where it is no window's, or where a point is a pixel.
struct FineSurfaces {
  explicit FineSurfaces(const BitMap* record);
  int scale = 1;
  Surface own, drawn;  // what the window has, and what it had when the fine ones were drawn
  Surface fine;

 private:
  void findInWorld(int perPoint);
};

// One drawing. Make it before the window's own pixels change; when it ends, both have to be drawn.
class FinePixels {
 public:
  FinePixels(const BitMap* record, const SpanList& area);
  ~FinePixels();
  FinePixels(const FinePixels&) = delete;
  FinePixels& operator=(const FinePixels&) = delete;
  explicit operator bool() const { return !area.empty(); }

  int scale() const { return all_.scale; }
  const Surface& surface() const { return all_.fine; }
  // What was to be drawn has no place in these coordinates.
  void giveUp() { isGivenUp_ = true; }

  SpanList area;

 private:
  const FineSurfaces all_;
  SpanList ownArea_;
  bool isGivenUp_ = false;
};
