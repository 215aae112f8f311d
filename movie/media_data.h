// The data of media inside the library. The calls are described in kinemo/media_data.h.
#pragma once

#include "kinemo/media_data.h"
#include "kinemo/types.h"

// Declares the library's own calls on a media's data references, their data handlers, edits, data
// sizes and chunks. References and handlers are addressed by a 16-bit index, chunks and samples by
// 64-bit numbers. Calls marked nodiscard answer an error that has to be looked at and hand their
// results back through pointers; the others return the value itself, with no error beside it.
[[nodiscard]] OSErr GetMediaDataRefCount_priv(Media media, std::int16_t* count);
[[nodiscard]] OSErr GetMediaDataRef_priv(Media media, std::int16_t index, Handle* dataRef, OSType* type,
                                         std::uint32_t* attributes);
// The index goes by address here, but by value where the caller names a reference.
[[nodiscard]] OSErr AddMediaDataRef_priv(Media media, std::int16_t* index, Handle dataRef, OSType type);
[[nodiscard]] OSErr SetMediaDataRef_priv(Media media, std::int16_t index, Handle dataRef, OSType type);
[[nodiscard]] OSErr SetMediaDataRefAttributes_priv(Media media, std::int16_t index, std::uint32_t attributes);
[[nodiscard]] OSErr SetMediaDefaultDataRefIndex_priv(Media media, std::int16_t index);

// No token passes from Begin to End: both are given just the media.
[[nodiscard]] OSErr BeginMediaEdits_priv(Media media);
[[nodiscard]] OSErr EndMediaEdits_priv(Media media);

ComponentInstance GetMediaDataHandler_priv(Media media, std::int16_t index);
[[nodiscard]] OSErr SetMediaDataHandler_priv(Media media, std::int16_t index, Component component);
[[nodiscard]] OSErr GetMediaDataHandlerDescription_priv(Media media, std::int16_t index, OSType* type,
                                                        Str255 name, OSType* manufacturer);

// The result ends at 2147483647, so a size of 3000000000 bytes needs one of the 64-bit calls.
std::int32_t GetMediaDataSize_priv(Media media, TimeValue start, TimeValue duration);
[[nodiscard]] OSErr GetMediaDataSize64_priv(Media media, TimeValue start, TimeValue duration,
                                            std::int64_t* size);
// Here the times are 64-bit as well; the call above widens only the size.
[[nodiscard]] OSErr GetMediaDataSizeTime64_priv(Media media, TimeValue64 start, TimeValue64 duration,
                                                std::int64_t* size);
// The range asked for goes in by value, and a range comes back in two parameters of its own.
[[nodiscard]] OSErr KMGetMediaSampleSizes_priv(Media media, std::int64_t firstSample,
                                               std::int64_t sampleCount, std::int64_t* totalSize, bool* flag,
                                               std::int64_t* firstSampleOut, std::int64_t* sampleCountOut);

// The count is 32-bit, although the chunk numbers below are 64-bit.
std::int32_t KMGetMediaChunkCount_priv(Media media);
[[nodiscard]] OSErr KMSampleNumToChunkNum_priv(Media media, std::int64_t sampleNum, std::int64_t* chunkNum,
                                               std::int64_t* firstSampleInChunk,
                                               std::int64_t* samplesInChunk);
[[nodiscard]] OSErr KMGetMediaChunkInfo_priv(Media media, std::int64_t chunkNum, std::int64_t* firstSample,
                                             std::int64_t* sampleCount, std::int32_t* descriptionIndex,
                                             std::int64_t* dataOffset, std::int64_t* dataSize);
[[nodiscard]] OSErr KMGetMediaChunkDataHandler_priv(Media media, std::int64_t chunkNum,
                                                    ComponentInstance* dataHandler, Word reserved1,
                                                    Word reserved2);
[[nodiscard]] OSErr SetMediaPreferredChunkSize_priv(Media media, std::int32_t size);
[[nodiscard]] OSErr GetMediaPreferredChunkSize_priv(Media media, std::int32_t* size);
