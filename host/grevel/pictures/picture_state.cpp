// The part of a port's state that its drawing depends on, as pictures keep it: one table of opcodes for
// writing and reading.
#include <numeric>
#include <utility>

#include "host/grevel/mapping.h"
#include "host/grevel/pictures/picture_player.h"
#include "host/grevel/pictures/picture_stream.h"

namespace {

// Named because playState() must tell the clip from the other fields: it goes through applyClip(),
// the rest through applyState().
constexpr std::uint16_t clipOpcode = 0x0201;

// Calls back with each opcode and the field that it holds.
template <typename Visitor>
void forEachStateOpcode(Visitor visit) {
  using State = PictureState;
  visit(clipOpcode, &State::clip);
  visit(0x0202, &State::foreground);
  visit(0x0203, &State::background);
  visit(0x0204, &State::operation);
  visit(0x0205, &State::backPattern);
  visit(0x0206, &State::penPattern);
  visit(0x0207, &State::penMode);
  visit(0x0007, &State::penSize);
  visit(0x0003, &State::font);
  visit(0x0004, &State::face);
  visit(0x000D, &State::textSize);
  visit(0x0208, &State::textMode);
  visit(0x0010, &State::ratio);
}

// Of all factors that make the same ratio, the largest that still fit.
void shorten(std::int64_t& numerator, std::int64_t& denominator) {
  // Both values are above zero here, since scaleRatio() turns others away, so the divisor is at
  // least 1.
  const std::int64_t common = std::gcd(numerator, denominator);
  numerator /= common;
  denominator /= common;
  // Rounding up while halving keeps a small partner from becoming 0, at the price of some
  // accuracy: 40000/3 becomes 20000/2.
  while (numerator > 0x7FFF || denominator > 0x7FFF) {
    numerator = (numerator + 1) / 2;
    denominator = (denominator + 1) / 2;
  }
}

// Multiplies the ratio by to/from. 1/1 scaled from 200 to 300 gives 300/200, which shorten() makes
// 3/2. With a zero or negative value anywhere the ratio stays as it is.
void scaleRatio(std::int16_t& numerator, std::int16_t& denominator, int from, int to) {
  if (from == to || from <= 0 || to <= 0 || numerator <= 0 || denominator <= 0) return;
  std::int64_t n = std::int64_t{numerator} * to, d = std::int64_t{denominator} * from;
  shorten(n, d);
  numerator = static_cast<std::int16_t>(n);
  denominator = static_cast<std::int16_t>(d);
}

// Sizes that are there stay visible.
std::int16_t scaledSize(std::int16_t size, int from, int to) {
  if (size <= 0 || from <= 0) return 0;
  // A pen of width 1 that shrinks from 100 to 20 would round to 0 and vanish, so 1 is the least. A
  // size of 0 has already returned as 0.
  return cut(std::max<std::int64_t>(nearestQuotient(std::int64_t{size} * to, from), 1));
}

}  // namespace

void recordState(GrevelPort& port, const PictureState::Ratio& ratio) {
  PictureRecorder& recorder = *port.picture;
  // The values are matched by position, so they must stand in the order of PictureState's fields.
  PictureState now{
      port.clip,     port.foreground, port.background, port.operation, port.backPattern, port.pen.pattern,
      port.pen.mode, port.pen.size,   port.text.font,  port.text.face, port.text.size,   port.text.mode,
      ratio};
  recorder.bitsFollow = false;
  // After an opcode from PutPicOp() nobody knows what a reader's state will be, so one full set is
  // written, and after that differences again.
  const bool all = std::exchange(recorder.stateUnknown, false);
  forEachStateOpcode([&](std::uint16_t code, auto field) {
    if (!all && now.*field == recorder.written.*field) return;
    // The writer is a temporary: it ends with this statement, so this opcode is padded and flushed
    // before the next one begins.
    OpcodeWriter(code).put(now.*field);
  });
  recorder.written = std::move(now);
}

bool PicturePlayer::playState(std::uint16_t code) {
  bool known = false;
  forEachStateOpcode([&](std::uint16_t each, auto field) {
    if (each != code) return;
    // Set before reading, so that a failed read still counts as a known opcode and does not end up
    // in playUnknown().
    known = true;
    if (!readField(state.*field)) return;
    if (code == clipOpcode) {
      applyClip();
    } else {
      applyState();
    }
  });
  return known;
}

void PicturePlayer::applyState() const {
  GrevelPort& port = *currentPort();
  port.foreground = state.foreground;
  port.background = state.background;
  port.operation = state.operation;
  port.backPattern = state.backPattern;
  port.pen.pattern = state.penPattern;
  port.pen.mode = state.penMode;
  // Only the port gets the mapped size. The state keeps the picture's own coordinates, so applying
  // it repeatedly does not scale it twice.
  port.pen.size = {mappedHeight(state.penSize.v), mappedWidth(state.penSize.h)};
  port.text = {state.font, state.face, state.textSize, state.textMode};
}

void PicturePlayer::applyClip() const {
  SpanList clip = state.clip;
  // The whole plane means no limit and must not be scaled into a finite area.
  if (clip != SpanList(wholePlane)) map(clip, frame, to);
  // Starts from the port's clip before playing, not from the current one. So a later clip opcode
  // can widen the area again, but not beyond what the caller allowed.
  combine(clip, portClip, SetOperation::intersect, currentPort()->clip);
}

Point PicturePlayer::mapped(Point point) const {
  MapPt(&point, &frame, &to);
  return point;
}

Rect PicturePlayer::mapped(Rect rect) const {
  MapRect(&rect, &frame, &to);
  return rect;
}

std::int16_t PicturePlayer::mappedWidth(std::int16_t width) const {
  return scaledSize(width, widthOf(frame), widthOf(to));
}

std::int16_t PicturePlayer::mappedHeight(std::int16_t height) const {
  return scaledSize(height, heightOf(frame), heightOf(to));
}

PictureState::Ratio PicturePlayer::mappedRatio() const {
  // Works on a copy, because the state's ratio has to stay unmapped for the next text.
  PictureState::Ratio ratio = state.ratio;
  scaleRatio(ratio.numerator.h, ratio.denominator.h, widthOf(frame), widthOf(to));
  scaleRatio(ratio.numerator.v, ratio.denominator.v, heightOf(frame), heightOf(to));
  return ratio;
}
