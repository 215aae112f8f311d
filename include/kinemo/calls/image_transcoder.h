// Image transcoders ('imtc'): from one compressed form into another.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, ImageTranscoderBeginSequence, Word, Word, Word, Word)  // source description, &destination description, data, size
KINEMO_CALL(    2, ImageTranscoderConvert,       Word, Word, Word, Word)  // data, size, &new data, &its size
KINEMO_CALL(    3, ImageTranscoderDisposeData,   Word)                    // data
KINEMO_CALL(    4, ImageTranscoderEndSequence)
