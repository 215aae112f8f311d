// What the device loop does on each device.

#include "imagesequence/compression.h"
#include "imagesequence/decompression/decompression.h"
#include "imagesequence/device_loop.h"
#include "imagesequence/sequence.h"
#include "imagesequence/timing/completion.h"
#include "kinemo/errors.h"

namespace {

constexpr std::int32_t loadsFromStart = 0;

// The data of the frame went through the client's buffer, and has to do so again for each further device.
OSErr loadAgain(ICMSequence sequence, const void** data) {
  // The first call, with no data pointer, goes back to the start, and the second fetches the data
  // anew and may move the pointer. A non-zero answer from either one ends in noFrameData.
  const ICMDataProcRecord& load = sequence->dataProc;
  if (!sequence->screens.areSeveral || sequence->screens.isFirst || !load.procedure) return noErr;
  const bool isLoaded =
      load.procedure(nullptr, loadsFromStart, load.refCon) == 0 && load.procedure(data, 1, load.refCon) == 0;
  return isLoaded ? noErr : noFrameData;
}

const ICMProgressProcRecord* progressOf(ICMSequence sequence) {
  return sequence->progress.procedure ? &sequence->progress : nullptr;
}

// Lets every so many frames stand for themselves, and every one that has little in common with the one
// before.
class KeyFrames {
 public:
  KeyFrames(ICMSequence sequence, const CompressionWork& work) : sequence_(sequence), work_(work) {}

  OSErr compress();

 private:
  // With a temporal quality or a key frame rate of 0, nothing is chosen here, and flags the client
  // has set stay as they are.
  bool chooses() const {
    return sequence_->compression.temporalQuality != 0 && sequence_->compression.keyFrameRate != 0;
  }
  // Such a frame may still be in work when DoBandedCompress returns, so its similarity cannot be
  // waited for and compress has to decide beforehand.
  bool isAsynchronous() const {
    return sequence_->flags & frameIsAsynchronous ||
           (work_.completion && work_.completion != completeSilently);
  }
  bool mustBeKeyFrame(std::uint8_t similarity) const;
  OSErr compressAgain();
  void reportRefusal() const;

  ICMSequence sequence_;
  const CompressionWork& work_;
};

// With a keyFrameRate of 10, a frame counts as early up to a framesSinceKey of 5. A similarity of
// 20 is then let through at 5 but asks for a key frame at 6, while a similarity of 5 or less asks
// for one at any time.
bool KeyFrames::mustBeKeyFrame(std::uint8_t similarity) const {
  constexpr std::uint8_t littleInCommon = 5, someInCommon = 25;
  const bool isEarly = sequence_->compression.framesSinceKey <= sequence_->compression.keyFrameRate >> 1;
  return similarity <= littleInCommon || (similarity <= someInCommon && !isEarly);
}

OSErr KeyFrames::compressAgain() {
  const ICMFlushProcRecord& flush = sequence_->flushProc;
  // What has left the buffer cannot always be taken back.
  if (flush.procedure && flush.procedure(nullptr, 0, flush.refCon) != 0) return noErr;
  sequence_->flags |= frameIsKeyFrame;
  const OSErr error = DoBandedCompress(sequence_, work_);
  // The count starts at 1 because it includes the key frame itself.
  sequence_->compression.framesSinceKey = 1;
  ++sequence_->frameNumber;
  return error;
}

// Whoever waits for the frame would wait for ever.
void KeyFrames::reportRefusal() const {
  // No codec has been given the frame, so both the source and the destination are reported as
  // done. The comparison with completeSilently has to come before the record is read.
  const ICMCompletionProcRecord* const completion = work_.completion;
  if (!completion || completion == completeSilently || !completion->procedure) return;
  completion->procedure(frameMustStandAlone, sourceIsDone | destinationIsDone, completion->refCon);
}

// Chooses key frames in one of two ways. Asynchronous frames are chosen by counting, before
// compression; the others are compressed first, judged by their similarity, and compressed a
// second time if they have to stand alone.
OSErr KeyFrames::compress() {
  if (chooses() && isAsynchronous()) {
    if (sequence_->compression.framesSinceKey < sequence_->compression.keyFrameRate &&
        sequence_->frameNumber != 0) {
      // With a keyFrameRate of 3, frame 0 is a key frame, the next three count 1, 2 and 3, and the
      // one after them is a key frame again.
      ++sequence_->compression.framesSinceKey;
    } else {
      sequence_->flags |= frameIsKeyFrame;
      sequence_->compression.framesSinceKey = 0;
    }
  }
  // Tested after the choice above, which may just have set frameIsKeyFrame.
  if (sequence_->codecType == 'avc1' && sequence_->compression.temporalQuality != 0 &&
      !(sequence_->flags & frameIsKeyFrame) && sequence_->frameNumber > 0) {
    reportRefusal();
    return frameMustStandAlone;
  }
  SequenceShared& shared = *sequence_->shared;
  // Both places are remembered so that a second compression reports its size and similarity to the
  // same ones as the first.
  std::int32_t* const dataSize = shared.dataSize;
  std::uint8_t* const similarity = shared.similarity;
  if (const OSErr error = DoBandedCompress(sequence_, work_)) return error;
  if (chooses() && !isAsynchronous()) {
    // The codec has to be done before its similarity is read.
    WaitSequenceDone(sequence_->codec, sequence_, true);
    // Has to be asked first, because mustBeKeyFrame would also say yes to 0 and the frame would be
    // compressed again.
    if (*similarity == 0) {
      sequence_->compression.framesSinceKey = 1;
    } else if (!mustBeKeyFrame(*similarity)) {
      ++sequence_->compression.framesSinceKey;
    } else {
      shared.dataSize = dataSize;
      shared.similarity = similarity;
      return compressAgain();
    }
  }
  ++sequence_->frameNumber;
  return noErr;
}

}  // namespace

OSErr ICMAction(SequenceAction* action, ActionCode code, ICMSequence sequence, RgnHandle region,
                PixMap* pixels, const void* data) {
  FrameWork frame{pixels, region, data, nullptr, progressOf(sequence), nullptr, nullptr, false};
  const CompressionWork compression{pixels, const_cast<void*>(data), action ? action->completion : nullptr,
                                    progressOf(sequence)};
  switch (code) {
    case beginCompression:
      return noErr;
    case compressImage:
    case compressImageWithProgress:
      return DoBandedCompress(sequence, compression);
    case compressFrame:
      // The first screen has given the whole frame.
      if (sequence->screens.areSeveral && !sequence->screens.isFirst) return noErr;
      return KeyFrames(sequence, compression).compress();
    case beginDecompression: {
      sequence->isPreparing = true;
      frame.onlyPrepares = true;
      const OSErr error = DoBandedDecompress(sequence, frame);
      // Cleared before the error is returned, so a failed preparation does not leave the sequence
      // marked.
      sequence->isPreparing = false;
      return error;
    }
    // This code needs an action; the others also work with a null one.
    case decompressFrame:
      frame.completion = action->completion;
      frame.outFlags = action->outFlags;
      frame.time = action->time;
      break;
    case decompressImage:
      break;
    default:
      return paramErr;
  }
  // Only the two codes that decompress an image or a frame get this far.
  OSErr error = loadAgain(sequence, &frame.data);
  if (error == noErr) error = DoBandedDecompress(sequence, frame);
  // drawOn clears isFirst after the first screen, so a frame on two screens still counts as one.
  if (error == noErr && code == decompressFrame && sequence->screens.isFirst) ++sequence->frameNumber;
  return error;
}
