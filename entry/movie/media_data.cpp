/*
 * Gives access to where a media's bytes live: its data references, data handlers, sizes and
 * chunks. Calls pass through enter to the _priv functions, with an OSErr as the usual result and
 * values written through pointers. Data references and their handlers are addressed by a 16-bit
 * index, chunks and samples by 64-bit numbers. For chunk lookups, KMSampleNumToChunkNum yields the
 * chunk number that KMGetMediaChunkInfo and KMGetMediaChunkDataHandler take.
 */
#include "kinemo/media_data.h"

#include "entry/enter.h"
#include "movie/media_data.h"

OSErr GetMediaDataRefCount(Media media, std::int16_t* count) {
  return enter(GetMediaDataRefCount_priv, media, count);
}
OSErr GetMediaDataRef(Media media, std::int16_t index, Handle* dataRef, OSType* type,
                      std::uint32_t* attributes) {
  return enter(GetMediaDataRef_priv, media, index, dataRef, type, attributes);
}
// index is a pointer here and a plain value in the other data reference calls, so the slot can be
// reported back to the caller for later use.
OSErr AddMediaDataRef(Media media, std::int16_t* index, Handle dataRef, OSType type) {
  return enter(AddMediaDataRef_priv, media, index, dataRef, type);
}
OSErr SetMediaDataRef(Media media, std::int16_t index, Handle dataRef, OSType type) {
  return enter(SetMediaDataRef_priv, media, index, dataRef, type);
}
OSErr SetMediaDataRefAttributes(Media media, std::int16_t index, std::uint32_t attributes) {
  return enter(SetMediaDataRefAttributes_priv, media, index, attributes);
}
OSErr SetMediaDefaultDataRefIndex(Media media, std::int16_t index) {
  return enter(SetMediaDefaultDataRefIndex_priv, media, index);
}
// Pair with EndMediaEdits on the same media, and check both results, as each call reports its own
// error.
OSErr BeginMediaEdits(Media media) { return enter(BeginMediaEdits_priv, media); }
OSErr EndMediaEdits(Media media) { return enter(EndMediaEdits_priv, media); }
ComponentInstance GetMediaDataHandler(Media media, std::int16_t index) {
  return enter(GetMediaDataHandler_priv, media, index);
}
// Takes a Component, while GetMediaDataHandler returns a ComponentInstance, so the getter's result
// is not what belongs here.
OSErr SetMediaDataHandler(Media media, std::int16_t index, Component component) {
  return enter(SetMediaDataHandler_priv, media, index, component);
}
OSErr GetMediaDataHandlerDescription(Media media, std::int16_t index, OSType* type, Str255 name,
                                     OSType* manufacturer) {
  return enter(GetMediaDataHandlerDescription_priv, media, index, type, name, manufacturer);
}
// The signed 32-bit result stops at 2147483647, so a range holding 3000000000 bytes needs
// GetMediaDataSize64.
std::int32_t GetMediaDataSize(Media media, TimeValue start, TimeValue duration) {
  return enter(GetMediaDataSize_priv, media, start, duration);
}
OSErr GetMediaDataSize64(Media media, TimeValue start, TimeValue duration, std::int64_t* size) {
  return enter(GetMediaDataSize64_priv, media, start, duration, size);
}
// Widens the start and duration as well as the size; GetMediaDataSize64 widens only the size.
OSErr GetMediaDataSizeTime64(Media media, TimeValue64 start, TimeValue64 duration, std::int64_t* size) {
  return enter(GetMediaDataSizeTime64_priv, media, start, duration, size);
}
// The range is given by value and comes back through the last two pointers, so read totalSize
// together with that reported range.
OSErr KMGetMediaSampleSizes(Media media, std::int64_t firstSample, std::int64_t sampleCount,
                            std::int64_t* totalSize, bool* flag, std::int64_t* firstSampleOut,
                            std::int64_t* sampleCountOut) {
  return enter(KMGetMediaSampleSizes_priv, media, firstSample, sampleCount, totalSize, flag, firstSampleOut,
               sampleCountOut);
}
std::int32_t KMGetMediaChunkCount(Media media) { return enter(KMGetMediaChunkCount_priv, media); }
OSErr KMSampleNumToChunkNum(Media media, std::int64_t sampleNum, std::int64_t* chunkNum,
                            std::int64_t* firstSampleInChunk, std::int64_t* samplesInChunk) {
  return enter(KMSampleNumToChunkNum_priv, media, sampleNum, chunkNum, firstSampleInChunk, samplesInChunk);
}
OSErr KMGetMediaChunkInfo(Media media, std::int64_t chunkNum, std::int64_t* firstSample,
                          std::int64_t* sampleCount, std::int32_t* descriptionIndex, std::int64_t* dataOffset,
                          std::int64_t* dataSize) {
  return enter(KMGetMediaChunkInfo_priv, media, chunkNum, firstSample, sampleCount, descriptionIndex,
               dataOffset, dataSize);
}
OSErr KMGetMediaChunkDataHandler(Media media, std::int64_t chunkNum, ComponentInstance* dataHandler, Word a,
                                 Word b) {
  return enter(KMGetMediaChunkDataHandler_priv, media, chunkNum, dataHandler, a, b);
}
OSErr SetMediaPreferredChunkSize(Media media, std::int32_t size) {
  return enter(SetMediaPreferredChunkSize_priv, media, size);
}
OSErr GetMediaPreferredChunkSize(Media media, std::int32_t* size) {
  return enter(GetMediaPreferredChunkSize_priv, media, size);
}
