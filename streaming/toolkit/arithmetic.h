// Counters that wrap around, ratios, times in other scales, and bits in a row.
#pragma once

#include "kinemo/types.h"

// Of two counters the one is later from which it is further on to the other: 1, 0 or -1.
std::int32_t KMSCompareUInt16(std::uint16_t a, std::uint16_t b);
std::int32_t KMSCompareUInt32(std::uint32_t a, std::uint32_t b);
// After a wrap the difference is one too small. Streams count on that.
std::uint16_t KMSSubtractUInt16(std::uint16_t a, std::uint16_t b);
std::uint32_t KMSSubtractUInt32(std::uint32_t a, std::uint32_t b);

// Makes 64-bit times of a 32-bit time stamp that wraps around. Just after a wrap, and at the beginning,
// values from before it may still come late.
struct KMSWrapHandler {
  std::uint32_t timeScale;
  std::uint32_t wraps;  // the upper half of the time
  std::uint32_t last;
  std::uint32_t probation;  // for how long values may come late
  std::uint32_t isInProbation;
};
void KMSWHInitialize(KMSWrapHandler* handler, std::uint32_t timeScale);
void KMSWHReset(KMSWrapHandler* handler);
void KMSWHSetTimeScale(KMSWrapHandler* handler, std::uint32_t timeScale);
void KMSWHSetProbationInterval(KMSWrapHandler* handler, std::uint32_t interval);
std::uint32_t KMSWHNextTime(KMSWrapHandler* handler,
                            std::uint32_t value);  // the upper half that goes with it

// 0 for a division by 0.
Fixed FixRatioUInt32(std::uint32_t a, std::uint32_t b);
Fixed FixRatioUInt32WrapAround(std::uint32_t a, std::uint32_t b);  // less 32768 until it fits
Fixed FixMulDivUInt32(std::uint32_t a, std::uint32_t b, std::uint32_t c);
Fixed KMSUnsignedFixDiv(std::uint32_t a, std::uint32_t b);

// 0 for a scale of 0 and for a time base that is not there.
std::uint32_t KMSConvertDuration(std::uint32_t value, TimeScale from, TimeScale to);
void KMSConvertDuration64(const std::int64_t* value, TimeScale from, TimeScale to, std::int64_t* converted);
std::int32_t KMSConvertSignedDuration(std::int32_t value, TimeScale from, TimeScale to);
std::uint32_t KMSGetTimeBaseTime(TimeBase base, TimeScale scale);
void KMSGetTimeBaseTime64(TimeBase base, TimeScale scale, std::int64_t* time);

// Up to 32 bits, with the offset, that begin at a bit of a byte; the highest bit is 0.
std::uint32_t ReadNBits(const std::uint8_t** bytes, std::uint32_t* offset, std::uint32_t count);
std::uint32_t PeekNBits(const std::uint8_t* bytes, std::uint32_t offset, std::uint32_t count);
void ScanNBits(const std::uint8_t** bytes, std::uint32_t* offset, std::uint32_t count);
