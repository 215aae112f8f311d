// Small helpers of user interfaces and of work on several processors.
#pragma once

#include "kinemo/calls/call.h"

// ---- Panels
KINEMO_CALL(    1, KMUIPanelSendCommand,         Word, Word, Word, Word)
KINEMO_CALL(    2, KMUIPanelPostNotification,    Word, Word, Word)
KINEMO_CALL(    3, KMUIPanelLockNotifications)
KINEMO_CALL(    4, KMUIPanelUnlockNotifications)

// ---- Full screen
KINEMO_CALL(    1, FullScreenBeginPresentation)
KINEMO_CALL(    2, FullScreenEndPresentation)

// ---- Unicode for text edit fields
KINEMO_CALL(    1, HaldenUnicodeConvertUnicodePtrToTEHandle, Word, Word, Word, Word)

// ---- Work on several processors
KINEMO_CALL(    0, MPHelperGetComponentMPWorkFunction,        Word, Word, Word)
KINEMO_CALL(    1, MPHelperEncapsulateMPWorkFunctionInMPTask, Word, Word, Word, Word)
KINEMO_CALL(    2, MPHelperSetTaskWeight,                     Word)
KINEMO_CALL(    3, MPHelperSetTaskName,                       Word)
