/*
 * Numbers hold a 64-bit whole value or a double, as their kind demands, and convert to the kind a
 * caller asks for. A conversion goes first to the wide form of the target and then to its size;
 * both steps round towards zero, and the answer tells whether the value came through exactly.
 * Equality and hash look at the value and not at the kind, so 3 and 3.0 are one key. The two
 * booleans are fixed objects that are never freed.
 */
#include "host/mirel/number.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

#include "host/mirel/instance.h"
#include "host/mirel/string.h"
#include "host/mirel/strings/text.h"

// The whole kinds keep their value in `whole`, the others in `real`.
struct MRNumber : MRObject {
  MRNumberKind kind;
  std::int64_t whole;
  double real;

  // Holds as long as the real kinds come last in MRNumberKind.
  bool isReal() const { return kind >= kMRNumberFloat32; }
};

struct MRBoolean : MRObject {
  bool value;
};

namespace {

constexpr double beyondWhole = 9223372036854775808.0;  // 2^63

// The whole number nearest to a real one towards zero, limited; 0 for what is no number.
std::int64_t toWhole(double real) {
  if (std::isnan(real)) return 0;
  // A double can hold 2^63 but not INT64_MAX, hence >=. Casting NaN or a value out of range is
  // undefined, so the tests come before the cast.
  if (real >= beyondWhole) return INT64_MAX;
  return real < -beyondWhole ? INT64_MIN : static_cast<std::int64_t>(real);
}

// Whether a real number is a whole one that has 64 bits at most.
bool isWhole(double real) { return real >= -beyondWhole && real < beyondWhole && real == std::trunc(real); }

// The real number nearest to a whole one towards zero.
double toReal(std::int64_t whole) {
  const double nearest = static_cast<double>(whole);
  // 2^53 + 3 is cast up to 2^53 + 4 and steps back to 2^53 + 2. INT64_MAX is cast to 2^63, which
  // toWhole limits to INT64_MAX again; the comparison would miss that, so it has a test of its
  // own.
  const bool tooFar =
      nearest >= beyondWhole || (whole > 0 ? toWhole(nearest) > whole : toWhole(nearest) < whole);
  return tooFar ? std::nextafter(nearest, 0.0) : nearest;
}

template <typename T>
bool storeWhole(std::int64_t value, bool exact, void* out) {
  using Limits = std::numeric_limits<T>;
  // 300 as an int8 stores 127 and answers false; out is written either way.
  const T stored = static_cast<T>(std::clamp<std::int64_t>(value, Limits::min(), Limits::max()));
  std::memcpy(out, &stored, sizeof stored);
  return exact && stored == value;
}

bool storeFloat(double value, bool exact, void* out) {
  float stored;
  // A finite value that is too large becomes the largest float, while an infinite one stays
  // infinite through the other branch.
  if (std::isfinite(value) && std::abs(value) > std::numeric_limits<float>::max()) {
    stored = std::copysign(std::numeric_limits<float>::max(), static_cast<float>(value < 0 ? -1 : 1));
  } else {
    stored = static_cast<float>(value);
    // 0.1 is cast to a float slightly above it, so the next one below is taken.
    if (std::abs(static_cast<double>(stored)) > std::abs(value)) stored = std::nextafter(stored, 0.0f);
  }
  std::memcpy(out, &stored, sizeof stored);
  return exact && (static_cast<double>(stored) == value || std::isnan(value));
}

bool equalNumbers(MRTypeRef a, MRTypeRef b) {
  const MRNumber &left = *static_cast<MRNumberRef>(a), &right = *static_cast<MRNumberRef>(b);
  if (!left.isReal() && !right.isReal()) return left.whole == right.whole;
  if (left.isReal() && right.isReal()) {
    return left.real == right.real || (std::isnan(left.real) && std::isnan(right.real));
  }
  // Compared as whole numbers, because as doubles 2^53 + 1 would equal 2^53.
  const MRNumber &real = left.isReal() ? left : right, &whole = left.isReal() ? right : left;
  return isWhole(real.real) && toWhole(real.real) == whole.whole;
}

MRHashCode hashNumber(MRTypeRef object) {
  const MRNumber& number = *static_cast<MRNumberRef>(object);
  // Whole values hash as integers whatever their kind, since equalNumbers calls 3 and 3.0 equal;
  // this also brings -0.0 to 0. NaNs may differ in their bits, so one stands for all.
  if (!number.isReal() || isWhole(number.real)) {
    const std::int64_t whole = number.isReal() ? toWhole(number.real) : number.whole;
    return hashBytes(&whole, sizeof whole);
  }
  const double real = std::isnan(number.real) ? std::numeric_limits<double>::quiet_NaN() : number.real;
  return hashBytes(&real, sizeof real);
}

// The shortest digits that give the same value again, without an exponent.
MRStringRef describeNumber(MRTypeRef object) {
  const MRNumber& number = *static_cast<MRNumberRef>(object);
  // Enough without an exponent: the largest double has 309 digits, and 5e-324 takes 326
  // characters.
  char text[400];
  char* const end = text + sizeof text;
  // A float is printed as one: 0.1 gives "0.1", where the same value as a double would give
  // "0.10000000149011612".
  const std::to_chars_result result =
      !number.isReal() ? std::to_chars(text, end, number.whole)
      : number.kind == kMRNumberFloat32
          ? std::to_chars(text, end, static_cast<float>(number.real), std::chars_format::fixed)
          : std::to_chars(text, end, number.real, std::chars_format::fixed);
  TextBuilder string;
  string.addBytes({text, static_cast<std::size_t>(result.ptr - text)});
  return string.string(nullptr);
}

MRStringRef describeBoolean(MRTypeRef object) {
  return static_cast<MRBooleanRef>(object)->value ? MRLiteral("true") : MRLiteral("false");
}

constinit MRBoolean booleanTrue{ENDLESS_OBJECT(booleanType), true};
constinit MRBoolean booleanFalse{ENDLESS_OBJECT(booleanType), false};

}  // namespace

constinit const MRRuntimeClass numberClass{
    .name = "MRNumber", .equal = equalNumbers, .hash = hashNumber, .copyDebugDescription = describeNumber};
constinit const MRRuntimeClass booleanClass{.name = "MRBoolean", .copyDebugDescription = describeBoolean};

constinit const MRBooleanRef kMRBooleanTrue = &booleanTrue;
constinit const MRBooleanRef kMRBooleanFalse = &booleanFalse;

MRTypeID MRNumberGetTypeID() { return numberType; }
MRTypeID MRBooleanGetTypeID() { return booleanType; }

bool MRBooleanGetValue(MRBooleanRef boolean) { return boolean && boolean->value; }

MRNumberRef MRNumberCreate(MRAllocatorRef allocator, MRNumberKind kind, const void* value) {
  if (!value) return nullptr;
  // The argument supplies just the type; memcpy lets value have any alignment.
  const auto read = [value]<typename T>(T into) {
    std::memcpy(&into, value, sizeof into);
    return +into;  // the small kinds as an int
  };
  std::int64_t whole = 0;
  double real = 0;
  switch (kind) {
    case kMRNumberSInt8:
      whole = read(std::int8_t{});
      break;
    case kMRNumberSInt16:
      whole = read(std::int16_t{});
      break;
    case kMRNumberSInt32:
      whole = read(std::int32_t{});
      break;
    case kMRNumberSInt64:
      whole = read(std::int64_t{});
      break;
    case kMRNumberFloat32:
      real = read(float{});
      break;
    case kMRNumberFloat64:
      real = read(double{});
      break;
    default:
      return nullptr;
  }
  auto* number = createInstance<MRNumber>(allocator, numberType);
  if (!number) return nullptr;
  number->kind = kind;
  number->whole = whole;
  number->real = real;
  return number;
}

MRNumberKind MRNumberGetType(MRNumberRef number) { return number->kind; }

MRIndex MRNumberGetByteSize(MRNumberRef number) {
  constexpr MRIndex sizes[] = {0, 1, 2, 4, 8, 4, 8};
  // In the order of the kinds, so a new kind needs its place here.
  return sizes[number->kind];
}

bool MRNumberGetValue(MRNumberRef number, MRNumberKind kind, void* out) {
  if (!number) return false;
  const bool real = number->isReal();
  if (kind == kMRNumberFloat32 || kind == kMRNumberFloat64) {
    const double value = real ? number->real : toReal(number->whole);
    // Above 2^53 toReal may lose low bits; converting back shows whether it did.
    const bool exact = real || toWhole(value) == number->whole;
    if (kind == kMRNumberFloat32) return storeFloat(value, exact, out);
    std::memcpy(out, &value, sizeof value);
    return exact;
  }
  const std::int64_t value = real ? toWhole(number->real) : number->whole;
  // 3.7 asked for as an int32 stores 3 and answers false, as the loss is noted here and carried
  // through storeWhole.
  const bool exact = !real || isWhole(number->real);
  switch (kind) {
    case kMRNumberSInt8:
      return storeWhole<std::int8_t>(value, exact, out);
    case kMRNumberSInt16:
      return storeWhole<std::int16_t>(value, exact, out);
    case kMRNumberSInt32:
      return storeWhole<std::int32_t>(value, exact, out);
    case kMRNumberSInt64:
      return storeWhole<std::int64_t>(value, exact, out);
    default:
      return false;
  }
}
