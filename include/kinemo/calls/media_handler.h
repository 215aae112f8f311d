// Media handlers ('mhlr'): what every kind of media answers. Its sample table is in media_samples.h, what
// only one kind of media answers in media_kinds.h. No operation may end the movie, track or media it is called for.
//
// A handler for a new kind of media can leave the samples to the generic handler, 'gnrc': it opens one for each of
// its instances, and hands on every call that it does not answer itself, with that instance in place of its own in
// the block (host/component_call.h). For that its table has a row for each selector here and in standard.h.
// With 'vide', 'soun' or 'text' in place of 'gnrc' the samples are also seen or heard as there, and it answers only
// what shall be otherwise. Exporters that take one type of media do not know the new one.
//
// Media that are seen need these of their own:
//   MediaHasCharacteristic    with 'eyes'
//   MediaGetMovieComplete     where to draw; also handed on. MediaGWorldChanged, MediaMatrixChanged and
//                             MediaClipChanged tell what changes of it
//   MediaMoviesTask           draws into that port, and says so in what it did. Flags and answers: MediaTaskFlag
//                             and MediaTaskResult in kinemo/movie_tasking.h
//   MediaShowSample           draws into the current port, in the same place: or posters and pictures stay white
//   MediaSetIdleManager       brings what says when the next MediaMoviesTask is due (kinemo/idle_managers.h). Who
//                             sets no time is always due, and the program cannot sleep. Set "now" whenever the track
//                             looks otherwise: new times, rates, places and edits, MediaUpdateMovie
// and in their description the flag mediaOpensWithoutHandler, or their films open nowhere else
// (kinemo/media_handlers.h). The example is examples/media_handler.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, MediaHandlerInit,                              Word, Word, Word)         // media, data reference, type
KINEMO_CALL(    2, MediaMoviesTask,                               Word, Word, Word, Word)   // flags, &what it did, movie time, *time base's time
KINEMO_CALL(    3, MediaShowSample,                               Word, Word, Word)         // 0, media time, *movie time (TimeRecord)
KINEMO_CALL(    4, MediaPreRoll,                                  Word, Word)               // time, rate
KINEMO_CALL(    5, MediaUpdateMovie,                              Word)                     // region
KINEMO_CALL(    6, MediaEnable,                                   bool)                     // enabled
KINEMO_CALL(    7, MediaSuspendResume,                            bool)
KINEMO_CALL(    8, MediaTimeChanged)
KINEMO_CALL(    9, MediaRateChanged,                              Word)                     // rate
KINEMO_CALL(   10, MediaSetVolume,                                std::int16_t)             // volume
KINEMO_CALL(   11, MediaLoadIntoRam,                              Word, Word, Word)         // time, duration, flags
KINEMO_CALL(   12, MediaLoadIntoRamComplete)
KINEMO_CALL(   13, MediaPerformance,                              Word)
KINEMO_CALL(   14, MediaDimensionChanged,                         Word, Word)               // width, height
KINEMO_CALL(   15, MediaClipChanged,                              Word, Word)               // region, &the handler keeps the region
KINEMO_CALL(   16, MediaMatrixChanged,                            Word)                     // *matrix
KINEMO_CALL(   17, MediaSetPreferredChunkSize,                    Word, Word)               // size, 0
KINEMO_CALL(   18, MediaGWorldChanged,                            Word, Word)               // port, device
KINEMO_CALL(   19, MediaGetDataRefBlob,                           std::int16_t, Word, Word, Word)  // index, &data reference, &type, &attributes
KINEMO_CALL(   20, MediaSetDataRefBlob,                           std::int16_t, Word, Word)  // index, data reference, type
KINEMO_CALL(   21, MediaSetDataRefBlobAttributes,                 std::int16_t, Word)       // index, attributes
KINEMO_CALL(   22, MediaGetDataRefBlobCount,                      Word)                     // &count
KINEMO_CALL(   23, MediaBeginEdits,                               std::int16_t)             // index of the data reference
KINEMO_CALL(   24, MediaEndEdits,                                 std::int16_t)             // index of the data reference
KINEMO_CALL(   25, MediaGetSampleDescriptionCount,                Word)                     // &count
KINEMO_CALL(   26, MediaGetSampleDescription,                     Word, Word)               // index, description handle to fill
KINEMO_CALL(   27, MediaGetSampleCount,                           Word)                     // &count
KINEMO_CALL(   28, MediaSampleNumToMediaTime,                     Word, Word, Word)         // sample, &time, &duration
KINEMO_CALL(   29, MediaMediaTimeToSampleNum,                     Word, Word, Word, Word)   // time, &sample, &time of the sample, &duration
KINEMO_CALL(   30, MediaAddSample,                                Word, Word, Word, Word, Word, Word, std::int16_t, Word)  // data handle, offset, size, duration, description, count, flags, &time
KINEMO_CALL(   31, MediaAddSampleReference,                       Word, Word, Word, Word, Word, std::int16_t, Word)  // offset, size, duration, description, count, flags, &time
KINEMO_CALL(   32, MediaGetSample,                                Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, Word)  // data handle or NULL, largest size or 0, &size, time, &time of the sample, &duration, description handle or NULL, &its index, most samples or 0, &count, &flags
KINEMO_CALL(   33, MediaGetSampleReference,                       Word, Word, Word, Word, Word, Word, Word, Word, Word, Word)  // &offset, &size, time, &time of the sample, &duration, description handle or NULL, &its index, most samples or 0, &count, &flags
KINEMO_CALL(   34, MediaGetDataSize,                              Word, Word, Word)
KINEMO_CALL(   35, MediaNextInterestingTime,                      std::int16_t, Word, Word, Word, Word, Word, Word)  // flags, time, rate, &next or -1, 0, 0, 0
KINEMO_CALL(   36, MediaFindFirstKeySampleTime,                   Word, Word)               // time, &time of the key sample
KINEMO_CALL(   37, MediaGetMediaInfoAtom,                         Word, Word)               // read state, media
KINEMO_CALL(   38, MediaPutMediaInfoAtom,                         Word)                     // write state
KINEMO_CALL(   39, MediaCompareDataRefBlob,                       std::int16_t, Word, Word, Word)  // index, data reference, type, &same
KINEMO_CALL(   40, MediaGetDataHandler,                           std::int16_t, Word)       // index of the data reference, &data handler
KINEMO_CALL(   41, MediaChangeDataHandler,                        std::int16_t, Word)       // index of the data reference, data handler
KINEMO_CALL(   42, MediaMediaTimeScaleChanged,                    Word)                     // new time scale
KINEMO_CALL(   43, MediaTrackEditedAtTime,                        Word, Word)               // track time, duration
KINEMO_CALL(   44, MediaGetMovieComplete,                         Word)                     // *record
KINEMO_CALL(   45, MediaGetPreRollTime,                           Word)                     // &time
KINEMO_CALL(   46, MediaGetStatus,                                Word)                     // &status
KINEMO_CALL(   47, MediaMovieTimeScaleChanged,                    Word)                     // new time scale
KINEMO_CALL(   48, MediaCompareForCopy,                           Word, Word, Word)         // &can be merged, other media, its handler
KINEMO_CALL(   49, MediaCopySettingsFromComponent,                Word, Word)               // own media, other handler
KINEMO_CALL(   50, MediaGetDataHandlerDescription,                std::int16_t, Word, Word, Word)  // index, &type, &name, &manufacturer
KINEMO_CALL(   51, MediaIsTrackOpaque,                            Word)                     // &answer: 1 opaque, 2 but does not hide what lies behind
KINEMO_CALL(   52, MediaGetPlayBackAbility,                       Word)                     // &ability (Fixed)
KINEMO_CALL(   53, MediaSetActiveSegment,                         Word, Word)               // start, end
KINEMO_CALL(   54, MediaIsDataRefOK,                              std::int16_t, Word, Word)  // index, data reference, &accepted
KINEMO_CALL(   55, MediaSetScrubMode,                             bool)
KINEMO_CALL(   56, MediaSetCacheMode,                             bool)
KINEMO_CALL(   57, MediaSetScheduleMode,                          bool)
KINEMO_CALL(   58, MediaSetDataCacheMode,                         bool)
KINEMO_CALL(   59, MediaSetDataScheduleMode,                      bool)
KINEMO_CALL(   60, MediaGetCurrentSampleTrackTime,                Word)
KINEMO_CALL(   61, MediaSetShadowSync,                            Word, Word)               // sample, sync sample
KINEMO_CALL(   62, MediaGetShadowSync,                            Word, Word)               // sample, &sync sample
KINEMO_CALL(   63, MediaMovieDataRefChanged,                      Word, Word)               // type, data reference or NULL: where the movie is being stored
KINEMO_CALL(   64, MediaSetMatteReference,                        Word)                     // matte
KINEMO_CALL(   65, MediaPreRollComplete)
KINEMO_CALL(   66, MediaGetNextSpatialChange,                     Word)                     // &movie time, -1 for none
KINEMO_CALL(   67, MediaGetSrcSpatialRgn,                         Word, Word)               // region to fill, media time
KINEMO_CALL(   68, MediaSetPlayHints,                             Word, Word)               // flags, mask
KINEMO_CALL(   69, MediaGetPlayHints,                             Word)
KINEMO_CALL(   70, MediaGetMediaInfoAtomList,                     Word, Word, std::int16_t, Word)
KINEMO_CALL(   71, MediaGetPreferredChunkSize,                    Word, Word)               // &size, 0
KINEMO_CALL(   72, MediaSetSampleDescription,                     Word, Word)               // index, description
KINEMO_CALL(   73, MediaAddSampleReferencesS,                     Word, std::int16_t, Word, Word, Word, Word, Word, Word)
KINEMO_CALL(   74, MediaGetSampleReferencesS,                     Word, Word, Word, Word, Word, Word, Word, Word, Word)  // time, &time of the sample, description handle or NULL, &its index, most samples or 0, longest duration or 0, room, records (SampleRef32Record), &count
KINEMO_CALL(   75, MediaAddSampleReferences,                      Word, Word, Word, Word)   // description, count, *records (SampleRef32Record), &time
KINEMO_CALL(   76, MediaGetScheduleAheadTime,                     Word)
KINEMO_CALL(   77, MediaGetPropertyAtom,                          Word)                     // &atom container
KINEMO_CALL(   78, MediaSetPropertyAtom,                          Word)                     // atom container
KINEMO_CALL(   79, MediaSetOffScreenBuffer,                       Word, Word)               // port, device
KINEMO_CALL(   80, MediaGetMediaMatrix,                           Word, Word)               // &seed, &matrix
KINEMO_CALL(   81, MediaTrackInputMapChanged,                     Word)                     // input map
KINEMO_CALL(   82, MediaReferencesChanged)
KINEMO_CALL(   83, MediaSetSoundLocalization,                     Word)                     // settings or NULL
KINEMO_CALL(   84, MediaSetSampleID,                              Word, Word)               // sample, ID
KINEMO_CALL(   85, MediaGetSampleID,                              Word, Word)               // sample, &ID
KINEMO_CALL(   86, MediaSampleIDToSampleNumber,                   Word, Word)               // ID, &sample
KINEMO_CALL(   87, MediaMakeMediaTimeTablePriv,                   Word, Word, Word, Word, std::int16_t, std::int16_t, Word)  // handle to fill with offsets of 32 bits, start, end, increment, first data reference, last data reference, &length of a row
KINEMO_CALL(   88, MediaGetDataSize64,                            Word, Word, Word)         // start, duration, &size
KINEMO_CALL(   89, MediaGetSampleReferencesS64,                   Word, Word, Word, Word, Word, Word, Word, Word, Word)  // time, &time of the sample, description handle or NULL, &its index, most samples or 0, longest duration or 0, room, records (SampleRefRecord), &count
KINEMO_CALL(   90, MediaGetLoadState,                             Word)                     // &state
KINEMO_CALL(   91, MediaGetLatency,                               Word)                     // &latency (TimeRecord)
KINEMO_CALL(   92, MediaGetPrivateInfo,                           Word, Word, Word)
KINEMO_CALL(   93, MediaSetPrivateInfo,                           Word, Word, Word)         // what, value, second value
KINEMO_CALL(   94, MediaCloneMedia,                               Word, Word)               // source media or NULL, flags
KINEMO_CALL(   95, MediaGetIdleManager,                           Word)
KINEMO_CALL(   96, MediaSetIdleManager,                           Word)                     // idle manager
KINEMO_CALL(   99, MediaSetVisualContext,                         Word)                     // visual context or NULL
KINEMO_CALL(  100, MediaGetVisualContext,                         Word)                     // &context
KINEMO_CALL(  101, MediaSetParentAudioContext,                    Word)                     // audio context or NULL
KINEMO_CALL(  102, MediaGetAudioContext,                          Word)                     // &context
KINEMO_CALL(  103, MediaSampleNumToDecodeTime,                    Word, Word, Word)         // sample, &time (64 bits), &duration
KINEMO_CALL(  104, MediaMediaDecodeTimeToSampleNum,               Word, Word, Word, Word)   // *time, &sample (32 bits), &time of the sample, &duration
KINEMO_CALL(  105, MediaSampleNumToDisplayTime,                   Word, Word, Word)         // sample, &time (64 bits), &duration
KINEMO_CALL(  106, MediaMediaDisplayTimeToSampleNum,              Word, Word, Word, Word)   // *time, &sample (32 bits), &time of the sample, &duration
KINEMO_CALL(  107, MediaNextInterestingTime64,                    std::uint8_t, std::int16_t, Word, Word, Word, Word, Word, Word)  // 0 decode or 1 display times, flags, *time, rate, &next or -1, 0, 0, 0
KINEMO_CALL(  108, MediaCopyMutableSampleTable,                   Word, Word, Word, Word, Word, Word, Word, Word)  // *time, &time of the first sample, description handle or NULL, &its index, most samples or 0, *longest duration or 0, most entries or 0, &new table
KINEMO_CALL(  109, MediaAddSampleTable,                           Word, std::int16_t, Word, Word, Word, Word, Word, Word)  // as MediaSTAddSampleTable
KINEMO_CALL(  110, MediaGrout,                                    Word, Word)
KINEMO_CALL(  111, MediaAddSampleB,                               Word, Word, Word, Word, Word, Word, Word, std::int16_t, Word)  // data, size, *duration, *display offset, description, count, sample flags, flags, &time
KINEMO_CALL(  112, MediaGetDecodeDataSize64,                      Word, Word, Word)
KINEMO_CALL(  113, MediaGetDisplayDataSize64,                     Word, Word, Word)         // *start, *duration, &size
KINEMO_CALL(  114, MediaGetSampleB,                               Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, Word)  // buffer or NULL, its size, &size, *time, &time of the sample, &duration, &display offset, description handle or NULL, &its index, most samples or 0, &count, &flags
KINEMO_CALL(  115, MediaGetSampleBAsHandle,                       Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, Word)  // data handle, largest size or 0, then as MediaGetSampleB
KINEMO_CALL(  116, MediaSetForceSrcCopyTransferMode,              bool)                     // forced
KINEMO_CALL(  117, MediaNewMediaStateCache,                       Word, Word)               // flags, &cache
KINEMO_CALL(  118, MediaDisposeMediaStateCache,                   Word)                     // cache
KINEMO_CALL(  119, MediaRefreshMediaStateCache,                   Word)                     // cache
KINEMO_CALL(  120, MediaMediaStateCacheMediaTimeToSampleNum,      Word, Word, Word, Word, Word)  // cache, &time, &sample, &time of the sample, NULL
KINEMO_CALL(  121, MediaMakeMediaTimeTable64Priv,                 Word, Word, Word, Word, std::int16_t, std::int16_t, Word)  // handle to fill with offsets of 64 bits, start, end, increment, first data reference, last data reference, &length of a row
KINEMO_CALL(  513, MediaSetSampleTable,                           Word)
KINEMO_CALL(  514, MediaSetChunkCache,                            Word)
KINEMO_CALL(  515, MediaSetDataHandler,                           std::int16_t, Word)
KINEMO_CALL(  516, MediaSetDataRefContainer,                      Word)
KINEMO_CALL(  517, MediaAddDataRefBlob,                           Word, Word, Word)         // &index, data reference, type
KINEMO_CALL(  518, MediaCloneDataRefContainer,                    Word)
KINEMO_CALL( 1281, MediaInitialize,                               Word)
KINEMO_CALL( 1282, MediaSetHandlerCapabilities,                   Word, Word)
KINEMO_CALL( 1283, MediaIdle,                                     Word, Word, Word, Word)
KINEMO_CALL( 1284, MediaGetMediaInfo,                             Word)
KINEMO_CALL( 1285, MediaPutMediaInfo,                             Word)
KINEMO_CALL( 1286, MediaSetActive,                                bool)
KINEMO_CALL( 1287, MediaSetRate,                                  Word)
KINEMO_CALL( 1288, MediaGGetStatus,                               Word)
KINEMO_CALL( 1289, MediaTrackEdited)
KINEMO_CALL( 1290, MediaSetMediaTimeScale,                        Word)
KINEMO_CALL( 1291, MediaSetMovieTimeScale,                        Word)
KINEMO_CALL( 1292, MediaSetGWorld,                                Word, Word)
KINEMO_CALL( 1293, MediaSetDimensions,                            Word, Word)
KINEMO_CALL( 1294, MediaSetClip,                                  Word)
KINEMO_CALL( 1295, MediaSetMatrix,                                Word)
KINEMO_CALL( 1296, MediaGetTrackOpaque,                           Word)
KINEMO_CALL( 1297, MediaSetGraphicsMode,                          Word, Word)               // mode, *colour
KINEMO_CALL( 1298, MediaGetGraphicsMode,                          Word, Word)               // &mode, &colour
KINEMO_CALL( 1299, MediaGSetVolume,                               std::int16_t)
KINEMO_CALL( 1300, MediaSetSoundBalance,                          std::int16_t)             // balance
KINEMO_CALL( 1301, MediaGetSoundBalance,                          Word)                     // &balance
KINEMO_CALL( 1302, MediaGetNextBoundsChange,                      Word)
KINEMO_CALL( 1303, MediaGetSrcRgn,                                Word, Word)
KINEMO_CALL( 1304, MediaPreroll,                                  Word, Word)
KINEMO_CALL( 1305, MediaSampleDescriptionChanged,                 Word)
KINEMO_CALL( 1306, MediaHasCharacteristic,                        Word, Word)               // characteristic, &answer
KINEMO_CALL( 1307, MediaGetOffscreenBufferSize,                   Word, std::int16_t, Word)
KINEMO_CALL( 1308, MediaSetHints,                                 Word)
KINEMO_CALL( 1309, MediaGetName,                                  Word, Word, Word)         // &name, flags, ...
KINEMO_CALL( 1310, MediaForceUpdate,                              Word)
KINEMO_CALL( 1311, MediaGetDrawingRgn,                            Word)
KINEMO_CALL( 1312, MediaGSetActiveSegment,                        Word, Word)
KINEMO_CALL( 1313, MediaInvalidateRegion,                         Word)
KINEMO_CALL( 1314, MediaGetNextStepTime,                          std::int16_t, Word, Word, Word)
KINEMO_CALL( 1315, MediaSetNonPrimarySourceData,                  Word, Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALL( 1316, MediaChangedNonPrimarySource,                  Word)
KINEMO_CALL( 1317, MediaTrackReferencesChanged)
KINEMO_CALL( 1318, MediaGetSampleDataPointer,                     Word, Word, Word, Word)
KINEMO_CALL( 1319, MediaReleaseSampleDataPointer,                 Word)
KINEMO_CALL( 1320, MediaTrackPropertyAtomChanged)
KINEMO_CALL( 1321, MediaSetTrackInputMapReference,                Word)
KINEMO_CALL( 1322, MediaSetGWorlds,                               Word, Word, Word, Word)
KINEMO_CALL( 1323, MediaSetVideoParam,                            Word, Word)
KINEMO_CALL( 1324, MediaGetVideoParam,                            Word, Word)
KINEMO_CALL( 1325, MediaCompare,                                  Word, Word, Word)
KINEMO_CALL( 1326, MediaGetClock,                                 Word)                     // &clock, NULL when it has none
KINEMO_CALL( 1327, MediaSetSoundOutputComponent,                  Word)
KINEMO_CALL( 1328, MediaGetSoundOutputComponent,                  Word)
KINEMO_CALL( 1329, MediaSetSoundLocalizationData,                 Word)
KINEMO_CALL( 1330, MediaFixSampleDescription,                     Word, Word)
KINEMO_CALL( 1331, MediaUnusued0,                                 Word, Word, Word, Word, Word, Word)
KINEMO_CALL( 1340, MediaGetInvalidRegion,                         Word)                     // region to fill
KINEMO_CALL( 1341, MediaMakeMediaTimeTableOld,                    Word, Word, Word, Word, Word, Word)
KINEMO_CALL( 1342, MediaSampleDescriptionB2N,                     Word)
KINEMO_CALL( 1343, MediaSampleDescriptionN2B,                     Word)
KINEMO_CALL( 1344, MediaQueueNonPrimarySourceData,                Word, Word, Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALL( 1345, MediaFlushNonPrimarySourceData,                Word)
KINEMO_CALL( 1347, MediaGetURLLink,                               Word, Word)
KINEMO_CALL( 1349, MediaMakeMediaTimeTable,                       Word, Word, Word, Word, std::int16_t, std::int16_t, Word)
KINEMO_CALL( 1350, MediaHitTestForTargetRefCon,                   Word, Word, Word)
KINEMO_CALL( 1351, MediaHitTestTargetRefCon,                      Word, Word, Word, Word)
KINEMO_CALL( 1352, MediaGetActionsForKMEvent,                     Word, Word, Word, Word)
KINEMO_CALL( 1353, MediaDisposeTargetRefCon,                      Word)
KINEMO_CALL( 1354, MediaTargetRefConsEqual,                       Word, Word, Word)
KINEMO_CALL( 1355, MediaSetActionsCallback,                       Word, Word)
KINEMO_CALL( 1356, MediaPrePrerollBegin,                          Word, Word, Word, Word)   // time, rate, completion, reference constant
KINEMO_CALL( 1357, MediaPrePrerollCancel,                         Word)                     // reference constant
KINEMO_CALL( 1358, MediaObsolete,                                 Word, Word)
KINEMO_CALL( 1359, MediaEnterEmptyEdit)
KINEMO_CALL( 1360, MediaCurrentMediaQueuedData,                   Word)
KINEMO_CALL( 1361, MediaGetEffectiveVolume,                       Word)
KINEMO_CALL( 1362, MediaResolveTargetRefCon,                      Word, Word, Word)
KINEMO_CALL( 1363, MediaGetSoundLevelMeteringEnabled,             Word)
KINEMO_CALL( 1364, MediaSetSoundLevelMeteringEnabled,             bool)
KINEMO_CALL( 1365, MediaGetSoundLevelMeterInfo,                   Word)
KINEMO_CALL( 1366, MediaGetEffectiveSoundBalance,                 Word)
KINEMO_CALL( 1367, MediaSetScreenLock,                            bool)                     // locked
KINEMO_CALL( 1368, MediaSetDoMCActionCallback,                    Word, Word)
KINEMO_CALL( 1369, MediaGetErrorString,                           Word, Word)
KINEMO_CALL( 1370, MediaGetSoundEqualizerBands,                   Word)
KINEMO_CALL( 1371, MediaSetSoundEqualizerBands,                   Word)                     // *bands
KINEMO_CALL( 1372, MediaGetSoundEqualizerBandLevels,              Word)                     // &levels
KINEMO_CALL( 1373, MediaDoIdleActions)
KINEMO_CALL( 1374, MediaSetSoundBassAndTreble,                    std::int16_t, std::int16_t)  // bass, treble: 32nds of a decibel
KINEMO_CALL( 1375, MediaGetSoundBassAndTreble,                    Word, Word)               // &bass, &treble
KINEMO_CALL( 1376, MediaTimeBaseChanged)
KINEMO_CALL( 1377, MediaMCIsPlayerEvent,                          Word, Word)
KINEMO_CALL( 1378, MediaGetMediaLoadState,                        Word)
KINEMO_CALL( 1379, MediaVideoOutputChanged,                       Word)                     // video output
KINEMO_CALL( 1380, MediaEmptySampleCache,                         Word, Word)
KINEMO_CALL( 1381, MediaGetPublicInfo,                            Word, Word, Word)
KINEMO_CALL( 1382, MediaSetPublicInfo,                            Word, Word, Word)
KINEMO_CALL( 1383, MediaGetUserPreferredCodecs,                   Word)
KINEMO_CALL( 1384, MediaSetUserPreferredCodecs,                   Word)
KINEMO_CALL( 1385, MediaRefConSetProperty,                        Word, Word, Word)
KINEMO_CALL( 1386, MediaRefConGetProperty,                        Word, Word, Word)         // reference constant, property, &value
KINEMO_CALL( 1387, MediaNavigateTargetRefCon,                     Word, Word)
KINEMO_CALL( 1388, MediaGGetIdleManager,                          Word)
KINEMO_CALL( 1389, MediaGSetIdleManager,                          Word)
KINEMO_CALL( 1390, MediaGetCustomMediaHeaderType,                 Word, Word)
KINEMO_CALL( 1391, MediaGetCustomMediaAtom,                       Word, Word)
KINEMO_CALL( 1392, MediaPutCustomMediaAtom,                       Word)
KINEMO_CALL( 1393, MediaGGetLatency,                              Word)
KINEMO_CALL( 1394, MediaSetAudioOutputDeviceUID,                  Word)
KINEMO_CALL( 1395, MediaCopyAudioOutputDeviceUID,                 Word)
KINEMO_CALL( 1396, MediaSetDidDrawCallback,                       Word, Word)               // procedure, reference constant
KINEMO_CALL( 1397, MediaGSetVisualContext,                        Word)
KINEMO_CALL( 1398, MediaGGetVisualContext,                        Word)
KINEMO_CALL( 1399, MediaGSetParentAudioContext,                   Word)
KINEMO_CALL( 1400, MediaGGetAudioContext,                         Word)
KINEMO_CALL( 1401, MediaSetTrackApertureModeDimensionsUsingSampleDescription, Word)         // description
KINEMO_CALL( 1402, MediaGetApertureModeClipRectForSampleDescriptionIndex, Word, Word)
KINEMO_CALL( 1403, MediaGetApertureModeMatrixForSampleDescriptionIndex, Word, Word)
KINEMO_CALL( 1404, MediaGenerateApertureModeDimensions)
KINEMO_CALL( 1405, MediaMakeMediaTimeTable64,                     Word, Word, Word, Word, std::int16_t, std::int16_t, Word)
