// Drawing images onto each other without losing any of their 16 bits for each colour.
#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "composition.h"
#include "host/big.h"
#include "host/grevel/errors.h"
#include "host/grevel/port_state.h"
#include "host/grevel/shapes.h"
#include "host/grevel/transfer.h"
#include "host/rastra.h"
#include "kinemo/matrices.h"

namespace {

// Mixes 16-bit ARGB images into one buffer, row by row. begin() must come first: it takes the
// target into onto_ and fills it. add() then has findSeen() work out which part is reached and, if
// needed, a mask for it. Modes that use alpha or leave out a colour have their pixels
// premultiplied by weighColors(), while the others ignore the image's own alpha. Unless a picture
// is only moved, bringToPlace() scales or turns it, and mix() puts each row onto the target.
constexpr int most = 0xFFFF;
constexpr RGBColor black{}, white{most, most, most};

// Alpha, red, green and blue.
using Pixel = std::array<Big<std::uint16_t>, 4>;

Pixel* rowOf(const RastraBuffer& buffer, std::size_t y) {
  return reinterpret_cast<Pixel*>(static_cast<char*>(buffer.data) + y * buffer.rowBytes);
}

RastraBuffer bufferOf(VIPixelBufferRef image) {
  return {VIPixelBufferGetBaseAddress(image), static_cast<std::uint32_t>(VIPixelBufferGetHeight(image)),
          static_cast<std::uint32_t>(VIPixelBufferGetWidth(image)),
          static_cast<std::size_t>(VIPixelBufferGetBytesPerRow(image))};
}

// Pixels of this composition's own.
class Pixels {
 public:
  // The buffer points into the vector, so it holds until the next create(). Old pixels may still
  // be in it: whoever asks for it must write all of them.
  const RastraBuffer& create(std::size_t width, std::size_t height) {
    pixels_.resize(width * height);
    buffer_ = {pixels_.data(), static_cast<std::uint32_t>(height), static_cast<std::uint32_t>(width),
               width * sizeof(Pixel)};
    return buffer_;
  }

 private:
  std::vector<Pixel> pixels_;
  RastraBuffer buffer_{};
};

// What a pixel adds to those behind it, and how much of them it hides: its alpha value.
Pixel shareOf(const Pixel& pixel, const Placement& place) {
  const int alpha = pixel[0];
  Pixel share{pixel[0]};
  for (std::size_t i = 1; i < 4; ++i) {
    const int value = pixel[i];
    // On white, a value holds the colour's share plus white for the rest, which is taken off: with
    // alpha 32768, 65535 becomes 32768 and 32767 becomes 0. On black it is the share already.
    // Straight values are multiplied, 16384 at that alpha giving 8192, in 64 bits since 65535
    // times 65535 overflows an int.
    const int own = place.mode == alphaOnWhiteMode   ? value - (most - alpha)
                    : place.mode == alphaOnBlackMode ? value
                                                     : (value * std::int64_t{alpha} + most / 2) / most;
    // No colour may exceed its alpha, or mix() could pass 65535 when it adds the share to what is
    // behind.
    share[i] = static_cast<std::uint16_t>(std::clamp(own, 0, alpha));
  }
  return share;
}

// Only the high bytes count, so 0x1234 matches 0x12FF: a colour known to 8 bits is found whatever
// its low byte.
bool isLeftOut(const Pixel& pixel, const RGBColor& color) {
  return pixel[1] >> 8 == color.red >> 8 && pixel[2] >> 8 == color.green >> 8 &&
         pixel[3] >> 8 == color.blue >> 8;
}

// The same for a row. Answers where they are then.
const Pixel* weighColors(const Pixel* from, std::size_t count, const Placement& place, Pixel* to) {
  std::transform(from, from + count, to, [&](const Pixel& pixel) {
    if (place.mode != transparentMode) return shareOf(pixel, place);
    // A pixel left out becomes all zero, so it adds nothing and hides nothing; the others turn
    // opaque whatever their alpha was.
    return isLeftOut(pixel, place.color) ? Pixel{} : Pixel{most, pixel[1], pixel[2], pixel[3]};
  });
  return to;
}

// How much of the picture is seen in the modes that mix it: of alpha, red, green and blue.
std::array<float, 4> sharesOf(const Placement& place) {
  if (place.mode != blendMode && place.mode != straightAlphaBlendMode) return {1, 1, 1, 1};
  const auto [red, green, blue] = place.color;
  return {red / float{most}, red / float{most}, green / float{most}, blue / float{most}};
}

class DeepComposition : public Composition {
 public:
  OSErr begin(VIPixelBufferRef onto, const Layout& layout) override {
    onto_ = bufferOf(onto);
    const ARGBColor &back = layout.background, &box = layout.boxColor;
    const Pixel behind{back.alpha, back.red, back.green, back.blue};
    for (std::size_t y = 0; y < onto_.height; ++y) std::fill_n(rowOf(onto_, y), onto_.width, behind);
    if (!layout.mask || !layout.drawsBox) return noErr;
    // The box has a colour of its own where there are no tracks.
    Picture tracks;
    // The matte is black over the tracks, which mix() takes as unseen, so the box's colour lands
    // only outside them. The step of 0 below reads the one colour again for each pixel.
    if (const OSErr error = openMatte(layout.mask, &tracks)) return error;
    const Pixel color{back.alpha, box.red, box.green, box.blue};
    const float share = box.alpha / float{most};
    for (std::size_t y = 0; y < onto_.height; ++y)
      mix(tracks.row(static_cast<std::int32_t>(y)), &color, 0, {share, share, share, share}, true,
          onto_.width, rowOf(onto_, y));
    return noErr;
  }

  OSErr add(VIPixelBufferRef image, Placement place) override {
    const RastraBuffer from = bufferOf(image);
    const Rect all{0, 0, static_cast<std::int16_t>(from.height), static_cast<std::int16_t>(from.width)};
    Rect part, whole = all;
    const Picture* seen = nullptr;
    if (const OSErr error = findSeen(all, place, &part, &seen)) return error;
    if (EmptyRect(&part)) return noErr;
    const auto left = static_cast<std::size_t>(part.left), top = static_cast<std::size_t>(part.top);
    const auto width = static_cast<std::size_t>(part.right) - left,
               height = static_cast<std::size_t>(part.bottom) - top;
    const auto mixRow = [&](std::size_t y, const Pixel* row) {
      const std::uint8_t* const mask =
          seen ? seen->row(static_cast<std::int32_t>(top + y)) + 4 * left : nullptr;
      mix(mask, row, 1, sharesOf(place), isOpaque(place), width, rowOf(onto_, top + y) + left);
    };

    // Only moved, not scaled, so source rows can be used directly. With the picture's left edge at
    // 20 and the part beginning at 30, a row starts at source column 10.
    if (isUpright(place.matrix, &whole) && whole.right - whole.left == all.right &&
        whole.bottom - whole.top == all.bottom) {
      for (std::size_t y = 0; y < height; ++y) {
        const Pixel* row =
            rowOf(from, top + y - static_cast<std::size_t>(whole.top)) + (part.left - whole.left);
        if (!isOpaque(place)) row = weighColors(row, width, place, rowOf(colors_.create(width, 1), 0));
        mixRow(y, row);
      }
      return noErr;
    }
    RastraBuffer source = from;
    // Done before scaling: afterwards the colour to leave out would be blended with its
    // neighbours, and the colours of hidden pixels would bleed into visible ones.
    if (!isOpaque(place)) {
      source = colors_.create(from.width, from.height);
      for (std::size_t y = 0; y < from.height; ++y)
        weighColors(rowOf(from, y), from.width, place, rowOf(source, y));
    }
    // `source` may lie in colors_, so the result needs pixels of its own.
    const RastraBuffer placed = placed_.create(width, height);
    if (const OSErr error = bringToPlace(source, all, place.matrix, part, placed)) return error;
    for (std::size_t y = 0; y < height; ++y) mixRow(y, rowOf(placed, y));
    return noErr;
  }

 private:
  static bool isOpaque(const Placement& place) {
    return place.mode < straightAlphaMode && place.mode != transparentMode;
  }

  // Which part of the image the picture reaches, and how much of each pixel there; NULL: all.
  OSErr findSeen(const Rect& picture, Placement place, Rect* part, const Picture** seen) {
    OSErr error =
        seen_.create(static_cast<std::int16_t>(onto_.width), static_cast<std::int16_t>(onto_.height));
    if (error != noErr) return error;
    place.port = seen_.world();
    const OwnedRgn shape = shapeIn(place, picture, part);
    if (!shape) return memFullErr;
    // *seen stays NULL for a plain rectangle, which the part describes fully.
    if (EmptyRect(part) || (!place.matte && IsRegionRectangular(shape.get()))) return noErr;
    *seen = &seen_;
    const SavedWorld saved;
    SetGWorld(seen_.world(), nullptr);
    RGBBackColor(&black);
    // Only the part is cleared, as mix() reads nothing beyond it; the rest may hold an earlier
    // mask.
    EraseRect(part);
    if (!place.matte) {
      RGBBackColor(&white);
      EraseRgn(shape.get());
      return GVError();
    }
    // A white picture in place of this one: so the matte lies where it does in a port.
    Picture other;
    error = other.create(picture.right, picture.bottom);
    if (error != noErr) return error;
    for (std::int32_t y = 0; y < picture.bottom; ++y)
      std::memset(other.row(y), 0xFF, std::size_t{4} * static_cast<std::size_t>(picture.right));
    place.mode = copyMode;
    return other.draw(place);
  }

  static OSErr bringToPlace(const RastraBuffer& source, Rect whole, const MatrixRecord& matrix,
                            const Rect& part, const RastraBuffer& placed) {
    if (isUpright(matrix, &whole)) {
      const auto length = [](int first, int end) { return static_cast<std::uint32_t>(end - first); };
      // Sizes and offsets are those of the scaled picture: one drawn 200 wide from 20, with the
      // part beginning at 50, gives a width of 200 and an offset of 30.
      return RastraScalePart_ARGB16(&source, length(whole.left, whole.right), length(whole.top, whole.bottom),
                                    length(whole.left, part.left), length(whole.top, part.top), &placed);
    }
    MatrixRecord back;
    InverseMatrix(&matrix, &back);
    return RastraTransform_ARGB16(&source, &back, part.left, part.top, &placed);
  }

  // `seen` has four bytes for each pixel, of which one counts; NULL: all of it is seen.
  static void mix(const std::uint8_t* seen, const Pixel* from, std::size_t step,
                  const std::array<float, 4>& shares, bool isOpaque, std::size_t count, Pixel* to) {
    const bool isWhole =
        isOpaque && std::all_of(shares.begin(), shares.end(), [](float one) { return one == 1; });
    for (std::size_t x = 0; x < count; ++x, from += step, ++to) {
      const int share = seen ? seen[4 * x + 1] : 0xFF;
      if (share == 0) continue;
      if (share == 0xFF && isWhole) {
        *to = {most, (*from)[1], (*from)[2], (*from)[3]};
        continue;
      }
      // `hidden` is how much of the pixel behind goes. Colours with alpha are premultiplied, so
      // only what is behind is still scaled by it: value 10000 with alpha 32768 over 40000 gives
      // 30000. An opaque 50000 over 10000 with a mask byte of 51, a weight of 0.2, gives 18000.
      const float weight = static_cast<float>(share) / 255,
                  hidden = isOpaque ? weight : weight * (*from)[0] / most;
      for (std::size_t i = 0; i < 4; ++i) {
        const int value = i == 0 && isOpaque ? most : +(*from)[i];
        (*to)[i] = static_cast<std::uint16_t>(0.5F + (*to)[i] * (1 - hidden * shares[i]) +
                                              value * weight * shares[i]);
      }
    }
  }

  RastraBuffer onto_{};
  Picture seen_;
  // Kept from one add() to the next, so that the vectors needn't allocate again for images no
  // larger.
  Pixels colors_, placed_;
};

}  // namespace

std::shared_ptr<Composition> newDeepComposition() { return std::make_shared<DeepComposition>(); }
