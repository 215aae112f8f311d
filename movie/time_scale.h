// Conversion of times between scales.
#pragma once

#include "kinemo/types.h"

// A value of one scale in another: the one way in which times change their scale. It is cut off, and one more when
// the new scale is finer and something remained; a time before 0 stays before 0.
wide convertedToScale(wide value, TimeScale from, TimeScale to);

// Gives a time another scale; 0 stands for that of its time base, or 1 without one.
void ConvertTimeScale_priv(TimeRecord* time, TimeScale scale);
