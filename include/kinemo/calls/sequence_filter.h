// Sequence filters: sample data in, other sample data out.
#pragma once

#include "kinemo/calls/call.h"

// Numbers the calls of a filter from 1 to 10 and fixes their argument types. Sample information
// can be both set and read for the input, but only read for the output. Beginning takes no
// argument, while ending takes a bool.
KINEMO_CALL(    1, SequenceFilterBegin)
KINEMO_CALL(    2, SequenceFilterEnd,                          bool)
KINEMO_CALL(    3, SequenceFilterFeedSampleData,               Word, Word, Word, Word, Word)
KINEMO_CALL(    4, SequenceFilterSetInputSampleInfo,           Word, Word, Word)
KINEMO_CALL(    5, SequenceFilterGetInputSampleInfo,           Word, Word, Word)
KINEMO_CALL(    6, SequenceFilterGetOutputSampleInfo,          Word, Word, Word)
KINEMO_CALL(    7, SequenceFilterSetDataProc,                  Word, Word)
KINEMO_CALL(    8, SequenceFilterSetSettingsFromAtomContainer, Word)
KINEMO_CALL(    9, SequenceFilterGetSettingsAsAtomContainer,   Word)
KINEMO_CALL(   10, SequenceFilterDoUserDialog,                 Word, Word, Word)
