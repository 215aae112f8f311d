// Compression sessions that other parts of the library run.
#pragma once

#include "kinemo/compression_sessions.h"
#include "kinemo/image_sequences.h"

// ICMCompressionSessionEncodeFrame, which can also copy a buffer that the compressor could keep.
[[nodiscard]] OSErr icmCompressionSessionEncodeFrameInternal(
    ICMCompressionSessionRef session, VIPixelBufferRef buffer, TimeValue64 displayTimeStamp,
    TimeValue64 displayDuration, std::uint32_t validTimeFlags, ICMCompressionFrameOptionsRef frameOptions,
    const ICMSourceTrackingCallbackRecord* tracking, Word frameRefCon, bool copiesAlways);

// Where a frame of a compression sequence goes: the reference constant of such a frame is the address of
// this.
struct EncodedFrameTransfer {
  void* data;  // the client's buffer
  std::int32_t bufferSize;
  std::int32_t dataSize;
  std::uint8_t similarity;       // as sequences count it: 0 for a key frame
  OSErr error;                   // paramErr until the frame is there
  ICMFlushProcRecord flushProc;  // empties the buffer for a frame that is larger
};
// The output procedure for them. Its reference constant is the sequence's description, which becomes that of
// the frames.
[[nodiscard]] OSErr icmCopyEncodedFrameToClientBuffer(Word description, ICMCompressionSessionRef session,
                                                      OSErr error, ICMEncodedFrame frame, void* reserved);
