/*
 * Dates are objects around one double, the seconds since the start of 2001; they own nothing else,
 * so the class needs no finalizer.
 */
#include "host/mirel/date.h"

#include "host/clock.h"
#include "host/mirel/instance.h"
#include "host/mirel/string.h"

struct MRDate : MRObject {
  MRAbsoluteTime time;
};

namespace {

// 31 years with 8 leap days: 11323 days of 86400 seconds.
constexpr double from1970To2001 = 978307200;

bool equalDates(MRTypeRef a, MRTypeRef b) {
  return static_cast<MRDateRef>(a)->time == static_cast<MRDateRef>(b)->time;
}

MRHashCode hashDate(MRTypeRef object) {
  // -0.0 and 0.0 are equal for equalDates but differ in their sign bit, so their bytes would hash
  // apart. Adding 0.0 turns -0.0 into 0.0.
  const double time = static_cast<MRDateRef>(object)->time + 0.0;  // one zero for both
  return hashBytes(&time, sizeof time);
}

MRStringRef describeDate(MRTypeRef object) {
  return MRStringCreateWithFormat(nullptr, nullptr, MRLiteral("<%f seconds from 2001>"),
                                  static_cast<MRDateRef>(object)->time);
}

}  // namespace

constinit const MRRuntimeClass dateClass{
    .name = "MRDate", .equal = equalDates, .hash = hashDate, .copyDebugDescription = describeDate};

MRAbsoluteTime MRAbsoluteTimeGetCurrent() { return WallClock() - from1970To2001; }

MRTypeID MRDateGetTypeID() { return dateType; }

MRDateRef MRDateCreate(MRAllocatorRef allocator, MRAbsoluteTime time) {
  auto* date = createInstance<MRDate>(allocator, dateType);
  if (date) date->time = time;
  return date;
}

MRAbsoluteTime MRDateGetAbsoluteTime(MRDateRef date) { return date->time; }
