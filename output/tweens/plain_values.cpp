// Numbers, and what consists of numbers of one width.
#include <cstring>

#include "host/errors.h"
#include "host/fixed.h"
#include "kinemo/atoms.h"
#include "output/tweens/tween.h"

namespace {

// The percentage is 16.16 fixed point, 0x8000 being half: 10 to 20 gives 15. The subtraction
// happens in int, so even -32768 to 32767 does not overflow.
std::int16_t between(std::int16_t a, std::int16_t b, Fixed percent) {
  return static_cast<std::int16_t>(a + FixMul(b - a, percent));
}
// The difference is a signed int, so values may fall: halfway from 60000 to 20000 is 60000 - 20000
// = 40000.
std::uint16_t between(std::uint16_t a, std::uint16_t b, Fixed percent) {
  return static_cast<std::uint16_t>(a + FixMul(b - a, percent));
}
// The difference of two 32-bit numbers may need 33 bits, and the product more, hence 64. Adding
// 0x8000 rounds to nearest: halfway from 0 to 3 gives 2.
std::int32_t between(std::int32_t a, std::int32_t b, Fixed percent) {
  return static_cast<std::int32_t>(a + (((std::int64_t{b} - a) * percent + 0x8000) >> 16));
}
float between(float a, float b, Fixed percent) { return a + (b - a) * (static_cast<float>(percent) / 65536); }
double between(double a, double b, Fixed percent) { return a + (b - a) * (percent / 65536.0); }

// Expects the start and end values back to back in the data atom. Shorter data is refused, and
// bytes beyond the second value are ignored.
template <class Value>
OSErr readValues(const KMTweenRecord& record, Value* first, Value* second) {
  void* data = nullptr;
  std::int32_t size = 0;
  const OSErr error = KMGetAtomDataPtr(record.container, record.data, &size, &data);
  if (error != noErr) return error;
  if (size < static_cast<std::int32_t>(2 * sizeof(Value))) return paramErr;
  // Copied out at once, so that neither the alignment of the atom's data nor the lifetime of the
  // pointer matters.
  std::memcpy(first, data, sizeof(Value));
  std::memcpy(second, static_cast<const char*>(data) + sizeof(Value), sizeof(Value));
  return noErr;
}

// Interpolates each number on its own and also returns the start values, in native byte order, for
// tweenedRect. Four shorts need 16 bytes: four for the start, then four for the end.
template <class Number, int count>
OSErr tweenNumbers(const KMTweenRecord& record, Number (&result)[count], Number (&start)[count]) {
  Big<Number> first[count], second[count];
  if (const OSErr error = readValues(record, &first, &second)) return error;
  for (int i = 0; i < count; ++i) {
    start[i] = first[i];
    result[i] = between(start[i], second[i].value(), record.percent);
  }
  return noErr;
}

template <class Number, int count = 1>
class Numbers : public TweenKind {
  OSErr value(KMTweenRecord& record) override {
    Number result[count], start[count];
    const OSErr error = tweenNumbers(record, result, start);
    return error ? error : deliver(record, result, sizeof result);
  }
};

// The colour is interpolated, but the mode is not: the first one holds throughout.
class ModeAndColor : public TweenKind {
  OSErr value(KMTweenRecord& record) override {
    struct Stored {
      Big<std::int32_t> mode;
      Big<std::uint16_t> colors[3];
    } first, second;
    if (const OSErr error = readValues(record, &first, &second)) return error;
    const auto color = [&](int i) {
      return between(first.colors[i].value(), second.colors[i].value(), record.percent);
    };
    const TweenedMode result{first.mode, color(0), color(1), color(2)};
    return deliver(record, &result, sizeof result);
  }
};

}  // namespace

// The kinds above pass a local variable as the value, so the procedure has to copy whatever it
// wants to keep after it returns.
OSErr deliver(KMTweenRecord& record, const void* value, Size size) {
  return static_cast<OSErr>(record.dataProc(&record, value, size, 1, 0, 0, 0, 0));
}

// Gives both the starting rectangle and the current one. On an error neither is touched.
OSErr tweenedRect(const KMTweenRecord& record, Rect* first, Rect* result) {
  std::int16_t sides[4], start[4];
  if (const OSErr error = tweenNumbers(record, sides, start)) return error;
  *first = {start[0], start[1], start[2], start[3]};
  *result = {sides[0], sides[1], sides[2], sides[3]};
  return noErr;
}

// Kinds with the same layout share a class, since only the width and the count of the numbers
// matter. Null means that the kind is not a plain one.
OwnedTweenKind makePlainTween(OSType kind) {
  switch (kind) {
    case tweenShort:
      return std::make_unique<Numbers<std::int16_t>>();
    case tweenLong:
    case tweenFixed:
      return std::make_unique<Numbers<std::int32_t>>();
    case tweenPoint:
      return std::make_unique<Numbers<std::int16_t, 2>>();
    case tweenRect:
      return std::make_unique<Numbers<std::int16_t, 4>>();
    // The nine elements move separately, so a half turn does not rotate: its scale goes from 1 to
    // -1 and is 0 halfway.
    case tweenMatrix:
      return std::make_unique<Numbers<std::int32_t, 9>>();
    case tweenColor:
      return std::make_unique<Numbers<std::uint16_t, 3>>();
    case tweenModeAndColor:
      return std::make_unique<ModeAndColor>();
    case tweenFloat:
      return std::make_unique<Numbers<float>>();
    case tweenDouble:
      return std::make_unique<Numbers<double>>();
    case tweenFixedPoint:
      return std::make_unique<Numbers<std::int32_t, 2>>();
    default:
      return nullptr;
  }
}
