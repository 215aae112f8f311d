// Drawing images onto each other.
#include <algorithm>
#include <cstring>

#include "host/buffer_attachments.h"
#include "host/cut.h"
#include "host/fixed.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "host/grevel/transfer.h"
#include "host/mirel/data.h"
#include "kinemo/matrices.h"
#include "kinemo/offscreen_worlds.h"
#include "layout.h"
#include "shared/drawn_gamma.h"

namespace {

constexpr std::uint16_t opaque = 0xFFFF;

std::int16_t shortOf(std::int32_t size) { return static_cast<std::int16_t>(std::min(size, 32767)); }

// From the pixels of an image to those of the movie's box.
MatrixRecord placeOf(const Layout& layout, const PortLayout& port, VIPixelBufferRef image) {
  const Rect pixels{0, 0, shortOf(VIPixelBufferGetHeight(image)), shortOf(VIPixelBufferGetWidth(image))};
  const Rect track{0, 0, FixRound(port.height), FixRound(port.width)};
  MatrixRecord matrix;
  RectMatrix(&matrix, &pixels, &track);
  ConcatMatrix(&port.matrix, &matrix);
  TranslateMatrix(&matrix, -layout.box.left * 0x10000, -layout.box.top * 0x10000);
  return matrix;
}

// Whether nothing but the image is seen, stretched over all of the box.
bool fillsBox(const Layout& layout, const PortLayout& port, VIPixelBufferRef image) {
  if ((port.mode & ~ditherMode) != 0 || port.matte || layout.mask) return false;
  Rect shown{0, 0, shortOf(VIPixelBufferGetHeight(image)), shortOf(VIPixelBufferGetWidth(image))};
  Rect box = layout.box;
  OffsetRect(&box, static_cast<std::int16_t>(-box.left), static_cast<std::int16_t>(-box.top));
  const MatrixRecord matrix = placeOf(layout, port, image);
  return matrix.a > 0 && matrix.d > 0 && GetMatrixType(&matrix) <= scaleTranslateMatrixType &&
         TransformRect(&matrix, &shown, nullptr) && shown == box;
}

// Whether the image, as it is, is what the movie shows.
bool isWhole(const Layout& layout, const PortLayout& port, VIPixelBufferRef image) {
  const MatrixRecord matrix = placeOf(layout, port, image);
  return GetMatrixType(&matrix) == identityMatrixType && fillsBox(layout, port, image);
}

// Whether nothing but pixels of the image is seen, each as it is: cut, mirrored or turned by right angles.
bool keepsPixels(const Layout& layout, const PortLayout& port, VIPixelBufferRef image) {
  if ((port.mode & ~ditherMode) != 0 || port.matte || layout.mask) return false;
  const MatrixRecord matrix = placeOf(layout, port, image);
  const auto isOne = [](Fixed value) { return value == fixedOne || value == -fixedOne; };
  const bool isUpright = isOne(matrix.a) && isOne(matrix.d) && matrix.b == 0 && matrix.c == 0;
  const bool isTurned = isOne(matrix.b) && isOne(matrix.c) && matrix.a == 0 && matrix.d == 0;
  const bool isWithinPixels = (matrix.tx | matrix.ty) & 0xFFFF;
  if (!(isUpright || isTurned) || isWithinPixels || GetMatrixType(&matrix) > linearTranslateMatrixType)
    return false;
  Rect shown{0, 0, shortOf(VIPixelBufferGetHeight(image)), shortOf(VIPixelBufferGetWidth(image))}, common;
  Rect box = layout.box;
  OffsetRect(&box, static_cast<std::int16_t>(-box.left), static_cast<std::int16_t>(-box.top));
  TransformRect(&matrix, &shown, nullptr);
  return SectRect(&shown, &box, &common) && common == box;
}

// The matrix is one that keeps pixels, and all of the new image lies in the other one.
void movePixels(const MatrixRecord& matrix, VIPixelBufferRef from, VIPixelBufferRef to) {
  constexpr std::ptrdiff_t pixelBytes = 8;
  const auto signOf = [](Fixed value) { return value / fixedOne; };
  const int a = signOf(matrix.a), b = signOf(matrix.b), c = signOf(matrix.c), d = signOf(matrix.d);
  const auto rowBytes = static_cast<std::ptrdiff_t>(VIPixelBufferGetBytesPerRow(from));
  const auto* const source = static_cast<const char*>(VIPixelBufferGetBaseAddress(from));
  auto* row = static_cast<char*>(VIPixelBufferGetBaseAddress(to));
  // Each pixel comes from where its middle does, in halves of a pixel.
  const int left = 1 - 2 * signOf(matrix.tx), top = 1 - 2 * signOf(matrix.ty);
  for (std::int32_t y = 0; y < VIPixelBufferGetHeight(to); ++y, row += VIPixelBufferGetBytesPerRow(to)) {
    const int column = (a * left + b * (top + 2 * y) - 1) / 2, line = (c * left + d * (top + 2 * y) - 1) / 2;
    const char* pixel = source + line * rowBytes + column * pixelBytes;
    for (std::int32_t x = 0; x < VIPixelBufferGetWidth(to); ++x, pixel += a * pixelBytes + c * rowBytes)
      std::memcpy(row + x * pixelBytes, pixel, pixelBytes);
  }
}

// The alpha values of a mask: black where all of it counts.
OSErr openMatte(VIPixelBufferRef mask, Picture* matte) {
  constexpr OSType greys = 40;
  const Rect all = rectOf(0, 0, VIPixelBufferGetHeight(mask), VIPixelBufferGetWidth(mask));
  GWorldPtr world = nullptr;
  OSErr error =
      KMNewGWorldFromPtr(&world, greys, &all, nullptr, nullptr, 0, VIPixelBufferGetBaseAddress(mask),
                         static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(mask)));
  if (error == noErr) error = matte->create(all.right, all.bottom);
  if (error == noErr) {
    CopyBits(*GetPortPixMap(world), *GetPortPixMap(matte->world()), &all, &all, copyMode, nullptr);
  }
  if (world) DisposeGWorld(world);
  return error;
}

// Where a mask lets the tracks be seen; NULL when memory is short.
OwnedRgn regionOf(VIPixelBufferRef mask) {
  const auto width = static_cast<std::size_t>(VIPixelBufferGetWidth(mask));
  const auto height = static_cast<std::size_t>(VIPixelBufferGetHeight(mask));
  const std::size_t rowBytes = (width + 15) / 16 * 2;
  std::vector<char> bits(rowBytes * height);
  const auto* row = static_cast<const std::uint8_t*>(VIPixelBufferGetBaseAddress(mask));
  for (std::size_t y = 0; y < height; ++y, row += VIPixelBufferGetBytesPerRow(mask)) {
    for (std::size_t x = 0; x < width; ++x) {
      if (row[x] >= 0x80) bits[y * rowBytes + x / 8] |= static_cast<char>(0x80 >> x % 8);
    }
  }
  const BitMap map{bits.data(),
                   static_cast<std::int16_t>(rowBytes),
                   {0, 0, static_cast<std::int16_t>(height), static_cast<std::int16_t>(width)}};
  OwnedRgn region(NewRgn());
  if (region && BitMapToRegion(region.get(), &map) != noErr) region.reset();
  return region;
}

void fill(const Picture& picture, const Rect& area, const ARGBColor& color) {
  const SavedWorld saved;
  SetGWorld(picture.world(), nullptr);
  const RGBColor back = color.rgb();
  RGBBackColor(&back);
  EraseRect(&area);
}

// Where images are drawn, and how: also how much of each pixel they cover.
class Composition {
 public:
  Composition(const Layout& layout, ImageMaker* converter) : layout_(layout), converter_(converter) {}

  OSErr begin(VIPixelBufferRef onto) {
    if (const OSErr error = openPicture(onto, &picture_)) return error;
    const Rect all = picture_.bounds();
    fill(picture_, all, layout_.background);
    if (layout_.mask) {
      clip_ = regionOf(layout_.mask);
      if (!clip_) return memFullErr;
      if (layout_.drawsBox) {
        if (const OSErr error = fillBox(layout_.boxColor)) return error;
      }
    }
    if (layout_.background.alpha == opaque) return noErr;
    const std::uint16_t share = layout_.background.alpha;
    if (const OSErr error = cover_.create(all.right, all.bottom)) return error;
    fill(cover_, all, {opaque, share, share, share});
    return noErr;
  }

  OSErr add(const PortLayout& port, VIPixelBufferRef image) {
    Image pixels;
    Picture picture, matte;
    OSErr error = converter_->convert(image, &pixels);
    if (error == noErr) error = openPicture(pixels, &picture);
    if (error == noErr && port.matte) error = openMatte(port.matte, &matte);
    if (error != noErr) return error;
    const Placement place{picture_.world(),
                          nullptr,
                          placeOf(layout_, port, image),
                          clip_.get(),
                          static_cast<std::int16_t>(port.mode),
                          port.color,
                          port.matte ? &matte : nullptr};
    error = picture.draw(place);
    return error == noErr && cover_.world() ? addCover(picture, place) : error;
  }

  // Drawing leaves no alpha values of its own.
  void finish() {
    const Rect all = picture_.bounds();
    for (std::int32_t y = 0; y < all.bottom; ++y) {
      std::uint8_t* const row = picture_.row(y);
      const std::uint8_t* const cover = cover_.world() ? cover_.row(y) : nullptr;
      for (std::int32_t x = 0; x < 4 * all.right; x += 4) row[x] = cover ? cover[x + 1] : 0xFF;
    }
  }

 private:
  // The box has a colour of its own where there are no tracks. Behind tracks there is the background.
  OSErr fillBox(const ARGBColor& boxColor) {
    const Rect all = picture_.bounds();
    Picture color, tracks;
    OSErr error = color.create(all.right, all.bottom);
    if (error == noErr) error = openMatte(layout_.mask, &tracks);
    if (error != noErr) return error;
    fill(color, all, boxColor);
    const std::uint16_t share = boxColor.alpha;
    Placement place{picture_.world(), nullptr, identityMatrix, nullptr, blendMode, {share, share, share}};
    error = color.draw(place);
    if (error != noErr) return error;
    fill(color, all, layout_.background);
    place.mode = copyMode;
    place.matte = &tracks;
    return color.draw(place);
  }

  // The same picture in white.
  OSErr addCover(const Picture& picture, Placement place) {
    const Rect all = picture.bounds();
    const std::uint8_t left[] = {static_cast<std::uint8_t>(place.color.red >> 8),
                                 static_cast<std::uint8_t>(place.color.green >> 8),
                                 static_cast<std::uint8_t>(place.color.blue >> 8)};
    const bool leavesOut = place.mode == transparentMode;
    Picture white;
    if (const OSErr error = white.create(all.right, all.bottom)) return error;
    for (std::int32_t y = 0; y < all.bottom; ++y) {
      const std::uint8_t* from = picture.row(y);
      std::uint8_t* to = white.row(y);
      for (std::int32_t x = 0; x < all.right; ++x, from += 4, to += 4) {
        std::memset(to, 0xFF, 4);
        to[0] = !leavesOut ? from[0] : std::equal(left, left + 3, from + 1) ? 0 : 0xFF;
      }
    }
    if (leavesOut || place.mode == alphaOnWhiteMode || place.mode == alphaOnBlackMode) {
      place.mode = straightAlphaMode;
    }
    place.port = cover_.world();
    return white.draw(place);
  }

  const Layout& layout_;
  ImageMaker* const converter_;
  Picture picture_, cover_;
  OwnedRgn clip_;  // NULL: tracks are seen everywhere
};

// The movie time of the image that came last.
void setMovieTime(const std::vector<Image>& images, VIPixelBufferRef composed) {
  Owned<MRTypeRef> latest;
  TimeRecord latestTime{};
  for (const Image& each : images) {
    const Owned<MRTypeRef> data = heldAttachment(each, kVIBufferMovieTimeKey);
    if (!data || MRGetTypeID(data) != MRDataGetTypeID()) continue;
    TimeRecord time{};
    if (MRDataGetLength(static_cast<MRDataRef>(data.get())) != sizeof time) continue;
    std::memcpy(&time, MRDataGetBytes(static_cast<MRDataRef>(data.get())), sizeof time);
    if (latest && static_cast<double>(time.value) * latestTime.scale <=
                      static_cast<double>(latestTime.value) * time.scale) {
      continue;
    }
    latest = data;
    latestTime = time;
  }
  if (latest)
    VIBufferSetAttachment(composed, kVIBufferMovieTimeKey, latest, kVIAttachmentModeShouldPropagate);
}

}  // namespace

OSErr compose(const Layout& layout, const std::vector<Image>& images, ImageMakers* makers, Image* composed) {
  composed->reset();
  const auto front = std::find_if(images.rbegin(), images.rend(), [](const Image& each) { return each; });
  if (front == images.rend() || EmptyRect(&layout.box)) return noErr;
  // What lies behind it is hidden.
  const PortLayout& port = layout.ports[static_cast<std::size_t>(images.rend() - front) - 1];
  if (isWhole(layout, port, *front)) {
    *composed = *front;
    return noErr;
  }
  const std::int32_t width = layout.box.right - layout.box.left, height = layout.box.bottom - layout.box.top;
  // Drawing would leave 8 bits of each colour.
  const bool isStretched = isDeep(*front) && fillsBox(layout, port, *front);
  if (isStretched || (isDeep(*front) && keepsPixels(layout, port, *front))) {
    const OSErr error = isStretched ? makers->whole.stretch(*front, width, height, composed)
                                    : makers->whole.make(width, height, composed, 'b64a');
    if (error == noErr && !isStretched) movePixels(placeOf(layout, port, *front), *front, *composed);
    if (error == noErr) stateDrawnGamma(*composed);
    if (error == noErr) setMovieTime(images, *composed);
    return error;
  }
  OSErr error = makers->whole.make(width, height, composed);
  if (error != noErr) return error;
  Composition composition(layout, &makers->converted);
  error = composition.begin(*composed);
  for (std::size_t i = 0; i < images.size() && error == noErr; ++i) {
    if (images[i]) error = composition.add(layout.ports[i], images[i]);
  }
  if (error != noErr) return error;
  composition.finish();
  stateDrawnGamma(*composed);
  setMovieTime(images, *composed);
  return noErr;
}
