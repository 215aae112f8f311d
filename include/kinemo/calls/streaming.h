// The smaller components of streaming.
#pragma once

#include "kinemo/calls/call.h"

// ---- Importers ('simp')
KINEMO_CALL( 1280, KMSImporterNewAtomContainerFromData,    Word, Word, Word, Word, Word)  // type, data, size, flags, &atom container
KINEMO_CALL( 1281, KMSImporterNewAtomContainerFromFile,    Word, Word, Word)
KINEMO_CALL( 1282, KMSImporterSetInfo,                     Word, Word, Word, Word)
KINEMO_CALL( 1283, KMSImporterGetInfo,                     Word, Word, Word, Word)
KINEMO_CALL( 1284, KMSImporterNewAtomContainerFromDataRef, Word, Word, Word, Word)

// ---- Exporters ('sept')
KINEMO_CALL( 1792, KMSExporterSetInfo, Word, Word, Word, Word)
KINEMO_CALL( 1793, KMSExporterGetInfo, Word, Word, Word, Word)
KINEMO_CALL( 1794, KMSExporterExport,  Word, Word)  // settings, *parameters

// ---- Stream modules ('strm')
KINEMO_CALL( 4096, KMSSMSetStreamModuleProc, Word, Word)              // procedure, reference constant
KINEMO_CALL( 4097, KMSSMGetStreamModuleProc, Word, Word)
KINEMO_CALL( 4098, KMSSMSendDataContents,    Word, Word, Word, Word)
KINEMO_CALL( 5376, KMSSMAddLinkEnd,          Word, Word, Word)        // ID, type, &reference constant
KINEMO_CALL( 5377, KMSSMRemoveLinkEnd,       Word)                    // *link end
KINEMO_CALL( 5378, KMSSMRcvData,             Word, Word)              // *link end, message
KINEMO_CALL( 5379, KMSSMRcvControl,          Word, Word, Word, Word)  // *link end, what, parameters, flags
KINEMO_CALL( 5380, KMSSMSetInfo,             Word, Word)              // what, value
KINEMO_CALL( 5381, KMSSMGetInfo,             Word, Word)              // what, &value
KINEMO_CALL( 5382, KMSSMIdle)
KINEMO_CALL( 5383, KMSSMHasCharacteristic,   Word, Word)              // characteristic, &answer

// ---- Network components
KINEMO_CALL( 1280, KMSNetworkInitialize,          Word, Word, Word)
KINEMO_CALL( 1281, KMSNetworkIdle)
KINEMO_CALL( 1282, KMSNetworkSendData,            Word)
KINEMO_CALL( 1283, KMSNetworkTerminate)
KINEMO_CALL( 1284, KMSNetworkReconnectLocal,      Word)
KINEMO_CALL( 1285, KMSNetworkReconnectRemote,     Word)
KINEMO_CALL( 1286, KMSNetworkLookupLocal,         Word)
KINEMO_CALL( 1287, KMSNetworkLookupAddress,       Word)
KINEMO_CALL( 1288, KMSNetworkSetInfo,             Word, Word)
KINEMO_CALL( 1289, KMSNetworkGetInfo,             Word, Word)
KINEMO_CALL( 1290, KMSNetworkSetNotificationProc, Word, Word)
KINEMO_CALL( 1291, KMSNetworkGetNotificationProc, Word, Word)

// ---- Track hinters
KINEMO_CALL(  256, KMSTrackHinterValidate,          Word, Word)
KINEMO_CALL(  257, KMSTrackHinterSetInfo,           Word, Word)
KINEMO_CALL(  258, KMSTrackHinterGetInfo,           Word, Word)
KINEMO_CALL(  259, KMSTrackHinterHasCharacteristic, Word, Word)
KINEMO_CALL(  260, KMSTrackHinterHintTrack,         Word, Word, Word, Word, Word)
KINEMO_CALL(  261, KMSTrackHinterDoUserDialog,      Word, Word, Word)
KINEMO_CALL(  262, KMSTrackHinterSetLeafSettings,   Word, Word, Word)
KINEMO_CALL(  263, KMSTrackHinterAddLeafSettings,   Word, Word, Word)
KINEMO_CALL(  264, KMSTrackHinterGetSettingsAsText, Word)

// ---- Cookies
KINEMO_CALL(    1, CookieHGetCookie, Word, Word, Word)
KINEMO_CALL(    2, CookieHSetCookie, Word, Word, Word)

// ---- Authentication
KINEMO_CALL(    1, AuthHGetAuthenticationInfo, Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALL(    2, AuthHSetAuthenticationInfo, Word, Word, Word, Word, Word)

// ---- The cache ('kmch')
KINEMO_CALL(  256, KMCacheHReadData,  Word, Word, Word)
KINEMO_CALL(  257, KMCacheHWriteData, Word, Word, Word)
KINEMO_CALL(  258, KMCacheHFlush,     Word, Word)  // flags, 0
