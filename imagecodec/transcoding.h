// Transcoders: turning compressed images of one type into another, for which there is a decompressor.
#pragma once

#include "kinemo/image_descriptions.h"

using ImageTranscodeSequence = struct ImageTranscodeSequenceRecord*;

// Finds a transcoder; type 0 stands for any target. `to` receives a new description of the result. NULL in
// both and noHandlerFound when there is none.
OSErr ImageTranscodeSequenceBegin(ImageTranscodeSequence* sequence, ImageDescriptionHandle from,
                                  OSType toType, ImageDescriptionHandle* to, const void* data,
                                  std::int32_t dataSize);
OSErr ImageTranscodeSequenceEnd(ImageTranscodeSequence sequence);

// The new data stays the transcoder's until it is given back.
OSErr ImageTranscodeFrame(ImageTranscodeSequence sequence, const void* data, std::int32_t dataSize,
                          void** newData, std::int32_t* newSize);
OSErr ImageTranscodeDisposeFrameData(ImageTranscodeSequence sequence, void* newData);
