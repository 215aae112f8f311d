// What a frame-based compressor works with: source frames come in with ImageCodecEncodeFrame, encoded frames
// go out.
//
// ImageCodecPrepareToCompressFrames comes first. The session and its description are there as long as the
// compressor is open; the options may be NULL, and who wants to read them later retains them. The compressor
// completes the description. It answers a new dictionary with the pixel buffers that it takes
// (host/pixel_buffers.h), or NULL for any. For several passes it needs ImageCodecBeginPass,
// ImageCodecEndPass and ImageCodecProcessBetweenPasses as well.
//
// A compressor that keeps a source frame after that call retains it. In the end it emits or drops each one,
// at the latest when ImageCodecCompleteFrame asks for it.
#pragma once

#include "kinemo/compression_sessions.h"

using ICMCompressorSourceFrameRef = struct ICMCompressorSourceFrame*;

// The session as its compressor knows it, from ImageCodecPrepareToCompressFrames on until it is closed, or
// while it keeps a source frame.
struct ICMCompressorSession {
  ICMCompressionSessionRef session;
};
using ICMCompressorSessionRef = ICMCompressorSession*;

extern "C" {

MRTypeID ICMCompressorSourceFrameGetTypeID();
ICMCompressorSourceFrameRef ICMCompressorSourceFrameRetain(ICMCompressorSourceFrameRef frame);
void ICMCompressorSourceFrameRelease(ICMCompressorSourceFrameRef frame);

// The buffer stays the frame's. NULL when it has none (any more).
VIPixelBufferRef ICMCompressorSourceFrameGetPixelBuffer(ICMCompressorSourceFrameRef frame);
// Lets go of the buffer early.
OSErr ICMCompressorSourceFrameDetachPixelBuffer(ICMCompressorSourceFrameRef frame);
std::uint32_t ICMCompressorSourceFrameGetDisplayNumber(ICMCompressorSourceFrameRef frame);  // from 1
// Each address may be NULL.
OSErr ICMCompressorSourceFrameGetDisplayTimeStampAndDuration(ICMCompressorSourceFrameRef frame,
                                                             TimeValue64* displayTimeStamp,
                                                             TimeValue64* displayDuration,
                                                             TimeScale* timeScale,
                                                             std::uint32_t* validTimeFlags);
ICMCompressionFrameOptionsRef ICMCompressorSourceFrameGetFrameOptions(ICMCompressorSourceFrameRef frame);

// A frame for the result, with a buffer of this size and the times of the source frame. The compressor fills
// it, emits it and releases it.
OSErr ICMEncodedFrameCreateMutable(ICMCompressorSessionRef session, ICMCompressorSourceFrameRef source,
                                   std::uint32_t bufferSize, ICMEncodedFrame* frame);

// Frames are emitted in the order in which they are decoded. Without a decode time a frame takes that of the
// oldest source frame that has not come out yet. Usually there is one source frame; the answer is the
// client's.
OSErr ICMCompressorSessionEmitEncodedFrame(ICMCompressorSessionRef session, ICMEncodedFrame frame,
                                           std::int32_t sourceCount,
                                           ICMCompressorSourceFrameRef const* sources);
// Nothing comes out for this one.
OSErr ICMCompressorSessionDropFrame(ICMCompressorSessionRef session, ICMCompressorSourceFrameRef source);

}  // extern "C"
