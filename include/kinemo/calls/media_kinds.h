// What only the media handlers of one kind of media answer. Their selectors overlap, so the media must be of
// that kind.
#pragma once

#include "kinemo/calls/call.h"

// ---- Video
KINEMO_CALL(  257, VideoMediaGetGraphicsMode,     Word, Word)
KINEMO_CALL(  258, VideoMediaSetGraphicsMode,     Word, Word)
KINEMO_CALL(  259, VideoMediaSetDecompressor,     Word, Word, Word)
KINEMO_CALL(  260, VideoMediaGetDecompressor,     Word, Word, Word)
KINEMO_CALL(  261, VideoMediaResetStatistics)
KINEMO_CALL(  262, VideoMediaGetStatistics)
KINEMO_CALL(  263, VideoMediaSetCacheDebug,       Word, Word, std::int16_t, Word, Word, bool)
KINEMO_CALL(  264, VideoMediaSetDebug,            std::int16_t)
KINEMO_CALL(  265, VideoMediaGetPerformanceStats, Word)
KINEMO_CALL(  266, VideoMediaSetPerformanceStats, bool)
KINEMO_CALL(  267, VideoMediaGetFlags,            Word)
KINEMO_CALL(  268, VideoMediaSetFlags,            Word, Word)
KINEMO_CALL(  269, VideoMediaSetTimeOutMaximum,   Word)
KINEMO_CALL(  270, VideoMediaGetStallCount,       Word)
KINEMO_CALL(  271, VideoMediaSetCodecParameter,   Word, Word, Word, Word, Word)
KINEMO_CALL(  272, VideoMediaGetCodecParameter,   Word, Word, Word)

// ---- Text
KINEMO_CALL(  257, TextMediaSetTextProc,          Word, Word)
// Between BeginMediaEdits and EndMediaEdits. NULL and 0 stand for what is usual; the mark ends before the last
// character.
KINEMO_CALL(  258, TextMediaAddTextSample,        Word, Word, std::int16_t, std::int16_t, std::uint8_t, Word, Word, std::int16_t, Word, Word, Word, std::int16_t, std::int16_t, Word, Word, Word)  // text, length, font, size, face, *colour, *background, alignment, *box, display flags, nothing, first character, last character, *colour of the mark, duration, &time of the sample
KINEMO_CALL(  259, TextMediaAddTESample,          Word, Word, std::int16_t, Word, Word, Word, std::int16_t, std::int16_t, Word, Word, Word)
KINEMO_CALL(  260, TextMediaAddHiliteSample,      std::int16_t, std::int16_t, Word, Word, Word)
KINEMO_CALL(  261, TextMediaFindNextText,         Word, Word, std::int16_t, Word, Word, Word, Word)
KINEMO_CALL(  262, TextMediaHiliteTextSample,     Word, std::int16_t, std::int16_t, Word)   // time of the sample, first character, last character, *colour; -1, -1, -1, NULL removes it
KINEMO_CALL(  263, TextMediaSetTextSampleData,    Word, Word)
KINEMO_CALL(  264, TextMediaGetMetrics,           Word)
KINEMO_CALL(  265, TextMediaDrawRaw,              Word, Word, Word, Word, Word)
KINEMO_CALL(  266, TextMediaSetTextProperty,      Word, Word, Word, Word)
KINEMO_CALL(  267, TextMediaRawSetup,             Word, Word, Word, Word, Word, Word)
KINEMO_CALL(  268, TextMediaRawIdle,              Word, Word, Word, Word, Word)
KINEMO_CALL(  269, TextMediaGetTextProperty,      Word, Word, Word, Word)
KINEMO_CALL(  270, TextMediaFindNextTextMRString, Word, std::int16_t, Word, Word, Word, Word)  // text, flags, start time, &time found, &duration, &offset

// ---- Time code
KINEMO_CALL(  257, TCGetCurrentTimeCode,            Word, Word, Word, Word)
KINEMO_CALL(  258, TCGetTimeCodeAtTime,             Word, Word, Word, Word, Word)
KINEMO_CALL(  259, TCTimeCodeToString,              Word, Word, Word)
KINEMO_CALL(  260, TCTimeCodeToFrameNumber,         Word, Word, Word)
KINEMO_CALL(  261, TCFrameNumberToTimeCode,         Word, Word, Word)
KINEMO_CALL(  262, TCGetSourceRef,                  Word, Word)
KINEMO_CALL(  263, TCSetSourceRef,                  Word, Word)
KINEMO_CALL(  264, TCSetTimeCodeFlags,              Word, Word)
KINEMO_CALL(  265, TCGetTimeCodeFlags,              Word)
KINEMO_CALL(  266, TCSetDisplayOptions,             Word)
KINEMO_CALL(  267, TCGetDisplayOptions,             Word)
KINEMO_CALL(  268, TCGetCurrentFrameAndTimeCodeDef, Word, Word)
KINEMO_CALL(  269, TCGetFrameAndTimeCodeDefAtTime,  Word, Word, Word)
KINEMO_CALL(  270, TCTimeCodeTimeToString,          Word, Word, Word)
KINEMO_CALL(  271, TCTimeCodeCounterToString,       Word, Word, Word)
KINEMO_CALL(  272, TCTimeCodeTimeToFrameNumber,     Word, Word, Word)
KINEMO_CALL(  273, TCTimeCodeCounterToFrameNumber,  Word, Word, Word)
KINEMO_CALL(  274, TCFrameNumberToTimeCodeTime,     Word, Word, Word)
KINEMO_CALL(  275, TCFrameNumberToTimeCodeCounter,  Word, Word, Word)

// ---- Sprites
KINEMO_CALL(  257, SpriteMediaSetProperty,                std::int16_t, Word, Word)            // index, property, value
KINEMO_CALL(  258, SpriteMediaGetProperty,                std::int16_t, Word, Word)            // index, property, &value
KINEMO_CALL(  259, SpriteMediaHitTestSprites,             Word, Word, Word)                    // flags, where, &index
KINEMO_CALL(  260, SpriteMediaCountSprites,               Word)  // &count
KINEMO_CALL(  261, SpriteMediaCountImages,                Word)                                // &count
KINEMO_CALL(  262, SpriteMediaGetIndImageDescription,     std::int16_t, Word)                  // index, description
KINEMO_CALL(  263, SpriteMediaGetDisplayedSampleNumber,   Word)                                // &number
KINEMO_CALL(  264, SpriteMediaGetSpriteName,              Word, Word)                          // ID, name
KINEMO_CALL(  265, SpriteMediaGetImageName,               std::int16_t, Word)                  // index, name
KINEMO_CALL(  266, SpriteMediaSetSpriteProperty,          Word, Word, Word)                    // ID, property, value
KINEMO_CALL(  267, SpriteMediaGetSpriteProperty,          Word, Word, Word)                    // ID, property, &value
KINEMO_CALL(  268, SpriteMediaHitTestAllSprites,          Word, Word, Word)                    // flags, where, &ID
KINEMO_CALL(  269, SpriteMediaHitTestOneSprite,           Word, Word, Word, Word)              // ID, flags, where, &isHit
KINEMO_CALL(  270, SpriteMediaSpriteIndexToID,            std::int16_t, Word)                  // index, &ID
KINEMO_CALL(  271, SpriteMediaSpriteIDToIndex,            Word, Word)                          // ID, &index
KINEMO_CALL(  272, SpriteMediaGetSpriteActionsForKMEvent, Word, Word, Word, Word)
KINEMO_CALL(  273, SpriteMediaSetActionVariable,          Word, Word)
KINEMO_CALL(  274, SpriteMediaGetActionVariable,          Word, Word)
KINEMO_CALL(  275, SpriteMediaGetIndImageProperty,        std::int16_t, Word, Word)
KINEMO_CALL(  276, SpriteMediaNewSprite,                  Word)
KINEMO_CALL(  277, SpriteMediaDisposeSprite,              Word)
KINEMO_CALL(  278, SpriteMediaSetActionVariableToString,  Word, Word)
KINEMO_CALL(  279, SpriteMediaGetActionVariableAsString,  Word, Word)
KINEMO_CALL(  283, SpriteMediaNewImage,                   Word, Word, Word)
KINEMO_CALL(  284, SpriteMediaDisposeImage,               std::int16_t)
KINEMO_CALL(  285, SpriteMediaImageIndexToID,             std::int16_t, Word)                  // index, &ID
KINEMO_CALL(  286, SpriteMediaImageIDToIndex,             Word, Word)                          // ID, &index

// ---- Flash
KINEMO_CALL(  257, FlashMediaSetPan,                  std::int16_t, std::int16_t)
KINEMO_CALL(  258, FlashMediaSetZoom,                 std::int16_t)
KINEMO_CALL(  259, FlashMediaSetZoomRect,             Word, Word, Word, Word)
KINEMO_CALL(  260, FlashMediaGetRefConBounds,         Word, Word, Word, Word, Word)
KINEMO_CALL(  261, FlashMediaGetRefConID,             Word, Word)
KINEMO_CALL(  262, FlashMediaIDToRefCon,              Word, Word)
KINEMO_CALL(  263, FlashMediaGetDisplayedFrameNumber, Word)
KINEMO_CALL(  264, FlashMediaFrameNumberToMovieTime,  Word, Word)
KINEMO_CALL(  265, FlashMediaFrameLabelToMovieTime,   Word, Word)
KINEMO_CALL(  266, FlashMediaGetFlashVariable,        Word, Word, Word)
KINEMO_CALL(  267, FlashMediaSetFlashVariable,        Word, Word, Word, std::uint8_t)
KINEMO_CALL(  268, FlashMediaDoButtonActions,         Word, Word, Word)
KINEMO_CALL(  269, FlashMediaGetSupportedSwfVersion,  Word)

// ---- Movies in a movie
KINEMO_CALL(  257, MovieMediaGetMovie,                            Word)  // &movie
KINEMO_CALL(  258, MovieMediaGetChildDoMCActionCallback,          Word, Word)
KINEMO_CALL(  259, MovieMediaGetDoMCActionCallback,               Word, Word)
KINEMO_CALL(  260, MovieMediaGetCurrentMovieProperty,             Word, Word)
KINEMO_CALL(  261, MovieMediaGetCurrentTrackProperty,             Word, Word, Word)
KINEMO_CALL(  262, MovieMediaGetChildMovieDataReference,          Word, std::int16_t, Word, Word, Word, Word)
KINEMO_CALL(  263, MovieMediaSetChildMovieDataReference,          Word, Word, Word)
KINEMO_CALL(  264, MovieMediaLoadChildMovieFromDataReference,     Word)
KINEMO_CALL(  265, MovieMediaRecompose)
KINEMO_CALL(  266, MovieMediaLoadChildMovieFromDataReferenceWithKMListParams, Word, Word)
KINEMO_CALL(  267, MovieMediaGetMovieController,                  Word)

// ---- 3D
KINEMO_CALL(  257, Media3DGetNamedObjectList,     Word)
KINEMO_CALL(  258, Media3DGetRendererList,        Word)
KINEMO_CALL(  259, Media3DGetCurrentGroup,        Word)
KINEMO_CALL(  260, Media3DTranslateNamedObjectTo, Word, Word, Word, Word)
KINEMO_CALL(  261, Media3DScaleNamedObjectTo,     Word, Word, Word, Word)
KINEMO_CALL(  262, Media3DRotateNamedObjectTo,    Word, Word, Word, Word)
KINEMO_CALL(  263, Media3DSetCameraData,          Word)
KINEMO_CALL(  264, Media3DGetCameraData,          Word)
KINEMO_CALL(  265, Media3DSetCameraAngleAspect,   float, float)
KINEMO_CALL(  266, Media3DGetCameraAngleAspect,   Word, Word)
KINEMO_CALL(  267, Media3DSetMasterMatrix,        Word)
KINEMO_CALL(  268, Media3DGetMasterMatrix,        Word)
KINEMO_CALL(  269, Media3DSetCameraRange,         Word)
KINEMO_CALL(  270, Media3DGetCameraRange,         Word)
KINEMO_CALL(  271, Media3DGetViewObject,          Word)

// ---- Music
KINEMO_CALL(  257, MusicMediaGetIndexedTunePlayer, Word, Word)
KINEMO_CALL(  258, MusicMediaGetPartCount,         Word)
KINEMO_CALL(  259, MusicMediaSetPartMix,           Word, Word, Word, Word, Word)
KINEMO_CALL(  260, MusicMediaGetPartMix,           Word, Word, Word, Word, Word)
KINEMO_CALL(  261, MusicMediaSetPartInstrument,    Word, Word, Word)
KINEMO_CALL(  262, MusicMediaGetPartInstrument,    Word, Word, Word, Word)

// ---- Streams
KINEMO_CALL(  256, KMSMediaSetInfo,          Word, Word)  // what, value
KINEMO_CALL(  257, KMSMediaGetInfo,          Word, Word)
KINEMO_CALL(  258, KMSMediaSetIndStreamInfo, Word, Word, Word)
KINEMO_CALL(  259, KMSMediaGetIndStreamInfo, Word, Word, Word)
