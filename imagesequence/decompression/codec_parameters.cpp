// What codecs are told about a frame.
#include "host/grevel/ports.h"
#include "imagesequence/decompression/decompression.h"
#include "imagesequence/sequence.h"
#include "imagesequence/sources.h"
#include "kinemo/errors.h"

namespace {

// The image buffer comes first: the device's pixels count only for a stage that draws straight
// onto them.
const PixMap& pixelsOf(ICMSequence stage, const FrameWork& work) {
  return stage->imageBuffer ? **GetPortPixMap(stage->imageBuffer) : *work.pixels;
}

// The bytes of the whole image, also when only a band of it is there: codecs divide them by its height.
std::int32_t dataSizeOf(ICMSequence stage) {
  // The first stage has the size of the frame's data. A further one reads its parent's buffer:
  // with 1280 bytes a row and an image 240 high that is 307200, even if the buffer holds only 60
  // rows.
  if (!stage->parent) return stage->dataSize;
  const GWorldPtr buffer = stage->parent->imageBuffer;
  return buffer ? KMGetPixMapHandleRowBytes(GetPortPixMap(buffer)) * (*stage->description)->height : 0;
}

// Whoever loads the data may dispose of the world, and the codec must not draw there any more.
ComponentResult loadForPort(Word position, Word count, Word reference) {
  // The reference is the sequence, so the client's own one is taken from `loading`. An error of
  // the client comes before the look at the port.
  const auto sequence = reference.to<ICMSequence>();
  const ComponentResult result = sequence->loading.procedure(position, count, sequence->loading.refCon);
  return result == noErr && !IsValidPort(sequence->port) ? ComponentResult{codecAborted} : result;
}

std::int16_t row(std::int32_t number) { return static_cast<std::int16_t>(number); }

}  // namespace

// Mirroring makes a or d negative, and turning or skewing gives a higher matrix type. Neither can
// be done by copying between rectangles.
bool isCopiedUpright(ICMSequence sequence) {
  return sequence->matrixType <= scaleTranslateMatrixType && sequence->matrix.a > 0 && sequence->matrix.d > 0;
}

StageBand wholeImage(ICMSequence stage, const void* data) {
  return {data, stage->work.source.top, stage->work.source.bottom, 0, 0, true, true};
}

CodecParameters::CodecParameters(ICMSequence stage, const FrameWork& work, const StageBand& band)
    : matrix_(stage->work.matrix), pixels_(pixelsOf(stage, work)) {
  ICMSequence root = stage;
  while (root->parent) root = root->parent;
  const StageWork& part = stage->work;
  Rect source = part.source, to = part.destination;
  source.top = row(band.top);
  source.bottom = row(band.bottom);
  // Only a real band gets a destination worked out from the matrix. With doubled height, rows 60
  // to 120 land on 120 to 240. This has to happen before matrix_ is shifted below.
  if (source != part.source) {
    to = source;
    TransformRect(&matrix_, &to, nullptr);
  }
  record.startLine = band.top - part.source.top;
  record.stopLine = band.bottom - part.source.top;
  // The data begins at row firstRow of the image. With 60, source rows 60 to 120 become 0 to 60,
  // and the matrix first moves them down by 60, so they still land in the same place.
  if (band.firstRow != 0) {
    OffsetRect(&source, 0, row(-band.firstRow));
    MatrixRecord down = identityMatrix;
    TranslateMatrix(&down, 0, band.firstRow * 0x10000);
    ConcatMatrix(&matrix_, &down);
    matrix_ = down;
  }
  // The buffer's first row stands for row firstDrawnRow. With 60, a destination from 60 to 120
  // becomes 0 to 60, and the matrix moves up as much after all else.
  if (band.firstDrawnRow != 0) {
    OffsetRect(&to, 0, row(-band.firstDrawnRow));
    TranslateMatrix(&matrix_, 0, -band.firstDrawnRow * 0x10000);
  }
  record.sequence = stage;
  record.description = stage->description;
  record.data = static_cast<const char*>(band.data);
  if (band.isFirst) record.conditionFlags |= codecConditionFirstBand;
  if (band.isLast) record.conditionFlags |= codecConditionLastBand;
  if (stage->imageBuffer) record.conditionFlags |= codecConditionImageBuffer;
  record.capabilities = &stage->capabilities;
  record.port = stage->imageBuffer ? stage->imageBuffer : stage->port;
  record.destination = pixels_.record;
  record.sourceRect = source;
  record.matrix = &matrix_;
  record.matrixType = GetMatrixType(&matrix_);
  record.accuracy = stage->accuracy;
  record.transferMode = part.mode;
  record.destinationRect = to;
  record.maskRegion = part.clip;
  record.dataSize = dataSizeOf(stage);
  record.frameNumber = root->frameNumber;
  record.frameFlags = root->flags;
  const bool isUpright = record.matrixType <= scaleTranslateMatrixType && matrix_.a >= 0 && matrix_.d >= 0;
  // The destination may be larger, for codecs that fill whole blocks.
  Rect scaled = part.source;
  // Taken from the whole part and its unshifted matrix, so that each band of a frame gets the same
  // scale.
  TransformRect(&part.matrix, &scaled, nullptr);
  record.scale = isUpright ? scaleClassOf(part.source, scaled) : otherScale;
  record.opColor = root->opColor;
  record.sourceGamma = stage->gamma.source;
  record.destinationGamma = stage->gamma.destination;
  // Further stages read from memory of the stage before, so they get no loading procedure, frame
  // time or sources.
  if (stage != root) return;
  record.dataProc = root->dataProc;
  // The client's procedure is kept in `loading`, where loadForPort() finds it.
  if (record.dataProc.procedure && root->port) {
    root->loading = root->dataProc;
    record.dataProc = {loadForPort, root};
  }
  record.time = work.time;
  if (const SessionDestination* session = root->session; session && session->frame) {
    record.bufferPool = session->pool;
    record.bufferFormat = session->poolFormat;
    record.forcedBuffer = session->frame->forcedBuffer;
    record.sessionOptions = session->options;
    record.frameOptions = session->frameOptions;
    record.needsNoDisplayOrder = session->needsNoDisplayOrder;
  }
  record.sources = firstSource(root);
  record.majorSourceSeed = root->sources.majorSeed;
  record.minorSourceSeed = root->sources.minorSeed;
}
