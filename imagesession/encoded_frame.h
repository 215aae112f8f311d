// A compressed frame with its times.
#pragma once

#include "kinemo/image_descriptions.h"
#include "kinemo/types.h"

extern "C" {

// The description stays the session's.
OSErr ICMEncodedFrameGetImageDescription(ICMEncodedFrame frame, ImageDescriptionHandle* description);
std::uint8_t* ICMEncodedFrameGetDataPtr(ICMEncodedFrame frame);
std::int32_t ICMEncodedFrameGetDataSize(ICMEncodedFrame frame);
std::int64_t ICMEncodedFrameGetDecodeDuration(ICMEncodedFrame frame);
std::int64_t ICMEncodedFrameGetDisplayOffset(ICMEncodedFrame frame);
std::uint32_t ICMEncodedFrameGetMediaSampleFlags(ICMEncodedFrame frame);

}  // extern "C"
