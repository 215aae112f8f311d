// The drawing procedures of a port.
//
// Every drawing call goes through the current port's procedures, and the standard procedures decide: while
// the port records a picture they write to it and draw nothing, else they draw. So a procedure of one's own
// sees everything, once, and can pass it on to the standard one. They all work on the current port.
#pragma once

#include <cstdint>

#include "host/grevel/pixels.h"
#include "host/grevel/regions.h"
#include "host/grevel/shapes.h"
#include "host/grevel/text.h"
#include "host/matrix.h"
#include "host/types.h"

// What to do with a shape.
enum : std::int8_t { frameVerb = 0, paintVerb = 1, eraseVerb = 2 };

// The ratio makes the letters larger or smaller than the port's text size.
using TextProcedure = void (*)(std::int16_t count, const void* text, Point numerator, Point denominator);
using LineProcedure = void (*)(Point to);
using RectProcedure = void (*)(std::int8_t verb, const Rect* rect);
using RRectProcedure = void (*)(std::int8_t verb, const Rect* rect, std::int16_t ovalWidth,
                                std::int16_t ovalHeight);
using ArcProcedure = void (*)(std::int8_t verb, const Rect* rect, std::int16_t start, std::int16_t angle);
using PolyProcedure = void (*)(std::int8_t verb, PolyHandle polygon);
using RgnProcedure = void (*)(std::int8_t verb, RgnHandle region);

// A bitmap or pixel map. The mask is in the port's coordinates, NULL for none.
using BitsProcedure = void (*)(const BitMap* source, const Rect* from, const Rect* to, std::int16_t mode,
                               RgnHandle mask);

// A remark in a picture: it draws nothing, but it is recorded and played on.
using CommentProcedure = void (*)(std::int16_t kind, std::int16_t size, Handle data);

// The width of the same text. The metrics may be NULL.
using TextMeasureProcedure = std::int16_t (*)(std::int16_t count, const void* text, Point numerator,
                                              Point denominator, FontMetrics* metrics);

// The bytes of a picture that is played, and of one that is recorded. See pictures.h.
using GetPicProcedure = void (*)(void* to, std::int16_t count);
using PutPicProcedure = void (*)(const void* from, std::int16_t count);

// A picture opcode that Grevel does not know, with the picture's frame and the rectangle it is drawn into.
using OpcodeProcedure = void (*)(const Rect* frame, const Rect* to, std::uint16_t opcode);

// A pixel map drawn through a matrix: its source rectangle, then matrix, mode, mask, matte with its rectangle
// (each NULL for none) and flags.
using PixelProcedure = void (*)(const PixMap* source, const Rect* from, const MatrixRecord* matrix,
                                std::int16_t mode, RgnHandle mask, const PixMap* matte, const Rect* matteRect,
                                std::int16_t flags);

// NULL in a field stands for the standard procedure.
struct GVProcs {
  TextProcedure text;
  LineProcedure line;
  RectProcedure rect;
  RRectProcedure rRect;
  RectProcedure oval;
  ArcProcedure arc;
  PolyProcedure poly;
  RgnProcedure rgn;
  BitsProcedure bits;
  CommentProcedure comment;
  TextMeasureProcedure textMeasure;
  GetPicProcedure getPic;
  PutPicProcedure putPic;
  OpcodeProcedure opcode;
  PixelProcedure pixel;
  void (*reserved[5])();
};
static_assert(sizeof(GVProcs) == 20 * sizeof(void*));

// Fills in the standard procedures, which have the same addresses every time.
void SetStdCProcs(GVProcs* procedures);

// The standard bits procedure. It draws a pixel map itself, whatever the port's pixel procedure is. Only one
// whose packType is -1, a compressed image, is handed to the pixel procedure, with the matrix that maps
// `from` onto `to`, and flags 1.
void StdBits(const BitMap* source, const Rect* from, const Rect* to, std::int16_t mode, RgnHandle mask);

// A remark for the picture that the current port records.
void PicComment(std::int16_t kind, std::int16_t size, Handle data);

// Installs a hook for the whole process. Selector 25: from now on the standard pixel procedure hands its
// arguments to this PixelProcedure; without one it does nothing. Selector 26: the standard opcode procedure
// hands opcodes to this OpcodeProcedure. NULL takes a hook away; other selectors do nothing.
void NGVMisc(std::int32_t selector, Word procedure);
