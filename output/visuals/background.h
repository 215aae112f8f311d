// What is seen in a movie's box where there are no tracks.
#pragma once

#include "host/grevel/owned_rgn.h"
#include "kinemo/visual_units.h"
#include "movie/records.h"

struct MovieBackground {
  bool needsDrawing = true;
  bool isChosen = false;  // `color` was set by the client, and goes with the movie from port to port
  ARGBColor color{0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF};
  // Over it, in the movie's box only, and only with `drawsBox`.
  ARGBColor boxColor{};
  bool drawsBox = false;
  bool wasOpaque = true;   // as listeners know it
  OwnedRgn displayBounds;  // what the tracks covered when it was drawn last
};

bool isBoxOpaque(Movie movie);
// Whether the tracks cover all of the movie's box.
bool fillsBox(Movie movie);
// The movie's port erases in that colour from now on.
void setPortBackground(Movie movie, const ARGBColor& color);
void redrawBoxBackground(Movie movie);
