// Tweeners ('twen'): values between two values.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, TweenerInitialize, Word, Word, Word)  // atom container, atom of the tween, atom of its data
KINEMO_CALL(    2, TweenerDoTween,    Word)              // *record
KINEMO_CALL(    3, TweenerReset)
