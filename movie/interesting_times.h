// Stepping through movies inside the library. The calls are described in kinemo/interesting_times.h.
#pragma once

#include "kinemo/interesting_times.h"
#include "kinemo/types.h"

void GetMediaNextInterestingTime_priv(Media media, std::int16_t flags, TimeValue time, Fixed rate,
                                      TimeValue* interestingTime, TimeValue* interestingDuration);
void GetMediaNextInterestingDecodeTime_priv(Media media, std::int16_t flags, TimeValue64 time, Fixed rate,
                                            TimeValue64* interestingTime, TimeValue64* interestingDuration);
void GetMediaNextInterestingDisplayTime_priv(Media media, std::int16_t flags, TimeValue64 time, Fixed rate,
                                             TimeValue64* interestingTime, TimeValue64* interestingDuration);
void GetTrackNextInterestingTime_priv(Track track, std::int16_t flags, TimeValue time, Fixed rate,
                                      TimeValue* interestingTime, TimeValue* interestingDuration);
void GetMovieNextInterestingTime_priv(Movie movie, std::int16_t flags, std::int16_t typeCount,
                                      const OSType* types, TimeValue time, Fixed rate,
                                      TimeValue* interestingTime, TimeValue* interestingDuration);

// The track's next boundary in the movie's time, whatever the active segment is. Going forward the track's
// end is one too; -1 for none. Only the sign of the rate counts.
TimeValue getTrackNextCoolTime_priv(Track track, std::int16_t flags, TimeValue time, Fixed rate);
// The sample that the track shows at a movie time, whatever the active segment is; 0 for none.
std::int32_t sampleShownAt(Track track, TimeValue time);
