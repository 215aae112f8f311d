// The pixels of a source in the size of a destination, row by row.
#pragma once

#include <vector>

#include "host/grevel/surface.h"

class ScaledRows {
 public:
  // `from` of the source becomes `to`; of that the columns of `wanted` are read, which reachable() has cut.
  // With `average` each pixel is the mean of all that it covers, where the copy shrinks; else it is the one
  // at its middle.
  ScaledRows(const Surface& source, const Rect& from, const Rect& to, const Rect& wanted, bool average);

  void read(int v, Pixel* out);
  bool averages() const { return average_; }

  // The part of `to` whose pixels lie within the source.
  static Rect reachable(const Rect& source, const Rect& from, const Rect& to);

 private:
  // What one pixel of the destination covers: source pixels from `first` on, with shares of 256.
  struct Cover {
    int first, count;
    std::size_t shares;  // where they begin in `shares_`
  };
  Cover cover(int at, int from, int fromEnd, int to, int toEnd, int low, int high);
  void readNearest(int v, Pixel* out);
  void readAverage(int v, Pixel* out);
  void readBoxes(int v, Pixel* out);
  const Pixel* sourceRow(int v);

  const Surface& source_;
  const Palette palette_;
  Rect from_, to_, wanted_;
  bool average_;
  int step_ = 0;              // from one wanted pixel to the next, when that is always the same
  std::vector<int> columns_;  // else the place of each
  std::vector<Cover> covers_;
  std::vector<std::uint32_t> shares_;
  int firstColumn_ = 0, columnCount_ = 0;  // what is needed of a source row
  std::vector<Pixel> row_;
  std::vector<std::uint64_t> sums_;
  int boxWidth_ = 0, boxHeight_ = 0;  // when each pixel covers as many whole ones, else 0
};
