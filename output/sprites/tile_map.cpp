/*
 * Holds one word per row of tiles, with the highest bit for the first column, and turns pixel
 * rectangles into column and row masks that set or test those words. divide comes first, because
 * the tile side it settles on scales each later box.
 */
#include "output/sprites/tile_map.h"

#include <algorithm>

#include "host/grevel/geometry.h"

namespace {

// A run of ones counted from the highest bit: bits(1, 2) is 0x60000000.
constexpr std::uint32_t bits(int first, int last) { return (~0u >> first) & (~0u << (31 - last)); }

}  // namespace

void TileMap::divide(int width, int height) {
  width_ = static_cast<std::int16_t>(std::clamp(width, 0, 0x7FFF));
  height_ = static_cast<std::int16_t>(std::clamp(height, 0, 0x7FFF));
  // Tiles start at 16 pixels and double until 32 of them span the longer side: 640 by 480 gets
  // 32-pixel tiles, 20 by 15.
  shift_ = 4;
  while (side() * 32 < std::max(width_, height_)) ++shift_;
  clear();
}

TileMap::Box TileMap::box(const Rect& rect) const {
  const Rect all{0, 0, height_, width_};
  Rect part;
  if (!SectRect(&rect, &all, &part)) return {};
  // Right and bottom are exclusive, hence the minus one: with 16-pixel tiles, 16 to 32 touches
  // column 1 alone.
  return {bits(part.left >> shift_, (part.right - 1) >> shift_),
          bits(part.top >> shift_, (part.bottom - 1) >> shift_)};
}

bool TileMap::mark(const Box& box) {
  bool isNew = false;
  for (int row = 0; row < 32; ++row) {
    if (!(box.rows & bits(row, row))) continue;
    isNew |= (box.columns & ~marks_[row]) != 0;
    marks_[row] = marks_[row] | box.columns;
  }
  return isNew;
}

void TileMap::mark(const TileMap& other) {
  for (std::size_t row = 0; row < marks_.size(); ++row) marks_[row] = marks_[row] | other.marks_[row];
}

bool TileMap::isMarked() const {
  return std::any_of(marks_.begin(), marks_.end(), [](std::uint32_t row) { return row != 0; });
}

bool TileMap::isMarked(const Box& box) const {
  for (int row = 0; row < 32; ++row) {
    if (box.rows & bits(row, row) && marks_[row] & box.columns) return true;
  }
  return false;
}
