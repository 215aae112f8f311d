// Compression sessions: pixel buffers with times go in, compressed frames come out.
//
// A session is a core object. Its compressor may hold frames back, emit them in another order than they are
// shown in, and go over a film several times. Calls on one session are made one at a time.
#pragma once

#include "host/pixel_buffers.h"
#include "kinemo/compression_options.h"
#include "kinemo/encoded_frames.h"

// Receives the frames in the order in which they are decoded: (reference constant, session, 0, frame, NULL).
// An error is answered by the call that brought the frame out. The session may be released here.
using ICMEncodedFrameOutputCallback = OSErr (*)(Word refCon, ICMCompressionSessionRef session, OSErr error,
                                                ICMEncodedFrame frame, void* reserved);
struct ICMEncodedFrameOutputRecord {
  ICMEncodedFrameOutputCallback procedure;
  Word refCon;
  MRAllocatorRef frameDataAllocator;  // NULL: the default one
};

// Hears what becomes of a source frame: (reference constant, SourceTrackingFlags, that of the frame, NULL).
using ICMSourceTrackingCallback = void (*)(Word refCon, std::uint32_t flags, Word frameRefCon,
                                           void* reserved);
struct ICMSourceTrackingCallbackRecord {
  ICMSourceTrackingCallback procedure;
  Word refCon;
};
enum SourceTrackingFlags : std::uint32_t {
  sourceFrameIsReleased = 0x1,   // the last call for it
  sourceBufferIsReleased = 0x2,  // the session no longer holds the client's pixel buffer
  sourceFrameWasEncoded = 0x4,
  sourceFrameWasDropped = 0x8,
  sourceFrameWasMerged = 0x10,  // the encoded frame stands for several
  sourceFrameWasMoved = 0x20,   // the encoded frame has another display time
  sourceBufferWasCopied = 0x40,
};

// What a pass over the film is for. The other bits belong to the compressor.
enum PassModeFlags : std::uint32_t {
  passEmitsFrames = 0x1,
  passNeedsNoPixels = 0x2,  // frames may be given without a pixel buffer
  passReadsOnly = 0x4,      // the compressor only takes notes
};

extern "C" {

MRTypeID ICMCompressionSessionGetTypeID();
ICMCompressionSessionRef ICMCompressionSessionRetain(ICMCompressionSessionRef session);
// With the last hold the frames that are still inside go too, and nobody receives them.
void ICMCompressionSessionRelease(ICMCompressionSessionRef session);

// The options, and the attributes of the buffers that will come, may be NULL. noCodec: there is no compressor
// for the type.
OSErr ICMCompressionSessionCreate(MRAllocatorRef allocator, std::int32_t width, std::int32_t height,
                                  OSType codecType, TimeScale timeScale,
                                  ICMCompressionSessionOptionsRef options, MRDictionaryRef sourceAttributes,
                                  const ICMEncodedFrameOutputRecord* output,
                                  ICMCompressionSessionRef* session);

TimeScale ICMCompressionSessionGetTimeScale(ICMCompressionSessionRef session);
// Of the compressed frames; it stays the session's. Some compressors know it only after their first frame:
// paramErr until then.
OSErr ICMCompressionSessionGetImageDescription(ICMCompressionSessionRef session,
                                               ImageDescriptionHandle* description);
// Makes buffers that need not be copied. It stays the session's; NULL when there is none.
VIPixelBufferPoolRef ICMCompressionSessionGetPixelBufferPool(ICMCompressionSessionRef session);

// Properties of the class 'icse', for reading: 'idsc' ImageDescriptionHandle, 'batt' MRDictionaryRef, which
// the caller releases: the buffers that the compressor takes, 'pool' VIPixelBufferPoolRef, 'tscl' TimeScale.
OSErr ICMCompressionSessionGetPropertyInfo(ICMCompressionSessionRef session, OSType propertyClass,
                                           OSType property, OSType* type, std::uint32_t* size,
                                           std::uint32_t* flags);
OSErr ICMCompressionSessionGetProperty(ICMCompressionSessionRef session, OSType propertyClass,
                                       OSType property, std::uint32_t size, void* value,
                                       std::uint32_t* sizeUsed);
OSErr ICMCompressionSessionSetProperty(ICMCompressionSessionRef session, OSType propertyClass,
                                       OSType property, std::uint32_t size, const void* value);

// Compresses a frame, or hands it to the compressor, which may go on with it later. The flags say which of
// the two times count (displayTimeIsValid, displayDurationIsValid); options and tracking may be NULL. A
// buffer that the compressor cannot take is copied.
OSErr ICMCompressionSessionEncodeFrame(ICMCompressionSessionRef session, VIPixelBufferRef buffer,
                                       TimeValue64 displayTimeStamp, TimeValue64 displayDuration,
                                       std::uint32_t validTimeFlags,
                                       ICMCompressionFrameOptionsRef frameOptions,
                                       const ICMSourceTrackingCallbackRecord* tracking, Word frameRefCon);
// Brings out the frames that are still inside: all of them, or those up to a display time. The last one ends
// where the next one would begin. When that is 0, one that came without a duration lasts as long as the one
// before: who goes on recording afterwards and does not tell that time moves what follows by the difference.
OSErr ICMCompressionSessionCompleteFrames(ICMCompressionSessionRef session, bool completesAll,
                                          TimeValue64 completeUntil, TimeValue64 nextDisplayTimeStamp);

// --- Several passes over a film, for sessions with a storage ('imps' of the options):
//
//   begin a pass, encode all frames, complete them, end the pass; then let the compressor think, again and
//   again until it is done, and begin the pass that it asks for. The last one is a pass that emits frames.

bool ICMCompressionSessionSupportsMultiPassEncoding(ICMCompressionSessionRef session, std::uint32_t style,
                                                    std::uint32_t* firstPassModeFlags);
OSErr ICMCompressionSessionBeginPass(ICMCompressionSessionRef session, std::uint32_t passModeFlags,
                                     std::uint32_t flags);
OSErr ICMCompressionSessionEndPass(ICMCompressionSessionRef session);
OSErr ICMCompressionSessionProcessBetweenPasses(ICMCompressionSessionRef session, std::uint32_t flags,
                                                bool* isDone, std::uint32_t* nextPassModeFlags);

// Makes the session useless: what is inside is completed, and nobody receives it.
void ICMCompressionSessionSmash(ICMCompressionSessionRef session);

}  // extern "C"
