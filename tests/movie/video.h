// Tracks of the video handler, whose pictures have one colour for each moment, and what the screen shows.
#pragma once

#include <string>
#include <vector>

#include "host/memory.h"
#include "kinemo/kinemo.h"
#include "tests/movie/pictures.h"

// A media whose data lie in memory, or wherever the reference says.
class MemoryTrack {
 public:
  MemoryTrack(Movie movie, OSType type, const Rect& rect, std::int16_t layer = 0, Handle dataRef = nullptr,
              OSType dataRefType = 0);
  operator Track() const { return track; }
  // One more sample, and the edit that plays it.
  void add(Handle description, const std::string& data, TimeValue duration) const;
  // The same with a picture of one pixel of each colour, side by side.
  void add(const std::vector<RGBColor>& colors, TimeValue duration) const;

  Track track;
  Media media;

 private:
  OwnedHandle data_;
};

constexpr RGBColor black{}, white{0xFFFF, 0xFFFF, 0xFFFF}, red{0xFFFF, 0, 0}, green{0, 0xFFFF, 0},
    blue{0, 0, 0xFFFF};

// What is seen at the port's corner.
RGBColor pixel(CGrafPtr port);
// The screen where the port is, a letter for each pixel: r, g, b, k for black, '.' for white, '?' for others.
std::string screen(CGrafPtr port, int width, int height);
