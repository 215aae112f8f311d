// The progress component ('prog'): a message with a bar.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, ProgressGetICMProc,      Word)  // &procedure record
KINEMO_CALL(    2, ProgressGetMovieProc,    Word)  // &procedure
KINEMO_CALL(    3, ProgressOpenMessage)
KINEMO_CALL(    4, ProgressUpdateMessage,   Word, Word)  // part done, &isStopped
KINEMO_CALL(    5, ProgressCloseMessage)
KINEMO_CALL(    6, ProgressSetPrompt,       Word)  // text (Str255)
KINEMO_CALL(    7, ProgressSetCenterPort,   Word)
KINEMO_CALL(    8, ProgressSetCenterDevice, Word)
