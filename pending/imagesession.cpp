/*
 * Describes every encoded frame as empty: no data, size 0, zero times and no flags. Only the image
 * description call reports an error, and it leaves its output unwritten.
 */
#include "host/errors.h"
#include "imagesession/encoded_frame.h"

// No session has made a frame yet.
OSErr ICMEncodedFrameGetImageDescription(ICMEncodedFrame, ImageDescriptionHandle*) { return paramErr; }
std::uint8_t* ICMEncodedFrameGetDataPtr(ICMEncodedFrame) { return nullptr; }
std::int32_t ICMEncodedFrameGetDataSize(ICMEncodedFrame) { return 0; }
std::int64_t ICMEncodedFrameGetDecodeDuration(ICMEncodedFrame) { return 0; }
std::int64_t ICMEncodedFrameGetDisplayOffset(ICMEncodedFrame) { return 0; }
std::uint32_t ICMEncodedFrameGetMediaSampleFlags(ICMEncodedFrame) { return 0; }
