// What codecs are told about a frame.
#include "imagesequence/decompression.h"
#include "imagesequence/sources.h"

// A negative a or d mirrors the picture: a = -1 gives false, although the matrix type is only a
// scaling one.
bool isCopiedUpright(ICMSequence sequence) {
  return sequence->matrixType <= scaleTranslateMatrixType && sequence->matrix.a > 0 && sequence->matrix.d > 0;
}

CodecTarget targetOf(ICMSequence sequence, const FrameWork& work) {
  if (!sequence->imageBuffer) {
    return {sequence->port, work.pixels, sequence->matrix, sequence->sourceRect, sequence->destinationRect,
            sequence->mode, work.clip};
  }
  // In a buffer, the codec draws the whole image unscaled, with neither clip nor transfer mode.
  // Those are left for the copy from the buffer.
  CodecTarget target{sequence->imageBuffer,
                     *GetPortPixMap(sequence->imageBuffer),
                     identityMatrix,
                     boundsOf(**sequence->description),
                     boundsOf(**sequence->description),
                     copyMode,
                     nullptr};
  // A matrix that turns or mirrors is the codec's work, so the buffer stands for the destination
  // here. prepareBuffer gave it those bounds.
  if (!isCopiedUpright(sequence)) {
    target.matrix = sequence->matrix;
    target.sourceRect = sequence->sourceRect;
    target.destinationRect = sequence->destinationRect;
  }
  return target;
}

// The record points to the copy of the matrix in this object, so it must not be used after the
// object is gone.
CodecParameters::CodecParameters(ICMSequence sequence, const FrameWork& work, const CodecTarget& target)
    : matrix_(target.matrix), pixels_(*target.pixels) {
  record.sequence = sequence;
  record.description = sequence->description;
  record.data = static_cast<const char*>(work.data);
  record.stopLine = target.sourceRect.bottom - target.sourceRect.top;
  record.conditionFlags = codecConditionFirstBand | codecConditionLastBand;
  record.capabilities = &sequence->capabilities;
  record.port = target.port;
  record.destination = pixels_.record;
  record.sourceRect = target.sourceRect;
  record.matrix = &matrix_;
  record.matrixType = GetMatrixType(&matrix_);
  record.accuracy = sequence->accuracy;
  record.transferMode = target.mode;
  record.destinationRect = target.destinationRect;
  record.maskRegion = target.clip;
  record.dataSize = sequence->dataSize;
  record.frameNumber = sequence->frameNumber;
  record.frameFlags = sequence->flags;
  record.scale = sequence->imageBuffer ? sameSize : sequence->scaleClass;
  record.opColor = sequence->opColor;
  record.dataProc = sequence->dataProc;
  record.time = work.time;
  record.sources = firstSource(sequence);
  record.majorSourceSeed = sequence->majorSourceSeed;
  record.minorSourceSeed = sequence->minorSourceSeed;
}
