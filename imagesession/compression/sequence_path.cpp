// Compressors that are not frame-based work in an image sequence of the session's own; and image sequences
// have frame-based compressors work in a session.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "host/cut.h"
#include "host/grevel/port_state.h"
#include "host/grevel/worlds.h"
#include "imagesession/compression/frames.h"
#include "imagesession/compression_session.h"
#include "imagesession/numbers.h"
#include "kinemo/errors.h"
#include "kinemo/offscreen_worlds.h"
#include "kinemo/sequence_parameters.h"
#include "kinemo/single_images.h"

namespace {

// Disposes its world at the end of the scope, so the error returns below need no clean-up. It
// cannot be copied, as two owners would dispose of the same world twice.
class OwnedWorld {
 public:
  OwnedWorld() = default;
  OwnedWorld(const OwnedWorld&) = delete;
  OwnedWorld& operator=(const OwnedWorld&) = delete;
  ~OwnedWorld() {
    if (world_) DisposeGWorld(world_);
  }
  // To be filled once only: a second world written here would lose the first without disposing of
  // it.
  GWorldPtr* out() { return &world_; }
  PixMapHandle pixels() const { return GetPortPixMap(world_); }

 private:
  GWorldPtr world_ = nullptr;
};

// Keeps a buffer's base address locked for its own lifetime and unlocks it only if the lock
// succeeded. Ask error() before touching the pixels. The buffer is not retained here, so the
// caller must hold it for longer than this object.
class LockedBuffer {
 public:
  explicit LockedBuffer(VIPixelBufferRef buffer)
      : buffer_(buffer), error_(VIPixelBufferLockBaseAddress(buffer, 0)) {}
  ~LockedBuffer() {
    if (error_ == noErr) VIPixelBufferUnlockBaseAddress(buffer_, 0);
  }
  LockedBuffer(const LockedBuffer&) = delete;
  LockedBuffer& operator=(const LockedBuffer&) = delete;
  OSErr error() const { return error_; }

 private:
  VIPixelBufferRef buffer_;
  OSErr error_;
};

// The pixels of a locked buffer.
OSErr makeWorld(VIPixelBufferRef buffer, const Rect& bounds, OwnedWorld* world) {
  // The world lies over the buffer's own memory, with the buffer's row length, and copies nothing.
  // It is therefore good only while the buffer stays locked.
  const OSErr error = KMNewGWorldFromPtr(world->out(), VIPixelBufferGetPixelFormatType(buffer), &bounds,
                                         nullptr, nullptr, 0, VIPixelBufferGetBaseAddress(buffer),
                                         static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(buffer)));
  if (error != noErr) return error;
  const double gamma = gammaOf(buffer);
  // Fixed has 16 bits after the point and a sign, so a level must stay below 32768. A gamma of 2.2
  // becomes 144179, which is 2.2 times 65536, rounded. A level out of range leaves the world as it
  // was made.
  return gamma > 0 && gamma < 0x7FFF
             ? KMSetPixMapHandleGammaLevel(world->pixels(), static_cast<Fixed>(std::lround(gamma * 65536)))
             : OSErr{noErr};
}

void limitDataRate(const Encoder& encoder, const SourceFrameState& frame) {
  const CompressionValues& values = encoder.values();
  // A rate of 0 means that the client set no limit, and the sequence is left alone.
  if (values.averageDataRate == 0) return;
  const ImageDescription& image = **encoder.description();
  const auto most = std::int64_t{UINT32_MAX};
  // The duration is clamped before it is multiplied, so the product cannot overflow. For example,
  // 20 units at a time scale of 600 give 20000 / 600, cut to 33 milliseconds. The scale cannot be
  // 0, as ICMCompressionSessionCreate refuses that.
  const std::int64_t milliseconds =
      std::clamp<std::int64_t>(frame.displayDuration, 0, INT64_MAX / 1000) * 1000 / encoder.timeScale;
  const ICMDataRateParams parameters{
      static_cast<std::uint32_t>(values.averageDataRate),
      0,
      static_cast<std::uint32_t>(std::clamp<std::int64_t>(milliseconds, 0, most)),
      static_cast<std::uint32_t>(values.keyFrameRate),
      image.spatialQuality / 8,
      image.temporalQuality / 8};
  SetCSequenceDataRateParams(encoder.sequence, &parameters);
}

std::uint16_t flagsFor(const CompressionValues& values, ICMCompressionFrameOptionsRef options) {
  // Both flags make this frame the base that the next one is compared with; a sequence that makes
  // difference frames needs that base to be the latest picture.
  std::uint16_t flags = frameBecomesPrevious | compressedFrameBecomesPrevious;
  if (ICMCompressionFrameOptionsGetForceKeyFrame(options)) flags |= frameIsKeyFrame;
  if (values.isLive || values.timeForFrame != 0) flags |= frameIsAsynchronous;
  if (values.wasCompressed) flags |= wasCompressedBefore;
  return flags;
}

}  // namespace

OSErr beginSequence(Encoder& encoder, std::int32_t depth) {
  // A copy, because CompressSequenceBegin gets the handle itself and fills in the description
  // while these values are in use.
  const ImageDescription image = **encoder.description();
  const CompressionValues& values = encoder.values();
  const Rect bounds{0, 0, image.height, image.width};
  if (encoder.options) {
    // The sequence uses the encoder's own copy of the colour table, so it does not depend on what
    // later becomes of the client's options.
    if (const OSErr error = replaceByCopy(encoder.options.get()->colors, &encoder.colors)) return error;
  }
  OwnedWorld world;
  // Worlds of 24 bits have pixels of 32.
  OSErr error =
      KMNewGWorld(world.out(), static_cast<OSType>(depth == 24 ? 32 : depth), &bounds, nullptr, nullptr, 0);
  if (error != noErr) return error;
  const SavedWorld before;
  // The port belongs to the encoder from here on. If a later step fails, end() still disposes of
  // it, after the sequence.
  encoder.port = CreateNewPort();
  if (!encoder.port) return memFullErr;
  SetGWorld(encoder.port, nullptr);
  std::uint16_t flags = frameBecomesPrevious | compressedFrameBecomesPrevious;
  if (values.wasCompressed) flags |= wasCompressedBefore;
  constexpr std::int32_t usualKeyFrameRate = 30;
  return CompressSequenceBegin(
      &encoder.sequence, world.pixels(), nullptr, &bounds, nullptr, static_cast<std::int16_t>(depth),
      image.codec, Word(encoder.codec()).to<Component>(), image.spatialQuality, image.temporalQuality,
      values.keyFrameRate ? values.keyFrameRate : usualKeyFrameRate,
      reinterpret_cast<CTabHandle>(Handle{encoder.colors}), flags, encoder.description());
}

OSErr encodeWithSequence(Encoder& encoder, ICMCompressorSourceFrameRef source) {
  // Emitting or dropping the frame may end the session's hold on it. These two references keep the
  // frame and its buffer alive until the function returns.
  const auto hold = Owned<ICMCompressorSourceFrameRef>::retained(source);
  const Owned<VIPixelBufferRef> buffer = source->buffer;
  if (!buffer) return paramErr;
  const std::int32_t width = VIPixelBufferGetWidth(buffer), height = VIPixelBufferGetHeight(buffer);
  // A Rect has 16-bit sides, so a larger buffer could not be described by one.
  if (width > INT16_MAX || height > INT16_MAX) return paramErr;
  const Rect bounds = rectOf(0, 0, height, width);
  const LockedBuffer locked(buffer);
  if (locked.error() != noErr) return locked.error();
  // Declared after the lock and so destroyed before it: the world is gone before its pixels are
  // unlocked.
  OwnedWorld world;
  if (const OSErr error = makeWorld(buffer, bounds, &world)) return error;

  const ImageDescription& image = **encoder.description();
  // Asked once, as 0 means not yet known; the bound then serves the later frames too.
  if (encoder.mostBytes == 0) {
    const OSErr error =
        GetMaxCompressionSize(world.pixels(), &bounds, image.depth, image.spatialQuality, image.codec,
                              Word(encoder.codec()).to<Component>(), &encoder.mostBytes);
    if (error != noErr) return error;
  }
  const auto compressorSession = static_cast<ICMCompressorSessionRef>(&encoder);
  Owned<ICMEncodedFrame> frame;
  // The data buffer has the size of the worst case, because the sequence writes straight into it
  // and tells the real size only afterwards.
  OSErr error = ICMEncodedFrameCreateMutable(compressorSession, source,
                                             static_cast<std::uint32_t>(encoder.mostBytes), frame.out());
  if (error != noErr) return error;

  const CompressionValues& values = encoder.values();
  // Set again for each frame, since the limit depends on how long this frame lasts.
  limitDataRate(encoder, *source);
  std::int32_t size = 0;
  std::uint8_t similarity = 0;
  error = CompressSequenceFrame(encoder.sequence, world.pixels(), &bounds, flagsFor(values, source->options),
                                frame.get()->data, &size, &similarity, nullptr);
  if (error != noErr) return error;
  constexpr std::uint8_t isSame = 255;
  // The sequence answers 255 for a picture equal to the one before. If the client lets frame times
  // change, such a frame is dropped and its time goes to its predecessor.
  if (similarity == isSame && values.changesFrameTimes) {
    // The frame before that would have to last longer may have been delivered: the client had it completed.
    if (encoder.hasCompressed && canTakeTimeOf(encoder, source->displayNumber))
      return ICMCompressorSessionDropFrame(compressorSession, source);
    similarity = 0;
  }
  // Compressing has filled in the description, so the missing extensions can be added now. The
  // flag also lets getDescription answer from here on.
  if (!encoder.hasCompressed) {
    error = icmCompressionSessionUpdateImageDescriptionUsingEnforcedPropertiesAndSessionOptions(encoder);
    if (error != noErr) return error;
    encoder.hasCompressed = true;
  }
  if (size != 0 && ICMEncodedFrameSetDataSize(frame, static_cast<std::uint32_t>(size)) != noErr) {
    return bufferTooSmall;
  }
  constexpr std::uint32_t needsOthers = 1;
  // A similarity of 0 marks a frame that stands alone; with any other value it needs earlier
  // frames. It is passed on as a fraction: 51 becomes 51 / 255 = 0.2.
  ICMEncodedFrameSetMediaSampleFlags(frame, similarity != 0 ? needsOthers : 0);
  ICMEncodedFrameSetFrameType(frame, similarity != 0 ? differenceFrameType : keyFrameType);
  ICMEncodedFrameSetSimilarity(frame, similarity / 255.0);
  return ICMCompressorSessionEmitEncodedFrame(compressorSession, frame, 1, &source);
}

// In pieces when the client empties its buffer.
static OSErr handOver(const std::uint8_t* data, std::int32_t size, const EncodedFrameTransfer& to) {
  const ICMFlushProcRecord& flush = to.flushProc;
  // Without a flush procedure the whole frame must fit. With one, a single byte of room is enough:
  // 10 bytes through a buffer of 4 go as 4, 4 and 2. Each piece is written to the start of the
  // buffer, so the client must have emptied it when the procedure returns.
  if (to.bufferSize < (flush.procedure ? 1 : size)) return bufferTooSmall;
  while (size > 0) {
    const std::int32_t count = std::min(size, to.bufferSize);
    std::memcpy(to.data, data, static_cast<std::size_t>(count));
    if (flush.procedure) {
      const ComponentResult answer = flush.procedure(to.data, count, flush.refCon);
      if (answer != noErr) return static_cast<OSErr>(answer);
    }
    data += count;
    size -= count;
  }
  return noErr;
}

OSErr icmCopyEncodedFrameToClientBuffer(Word description, ICMCompressionSessionRef, OSErr error,
                                        ICMEncodedFrame frame, void*) {
  // The source frame's refCon carries the record that the client's answers go into. Without it
  // there is nothing to fill, and the error goes back unchanged.
  auto* const transfer = ICMEncodedFrameGetSourceFrameRefCon(frame).to<EncodedFrameTransfer*>();
  if (!transfer) return error;
  ImageDescriptionHandle own = nullptr;
  if (error == noErr) error = ICMEncodedFrameGetImageDescription(frame, &own);
  if (error == noErr) {
    // The copy may allocate and so move unlocked handles, while its source is a bare pointer into
    // this one.
    const HandleLock lock(reinterpret_cast<Handle>(own));
    error =
        QRMemPtrToXHand(*own, description.to<Handle>(), QRMemGetHandleSize(reinterpret_cast<Handle>(own)));
  }
  const auto size = static_cast<std::int32_t>(ICMEncodedFrameGetDataSize(frame));
  if (error == noErr) error = handOver(ICMEncodedFrameGetDataPtr(frame), size, *transfer);
  // Stored before the early return, so the record tells of failures too. Its size and similarity
  // are written only on success.
  transfer->error = error;
  if (error != noErr) return error;
  transfer->dataSize = size;
  constexpr std::uint32_t needsOthers = 1;
  constexpr std::uint8_t unknownSimilarity = 128;
  const double similarity = ICMEncodedFrameGetSimilarity(frame);
  if (!(ICMEncodedFrameGetMediaSampleFlags(frame) & needsOthers)) {
    transfer->similarity = 0;
  } else if (similarity > 0 && similarity <= 1) {
    // Spreads the fraction over 1 to 254: 0.5 gives 127.5, cut to 127, and 1 gives 254. So 0 is
    // left to frames that stand alone, and 255, the mark of an equal picture, is not reached.
    transfer->similarity = static_cast<std::uint8_t>(similarity * 253 + 1);
  } else {
    transfer->similarity = unknownSimilarity;
  }
  return noErr;
}
