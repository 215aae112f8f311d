// Drawing images onto each other.
#include <algorithm>
#include <cstring>

#include "composition.h"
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
#include "shared/drawn_gamma.h"

namespace {

constexpr std::uint16_t opaque = 0xFFFF;

// The sides of a Rect have 16 bits: 40000 becomes 32767 instead of a negative number.
std::int16_t shortOf(std::int32_t size) { return static_cast<std::int16_t>(std::min(size, 32767)); }

// From the pixels of an image to those of the movie's box.
MatrixRecord placeOf(const Layout& layout, const PortLayout& port, VIPixelBufferRef image) {
  // Three steps whose order matters: the pixels are scaled to the track's size, `port.matrix`
  // takes them to the movie, and the box's corner becomes the origin. With 320 x 240 pixels, a
  // track of 640 x 480, an identity matrix and a box at left 100, top 50, pixel (10, 10) goes to
  // (20, 20) and then to (-80, -30). 0x10000 is 1 in fixed point.
  const Rect pixels{0, 0, shortOf(VIPixelBufferGetHeight(image)), shortOf(VIPixelBufferGetWidth(image))};
  const Rect track{0, 0, FixRound(port.height), FixRound(port.width)};
  MatrixRecord matrix;
  RectMatrix(&matrix, &pixels, &track);
  ConcatMatrix(&port.matrix, &matrix);
  TranslateMatrix(&matrix, -layout.box.left * 0x10000, -layout.box.top * 0x10000);
  return matrix;
}

// Whether the image, as it is, is what the movie shows.
bool isWhole(const Layout& layout, const PortLayout& port, VIPixelBufferRef image) {
  // Apart from the dither bit the mode must be 0, plain copying. Any other mode, a matte or a mask
  // would let something behind the image show.
  if ((port.mode & ~ditherMode) != 0 || port.matte || layout.mask) return false;
  const MatrixRecord matrix = placeOf(layout, port, image);
  return GetMatrixType(&matrix) == identityMatrixType &&
         VIPixelBufferGetWidth(image) == layout.box.right - layout.box.left &&
         VIPixelBufferGetHeight(image) == layout.box.bottom - layout.box.top;
}

// Where a mask lets the tracks be seen; NULL when memory is short.
OwnedRgn regionOf(VIPixelBufferRef mask) {
  const auto width = static_cast<std::size_t>(VIPixelBufferGetWidth(mask));
  const auto height = static_cast<std::size_t>(VIPixelBufferGetHeight(mask));
  // One bit for each pixel, in rows of whole 16-bit words: a width of 20 gives 35 / 16 * 2 = 4
  // bytes.
  const std::size_t rowBytes = (width + 15) / 16 * 2;
  std::vector<char> bits(rowBytes * height);
  const auto* row = static_cast<const std::uint8_t*>(VIPixelBufferGetBaseAddress(mask));
  for (std::size_t y = 0; y < height; ++y, row += VIPixelBufferGetBytesPerRow(mask)) {
    for (std::size_t x = 0; x < width; ++x) {
      // The leftmost pixel is the highest bit: x = 10 sets 0x80 >> 2 = 0x20 in byte 1. Greys from
      // 0x80 up count as seen, so the edge of the region is hard.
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

void fill(const Picture& picture, const RGBColor& color) {
  const SavedWorld saved;
  // EraseRect paints in the back colour of the current port, so the picture's world has to be
  // current first.
  SetGWorld(picture.world(), nullptr);
  const Rect all = picture.bounds();
  RGBBackColor(&color);
  EraseRect(&all);
}

// As a port does it, and also how much of each pixel the images cover.
class PlainComposition : public Composition {
 public:
  OSErr begin(VIPixelBufferRef onto, const Layout& layout) override {
    if (const OSErr error = openPicture(onto, &picture_)) return error;
    const ARGBColor &behind = layout.background, &box = layout.boxColor;
    const RGBColor share{behind.alpha, behind.alpha, behind.alpha};
    const Rect all = picture_.bounds();
    // On an opaque background every pixel ends up covered, so `cover_` is made only for others. It
    // is a second picture in greys whose brightness is the alpha value of the result, beginning
    // with that of the background.
    const bool isCovered = behind.alpha == opaque;
    OSErr error = isCovered ? OSErr{noErr} : cover_.create(all.right, all.bottom);
    if (error != noErr) return error;
    fill(picture_, behind.rgb());
    if (!isCovered) fill(cover_, share);
    if (!layout.mask || !layout.drawsBox) return noErr;
    error = fillBox(layout, box.rgb(), behind.rgb(), picture_);
    return error == noErr && !isCovered ? fillBox(layout, {opaque, opaque, opaque}, share, cover_) : error;
  }

  OSErr add(VIPixelBufferRef image, Placement place) override {
    Picture picture;
    OSErr error = openPicture(image, &picture);
    if (error != noErr) return error;
    place.port = picture_.world();
    error = picture.draw(place);
    // The same placement is drawn twice, once in colour and once as coverage, so both pictures
    // stay in step.
    return error == noErr && cover_.world() ? addCover(picture, place) : error;
  }

  // Drawing leaves no alpha values of its own.
  void finish() override {
    const Rect all = picture_.bounds();
    for (std::int32_t y = 0; y < all.bottom; ++y) {
      std::uint8_t* const row = picture_.row(y);
      const std::uint8_t* const cover = cover_.world() ? cover_.row(y) : nullptr;
      // Byte 0 of a pixel is alpha. `cover_` is grey, so its red byte at x + 1 stands for all
      // three colours; without a cover the result is opaque.
      for (std::int32_t x = 0; x < 4 * all.right; x += 4) row[x] = cover ? cover[x + 1] : 0xFF;
    }
  }

 private:
  // The box has a colour of its own where there are no tracks. Behind tracks there is the background.
  static OSErr fillBox(const Layout& layout, const RGBColor& boxColor, const RGBColor& behind,
                       const Picture& onto) {
    // Works in two passes: the box colour is blended over everything with the weight of its alpha,
    // then `behind` is copied back through the mask, where the tracks are. For `cover_` the box
    // colour is white, so a box alpha of 0x8000 over an alpha of 0 gives about half.
    const Rect all = onto.bounds();
    Picture color, tracks;
    OSErr error = color.create(all.right, all.bottom);
    if (error == noErr) error = openMatte(layout.mask, &tracks);
    if (error != noErr) return error;
    fill(color, boxColor);
    const std::uint16_t share = layout.boxColor.alpha;
    Placement place{onto.world(), nullptr, identityMatrix, nullptr, blendMode, {share, share, share}};
    error = color.draw(place);
    if (error != noErr) return error;
    fill(color, behind);
    place.mode = copyMode;
    place.matte = &tracks;
    return color.draw(place);
  }

  // The same picture in white.
  OSErr addCover(const Picture& picture, Placement place) {
    // White is drawn with the alpha of the picture, so `cover_` gets brighter by as much as the
    // image covers. `place` is a copy and may be changed here.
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
        // With transparentMode the colour decides and not the alpha: pixels of exactly the
        // left-out colour get 0, all others 0xFF. The colour's 16 bits are cut to 8 for this,
        // 0xFFFF to 0xFF.
        to[0] = !leavesOut ? from[0] : std::equal(left, left + 3, from + 1) ? 0 : 0xFF;
      }
    }
    // The white is not mixed with black or white beforehand, and left-out pixels are now marked by
    // alpha, so plain alpha is the right mode for these.
    if (leavesOut || place.mode == alphaOnWhiteMode || place.mode == alphaOnBlackMode) {
      place.mode = straightAlphaMode;
    }
    place.port = cover_.world();
    return white.draw(place);
  }

  Picture picture_, cover_;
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
    // Compares value / scale by multiplying crosswise: 1000 / 600 is later than 45 / 30, as 1000 *
    // 30 = 30000 is more than 45 * 600 = 27000. At equal times the earlier image in the list
    // stays.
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

OSErr openMatte(VIPixelBufferRef mask, Picture* matte) {
  constexpr OSType greys = 40;
  const Rect all = rectOf(0, 0, VIPixelBufferGetHeight(mask), VIPixelBufferGetWidth(mask));
  GWorldPtr world = nullptr;
  // This world lies directly on the mask's pixels and owns none of them. CopyBits turns the greys
  // into a picture of its own, after which the world can go, also when `create` has failed.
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

// `images[i]` belongs to `layout.ports[i]`, and later images are drawn over earlier ones. Empty
// entries are allowed and skipped; if all are empty, or the box is, `composed` stays empty with
// noErr.
OSErr compose(const Layout& layout, const std::vector<Image>& images, ImageMakers* makers, Image* composed) {
  composed->reset();
  const auto front = std::find_if(images.rbegin(), images.rend(), [](const Image& each) { return each; });
  if (front == images.rend() || EmptyRect(&layout.box)) return noErr;
  // What lies behind it is hidden.
  if (isWhole(layout, layout.ports[static_cast<std::size_t>(images.rend() - front) - 1], *front)) {
    *composed = *front;
    return noErr;
  }
  // One deep image is enough to make the whole composition deep, and then all images are converted
  // to that format.
  const bool hasDeepColors =
      std::any_of(images.begin(), images.end(), [](const Image& each) { return each && isDeep(each); });
  const std::int32_t format = hasDeepColors ? 'b64a' : 32;
  OwnedRgn clip;  // none: tracks are seen everywhere
  if (layout.mask) {
    clip = regionOf(layout.mask);
    // Must not go on without a region, since no clip means that tracks are seen everywhere.
    if (!clip) return memFullErr;
  }
  const std::int32_t width = layout.box.right - layout.box.left, height = layout.box.bottom - layout.box.top;
  OSErr error = makers->whole.make(width, height, composed, format);
  if (error != noErr) return error;
  std::shared_ptr<Composition> composition;
  if (!hasDeepColors) {
    composition = std::make_shared<PlainComposition>();
  } else {
    const Lock lock(makers->mutex);
    // Taken out under the lock, so that another thread that composes meanwhile makes its own.
    composition = makers->deepComposition ? std::move(makers->deepComposition) : newDeepComposition();
  }
  error = composition->begin(*composed, layout);
  for (std::size_t i = 0; i < images.size() && error == noErr; ++i) {
    if (!images[i]) continue;
    const PortLayout& port = layout.ports[i];
    Image pixels;
    Picture matte;
    error = makers->converted.convert(images[i], &pixels, format);
    if (error == noErr && port.matte) error = openMatte(port.matte, &matte);
    if (error != noErr) return error;
    // The place is worked out from the image as it came, the drawing done from the converted
    // pixels.
    error = composition->add(
        pixels, {nullptr, nullptr, placeOf(layout, port, images[i]), clip.get(),
                 static_cast<std::int16_t>(port.mode), port.color, port.matte ? &matte : nullptr});
  }
  if (error != noErr) return error;
  composition->finish();
  if (hasDeepColors) {
    const Lock lock(makers->mutex);
    // Put back only after `finish`; one that met an error is dropped and made anew next time.
    makers->deepComposition = std::move(composition);
  }
  stateDrawnGamma(*composed);
  setMovieTime(images, *composed);
  return noErr;
}
