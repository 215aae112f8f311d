// Draws the marked tiles of one picture into another.
#pragma once

#include "host/memory.h"
#include "kinemo/sequence_sources.h"
#include "output/sprites/tile_map.h"

// How a frame comes to its place.
enum TileFrameFlags : std::uint16_t {
  tilesThroughBuffer = 0x1,
  tilesAsUsual = 0x20,
  tilesAfterBuffer = 0x400,  // the first frames after one that went through a buffer
};

class TileSequence {
 public:
  TileSequence() = default;
  ~TileSequence() { CDSequenceEnd(sequence_); }
  TileSequence(const TileSequence&) = delete;
  TileSequence& operator=(const TileSequence&) = delete;

  // From the size and the pixels of one port to the corner of another. The map must stay where it is.
  [[nodiscard]] OSErr begin(CGrafPtr from, CGrafPtr to, const TileMap& tiles);
  // Either the pixels of such a port, or one colour for all tiles.
  [[nodiscard]] OSErr draw(CGrafPtr from, std::uint16_t flags, std::uint16_t* answers);
  [[nodiscard]] OSErr fill(const RGBColor& color, std::uint16_t* answers);

  ICMSequence get() const { return sequence_; }  // NULL before it has begun

 private:
  [[nodiscard]] OSErr addSources(const TileMap& tiles);
  [[nodiscard]] OSErr drawFrame(const void* data, std::int32_t size, std::uint16_t flags,
                                std::uint16_t* answers);

  ICMSequence sequence_ = nullptr;
  ImageSequenceDataSource* mask_ = nullptr;
  OwnedHandle tileForm_, alphaForm_;
};
