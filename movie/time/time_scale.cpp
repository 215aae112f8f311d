/*
 * Converts times between scales, as bare values or whole records, where a scale of 0 has its own
 * meaning.
 */
#include "movie/time_scale.h"

#include "kinemo/arithmetic.h"
#include "movie/time/record.h"
#include "movie/time_base.h"

wide convertedToScale(wide value, TimeScale from, TimeScale to) {
  if (from == to || from == 0) return value;
  wide result = value;
  std::uint32_t remainder = 0;
  CompMulDivTrunc(&result, to, from, &remainder);
  // Rounding up lets a time survive the way back: 1 in scale 3 becomes 4 in scale 10, not 3, which
  // would return as 0.
  if (to > from && remainder != 0 && result < INT64_MAX) ++result;
  return value < 0 && result >= 0 ? -1 : result;
}

void ConvertTimeScale_priv(TimeRecord* time, TimeScale scale) {
  if (scale == 0) {
    const Kept<TimeBaseRecord> base = liveTimeBase(time->base);
    scale = base ? timeBaseScale(base.get()) : 1;
  }
  time->value = convertedToScale(time->value, time->scale, scale);
  time->scale = scale;
}
