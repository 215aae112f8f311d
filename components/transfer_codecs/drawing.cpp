// Draws uncompressed images. Where pixels only have to be copied or converted that is done row by row; Grevel
// does everything else, so that such images look like all other copies.
#include <algorithm>
#include <cstring>
#include <utility>

#include "codecs.h"
#include "host/components.h"
#include "host/cut.h"
#include "host/errors.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/owned_world.h"
#include "host/grevel/transfer.h"
#include "image.h"
#include "imagesession/transfer/resampling.h"
#include "kinemo/errors.h"
#include "kinemo/image_properties.h"
#include "kinemo/matrices.h"
#include "kinemo/offscreen_worlds.h"

namespace {

// A unique_ptr to PixMap* holds a PixMap**, which is just what a PixMapHandle is, so handles fit
// in without a wrapper.
struct DisposesPixMap {
  void operator()(PixMapHandle map) const { DisposePixMap(map); }
};
using OwnedPixMap = std::unique_ptr<PixMap*, DisposesPixMap>;

// Grevel treats drawing in the current port in a special way, so another one is current meanwhile.
class OwnPort {
 public:
  // The colours that some transfer modes work with belong to the port. The background is therefore
  // read before the switch and set again in the new port, together with the opColor of the
  // parameters. One pixel is enough, as the drawing goes to other pixel maps.
  explicit OwnPort(const CodecDecompressParams& parameters) {
    GetGWorld(&port_, &device_);
    RGBColor background;
    GetBackColor(&background);
    constexpr Rect onePixel{0, 0, 1, 1};
    // On failure the old port simply stays current. Users have to ask isThere() before they draw.
    if (NewGWorld(&own_, 32, &onePixel, nullptr, nullptr, 0) != noErr) return;
    SetGWorld(own_, device_);
    RGBBackColor(&background);
    SetPortOpColor(own_, &parameters.opColor);
  }
  ~OwnPort() {
    // The old port comes back first, so that the world is not the current port when it is disposed
    // of.
    SetGWorld(port_, device_);
    if (own_) DisposeGWorld(own_);
  }
  // A copy would dispose of the same world twice.
  OwnPort(const OwnPort&) = delete;
  OwnPort& operator=(const OwnPort&) = delete;
  bool isThere() const { return own_ != nullptr; }

 private:
  CGrafPtr port_ = nullptr;
  GDHandle device_ = nullptr;
  GWorldPtr own_ = nullptr;
};

// Above this mustResample() may scale the image itself. Below it modeFor() gives up dithering even
// for an image that shrinks.
constexpr std::uint32_t usualAccuracy = 0x300;

// Draws one image once. draw() finds the part of the image (from_) and the area of the destination
// (area_), then takes one of three ways: rows are converted directly, Grevel draws into the
// destination, or Grevel draws into a world of 32 bits whose changes are written back. The
// parameters are held by reference and must outlive the object.
class Drawing {
 public:
  explicit Drawing(const CodecDecompressParams& parameters)
      : parameters_(parameters),
        source_(parameters.sourceRect),
        pixels_(parameters.destination),
        format_(formatOf(pixels_)) {
    // Codecs get the record without its mark.
    pixels_.rowBytes = static_cast<std::int16_t>(pixels_.rowBytes | pixelMapMark);
  }

  OSErr draw() {
    // The image has to be open before anything else, since the rectangles are cut to the size of
    // its rows.
    if (const OSErr error = image_.open(parameters_)) return error;
    const Rows& rows = image_.rows();
    const Rect all = rectOf(0, 0, rows.height, rows.width);
    if (!SectRect(&source_, &all, &from_) ||
        !SectRect(&parameters_.destinationRect, &pixels_.bounds, &area_)) {
      // Nothing to draw is a success, here and below.
      return noErr;
    }
    // Into 16 bits only Grevel draws, which spreads what is lost.
    if (format_ != 16) {
      // For 16 bits target_ stays without a format. That alone keeps isMovedOnly() from choosing
      // convertRows().
      target_ = areaAt(format_, pixels_.baseAddr, KMGetPixMapPtrRowBytes(&pixels_),
                       pixels_.bounds.right - pixels_.bounds.left, image_.rows().area.is709);
    }
    if (!isDepth(format_) && !target_.format) return codecCannotDoIt;
    // Has to come before the place is worked out, because it replaces the image and source_.
    // Afterwards the sizes agree, and the image may even go through convertRows().
    if (mustResample()) {
      if (const OSErr error = resample()) return error;
    }
    // Only what there is of the image has a place.
    const Rect &from = source_, &to = parameters_.destinationRect;
    // Where the whole image would lie if it is not scaled: with a source from 20 and a destination
    // from 50, its column 0 is at 30. Pixels of the destination that lie outside this have nothing
    // to show.
    Rect place = rectOf(0, 0, rows.height, rows.width);
    OffsetRect(&place, static_cast<std::int16_t>(to.left - from.left),
               static_cast<std::int16_t>(to.top - from.top));
    if (isSameSize() && !SectRect(&place, &area_, &area_)) return noErr;
    // Needs the final area_, and settles isMasked_, which isMovedOnly() asks for next.
    if (!cutToMask()) return noErr;
    if (isMovedOnly()) return convertRows();
    // Grevel can draw into the other depths itself. Pixels of 24 bits and coded formats need the
    // detour through four bytes.
    return isDepth(format_) && format_ != 24 ? copyTo(pixels_) : drawThroughWorld();
  }

 private:
  bool isUpright() const {
    // Scaled and moved at most, and not mirrored: a negative factor would pass the test of the
    // type, but CopyBits between two rectangles cannot turn an image over.
    const MatrixRecord& matrix = *parameters_.matrix;
    return GetMatrixType(&matrix) <= scaleTranslateMatrixType && matrix.a > 0 && matrix.d > 0;
  }

  bool isSameSize() const {
    // Compares the whole rectangles and not from_ and area_, which may have been cut on different
    // sides.
    const Rect &from = source_, &to = parameters_.destinationRect;
    return isUpright() && from.right - from.left == to.right - to.left &&
           from.bottom - from.top == to.bottom - to.top;
  }
  bool isBand() const {
    constexpr std::uint32_t both = codecConditionFirstBand | codecConditionLastBand;
    // An image in one piece is its first and its last band at once, so a single missing flag means
    // a band.
    return (parameters_.conditionFlags & both) != both;
  }

  // A mask that is a rectangle only makes the area smaller. False when nothing is left.
  bool cutToMask() {
    const RgnHandle mask = parameters_.maskRegion;
    isMasked_ = mask || parameters_.maskBits;
    // A mask of bits, or a region of another shape, stays a mask and is applied by getMask()
    // later.
    if (!mask || !IsRegionRectangular(mask)) return true;
    Rect shape, part;
    GetRegionBounds(mask, &shape);
    if (!SectRect(&shape, &area_, &part)) return false;
    // Has to be cleared before isMovedOnly() is asked, which refuses whatever is masked.
    isMasked_ = false;
    if (part == area_) return true;
    // Grevel needs the mask, since a picture that is scaled cannot be cut like its place.
    const Rect whole = std::exchange(area_, part);
    // The smaller area is tried first: with an area from 0 to 100 and a mask from 10 to 50, rows
    // that are only moved are converted from 10 to 50, and no mask is needed. Otherwise area and
    // mask are put back.
    if (isMovedOnly()) return true;
    area_ = whole;
    isMasked_ = true;
    return true;
  }

  // Whether each pixel goes to one place.
  bool isMovedOnly() const {
    // Dithering is taken off first, so a dithered copy counts as a plain one. Both sides must have
    // a format that copyRow() can work with; indexed images have none and go to Grevel.
    const std::int16_t mode = parameters_.transferMode & ~ditherMode;
    const bool isPlain = mode == copyMode || (mode >= 0x100 && mode <= 0x102);
    return isPlain && !isMasked_ && isSameSize() && image_.rows().area.format && target_.format;
  }

  OSErr convertRows() {
    const Rows& rows = image_.rows();
    const Rect &from = source_, &to = parameters_.destinationRect;
    // x is a column of the image, while y is what has to be added to a row of the destination.
    // With a source from 20, a destination from 50 and an area from 60, x is 30. Neither falls
    // before the image, since draw() has cut the area to its place.
    const int x = from.left + area_.left - to.left, y = from.top - to.top;
    // No one clips behind copyRow(), so the width ends with the row of the image at the latest.
    const int width = std::min<int>(area_.right - area_.left, rows.width - x);
    if (width <= 0) return noErr;
    for (int v = area_.top; v < area_.bottom && y + v < rows.height; ++v) {
      copyRow(rows.area, x, y + v, target_, area_.left - pixels_.bounds.left, v - pixels_.bounds.top, width);
    }
    return noErr;
  }

  // Whoever asks for more than the usual accuracy wants each pixel of the image to count. Sizes far beyond
  // the port would need more memory than there is.
  bool mustResample() const {
    // A band lacks the rows beside it that scaling would mix in, and a source that is only partly
    // there would be stretched over the whole destination. A side may be as long as the longer of
    // source and port: from 640 pixels into a port of 800, up to 800.
    const Rect &to = parameters_.destinationRect, &port = pixels_.bounds;
    const auto isSmall = [](int side, int one, int other) { return side <= std::max(one, other); };
    return parameters_.accuracy > usualAccuracy && isUpright() && !isSameSize() && !isBand() &&
           from_ == source_ &&
           isSmall(to.right - to.left, source_.right - source_.left, port.right - port.left) &&
           isSmall(to.bottom - to.top, source_.bottom - source_.top, port.bottom - port.top);
  }

  // Scales the part into a buffer of its own and puts that in the place of the image, so that the
  // rest of draw() finds one of the right size. 64 bits are used only if both image and
  // destination are deep, since otherwise the gain would be lost again.
  OSErr resample() {
    const PixelFormat* const own = image_.rows().area.format;
    const bool isDeep = own && own->isDeep() && target_.format && target_.format->isDeep();
    const OSType format = isDeep ? OSType{'b64a'} : OSType{32};
    const auto side = [](int length) { return static_cast<std::uint32_t>(length); };
    const auto bufferOf = [&](std::vector<std::uint8_t>& pixels, std::uint32_t width, std::uint32_t height) {
      const std::size_t rowBytes = (isDeep ? std::size_t{8} : std::size_t{4}) * width;
      pixels.resize(rowBytes * height);
      return RastraBuffer{pixels.data(), height, width, rowBytes};
    };
    std::vector<std::uint8_t> whole, scaled;
    if (const OSErr error = flatten(format, &whole)) return error;
    const Rect& to = parameters_.destinationRect;
    const int width = to.right - to.left, height = to.bottom - to.top;
    // Stays zero when the description says nothing of fields, and the image is then scaled as a
    // whole.
    FieldInformation fields{};
    ICMImageDescriptionGetProperty(parameters_.description, 'idsc', 'fiel', sizeof fields, &fields, nullptr);
    const OSErr error =
        icmScale(bufferOf(whole, side(from_.right - from_.left), side(from_.bottom - from_.top)),
                 bufferOf(scaled, side(width), side(height)), nullptr, rastraEdgeExtend,
                 isDeep ? icmImageScale_ARGB16 : icmImageScale_ARGB8888, fields.count == 2);
    if (error != noErr) return error;
    image_.replace(format, std::move(scaled), width, height);
    // Both rectangles now mean the new image, which begins at 0, 0 and is as large as the
    // destination. That makes isSameSize() true.
    source_ = from_ = {0, 0, static_cast<std::int16_t>(height), static_cast<std::int16_t>(width)};
    return noErr;
  }

  // The part that is drawn. Of indexed images only in 32 bits.
  OSErr flatten(OSType format, std::vector<std::uint8_t>* argb) {
    // resample() asks for 64 bits only when the image has a format, so what remains below is
    // wanted in 32.
    if (image_.rows().area.format) {
      *argb = image_.rows().read(from_, format);
      return noErr;
    }
    PixMapHandle made = nullptr;
    if (const OSErr error = image_.makePixMap(parameters_.description, from_, 32, &made)) return error;
    const OwnedPixMap source(made);
    const std::int32_t rowBytes = (from_.right - from_.left) * 4;
    argb->resize(static_cast<std::size_t>(rowBytes) * static_cast<std::size_t>(from_.bottom - from_.top));
    GWorldPtr flat = nullptr;
    // The world draws straight into the vector, which therefore must not change its size while the
    // world exists.
    const OSErr error = KMNewGWorldFromPtr(&flat, 32, &from_, nullptr, nullptr, 0, argb->data(), rowBytes);
    if (error != noErr) return error;
    const OwnedWorld owned(flat);
    const OwnPort port(parameters_);
    if (!port.isThere()) return memFullErr;
    // CopyBits returns no error. The old one is cleared, so that GVError() tells of this drawing
    // only.
    LMSetGVErr(noErr);
    CopyBits(*made, *GetPortPixMap(flat), &from_, &from_, copyMode, nullptr);
    return GVError();
  }

  // What may be drawn of the area, or NULL for all.
  OSErr getMask(OwnedRgn* mask) const {
    // The mask stays empty, which CopyBits takes as no mask at all.
    if (!isMasked_) return noErr;
    mask->reset(NewRgn());
    if (!*mask) return memFullErr;
    if (parameters_.maskRegion) {
      CopyRgn(parameters_.maskRegion, mask->get());
      return noErr;
    }
    // Only the record is copied, and the bits are shared. Its bounds are moved so that the first
    // bit falls on the upper left corner of the destination.
    BitMap bits = *parameters_.maskBits;
    const Rect& to = parameters_.destinationRect;
    OffsetRect(&bits.bounds, static_cast<std::int16_t>(to.left - bits.bounds.left),
               static_cast<std::int16_t>(to.top - bits.bounds.top));
    return BitMapToRegion(mask->get(), &bits);
  }

  // Strong colours of video have no place in 32 bits. Where Grevel only moves bytes and takes their mean,
  // they need not mean colours.
  OSType formatForGrevel() const {
    const PixelFormat* const own = image_.rows().area.format;
    const bool isVideo =
        own && own->kind == PixelKind::video && target_.format && target_.format->kind == PixelKind::video;
    // copyTo() and drawThroughWorld() both ask here and so agree on what the four bytes of a pixel
    // mean. Other modes calculate with colours and need real ones.
    return isVideo && (parameters_.transferMode & ~ditherMode) == copyMode ? OSType{'v408'} : OSType{32};
  }

  // The destination is either the real pixel map or the world of drawThroughWorld(), which has the
  // same coordinates. Area, mask and matrix therefore hold for both.
  OSErr copyTo(const PixMap& destination) {
    PixMapHandle made;
    if (const OSErr error = image_.makePixMap(parameters_.description, from_, formatForGrevel(), &made))
      return error;
    const OwnedPixMap source(made);
    OwnedRgn mask;
    if (const OSErr error = getMask(&mask)) return error;
    const OwnPort port(parameters_);
    if (!port.isThere()) return memFullErr;
    LMSetGVErr(noErr);
    // The rows of a band seldom begin just where those of its place do, so there the matrix counts.
    if (isUpright() && (isSameSize() || !isBand())) {
      // The scale comes from the whole source, not from the part that exists: if only 80 of 100
      // columns are there, stretching from_ would make them too wide.
      const Rect &from = source_, &to = parameters_.destinationRect;
      const bool shrinks =
          to.right - to.left < from.right - from.left || to.bottom - to.top < from.bottom - from.top;
      CopyBits(*made, &destination, &from, &to, modeFor(**made, destination, shrinks), mask.get());
      return GVError();
    }
    return copyTurned(*made, destination, std::move(mask));
  }

  // Nothing is gained by dithering when every colour is there.
  std::int16_t modeFor(const PixMap& source, const PixMap& destination, bool shrinks) const {
    // A source of 4 bits in a destination of 8 counts as having its colours, one of 8 in a
    // destination of 4 does not. When an image shrinks, pixels are mixed into new colours, so
    // dithering stays unless little accuracy is asked for.
    const bool hasColors = source.pixelSize <= 8 && destination.pixelSize >= source.pixelSize;
    const bool isExact = hasColors && (parameters_.accuracy < usualAccuracy || !shrinks);
    return parameters_.transferMode == ditherMode && isExact ? std::int16_t{copyMode}
                                                             : parameters_.transferMode;
  }

  // What the turned image covers, as whoever cuts it out later will see it. Bands must not cover each other,
  // so they have none.
  OwnedRgn outline() const {
    // An empty result is no error: a turned image is then drawn without going on at its edges.
    OwnedRgn shape(isUpright() || isBand() ? nullptr : NewRgn());
    if (!shape) return shape;
    RectRgn(shape.get(), &from_);
    if (ComplexTransformRgn(parameters_.matrix, shape.get()) != noErr) shape.reset();
    return shape;
  }

  // Looks up each pixel of the area in the image, then copies those that are in it.
  OSErr copyTurned(const PixMap* source, const PixMap& destination, OwnedRgn mask) {
    MatrixRecord inverse;
    // The way leads back from the destination to the image, so each pixel of the area is looked up
    // once and enlarging leaves no holes.
    InverseMatrix(parameters_.matrix, &inverse);
    GWorldPtr flat = nullptr, turned = nullptr;
    OSErr error = NewGWorld(&flat, 32, &from_, nullptr, nullptr, 0);
    // Owned at once, so that the first world is freed even if the second cannot be made.
    const OwnedWorld ownedFlat(flat);
    if (error == noErr) error = NewGWorld(&turned, 32, &area_, nullptr, nullptr, 0);
    const OwnedWorld ownedTurned(turned);
    const int width = area_.right - area_.left, height = area_.bottom - area_.top;
    // Rows of a BitMap have an even number of bytes: 17 pixels take (17 + 15) / 16 * 2 = 4.
    const std::size_t maskBytes = static_cast<std::size_t>(width + 15) / 16 * 2;
    std::vector<char> bits;
    if (error == noErr) {
      // A plain copy into 32 bits; the transfer mode is applied once, at the very end.
      CopyBits(source, *GetPortPixMap(flat), &from_, &from_, copyMode, nullptr);
      bits.resize(maskBytes * static_cast<std::size_t>(height));
      const OwnedRgn whole = outline();
      turn(inverse, *GetPortPixMap(flat), *GetPortPixMap(turned), bits.data(), maskBytes,
           isUpright() || whole);
      const BitMap covered{bits.data(), static_cast<std::int16_t>(maskBytes), area_};
      const OwnedRgn shape(NewRgn());
      error = shape ? BitMapToRegion(shape.get(), &covered) : OSErr{memFullErr};
      // With an outline, turn() has filled the whole area from the edge pixels. Only this cut
      // gives the image its shape again.
      if (error == noErr && whole) SectRgn(whole.get(), shape.get(), shape.get());
      if (error == noErr && mask) SectRgn(mask.get(), shape.get(), shape.get());
      if (error == noErr) {
        CopyBits(*GetPortPixMap(turned), &destination, &area_, &area_, parameters_.transferMode, shape.get());
        error = GVError();
      }
    }
    return error;
  }

  // The last pixels of the image may go on beside it.
  void turn(const MatrixRecord& inverse, const PixMap* flat, const PixMap* turned, char* bits,
            std::size_t maskBytes, bool goesOn) const {
    const Ptr from = PixMapForReading(*flat).address, to = PixMapForReading(*turned).address;
    const std::ptrdiff_t fromRowBytes = KMGetPixMapPtrRowBytes(flat),
                         toRowBytes = KMGetPixMapPtrRowBytes(turned);
    const int width = area_.right - area_.left;
    std::vector<FixedPoint> points(static_cast<std::size_t>(width));
    for (int v = area_.top; v < area_.bottom; ++v) {
      char* const row = to + (v - area_.top) * toRowBytes;
      char* const rowBits = bits + static_cast<std::size_t>(v - area_.top) * maskBytes;
      // The centre of each pixel is looked up, in numbers with 16 bits behind the point: column 10
      // becomes 10.5. With corners instead, the result would be off by half a pixel.
      for (int i = 0; i < width; ++i)
        points[static_cast<std::size_t>(i)] = {((area_.left + i) << 16) + 0x8000, (v << 16) + 0x8000};
      TransformFixedPoints(&inverse, points.data(), width);
      for (int i = 0; i < width; ++i) {
        const FixedPoint& point = points[static_cast<std::size_t>(i)];
        // The shift rounds down below zero too, so -0.25 becomes -1 and lies outside, not in
        // column 0.
        int x = point.x >> 16, y = point.y >> 16;
        if (goesOn) {
          x = std::clamp<int>(x, from_.left, from_.right - 1);
          y = std::clamp<int>(y, from_.top, from_.bottom - 1);
        }
        if (x < from_.left || x >= from_.right || y < from_.top || y >= from_.bottom) continue;
        std::memcpy(row + 4 * i, from + (y - from_.top) * fromRowBytes + 4 * (x - from_.left), 4);
        // The leftmost pixel has the highest bit: pixel 10 sets 0x20 in byte 1. Pixels that were
        // skipped above keep their 0 and are not copied.
        rowBits[i / 8] = static_cast<char>(rowBits[i / 8] | 0x80 >> i % 8);
      }
    }
  }

  // Grevel draws in pixels of four bytes, and only pixels that have changed are written back: others stay as
  // exact as they are.
  OSErr drawThroughWorld() {
    // The area is read into four bytes a pixel, drawn upon there and compared with what was read.
    // It is first widened to whole blocks, as pixels of one block cannot be written singly.
    Rect whole = area_;
    const int block = target_.format->pixels;
    const auto step = static_cast<std::size_t>(block);
    // Blocks are counted from the left edge of the pixel map. With blocks of 6 and an area from 8
    // to 20, it becomes 6 to 24.
    whole.left = static_cast<std::int16_t>(whole.left - (whole.left - pixels_.bounds.left) % block);
    const int last = whole.left + (whole.right - whole.left + block - 1) / block * block;
    // The last block of a row may be cut off by the edge of the pixel map.
    whole.right = static_cast<std::int16_t>(std::min<int>(last, pixels_.bounds.right));
    const auto width = static_cast<std::size_t>(whole.right - whole.left);
    const auto height = static_cast<std::size_t>(whole.bottom - whole.top);
    std::vector<std::uint8_t> before(width * 4 * height);
    const int x = whole.left - pixels_.bounds.left, y = whole.top - pixels_.bounds.top;
    const auto areaOf = [&](std::vector<std::uint8_t>& pixels) {
      return areaAt(formatForGrevel(), pixels.data(), static_cast<std::ptrdiff_t>(width * 4),
                    static_cast<int>(width), target_.is709);
    };
    for (int v = 0; v < whole.bottom - whole.top; ++v)
      copyRow(target_, x, y + v, areaOf(before), 0, v, static_cast<int>(width));
    // The pixels as read are kept, for the comparison as well as for modes that mix the image with
    // what is there.
    std::vector<std::uint8_t> drawn = before;
    GWorldPtr world;
    OSErr error = KMNewGWorldFromPtr(&world, 32, &whole, nullptr, nullptr, 0, drawn.data(),
                                     static_cast<std::int32_t>(width * 4));
    if (error != noErr) return error;
    error = copyTo(**GetPortPixMap(world));
    // Disposed of before the error is looked at, so that both ways free it. The pixels are in the
    // vector and remain.
    DisposeGWorld(world);
    if (error != noErr) return error;
    for (std::size_t v = 0; v < height; ++v) {
      const std::uint8_t *old = &before[v * width * 4], *row = &drawn[v * width * 4];
      const auto isSame = [&](std::size_t i) {
        // Compares a whole block, or what the row has left of it.
        return std::memcmp(old + 4 * i, row + 4 * i, 4 * std::min(step, width - i)) == 0;
      };
      for (std::size_t i = 0, end; i < width; i = end) {
        // Changed blocks that touch are written in one go: with blocks of 2, where those at 2 and
        // 4 have changed and that at 6 has not, pixels 2 to 6 are copied. Each run begins with a
        // block, which copyRow() needs for such formats.
        end = i + step;
        if (isSame(i)) continue;
        while (end < width && !isSame(end)) end += step;
        end = std::min(end, width);
        copyRow(areaOf(drawn), static_cast<int>(i), static_cast<int>(v), target_, x + static_cast<int>(i),
                y + static_cast<int>(v), static_cast<int>(end - i));
      }
    }
    return noErr;
  }

  // The base of a world may be a handle instead of an address, and a flag in the version tells
  // which. Reading without this test would take the handle itself for pixels.
  struct PixMapForReading {
    Ptr address;
    explicit PixMapForReading(const PixMap& map)
        : address(map.version & pixelsInHandle ? *reinterpret_cast<Handle>(map.baseAddr) : map.baseAddr) {}
  };

  const CodecDecompressParams& parameters_;
  Rect source_;  // what is drawn of the image
  // A copy, since the mark is set in it and the caller's record must stay as it is.
  PixMap pixels_;
  OSType format_;
  PixelArea target_;
  SourceImage image_;
  // from_ is the part of source_ that the image really has, in its own coordinates; area_ is in
  // those of the destination.
  Rect from_{}, area_{};
  bool isMasked_ = false;
};

}  // namespace

OSErr drawImage(Word, CodecDecompressParams* parameters) {
  return withoutExceptions([&]() -> OSErr {
    // Checked before a Drawing is made. That lives for this one call, since drawing may change its
    // image and rectangles.
    if (!parameters->data) return paramErr;
    return Drawing(*parameters).draw();
  });
}
