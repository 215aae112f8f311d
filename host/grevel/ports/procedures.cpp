// The standard drawing procedures, in which all drawing in a port ends, unless the client has its own.
#include <atomic>
#include <vector>

#include "host/grevel/copying/copy.h"
#include "host/grevel/fine_pixels.h"
#include "host/grevel/letters/letters.h"
#include "host/grevel/mapping.h"
#include "host/grevel/pictures/picture_recorder.h"
#include "host/grevel/pictures/picture_stream.h"
#include "host/grevel/ports/dispatch.h"
#include "host/grevel/region_storage.h"
#include "host/grevel/shapes/fill.h"
#include "host/grevel/shapes/shape_spans.h"
#include "host/grevel/text.h"
#include "host/grevel/window_pixels.h"
#include "host/text/units.h"

namespace {

// One hook for all ports, NULL until NGVMisc sets it. Callers load it once into a local, so that a
// change by another thread cannot come between the test and the call.
std::atomic<PixelProcedure> pixelHook;
std::atomic<OpcodeProcedure> opcodeHook;

// `make` answers the shape in coordinates that are so many times larger.
void fill(GrevelPort& port, std::int8_t verb, auto make) {
  // The shape is made at normal size in any case, and a second time for finer pixels only if its
  // enlarged bounds still fit into coordinates.
  const SpanList shape = make(1);
  const int scale = pixelsPerPoint();
  const SpanList fine = scale > 1 && fitsScaled(shape.bounds(), scale) ? make(scale) : SpanList();
  const SpanList* const finer = fine.empty() ? nullptr : &fine;
  // Erasing ignores the pen and covers with the back pattern; every other verb uses the pen's
  // pattern and mode.
  if (verb == eraseVerb) {
    fillSpans(port, shape, port.backPattern, penCopy, finer);
  } else {
    fillSpans(port, shape, port.pen.pattern, port.pen.mode, finer);
  }
}

Point scaled(Point point, int scale) { return {cut(point.v * scale), cut(point.h * scale)}; }
RoundRect scaled(const RoundRect& shape, int scale) {
  return {scaled(shape.rect, scale), shape.ovalWidth * scale, shape.ovalHeight * scale};
}

// Nothing is drawn outside of it.
Rect limitsOf(const GrevelPort& port) {
  // Only the rectangles around both regions are intersected, so this may include points that
  // neither of them holds. It saves work on far-off parts and does not replace clipping.
  Rect limits;
  SectRect(&port.visible.bounds(), &port.clip.bounds(), &limits);
  return limits;
}

// Where a shape goes: into the outline that is open, where only frames count and as what they enclose, or
// into the picture, or into the pixels. `make` fills in the shape, as a frame or whole, and so many times as large.
template <typename Make, typename Record>
void standardShape(std::int8_t verb, Make make, Record record) {
  withoutExceptions(
      [&] {
        GrevelPort& port = *currentPort();
        if (port.outline) {
          // While an outline is open, the other verbs do nothing at all: they are neither recorded
          // nor drawn.
          if (verb != frameVerb) return;
          SpanList shape;
          // Asks for the whole shape, not the frame, since an outline needs the area that the
          // frame encloses.
          make(false, 1, shape);
          port.outline->add(shape);
        } else if (port.picture) {
          record(port);
        } else if (port.penLevel >= 0) {
          fill(port, verb, [&](int scale) {
            SpanList shape;
            make(verb == frameVerb, scale, shape);
            return shape;
          });
        }
      },
      tellShortMemory);
}

// Rectangles, ovals and round rectangles all come through here. They differ in the size of their
// corners and in how they are recorded.
void standardRound(std::int8_t verb, const RoundRect& shape, auto record) {
  const auto make = [&](bool frame, int scale, SpanList& out) {
    const RoundRect sized = scaled(shape, scale);
    // The pen grows with the shape, so that a frame keeps its thickness: a pen of 1 by 1 is 2 by 2
    // at scale 2.
    frame ? makeFrame(sized, scaled(currentPort()->pen.size, scale), out) : makeRoundRect(sized, out);
  };
  standardShape(verb, make, record);
}

void standardRect(std::int8_t verb, const Rect* rect) {
  standardRound(verb, plainRect(*rect), [&](GrevelPort& port) { recordRect(port, verb, *rect); });
}

void standardOval(std::int8_t verb, const Rect* rect) {
  standardRound(verb, ovalIn(*rect), [&](GrevelPort& port) { recordOval(port, verb, *rect); });
}

void standardRRect(std::int8_t verb, const Rect* rect, std::int16_t ovalWidth, std::int16_t ovalHeight) {
  standardRound(verb, {*rect, ovalWidth, ovalHeight},
                [&](GrevelPort& port) { recordRRect(port, verb, *rect, ovalWidth, ovalHeight); });
}

void standardArc(std::int8_t verb, const Rect* rect, std::int16_t start, std::int16_t angle) {
  const auto make = [&](bool frame, int scale, SpanList& out) {
    const Rect sized = scaled(*rect, scale);
    const Point pen = scaled(currentPort()->pen.size, scale);
    frame ? makeFrame(ovalIn(sized), pen, out) : makeRoundRect(ovalIn(sized), out);
    // The oval or its frame is made whole and cut afterwards. A framed arc therefore has no lines
    // to the centre.
    cutToSector(sized, start, angle, out);
  };
  standardShape(verb, make, [&](GrevelPort& port) { recordArc(port, verb, *rect, start, angle); });
}

void standardRgn(std::int8_t verb, RgnHandle region) {
  const auto make = [&](bool frame, int scale, SpanList& out) {
    readRegion(region, out);
    // A region has no curves to work out again, so its spans are only enlarged; a finer scale adds
    // detail to the frame at most.
    if (scale > 1) enlarge(out, scale);
    // The frame is written to the list that it is made from, hence the copy.
    if (frame) makeFrame(SpanList(out), scaled(currentPort()->pen.size, scale), out);
  };
  standardShape(verb, make, [&](GrevelPort& port) {
    SpanList shape;
    readRegion(region, shape);
    recordRgn(port, verb, shape);
  });
}

void standardPoly(std::int8_t verb, PolyHandle polygon) {
  const auto make = [&](bool frame, int scale, SpanList& out) {
    const GrevelPort& port = *currentPort();
    const auto given = cornersOf(polygon);
    // A copy, because the corners are scaled in place and the client's polygon must stay as it is.
    std::vector<Point> corners(given.begin(), given.end());
    for (Point& corner : corners) corner = scaled(corner, scale);
    // What goes into an outline may be larger than the port.
    const Rect limits = port.outline ? wholePlane : scaled(limitsOf(port), scale);
    frame ? makeLines(corners, scaled(port.pen.size, scale), limits, out) : makePolygon(corners, limits, out);
  };
  standardShape(verb, make, [&](GrevelPort& port) { recordPoly(port, verb, polygon); });
}

// A line goes to the first that is there: the open polygon, the outline, the picture or the
// pixels. The pen's verb does not matter, as lines have none.
void standardLine(Point to) {
  withoutExceptions(
      [&] {
        GrevelPort& port = *currentPort();
        const Point from = port.pen.location;
        if (port.polygon) {
          // The start is added only if the last line did not end there. Lines from (0, 0) to (0,
          // 10) and on to (5, 10) give three corners, not four; if the pen was moved in between,
          // its new place becomes a corner too.
          if (port.polygon->empty() || port.polygon->back() != from) port.polygon->push_back(from);
          port.polygon->push_back(to);
        } else if (port.outline) {
          port.outline->add(from, to);
        } else if (port.picture) {
          recordLine(port, to);
        } else if (port.penLevel >= 0) {
          fill(port, paintVerb, [&](int scale) {
            SpanList line;
            makeLine(scaled(from, scale), scaled(to, scale), scaled(port.pen.size, scale),
                     scaled(limitsOf(port), scale), line);
            return line;
          });
        }
        // Last, because the recorder and the line itself need the old place. The pen moves even if
        // it is hidden, but not if something above throws.
        port.pen.location = to;
      },
      tellShortMemory);
}

// From the pen on, which moves to the end of the text.
template <typename Record>
void drawText(std::u16string_view text, Point numerator, Point denominator, Record record) {
  GrevelPort& port = *currentPort();
  const Point at = port.pen.location;
  const LetterStyle style(port.text);
  const LetterSize size(port.text, numerator, denominator);
  const auto line = layOut(text, style);
  // Worked out before anything is drawn, since the background, the underline and the pen's new
  // place all need it.
  const std::int16_t end = cut(at.h + size.pixelsAcross(line->width()));
  // While an outline is open, text goes neither into it nor into a picture, and only the pen level
  // decides whether it is drawn.
  if (port.picture && !port.outline) {
    record(port);
  } else if (port.penLevel >= 0) {
    if (port.text.mode == 0) {
      const FontMetrics metrics = pixelsOf(metricsOf(style), size);
      // Reaches from the ascent above the pen to the descent below it. At v 100 with ascent 12 and
      // descent 3, rows 88 to 102 are covered before the letters are drawn.
      const Rect background{cut(at.v - metrics.ascent), at.h, cut(at.v + metrics.descent), end};
      fillSpans(port, SpanList(background), plainPattern, penCopy);
    }
    if (port.text.face & underlineFace) {
      // A twelfth of the size, but at least one pixel, so that small text keeps its line. It
      // begins one thickness below the pen: with 2 pixels at v 100 it fills rows 102 and 103.
      const int thickness = std::max(size.pixelsDown(wholeSize / 12), 1);
      const Rect underline{cut(at.v + thickness), at.h, cut(at.v + 2 * thickness), end};
      fillSpans(port, SpanList(underline), solidPattern, penCopy);
    }
    const Rect limits = limitsOf(port);
    // The letters are worked out anew for finer pixels instead of being enlarged, so place, size
    // and limits are all scaled alike.
    fillWeights(port, weightsOf(*line, style, size, at, limits), [&](int scale) {
      const Point place{cut(at.v * scale), cut(at.h * scale)};
      return weightsOf(*line, style, size.times(scale), place, scaled(limits, scale));
    });
  }
  // Only h changes, and it does so too when the text was recorded or the pen is hidden, so the
  // next text continues in the right place.
  port.pen.location.h = end;
}

void standardText(std::int16_t count, const void* text, Point numerator, Point denominator) {
  withoutExceptions(
      [&] {
        // A negative count is taken as no text, as it would otherwise become a huge length.
        const std::string_view bytes(static_cast<const char*>(text),
                                     static_cast<std::size_t>(std::max<int>(count, 0)));
        drawText(unitsOf(bytes), numerator, denominator, [&](GrevelPort& port) {
          // The picture gets the client's bytes, not the units they were turned into.
          recordText(port, bytes, {numerator, denominator});
        });
      },
      tellShortMemory);
}

// Lays the text out as drawText does, so the width agrees with how far the pen would move. Nothing
// is drawn and the pen stays. The metrics are optional and describe the font, not these letters;
// if something throws, the width is 0.
std::int16_t standardTextMeasure(std::int16_t count, const void* text, Point numerator, Point denominator,
                                 FontMetrics* metrics) {
  const TextSettings& settings = currentPort()->text;
  const LetterSize size(settings, numerator, denominator);
  return withoutExceptionsOr<std::int16_t>(0, [&] {
    if (metrics) *metrics = pixelsOf(metricsOf(LetterStyle(settings)), size);
    const std::string_view bytes(static_cast<const char*>(text),
                                 static_cast<std::size_t>(std::max<int>(count, 0)));
    return cut(size.pixelsAcross(layOut(unitsOf(bytes), LetterStyle(settings))->width()));
  });
}

void standardComment(std::int16_t kind, std::int16_t size, Handle data) {
  if (currentPort()->picture) recordComment(kind, size, data);
}

void standardOpcode(const Rect* frame, const Rect* to, std::uint16_t opcode) {
  // Without a hook the opcode is passed over.
  if (const OpcodeProcedure hook = opcodeHook) hook(frame, to, opcode);
}

void standardPixel(const PixMap* source, const Rect* from, const MatrixRecord* matrix, std::int16_t mode,
                   RgnHandle mask, const PixMap* matte, const Rect* matteRect, std::int16_t flags) {
  if (const PixelProcedure hook = pixelHook) hook(source, from, matrix, mode, mask, matte, matteRect, flags);
}

// One coordinate of the matrix that maps a rectangle onto another.
void mapSide(int from, int fromEnd, int to, int toEnd, Fixed& scale, Fixed& offset) {
  // The scale has 16 bits of fraction. Mapping 10 to 110 onto 50 to 250 gives scale 2 and offset
  // 50 - 10 * 2 = 30. The sum needs 64 bits, as a side may be up to 65535 long before the shift.
  // The source side must not be empty, because it is the divisor.
  const std::int64_t s = nearestQuotient(std::int64_t{toEnd - to} << 16, fromEnd - from);
  scale = static_cast<Fixed>(std::min<std::int64_t>(s, 0x7FFFFFFF));
  // Uses the scale after it was limited, so that the beginning of the source still lands on the
  // beginning of the target.
  const std::int64_t o = (std::int64_t{to} << 16) - from * std::int64_t{scale};
  offset = static_cast<Fixed>(std::clamp<std::int64_t>(o, -0x7FFFFFFF, 0x7FFFFFFF));
}

void drawCompressed(const PixMap* source, const Rect& from, const Rect& to, std::int16_t mode,
                    RgnHandle mask) {
  // Empty rectangles have nothing to show and would make mapSide divide by zero.
  if (EmptyRect(&from) || EmptyRect(&to)) return;
  MatrixRecord matrix = identityMatrix;
  mapSide(from.left, from.right, to.left, to.right, matrix.a, matrix.tx);
  mapSide(from.top, from.bottom, to.top, to.bottom, matrix.d, matrix.ty);
  constexpr std::int16_t throughBitsProcedure = 1;
  // Goes through the port's procedures, so a client's own pixel procedure gets the image; the
  // standard one hands it to the hook.
  callProcedure<&GVProcs::pixel>(source, &from, &matrix, mode, mask, nullptr, nullptr, throughBitsProcedure);
}

}  // namespace

void StdBits(const BitMap* source, const Rect* from, const Rect* to, std::int16_t mode, RgnHandle mask) {
  withoutExceptions(
      [&] {
        GrevelPort& port = *currentPort();
        // A bit in rowBytes tells which record the pointer really leads to. The larger one may be
        // read only if it is set.
        const auto* map = source->rowBytes & pixelMapMark ? static_cast<const PixMap*>(source) : nullptr;
        // Asked before the picture, so compressed images reach the pixel procedure even while a
        // picture is recorded.
        if (map && map->packType == compressedPixels) {
          drawCompressed(map, *from, *to, mode, mask);
        } else if (port.picture && !port.outline) {
          recordBits(port, source, *from, *to, mode, mask);
        } else {
          copyIntoPort(port, {source, *from, *to, mode, mask});
        }
      },
      tellShortMemory);
}

void drawUnicodeText(std::u16string_view text, Point numerator, Point denominator) {
  drawText(text, numerator, denominator, [&](GrevelPort& port) {
    recordUnicodeText(port, text, {numerator, denominator});
  });
}

// Clients' own text procedures only know bytes.
void DrawUnicodeText(const UniChar* text, std::int32_t count) {
  // Ends in drawText without asking the port's procedures. A scale of 1 to 1 keeps the port's text
  // size.
  DrawScaledUnicodeText(text, count, {1, 1}, {1, 1});
}
void DrawScaledUnicodeText(const UniChar* text, std::int32_t count, Point numerator, Point denominator) {
  if (!text || count <= 0) return;
  withoutExceptions(
      [&] {
        drawUnicodeText({text, static_cast<std::size_t>(count)}, numerator, denominator);
      },
      tellShortMemory);
}

constexpr GVProcs standardProcedures{
    .text = standardText,
    .line = standardLine,
    .rect = standardRect,
    .rRect = standardRRect,
    .oval = standardOval,
    .arc = standardArc,
    .poly = standardPoly,
    .rgn = standardRgn,
    .bits = StdBits,
    .comment = standardComment,
    .textMeasure = standardTextMeasure,
    .getPic = getPictureBytes,
    .putPic = putPictureBytes,
    .opcode = standardOpcode,
    .pixel = standardPixel,
    .reserved = {},
};

// Gives the client a copy, in which it can replace single entries before SetPortProcs. Entries
// that it sets to NULL fall back to the standard ones in callProcedure.
void SetStdCProcs(GVProcs* procedures) { *procedures = standardProcedures; }

void PicComment(std::int16_t kind, std::int16_t size, Handle data) {
  callProcedure<&GVProcs::comment>(kind, size, data);
}

// Sets the hooks for the whole process, not for one port. Other selectors do nothing.
void NGVMisc(std::int32_t selector, Word procedure) {
  if (selector == 25) pixelHook = procedure.to<PixelProcedure>();
  if (selector == 26) opcodeHook = procedure.to<OpcodeProcedure>();
}
