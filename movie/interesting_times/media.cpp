// Interesting times of a media, in its own time.
#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "kinemo/calls/media_handler.h"
#include "movie/interesting_times.h"
#include "movie/records.h"
#include "movie/valid.h"

namespace {

// One of the ways in which a media counts its time.
struct TimeLine {
  TimeValue64 start, end;
  ComponentResult (*next)(ComponentInstance handler, std::int16_t flags, TimeValue64 time, Fixed rate,
                          TimeValue64* found);
};

ComponentResult nextTime(ComponentInstance handler, std::int16_t flags, TimeValue64 time, Fixed rate,
                         TimeValue64* found) {
  TimeValue next = -1;
  const ComponentResult error = MediaNextInterestingTime(handler, flags, static_cast<TimeValue>(time), rate,
                                                         &next, nullptr, nullptr, nullptr);
  *found = next;
  return error;
}
template <std::uint8_t timeLine>
ComponentResult nextTime64(ComponentInstance handler, std::int16_t flags, TimeValue64 time, Fixed rate,
                           TimeValue64* found) {
  return MediaNextInterestingTime64(handler, timeLine, flags, &time, rate, found, nullptr, nullptr, nullptr);
}

struct FoundSample {
  TimeValue64 time = -1, duration = 0;
};

OSErr search(ComponentInstance handler, const TimeLine& line, std::int16_t flags, TimeValue64 time,
             Fixed rate, FoundSample* found) {
  if (time < line.start || time > line.end) return noSampleAtTime;
  const TimeValue64 last = rate < 0 ? line.start : line.end;
  if (!(flags & nextTimeEdgeOK) && time == last) return flags & nextTimeTrackEdit ? paramErr : noErr;
  TimeValue64 next = -1, after = -1;
  const ComponentResult error = line.next(handler, flags, time, rate, &next);
  if (error != noErr || next == -1) return static_cast<OSErr>(error);
  const auto beyond = static_cast<std::int16_t>(flags & ~nextTimeEdgeOK);
  if (line.next(handler, beyond, next, rate, &after) != noErr || after == -1) after = last;
  *found = {next, std::abs(next - after)};
  return noErr;
}

template <typename Time>
void answer(Media media, TimeLine (*lineOf)(const MediaType&), std::int16_t flags, Time time, Fixed rate,
            Time* interestingTime, Time* interestingDuration) {
  FoundSample found;
  if (isValid(media)) {
    ComponentInstance handler = (*media)->handler;
    RSetMoviesError_priv(handler ? search(handler, lineOf(**media), flags, time, rate, &found)
                                 : invalidMedia);
  }
  if (interestingTime) *interestingTime = static_cast<Time>(found.time);
  if (interestingDuration) *interestingDuration = static_cast<Time>(found.duration);
}

TimeLine decodeLine(const MediaType& media) { return {0, media.duration, nextTime64<0>}; }
TimeLine displayLine(const MediaType& media) {
  if (!media.hasDisplayOffsets) return decodeLine(media);
  return {media.displayStartTime, media.displayEndTime, nextTime64<1>};
}

}  // namespace

void GetMediaNextInterestingTime_priv(Media media, std::int16_t flags, TimeValue time, Fixed rate,
                                      TimeValue* interestingTime, TimeValue* interestingDuration) {
  const auto line = [](const MediaType& record) {
    return TimeLine{0, std::min<TimeValue64>(record.displayEndTime, INT32_MAX), nextTime};
  };
  answer<TimeValue>(media, line, flags, time, rate, interestingTime, interestingDuration);
}
void GetMediaNextInterestingDecodeTime_priv(Media media, std::int16_t flags, TimeValue64 time, Fixed rate,
                                            TimeValue64* interestingTime, TimeValue64* interestingDuration) {
  answer(media, decodeLine, flags, time, rate, interestingTime, interestingDuration);
}
void GetMediaNextInterestingDisplayTime_priv(Media media, std::int16_t flags, TimeValue64 time, Fixed rate,
                                             TimeValue64* interestingTime, TimeValue64* interestingDuration) {
  answer(media, displayLine, flags, time, rate, interestingTime, interestingDuration);
}
