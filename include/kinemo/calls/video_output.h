// Video outputs ('vout'): a device that shows video.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, KMVideoOutputGetDisplayModeList,              Word)
KINEMO_CALL(    2, KMVideoOutputGetCurrentClientName,            Word)
KINEMO_CALL(    3, KMVideoOutputSetClientName,                   Word)
KINEMO_CALL(    4, KMVideoOutputGetClientName,                   Word)
KINEMO_CALL(    5, KMVideoOutputBegin)
KINEMO_CALL(    6, KMVideoOutputEnd)
KINEMO_CALL(    7, KMVideoOutputSetDisplayMode,                  Word)                      // mode
KINEMO_CALL(    8, KMVideoOutputGetDisplayMode,                  Word)
KINEMO_CALL(    9, KMVideoOutputCustomConfigureDisplay,          Word)
KINEMO_CALL(   10, KMVideoOutputSaveState,                       Word)
KINEMO_CALL(   11, KMVideoOutputRestoreState,                    Word)
KINEMO_CALL(   12, KMVideoOutputGetGWorld,                       Word)
KINEMO_CALL(   13, KMVideoOutputGetGWorldParameters,             Word, Word, Word)
KINEMO_CALL(   14, KMVideoOutputGetIndSoundOutput,               Word, Word)
KINEMO_CALL(   15, KMVideoOutputGetClock,                        Word)
KINEMO_CALL(   17, KMVideoOutputGetIndImageDecompressor,         Word, Word)
KINEMO_CALL(   18, KMVideoOutputBaseSetEchoPort,                 Word)                      // port
KINEMO_CALL(   19, KMVideoOutputGetVideoOutputTransferCodecList, Word, Word, Word, Word, Word)  // port, sequence, &list, flags, &count
KINEMO_CALL(   20, KMVideoOutputPreSetEchoPort,                  Word)                      // port
KINEMO_CALL(   21, KMVideoOutputPostSetEchoPort,                 Word, Word)                // port, result of setting it
KINEMO_CALL(   22, KMVideoOutputCopyIndAudioOutputDeviceUID,     Word, Word)

// Sets the echo port in three steps: Pre, the component's own setting, Post, each whatever the one before
// answered. The result is that of Post.
extern "C" ComponentResult KMVideoOutputSetEchoPort(ComponentInstance output, Word port);
