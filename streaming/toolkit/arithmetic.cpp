#include "streaming/toolkit/arithmetic.h"

#include "host/fixed.h"
#include "kinemo/time_bases.h"
#include "kinemo/times.h"

namespace {

template <class Counter>
std::int32_t compare(Counter a, Counter b) {
  if (a == b) return 0;
  return static_cast<Counter>(a - b) < static_cast<Counter>(b - a) ? 1 : -1;
}

template <class Counter>
Counter subtract(Counter a, Counter b) {
  return static_cast<Counter>(a >= b ? a - b : a - b - 1);
}

std::int64_t convert(std::int64_t value, TimeScale from, TimeScale to) {
  if (from == 0 || to == 0) return 0;
  TimeRecord time{value, from, nullptr};
  ConvertTimeScale(&time, to);
  return time.value;
}

}  // namespace

std::int32_t KMSCompareUInt16(std::uint16_t a, std::uint16_t b) { return compare(a, b); }
std::int32_t KMSCompareUInt32(std::uint32_t a, std::uint32_t b) { return compare(a, b); }
std::uint16_t KMSSubtractUInt16(std::uint16_t a, std::uint16_t b) { return subtract(a, b); }
std::uint32_t KMSSubtractUInt32(std::uint32_t a, std::uint32_t b) { return subtract(a, b); }

void KMSWHInitialize(KMSWrapHandler* handler, std::uint32_t timeScale) {
  KMSWHReset(handler);
  KMSWHSetTimeScale(handler, timeScale);
}

void KMSWHReset(KMSWrapHandler* handler) {
  handler->wraps = handler->last = 0;
  handler->isInProbation = 1;
}

void KMSWHSetTimeScale(KMSWrapHandler* handler, std::uint32_t timeScale) {
  handler->timeScale = timeScale;
  handler->probation = timeScale * 60;  // a minute
}

void KMSWHSetProbationInterval(KMSWrapHandler* handler, std::uint32_t interval) {
  handler->probation = interval;
}

std::uint32_t KMSWHNextTime(KMSWrapHandler* handler, std::uint32_t value) {
  std::uint32_t wraps = handler->wraps;
  if (handler->isInProbation) {
    const bool isEarly = value <= handler->probation;
    if (!isEarly && handler->probation > 0 && value < 0xFFFFFFFF - handler->probation) {
      handler->isInProbation = 0;
    } else if (!isEarly) {
      --wraps;  // from before the wrap
    }
  } else if (value < handler->last && value - handler->last < handler->last - value) {
    wraps = ++handler->wraps;
    handler->isInProbation = 1;
  }
  handler->last = value;
  return wraps;
}

Fixed FixRatioUInt32(std::uint32_t a, std::uint32_t b) { return b ? X2Fix(static_cast<double>(a) / b) : 0; }

Fixed FixRatioUInt32WrapAround(std::uint32_t a, std::uint32_t b) {
  if (b == 0) return 0;
  const double whole = a / b;
  return X2Fix(static_cast<double>(a) / b - static_cast<std::uint32_t>(whole) / 32768 * 32768.0);
}

Fixed FixMulDivUInt32(std::uint32_t a, std::uint32_t b, std::uint32_t c) { return FixRatioUInt32(a * b, c); }

Fixed KMSUnsignedFixDiv(std::uint32_t a, std::uint32_t b) {
  constexpr std::uint32_t part = 0x7FFF0000;
  const auto divided = [&](std::uint32_t one) {
    return static_cast<std::uint32_t>(FixDiv(static_cast<Fixed>(one), static_cast<Fixed>(b)));
  };
  if (a < 0x80000000) return static_cast<Fixed>(divided(a));
  return static_cast<Fixed>(divided(a - part) + divided(part));
}

std::uint32_t KMSConvertDuration(std::uint32_t value, TimeScale from, TimeScale to) {
  return static_cast<std::uint32_t>(convert(value, from, to));
}

void KMSConvertDuration64(const std::int64_t* value, TimeScale from, TimeScale to, std::int64_t* converted) {
  *converted = convert(*value, from, to);
}

std::int32_t KMSConvertSignedDuration(std::int32_t value, TimeScale from, TimeScale to) {
  const std::int64_t size = convert(value < 0 ? -std::int64_t{value} : value, from, to);
  return static_cast<std::int32_t>(value < 0 ? -size : size);
}

std::uint32_t KMSGetTimeBaseTime(TimeBase base, TimeScale scale) {
  std::int64_t time = 0;
  KMSGetTimeBaseTime64(base, scale, &time);
  return static_cast<std::uint32_t>(time);
}

void KMSGetTimeBaseTime64(TimeBase base, TimeScale scale, std::int64_t* time) {
  *time = 0;
  if (!base || scale == 0) return;
  TimeRecord now{};
  GetTimeBaseStatus(base, &now);
  *time = convert(now.value, now.scale, scale);
}

std::uint32_t ReadNBits(const std::uint8_t** bytes, std::uint32_t* offset, std::uint32_t count) {
  const std::uint32_t bits = PeekNBits(*bytes, *offset, count);
  ScanNBits(bytes, offset, count);
  return bits;
}

std::uint32_t PeekNBits(const std::uint8_t* bytes, std::uint32_t offset, std::uint32_t count) {
  std::uint64_t bits = 0;
  std::uint32_t there = 0;
  for (; there < offset + count; there += 8) bits = bits << 8 | *bytes++;
  return static_cast<std::uint32_t>(bits >> (there - offset - count) & ((std::uint64_t{1} << count) - 1));
}

void ScanNBits(const std::uint8_t** bytes, std::uint32_t* offset, std::uint32_t count) {
  *bytes += (*offset + count) / 8;
  *offset = (*offset + count) % 8;
}
