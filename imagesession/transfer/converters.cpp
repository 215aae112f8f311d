/*
 * Turns pixels of one format and size into another, between 32-bit RGB, 'b64a' and several layouts
 * of video. chooseConverter picks a function by the formats, the sizes and the matrices already
 * noted in the conversion, and makes the staging memory. The function is called later with views
 * of the locked pixels and relies on that memory being large enough. Converters for equal sizes
 * work row by row; scaling works on planes, on pixels of four bytes or, for two fixed target
 * widths, on rows of pairs. Gamma is corrected in the result or in staged 32-bit pixels, with a
 * table that the caller has updated before.
 */
#include "imagesession/transfer/converters.h"

#include <cstring>

#include "host/errors.h"
#include "host/vistrel/rows/loops.h"
#include "host/vistrel/rows/packed_colors.h"
#include "imagesession/transfer/narrowing.h"
#include "imagesession/transfer/resampling.h"

// Each converter writes all pixels of the destination and corrects their gamma. Then, where the matrices of
// two kinds of video differ, the colours are changed.
namespace {

bool isPairs(OSType format) { return isPairFormat(format); }

// Changes video in place, after its gamma has been corrected. Anything but 'yuvs' is taken to have
// the byte order of '2vuy', which includes the first plane of 'a2vy'.
void adjustMatrix(const PixelView& view, const PixelConversion& conversion) {
  if (conversion.sourceIs709 == conversion.destinationIs709) return;
  const OSType format = view.format == 'yuvs' ? 'yuvs' : '2vuy';
  for (std::size_t v = 0; v < view.height; ++v) {
    changeMatrix(format, view.row(v), view.width, conversion.destinationIs709);
  }
}

// For RGB, and for video that has the destination's matrix already: changing it once more would
// falsify the colours.
OSErr finish(const PixelView& view, const PixelConversion& conversion) {
  correctGamma(view, conversion.gamma);
  return noErr;
}
OSErr finishVideo(const PixelView& view, const PixelConversion& conversion) {
  correctGamma(view, conversion.gamma);
  adjustMatrix(view, conversion);
  return noErr;
}

// --- Of the same size

OSErr copy(const PixelView& from, const PixelView& to, PixelConversion& conversion) {
  const std::size_t bytes = findPixelFormat(from.format)->bytesOf(from.width);
  for (std::size_t v = 0; v < from.height; ++v) {
    std::memcpy(to.row(v), from.row(v), bytes);
    if (to.alpha) std::memcpy(to.alphaRow(v), from.alphaRow(v), from.width);
  }
  // adjustMatrix works on pairs, which 'r408' and 'v408' do not have. hasConverter lets these two
  // in only where the matrix stays the same.
  return from.format == 32 || from.format == 'r408' || from.format == 'v408' ? finish(to, conversion)
                                                                             : finishVideo(to, conversion);
}

// '2vuy' or 'yuvs' to one of them or to 'a2vy', which becomes opaque.
OSErr copyPairs(const PixelView& from, const PixelView& to, PixelConversion& conversion) {
  // True if just one side is 'yuvs'. 'a2vy' goes with '2vuy' here: from 'yuvs' to 'a2vy' the bytes
  // are swapped, from '2vuy' to 'a2vy' they are copied.
  const bool swaps = (from.format == 'yuvs') != (to.format == 'yuvs');
  const std::size_t bytes = findPixelFormat(from.format)->bytesOf(from.width);
  for (std::size_t v = 0; v < from.height; ++v) {
    if (swaps) {
      swapPairs(from.row(v), from.width, to.row(v));
    } else {
      std::memcpy(to.row(v), from.row(v), bytes);
    }
    if (to.alpha) std::memset(to.alphaRow(v), 255, to.width);
  }
  return finishVideo(to, conversion);
}

OSErr videoToRGB(const PixelView& from, const PixelView& to, PixelConversion& conversion) {
  for (std::size_t v = 0; v < from.height; ++v) {
    readPixels(from.format, from.row(v), from.alphaRow(v), from.width, conversion.sourceIs709, to.row(v));
  }
  return finish(to, conversion);
}

OSErr videoToDeepRGB(const PixelView& from, const PixelView& to, PixelConversion& conversion) {
  // One row of 32-bit pixels, used again for every row of the picture. chooseConverter has made
  // room for it: 7680 bytes for a width of 1920.
  PixelView row{32, conversion.staging.data(), from.width * 4, from.width, 1};
  for (std::size_t v = 0; v < from.height; ++v) {
    readPixels(from.format, from.row(v), nullptr, from.width, conversion.sourceIs709, row.pixels);
    // Gamma is corrected in the staged row, before it is packed into the destination and the next
    // row takes its place.
    correctGamma(row, conversion.gamma);
    writePackedColors(*findPixelFormat(to.format), row.pixels, from.width, to.row(v));
  }
  return noErr;
}

void writeVideo(const PixelView& from, const PixelView& to, const PixelConversion& conversion) {
  for (std::size_t v = 0; v < from.height; ++v) {
    writePixels(to.format, from.row(v), from.width, conversion.destinationIs709, to.row(v), to.alphaRow(v));
  }
}
OSErr rgbToVideo(const PixelView& from, const PixelView& to, PixelConversion& conversion) {
  writeVideo(from, to, conversion);
  return finish(to, conversion);
}

// --- Of another size

constexpr std::size_t alignment = 128;
// Rounds up to a multiple of 128: 704 becomes 768, and 128 stays 128.
std::size_t paddedWidth(std::size_t width) { return (width + alignment - 1) / alignment * alignment; }

RastraBuffer bufferOf(std::uint8_t* pixels, std::size_t width, std::size_t height, std::size_t rowBytes) {
  return {pixels, static_cast<std::uint32_t>(height), static_cast<std::uint32_t>(width), rowBytes};
}

// Brightness and the two colours, each in a plane of its own.
struct Planes {
  // The order of these three matters: cb starts behind y and cr takes its row length from cb, and
  // members are initialized in the order of their declaration.
  RastraBuffer y, cb, cr;
  // An upper bound, as padding adds at most 127 bytes to a row and the colours are no wider than
  // the brightness. For 704 by 480 it gives 1198080 bytes; with halved colours the planes take
  // (768 + 2 * 384) * 480 = 737280.
  static constexpr std::size_t bytesFor(std::size_t width, std::size_t height) {
    return 3 * (width + alignment) * height;
  }
  // `colorWidth` is that of the two colours.
  Planes(std::uint8_t* memory, std::size_t width, std::size_t colorWidth, std::size_t height)
      : y(bufferOf(memory, width, height, paddedWidth(width))),
        cb(bufferOf(memory + y.rowBytes * height, colorWidth, height, paddedWidth(colorWidth))),
        cr(bufferOf(memory + (y.rowBytes + cb.rowBytes) * height, colorWidth, height, cb.rowBytes)) {}

  static std::uint8_t* row(const RastraBuffer& plane, std::size_t v) {
    return static_cast<std::uint8_t*>(plane.data) + v * plane.rowBytes;
  }
};

std::size_t halfOf(std::size_t width) { return (width + 1) / 2; }

// Where the parts of the staging memory lie.
struct Staging {
  // These point into the conversion's vector and hold until it is resized. The offsets have to
  // agree with bytesFor below: planes of the source, planes of the destination, then scratch.
  std::uint8_t *source, *destination, *scratch;
  Staging(const PixelView& from, const PixelView& to, PixelConversion& conversion)
      : source(conversion.staging.data()),
        destination(source + Planes::bytesFor(from.width, from.height)),
        scratch(destination + Planes::bytesFor(to.width, to.height)) {}
  static std::size_t bytesFor(const TransferSide& from, const TransferSide& to) {
    // The sides are widened before they are multiplied, so the products are not computed in 32-bit
    // signed numbers. The scratch part for 704 by 480 to 320 by 240 takes 4 * 320 * 480 = 614400
    // bytes.
    const auto size = [](std::int32_t side) { return static_cast<std::size_t>(side); };
    return Planes::bytesFor(size(from.cleanWidth), size(from.cleanHeight)) +
           Planes::bytesFor(size(to.cleanWidth), size(to.cleanHeight)) +
           4 * size(to.cleanWidth) * size(from.cleanHeight);
  }
};

OSErr scalePlane(const RastraBuffer& from, const RastraBuffer& to, void* scratch,
                 const PixelConversion& conversion) {
  return icmScale(from, to, scratch, rastraEdgeExtend, icmImageScale_Planar8, conversion.hasTwoFields);
}
OSErr scalePlanes(const Planes& from, const Planes& to, void* scratch, const PixelConversion& conversion) {
  OSErr error = scalePlane(from.y, to.y, scratch, conversion);
  if (error == noErr) error = scalePlane(from.cb, to.cb, scratch, conversion);
  return error == noErr ? scalePlane(from.cr, to.cr, scratch, conversion) : error;
}

// Four bytes a pixel, whatever they mean.
OSErr scaleQuads(const PixelView& from, const PixelView& to, void* scratch,
                 const PixelConversion& conversion) {
  return icmScale(bufferOf(from.pixels, from.width, from.height, from.rowBytes),
                  bufferOf(to.pixels, to.width, to.height, to.rowBytes), scratch, rastraEdgeExtend,
                  icmImageScale_ARGB8888, conversion.hasTwoFields);
}
OSErr scaleSame(const PixelView& from, const PixelView& to, PixelConversion& conversion) {
  const OSErr error = scaleQuads(from, to, Staging(from, to, conversion).scratch, conversion);
  return error == noErr ? finish(to, conversion) : error;
}

Planes split(const PixelView& from, std::uint8_t* memory) {
  const Planes planes(memory, from.width, halfOf(from.width), from.height);
  for (std::size_t v = 0; v < from.height; ++v) {
    splitPairs(from.format == 'yuvs' ? 'yuvs' : '2vuy', from.row(v), from.width, Planes::row(planes.y, v),
               Planes::row(planes.cb, v), Planes::row(planes.cr, v));
  }
  return planes;
}
void join(const Planes& planes, const PixelView& to) {
  for (std::size_t v = 0; v < to.height; ++v) {
    joinPairs(to.format == 'yuvs' ? 'yuvs' : '2vuy', Planes::row(planes.y, v), Planes::row(planes.cb, v),
              Planes::row(planes.cr, v), to.width, to.row(v));
  }
}

// Between all formats of pairs; alpha is scaled too, or opaque.
OSErr scalePairs(const PixelView& from, const PixelView& to, PixelConversion& conversion) {
  const Staging staging(from, to, conversion);
  const Planes source = split(from, staging.source);
  const Planes scaled(staging.destination, to.width, halfOf(to.width), to.height);
  OSErr error = scalePlanes(source, scaled, staging.scratch, conversion);
  if (error != noErr) return error;
  join(scaled, to);
  // The scratch area is free again by now. Alpha has one byte a pixel, like a plane of brightness,
  // so it is scaled straight from buffer to buffer.
  if (from.alpha && to.alpha) {
    error =
        scalePlane(bufferOf(from.alpha, from.width, from.height, from.alphaRowBytes),
                   bufferOf(to.alpha, to.width, to.height, to.alphaRowBytes), staging.scratch, conversion);
  } else if (to.alpha) {
    for (std::size_t v = 0; v < to.height; ++v) std::memset(to.alphaRow(v), 255, to.width);
  }
  return error == noErr ? finishVideo(to, conversion) : error;
}

OSErr scalePairsToRGB(const PixelView& from, const PixelView& to, PixelConversion& conversion) {
  // Scaling also gives each pixel colours of its own: from 704 to 640, the brightness goes from
  // 704 to 640 and the colours from 352 to 640. The source's matrix is applied when the planes are
  // joined.
  const Staging staging(from, to, conversion);
  const Planes source = split(from, staging.source),
               scaled(staging.destination, to.width, to.width, to.height);
  if (const OSErr error = scalePlanes(source, scaled, staging.scratch, conversion)) return error;
  for (std::size_t v = 0; v < to.height; ++v) {
    joinPlanes(Planes::row(scaled.y, v), Planes::row(scaled.cb, v), Planes::row(scaled.cr, v), to.width,
               conversion.sourceIs709, to.row(v));
  }
  return finish(to, conversion);
}

OSErr scaleRGBToPairs(const PixelView& from, const PixelView& to, PixelConversion& conversion) {
  // The other way round, the colours are taken out at full width and halved by the scaling: 704 to
  // 320 for a destination of 640. splitIntoPlanes uses the destination's matrix, so none has to be
  // changed afterwards.
  const Staging staging(from, to, conversion);
  const Planes source(staging.source, from.width, from.width, from.height);
  const Planes scaled(staging.destination, to.width, halfOf(to.width), to.height);
  for (std::size_t v = 0; v < from.height; ++v) {
    splitIntoPlanes(from.row(v), from.width, conversion.destinationIs709, Planes::row(source.y, v),
                    Planes::row(source.cb, v), Planes::row(source.cr, v));
  }
  if (const OSErr error = scalePlanes(source, scaled, staging.scratch, conversion)) return error;
  join(scaled, to);
  return finish(to, conversion);
}

// With alpha the colours are scaled as they are in 32, and corrected there.
PixelView stagedRGB(const PixelView& like, PixelConversion& conversion) {
  // Rows without padding at the start of the staging memory. Staging puts the source's planes at
  // the same place, so one converter cannot use both.
  return {32, conversion.staging.data(), like.width * 4, like.width, like.height};
}
OSErr scaleRGBToAlphaPairs(const PixelView& from, const PixelView& to, PixelConversion& conversion) {
  const PixelView scaled = stagedRGB(to, conversion);
  // Scratch begins right behind the scaled picture; chooseConverter adds room for the 32-bit
  // pixels of both sides.
  void* const scratch = scaled.pixels + scaled.rowBytes * scaled.height;
  if (const OSErr error = scaleQuads(from, scaled, scratch, conversion)) return error;
  correctGamma(scaled, conversion.gamma);
  writeVideo(scaled, to, conversion);
  return noErr;
}
OSErr scaleAlphaPairsToRGB(const PixelView& from, const PixelView& to, PixelConversion& conversion) {
  const PixelView source = stagedRGB(from, conversion);
  // This corrects the gamma as well and takes alpha along, so nothing is left to do after scaling.
  videoToRGB(from, source, conversion);
  return scaleQuads(source, to, source.pixels + source.rowBytes * source.height, conversion);
}

// `narrow` is not told a width: it relies on the fixed widths that chooseConverter has checked.
// The height stays the same and rows are handled one by one, so two fields do not mix.
template <void narrow(const std::uint8_t*, std::uint8_t*)>
OSErr narrowRows(const PixelView& from, const PixelView& to, PixelConversion& conversion) {
  for (std::size_t v = 0; v < from.height; ++v) narrow(from.row(v), to.row(v));
  return finish(to, conversion);
}

}  // namespace

// Expects the matrices in `conversion` to be set and the formats to have passed hasConverter,
// since the last return of either half takes whatever pair is left. A new pair needs a case in
// both functions.
PixelConverter chooseConverter(const TransferSide& from, const TransferSide& to,
                               PixelConversion& conversion) {
  const OSType s = from.format, d = to.format;
  const bool isSameSize = from.cleanWidth == to.cleanWidth && from.cleanHeight == to.cleanHeight;
  if (isSameSize) {
    if (s == '2vuy' && d == 'b64a') {
      conversion.staging.resize(static_cast<std::size_t>(from.cleanWidth) * 4);
      return videoToDeepRGB;
    }
    if (s == d) return copy;
    if (isPairs(s)) return d == 32 ? videoToRGB : copyPairs;
    return s == 32 ? rgbToVideo : videoToRGB;
  }
  // Equal matrices are required because narrowRows ends with finish, which leaves the matrix
  // alone.
  const bool isNarrower = s == '2vuy' && d == '2vuy' && from.cleanWidth == 704 &&
                          from.cleanHeight == to.cleanHeight &&
                          conversion.sourceIs709 == conversion.destinationIs709;
  if (isNarrower && to.cleanWidth == 640) return narrowRows<icm_Scale_2vuy_704w_640w>;
  if (isNarrower && to.cleanWidth == 320) return narrowRows<icm_Scale_2vuy_704w_320w>;
  // The staged 32-bit pixels of the last two fit in the three planes of both sides.
  conversion.staging.resize(
      Staging::bytesFor(from, to) +
      4 * static_cast<std::size_t>(from.cleanWidth) * static_cast<std::size_t>(from.cleanHeight) +
      4 * static_cast<std::size_t>(to.cleanWidth) * static_cast<std::size_t>(to.cleanHeight));
  const bool fromVideo = isPairs(s) || s == 'a2vy', toVideo = isPairs(d) || d == 'a2vy';
  if (fromVideo && toVideo) return scalePairs;
  if (isPairs(s)) return scalePairsToRGB;
  if (s == 'a2vy') return scaleAlphaPairsToRGB;
  if (isPairs(d)) return scaleRGBToPairs;
  return d == 'a2vy' ? scaleRGBToAlphaPairs : scaleSame;
}
