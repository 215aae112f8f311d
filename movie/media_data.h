// The data of media inside the library. The calls are described in kinemo/media_data.h.
#pragma once

#include "kinemo/media_data.h"
#include "kinemo/types.h"

OSErr GetMediaDataRefCount_priv(Media media, std::int16_t* count);
OSErr GetMediaDataRef_priv(Media media, std::int16_t index, Handle* dataRef, OSType* type,
                           std::uint32_t* attributes);
OSErr AddMediaDataRef_priv(Media media, std::int16_t* index, Handle dataRef, OSType type);
OSErr SetMediaDataRef_priv(Media media, std::int16_t index, Handle dataRef, OSType type);
OSErr SetMediaDataRefAttributes_priv(Media media, std::int16_t index, std::uint32_t attributes);
OSErr SetMediaDefaultDataRefIndex_priv(Media media, std::int16_t index);

OSErr BeginMediaEdits_priv(Media media);
OSErr EndMediaEdits_priv(Media media);

ComponentInstance GetMediaDataHandler_priv(Media media, std::int16_t index);
OSErr SetMediaDataHandler_priv(Media media, std::int16_t index, Component component);
OSErr GetMediaDataHandlerDescription_priv(Media media, std::int16_t index, OSType* type, Str255 name,
                                          OSType* manufacturer);

std::int32_t GetMediaDataSize_priv(Media media, TimeValue start, TimeValue duration);
OSErr GetMediaDataSize64_priv(Media media, TimeValue start, TimeValue duration, std::int64_t* size);
OSErr GetMediaDataSizeTime64_priv(Media media, TimeValue64 start, TimeValue64 duration, std::int64_t* size);
OSErr KMGetMediaSampleSizes_priv(Media media, std::int64_t firstSample, std::int64_t sampleCount,
                                 std::int64_t* totalSize, bool* flag, std::int64_t* firstSampleOut,
                                 std::int64_t* sampleCountOut);

std::int32_t KMGetMediaChunkCount_priv(Media media);
OSErr KMSampleNumToChunkNum_priv(Media media, std::int64_t sampleNum, std::int64_t* chunkNum,
                                 std::int64_t* firstSampleInChunk, std::int64_t* samplesInChunk);
OSErr KMGetMediaChunkInfo_priv(Media media, std::int64_t chunkNum, std::int64_t* firstSample,
                               std::int64_t* sampleCount, std::int32_t* descriptionIndex,
                               std::int64_t* dataOffset, std::int64_t* dataSize);
OSErr KMGetMediaChunkDataHandler_priv(Media media, std::int64_t chunkNum, ComponentInstance* dataHandler,
                                      Word reserved1, Word reserved2);
OSErr SetMediaPreferredChunkSize_priv(Media media, std::int32_t size);
OSErr GetMediaPreferredChunkSize_priv(Media media, std::int32_t* size);
