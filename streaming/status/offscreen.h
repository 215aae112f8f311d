// A world in which the wait movie and the texts are put together before they are seen.
#pragma once

#include "host/grevel.h"
#include "host/grevel/owned_rgn.h"

class OffscreenCompositor {
 public:
  OffscreenCompositor(CGrafPtr destination, GDHandle device) : destination_(destination), device_(device) {}
  ~OffscreenCompositor();
  OffscreenCompositor(const OffscreenCompositor&) = delete;
  OffscreenCompositor& operator=(const OffscreenCompositor&) = delete;

  // Makes the world anew, in the destination's format and white, unless it is as large already.
  [[nodiscard]] OSErr setDimensions(std::int16_t width, std::int16_t height);
  // Where its top-left corner goes.
  void setPlace(Point place) { place_ = place; }
  [[nodiscard]] OSErr setClip(RgnHandle clip);  // in the destination's coordinates; copied
  void setGraphicsMode(std::int16_t mode, const RGBColor& color);
  void setFlushes(bool flushes) { flushes_ = flushes; }

  // Whether what is there would be made again just so.
  bool suits(CGrafPtr destination, std::int16_t width, std::int16_t height) const;
  GWorldPtr world() const { return world_; }
  void erase() const;
  [[nodiscard]] OSErr blitToDest() const;

 private:
  CGrafPtr destination_;
  GDHandle device_;
  GWorldPtr world_ = nullptr;
  Rect bounds_{};
  Point place_{};
  OwnedRgn clip_;
  std::int16_t mode_ = ditherMode;
  RGBColor color_{0x8000, 0x8000, 0x8000};
  bool flushes_ = false;
};
