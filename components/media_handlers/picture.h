// A picture, and bringing it to where a track is.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "host/grevel/owned_rgn.h"
#include "host/grevel/worlds.h"
#include "host/matrix.h"
#include "host/mirel/owned.h"
#include "host/pixel_buffers.h"
#include "kinemo/alpha_modes.h"

class Picture;

// Where a picture goes, and how it mixes with what is there.
struct Placement {
  CGrafPtr port;
  GDHandle device;
  MatrixRecord matrix;  // from the picture's own pixels to the port
  RgnHandle clip;       // NULL: no limit
  std::int16_t mode;    // of Grevel, or an AlphaMode
  RGBColor color;       // left out in transparent mode; the share of the picture in blend mode
  // Stretched over the picture, whatever its size: what is black there counts, white does not.
  const Picture* matte = nullptr;
};

// Whether the picture is neither mixed with what is there nor turned.
bool isOnlyPlaced(const Placement& place);

// Whether a picture that fills these bounds is a rectangle in the port too, not turned. Then they become that.
bool isUpright(const MatrixRecord& matrix, Rect* bounds);
// Where the port shows the picture, and the rectangle around that; NULL when memory is short.
OwnedRgn shapeIn(const Placement& place, const Rect& picture, Rect* part);

// How many pixels a picture of that size covers, across and down. Its own size where that cannot be said.
Rect sizeInPort(CGrafPtr port, const MatrixRecord& matrix, const Rect& picture);

class Picture {
 public:
  // One that covers only a part of its track: from its pixels to the track. It begins with `create`.
  std::optional<MatrixRecord> part;
  // Was mixed with black by its alpha values, and is drawn so, whatever the mode of its track.
  bool isCutOut = false;
  // The film's own size, where the picture has fewer pixels, since no more were seen where it was to go.
  Rect whole{};

  Picture();
  ~Picture();
  Picture(const Picture&) = delete;
  Picture& operator=(const Picture&) = delete;

  // Pixels of this size, the same as before if there are such; what they are is not known yet. Those of any
  // format but 32 can only be placed and scaled.
  [[nodiscard]] OSErr create(std::int16_t width, std::int16_t height, OSType format = 32);
  [[nodiscard]] OSErr copy(const Picture& other);
  // Over pixels that somebody else keeps.
  [[nodiscard]] OSErr createOver(std::int16_t width, std::int16_t height, void* pixels,
                                 std::int32_t rowBytes);
  // The buffer's pixels, as long as the picture shows them.
  [[nodiscard]] OSErr show(VIPixelBufferRef buffer);
  void clear();

  // Shows the other one's pixels, which must stay for as long. That one can hand them over instead.
  void borrow(const Picture& owner);
  bool borrowsFrom(const Picture& owner) const { return isBorrowed_ && world_ == owner.world_; }
  void takePixelsOf(Picture* owner);
  bool ownsPixels() const { return world_ && ownsPixels_; }
  VIPixelBufferRef buffer() const { return buffer_; }

  GWorldPtr world() const { return world_; }
  Rect bounds() const;
  OSType format() const;
  std::uint8_t* row(std::int32_t index) const;  // for as long as the pixels are locked

  [[nodiscard]] OSErr draw(const Placement& place) const;

 private:
  void removePixels();
  [[nodiscard]] OSErr drawWithMatte(const Placement& place) const;
  // Smooth: with colours that lie between those of the picture, where it gets another size.
  [[nodiscard]] OSErr drawPlain(const Placement& place, bool isSmooth) const;
  [[nodiscard]] OSErr drawWithAlpha(const Placement& place) const;
  // A part of the port as the picture covers it, with straight alpha values, and so many pixels for each of the port's,
  // across and down.
  [[nodiscard]] OSErr scaleWithAlpha(const Placement& place, const Rect& part, int fineness,
                                     Picture* scaled) const;

  // Pictures that are made of this one to draw it. The next frame needs them again.
  struct Parts;
  Parts& parts() const;

  GWorldPtr world_ = nullptr;
  bool ownsPixels_ = false, isBorrowed_ = false;
  Owned<VIPixelBufferRef> buffer_;  // whose pixels these are, if any
  mutable std::unique_ptr<Parts> parts_;
};
