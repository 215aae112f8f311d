// The drawing in pictures: how each operation is written and how it is read. Pixels are in picture_bits.cpp,
// colours, patterns and the like in picture_state.cpp.
#include <algorithm>
#include <vector>

#include "host/grevel/letters/letters.h"
#include "host/grevel/pictures/picture_player.h"
#include "host/grevel/pictures/picture_stream.h"
#include "host/grevel/ports/dispatch.h"
#include "host/grevel/shapes/fill.h"
#include "host/grevel/shapes/shape_spans.h"
#include "host/memory.h"
#include "host/text/units.h"

namespace {

// A recording function and the playing function for its opcode must name the same fields in the
// same order, because the fields carry no marks.
enum : std::uint16_t {
  nothingOpcode = 0x0000,
  versionOpcode = 0x0011,
  textOpcode = 0x0028,
  lineOpcode = 0x0101,
  rectOpcode = 0x0102,
  rRectOpcode = 0x0103,
  ovalOpcode = 0x0104,
  arcOpcode = 0x0105,
  polyOpcode = 0x0106,
  rgnOpcode = 0x0107,
  commentOpcode = 0x0108,
  headerOpcode = 0x0C00,
  unicodeTextOpcode = 0x8203,
};

// --- Shapes begin with what is done to them.

template <typename... Fields>
void recordShape(GrevelPort& port, std::uint16_t code, std::int8_t verb, const Fields&... fields) {
  // The state has to be written before the writer begins this opcode, or it would land among the
  // fields.
  recordState(port);
  OpcodeWriter out(code);
  out.put(std::int16_t{verb});
  (out.put(fields), ...);
}

template <typename... Fields>
bool readShape(std::int8_t& verb, Fields&... fields) {
  std::int16_t stored;
  if (!readField(stored)) return false;
  // The verb is tested before it is narrowed, since a stored 256 would become 0.
  if (stored < frameVerb || stored > eraseVerb) return failPicture(pictureDamagedErr);
  verb = static_cast<std::int8_t>(stored);
  return readFields(fields...);
}

}  // namespace

void recordRect(GrevelPort& port, std::int8_t verb, const Rect& rect) {
  recordShape(port, rectOpcode, verb, rect);
}
void recordOval(GrevelPort& port, std::int8_t verb, const Rect& rect) {
  recordShape(port, ovalOpcode, verb, rect);
}
static void playRect(PicturePlayer& player, std::uint16_t code) {
  std::int8_t verb = 0;
  Rect rect{};
  if (!readShape(verb, rect)) return;
  rect = player.mapped(rect);
  // Rectangles and ovals have the same fields, so one function reads both and the code picks the
  // procedure.
  if (code == ovalOpcode) {
    callProcedure<&GVProcs::oval>(verb, &rect);
  } else {
    callProcedure<&GVProcs::rect>(verb, &rect);
  }
}

void recordRRect(GrevelPort& port, std::int8_t verb, const Rect& rect, std::int16_t ovalWidth,
                 std::int16_t ovalHeight) {
  recordShape(port, rRectOpcode, verb, rect, ovalWidth, ovalHeight);
}
static void playRRect(PicturePlayer& player, std::uint16_t) {
  std::int8_t verb = 0;
  Rect rect{};
  std::int16_t width = 0, height = 0;
  if (!readShape(verb, rect, width, height)) return;
  rect = player.mapped(rect);
  // Width and height of the corners are mapped as sizes, not as places.
  callProcedure<&GVProcs::rRect>(verb, &rect, player.mappedWidth(width), player.mappedHeight(height));
}

void recordArc(GrevelPort& port, std::int8_t verb, const Rect& rect, std::int16_t start, std::int16_t angle) {
  recordShape(port, arcOpcode, verb, rect, start, angle);
}
static void playArc(PicturePlayer& player, std::uint16_t) {
  std::int8_t verb = 0;
  Rect rect{};
  std::int16_t start = 0, angle = 0;
  if (!readShape(verb, rect, start, angle)) return;
  rect = player.mapped(rect);
  callProcedure<&GVProcs::arc>(verb, &rect, start, angle);
}

void recordRgn(GrevelPort& port, std::int8_t verb, const SpanList& shape) {
  recordShape(port, rgnOpcode, verb, shape);
}
static void playRgn(PicturePlayer& player, std::uint16_t) {
  std::int8_t verb = 0;
  SpanList shape;
  if (!readShape(verb, shape)) return;
  map(shape, player.frame, player.to);
  if (const TemporaryRegion region(shape); region) callProcedure<&GVProcs::rgn>(verb, region);
}

// Recording refuses more corners than this, and playing takes a larger count for damage. Both must
// use the same limit, or a recorded polygon might not be played.
static constexpr std::uint32_t mostCorners = 1 << 20;

void recordPoly(GrevelPort& port, std::int8_t verb, PolyHandle polygon) {
  const auto corners = cornersOf(polygon);
  // This comes before anything is written, so a polygon that is refused leaves no part of itself
  // in the picture.
  if (corners.size() > mostCorners) return void(failPicture(memFullErr));
  recordState(port);
  OpcodeWriter out(polyOpcode);
  out.put(std::int16_t{verb});
  out.put(static_cast<std::uint32_t>(corners.size()));
  for (const Point corner : corners) out.put(corner);
}
static void playPoly(PicturePlayer& player, std::uint16_t) {
  std::int8_t verb = 0;
  std::uint32_t count = 0;
  if (!readShape(verb, count)) return;
  if (count > mostCorners) return void(failPicture(pictureDamagedErr));
  std::vector<Point> corners;
  // The vector grows with the corners that really come, so a large count in a short picture does
  // not take the memory beforehand.
  for (; count > 0; --count) {
    Point corner;
    if (!readField(corner)) return;
    corners.push_back(player.mapped(corner));
  }
  const PolyHandle polygon = newPolygon(corners);
  if (!polygon) return void(failPicture(memFullErr));
  callProcedure<&GVProcs::poly>(verb, polygon);
  DisposePolygon(polygon);
}

// --- Lines and text bring their own pen location.

void recordLine(GrevelPort& port, Point to) {
  recordState(port);
  OpcodeWriter out(lineOpcode);
  out.put(port.pen.location);
  out.put(to);
}
static void playLine(PicturePlayer& player, std::uint16_t) {
  Point from, to;
  if (!readFields(from, to)) return;
  // The line procedure is given just the end, so the start has to be the pen location of the port.
  currentPort()->pen.location = player.mapped(from);
  callProcedure<&GVProcs::line>(player.mapped(to));
}

void recordText(GrevelPort& port, std::string_view text, const PictureState::Ratio& ratio) {
  const LetterStyle style(port.text);
  const LetterSize size(port.text, ratio.numerator, ratio.denominator);
  recordState(port, ratio);
  const Point start = port.pen.location;
  // The opcode has one byte for the count, so longer text is cut into pieces: 600 bytes give 255,
  // 255 and 90. For empty text no text opcode is written.
  for (std::size_t first = 0; first < text.size();) {
    const std::string_view piece = text.substr(first, 255);
    OpcodeWriter out(textOpcode);
    // The start of a piece is measured over the whole text before it and not added up from rounded
    // widths, so errors do not grow from piece to piece.
    out.put(Point{start.v,
                  cut(start.h + size.pixelsAcross(layOut(unitsOf(text.substr(0, first)), style)->width()))});
    out.put(static_cast<std::uint8_t>(piece.size()));
    out.bytes(piece.data(), piece.size());
    first += piece.size();
  }
}
static void playText(PicturePlayer& player, std::uint16_t) {
  Point at;
  std::uint8_t count;
  // A count of one byte is at most 255, so the text fits.
  unsigned char text[255];
  if (!readFields(at, count) || !readBytes(text, count)) return;
  currentPort()->pen.location = player.mapped(at);
  const PictureState::Ratio ratio = player.mappedRatio();
  callProcedure<&GVProcs::text>(count, text, ratio.numerator, ratio.denominator);
}

void recordUnicodeText(GrevelPort& port, std::u16string_view text, const PictureState::Ratio& ratio) {
  recordState(port, ratio);
  OpcodeWriter out(unicodeTextOpcode);
  // The length covers the location as well as two bytes for each unit, which is why
  // playUnicodeText begins its loop at the size of the location.
  out.put(static_cast<std::uint32_t>(sizeof(Point) + 2 * text.size()));
  out.put(port.pen.location);
  for (const char16_t unit : text) out.put(std::uint16_t{unit});
}
// Clients' own text procedures only know bytes. What these cannot say comes to them as shapes.
static void playUnicodeText(std::u16string_view text, const PictureState::Ratio& ratio) {
  GrevelPort& port = *currentPort();
  const bool hasOwnProcedure =
      port.procedures && port.procedures->text && port.procedures->text != standardProcedures.text;
  if (!hasOwnProcedure) return drawUnicodeText(text, ratio.numerator, ratio.denominator);
  const std::string bytes = romanOf(text);
  // The bytes are used if they give the same text when turned back. A single unit that gets lost
  // on the way makes the whole text a shape.
  if (unitsOf(bytes) == text) {
    const auto count = static_cast<std::int16_t>(std::min<std::size_t>(bytes.size(), 0x7FFF));
    return callProcedure<&GVProcs::text>(count, bytes.data(), ratio.numerator, ratio.denominator);
  }
  const LetterStyle style(port.text);
  const LetterSize size(port.text, ratio.numerator, ratio.denominator);
  const SpanList shape = shapeOf(weightsOf(*layOut(text, style), style, size, port.pen.location, wholePlane));
  if (const TemporaryRegion region(shape); region) callProcedure<&GVProcs::rgn>(paintVerb, region);
}
static void playUnicodeText(PicturePlayer& player, std::uint16_t) {
  constexpr std::uint32_t mostUnits = 1 << 20;
  std::uint32_t length;
  Point at;
  if (!readFields(length, at)) return;
  // A length that does not cover the location, is odd or exceeds the limit counts as damage. The
  // units are then read singly, so the string grows with what really comes.
  if (length < sizeof at || length % 2 != 0 || length / 2 > mostUnits)
    return void(failPicture(pictureDamagedErr));
  std::u16string text;
  for (std::uint32_t i = sizeof at; i < length; i += 2) {
    std::uint16_t unit;
    if (!readField(unit)) return;
    text += static_cast<char16_t>(unit);
  }
  // The pen is moved after the last unit was read, so a text that breaks off neither moves it nor
  // draws.
  currentPort()->pen.location = player.mapped(at);
  playUnicodeText(text, player.mappedRatio());
}

// --- The rest

void recordComment(std::int16_t kind, std::int16_t size, Handle data) {
  OpcodeWriter out(commentOpcode);
  // The size written is never more than the handle has, so the player finds as many bytes as it is
  // told: 10 with 4 bytes of data becomes 4, and a negative size or a null handle gives 0.
  const std::int16_t there =
      static_cast<std::int16_t>(std::clamp<Size>(size, 0, data ? QRMemGetHandleSize(data) : 0));
  out.put(kind);
  out.put(there);
  if (there > 0) out.bytes(*data, there);
}
static void playComment(PicturePlayer&, std::uint16_t) {
  std::int16_t kind, size;
  if (!readFields(kind, size)) return;
  if (size < 0) return void(failPicture(pictureDamagedErr));
  const OwnedHandle data(QRMemNewHandle(size));
  if (!data) return void(failPicture(memFullErr));
  if (!readBytes(*data, size)) return;
  callProcedure<&GVProcs::comment>(kind, size, data);
}

void recordHeader(const RecordingParameters& header) {
  {
    // The braces end this writer before the next one begins, which keeps the two opcodes apart.
    OpcodeWriter version(versionOpcode);
    version.put(std::uint16_t{0x02FF});
  }
  OpcodeWriter out(headerOpcode);
  out.put(header.version);
  out.put(header.reserved1);
  out.put(header.hRes);
  out.put(header.vRes);
  out.put(header.sourceRect);
  out.put(header.reserved2);
}
// The source rectangle is what the coordinates refer to: the frame in the handle may have been changed to the
// size that the picture should have.
static void playHeader(PicturePlayer& player, std::uint16_t) {
  RecordingParameters header;
  if (!readFields(header.version, header.reserved1, header.hRes, header.vRes, header.sourceRect,
                  header.reserved2)) {
    return;
  }
  // A new frame changes how whatever is played after it is mapped. Other versions and an empty
  // rectangle leave the frame as it was.
  if (header.version == extendedPicture && !EmptyRect(&header.sourceRect)) player.frame = header.sourceRect;
}

// As a template it gives a function for each length that fits the table. skip<2> passes over the
// two bytes that recordHeader puts behind the version opcode.
template <std::size_t size>
static void skip(PicturePlayer&, std::uint16_t) {
  skipBytes(size);
}

// The functions are given the code too, because playRect and playBits serve several. An opcode
// without an entry here makes playDrawing answer false.
static constexpr struct {
  std::uint16_t code;
  void (*play)(PicturePlayer& player, std::uint16_t code);
} opcodes[] = {
    {nothingOpcode, skip<0>},
    {versionOpcode, skip<2>},
    {headerOpcode, playHeader},
    {textOpcode, playText},
    {lineOpcode, playLine},
    {rectOpcode, playRect},
    {unicodeTextOpcode, playUnicodeText},
    {rRectOpcode, playRRect},
    {ovalOpcode, playRect},
    {arcOpcode, playArc},
    {polyOpcode, playPoly},
    {rgnOpcode, playRgn},
    {commentOpcode, playComment},
    {0x0090, playBits},
    {0x0091, playBits},
    {0x0098, playBits},
    {0x0099, playBits},
    {0x009A, playBits},
    {0x009B, playBits},
};

// True says that the opcode is one of these, not that playing it worked: a function that fails
// just returns. With false nothing has been read, and the opcode is left to the caller.
bool PicturePlayer::playDrawing(std::uint16_t code) {
  for (const auto& opcode : opcodes) {
    if (opcode.code != code) continue;
    opcode.play(*this, code);
    return true;
  }
  return false;
}
