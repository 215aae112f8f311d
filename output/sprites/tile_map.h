// Which parts of a picture have changed. It is divided into square tiles, at most 32 by 32, so that a change
// costs a few operations on words.
#pragma once

#include <array>

#include "host/types.h"

class TileMap {
 public:
  // The columns and rows that a rectangle touches: bits, the highest for the first.
  struct Box {
    std::uint32_t columns = 0, rows = 0;
  };

  // A new, clean map.
  void divide(int width, int height);
  int side() const { return 1 << shift_; }
  int rows() const { return (height_ + side() - 1) >> shift_; }

  // Rectangles count from the picture's corner. What lies beside it touches nothing.
  Box box(const Rect& rect) const;
  // Answers whether one of them was not marked yet.
  bool mark(const Box& box);
  void mark(const TileMap& other);  // of a picture of the same size
  void markAll() { mark(box({0, 0, height_, width_})); }
  void clear() { marks_ = {}; }
  bool isMarked() const;
  bool isMarked(const Box& box) const;

  // A word for each row of tiles, for the codec that draws them.
  using Marks = std::array<Big<std::uint32_t>, 32>;
  const Marks& marks() const { return marks_; }

 private:
  std::int16_t width_ = 0, height_ = 0;
  int shift_ = 4;
  Marks marks_{};
};
