// Image sequences: runs of frames that share one image description.
//
// A decompression sequence draws compressed frames into a port, each at the same place. A compression
// sequence turns the pixels of one frame after the other into data and keeps the description of the result.
// Both end with CDSequenceEnd. Every call answers paramErr for a sequence that is not there, or that has
// ended.
#pragma once

#include "host/grevel/devices.h"
#include "host/grevel/ports.h"
#include "host/matrix.h"
#include "kinemo/codecs.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/types.h"

#if __SIZEOF_POINTER__ == 4
#pragma pack(push, 2)
#endif

// Hears that a frame is done: (error, CompletionFlags, reference constant). A codec may call it on a thread
// of its own.
struct ICMCompletionProcRecord {
  ICMCompletionUPP procedure;
  Word refCon;
};
enum CompletionFlags : std::int16_t {
  sourceIsDone = 0x1,       // the frame's data may be changed
  destinationIsDone = 0x2,  // the pixels are there
  keepsCursorShield = 0x4,
  comesFromStage = 0x8,  // of a sequence that another one made
  unlocksScreen = 0x10,
  frameIsNotShown = 0x20,
  frameWasDropped = 0x40,
  completesAtOnce = 0x100,  // not a frame that waits for its time
  frameWasDecoded = 0x400,
  frameIsLeftOut = 0x1000,  // it was not to be displayed
};
// In place of such a record: let the codec go on by itself, and tell nobody.
inline const auto completeSilently = Word(-1).to<ICMCompletionProcRecord*>();

// Loads more of a frame's data into its buffer: (address of the reading position, bytes needed, reference
// constant). It sees to it that so many bytes can be read there, and may move the position for that. Nobody
// needs more than the buffer holds, which must be 4096 bytes at least. With NULL for the address it goes on
// by so many bytes, or back; (NULL, 0) begins the frame anew. An answer other than 0 ends the frame.
struct ICMDataProcRecord {
  ICMDataUPP procedure;
  Word refCon;
};

// Takes compressed data out of its buffer: (data, size, reference constant). An answer other than 0 ends the
// frame. With (NULL, 0) it is asked to forget what it has of the frame, which comes again as a key frame; after an
// answer other than 0 the frame stays as it is.
struct ICMFlushProcRecord {
  ICMFlushUPP procedure;
  Word refCon;
};

// When a frame is to be shown, and for how long. Only the first `recordSize` bytes count.
struct ICMFrameTimeRecord {
  wide value;
  TimeScale scale;
  TimeBase base;  // NULL: at once
  std::int32_t duration;
  Fixed rate;
  std::int32_t recordSize;
  std::int32_t frameNumber;  // 0: not known
  std::uint32_t flags;       // FrameTimeFlags
  wide virtualStartTime;     // before edits and rates moved it
  std::int32_t virtualDuration;
  wide decodeTime;
};
enum FrameTimeFlags : std::uint32_t {
  frameHasVirtualTime = 0x1,
  frameIsShownByHand = 0x4,  // when the sequence's own clock says so, see SetDSequenceNonScheduledDisplayTime
  frameHasDecodeTime = 0x8,
  frameIsDecodedNow = 0x10,    // its data does not wait for the frames before it
  frameIsNotDisplayed = 0x20,  // only frames after it need it
  frameHasOwnClock = 0x400,
};

#if __SIZEOF_POINTER__ == 4
#pragma pack(pop)
static_assert(sizeof(ICMFrameTimeRecord) == 56);
#endif

// How one frame is treated. The next frame of a compression builds on the last one that had frameBecomesPrevious or
// compressedFrameBecomesPrevious. One with neither is a trial: it has to be left out of the film, or what comes after
// it looks wrong.
enum FrameFlags : std::uint16_t {
  frameBecomesPrevious = 0x4,             // compression: the next one may build on it
  frameUsesImageBuffer = 0x1,             // it is put together before it is shown
  frameUpdatesNoScreen = 0x8,             // decompress it, and show nothing yet
  frameMayEndOtherwise = 0x20,            // with frameKeepsCodecs: the last codec may be another one
  compressedFrameBecomesPrevious = 0x40,  // ... as whoever reads it will see it
  frameIsKeyFrame = 0x80,                 // compression: it must stand for itself
  frameOnlyUpdatesScreen = 0x100,         // show again what was decompressed
  frameIsAsynchronous = 0x200,            // compression
  frameIsDifference = 0x200,              // decompression: it builds on the one before, as films say of it
  frameKeepsCodecs = 0x400,  // decompression: cannotShowAgain if other codecs or buffers would be needed
  // Decompression: later frames build on it, and nobody sees its picture. The codec may leave out making that.
  frameOnlyLeadsOn = 0x1000,
  frameReportsAtOnce = 0x8000,  // its progress is told from the first moment, not only when it takes long
};
// What is answered of a frame.
enum FrameAnswers : std::uint16_t {
  frameIsNotPlain = 0x2000,  // mixed with what was there, or shown by the codec itself
  frameMadeImageBuffer = 0x4000,
  frameHasSeveralCodecs = 0x8000,
};

extern "C" {

// --- Decompression

// Begins to draw images like this one into a port; NULL for the current one. `source` is the part of each
// image that is drawn, NULL for all, and goes through the matrix. The mask, NULL for none, is in the port's
// coordinates and stays the caller's: it must live as long as the sequence, or until there is another one.
// `codec` is a decompressor or one of the values of kinemo/codecs.h. noCodec: nobody can read such images;
// the sequence is NULL after any error.
OSErr DecompressSequenceBegin(ICMSequence* sequence, ImageDescriptionHandle description, CGrafPtr port,
                              GDHandle device, const Rect* source, const MatrixRecord* matrix,
                              std::int16_t mode, RgnHandle mask, std::uint16_t flags, std::uint32_t accuracy,
                              Component codec);
// The same with the first frame's data, which some codecs look at.
OSErr DecompressSequenceBeginS(ICMSequence* sequence, ImageDescriptionHandle description, const void* data,
                               std::int32_t dataSize, CGrafPtr port, GDHandle device, const Rect* source,
                               const MatrixRecord* matrix, std::int16_t mode, RgnHandle mask,
                               std::uint16_t flags, std::uint32_t accuracy, Component codec);

// Decompresses one frame. With a completion record the codec may still be at work afterwards; without one
// everything is done. `outFlags`, which may be NULL, receives FrameAnswers.
OSErr DecompressSequenceFrame(ICMSequence sequence, const void* data, std::uint16_t flags,
                              std::uint16_t* outFlags, ICMCompletionProcRecord* completion);
OSErr DecompressSequenceFrameS(ICMSequence sequence, const void* data, std::int32_t dataSize,
                               std::uint16_t flags, std::uint16_t* outFlags,
                               ICMCompletionProcRecord* completion);
// The frame is shown when its time comes; frameNotScheduled when the codec cannot wait for that.
OSErr DecompressSequenceFrameWhen(ICMSequence sequence, const void* data, std::int32_t dataSize,
                                  std::uint16_t flags, std::uint16_t* outFlags,
                                  ICMCompletionProcRecord* completion, const ICMFrameTimeRecord* time);

// --- Compression

// Begins to compress pixel maps like this one. `description`, an empty or other handle of the caller's,
// becomes the description of the result. `previous`, which may be NULL, is the frame that came before. A
// depth of 0 is that of the source. With a temporal quality frames may build on each other, and every
// `keyFrameRate`th one stands for itself, with 0 each of them. noCodec: there is no compressor for the type,
// or none that lets frames build on others; then ask for a temporal quality of 0.
// With a depth of up to 8 the whole film has the colours of `colors`, or of the first frame: what changes
// its colours needs a table that has them all, or a depth of 16 or more.
OSErr CompressSequenceBegin(ICMSequence* sequence, PixMapHandle source, PixMapHandle previous,
                            const Rect* sourceRect, const Rect* previousRect, std::int16_t depth,
                            OSType codecType, Component codec, std::uint32_t spatialQuality,
                            std::uint32_t temporalQuality, std::int32_t keyFrameRate, CTabHandle colors,
                            std::uint16_t flags, ImageDescriptionHandle description);
// Compresses one frame, which has the size of the first one, into the caller's buffer. Only on one that was compressed
// with frameBecomesPrevious can the next one build. The similarity to the frame before is 0 for a frame that stands for itself, up to 255 for one that is the same; its address may be
// NULL.
OSErr CompressSequenceFrame(ICMSequence sequence, PixMapHandle source, const Rect* sourceRect,
                            std::uint16_t flags, void* data, std::int32_t* dataSize, std::uint8_t* similarity,
                            ICMCompletionProcRecord* completion);

// --- Both

// Above 0 while a codec is still at work on a frame, below 0 for an error.
std::int32_t CDSequenceBusy(ICMSequence sequence);
// Drops the frames that still wait for their time.
ComponentResult CDSequenceFlush(ICMSequence sequence);
// Waits for the frames that are being worked on, and ends the sequence.
OSErr CDSequenceEnd(ICMSequence sequence);

// --- The clock of a decompression sequence, for frames with `frameIsShownByHand`: they are shown when the
// client sets it to their time. It runs in one direction, at first forward.

OSErr SetDSequenceNonScheduledDisplayTime(ICMSequence sequence, wide value, TimeScale scale,
                                          std::uint32_t flags);
// One of the addresses may be NULL.
OSErr GetDSequenceNonScheduledDisplayTime(ICMSequence sequence, wide* value, TimeScale* scale);
OSErr SetDSequenceNonScheduledDisplayDirection(ICMSequence sequence, Fixed rate);
OSErr GetDSequenceNonScheduledDisplayDirection(ICMSequence sequence, Fixed* rate);
OSErr SetDSequenceManualTime(ICMSequence sequence, const ICMFrameTimeRecord* time);
// The record's size must be set, and reach as far as the virtual duration.
OSErr GetDSequenceManualTime(ICMSequence sequence, ICMFrameTimeRecord* time);

// --- For codecs: a frame with a completion record is done, or its source or destination is. After an error
// in a frame that was never shown the last one answers frameWasNotShown.

void ICMDecompressComplete(ICMSequence sequence, OSErr error, std::int16_t flags,
                           ICMCompletionProcRecord* completion);
OSErr ICMDecompressCompleteS(ICMSequence sequence, OSErr error, std::int16_t flags,
                             ICMCompletionProcRecord* completion);
// The same for a frame of a decompression session: its picture is in this buffer, which the codec still owns.
OSErr ICMDecompressCompleteWithBuffer(ICMSequence sequence, OSErr error, std::int16_t flags,
                                      ICMCompletionProcRecord* completion, struct VIPixelBuffer* buffer);

}  // extern "C"
