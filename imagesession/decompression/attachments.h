// What the buffers of decoded frames say of their pictures. A buffer that the decompressor has filled gets
// the colours and the shape of the image. Where its picture has to go into another one, that first gets what
// the client has said of its buffers, then the picture, and then what follows from both.
#pragma once

#include "host/pixel_buffers.h"
#include "imagesession/session_destination.h"

// How the client wants pictures to be fitted into its buffers; 'deco' when it does not say it.
OSType scalingModeIn(MRDictionaryRef wishes);
// Whether pictures come in their own size first, since the shape of their pixels counts.
constexpr bool keepsShape(OSType scalingMode) {
  return scalingMode == 'lett' || scalingMode == 'trim' || scalingMode == 'sc2c';
}

void describeDecoded(VIPixelBufferRef buffer, const SessionFrame& frame);

void describeAsWanted(VIPixelBufferRef buffer, MRDictionaryRef wishes);
// After a transfer from one to the other.
void describeConverted(VIPixelBufferRef decoded, VIPixelBufferRef converted, const SessionFrame& frame,
                       OSType scalingMode, MRDictionaryRef wishes);
