// Clocks ('clok'): the time that drives time bases.
//
// A clock needs ClockGetTime. One that does not run as fast as the host's also answers ClockGetRate, or films
// leave out pictures. Callbacks are the clock's own business: its time bases have none without ClockNewCallBack,
// ClockDisposeCallBack, ClockCallMeWhen and ClockCancelCallBack. What the first answers begins with a
// KMCallBackHeader; kinemo/time_callbacks.h has the calls with which a clock lists callbacks, and lets them
// happen.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, ClockGetTime,                        Word)                          // &time (TimeRecord)
KINEMO_CALL(    2, ClockNewCallBack,                    Word, std::int16_t)            // time base, type of callback; answers the callback or NULL
KINEMO_CALL(    3, ClockDisposeCallBack,                Word)                          // callback
KINEMO_CALL(    4, ClockCallMeWhen,                     Word, Word, Word, Word)        // callback, three parameters
KINEMO_CALL(    5, ClockCancelCallBack,                 Word)                          // callback
KINEMO_CALL(    6, ClockRateChanged,                    Word)                          // callback
KINEMO_CALL(    7, ClockTimeChanged,                    Word)                          // callback
KINEMO_CALL(    8, ClockSetTimeBase,                    Word)                          // time base or NULL
KINEMO_CALL(    9, ClockStartStopChanged,               Word, bool, bool)              // callback, start changed, stop changed
KINEMO_CALL(   10, ClockGetRate,                        Word)                          // &rate
KINEMO_CALL(   11, ClockGetTimesForRateChange,          Word, Word, Word, Word, Word)  // old rate, new rate, &now, &time of the change, &granularity
KINEMO_CALL(   12, ClockGetRateChangeConstraints,       Word, Word)                    // &shortest delay, &longest delay
KINEMO_CALL( 1026, ClockSetAudioDeviceUID,              Word)
KINEMO_CALL( 1027, ClockUpdateSoundSamples64,           Word, Word)
KINEMO_CALL( 1028, ClockSetSampleOffset,                Word, Word)
KINEMO_CALL( 1029, ClockGetSampleForHostTime,           Word, Word)
KINEMO_CALL( 1030, ClockUpdateSoundSamplesAndTimeStamp, Word, Word, Word)
KINEMO_CALL( 1031, ClockSetSampleOffsetAndLatency,      Word, Word, Word)
KINEMO_CALL( 1032, ClockGetFastDispatchInfo,            Word)

// ---- The clock of image sequences (subtype 'icm ')
KINEMO_CALL(  257, KMCodecClockSetTime, Word)  // *time
KINEMO_CALL(  258, KMCodecClockSetRate, Word)  // rate
KINEMO_CALL(  259, KMCodecClockGetRate, Word)  // &rate
