// Offscreen worlds, pixel maps and copies between them, inside the library.
#pragma once

#include "host/grevel/owned_world.h"
#include "host/grevel/procedures.h"
#include "host/matrix.h"
#include "kinemo/offscreen_worlds.h"
#include "kinemo/pixel_copies.h"

// The pixel format, or a depth of Grevel's.
inline OSType formatOf(const PixMap& map) {
  const auto format = map.pixelFormat.to<OSType>();
  return format ? format : static_cast<OSType>(map.pixelSize);
}

// A world for bands of an image: as many rows of the wanted height as fit into the memory that a band may
// take, in whole steps, and never fewer than the minimum. Keeps the world that is there already when it has
// this format, size and colour table, otherwise disposes of it. memFullErr when none can be made.
struct BandWorld {
  std::int32_t width, height;
  std::int32_t minimumHeight, heightStep;
  OSType pixelFormat;
  CTabHandle colors;
  GDHandle device;
  std::uint32_t flags;
  bool mayBeLarger;
  bool isErasedLater = false;  // by the caller
};
[[nodiscard]] OSErr GetNewGWorld(GWorldPtr* world, const BandWorld& wanted);

// Fills in a copy of the record for a codec, with the plain address of its pixels, which are locked. The
// answer gives them back their state afterwards; it is -1 when there is none to give back.
std::int32_t CleanUpPixMap(PixMap* copy, PixMapHandle map);
void DoSetPixelsState(PixMapHandle map, std::int32_t state);

// Such a copy for as long as the object lives.
class PixMapForCodec {
 public:
  explicit PixMapForCodec(const PixMap& map) : map_(map), state_(CleanUpPixMap(&record, &address_)) {}
  ~PixMapForCodec() { DoSetPixelsState(&address_, state_); }
  PixMapForCodec(const PixMapForCodec&) = delete;
  PixMapForCodec& operator=(const PixMapForCodec&) = delete;

  PixMap record;

 private:
  PixMap map_;
  PixMap* address_ = &map_;
  std::int32_t state_;
};

// A bitmap of 1 bit whose bounds the caller sets. The pixels are kept for the next time; the caller disposes
// of them.
struct MaskBitMap : BitMap {
  Handle pixels;
};
// Draws the region, as it lies in the rectangle, from the corner of the bounds on. The address is NULL after
// an error.
void CreateMaskBitMap(RgnHandle region, MaskBitMap* mask, const Rect* toRect);

// A world over pixels that are there already, with the colours that the transfer modes of the current port need.
[[nodiscard]] OSErr makeWorldOver(const PixMap& pixels, OwnedWorld* world);

// Copies through a codec where one can do it, else with Grevel, or with a bits procedure. The mode may have
// 0x80: lower accuracy will do. Pixels of any registered format will do; GVError tells of errors.
void DoCopyBits(const BitMap* from, const BitMap* to, const Rect* fromRect, const Rect* toRect,
                std::int16_t mode, RgnHandle mask, bool withoutCodec, BitsProcedure bits);

// EraseRgn for the current port, whatever the format of its pixels.
void EraseInAnyFormat(RgnHandle region);

// CopyDeepMask, or with a bits procedure a copy through the dark pixels of the matte.
void CheapCopyDeepMask(const BitMap* from, const BitMap* matte, const BitMap* to, const Rect* fromRect,
                       const Rect* matteRect, const Rect* toRect, std::int16_t mode, RgnHandle mask,
                       BitsProcedure bits);

// Maps a rectangle of this size at (0, 0), taken counter-clockwise from its corner, onto four points.
void map4Pt(const FixedPoint* quad, MatrixRecord* matrix, double width, double height);
