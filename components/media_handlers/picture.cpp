#include "picture.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "host/errors.h"
#include "host/grevel/errors.h"
#include "host/grevel/transfer.h"
#include "kinemo/matrices.h"
#include "movie/owned_rgn.h"
#include "movie/port_state.h"

namespace {

std::int32_t rowBytesOf(const PixMap& map) {
  const auto bytes = static_cast<std::uint16_t>(map.rowBytes);
  if (bytes != rowBytesInExtension) return bytes & 0x3FFF;
  return (*reinterpret_cast<PixMapExtension**>(map.extension))->rowBytes;
}

// The share of the source in the port's blend mode, which is put back at the end of the scope.
class SavedOpColor {
 public:
  explicit SavedOpColor(CGrafPtr port) : port_(port) { GetPortOpColor(port, &color_); }
  ~SavedOpColor() { SetPortOpColor(port_, &color_); }
  SavedOpColor(const SavedOpColor&) = delete;
  SavedOpColor& operator=(const SavedOpColor&) = delete;

 private:
  CGrafPtr port_;
  RGBColor color_{};
};

// The part of a turned picture inside these bounds, each pixel taken from where its centre comes from.
OSErr turn(const Picture& from, const MatrixRecord& matrix, const Rect& part, Picture* turned) {
  MatrixRecord back;
  InverseMatrix(&matrix, &back);
  const int width = part.right - part.left, height = part.bottom - part.top;
  if (const OSErr error =
          turned->create(static_cast<std::int16_t>(width), static_cast<std::int16_t>(height))) {
    return error;
  }
  const Rect bounds = from.bounds();
  std::vector<FixedPoint> points(static_cast<std::size_t>(width));
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      points[static_cast<std::size_t>(x)] = {(part.left + x) * 0x10000 + 0x8000,
                                             (part.top + y) * 0x10000 + 0x8000};
    }
    TransformFixedPoints(&back, points.data(), width);
    std::uint8_t* to = turned->row(y);
    for (const FixedPoint& point : points) {
      const int column = std::clamp(point.x >> 16, 0, bounds.right - 1);
      const int row = std::clamp(point.y >> 16, 0, bounds.bottom - 1);
      std::memcpy(to, from.row(row) + 4 * column, 4);
      to += 4;
    }
  }
  return noErr;
}

}  // namespace

OSErr Picture::create(std::int16_t width, std::int16_t height) {
  clear();
  const Rect bounds{0, 0, height, width};
  const OSErr error = NewGWorld(&world_, 32, &bounds, nullptr, nullptr, 0);
  if (error == noErr) LockPixels(GetPortPixMap(world_));
  return error;
}

OSErr Picture::copy(const Picture& other) {
  const Rect size = other.bounds();
  if (const OSErr error = create(size.right, size.bottom)) return error;
  for (std::int32_t y = 0; y < size.bottom; ++y) {
    std::memcpy(row(y), other.row(y), std::size_t{4} * static_cast<std::size_t>(size.right));
  }
  return noErr;
}

void Picture::clear() {
  if (world_) DisposeGWorld(world_);
  world_ = nullptr;
}

Rect Picture::bounds() const { return (*GetPortPixMap(world_))->bounds; }

std::uint8_t* Picture::row(std::int32_t index) const {
  const PixMapHandle map = GetPortPixMap(world_);
  return reinterpret_cast<std::uint8_t*>(GetPixBaseAddr(map)) +
         static_cast<std::ptrdiff_t>(index) * rowBytesOf(**map);
}

OSErr Picture::draw(const Placement& place) const {
  const SavedWorld saved;
  SetGWorld(place.port, place.device);
  const SavedColors colors;
  const SavedOpColor share(place.port);
  if (place.mode == transparentMode) RGBBackColor(&place.color);
  if (place.mode == blendMode) SetPortOpColor(place.port, &place.color);

  const BitMap& pixels = **GetPortPixMap(world_);
  const BitMap& onto = **GetPortPixMap(place.port);
  const Rect all = bounds();
  Rect part = all;
  const bool isUpright =
      TransformRect(&place.matrix, &part, nullptr) && place.matrix.a > 0 && place.matrix.d > 0;
  if (isUpright) {
    CopyBits(&pixels, &onto, &all, &part, place.mode, place.clip);
    return GVError();
  }
  const OwnedRgn shape(NewRgn());
  if (!shape) return memFullErr;
  RectRgn(shape.get(), &all);
  ComplexTransformRgn(&place.matrix, shape.get());
  if (place.clip) SectRgn(shape.get(), place.clip, shape.get());
  Rect port;
  GetPortBounds(place.port, &port);
  GetRegionBounds(shape.get(), &part);
  if (!SectRect(&part, &port, &part)) return noErr;
  Picture turned;
  if (const OSErr error = turn(*this, place.matrix, part, &turned)) return error;
  const Rect whole = turned.bounds();
  CopyBits(*GetPortPixMap(turned.world()), &onto, &whole, &part, place.mode, shape.get());
  return GVError();
}
