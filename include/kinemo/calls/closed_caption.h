// Closed captions.
#pragma once

#include "kinemo/calls/call.h"

// Declares operations 1 to 11 of a closed caption component, which run, pause and reset captions,
// tie them to a time base and hand out their content as text, raw text or CC data.
KINEMO_CALL(    1, ClosedCaptionIdle,         Word)
KINEMO_CALL(    2, ClosedCaptionStop)
KINEMO_CALL(    3, ClosedCaptionPause,        bool)
KINEMO_CALL(    4, ClosedCaptionPrepare,      bool, bool)
KINEMO_CALL(    5, ClosedCaptionRelease)
KINEMO_CALL(    6, ClosedCaptionResetCaption)
KINEMO_CALL(    7, ClosedCaptionGetText,      Word, Word, Word)
KINEMO_CALL(    8, ClosedCaptionGetTimeBase,  Word)
KINEMO_CALL(    9, ClosedCaptionSetTimeBase,  Word)
KINEMO_CALL(   10, ClosedCaptionGetRawText,   Word, Word)
KINEMO_CALL(   11, ClosedCaptionGetCCData,    Word, Word)
