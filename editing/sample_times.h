// When samples are decoded and shown, for those that get other times in a copy.
#pragma once

#include <vector>

#include "host/component_call.h"
#include "kinemo/sample_table.h"
#include "kinemo/types.h"

// The sample that a media shows at a time, from when on and for how long, which may both be NULL.
[[nodiscard]] OSErr shownAt(ComponentInstance handler, TimeValue64 time, std::int32_t* sample,
                            TimeValue64* appears, TimeValue64* stays);

// A media time in another scale, for samples that an edit plays at this speed and that are to play by themselves.
TimeValue64 retimed(TimeValue64 time, TimeScale from, TimeScale to, Fixed speed);

// Converts times so that each sample begins where it did, as near as can be: what is rounded does not add up.
// The description only of sound.
[[nodiscard]] OSErr setTimeScale(KMSampleTable table, TimeValue64 start, TimeScale scale,
                                 SampleDescriptionHandle sound);

// Clips can show pictures before the time at which they are decoded. Elsewhere what lies before them would be covered, or
// they would be shown before there is anything.
[[nodiscard]] OSErr showLater(KMSampleTable table, TimeValue64 later);

// Puts these in the place of all that the table has.
[[nodiscard]] OSErr replaceEntries(KMSampleTable table, const std::vector<KMSampleTableEntry>& entries);
