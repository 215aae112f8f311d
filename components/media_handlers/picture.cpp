#include "picture.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "host/cut.h"
#include "host/errors.h"
#include "host/fast_loop.h"
#include "host/grevel/errors.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/port_state.h"
#include "host/grevel/screen_pixels.h"
#include "host/grevel/transfer.h"
#include "host/pixel_formats.h"
#include "host/rastra.h"
#include "kinemo/compressed_pixel_maps.h"
#include "kinemo/matrices.h"
#include "kinemo/offscreen_worlds.h"
#include "kinemo/pixel_copies.h"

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

constexpr Fixed center = 0x8000;
// An edge in the middle of a pixel counts as one behind it, as it does for regions. Matrices are not exact
// enough to tell without some room.
constexpr Fixed matteCenter = center - 0x400;

RastraBuffer bufferOf(const Picture& picture) {
  const Rect size = picture.bounds();
  return {picture.row(0), static_cast<std::uint32_t>(size.bottom), static_cast<std::uint32_t>(size.right),
          static_cast<std::size_t>(rowBytesOf(**GetPortPixMap(picture.world())))};
}

// Whether each pixel has a byte for each of its values.
bool isOfFourBytes(const Picture& picture) {
  return picture.format() == 32 || picture.format() == OSType{'v408'};
}

// Whether colours that lie between those of the picture can be shown, and mean something.
bool canBeSmooth(const Picture& picture, const Placement& place) {
  const std::int16_t mode = place.mode & ~ditherMode;
  const PixMap& onto = **GetPortPixMap(place.port);
  const OSType format =
      onto.pixelFormat ? onto.pixelFormat.to<OSType>() : static_cast<OSType>(onto.pixelSize);
  return (mode == copyMode || mode == blendMode || mode >= straightAlphaMode) && isOfFourBytes(picture) &&
         !isIndexed(format);
}

// Displays of small pixels show several of them, across and down, for each of the port's. Pictures are scaled or
// turned to those, and then copied into the port as if they were made smaller. Mattes fit the port's own.
int finenessOf(const Placement& place) {
  return place.matte ? 1 : GetFinePixels(*GetPortPixMap(place.port), nullptr);
}
MatrixRecord finer(MatrixRecord matrix, int fineness) {
  ScaleMatrix(&matrix, fineness * 0x10000, fineness * 0x10000, 0, 0);
  return matrix;
}
Rect finer(const Rect& part, int fineness) {
  const auto larger = [&](int side) { return cut(side * fineness); };
  return {larger(part.top), larger(part.left), larger(part.bottom), larger(part.right)};
}

// The pixels along a line that does not leave the picture.
FAST_LOOP void copyAlong(const std::uint8_t* pixels, std::ptrdiff_t rowBytes, std::int64_t x, std::int64_t y,
                         std::int64_t stepX, std::int64_t stepY, std::int64_t count, std::uint8_t* to) {
  for (std::int64_t i = 0; i < count; ++i, x += stepX, y += stepY)
    std::memcpy(to + 4 * i, pixels + (y >> 16) * rowBytes + 4 * (x >> 16), 4);
}

// Colours without their alpha values, and what these leave out, as a matte.
FAST_LOOP void splitAlpha(const std::uint8_t* __restrict from, int count, std::uint8_t* __restrict colors,
                          std::uint8_t* __restrict matte) {
  for (int i = 0; i < 4 * count; i += 4) {
    const auto hidden = static_cast<std::uint8_t>(255 - from[i]);
    colors[i] = 0;
    for (int part = 1; part < 4; ++part) colors[i + part] = from[i + part];
    for (int part = 0; part < 4; ++part) matte[i + part] = hidden;
  }
}

// Reads rows of a turned picture: each pixel is taken from where its centre comes from.
class TurnedRows {
 public:
  TurnedRows(const Picture& from, const MatrixRecord& matrix, Fixed middle)
      : bounds_(from.bounds()),
        pixels_(from.row(0)),
        rowBytes_(bounds_.bottom > 1 ? from.row(1) - pixels_ : 0),
        middle_(middle) {
    InverseMatrix(&matrix, &back_);
    hasConstantSteps_ = GetMatrixType(&back_) <= linearTranslateMatrixType;
    const std::int64_t across = std::abs(std::int64_t{back_.a}) + std::abs(std::int64_t{back_.c});
    const std::int64_t down = std::abs(std::int64_t{back_.b}) + std::abs(std::int64_t{back_.d});
    edge_ = 2 + (std::max(across, down) >> 16);
  }

  // From this pixel on, in the coordinates of the port.
  void read(int v, int h, int width, std::uint8_t* to) const {
    const std::int64_t left = h * 0x10000 + middle_, top = v * 0x10000 + middle_;
    if (hasConstantSteps_) return readLine(left, top, width, to);
    for (int i = 0; i < width; ++i) {
      FixedPoint point{static_cast<Fixed>(left + i * 0x10000), static_cast<Fixed>(top)};
      TransformFixedPoints(&back_, &point, 1);
      copy(point.x, point.y, to + 4 * i);
    }
  }

 private:
  // Beside the picture its last pixels go on.
  void copy(std::int64_t x, std::int64_t y, std::uint8_t* to) const {
    const std::int64_t column = std::clamp<std::int64_t>(x >> 16, 0, bounds_.right - 1);
    const std::int64_t row = std::clamp<std::int64_t>(y >> 16, 0, bounds_.bottom - 1);
    std::memcpy(to, pixels_ + row * rowBytes_ + 4 * column, 4);
  }

  // Only what is seen: up to the edge around the picture, and most of it without looking where the picture
  // ends.
  void readLine(std::int64_t left, std::int64_t top, int width, std::uint8_t* to) const {
    const std::int64_t x = ((back_.a * left + back_.c * top) >> 16) + back_.tx;
    const std::int64_t y = ((back_.b * left + back_.d * top) >> 16) + back_.ty;
    const auto isInside = [&](std::int64_t h, std::int64_t margin) {
      const std::int64_t column = (x + h * back_.a) >> 16, row = (y + h * back_.b) >> 16;
      return column >= -margin && column < bounds_.right + margin && row >= -margin &&
             row < bounds_.bottom + margin;
    };
    const auto copyEdge = [&](std::int64_t h) { copy(x + h * back_.a, y + h * back_.b, to + 4 * h); };
    std::int64_t first = 0, end = width;
    while (first < end && !isInside(first, edge_)) ++first;
    while (first < end && !isInside(end - 1, edge_)) --end;
    for (; first < end && !isInside(first, 0); ++first) copyEdge(first);
    for (; first < end && !isInside(end - 1, 0); --end) copyEdge(end - 1);
    copyAlong(pixels_, rowBytes_, x + first * back_.a, y + first * back_.b, back_.a, back_.b, end - first,
              to + 4 * first);
  }

  const Rect bounds_;
  const std::uint8_t* const pixels_;
  const std::ptrdiff_t rowBytes_;
  const Fixed middle_;
  MatrixRecord back_;
  bool hasConstantSteps_ = false;  // from one pixel to the next
  // The outline through which this is seen is rounded to the port's pixels, and may go around some beside the
  // picture. Each of them is as large as this in the picture.
  std::int64_t edge_ = 0;
};

// The part of a turned picture inside these bounds.
OSErr turn(const Picture& from, const MatrixRecord& matrix, const Rect& part, Picture* turned,
           Fixed middle = center) {
  const int width = part.right - part.left, height = part.bottom - part.top;
  if (const OSErr error =
          turned->create(static_cast<std::int16_t>(width), static_cast<std::int16_t>(height))) {
    return error;
  }
  const TurnedRows rows(from, matrix, middle);
  for (int v = 0; v < height; ++v) rows.read(part.top + v, part.left, width, turned->row(v));
  return noErr;
}

OSErr turnExactly(const Picture& from, const MatrixRecord& matrix, const Rect& part, Picture* turned) {
  return turn(from, matrix, part, turned);
}

// The same with colours that lie between those of the picture.
OSErr turnSmoothly(const Picture& from, const MatrixRecord& matrix, const Rect& part, Picture* turned) {
  const OSErr error = turned->create(static_cast<std::int16_t>(part.right - part.left),
                                     static_cast<std::int16_t>(part.bottom - part.top));
  if (error != noErr) return error;
  MatrixRecord back;
  InverseMatrix(&matrix, &back);
  const RastraBuffer source = bufferOf(from), result = bufferOf(*turned);
  return RastraTransform_ARGB8888(&source, &back, part.left, part.top, &result);
}

// A part of the picture when it fills the bounds `whole`.
OSErr scaleSmoothly(const Picture& from, const Rect& whole, const Rect& part, int fineness, Picture* scaled) {
  const OSErr error = scaled->create(cut((part.right - part.left) * fineness),
                                     cut((part.bottom - part.top) * fineness), from.format());
  if (error != noErr) return error;
  const auto length = [&](int first, int end) {
    return static_cast<std::uint32_t>((end - first) * fineness);
  };
  const RastraBuffer source = bufferOf(from), result = bufferOf(*scaled);
  return RastraScalePart_ARGB8888(&source, length(whole.left, whole.right), length(whole.top, whole.bottom),
                                  length(whole.left, part.left), length(whole.top, part.top), &result);
}

// For a picture that was brought to its place in the port: all that is left is to put it there. Its colours are
// those of straight alpha values by now.
Placement placedAlready(Placement place, const Rect& part, const OwnedRgn& shape, int fineness = 1) {
  place.matrix = identityMatrix;
  ScaleMatrix(&place.matrix, 0x10000 / fineness, 0x10000 / fineness, 0, 0);
  TranslateMatrix(&place.matrix, part.left * 0x10000, part.top * 0x10000);
  place.clip = shape.get();
  if (place.mode >= straightAlphaMode && place.mode != straightAlphaBlendMode) place.mode = straightAlphaMode;
  return place;
}

// How much a colour counts that was mixed with white or black by its alpha value.
std::uint8_t unmixed(int value, int alpha, bool isOnWhite) {
  if (alpha == 0) return 0;
  const int own = isOnWhite ? value - (255 - alpha) : value;
  return static_cast<std::uint8_t>(std::clamp((own * 255 + alpha / 2) / alpha, 0, 255));
}

}  // namespace

bool isUpright(const MatrixRecord& matrix, Rect* bounds) {
  if (matrix.a <= 0 || matrix.d <= 0) return false;
  const int width = bounds->right, height = bounds->bottom;
  FixedRect shape{0, 0, width * 0x10000, height * 0x10000};
  if (!TransformFixedRect(&matrix, &shape, nullptr)) return false;
  const auto pixel = [](std::int64_t edge) { return cut((edge + 0x8000) >> 16); };
  // The numbers of a matrix are rounded, and count for each of the picture's pixels: an end that should come
  // to the middle of a pixel must not come before it, or the track's last pixels would stay empty.
  *bounds = {pixel(shape.top), pixel(shape.left), pixel(std::int64_t{shape.bottom} + height),
             pixel(std::int64_t{shape.right} + width)};
  return true;
}

OwnedRgn shapeIn(const Placement& place, const Rect& picture, Rect* part) {
  OwnedRgn shape(NewRgn());
  if (!shape) return shape;
  Rect port, upright = picture;
  const bool isTurned = !isUpright(place.matrix, &upright);
  RectRgn(shape.get(), isTurned ? &picture : &upright);
  if (isTurned) ComplexTransformRgn(&place.matrix, shape.get());
  if (place.clip) SectRgn(shape.get(), place.clip, shape.get());
  GetPortBounds(place.port, &port);
  GetRegionBounds(shape.get(), part);
  if (!SectRect(part, &port, part)) *part = {};
  return shape;
}

bool isOnlyPlaced(const Placement& place) {
  const MatrixRecord& matrix = place.matrix;
  return (place.mode & ~ditherMode) == copyMode && !place.matte && matrix.a > 0 && matrix.d > 0 &&
         GetMatrixType(&matrix) <= scaleTranslateMatrixType;
}

Rect sizeInPort(CGrafPtr port, const MatrixRecord& matrix, const Rect& picture) {
  const PixMapHandle pixels = GetPortPixMap(port);
  if (!pixels || GetMatrixType(&matrix) > linearTranslateMatrixType) return picture;
  const int fineness = GetFinePixels(*pixels, nullptr);
  Rect seen = picture;
  if (isUpright(matrix, &seen))
    return finer(Rect{0, 0, cut(seen.bottom - seen.top), cut(seen.right - seen.left)}, fineness);
  const auto along = [&](int side, double h, double v) {
    return cut(std::lround(side * fineness * std::hypot(h, v) / 0x10000));
  };
  return {0, 0, along(picture.bottom, matrix.c, matrix.d), along(picture.right, matrix.a, matrix.b)};
}

struct Picture::Parts {
  Picture colors, alpha, scaled, turned, turnedMatte;
};
Picture::Parts& Picture::parts() const {
  if (!parts_) parts_ = std::make_unique<Parts>();
  return *parts_;
}

Picture::Picture() = default;
Picture::~Picture() { clear(); }

OSErr Picture::createOver(std::int16_t width, std::int16_t height, void* pixels, std::int32_t rowBytes) {
  clear();
  ownsPixels_ = false;
  const Rect bounds{0, 0, height, width};
  return KMNewGWorldFromPtr(&world_, 32, &bounds, nullptr, nullptr, 0, pixels, rowBytes);
}

OSErr Picture::show(VIPixelBufferRef buffer) {
  part.reset();
  isCutOut = false;
  removePixels();
  const Rect bounds{0, 0, cut(VIPixelBufferGetHeight(buffer)), cut(VIPixelBufferGetWidth(buffer))};
  buffer_ = Owned<VIPixelBufferRef>::retained(buffer);
  return KMNewGWorldFromPtr(&world_, VIPixelBufferGetPixelFormatType(buffer), &bounds, nullptr, nullptr, 0,
                            VIPixelBufferGetBaseAddress(buffer),
                            static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(buffer)));
}

OSErr Picture::create(std::int16_t width, std::int16_t height, OSType format) {
  part.reset();
  isCutOut = false;
  const Rect bounds{0, 0, height, width};
  if (world_ && ownsPixels_ && this->bounds() == bounds && this->format() == format) return noErr;
  clear();
  ownsPixels_ = true;
  const OSErr error = KMNewGWorld(&world_, format, &bounds, nullptr, nullptr, 0);
  if (error == noErr) LockPixels(GetPortPixMap(world_));
  return error;
}

OSErr Picture::copy(const Picture& other) {
  const Rect size = other.bounds();
  if (const OSErr error = create(size.right, size.bottom, other.format())) return error;
  const std::int32_t rowBytes =
      std::min(rowBytesOf(**GetPortPixMap(world_)), rowBytesOf(**GetPortPixMap(other.world_)));
  for (std::int32_t y = 0; y < size.bottom; ++y)
    std::memcpy(row(y), other.row(y), static_cast<std::size_t>(rowBytes));
  return noErr;
}

void Picture::clear() {
  removePixels();
  parts_.reset();
}

void Picture::removePixels() {
  if (world_ && !isBorrowed_) DisposeGWorld(world_);
  world_ = nullptr;
  ownsPixels_ = isBorrowed_ = false;
  whole = {};
  buffer_.reset();
}

void Picture::borrow(const Picture& owner) {
  removePixels();
  world_ = owner.world_;
  isBorrowed_ = true;
}

void Picture::takePixelsOf(Picture* owner) {
  removePixels();
  world_ = std::exchange(owner->world_, nullptr);
  ownsPixels_ = std::exchange(owner->ownsPixels_, false);
  buffer_ = std::move(owner->buffer_);
}

Rect Picture::bounds() const { return (*GetPortPixMap(world_))->bounds; }

OSType Picture::format() const {
  const PixMap& map = **GetPortPixMap(world_);
  return map.pixelFormat ? map.pixelFormat.to<OSType>() : static_cast<OSType>(map.pixelSize);
}

std::uint8_t* Picture::row(std::int32_t index) const {
  const PixMapHandle map = GetPortPixMap(world_);
  return reinterpret_cast<std::uint8_t*>(GetPixBaseAddr(map)) +
         static_cast<std::ptrdiff_t>(index) * rowBytesOf(**map);
}

OSErr Picture::draw(const Placement& place) const {
  if (format() != 32 && !isOnlyPlaced(place)) return paramErr;
  if (place.matte &&
      (place.matte->bounds() != bounds() || GetMatrixType(&place.matrix) > translateMatrixType)) {
    return drawWithMatte(place);
  }
  const bool isSmooth = canBeSmooth(*this, place);
  if (place.mode < straightAlphaMode) return drawPlain(place, isSmooth);
  const int fineness = finenessOf(place);
  if (!isSmooth || (fineness == 1 && GetMatrixType(&place.matrix) <= translateMatrixType))
    return drawWithAlpha(place);
  Rect part;
  const OwnedRgn shape = shapeIn(place, bounds(), &part);
  if (!shape) return memFullErr;
  if (EmptyRect(&part)) return noErr;
  Picture& scaled = parts().scaled;
  const OSErr error = scaleWithAlpha(place, part, fineness, &scaled);
  return error == noErr ? scaled.drawWithAlpha(placedAlready(place, part, shape, fineness)) : error;
}

// Both in the port's own pixels, so that the picture ends exactly where the matte does.
OSErr Picture::drawWithMatte(const Placement& place) const {
  const Rect own = bounds(), other = place.matte->bounds();
  MatrixRecord matrix;
  RectMatrix(&matrix, &other, &own);
  ConcatMatrix(&place.matrix, &matrix);
  Rect part;
  const OwnedRgn shape = shapeIn(place, own, &part);
  if (!shape) return memFullErr;
  if (EmptyRect(&part)) return noErr;
  Picture &turned = parts().turned, &turnedMatte = parts().turnedMatte;
  Rect upright = own;
  const bool isSmooth = canBeSmooth(*this, place), hasAlpha = place.mode >= straightAlphaMode;
  OSErr error = noErr;
  if (!hasAlpha && isUpright(place.matrix, &upright)) {
    error = turned.create(static_cast<std::int16_t>(part.right - part.left),
                          static_cast<std::int16_t>(part.bottom - part.top));
    if (error != noErr) return error;
    Placement inPart{turned.world(),
                     nullptr,
                     place.matrix,
                     nullptr,
                     static_cast<std::int16_t>(place.mode & ditherMode),
                     {}};
    TranslateMatrix(&inPart.matrix, -part.left * 0x10000, -part.top * 0x10000);
    error = drawPlain(inPart, isSmooth);
  } else if (hasAlpha && isSmooth) {
    error = scaleWithAlpha(place, part, 1, &turned);
  } else {
    error = (isSmooth ? turnSmoothly : turnExactly)(*this, place.matrix, part, &turned);
  }
  if (error == noErr) error = turn(*place.matte, matrix, part, &turnedMatte, matteCenter);
  if (error != noErr) return error;
  Placement there = placedAlready(place, part, shape);
  if (!isSmooth) there.mode = place.mode;
  there.matte = &turnedMatte;
  return turned.draw(there);
}

// Between two pixels each colour counts as much as its alpha value says: what cannot be seen has none.
OSErr Picture::scaleWithAlpha(const Placement& place, const Rect& part, int fineness, Picture* scaled) const {
  const Rect all = bounds();
  Picture& colors = parts().colors;
  OSErr error = colors.create(all.right, all.bottom);
  if (error != noErr) return error;
  const bool isOnWhite = place.mode == alphaOnWhiteMode, isOnBlack = place.mode == alphaOnBlackMode;
  for (std::int32_t y = 0; y < all.bottom; ++y) {
    const std::uint8_t* from = row(y);
    std::uint8_t* to = colors.row(y);
    for (std::int32_t x = 0; x < all.right; ++x, from += 4, to += 4) {
      const int alpha = to[0] = from[0];
      for (int i = 1; i < 4; ++i) {
        const int own = isOnWhite ? unmixed(from[i], alpha, true) : from[i];
        to[i] = static_cast<std::uint8_t>(isOnBlack ? own : (own * alpha + 127) / 255);
      }
    }
  }
  Rect upright = all;
  error = isUpright(place.matrix, &upright)
              ? scaleSmoothly(colors, upright, part, fineness, scaled)
              : turnSmoothly(colors, finer(place.matrix, fineness), finer(part, fineness), scaled);
  if (error != noErr) return error;
  const Rect size = scaled->bounds();
  for (std::int32_t y = 0; y < size.bottom; ++y) {
    std::uint8_t* pixel = scaled->row(y);
    for (std::int32_t x = 0; x < size.right; ++x, pixel += 4) {
      if (pixel[0] == 0 || pixel[0] == 255) continue;
      for (int i = 1; i < 4; ++i) pixel[i] = unmixed(pixel[i], pixel[0], false);
    }
  }
  return noErr;
}

// The alpha values become a matte.
OSErr Picture::drawWithAlpha(const Placement& place) const {
  const Rect all = bounds();
  Picture &colors = parts().colors, &matte = parts().alpha;
  OSErr error = colors.create(all.right, all.bottom);
  if (error == noErr) error = matte.create(all.right, all.bottom);
  if (error != noErr) return error;
  const bool isMixed = place.mode == alphaOnWhiteMode || place.mode == alphaOnBlackMode;
  for (std::int32_t y = 0; y < all.bottom; ++y) {
    const std::uint8_t *from = row(y), *limit = place.matte ? place.matte->row(y) : nullptr;
    std::uint8_t *color = colors.row(y), *share = matte.row(y);
    if (!isMixed && !limit) {
      splitAlpha(from, all.right, color, share);
      continue;
    }
    std::memcpy(color, from, std::size_t{4} * static_cast<std::size_t>(all.right));
    for (std::int32_t x = 0; x < all.right; ++x, from += 4, color += 4, share += 4) {
      const int alpha = from[0];
      color[0] = 0;
      for (int i = 1; isMixed && i < 4; ++i) {
        color[i] = unmixed(from[i], alpha, place.mode == alphaOnWhiteMode);
      }
      const int counts = limit ? alpha * (255 - limit[4 * x + 1]) / 255 : alpha;
      std::memset(share, 255 - counts, 4);
    }
  }
  Placement plain = place;
  plain.mode = place.mode == straightAlphaBlendMode ? blendMode : copyMode;
  plain.matte = &matte;
  return colors.drawPlain(plain, false);
}

OSErr Picture::drawPlain(const Placement& place, bool isSmooth) const {
  const SavedWorld saved;
  SetGWorld(place.port, place.device);
  const SavedColors colors;
  const SavedOpColor share(place.port);
  if (place.mode == transparentMode) RGBBackColor(&place.color);
  if (place.mode == blendMode) SetPortOpColor(place.port, &place.color);

  const PixMap& onto = **GetPortPixMap(place.port);
  const auto ownFormat = onto.pixelFormat.to<OSType>();
  const bool needsCodec = !isGrevels(format()) || (ownFormat != 0 && !isGrevels(ownFormat));
  const auto copy = [&](const Picture& from, const Picture* matte, const Rect& to, RgnHandle mask) {
    const PixMap& pixels = **GetPortPixMap(from.world());
    const Rect all = from.bounds();
    if (matte) {
      // Into a picture Grevel alone would put a mask of dots.
      MatrixRecord matrix;
      RectMatrix(&matrix, &all, &to);
      StdPix(&pixels, &all, &matrix, place.mode, mask, *GetPortPixMap(matte->world()), &all, 0);
    } else if (needsCodec) {
      CodecCopyBits(&pixels, &onto, &all, &to, place.mode, mask);
    } else {
      CopyBits(&pixels, &onto, &all, &to, place.mode, mask);
    }
    return GVError();
  };
  const Rect all = bounds();
  Rect part = all;
  int fineness = isSmooth ? finenessOf(place) : 1;
  if (isUpright(place.matrix, &part)) {
    const int width = part.right - part.left, height = part.bottom - part.top;
    // What has no more pixels than the window is enlarged in the end, unless others are mixed with it before.
    if (all.right <= width && all.bottom <= height && GetScreenOfPixels(&onto)) fineness = 1;
    const bool isScaled = width * fineness != all.right || height * fineness != all.bottom;
    if (!isScaled || !isSmooth) return copy(*this, place.matte, part, place.clip);
    Rect seen, limit;
    GetPortBounds(place.port, &limit);
    if (!SectRect(&part, &limit, &seen)) return noErr;
    if (place.clip) GetRegionBounds(place.clip, &limit);
    if (!SectRect(&seen, &limit, &seen)) return noErr;
    const OSErr error = scaleSmoothly(*this, part, seen, fineness, &parts().scaled);
    return error != noErr ? error : copy(parts().scaled, nullptr, seen, place.clip);
  }
  const OwnedRgn shape = shapeIn(place, all, &part);
  if (!shape) return memFullErr;
  if (EmptyRect(&part)) return noErr;
  Picture &turned = parts().turned, &turnedMatte = parts().turnedMatte;
  OSErr error = isSmooth ? turnSmoothly(*this, finer(place.matrix, fineness), finer(part, fineness), &turned)
                         : turnExactly(*this, place.matrix, part, &turned);
  if (error == noErr && place.matte) error = turn(*place.matte, place.matrix, part, &turnedMatte);
  if (error != noErr) return error;
  return copy(turned, place.matte ? &turnedMatte : nullptr, part, shape.get());
}
