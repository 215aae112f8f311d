/*
 * Gives the stages of a chain the memory they draw into, and can undo that. If another stage
 * follows, make first asks the codec that reads the buffer for a world or memory; failing that, it
 * has own memory made, perhaps in bands. Own buffers that must go are swapped into a list instead
 * of being freed. The destructor swaps them back, unless accept has emptied the list before.
 */
#include "imagesequence/chain/buffers.h"

#include <utility>

#include "imagecodec/pixel_formats.h"
#include "imagesequence/decompression/image_buffer.h"
#include "imagesequence/sources.h"
#include "kinemo/calls/image_codec.h"

namespace {

ICMSequence rootOf(ICMSequence stage) {
  while (stage->parent) stage = stage->parent;
  return stage;
}

// Whether the stages that follow can go on with a part of the image.
bool mayPassInBands(ICMSequence stage) {
  const ICMSequence root = rootOf(stage);
  if (root->session && !stage->nextStage) return false;
  const bool buildsOnLast = !stage->parent && (*stage->description)->temporalQuality != 0;
  const bool isShownLater =
      root->flags & (frameUpdatesNoScreen | frameUsesImageBuffer) || root->screens.areSeveral;
  if (buildsOnLast || isShownLater || root->matte ||
      GetMatrixType(&stage->work.matrix) != identityMatrixType) {
    return false;
  }
  // A later stage may shift and scale what it gets, but not turn or mirror it: with a vertical
  // scale of -1 the first rows would land at the bottom.
  for (ICMSequence next = stage->nextStage; next; next = next->nextStage) {
    const MatrixRecord& matrix = next->work.matrix;
    if (GetMatrixType(&matrix) > scaleTranslateMatrixType || matrix.a <= 0 || matrix.d <= 0) return false;
  }
  return stage->nextStage || isCopiedUpright(root);
}

ImageBufferWish wishOf(ICMSequence stage, const ChainStage& step, const FrameWork& work) {
  ImageBufferWish wish{step.format, step.destination, reinterpret_cast<CTabHandle>(Handle{step.colors})};
  if (!isLargeImage(step.format, wish.bounds) || !mayPassInBands(stage)) return wish;
  stage->capabilities = {};
  CodecParameters parameters(stage, work, wholeImage(stage, stage->parent ? nullptr : work.data));
  // A codec that fails this call, or that masks by itself, gets a buffer for the whole image: the
  // wish then keeps its band sizes as they were initialised.
  const bool isWhole = ImageCodecPreDecompress(stage->codec, &parameters.record) != noErr ||
                       stage->capabilities.flags & codecMasksItself;
  if (!isWhole) {
    wish.bandMinimum = stage->capabilities.bandMinimum;
    wish.bandIncrement = stage->capabilities.bandIncrement;
  }
  return wish;
}

// A world or memory of the codec that reads the buffer, or NULL.
GWorldPtr newCodecsWorld(ICMSequence stage, const ChainStage& step, const FrameWork& work, BufferKind* kind) {
  const ICMSequence reader = stage->nextStage;
  const ComponentInstance codec = reader->codec;
  CodecParameters parameters(reader, work, wholeImage(reader, nullptr));
  GWorldPtr world = nullptr;
  *kind = BufferKind::codecsWorld;
  if (CallComponentCanDo(codec, ImageCodecNewImageGWorldSelector) &&
      ImageCodecNewImageGWorld(codec, &parameters.record, &world, 0) == noErr && world) {
    // The codec may choose another format than the step has. Such a world goes back to it, and
    // plain memory is tried.
    if (formatOf(**GetPortPixMap(world)) == step.format) return world;
    ImageCodecDisposeImageGWorld(codec, world);
  }
  if (!CallComponentCanDo(codec, ImageCodecNewImageBufferMemorySelector)) return nullptr;
  *kind = BufferKind::codecsMemory;
  if (newBufferMemory(stage, &parameters.record) != noErr) return nullptr;
  const PixMap& memory = parameters.record.destination;
  const auto colors = reinterpret_cast<CTabHandle>(Handle{step.colors});
  // The world describes the codec's memory but does not own it, so the memory is given back
  // separately when this fails.
  if (KMNewGWorldFromPtr(&world, step.format, &step.destination, colors, nullptr, 0, memory.baseAddr,
                         KMGetPixMapPtrRowBytes(&memory)) == noErr) {
    return world;
  }
  CDSequenceDisposeMemory(reader, memory.baseAddr);
  return nullptr;
}

}  // namespace

// Swaps the buffer of the stage with the one kept here, so a second call undoes the first. The
// kind and the codec of the buffer are not swapped.
void BufferChanges::Buffer::exchange() {
  std::swap(world, stage->imageBuffer);
  std::swap(ownPixels, stage->ownPixels);
  std::swap(pixelBuffer, stage->pixelBuffer);
  std::swap(isNew, stage->bufferIsNew);
  std::swap(isRaw, stage->bufferIsRaw);
  stage->news = codecConditionAllNew;
}

BufferChanges::~BufferChanges() {
  // The new buffer has to go before the swap; afterwards the stage holds the old one, and that
  // would be destroyed instead.
  for (Buffer& buffer : before_) {
    RemoveBandWorld(buffer.stage);
    buffer.exchange();
  }
}

void BufferChanges::accept(ICMSequence root) {
  for (Buffer& buffer : std::exchange(before_, {})) {
    // These two describe the new buffer. They are set aside so that RemoveBandWorld sees the old
    // buffer as own memory while it is in the stage, and are put back last.
    const auto kind = std::exchange(buffer.stage->bufferKind, BufferKind::own);
    const ComponentInstance codec = std::exchange(buffer.stage->bufferCodec, nullptr);
    buffer.exchange();
    RemoveBandWorld(buffer.stage);
    buffer.exchange();
    buffer.stage->bufferKind = kind;
    buffer.stage->bufferCodec = codec;
  }
  for (ICMSequence stage = root; stage; stage = stage->nextStage) eraseNewImageBuffer(stage);
}

void BufferChanges::remove(ICMSequence stage) {
  if (!stage->imageBuffer) return;
  if (stage->bufferKind != BufferKind::own) return RemoveBandWorld(stage);
  Buffer& buffer = before_.emplace_back(Buffer{stage, nullptr, false, false, {}, {}});
  buffer.exchange();
}

OSErr BufferChanges::make(ICMSequence stage, const ChainStage& step) {
  if (stage->nextStage && takeCodecs(stage, step)) return noErr;
  const ImageBufferWish wish = wishOf(stage, step, work_);
  if (!hasImageBufferFor(stage, wish)) remove(stage);
  return makeImageBuffer(stage, wish);
}

// The codec that reads the buffer may have better memory for it.
bool BufferChanges::takeCodecs(ICMSequence stage, const ChainStage& step) {
  const ComponentInstance codec = stage->nextStage->codec;
  if (stage->imageBuffer && stage->bufferCodec == codec &&
      (**GetPortPixMap(stage->imageBuffer)).bounds == step.destination &&
      formatOf(**GetPortPixMap(stage->imageBuffer)) == step.format) {
    return true;
  }
  BufferKind kind;
  const GWorldPtr world = newCodecsWorld(stage, step, work_, &kind);
  if (!world) return false;
  // Not before the new world exists: on failure make still finds the old buffer and may keep it.
  remove(stage);
  LockPixels(GetPortPixMap(world));
  stage->imageBuffer = world;
  stage->bufferKind = kind;
  stage->bufferCodec = codec;
  stage->news = codecConditionAllNew;
  stage->bufferIsNew = true;
  return true;
}
