// Media handlers ('mhlr'): the media's sample table, and the chunks of its data in memory.
#pragma once

#include "kinemo/calls/call.h"

// ---- Sample table
KINEMO_CALL(  769, MediaSTNewSampleTable,                         Word)
KINEMO_CALL(  770, MediaSTDisposeSampleTable,                     Word)
KINEMO_CALL(  771, MediaSTUseSampleTable,                         Word)
KINEMO_CALL(  772, MediaSTGetNumChunks,                           Word)                     // &count
KINEMO_CALL(  773, MediaSTMediaTimeToSampleNum,                   Word, Word)
KINEMO_CALL(  774, MediaSTSampleNumToMediaTime,                   Word, Word)
KINEMO_CALL(  775, MediaSTSampleNumToChunkInfo,                   Word, Word)               // sample, &MediaChunkInfo
KINEMO_CALL(  776, MediaSTChunkNumToChunkInfo,                    Word, Word)               // chunk, &MediaChunkInfo
KINEMO_CALL(  777, MediaSTSampleNumToSyncSamples,                 Word, std::int16_t, Word, Word, Word)
KINEMO_CALL(  778, MediaSTNumSyncSamples,                         Word)                     // &count
KINEMO_CALL(  779, MediaSTSampleNumToNextDescription,             Word, Word, std::int16_t, Word)
KINEMO_CALL(  780, MediaSTGetSampleDescriptionCnt,                Word)
KINEMO_CALL(  781, MediaSTGetSampleData,                          Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALL(  782, MediaSTGetSampleDescription,                   Word, Word)
KINEMO_CALL(  783, MediaSTGetSampleCount,                         Word)                     // &count
KINEMO_CALL(  784, MediaSTGetSizeOfSamples,                       Word, Word, Word)
KINEMO_CALL(  785, MediaSTGetChunkOffsetSize,                     Word, Word, Word)
KINEMO_CALL(  786, MediaSTMaxSamplesBetweenKeyFrames,             Word)
KINEMO_CALL(  787, MediaSTGetSampleReference,                     Word, Word, Word, Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALL(  788, MediaSTAddSampleReference,                     Word, Word, Word, Word, Word, Word, std::int16_t, Word)
KINEMO_CALL(  789, MediaSTAddSampleDescription,                   Word, Word, Word)         // description, &index, &index of the data reference
KINEMO_CALL(  790, MediaSTFindFirstKeySampleTime,                 Word, Word)
KINEMO_CALL(  791, MediaSTSampleTableGetSampleNum,                Word, std::int16_t, Word, Word, Word, Word)
KINEMO_CALL(  792, MediaSTSampleTableGetSampleInfo,               Word, std::int16_t, Word, Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALL(  793, MediaSTPutSampleTableAtom,                     Word, Word)
KINEMO_CALL(  794, MediaSTGetSampleTableAtom,                     Word, Word)
KINEMO_CALL(  795, MediaSTSampleTableGetChunkNum,                 Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, std::int16_t)
KINEMO_CALL(  796, MediaSTPrivateSampleTableGetSample,            Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALL(  797, MediaSTGetMinMaxOffsets,                       std::int16_t, Word, Word)
KINEMO_CALL(  798, MediaSTSampleNumToShadowSyncs,                 Word, std::int16_t, Word, Word, Word, Word)
KINEMO_CALL(  799, MediaSTSetSampleDescription,                   Word, Word)
KINEMO_CALL(  800, MediaSTGetSampleQuanta,                        Word, Word)               // time, &quanta
KINEMO_CALL(  801, MediaSTAddSampleReferencesS64,                 Word, std::int16_t, Word, Word, Word, Word, Word, Word)  // description, flags, &time, &its index or NULL, index of the first record, of the last one, *records, &added
KINEMO_CALL(  802, MediaSTGetSampleReferencesS64,                 Word, Word, Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALL(  803, MediaSTGetChunkDataHandler,                    Word, Word)               // chunk, &data handler
KINEMO_CALL(  804, MediaSTAddSampleReferences64,                  Word, Word, Word, Word)
KINEMO_CALL(  805, MediaSTAdjustSizeOfSamples,                    Word, Word, Word, Word)
KINEMO_CALL(  806, MediaSTSampleDescriptionB2N,                   Word)
KINEMO_CALL(  807, MediaSTSampleDescriptionN2B,                   Word)
KINEMO_CALL(  808, MediaSTGetSizeOfSamples64,                     Word, Word, Word)         // first sample, count, &size
KINEMO_CALL(  809, MediaSTGetChunkOffset64Size,                   Word, Word, Word)         // chunk, &offset (64 bits), &size (32 bits)
KINEMO_CALL(  810, MediaSTGetCachedMinMaxOffsets,                 Word, Word, Word)
KINEMO_CALL(  811, MediaSTSampleTableSync,                        Word, Word, Word)
KINEMO_CALL(  812, MediaSTGetKMListRootElement,                   Word)
KINEMO_CALL(  813, MediaSTGetSampleQuantaAdjustment,              Word, Word, Word)
KINEMO_CALL(  814, MediaSTDecodeTimeToSampleNum,                  Word, Word)               // *time, &STSampleInfo
KINEMO_CALL(  815, MediaSTSampleNumToDecodeTime,                  Word, Word)               // sample, &STSampleInfo
KINEMO_CALL(  816, MediaSTDisplayTimeToSampleNum,                 Word, Word, Word, Word)   // *time, &STSampleInfo, &time of the sample, &duration
KINEMO_CALL(  817, MediaSTSampleNumToDisplayTime,                 Word, Word, Word, Word)   // sample, &STSampleInfo, &time, &duration
KINEMO_CALL(  818, MediaSTSampleNumToNextDisplayTime,             Word, std::int16_t, Word, Word)  // sample, forward, &time, &next sample or 0
KINEMO_CALL(  819, MediaSTCopyMutableSampleTable,                 Word, Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALL(  820, MediaSTAddSampleTable,                         Word, std::int16_t, Word, Word, Word, Word, Word, Word)  // description, flags, &decode time, &its index or NULL, first entry, last entry, sample table, &added
KINEMO_CALL(  821, MediaSTPreflightAddSampleTable,                Word, Word, Word, Word)
KINEMO_CALL(  822, MediaSTGrout,                                  Word, Word)               // how much longer the last sample stays or 0, &changed
KINEMO_CALL(  823, MediaSTFindFirstKeySampleDecodeTime,           Word, Word)
KINEMO_CALL(  824, MediaSTGetTimeBoundaries,                      Word, Word, Word, Word)
KINEMO_CALL(  825, MediaSTGetTimeBoundariesExtendedInfo,          Word, Word, Word)
KINEMO_CALL(  826, MediaSTSampleNumToPartialSyncSamples,          Word, std::int16_t, Word, Word, Word)
KINEMO_CALL(  827, MediaSTNumPartialSyncSamples,                  Word)
KINEMO_CALL(  828, MediaSTCopyCachedSampleDataToBuffer,           Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALL(  829, MediaSTGetSampleFlags,                         Word, Word, Word)
KINEMO_CALL(  830, MediaSTFindFirstKeySampleDisplayTime,          Word, Word, Word)
KINEMO_CALL(  831, MediaSTDisplayTimeRangeToSampleNumRange,       Word, Word, Word, Word)   // *start, *duration, &first sample, &last sample
KINEMO_CALL(  832, MediaSTSampleNumRangeToDisplayTimeRange,       Word, Word, Word, Word, Word, Word, Word)  // first sample, count, &earliest time, &latest time, &end, &earliest sample, &latest sample
KINEMO_CALL(  833, MediaSTFindPreviousCopyBoundarySampleDecodeTime, Word, Word)             // *time, &time of the boundary
KINEMO_CALL(  834, MediaSTDisplayTimeRangeToCopyBoundaryDecodeTimeRange, Word, Word, Word, Word)  // *start, *duration, &decode start, &decode duration
KINEMO_CALL(  835, MediaSTFindPreviousCopyBoundarySampleDisplayTime, Word, Word)            // *time, &time of the boundary
KINEMO_CALL(  836, MediaSTSeal,                                   Word, Word)               // 0, &changed
KINEMO_CALL(  837, MediaSTCopyMetaData,                           Word)
KINEMO_CALL(  838, MediaSTSetMetaDataAssociation,                 Word, Word, Word, Word, Word, Word)
KINEMO_CALL(  839, MediaSTGetMetaDataAssociation,                 Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALL(  840, MediaSTGetMetaDataKeyAtIndex,                  Word, Word, Word, Word, Word)
KINEMO_CALL(  841, MediaSTGetSampleReusePolicy,                   Word, Word)
KINEMO_CALL(  842, MediaSTDisplayTimeRangeToContainedDisplayTimeRange, Word, Word, Word, Word, Word, Word, Word, Word)  // *start, *duration, *LoadedExtents, what is asked, *time or NULL, &loaded start, &loaded duration, &flags: 1 when the edits beside may be loaded too
KINEMO_CALL(  843, MediaSTSampleDescriptionValidate,              Word, Word, bool)
KINEMO_CALL(  844, MediaSTSampleDescriptionValidateAndRepair,     Word, bool)

// ---- Chunks in memory
KINEMO_CALL( 1025, MediaCCNewChunkCache)
KINEMO_CALL( 1026, MediaCCDisposeChunkCache)
KINEMO_CALL( 1027, MediaCCUseChunkCache,                  Word)
KINEMO_CALL( 1028, MediaCCIncreaseChunkCache,             Word)
KINEMO_CALL( 1029, MediaCCGetChunkCacheHandle,            Word, Word, Word)
KINEMO_CALL( 1030, MediaCCGetMasterChunkCacheHandle,      Word)
KINEMO_CALL( 1031, MediaCCSetChunkHeaderSize,             Word, Word, Word)
KINEMO_CALL( 1032, MediaCCUseDataComponent,               Word)
KINEMO_CALL( 1033, MediaCCLockNLoadChunks,                Word, Word)
KINEMO_CALL( 1034, MediaCCBlowChunks,                     Word, Word, std::int16_t, Word, Word)
KINEMO_CALL( 1035, MediaCCGetChunkDataH,                  Word, Word, Word, Word)
KINEMO_CALL( 1036, MediaCCPrefetchChunkDataH,             Word, Word, Word)
KINEMO_CALL( 1037, MediaCCEmptyChunkH,                    Word)
KINEMO_CALL( 1038, MediaCCPurgeChunkH,                    Word)
KINEMO_CALL( 1039, MediaCCBlowPurgeableChunks,            Word, Word, std::int16_t, Word, Word)
KINEMO_CALL( 1040, MediaCCUnlockChunkH,                   Word)
KINEMO_CALL( 1041, MediaCCReleaseAndForgetChunkH,         Word)
KINEMO_CALL( 1042, MediaCCOKtoUsePools,                   std::int16_t)
KINEMO_CALL( 1043, MediaCCReleaseChunkH,                  Word)
KINEMO_CALL( 1044, MediaCCEmptyChunkCachePool,            Word, Word)
KINEMO_CALL( 1045, MediaSetChunkManagementFlags,          Word, Word)
KINEMO_CALL( 1046, MediaGetChunkManagementFlags,          Word)
KINEMO_CALL( 1047, MediaSetPurgeableChunkMemoryAllowance, Word)
KINEMO_CALL( 1048, MediaGetPurgeableChunkMemoryAllowance, Word)
KINEMO_CALL( 1049, MediaEmptyAllPurgeableChunks)
