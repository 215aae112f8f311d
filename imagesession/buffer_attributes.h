// Wishes for pixel buffers, and how sessions complete and compare them.
#pragma once

#include "host/pixel_buffers.h"

// The names under which sessions exchange scaling modes: NULL or 0 for one that has none.
MRStringRef icmScalingModeToString(OSType mode);
OSType icmStringToScalingMode(MRStringRef name);

// Whether there are worlds and pixel buffers of a format. 'glop' stands for buffers of the graphics
// processor.
bool icmAndVistrelBothKnowPixelFormat(OSType format);

bool icmIsPixelFormatCompatibleWithAttributes(MRNumberRef format, MRDictionaryRef attributes);
// Those formats of a number or an array that the attributes allow; NULL for none.
[[nodiscard]] OSErr icmCopyCompatiblePixelFormatList(MRAllocatorRef allocator, MRTypeRef formats,
                                                     MRDictionaryRef attributes, MRTypeRef* compatible);

// A first aperture that is not complete matches every other.
bool icmCleanAperturesMatch(MRDictionaryRef first, MRDictionaryRef second);
// Whether the aperture is just all of the buffer.
bool icmPixelBufferWidthAndHeightMatchCleanAperture(VIPixelBufferRef buffer, MRDictionaryRef aperture);
void icmExtractPixelAspectRatio(MRDictionaryRef ratio, double* horizontal, double* vertical);
