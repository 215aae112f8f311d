// 'blit': pixels of which only some tiles are drawn, or one colour for these tiles. It is how a sprite world
// shows what has changed in it.
//
// kinemo/own_plug_ins/tile_images.h says how it is told. Without marks everything is drawn.
#include <algorithm>
#include <bit>
#include <vector>

#include "codecs.h"
#include "host/errors.h"
#include "host/grevel/owned_rgn.h"
#include "host/memory.h"
#include "kinemo/errors.h"
#include "kinemo/image_properties.h"
#include "kinemo/matrices.h"
#include "kinemo/own_plug_ins/tile_images.h"
#include "kinemo/sequence_sources.h"

namespace {

// Draws a picture or a single colour, limited to marked tiles, by passing changed parameters on to
// drawImage. Blit reads the caller's parameters through given_ and changes only its copy, drawn_.
// describe has to run first, since it gives that copy its description and, for a colour, its
// pixel. draw then turns the marks into rectangles and calls drawPart for each, once for their
// union, or once without a part.
struct FillColor {
  Big<std::uint16_t> red, green, blue;
};

const ImageSequenceDataSource* maskOf(const CodecDecompressParams& parameters) {
  const ImageSequenceDataSource* source = parameters.sources;
  while (source && source->type != tileMarks) source = source->next;
  return source;
}

// Multiplied in 64 bits and limited to what a Rect can hold: 40 tiles of 1000 end at 32767, not at
// a wrapped 40000.
std::int16_t edge(std::uint32_t tiles, std::uint32_t side) {
  return static_cast<std::int16_t>(std::min(std::uint64_t{tiles} * side, std::uint64_t{0x7FFF}));
}

// The marked tiles of the image, as few rectangles as rows of equal marks make.
OSErr findMarked(const ImageSequenceDataSource& mask, std::vector<Rect>* parts) {
  const auto form = reinterpret_cast<Handle>(mask.description);
  if (!form || QRMemGetHandleSize(form) < Size{sizeof(TileRows)} || !mask.data) return paramErr;
  const auto* const tiles = reinterpret_cast<const TileRows*>(*form);
  const std::uint32_t side = tiles->side;
  const auto* const marks = static_cast<const Big<std::uint32_t>*>(mask.data);
  // A negative size counts as no marks, and the row count is cut to the words that are really
  // there, so the loops stay inside the data.
  const std::uint32_t stored = static_cast<std::uint32_t>(std::max(mask.dataSize, 0)) / sizeof *marks;
  const std::uint32_t rows = std::min(+tiles->rows, stored);
  for (std::uint32_t row = 0, end; row < rows; row = end) {
    const std::uint32_t marked = marks[row];
    end = row + 1;
    while (end < rows && marks[end] == marked) ++end;
    // The highest bit is the leftmost tile. For 0x60000000 one zero is skipped and two ones are
    // counted, so with a side of 16 the part reaches from 16 to 48. Testing the column first
    // matters, as shifting 32 bits by 32 is undefined.
    for (std::uint32_t column = 0; column < 32 && marked << column;) {
      column += static_cast<std::uint32_t>(std::countl_zero(marked << column));
      const auto count = static_cast<std::uint32_t>(std::countl_one(marked << column));
      parts->push_back({edge(row, side), edge(column, side), edge(end, side), edge(column + count, side)});
      column += count;
    }
  }
  return noErr;
}

class Blit {
 public:
  // given_ is a reference, so the parameters must outlive this object.
  explicit Blit(const CodecDecompressParams& parameters) : given_(parameters), drawn_(parameters) {}

  OSErr draw() {
    if (const OSErr error = describe()) return error;
    const ImageSequenceDataSource* const mask = maskOf(given_);
    // A buffer that is new has nothing yet of what was drawn before.
    constexpr std::uint32_t newBuffer = codecConditionAllNew | codecConditionImageBuffer;
    if (!mask || (given_.conditionFlags & newBuffer) == newBuffer) return drawPart(nullptr);
    std::vector<Rect> parts;
    if (const OSErr error = findMarked(*mask, &parts)) return error;
    const OwnedRgn part(NewRgn()), all(NewRgn());
    if (!part || !all) return memFullErr;
    // Tiles that are only moved can be drawn one by one. Otherwise the widened rectangles overlap,
    // so they are gathered into one region and drawn together.
    const bool isMovedOnly = GetMatrixType(given_.matrix) <= translateMatrixType;
    for (Rect rect : parts) {
      // Clipped before the matrix is applied, because sourceRect is in the coordinates of the
      // image.
      if (!SectRect(&rect, &given_.sourceRect, &rect)) continue;
      TransformRect(given_.matrix, &rect, nullptr);
      // Where sizes differ a pixel may show some of the tile beside its own.
      if (!isMovedOnly) InsetRect(&rect, -1, -1);
      RectRgn(part.get(), &rect);
      if (!isMovedOnly) {
        UnionRgn(part.get(), all.get(), all.get());
      } else if (const OSErr error = drawPart(part.get())) {
        return error;
      }
    }
    return isMovedOnly ? OSErr{noErr} : drawPart(all.get());
  }

 private:
  bool isColor() const { return given_.dataSize == sizeof(FillColor); }

  // A colour is a picture of one pixel, however large it gets.
  OSErr describe() {
    auto copy = reinterpret_cast<Handle>(given_.description);
    // The codec, depth and size are overwritten below, so this works on a duplicate, which
    // description_ owns from here on.
    if (const OSErr error = QRMemHandToHand(&copy)) return error;
    description_.reset(copy);
    drawn_.description = reinterpret_cast<ImageDescriptionHandle>(copy);
    TilePixels form{'raw ', 32};
    if (isColor()) {
      if (!given_.data) return paramErr;
      const auto& color = *reinterpret_cast<const FillColor*>(given_.data);
      // The upper byte of each 16-bit value is kept, so 0x80FF becomes 0x80. The first byte of the
      // pixel stays 0.
      pixel_[1] = static_cast<char>(color.red >> 8);
      pixel_[2] = static_cast<char>(color.green >> 8);
      pixel_[3] = static_cast<char>(color.blue >> 8);
      drawn_.data = pixel_;
      drawn_.dataSize = sizeof pixel_;
      drawn_.sourceRect = {0, 0, 1, 1};
      (*drawn_.description)->width = (*drawn_.description)->height = 1;
    } else {
      OwnedHandle stored;
      const OSErr error = GetImageDescriptionExtension(given_.description, stored.out(), tilePixels, 1);
      if (error != noErr || QRMemGetHandleSize(stored) < Size{sizeof form}) return codecCannotDoIt;
      form = *reinterpret_cast<const TilePixels*>(*Handle{stored});
    }
    (*drawn_.description)->codec = form.codec;
    (*drawn_.description)->depth = static_cast<std::int16_t>(+form.depth);
    // They are not packed as the codec prescribes; a length of 0 takes an old one away.
    const std::int32_t rowBytes =
        isColor() ? 0 : given_.dataSize / std::max(+(*drawn_.description)->height, 1);
    // The row length is the data size divided by the height: 4800 bytes in 10 rows give 480. A
    // height below 1 counts as 1, which avoids dividing by zero.
    return ICMImageDescriptionSetProperty(drawn_.description, 'idsc', 'rowb', sizeof rowBytes, &rowBytes);
  }

  // NULL adds no limit of its own: the caller's mask, copied into drawn_, then stays in force.
  // shape has to live until drawImage returns, since drawn_ points to its region.
  OSErr drawPart(RgnHandle part) {
    OwnedRgn shape;
    if (part && given_.maskRegion) {
      shape.reset(NewRgn());
      if (!shape) return memFullErr;
      SectRgn(part, given_.maskRegion, shape.get());
      if (const OSErr error = GVError()) return error;
      part = shape.get();
    }
    if (part) {
      if (EmptyRgn(part)) return noErr;
      drawn_.maskRegion = part;
      drawn_.maskBits = nullptr;
    }
    if (!isColor()) return drawImage(Word(), &drawn_);
    MatrixRecord matrix;
    // The one pixel is stretched over the bounds of the part, and the mask region cuts it to
    // shape. Both rectangle and matrix are set anew for each part.
    if (part) GetRegionBounds(part, &drawn_.destinationRect);
    RectMatrix(&matrix, &drawn_.sourceRect, &drawn_.destinationRect);
    drawn_.matrix = &matrix;
    return drawImage(Word(), &drawn_);
  }

  const CodecDecompressParams& given_;
  CodecDecompressParams drawn_;
  OwnedHandle description_;
  char pixel_[4] = {};
};

}  // namespace

// Growing the list of parts can throw, so all of the drawing runs inside withoutExceptions.
OSErr drawTiles(Word, CodecDecompressParams* parameters) {
  return withoutExceptions([&]() -> OSErr { return Blit(*parameters).draw(); });
}
