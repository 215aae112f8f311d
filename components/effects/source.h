// One of the images that an effect makes its picture of.
#pragma once

#include <cstdint>
#include <vector>

#include "effect.h"
#include "host/big.h"
#include "kinemo/sequence_sources.h"

// Its frames may build on each other: what decompresses them goes on from one to the next.
class Source {
 public:
  Source() = default;
  ~Source() { end(); }
  Source(const Source&) = delete;
  Source& operator=(const Source&) = delete;

  // Draws the frame that is there now in the picture's size. One that the picture shows already is passed over, or it
  // would build on itself. `sourcesSeed` changes when sources come or go.
  [[nodiscard]] OSErr read(const ImageSequenceDataSource& source, std::int16_t sourcesSeed, Frame* picture);

 private:
  [[nodiscard]] OSErr begin(ImageDescriptionHandle description, const Rect& size);
  void end();

  std::vector<Big<std::uint32_t>> pixels_;
  GWorldPtr world_ = nullptr;
  ICMSequence sequence_ = nullptr;
  std::int16_t sourcesSeed_ = 0;
  std::int32_t frameSeed_ = 0;  // 0: none is shown
};
