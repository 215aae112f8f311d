/*
 * Keeps a drawing context's mapping from its own coordinates to those of a port, as a stack of
 * offsets and scales. Translating and scaling change the top state, saving pushes a copy of it and
 * restoring pops it. PVContextConvertRectToPort applies the top state to a rectangle.
 */
#include <algorithm>
#include <cmath>
#include <new>
#include <vector>

#include "host/cut.h"
#include "host/errors.h"
#include "host/mirel/runtime.h"
#include "host/plavo.h"

namespace {

// What a restore brings back. A port's coordinate is offset + scale * the context's.
struct State {
  PVPoint offset{0, 0}, scale{1, 1};

  PVPoint map(PVPoint point) const { return {offset.x + scale.x * point.x, offset.y + scale.y * point.y}; }
};

// Clamping comes before rounding, so the result fits 16 bits: 40000 becomes 32767.
std::int16_t wholePixel(float value) { return cut(std::lround(std::clamp(value, -32768.f, 32767.f))); }

}  // namespace

struct PVContext : MRObject {
  CGrafPtr port;
  std::vector<State> states;
};

namespace {

// The vector is built and destroyed by hand in the object's memory. It starts with one state,
// which back() relies on.
constexpr MRRuntimeClass contextClass{
    .name = "PVContext",
    .init = [](void* object) { new (&static_cast<PVContext*>(object)->states) std::vector<State>(1); },
    .finalize = [](void* object) { static_cast<PVContext*>(object)->states.~vector(); }};

}  // namespace

PVContextRef PVContextCreateWithPort(CGrafPtr port) {
  static const MRTypeID type = MRRuntimeRegisterClass(&contextClass);
  PVContext* const context = port ? createInstance<PVContext>(nullptr, type) : nullptr;
  if (context) context->port = port;
  return context;
}
CGrafPtr PVContextGetPort(PVContextRef context) { return context ? context->port : nullptr; }

void PVContextTranslateCTM(PVContextRef context, float x, float y) {
  // The new origin goes through the mapping so far: with offset 10 and scale 2, moving by 5 gives
  // offset 20.
  if (context) context->states.back().offset = context->states.back().map({x, y});
}
void PVContextScaleCTM(PVContextRef context, float x, float y) {
  if (!context) return;
  // The offset stays, so scaling leaves the context's origin where it is in the port.
  context->states.back().scale.x *= x;
  context->states.back().scale.y *= y;
}

Rect PVContextConvertRectToPort(PVContextRef context, PVRect rect) {
  if (!context) return {};
  const State& state = context->states.back();
  const PVPoint a = state.map(rect.origin);
  const PVPoint b = state.map({rect.origin.x + rect.width, rect.origin.y + rect.height});
  // A negative scale swaps the corners, so the smaller and larger values are sorted out again.
  // Rect takes top, left, bottom, right.
  return {wholePixel(std::min(a.y, b.y)), wholePixel(std::min(a.x, b.x)), wholePixel(std::max(a.y, b.y)),
          wholePixel(std::max(a.x, b.x))};
}

void PVContextSaveGState(PVContextRef context) {
  withoutExceptions([&] {
    if (context) context->states.push_back(context->states.back());
  });
}
void PVContextRestoreGState(PVContextRef context) {
  // The first state is never popped, so a restore without a save changes nothing.
  if (context && context->states.size() > 1) context->states.pop_back();
}
