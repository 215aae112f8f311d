// Times of a movie, to and from text.
#include <algorithm>

#include "dataobjects/text/format.h"
#include "dataobjects/text/parsers.h"
#include "dataobjects/text/printers.h"
#include "kinemo/movies.h"
#include "kinemo/times.h"

// In a record without a time base, which ConvertTimeScale takes as a duration.
static std::int64_t convert(std::int64_t value, TimeScale from, TimeScale to) {
  TimeRecord time{value, from, nullptr};
  ConvertTimeScale(&time, to);
  return time.value;
}

bool CString2Time(Movie movie, const char* text, TimeValue* out) {
  Fixed numbers[4];
  std::int32_t count = 4;
  CString2FixedArray(text, numbers, &count, ':', nullptr);
  const TimeScale scale = GetMovieTimeScale(movie);
  if (count == 0 || scale <= 0) return false;

  constexpr TimeScale framesPerSecond = 30;
  std::int64_t seconds = 0;
  for (int i = 0; i < count - 1; ++i) seconds = seconds * 60 + (numbers[i] >> 16);
  // The last number may have a fraction: it is converted in units of 1/65536.
  const std::int64_t rest = convert(numbers[count - 1], framesPerSecond, scale);
  const std::int64_t time =
      convert(seconds * framesPerSecond, framesPerSecond, scale) + ((rest + 0x8000) >> 16);
  *out = static_cast<TimeValue>(std::clamp<std::int64_t>(time, INT32_MIN, INT32_MAX));
  return true;
}

std::int32_t SystemTime2PString(Movie movie, TimeValue time, unsigned char* text) {
  text[0] = 0;
  const TimeScale scale = GetMovieTimeScale(movie);
  if (scale <= 0) return 0;
  const auto seconds = static_cast<std::int32_t>(convert(time, scale, 1));
  const float sixtieths = static_cast<float>(time % scale) / static_cast<float>(scale) * 60.0f;
  char buffer[64];
  char* at = buffer;
  for (const std::int32_t part : {seconds / 3600, seconds / 60 % 60, seconds % 60}) {
    if (part != 0 || at != buffer) at += mysprintf(at, "%ld,", part);
  }
  mysprintf(at, "%f", double{sixtieths});
  return pstringprintf(text, "%s", buffer);
}
