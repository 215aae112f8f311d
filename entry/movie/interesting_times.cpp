/*
 * Searches for interesting times in a media, track or movie by forwarding to the _priv functions
 * through enter. The answer is a time and a duration, written through the last two pointers. None
 * of these functions returns a value, so a caller has no return code to test.
 */
#include "kinemo/interesting_times.h"
#include "entry/enter.h"
#include "movie/interesting_times.h"

// rate is a 16.16 fixed-point number, so normal speed, 1.0, is 65536 and 1.5 is 98304.
void GetMediaNextInterestingTime(Media media, std::int16_t flags, TimeValue time, Fixed rate,
                                 TimeValue* interestingTime, TimeValue* interestingDuration) {
  enter(GetMediaNextInterestingTime_priv, media, flags, time, rate, interestingTime, interestingDuration);
}
void GetMediaNextInterestingDecodeTime(Media media, std::int16_t flags, TimeValue64 time, Fixed rate,
                                       TimeValue64* interestingTime, TimeValue64* interestingDuration) {
  enter(GetMediaNextInterestingDecodeTime_priv, media, flags, time, rate, interestingTime,
        interestingDuration);
}
void GetMediaNextInterestingDisplayTime(Media media, std::int16_t flags, TimeValue64 time, Fixed rate,
                                        TimeValue64* interestingTime, TimeValue64* interestingDuration) {
  enter(GetMediaNextInterestingDisplayTime_priv, media, flags, time, rate, interestingTime,
        interestingDuration);
}
void GetTrackNextInterestingTime(Track track, std::int16_t flags, TimeValue time, Fixed rate,
                                 TimeValue* interestingTime, TimeValue* interestingDuration) {
  enter(GetTrackNextInterestingTime_priv, track, flags, time, rate, interestingTime, interestingDuration);
}
// types is a bare pointer, so typeCount must not exceed the number of entries behind it.
void GetMovieNextInterestingTime(Movie movie, std::int16_t flags, std::int16_t typeCount, const OSType* types,
                                 TimeValue time, Fixed rate, TimeValue* interestingTime,
                                 TimeValue* interestingDuration) {
  enter(GetMovieNextInterestingTime_priv, movie, flags, typeCount, types, time, rate, interestingTime,
        interestingDuration);
}
