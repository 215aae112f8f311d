// Pixels of formats that clients have registered, for which there is nothing but codecs, in a form that Grevel knows.
#pragma once

#include "host/grevel/owned_world.h"
#include "host/grevel/port_state.h"
#include "host/pixel_formats.h"
#include "imagecodec/pixel_formats.h"
#include "imagecodec/pixel_transfer.h"

// Whether codecs copy such pixels best.
inline bool hasOwnFormat(const BitMap* bits) {
  return bits->rowBytes & pixelMapMark && !isGrevels(formatOf(*static_cast<const PixMap*>(bits)));
}
// Whether nobody else can.
inline bool needsCodecs(const BitMap* bits) {
  return hasOwnFormat(bits) && !findPixelFormat(formatOf(*static_cast<const PixMap*>(bits)));
}

// The pixels themselves, or a copy of those in the rectangle, with 32 bits and in the same coordinates.
class PlainPixels {
 public:
  PlainPixels(const BitMap* pixels, const Rect& rect);

  [[nodiscard]] OSErr error() const { return error_; }
  const BitMap* get() const { return copy_ ? *GetPortPixMap(copy_.get()) : pixels_; }
  bool areCopied() const { return copy_ != nullptr; }
  GWorldPtr world() const { return copy_.get(); }  // of the copy

  // Copies what was drawn into the copy. GVError tells of errors.
  void putBack(const BitMap* pixels, const Rect& rect, RgnHandle mask) const;

 private:
  const BitMap* pixels_;
  OwnedWorld copy_;
  OSErr error_ = noErr;
};

// Lets a world be drawn into as the current port would be, with its colours, up to the end of the scope.
class StandIn {
 public:
  explicit StandIn(GWorldPtr world);

 private:
  SavedWorld before_;
};
