// Conductors ('conr', 'cons'): a streamed presentation and its streams. Below: sourcers, where its data comes
// from.
#pragma once

#include "kinemo/calls/call.h"

// ---- Conductor
KINEMO_CALL(  256, KMSCondProcessNotification,        Word, Word, Word, Word)
KINEMO_CALL(  257, KMSCondAddNextConductor,           Word)
KINEMO_CALL(  258, KMSCondRemoveNextConductor,        Word)
KINEMO_CALL(  259, KMSCondGetNextIndConductor,        Word, Word)
KINEMO_CALL( 1280, KMSCondInitialize,                 Word)                                // *initialisation record
KINEMO_CALL( 1281, KMSCondSetNotificationProc,        Word, Word)
KINEMO_CALL( 1282, KMSCondGetNotificationProc,        Word, Word)
KINEMO_CALL( 1283, KMSCondPreview,                    Word, Word, Word, Word)              // stream, *time, rate, flags
KINEMO_CALL( 1284, KMSCondPreroll,                    Word, Word, Word, Word)              // stream, *time, rate, flags
KINEMO_CALL( 1285, KMSCondStart,                      Word, Word)                          // stream, flags
KINEMO_CALL( 1286, KMSCondStop,                       Word, Word)                          // stream, flags
KINEMO_CALL( 1287, KMSCondIdle,                       Word, Word, Word, Word)              // first word, *time, third word, &flags
KINEMO_CALL( 1288, KMSCondSetRate,                    Word)                                // rate
KINEMO_CALL( 1289, KMSCondSetPreferredRate,           Word, Word)                          // rate, flags
KINEMO_CALL( 1290, KMSCondGetPreferredRate,           Word)
KINEMO_CALL( 1291, KMSCondSetTimeBase,                Word)
KINEMO_CALL( 1292, KMSCondGetTimeBase,                Word)
KINEMO_CALL( 1293, KMSCondSetTimeScale,               Word)
KINEMO_CALL( 1294, KMSCondGetTimeScale,               Word)
KINEMO_CALL( 1295, KMSCondNewStream,                  Word, Word, Word, Word, Word)        // ID, type of the data, data, size, flags
KINEMO_CALL( 1296, KMSCondDisposeStream,              Word, Word)                          // ID, flags
KINEMO_CALL( 1297, KMSCondSetFlags,                   Word, Word)
KINEMO_CALL( 1298, KMSCondGetFlags,                   Word)
KINEMO_CALL( 1299, KMSCondSetInfo,                    Word, Word, Word)                    // stream, what, value
KINEMO_CALL( 1300, KMSCondGetInfo,                    Word, Word, Word)                    // stream, what, &value
KINEMO_CALL( 1301, KMSCondHasCharacteristic,          Word, Word, Word)                    // stream, characteristic, &answer
KINEMO_CALL( 1302, KMSCondReset,                      Word)                                // flags
KINEMO_CALL( 1303, KMSCondAboutToClose,               Word)                                // flags
KINEMO_CALL( 1304, KMSCondInvalidateRegion,           Word)                                // region
KINEMO_CALL( 1305, KMSCondGetPicture,                 Word, Word)                          // stream, &picture
KINEMO_CALL( 1306, KMSCondSetEnable,                  Word, bool)                          // stream, isEnabled
KINEMO_CALL( 1307, KMSCondGetEnable,                  Word, Word)                          // stream, &isEnabled
KINEMO_CALL( 1308, KMSCondSetPresenting,              Word, bool)                          // stream, isPresenting
KINEMO_CALL( 1309, KMSCondGetPresenting,              Word, Word)                          // stream, &isPresenting
KINEMO_CALL( 1310, KMSCondGetNumStreams,              Word)
KINEMO_CALL( 1311, KMSCondGetIndStream,               Word, Word)
KINEMO_CALL( 1312, KMSCondGetStreamMediaComponent,    Word, Word)
KINEMO_CALL( 1313, KMSCondSetPlayHints,               Word, Word, Word)                    // stream, hints, mask
KINEMO_CALL( 1314, KMSCondGetPlayHints,               Word, Word)                          // stream, &hints
KINEMO_CALL( 1315, KMSCondSetActiveSegment,           Word, Word, Word)                    // stream, *start, *duration
KINEMO_CALL( 1316, KMSCondGetActiveSegment,           Word, Word, Word)                    // stream, &start, &duration
KINEMO_CALL( 1317, KMSCondGetPropertyInfo,            Word, Word, Word, Word, Word, Word)  // stream, class, property, &type, &size, &flags
KINEMO_CALL( 1318, KMSCondGetProperty,                Word, Word, Word, Word, Word, Word)  // stream, class, property, size, *value, &size used
KINEMO_CALL( 1319, KMSCondSetProperty,                Word, Word, Word, Word, Word)        // stream, class, property, size, *value
KINEMO_CALL( 1792, KMSCondSetGWorld,                  Word, Word, Word)                    // stream, port, device
KINEMO_CALL( 1793, KMSCondGetGWorld,                  Word, Word, Word)                    // stream, &port, &device
KINEMO_CALL( 1794, KMSCondSetClip,                    Word, Word)                          // stream, region
KINEMO_CALL( 1795, KMSCondGetClip,                    Word, Word)                          // stream, &region
KINEMO_CALL( 1796, KMSCondSetMatrix,                  Word, Word)                          // stream, *matrix
KINEMO_CALL( 1797, KMSCondGetMatrix,                  Word, Word)                          // stream, &matrix
KINEMO_CALL( 1798, KMSCondSetDimensions,              Word, Word, Word)                    // stream, width, height
KINEMO_CALL( 1799, KMSCondGetDimensions,              Word, Word, Word)                    // stream, &width, &height
KINEMO_CALL( 1800, KMSCondSetGraphicsMode,            Word, std::int16_t, Word)            // stream, mode, *colour
KINEMO_CALL( 1801, KMSCondGetGraphicsMode,            Word, Word, Word)                    // stream, &mode, &colour
KINEMO_CALL( 1802, KMSCondSetVisualContext,           Word, Word)                          // stream, context
KINEMO_CALL( 1803, KMSCondGetVisualContext,           Word, Word)                          // stream, &context
KINEMO_CALL( 2048, KMSCondSetVolumes,                 Word, std::int16_t, std::int16_t)    // stream, left, right
KINEMO_CALL( 2049, KMSCondGetVolumes,                 Word, Word, Word)                    // stream, &left, &right
KINEMO_CALL( 2304, KMSCondAddSourcer,                 Word, Word, Word)                    // stream, sourcer, flags
KINEMO_CALL( 2305, KMSCondRemoveSourcer,              Word, Word, Word)                    // stream, sourcer, flags
KINEMO_CALL( 2306, KMSCondGetNumSourcers,             Word)                                // stream; answers the number
KINEMO_CALL( 2307, KMSCondGetIndSourcer,              Word, Word, Word)                    // stream, index, &sourcer
KINEMO_CALL( 2308, KMSCondSettingsDialog,             Word, Word, Word, Word, Word, Word)  // stream, three dialog arguments, filter, reference constant
KINEMO_CALL( 2309, KMSCondSetSettings,                Word, Word, Word)                    // stream, settings, flags
KINEMO_CALL( 2310, KMSCondGetSettings,                Word, Word, Word)                    // stream, &atom container, flags
KINEMO_CALL( 2311, KMSCondSetLeafSettings,            Word, Word, Word, Word)
KINEMO_CALL( 2312, KMSCondAddLeafSettings,            Word, Word, Word, Word)
KINEMO_CALL( 2313, KMSCondGetSettingsAsText,          Word)
KINEMO_CALL( 2314, KMSCondSettingsDialogGetPanelList, Word, Word, Word)

// ---- Sourcer
KINEMO_CALL( 1280, KMSSourcerInitialize,               Word)
KINEMO_CALL( 1281, KMSSourcerSetTimeBase,              Word)
KINEMO_CALL( 1282, KMSSourcerGetTimeBase,              Word)
KINEMO_CALL( 1283, KMSSourcerSetEnable,                bool, Word)
KINEMO_CALL( 1284, KMSSourcerGetEnable,                Word, Word)
KINEMO_CALL( 1287, KMSSourcerSetInfo,                  Word, Word)
KINEMO_CALL( 1288, KMSSourcerGetInfo,                  Word, Word)
KINEMO_CALL( 1289, KMSSourcerSetMediaType,             Word)
KINEMO_CALL( 1290, KMSSourcerGetMediaType,             Word)
KINEMO_CALL( 1291, KMSSourcerSetSampleDescription,     Word)
KINEMO_CALL( 1292, KMSSourcerGetSampleDescription,     Word)
KINEMO_CALL( 1293, KMSSourcerHasCharacteristic,        Word, Word)
KINEMO_CALL( 1294, KMSSourcerSetTimeScale,             Word)
KINEMO_CALL( 1295, KMSSourcerGetTimeScale,             Word)
KINEMO_CALL( 1296, KMSSourcerSetHints,                 Word)
KINEMO_CALL( 1297, KMSSourcerPreview,                  Word, Word, Word)
KINEMO_CALL( 1298, KMSSourcerPreroll,                  Word, Word, Word)
KINEMO_CALL( 1299, KMSSourcerStart,                    Word)
KINEMO_CALL( 1300, KMSSourcerStop,                     Word)
KINEMO_CALL( 1301, KMSSourcerFlush)
KINEMO_CALL( 1302, KMSSourcerIdle,                     Word, Word, Word)
KINEMO_CALL( 1303, KMSSourcerInvalidateRegion,         Word)
KINEMO_CALL( 1304, KMSSourcerSettingsDialog,           Word, Word, Word)
KINEMO_CALL( 1305, KMSSourcerSetSettings,              Word, Word)
KINEMO_CALL( 1306, KMSSourcerGetSettings,              Word, Word)
KINEMO_CALL( 1307, KMSSourcerSetLeafSettings,          Word, Word, Word, Word)
KINEMO_CALL( 1308, KMSSourcerAddLeafSettings,          Word, Word, Word, Word)
KINEMO_CALL( 1309, KMSSourcerGetSettingsAsText,        Word)
KINEMO_CALL( 1792, KMSSourcerGetSrcRgn,                Word, Word)
KINEMO_CALL( 1793, KMSSourcerSetGWorld,                Word, Word)
KINEMO_CALL( 1794, KMSSourcerGetGWorld,                Word, Word)
KINEMO_CALL( 1795, KMSSourcerSetClip,                  Word)
KINEMO_CALL( 1796, KMSSourcerGetClip,                  Word)
KINEMO_CALL( 1797, KMSSourcerSetMatrix,                Word)
KINEMO_CALL( 1798, KMSSourcerGetMatrix,                Word)
KINEMO_CALL( 1799, KMSSourcerSetDimensions,            Word, Word)
KINEMO_CALL( 1800, KMSSourcerGetDimensions,            Word, Word)
KINEMO_CALL( 1801, KMSSourcerGetPicture,               Word)
KINEMO_CALL( 2048, KMSSourcerSetVolumes,               std::int16_t, std::int16_t)
KINEMO_CALL( 2049, KMSSourcerGetVolumes,               Word, Word)
KINEMO_CALL( 2304, KMSSourcerGetNumSourcers,           Word)
KINEMO_CALL( 2305, KMSSourcerGetIndSourcer,            Word, Word)
KINEMO_CALL( 2306, KMSSourcerSetSourcerEnable,         Word, bool)
KINEMO_CALL( 2307, KMSSourcerGetSourcerEnable,         Word, Word)
KINEMO_CALL( 2308, KMSSourcerSendDataOut,              Word, Word)
KINEMO_CALL( 2309, KMSSourcerSendDataIn,               Word, Word)
KINEMO_CALL( 2310, KMSSourcerSendSampleDescChangedOut, Word, Word, Word, Word)
KINEMO_CALL( 2311, KMSSourcerSendSampleDescChangedIn,  Word, Word, Word, Word)
KINEMO_CALL( 2312, KMSSourcerSetOutputSourcer,         Word, Word)
KINEMO_CALL( 2313, KMSSourcerMakeSourcerData,          Word, Word, Word, Word, Word)
KINEMO_CALL( 2314, KMSSourcerSendMessage,              Word, Word, Word)
KINEMO_CALL( 2315, KMSSourcerSendSetInfo,              Word, Word, Word)
KINEMO_CALL( 2316, KMSSourcerSendGetInfo,              Word, Word, Word)
