// An image that others are drawn onto: in 8 bits for each colour, as a port does it, or in 16.
#pragma once

#include <memory>

#include "layout.h"

class Composition {
 public:
  Composition() = default;
  Composition(const Composition&) = delete;
  Composition& operator=(const Composition&) = delete;
  virtual ~Composition() = default;

  // Fills the image with the colours behind the tracks.
  [[nodiscard]] virtual OSErr begin(VIPixelBufferRef onto, const Layout& layout) = 0;
  // The port of the place is the composition's own.
  [[nodiscard]] virtual OSErr add(VIPixelBufferRef image, Placement place) = 0;
  virtual void finish() {}
};

std::shared_ptr<Composition> newDeepComposition();

// The alpha values of a mask: black where all of it counts.
[[nodiscard]] OSErr openMatte(VIPixelBufferRef mask, Picture* matte);
