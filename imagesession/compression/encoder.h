// What a compression session works with.
#pragma once

#include <atomic>
#include <optional>
#include <vector>

#include "host/components.h"
#include "host/kept.h"
#include "host/mirel/owned.h"
#include "host/mirel/runtime.h"
#include "host/mutex.h"
#include "imagesession/compression/session_options.h"
#include "imagesession/transfer/conversion.h"
#include "kinemo/compressor_frames.h"

// An open compressor. It stays open for frame options that it keeps something for.
struct OpenCompressor : KeptRecord {
  ComponentInstance instance = nullptr;
  bool isOurs = false;
  ~OpenCompressor() {
    if (isOurs) CloseComponent(instance);
  }
};

// The times of a frame that was given to the compressor: the next one that comes out is decoded then.
struct TimePair {
  TimeValue64 displayTimeStamp, displayDuration;
  TimeValue64 bonus;  // the durations of frames behind it that were dropped
  std::uint32_t displayNumber;
};

// Frames and their options hold this record and not the session. So a session can go while they are there,
// and takes those with it that only it still has.
//
// A compressor may emit frames on a thread of its own. The lock is never held while somebody else is called.
struct Encoder : KeptRecord, ICMCompressorSession {
  ~Encoder();

  // --- Set when it is made
  TimeScale timeScale = 0;
  Owned<ICMCompressionSessionOptionsRef> options;
  Owned<MRDictionaryRef> sourceAttributes;
  Owned<ICMMultiPassStorageRef> storage;
  ICMEncodedFrameOutputRecord output{};
  Owned<MRAllocatorRef> frameAllocator;
  Kept<OpenCompressor> compressor;  // NULL when the session has gone
  bool isFrameBased = false, hasPasses = false, hasExtendedOptions = false, hasProperties = false;

  const CompressionValues& values() const { return valuesOf(options); }
  ComponentInstance codec() const { return compressor ? compressor->instance : nullptr; }

  // --- Of the preparation
  OwnedHandle descriptionHandle;
  bool isPrepared = false;
  Owned<MRDictionaryRef> attributes;  // of the buffers that the compressor takes
  Owned<VIPixelBufferPoolRef> sourcePool, compressorPool;
  struct {
    bool hasAperture, hasPixelAspect, hasFields;
    CleanAperture aperture;
    PixelAspectRatio pixelAspect;
    FieldInformation fields;
  } geometry{};

  ImageDescriptionHandle description() const {
    return reinterpret_cast<ImageDescriptionHandle>(Handle{descriptionHandle});
  }

  // --- For compressors that are not frame-based
  ICMSequence sequence = nullptr;
  CGrafPtr port = nullptr;  // the sequence's: a client may dispose of all others
  OwnedHandle colors;
  bool hasCompressed = false;  // the description is whole
  std::int32_t mostBytes = 0;  // of a frame

  PixelConversion conversion;
  std::uint32_t passModeFlags = passEmitsFrames;
  std::atomic<bool> isInvalid{false};

  Mutex lock;
  // In the order in which they came.
  std::vector<Owned<ICMCompressorSourceFrameRef>> pending GUARDED_BY(lock);
  std::vector<TimePair> times GUARDED_BY(lock);
  Owned<ICMCompressorSourceFrameRef> heldSource GUARDED_BY(lock);  // its duration is not known yet
  Owned<ICMEncodedFrame> heldFrame GUARDED_BY(lock);               // nor its decode duration
  TimeValue64 lastDuration GUARDED_BY(lock) = 1;                   // of a frame that has waited for its own
  std::uint32_t nextDisplayNumber GUARDED_BY(lock) = 1, nextDecodeNumber GUARDED_BY(lock) = 1;
  TimeValue64 nextDecodeTimeStamp GUARDED_BY(lock) = 0;
  std::optional<TimeValue64> timeWithoutFrame GUARDED_BY(lock);  // from then on, since frames were dropped
  std::int32_t framesSinceKey GUARDED_BY(lock) = 0;
  bool forcesKeyFrame GUARDED_BY(lock) = false;  // the next frame that comes in

  // The session, held; NULL when it is invalid, or has gone: then nobody hears of frames.
  Owned<ICMCompressionSessionRef> listeningSession();
};

struct SessionState {
  Kept<Encoder> encoder;
};
struct ICMCompressionSession : MRObject, SessionState {};

// NULL for a session that is invalid or NULL.
inline Encoder* validEncoder(ICMCompressionSessionRef session) {
  return session && !session->encoder->isInvalid ? session->encoder.get() : nullptr;
}

// While the compressor calls us, its session may be released, but it cannot be closed: that is done later.
class CallFromCompressor {
 public:
  CallFromCompressor() { ++calls_; }
  ~CallFromCompressor() { --calls_; }
  CallFromCompressor(const CallFromCompressor&) = delete;
  CallFromCompressor& operator=(const CallFromCompressor&) = delete;
  static bool isOne() { return calls_ > 0; }

 private:
  static inline constinit thread_local int calls_ = 0;
};

// --- Preparation

[[nodiscard]] OSErr icmCompressionSessionPrepareCompressor(Encoder& encoder);
// Prepares a compressor once more that has thought since.
[[nodiscard]] OSErr prepareAgain(Encoder& encoder);
[[nodiscard]] OSErr icmCompressionSessionBuildPixelBufferPools(Encoder& encoder);
// Adds what the client or the compressor said of the picture, and the description does not say yet.
[[nodiscard]] OSErr icmCompressionSessionUpdateImageDescriptionUsingEnforcedPropertiesAndSessionOptions(
    Encoder& encoder);
[[nodiscard]] OSErr getDescription(Encoder& encoder, ImageDescriptionHandle* description);

// --- Frames

// Gives a frame to the compressor. One that it does not take leaves the session again.
[[nodiscard]] OSErr icmCompressionSessionEncodeSourceFrame(Encoder& encoder,
                                                           ICMCompressorSourceFrameRef frame);
[[nodiscard]] OSErr completeFrames(Encoder& encoder, bool completesAll, TimeValue64 until,
                                   TimeValue64 nextDisplayTimeStamp);
// Those up to a display number or time.
struct FramesDue {
  bool areAll = false;
  std::optional<std::int64_t> displayNumber = {};
  std::optional<TimeValue64> displayTimeStamp = {};
};
[[nodiscard]] OSErr icmCompressionSessionCompleteFramesUpToDisplayNumberAndDisplayTimeStamp(
    Encoder& encoder, const FramesDue& due);
// Hands a frame to the client, if there still is one.
[[nodiscard]] OSErr deliver(Encoder& encoder, ICMEncodedFrame frame);
// Whether there is a frame that can last longer in place of this one: one that has not been delivered yet.
bool canTakeTimeOf(Encoder& encoder, std::uint32_t displayNumber);

// Begins the private sequence, and compresses a frame with it.
[[nodiscard]] OSErr beginSequence(Encoder& encoder, std::int32_t depth);
[[nodiscard]] OSErr encodeWithSequence(Encoder& encoder, ICMCompressorSourceFrameRef frame);
