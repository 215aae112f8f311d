// Every public call that draws, for tests of where its picture arrives.
#pragma once

#include <vector>

#include "host/grevel.h"

// The port that they draw into has this size, and is the current one, black on white.
constexpr Rect canvas{0, 0, 100, 200};

struct WayToDraw {
  const char* name;
  Rect drawn;
  void (*draw)(CGrafPtr port);
};
const std::vector<WayToDraw>& waysToDraw();

// The pictures that they draw. They must be there meanwhile.
class ThingsToDraw {
 public:
  ThingsToDraw();
  ~ThingsToDraw();
  ThingsToDraw(const ThingsToDraw&) = delete;
  ThingsToDraw& operator=(const ThingsToDraw&) = delete;
};
