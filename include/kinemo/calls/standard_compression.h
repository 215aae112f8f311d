// Standard compression: the settings dialog, and compressing with what was chosen there.
#pragma once

#include "kinemo/calls/call.h"

// Numbers the calls for choosing compression settings and for using them on single images,
// pictures and sequences, and fixes their argument types. A sequence has separate calls to begin,
// to add a frame and to end; the asynchronous frame call takes six words instead of five and has
// an idle call beside it. Single settings go through SCGetInfo and SCSetInfo, which are told what
// is meant, and there is also a pair for an atom container. The numbers have gaps, such as 9 and
// 513, and the sound calls at the end continue from 128, below the panels. SCEvent, SCItem and
// SCRemove are numbered among the panel calls, though their names lack the prefix.
KINEMO_CALL(    1, SCGetCompressionExtended,        Word, Word, Word, Word, Word, Word)
KINEMO_CALL(    2, SCPositionRect,                  Word, Word)
KINEMO_CALL(    3, SCPositionDialog,                std::int16_t, Word)
KINEMO_CALL(    4, SCSetTestImagePictHandle,        Word, Word, std::int16_t)
KINEMO_CALL(    5, SCSetTestImagePictFile,          std::int16_t, Word, std::int16_t)
KINEMO_CALL(    6, SCSetTestImagePixMap,            Word, Word, std::int16_t)
KINEMO_CALL(    7, SCGetBestDeviceRect,             Word)
KINEMO_CALL(    8, SCAddSpecial,                    Word, Word, Word, Word, Word, Word)
KINEMO_CALL(   10, SCRequestImageSettings)
KINEMO_CALL(   11, SCCompressImage,                 Word, Word, Word, Word)
KINEMO_CALL(   12, SCCompressPicture,               Word, Word)
KINEMO_CALL(   13, SCCompressPictureFile,           std::int16_t, std::int16_t)
KINEMO_CALL(   14, SCRequestSequenceSettings)
KINEMO_CALL(   15, SCCompressSequenceBegin,         Word, Word, Word)
KINEMO_CALL(   16, SCCompressSequenceFrame,         Word, Word, Word, Word, Word)
KINEMO_CALL(   17, SCCompressSequenceEnd)
KINEMO_CALL(   18, SCDefaultPictHandleSettings,     Word, std::int16_t)
KINEMO_CALL(   19, SCDefaultPictFileSettings,       std::int16_t, std::int16_t)
KINEMO_CALL(   20, SCDefaultPixMapSettings,         Word, std::int16_t)
KINEMO_CALL(   21, SCGetInfo,                       Word, Word)  // what, &value
KINEMO_CALL(   22, SCSetInfo,                       Word, Word)  // what, *value
KINEMO_CALL(   23, SCNewGWorld,                     Word, Word, Word)
KINEMO_CALL(   24, SCSetCompressFlags,              Word)
KINEMO_CALL(   25, SCGetCompressFlags,              Word)
KINEMO_CALL(   26, SCGetSettingsAsText,             Word)
KINEMO_CALL(   27, SCGetSettingsAsAtomContainer,    Word)
KINEMO_CALL(   28, SCSetSettingsFromAtomContainer,  Word)
KINEMO_CALL(   29, SCCompressSequenceFrameAsync,    Word, Word, Word, Word, Word, Word)
KINEMO_CALL(   30, SCAsyncIdle)
KINEMO_CALL(   31, SCCopyCompressionSessionOptions, Word)
KINEMO_CALL(   32, SCCopySettingsAsMRString,        Word)
KINEMO_CALL(  128, SCVideoConductSizeDialog,        Word, Word)

// ---- Its panels
KINEMO_CALL(  512, SCPanelGetDitl,        Word)
KINEMO_CALL(  514, SCPanelCanRun,         Word)
KINEMO_CALL(  515, SCPanelInstall,        Word, Word, std::int16_t)
KINEMO_CALL(  516, SCEvent,               Word, Word, std::int16_t, Word, Word, Word)
KINEMO_CALL(  517, SCItem,                Word, Word, std::int16_t, std::int16_t)
KINEMO_CALL(  518, SCRemove,              Word, Word, std::int16_t)
KINEMO_CALL(  521, SCPanelGetSettings,    Word, Word, Word)
KINEMO_CALL(  522, SCPanelSetSettings,    Word, Word, Word)
KINEMO_CALL(  523, SCPanelValidateInput,  Word)
KINEMO_CALL(  524, SCPanelSetEventFilter, Word, Word)
KINEMO_CALL(  525, SCPanelGetDITLForSize, Word, Word)

// ---- Sound
KINEMO_CALL(  129, SCAudioInvokeLegacyCodecOptionsDialog)
KINEMO_CALL(  130, SCAudioFillBuffer,                     Word, Word, Word, Word, Word)
KINEMO_CALL(  131, SCAudioReset)
