// Several passes over a film.
#include "host/drop_error.h"
#include "imagesession/compression/encoder.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"

// Leads a compressor over the same film more than once, with the session's storage handed to it at
// each pass. A pass begins, frames are encoded, the pass ends, and the step between passes answers
// the flags for the next one. Beginning a pass and the step between prepare the compressor first.
// A compressor without passes gets one ordinary pass, and the step between then answers that all
// is done.
bool ICMCompressionSessionSupportsMultiPassEncoding(ICMCompressionSessionRef session, std::uint32_t,
                                                    std::uint32_t* firstPassModeFlags) {
  Encoder* const encoder = validEncoder(session);
  if (!encoder) return false;
  if (!firstPassModeFlags) return encoder->hasPasses;
  *firstPassModeFlags = passEmitsFrames;
  if (encoder->hasPasses && encoder->storage) {
    dropError("the first frame tells", prepareAgain(*encoder));
    *firstPassModeFlags = passReadsOnly;
    bool isDone;
    ImageCodecProcessBetweenPasses(encoder->codec(), encoder->storage.get(), &isDone, firstPassModeFlags);
  }
  return encoder->hasPasses;
}

OSErr ICMCompressionSessionBeginPass(ICMCompressionSessionRef session, std::uint32_t passModeFlags,
                                     std::uint32_t flags) {
  Encoder* const encoder = validEncoder(session);
  if (!encoder) return paramErr;
  {
    const Lock lock(encoder->lock);
    // A pass sees the film from its start, so numbers, times and the distance from the last key
    // frame start over; otherwise a second pass would go on counting where the first one stopped.
    encoder->forcesKeyFrame = false;
    encoder->framesSinceKey = 0;
    encoder->nextDecodeTimeStamp = 0;
    encoder->nextDecodeNumber = encoder->nextDisplayNumber = 1;
    encoder->times.clear();
    encoder->timeWithoutFrame.reset();
  }
  // The preparation runs under the plain mode, which also stays in force for a compressor without
  // passes. The client's flags count only once the preparation has succeeded.
  encoder->passModeFlags = passEmitsFrames;
  if (!encoder->storage) return paramErr;
  if (const OSErr error = icmCompressionSessionPrepareCompressor(*encoder)) return error;
  if (!encoder->hasPasses) return noErr;
  encoder->passModeFlags = passModeFlags;
  return static_cast<OSErr>(
      ImageCodecBeginPass(encoder->codec(), passModeFlags, flags, encoder->storage.get()));
}

OSErr ICMCompressionSessionEndPass(ICMCompressionSessionRef session) {
  const Encoder* const encoder = validEncoder(session);
  if (!encoder || !encoder->storage) return paramErr;
  return encoder->hasPasses ? static_cast<OSErr>(ImageCodecEndPass(encoder->codec())) : OSErr{noErr};
}

OSErr ICMCompressionSessionProcessBetweenPasses(ICMCompressionSessionRef session, std::uint32_t, bool* isDone,
                                                std::uint32_t* nextPassModeFlags) {
  Encoder* const encoder = validEncoder(session);
  if (!encoder || !isDone || !nextPassModeFlags) return paramErr;
  if (const OSErr error = prepareAgain(*encoder)) return error;
  if (encoder->storage && encoder->hasPasses) {
    return static_cast<OSErr>(
        ImageCodecProcessBetweenPasses(encoder->codec(), encoder->storage.get(), isDone, nextPassModeFlags));
  }
  *isDone = true;
  *nextPassModeFlags = passEmitsFrames;
  return noErr;
}
