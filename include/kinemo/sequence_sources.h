// Further inputs of decompression sequences, memory that codecs lend, and the fields of interlaced frames.
#pragma once

#include "kinemo/image_sequences.h"

#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 2)
#endif

// An input beside the frames, for codecs that put several images together. This much of it codecs read.
struct ImageSequenceDataSource {
  std::int32_t recordSize;
  ImageSequenceDataSource* next;
  ICMSequence sequence;
  ImageSequenceDataSource* identifier;  // the record itself
  OSType type;
  std::int32_t inputNumber;
  const void* data;                    // NULL before the client has set it
  ImageDescriptionHandle description;  // of the data
  std::int32_t changeSeed;             // changes with the data
  // Gives the data another form, see ICMConvertDataFormat.
  ICMConvertDataFormatUPP convert;
  Word convertRefCon;
  std::int32_t dataSize;
  struct ImageDataQueue* queue;  // in place of `data`
  const void* clientData;
  std::int32_t clientDataSize;
  ImageDescriptionHandle clientDescription;
  std::int32_t descriptionSeed;
};

// Buffers that a source takes its data from, one after the other.
struct ImageDataBuffer {
  ImageDataBuffer* next;
  std::int32_t useCount;  // above 0 while somebody reads it
  void* data;
  std::int32_t dataSize;
};
struct ImageDataQueue {
  ImageDataBuffer* first;
};

#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
static_assert(sizeof(ImageSequenceDataSource) == 68);
#endif

using ImageFieldSequence = struct ImageFieldSequenceRecord*;

extern "C" {

// --- Data sources. They end with their sequence at the latest.

// The description and the data stay the caller's and must live as long as they are used. The procedure, which
// may be NULL, is tried first when a codec wants the data in another form.
OSErr CDSequenceNewDataSource(ICMSequence sequence, ImageSequenceDataSource** source, OSType type,
                              std::int32_t inputNumber, ImageDescriptionHandle description,
                              ICMConvertDataFormatUPP convert, Word refCon);
OSErr CDSequenceDisposeDataSource(ImageSequenceDataSource* source);
// NULL when there is none of this type and number.
OSErr CDSequenceGetDataSource(ICMSequence sequence, ImageSequenceDataSource** source, OSType type,
                              std::int32_t inputNumber);
OSErr CDSequenceSetSourceData(ImageSequenceDataSource* source, const void* data, std::int32_t dataSize);
// The bytes are others now, in the same place.
OSErr CDSequenceChangedSourceData(ImageSequenceDataSource* source);
// NULL: direct data again. Waits until nobody reads the old buffers.
OSErr CDSequenceSetSourceDataQueue(ImageSequenceDataSource* source, ImageDataQueue* queue);

// --- Memory in which a codec wants its data to lie. unimplementedEntry when it has none to give.

// The procedure, which hears (memory, reference constant) when the codec takes it back, is required.
OSErr CDSequenceNewMemory(ICMSequence sequence, void** memory, std::int32_t size, std::uint32_t use,
                          ICMMemoryDisposedUPP memoryGone, Word refCon);
OSErr CDSequenceDisposeMemory(ICMSequence sequence, void* memory);

// --- The fields of interlaced frames, which a compressor of the output's type takes apart and puts together.

// The descriptions are copied; the second input may be NULL.
OSErr ImageFieldSequenceBegin(ImageFieldSequence* fields, ImageDescriptionHandle first,
                              ImageDescriptionHandle second, ImageDescriptionHandle output);
// The low four bits of the flags choose fields of the first input, the next four those of the second.
OSErr ImageFieldSequenceExtractCombine(ImageFieldSequence fields, std::uint32_t flags, const void* first,
                                       std::int32_t firstSize, const void* second, std::int32_t secondSize,
                                       void* output, std::int32_t* outputSize);
OSErr ImageFieldSequenceEnd(ImageFieldSequence fields);

}  // extern "C"
