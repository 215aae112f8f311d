// Image transcoders: they turn compressed images of a type that nobody decompresses into another type. Image
// sequences use them by themselves.
#pragma once

#include "kinemo/image_descriptions.h"

using ImageTranscodeSequence = struct ImageTranscodeSequenceRecord*;

extern "C" {

// Finds a transcoder from the description's type to another; 0 for any that can be decompressed. `newOne`
// receives the description of the result, which the caller disposes of. `data`, which may be NULL, is that of
// the first frame. noHandlerFound: there is no such transcoder; both results are NULL after any error.
OSErr ImageTranscodeSequenceBegin(ImageTranscodeSequence* sequence, ImageDescriptionHandle description,
                                  OSType newType, ImageDescriptionHandle* newOne, const void* data,
                                  std::int32_t dataSize);
OSErr ImageTranscodeSequenceEnd(ImageTranscodeSequence sequence);

// The new data is the transcoder's until it is given back.
OSErr ImageTranscodeFrame(ImageTranscodeSequence sequence, const void* data, std::int32_t dataSize,
                          void** newData, std::int32_t* newSize);
OSErr ImageTranscodeDisposeFrameData(ImageTranscodeSequence sequence, void* newData);

}  // extern "C"
