// Image compressors ('imco') and decompressors ('imdc'), and effects, which are decompressors as well.
//
// A decompressor needs ImageCodecPreDecompress, which says what it draws into, and ImageCodecBandDecompress,
// which draws. What both get is in kinemo/codec_parameters.h. In movies frames come in the order in which
// they are stored, without a completion record: the picture of each must be there when the call returns.
// `wantedPixelFormats` adds to `wantedPixelSize`, so who wants only '2vuy' sets the size to 0.
//
// A compressor needs ImageCodecGetCodecInfo, or compressing answers plugInLacksCall; then come
// ImageCodecPreCompress and, for each frame, ImageCodecBandCompress. The bits of `formatFlags` in its
// information are the depths that it takes: 0x1, 0x2, 0x4, 0x8, 0x10, 0x20 and 0x40 for 1, 2, 4, 8, 16, 32
// and 24 bits, and from 0x80 on 1, 2, 4 and 8 bits of grey. Without any the answer is paramErr.
// ImageCodecGetMaxCompressionSize tells clients how large their buffers must be; they get plugInLacksCall
// without it. Only a compressor that says compressesTemporally (kinemo/codecs.h) is asked for frames that
// build on each other.
//
// In place of the second and the third call a compressor can take whole frames, and keep some of them back:
// see kinemo/compressor_frames.h.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    0, ImageCodecGetCodecInfo,                        Word)                     // &description
KINEMO_CALL(    1, ImageCodecGetCompressionTime,                  Word, Word, std::int16_t, Word, Word, Word)  // pixel map, *source rectangle, depth, &spatial quality, &temporal quality, &time
KINEMO_CALL(    2, ImageCodecGetMaxCompressionSize,               Word, Word, std::int16_t, Word, Word)  // pixel map, *rectangle, depth, quality, &size
KINEMO_CALL(    3, ImageCodecPreCompress,                         Word)                     // *parameters
KINEMO_CALL(    4, ImageCodecBandCompress,                        Word)                     // *parameters
KINEMO_CALL(    5, ImageCodecPreDecompress,                       Word)                     // *parameters
KINEMO_CALL(    6, ImageCodecBandDecompress,                      Word)                     // *parameters
KINEMO_CALL(    7, ImageCodecBusy,                                Word)                     // sequence; answers above 0 while it works. Frames that it keeps for the next ones do not count
KINEMO_CALL(    8, ImageCodecGetCompressedImageSize,              Word, Word, Word, Word, Word)  // description, *data, size, *data procedure, &size of the image
KINEMO_CALL(    9, ImageCodecGetSimilarity,                       Word, Word, Word, Word, Word)  // pixel map, *source rectangle, description, *data, &similarity
KINEMO_CALL(   10, ImageCodecTrimImage,                           Word, Word, Word, Word, Word, Word, Word, Word, Word)  // description, *data, size, *data procedure, *out, its size, *flush procedure, *rectangle, *progress procedure
KINEMO_CALL(   11, ImageCodecRequestSettings,                     Word, Word, Word)
KINEMO_CALL(   12, ImageCodecGetSettings,                         Word)
KINEMO_CALL(   13, ImageCodecSetSettings,                         Word)                     // settings
KINEMO_CALL(   14, ImageCodecFlush)
KINEMO_CALL(   15, ImageCodecSetTimeCode,                         Word, Word)               // *format, *time code
KINEMO_CALL(   16, ImageCodecIsImageDescriptionEquivalent,        Word, Word)               // description, &equivalent
KINEMO_CALL(   17, ImageCodecNewMemory,                           Word, Word, Word, Word, Word)  // &memory, size, use, procedure when it goes, reference constant
KINEMO_CALL(   18, ImageCodecDisposeMemory,                       Word)                     // memory
KINEMO_CALL(   19, ImageCodecHitTestData,                         Word, Word, Word, Word, Word)  // description, data, size, where, &hit
KINEMO_CALL(   20, ImageCodecNewImageBufferMemory,                Word, Word, Word, Word)        // *decompress parameters, flags, memory-gone procedure, refCon
KINEMO_CALL(   21, ImageCodecExtractAndCombineFields,             Word, Word, Word, Word, Word, Word, Word, Word, Word, Word)  // flags, data, size, description, second data, size, description, destination, &size, description
KINEMO_CALL(   22, ImageCodecGetMaxCompressionSizeWithSources,    Word, Word, std::int16_t, Word, Word, Word)                  // pixel map, *source rectangle, depth, quality, *sources, &size
KINEMO_CALL(   23, ImageCodecSetTimeBase,                         Word)                     // time base
KINEMO_CALL(   24, ImageCodecSourceChanged,                       Word, Word, Word, Word)   // major seed, minor seed, first source, &flags
KINEMO_CALL(   25, ImageCodecFlushFrame,                          Word)                     // flags
KINEMO_CALL(   26, ImageCodecGetSettingsAsText,                   Word)
KINEMO_CALL(   27, ImageCodecGetParameterListHandle,              Word)                     // &list
KINEMO_CALL(   28, ImageCodecGetParameterList,                    Word)                     // &atom container
KINEMO_CALL(   29, ImageCodecCreateStandardParameterDialog,       Word, Word, Word, Word, std::int16_t, Word)  // description, parameters, options, dialog, item, &panel
KINEMO_CALL(   30, ImageCodecIsStandardParameterDialogEvent,      Word, Word)               // *event, panel
KINEMO_CALL(   31, ImageCodecDismissStandardParameterDialog,      Word)                     // panel
KINEMO_CALL(   32, ImageCodecStandardParameterDialogDoAction,     Word, Word, Word)         // panel, action, its parameter
KINEMO_CALL(   33, ImageCodecNewImageGWorld,                      Word, Word, Word)         // *parameters, &world, flags
KINEMO_CALL(   34, ImageCodecDisposeImageGWorld,                  Word)                     // world
KINEMO_CALL(   35, ImageCodecHitTestDataWithFlags,                Word, Word, Word, Word, Word, Word)  // description, data, size, where, &hit, flags
KINEMO_CALL(   36, ImageCodecValidateParameters,                  Word, Word, Word)         // parameters or NULL, flags, &text (Str255)
KINEMO_CALL(   37, ImageCodecGetBaseMPWorkFunction,               Word, Word, Word, Word)
KINEMO_CALL(   38, ImageCodecLockBits,                            Word)                     // port
KINEMO_CALL(   39, ImageCodecUnlockBits,                          Word)                     // port
KINEMO_CALL(   40, ImageCodecRequestGammaLevel,                   Word, Word, Word)         // of the source, of the destination, &the codec converts
KINEMO_CALL(   41, ImageCodecGetSourceDataGammaLevel,             Word)                     // &gamma
KINEMO_CALL(   42, ImageCodecChangeLastFrameDataPtrHACK,          Word)                     // data
KINEMO_CALL(   43, ImageCodecGetDecompressLatency,                Word)                     // &latency (TimeRecord)
KINEMO_CALL(   44, ImageCodecMergeFloatingImageOntoWindow,        Word)                     // flags
KINEMO_CALL(   45, ImageCodecRemoveFloatingImage,                 Word)                     // flags
KINEMO_CALL(   46, ImageCodecGetDITLForSize,                      Word, Word)
KINEMO_CALL(   47, ImageCodecDITLInstall,                         Word, std::int16_t)
KINEMO_CALL(   48, ImageCodecDITLEvent,                           Word, std::int16_t, Word, Word, Word)
KINEMO_CALL(   49, ImageCodecDITLItem,                            Word, std::int16_t, std::int16_t)
KINEMO_CALL(   50, ImageCodecDITLRemove,                          Word, std::int16_t)
KINEMO_CALL(   51, ImageCodecDITLValidateInput,                   Word)
KINEMO_CALL(   52, ImageCodecTriggerExtraDecompress,              Word, Word)               // *time, 0
KINEMO_CALL(   53, ImageCodecFlushFrameAtTime,                    Word, Word)               // *time, flags
KINEMO_CALL(   54, ImageCodecGetPreferredChunkSizeAndAlignment,   Word, Word, Word, Word, Word)
KINEMO_CALL(   55, ImageCodecPrepareToCompressFrames,             Word, Word, Word, Word, Word)  // session, options, description, NULL, &attributes of its pixel buffers
KINEMO_CALL(   56, ImageCodecEncodeFrame,                         Word, Word)               // frame, flags
KINEMO_CALL(   57, ImageCodecCompleteFrame,                       Word, Word)               // frame, flags
KINEMO_CALL(   58, ImageCodecBeginPass,                           Word, Word, Word)         // kind of pass, flags, storage
KINEMO_CALL(   59, ImageCodecEndPass)
KINEMO_CALL(   60, ImageCodecProcessBetweenPasses,                Word, Word, Word)         // storage, &done, &kind of the next pass
KINEMO_CALL(   61, ImageCodecNewExtendedFrameOptions,             Word)                     // &options
KINEMO_CALL(   62, ImageCodecDisposeExtendedFrameOptions,         Word)                     // options
KINEMO_CALL(   63, ImageCodecCopyExtendedFrameOptions,            Word, Word)               // source, destination
KINEMO_CALL(   64, ImageCodecExtendedFrameOptionsGetPropertyInfo, Word, Word, Word, Word, Word, Word)  // options, class, property, &type, &size, &flags
KINEMO_CALL(   65, ImageCodecExtendedFrameOptionsGetProperty,     Word, Word, Word, Word, Word, Word)  // options, class, property, size of the buffer, &value, &size used
KINEMO_CALL(   66, ImageCodecExtendedFrameOptionsSetProperty,     Word, Word, Word, Word, Word)  // options, class, property, size, *value
KINEMO_CALL(   67, ImageCodecGetInterestingTime,                  Word, Word, Word)
KINEMO_CALL(   68, ImageCodecGetNextDesiredSourceFrameDisplayTimes, Word, Word, Word, Word, Word)
KINEMO_CALL(  512, ImageCodecPreflight,                           Word)
KINEMO_CALL(  513, ImageCodecInitialize,                          Word)
KINEMO_CALL(  514, ImageCodecBeginBand,                           Word, Word, Word)
KINEMO_CALL(  515, ImageCodecDrawBand,                            Word)
KINEMO_CALL(  516, ImageCodecEndBand,                             Word, std::int16_t, Word)
KINEMO_CALL(  517, ImageCodecQueueStarting)
KINEMO_CALL(  518, ImageCodecQueueStopping)
KINEMO_CALL(  519, ImageCodecDroppingFrame,                       Word)
KINEMO_CALL(  520, ImageCodecScheduleFrame,                       Word, Word, Word)
KINEMO_CALL(  521, ImageCodecCancelTrigger)
KINEMO_CALL(  522, ImageCodecSetDataMonitor,                      Word)
KINEMO_CALL(  523, ImageCodecDataMonitorInitialize,               Word)
KINEMO_CALL(  524, ImageCodecDataMonitorBeginBand,                Word, Word, Word, Word)
KINEMO_CALL(  525, ImageCodecDataMonitorEndBand,                  Word, Word, std::int16_t, Word)
KINEMO_CALL(  526, ImageCodecDisplayExtraFrame,                   Word, Word)
KINEMO_CALL(  527, ImageCodecDecodeBand,                          Word, Word)
KINEMO_CALL(  528, ImageCodecFrameNotDisplayable,                 Word, Word)
KINEMO_CALL(  529, ImageCodecCheckBufferAvailability,             Word, Word, Word, Word)
KINEMO_CALL(  530, ImageCodecFindAvailableBuffer,                 Word, Word, Word)

// ---- Photo compressor
KINEMO_CALL(  256, KMPhotoSetSampling,             std::int16_t, std::int16_t, std::int16_t, std::int16_t, std::int16_t, std::int16_t)
KINEMO_CALL(  257, KMPhotoSetRestartInterval,      std::int16_t)
KINEMO_CALL(  258, KMPhotoDefineHuffmanTable,      std::int16_t, std::uint8_t, Word, Word)
KINEMO_CALL(  259, KMPhotoDefineQuantizationTable, std::int16_t, Word)

// ---- BMP compressor
KINEMO_CALL(  256, BMPCompressorSetEmitHeader, std::int16_t)

// ---- Effects
KINEMO_CALL(  768, ImageCodecEffectSetup,                       Word)
KINEMO_CALL(  769, ImageCodecEffectBegin,                       Word, Word)
KINEMO_CALL(  770, ImageCodecEffectRenderFrame,                 Word)
KINEMO_CALL(  771, ImageCodecEffectConvertEffectSourceToFormat, Word, Word)
KINEMO_CALL(  772, ImageCodecEffectCancel,                      Word)
KINEMO_CALL(  773, ImageCodecEffectGetSpeed,                    Word, Word)  // parameters, &frames per second (Fixed)

// ---- SMPTE effects
KINEMO_CALL(  256, ImageCodecEffectPrepareSMPTEFrame, Word, Word)
KINEMO_CALL(  257, ImageCodecEffectDisposeSMPTEFrame, Word)
KINEMO_CALL(  258, ImageCodecEffectRenderSMPTEFrame,  Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, Word)

// ---- Scaling codecs
KINEMO_CALL( 1024, ScalingCodecClientGetYUVPtrsProc, Word, Word)
KINEMO_CALL( 1025, ScalingCodecClientGetBlitterProc, Word, Word, Word)
