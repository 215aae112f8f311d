// From one pixel buffer to another: what goes where, and on which way.
#include <algorithm>
#include <cmath>
#include <new>

#include "host/drop_error.h"
#include "host/errors.h"
#include "host/vistrel/rows/loops.h"
#include "imagesession/buffer_attachments.h"
#include "imagesession/transfer/conversion.h"

namespace {

TransferSide sideOf(VIPixelBufferRef buffer, const CleanRect& clean) {
  return {VIPixelBufferGetPixelFormatType(buffer),
          clean.bufferWidth,
          clean.bufferHeight,
          clean.x,
          clean.y,
          clean.width,
          clean.height};
}

void takeAll(TransferSide& side) {
  side.x = side.y = 0;
  side.cleanWidth = side.width;
  side.cleanHeight = side.height;
}

bool isSamePart(const TransferSide& a, const TransferSide& b) {
  return a.x == b.x && a.y == b.y && a.cleanWidth == b.cleanWidth && a.cleanHeight == b.cleanHeight;
}

// Takes an even number of rows or columns away, half from each end, and leaves at least so many.
void shorten(std::int32_t& start, std::int32_t& length, double excess, std::int32_t least) {
  // The excess is first brought into the range of the length, then rounded to an even count. With
  // a length of 100, an excess of 5 takes away 6: the start moves by 3 and 94 are left. An excess
  // of 0.9 takes nothing.
  const double most = length;
  const auto count = static_cast<std::int32_t>(2 * std::floor(std::clamp(excess, 0.0, most) * 0.5 + 0.5));
  const std::int32_t left = std::max(length - count, least);
  start += (length - left) / 2;
  length = left;
}

// The mode goes along, so the value is passed on from the destination under the same rule as from
// the source. If the source has no value, the destination keeps its own.
void copyAttachment(VIPixelBufferRef source, VIPixelBufferRef destination, MRStringRef key) {
  VIAttachmentMode mode;
  const MRTypeRef value = VIBufferGetAttachment(source, key, &mode);
  if (value) VIBufferSetAttachment(destination, key, value, mode);
}

// Works out which part of the source goes to which part of the destination. Both start as the
// clean parts; apply then changes them by the scaling mode and brings them to whole pairs. The
// caller reads the result from `from` and `to`.
class Fitting {
 public:
  Fitting(VIPixelBufferRef source, VIPixelBufferRef destination)
      : source_(source),
        destination_(destination),
        fromClean_(icmGetPixelBufferCleanRect(source, 0)),
        toClean_(icmGetPixelBufferCleanRect(destination, acceptPreferredAperture | adoptPreferredAperture)),
        from(sideOf(source, fromClean_)),
        to(sideOf(destination, toClean_)) {}

  // Where no case changes anything, the clean part of the source goes to the clean part of the
  // destination. That holds for unknown modes too.
  void apply(OSType mode, double aspectFactor) {
    const bool haveSameSize = from.width == to.width && from.height == to.height;
    switch (mode) {
      case 0:
      case 'sp2p':
        takeAllOfBoth();
        break;
      case 'lett':
      case 'trim':
        // A factor that is zero, negative or not a number counts as 1.
        fit(mode == 'trim', aspectFactor > 0 ? aspectFactor : 1);
        break;
      case 'deco':
        // All pixels are copied if the destination has the same aperture or none; in the latter
        // case it receives the source's, with the pixel aspect ratio. Otherwise the clean parts
        // stay as they are.
        if (!fromClean_.hasAperture || !haveSameSize) break;
        if (!toClean_.hasAperture) {
          copyAttachment(source_, destination_, kVIImageBufferCleanApertureKey);
          copyAttachment(source_, destination_, kVIImageBufferPixelAspectRatioKey);
          takeAllOfBoth();
        } else if (isSamePart(from, to)) {
          takeAllOfBoth();
        }
        break;
      case 'sc2c':
        if (fromClean_.hasAperture && toClean_.hasAperture && haveSameSize && isSamePart(from, to))
          takeAllOfBoth();
        break;
      default:
        break;
    }
    // This comes last, because fit can leave an odd start or length.
    alignToPairs(from);
    alignToPairs(to);
  }

 private:
  void takeAllOfBoth() {
    takeAll(from);
    takeAll(to);
  }

  // With bars in the destination, or without what is too much of the source.
  void fit(bool trims, double aspectFactor) {
    AspectRatios a = icmGetPixelBufferPixelAndPictureAspectRatio(source_, from.cleanWidth, from.cleanHeight);
    const AspectRatios b =
        icmGetPixelBufferPixelAndPictureAspectRatio(destination_, to.cleanWidth, to.cleanHeight);
    a.pixel *= aspectFactor;
    a.picture *= aspectFactor;
    const double sw = from.cleanWidth, sh = from.cleanHeight, dw = to.cleanWidth, dh = to.cleanHeight;
    // With square pixels, from 1920 by 1080 to 640 by 480: 'trim' takes 1920 - 640 * 1080 / 480 =
    // 480 columns from the source, 240 at each side; 'lett' takes 480 - 1080 * 640 / 1920 = 120
    // rows from the destination, 60 above and 60 below. At least one column of the source is left,
    // while the part drawn in the destination may shrink to nothing.
    if (a.picture > b.picture) {
      if (trims) {
        shorten(from.x, from.cleanWidth, sw - dw * sh * b.pixel / (dh * a.pixel), 1);
      } else {
        shorten(to.y, to.cleanHeight, dh - sh * dw * b.pixel / (sw * a.pixel), 0);
      }
    } else if (a.picture < b.picture) {
      // The reverse, from 640 by 480 to 1920 by 1080: 'trim' takes 60 rows each from top and
      // bottom of the source, 'lett' leaves 240 columns at each side of the destination.
      if (trims) {
        shorten(from.y, from.cleanHeight, sh - dh * sw * a.pixel / (dw * b.pixel), 1);
      } else {
        shorten(to.x, to.cleanWidth, dw - sw * dh * a.pixel / (sh * b.pixel), 0);
      }
    }
  }

  // Pixels that share their colours stay together, next to and, where rows share them too, above each other.
  static void alignToPairs(TransferSide& side) {
    const PixelFormat* const format = findPixelFormat(side.format);
    if (!format || !format->sharesColors()) return;
    align(side.width, side.x, side.cleanWidth);
    if (format->planes[format->parts[2].plane].rows > 1) align(side.height, side.y, side.cleanHeight);
  }
  // Start 3 and length 5 become 2 and 6. The end may not leave the buffer: with 7 in all, start 2
  // and length 5 stay as they are.
  static void align(std::int32_t all, std::int32_t& start, std::int32_t& length) {
    const bool isEmpty = length == 0;
    if (start % 2 != 0) {
      --start;
      ++length;
    }
    // What is black on both sides of nothing meets between two pairs.
    if (isEmpty) length = 0;
    if (length % 2 != 0) length = std::min(length + 1, all - start);
  }

  VIPixelBufferRef source_, destination_;
  // These have to be declared before `from` and `to`, which the constructor makes out of them.
  CleanRect fromClean_, toClean_;

 public:
  TransferSide from, to;
};

// withoutDirectConversion rules out just the first group; 32 to 32 is still accepted by the third.
// 'b64a' is accepted for equal sizes alone, as the converter for it does not scale.
bool hasConverter(const TransferSide& from, const TransferSide& to, bool hasNewMatrix, std::uint32_t flags) {
  const OSType s = from.format, d = to.format;
  const auto isOneOf = [](OSType format, std::initializer_list<OSType> formats) {
    return std::find(formats.begin(), formats.end(), format) != formats.end();
  };
  const bool isSameSize = from.cleanWidth == to.cleanWidth && from.cleanHeight == to.cleanHeight;
  return (!(flags & withoutDirectConversion) && isOneOf(s, {32, '2vuy', 'yuvs'}) &&
          isOneOf(d, {32, '2vuy', 'yuvs'})) ||
         (s == d && isOneOf(d, {'v408', 'r408'}) && !hasNewMatrix) ||
         (isOneOf(s, {32, 'a2vy'}) && isOneOf(d, {32, 'a2vy'})) || (isPairFormat(s) && d == 'a2vy') ||
         (s == '2vuy' && d == 'b64a' && isSameSize);
}

// Memory that a client lent may have shorter rows than its pixels need.
bool hasWholeRows(VIPixelBufferRef buffer) {
  const PixelArea area = areaOf(buffer);
  if (!area.format) return true;
  const auto width = static_cast<std::size_t>(area.width);
  for (std::size_t i = 0; i < static_cast<std::size_t>(area.format->planeCount()); ++i) {
    if (area.planes[i].rowBytes < static_cast<std::ptrdiff_t>(area.format->bytesOf(width, i))) return false;
  }
  return true;
}

}  // namespace

OSErr icmCopyFromPixelBufferToPixelBuffer(VIPixelBufferRef source, VIPixelBufferRef destination,
                                          PixelConversion& conversion, OSType scalingMode,
                                          double aspectFactor, std::uint32_t flags) {
  return withoutExceptions([&]() -> OSErr {
    if (!source || !destination) return paramErr;
    Fitting fitting(source, destination);
    const TransferSide &from = fitting.from, &to = fitting.to;
    if (from.width == 0 || from.height == 0 || to.width == 0 || to.height == 0) return noErr;
    if (!hasWholeRows(source) || !hasWholeRows(destination)) return paramErr;
    fitting.apply(scalingMode, aspectFactor);
    if (from.cleanWidth == 0 || from.cleanHeight == 0 || to.cleanWidth == 0 || to.cleanHeight == 0) {
      // So long and thin a picture leaves nothing to draw.
      const LockedPair locked(source, destination);
      if (locked.error() == noErr)
        dropError("nobody sees what lies outside", icmFillUncleanPixels(destination, to));
      return locked.error();
    }
    if (hasConverter(from, to, changesMatrix(source, destination), flags)) {
      return icmCopyUsingRastra(source, destination, conversion, from, to, flags);
    }
    // If the copy of whole rows fails, nothing has been written, so the sequence can still do the
    // entire transfer.
    if (from.format == to.format && isSamePart(from, to) &&
        icmCopyUsing1xSpecialCaseIfPossible(source, destination) == noErr) {
      return noErr;
    }
    return copyWithSequence(source, destination, conversion, from, to, flags);
  });
}

// The caller owns the helper and gives it back with ICMReleasePixelConversionHelper. A transfer
// changes its staging memory and settings, so two transfers must not use one helper at the same
// time.
OSErr ICMCreatePixelConversionHelper(ICMPixelConversionHelper* helper) {
  if (!helper) return paramErr;
  *helper = new (std::nothrow) PixelConversion;
  return *helper ? noErr : memFullErr;
}

// NULL is allowed, as delete ignores it; otherwise the destructor tosses what the helper has kept.
void ICMReleasePixelConversionHelper(ICMPixelConversionHelper helper) { delete helper; }

OSErr ICMCopyFromPixelBufferToPixelBufferWithHelper(VIPixelBufferRef source, VIPixelBufferRef destination,
                                                    ICMPixelConversionHelper helper, OSType scalingMode,
                                                    std::uint32_t flags) {
  return helper ? icmCopyFromPixelBufferToPixelBuffer(source, destination, *helper, scalingMode, 1, flags)
                : OSErr{paramErr};
}

OSErr icmTestCopyFromPixelBufferToPixelBuffer(VIPixelBufferRef source, VIPixelBufferRef destination,
                                              OSType scalingMode, std::uint32_t flags) {
  // This lives for one call, so everything is prepared anew and nothing is kept for the next.
  PixelConversion conversion;
  return icmCopyFromPixelBufferToPixelBuffer(source, destination, conversion, scalingMode, 1, flags);
}
