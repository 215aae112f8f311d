// Image transcoders ('imtc'): from one compressed form into another. The subtype of one is the codec type that
// it reads, its manufacturer the one that it makes. The description and the data that it answers are new: the
// caller disposes of the first, and gives back the second.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, ImageTranscoderBeginSequence, Word, Word, Word, Word)  // source description, &destination description, data, size
KINEMO_CALL(    2, ImageTranscoderConvert,       Word, Word, Word, Word)  // data, size, &new data, &its size
KINEMO_CALL(    3, ImageTranscoderDisposeData,   Word)                    // data
KINEMO_CALL(    4, ImageTranscoderEndSequence)
