// What a decompression session and its image sequence know of each other.
#pragma once

#include "host/kept.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/owned.h"
#include "host/pixel_buffers.h"
#include "host/types.h"
#include "kinemo/image_properties.h"
#include "kinemo/image_sequences.h"

struct DecompressionDuct;

// What an image description says of the shape of its pictures, as far as it is told.
struct PictureShape {
  std::int32_t width = 0, height = 0;  // as they are encoded
  CleanAperture aperture{};
  PixelAspectRatio pixelAspect{};
  FieldInformation fields{};
  bool hasAperture = false, hasPixelAspect = false, hasFields = false;
};

// One frame that a session decodes, for as long as something may be reported of it. Whoever hands it on holds
// it.
struct SessionFrame : KeptRecord {
  DecompressionDuct* duct = nullptr;  // there as long as its sequence
  Word refCon;                        // the client's for the frame
  ICMFrameTimeRecord time{};          // as the client gave it
  bool reportsTime = false;
  bool isNotShown = false;
  bool isDue = false;          // it came too late for its time on a clock that stands still
  bool isForGraphics = false;  // it goes to the client in the buffer that the decompressor has filled
  bool hasOneField = false;    // whatever its description says
  bool hasOwnColors = false;   // its decompressor has converted them, and may have said so
  OSType apertureMode = 'clea';
  PictureShape shape;
  Owned<VIPixelBufferRef> forcedBuffer;     // the one that the client wants it in
  std::atomic<std::int32_t> completed = 0;  // CompletionFlags of all reports

  // Those of its session when it was handed to the decompressor
  Owned<VIPixelBufferPoolRef> pool, outputPool;
  Owned<MRDictionaryRef> attachments;
};

// The session makes it, hands it to DecompressSequenceBeginPrivate2, and keeps it until the sequence has
// ended. Its frames go into pixel buffers; the sequence's port only says which size and format they have.
struct SessionDestination {
  // --- Of the session
  MRDictionaryRef wantedAttributes = nullptr;  // of the buffers; NULL for any
  OSType apertureMode = 'clea';
  bool framesAreShownByHand = false;  // adds frameIsShownByHand to the time of each frame
  bool framesAreDecodedNow = false;   // adds frameIsDecodedNow
  struct {
    wide value = 0;
    TimeScale scale = 0;
  } outputAhead;  // how long before their time frames are to come; 0: not before
  // Buffers of the graphics processor come so many times earlier: what the user has set, from 0 to 99.
  std::int32_t aheadOfUpload = 0, aheadOfOutput = 2;
  SessionFrame* frame = nullptr;  // that is being decoded
  // What its decompressor is told; see CodecDecompressParams.
  struct ICMDecompressionSessionOptions* options = nullptr;
  struct ICMDecompressionFrameOptions* frameOptions = nullptr;
  bool needsNoDisplayOrder = false;

  KMVisualContext context = nullptr;  // that shows the frames, or NULL

  // --- The pools belong to the session too, and are made when the chain of codecs is there.
  VIPixelBufferPoolRef pool = nullptr;        // where decompressors take buffers from
  OSType poolFormat = 0;                      // 'glop': for the graphics processor
  VIPixelBufferPoolRef outputPool = nullptr;  // of the client's buffers, when decoded ones do not suit it
  // As long as nothing has been decoded, the pools are for pictures that the client sends itself, of this size.
  std::int32_t sentWidth = 0, sentHeight = 0;

  // --- Of the sequence. The references belong to the session, which releases them.
  MRDictionaryRef chainAttributes = nullptr;  // of the buffers that the decompressor can fill
  std::uint32_t poolSeed = 0;                 // the sequence's chain seed when the pools were made for it
  MRDictionaryRef attachments = nullptr;      // of every buffer: its colours
  std::uint32_t attachmentsSeed = 0;          // the chain seed and aperture mode that these belong to
  OSType attachmentsMode = 0;
  // What the codec was told of the context, see session_output.h.
  struct Output {
    std::uint32_t seed = 0;  // the chain seed
    Owned<MRTypeRef> colors;
    bool isAccepted = false;  // the codec converts to these colours
    std::int32_t displays = 0;
  } toldOutput;
};

// Others switch the correction off.
inline bool isSetting(std::int32_t timesAhead) { return timesAhead >= 0 && timesAhead <= 99; }

// Notes for the frame that is being decoded what the session has now.
inline void keepForDelivery(const SessionDestination& session) {
  SessionFrame& frame = *session.frame;
  frame.pool = Owned<VIPixelBufferPoolRef>::retained(session.pool);
  frame.outputPool = Owned<VIPixelBufferPoolRef>::retained(session.outputPool);
  frame.attachments = Owned<MRDictionaryRef>::retained(session.attachments);
  frame.isForGraphics = session.poolFormat == 'glop';
  frame.hasOwnColors = session.toldOutput.isAccepted;
}

// How much earlier a frame is to come, in that scale; below 0 when time runs backwards.
std::int32_t icmDecompressionSessionGetOutputAheadAdjustTime(const SessionDestination& destination,
                                                             TimeScale scale, Fixed rate);

// Makes the pools for images of this size. A pool that cannot be made leaves the old one in its place.
[[nodiscard]] OSErr ICMBuildDecompressionDuctPixelBufferPools(SessionDestination* destination,
                                                              std::int32_t width, std::int32_t height);

// Tells the client of a frame. The buffer is what its decompressor has completed it with; without one the
// picture lies in the sequence's image buffer.
void icmCallDecompressionTrackingCallback(SessionFrame* frame, OSErr result, std::int16_t completionFlags,
                                          VIPixelBufferRef buffer);
