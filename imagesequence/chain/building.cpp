#include "imagesequence/chain/building.h"

#include <memory>
#include <new>
#include <utility>

#include "foundation/mutexes.h"
#include "host/errors.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/extensions.h"
#include "imagecodec/pixel_formats.h"
#include "imagesequence/chain/gamma.h"
#include "imagesequence/chain/search.h"
#include "imagesequence/chain/stage_description.h"
#include "imagesequence/decompression/image_buffer.h"
#include "imagesequence/sequence.h"
#include "imagesequence/sources.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/image_descriptions.h"
#include "movie/handles.h"

namespace {

constexpr std::uint32_t searchChanges = matrixChanged | sourceRectChanged | maskChanged | matteChanged |
                                        modeChanged | accuracyChanged | mustChooseCodec;

std::uint32_t newsIn(std::uint32_t changes) {
  constexpr struct {
    std::uint32_t changes, conditions;
  } known[] = {{matrixChanged | matrixMoved | sourceRectChanged, codecConditionNewMatrix},
               {maskChanged | destinationChanged, codecConditionNewMask},
               {matteChanged, codecConditionNewMatte},
               {modeChanged, codecConditionNewTransferMode},
               {colorsChanged, codecConditionNewColors},
               {accuracyChanged, codecConditionNewAccuracy},
               {mustChooseCodec, codecConditionAllNew}};
  std::uint32_t news = 0;
  for (const auto& each : known) {
    if (changes & each.changes) news |= each.conditions;
  }
  return news;
}

void closeCodec(ICMSequence stage) {
  if (!stage->codec) return;
  if (stage->parent && stage->parent->bufferCodec == stage->codec) RemoveBandWorld(stage->parent);
  disposeCodecMemory(stage, true);
  if (std::exchange(stage->codecIsOurs, false)) CloseComponent(stage->codec);
  stage->codec = nullptr;
  stage->codecComponent = nullptr;
}

OSErr openCodec(ICMSequence stage, Component codec) {
  if (stage->codec && stage->codecComponent == codec) return noErr;
  closeCodec(stage);
  OSErr error;
  bool isOpened;
  stage->codec = OpenCodecComponent(codec, stage->codecType, false, installedCodecs, &error, &isOpened);
  if (!stage->codec) return error;
  stage->codecComponent = codec;
  stage->codecIsOurs = isOpened;
  stage->news = codecConditionAllNew;
  if (stage->timeBase) ImageCodecSetTimeBase(stage->codec, stage->timeBase);
  return noErr;
}

bool writes(const CodecDecompressParams& answer, OSType format) {
  const auto size = static_cast<OSType>(answer.capabilities->wantedPixelSize);
  if (size == 0 && !answer.wantedPixelFormats) return true;
  if (size != 0 && areAlike(size, format)) return true;
  for (const Big<OSType>* other = answer.wantedPixelFormats; other && *other != 0; ++other) {
    if (areAlike(*other, format)) return true;
  }
  return false;
}

// Whether the codec will do what the stage asks of it.
bool keepsWord(ICMSequence stage, const CodecDecompressParams& asked, OSType format) {
  const std::uint32_t can = stage->capabilities.flags;
  const StageWork& work = stage->work;
  const bool extracts = !(work.source == boundsOf(**stage->description));
  const bool masks = can & (codecCanMask | codecMasksItself) ||
                     (can & codecCanMaskRect && work.clip && IsRegionRectangular(work.clip)) ||
                     (can & codecCanMaskRows && work.clip && IsRegionRectangular(work.clip));
  const bool transforms = can & (codecCanScale | codecCanTransform | codecChoosesSize);
  const bool isPlain = (work.mode & ~ditherMode) == copyMode;
  const bool hasRoom = stage->imageBuffer || format == 'glop' ||
                       (stage->capabilities.extendWidth <= 0 && stage->capabilities.extendHeight <= 0);
  return (!extracts || can & codecCanExtract) && (!work.clip || masks) &&
         (asked.scale == sameSize || transforms) && (isPlain || can & codecCanTransferMode) && hasRoom &&
         writes(asked, format);
}

// A clip that is there only so that the codec heeds transparent pixels; nothing has to be cut.
bool isWideOpen(RgnHandle clip) {
  Rect bounds;
  if (!clip || !IsRegionRectangular(clip)) return false;
  GetRegionBounds(clip, &bounds);
  return bounds.left <= -32000 && bounds.top <= -32000 && bounds.right >= 32000 && bounds.bottom >= 32000;
}

// Apart from the length of its rows, which depends on the buffer.
bool isDescribedBy(ICMSequence stage, ImageDescriptionHandle wanted) {
  auto copy = reinterpret_cast<Handle>(stage->description);
  if (QRMemHandToHand(&copy) != noErr) return false;
  const OwnedHandle owned(copy);
  const auto description = reinterpret_cast<ImageDescriptionHandle>(copy);
  RemoveImageDescriptionExtension(description, 'rowb', 1);
  (*description)->version = +(*wanted)->version;
  return EqualHandles_priv(copy, reinterpret_cast<Handle>(wanted));
}

class ChainBuilder {
 public:
  ChainBuilder(ICMSequence root, const FrameWork& work, bool keepsImage)
      : root_(root), work_(work), shared_(*root->shared), keepsImage_(keepsImage) {}

  OSErr run();

 private:
  std::uint32_t flags() const;
  bool isSearchOver() const;
  OSErr beginSearch(std::uint32_t flags);
  OSErr findWorkingChain();
  OSErr findSameCodecs();
  std::size_t firstOtherStep(const std::vector<ChainStage>& steps) const;
  OSErr ICMSequenceGetChain();
  OSErr ICMSequenceBuildChain();
  OSErr ICMSequenceAddNewChannel(ICMSequence stage, const ChainStage& step, Component nextCodec);
  OSErr ICMSequencePreflightNewChannel(ICMSequence stage, const ChainStage& step);
  OSErr AllocateCodecImageBuffer(ICMSequence stage, const ChainStage& step);
  bool takeCodecsBuffer(ICMSequence stage, const ChainStage& step);
  bool mayPassInBands(ICMSequence stage) const;
  void noteFailure(int step, OSErr error);
  OSErr showWithGrevel();

  const ICMSequence root_;
  const FrameWork& work_;
  SequenceShared& shared_;
  const bool keepsImage_;
  // The chain whose first image is to be shown again.
  std::unique_ptr<ChainSearch> shownBy_;
  const ChainStep* shown_ = nullptr;
  OSErr reason_ = noErr;  // that no chain works, when it is worth telling
};

// --- Finding a chain

std::uint32_t ChainBuilder::flags() const {
  enum : std::uint32_t { masksByChain = 0x2, showsOneField = 0x440 };
  const std::uint32_t settings = root_->settings;
  std::uint32_t flags = 0;
  if (settings & masksByChain) flags |= chainMayMask;
  if (settings & hasNoOverlay || root_->screens.areSeveral) flags |= chainShowsNoOverlay;
  if (settings & showsOneField) flags |= chainDrawsOneField;
  if (root_->session) return flags | chainFillsBuffers;
  // Only Grevel draws through a matte, and asks a device's own search for colours.
  if (root_->matte || root_->endsInGrevel || root_->bits) return flags | chainEndsInBuffer;
  if (root_->flags & frameKeepsCodecs && !root_->imageBuffer) flags |= chainHasOneStep;
  if (root_->flags & (frameUpdatesNoScreen | frameUsesImageBuffer)) flags |= chainHasTwoSteps;
  return flags;
}

bool ChainBuilder::isSearchOver() const {
  const ChainSearch* search = shared_.search;
  if (!search || root_->changes & searchChanges || !search->suits(*work_.pixels)) return true;
  const std::uint32_t wanted = flags();
  if (wanted & chainEndsInBuffer) return !(search->flags() & chainEndsInBuffer);
  const bool hasBuffer =
      search->flags() & (chainEndsInBuffer | chainHasTwoSteps) || (shared_.chain && shared_.chain->count > 1);
  return wanted & chainHasTwoSteps && !hasBuffer;
}

OSErr ChainBuilder::beginSearch(std::uint32_t flags) {
  ChainWish wish{root_,
                 root_->description,
                 root_->port,
                 work_.pixels,
                 root_->sourceRect,
                 root_->matrix,
                 root_->mode,
                 work_.clip,
                 root_->accuracy,
                 root_->wantedCodec,
                 flags,
                 root_->session ? root_->session->wantedAttributes : nullptr};
  // A session shows all of the image.
  if (root_->session) wish.clip = nullptr;
  if (flags & chainEndsInBuffer) {
    wish.mode = copyMode;
    wish.clip = nullptr;
    if (isCopiedUpright(root_)) {
      wish.source = boundsOf(**root_->description);
      wish.matrix = identityMatrix;
    }
  }
  auto search = std::make_unique<ChainSearch>(wish);
  if (search->error() != noErr) return search->error();
  if (keepsImage_ && shared_.chain && !shown_) {
    shownBy_.reset(std::exchange(shared_.search, nullptr));
    shown_ = shared_.chain;
  }
  if (shown_) search->require(shown_);
  delete std::exchange(shared_.search, search.release());
  shared_.chain = nullptr;
  return noErr;
}

OSErr ChainBuilder::ICMSequenceGetChain() {
  shared_.chain = nullptr;
  const OSErr error = shared_.search->findBest(&shared_.chain);
  if (shared_.chain) return noErr;
  if (isOfOneCodec(error)) reason_ = error;
  return error == noErr || error == reason_ ? noCodec : error;
}

// One chain after the other, then those that leave the last step to Grevel, if it can draw such pixels. When
// none is left, the codecs that failed with a frame get another chance: it may have been the frame.
OSErr ChainBuilder::findWorkingChain() {
  const bool suitsGrevel = isDepth(formatOf(*work_.pixels));
  for (bool isLastTry = false;;) {
    OSErr error;
    while ((error = ICMSequenceGetChain()) == noErr) {
      if (ICMSequenceBuildChain() == noErr) return noErr;
    }
    if (error != noCodec) return error;
    const std::vector<Component> failed = shared_.search->blackList();
    if (suitsGrevel && !(shared_.search->flags() & chainEndsInBuffer)) {
      constexpr std::uint32_t others = chainHasTwoSteps | chainFillsBuffers;
      error = beginSearch((flags() & ~others) | chainEndsInBuffer);
      if (error != noErr) return error;
      for (const Component codec : failed) shared_.search->blackList(codec);
    } else if (failed.empty() || keepsImage_ || std::exchange(isLastTry, true)) {
      return reason_ ? reason_ : noCodec;
    } else if (const OSErr again = beginSearch(flags())) {
      return again;
    }
  }
}

// For a frame that must not change the chain. The next one may, and looks for codecs anew.
OSErr ChainBuilder::findSameCodecs() {
  OSErr error = beginSearch(flags());
  while (error == noErr && (error = ICMSequenceGetChain()) == noErr) {
    if (ICMSequenceBuildChain() == noErr) return noErr;
  }
  root_->changes |= mustChooseCodec;
  return error == noCodec ? cannotShowAgain : error;
}

void ChainBuilder::noteFailure(int step, OSErr error) {
  if (error == memFullErr || error == componentNotThreadSafeErr) reason_ = error;
  shared_.search->chainFailed(shared_.chain, step);
}

OSErr ChainBuilder::run() {
  if (root_->changes & matrixMoved && shared_.search &&
      shared_.search->replaceMatrix(root_->matrix) != noErr) {
    root_->changes |= matrixChanged;
  }
  const bool isOver = isSearchOver(), keepsCodecs = root_->flags & frameKeepsCodecs;
  OSErr error = !isOver && shared_.chain ? ICMSequenceBuildChain() : noCodec;
  if (error != noErr && keepsCodecs) {
    error = findSameCodecs();
  } else if (error != noErr) {
    error = isOver || keepsImage_ ? beginSearch(flags()) : noErr;
    if (error == noErr) error = keepsImage_ && !shown_ ? noCodec : findWorkingChain();
  }
  if (error != noErr && keepsImage_ && !keepsCodecs) error = showWithGrevel();
  if (error == noErr) {
    AdjustCodecChainGammaLevel(root_);
  } else if (!keepsImage_ && !keepsCodecs) {
    removeNextStages(root_);
    closeCodec(root_);
  }
  return error;
}

// No codec goes on from the buffer to this destination, but the image is there.
OSErr ChainBuilder::showWithGrevel() {
  const bool isWhole = root_->imageBuffer && isCopiedUpright(root_) &&
                       isDepth(formatOf(**GetPortPixMap(root_->imageBuffer))) &&
                       (**GetPortPixMap(root_->imageBuffer)).bounds == boundsOf(**root_->description);
  if (!isWhole) return cannotShowAgain;
  removeNextStages(root_);
  shared_.chain = nullptr;
  root_->changes |= mustChooseCodec;
  return noErr;
}

// --- Building it

OSErr ChainBuilder::ICMSequenceBuildChain() {
  const int count = shared_.chain->count;
  const bool endsInBuffer = shared_.search->flags() & (chainEndsInBuffer | chainFillsBuffers);
  std::vector<ChainStage> steps(static_cast<std::size_t>(count));
  std::vector<ICMSequence> stages;
  OSErr error = noErr;
  for (int i = 0; i < count && error == noErr; ++i) {
    error = shared_.search->getStep(shared_.chain, i + 1, &steps[static_cast<std::size_t>(i)]);
  }
  if (error != noErr) return error;
  if (const std::size_t other = root_->flags & frameKeepsCodecs ? firstOtherStep(steps) : 0) {
    noteFailure(static_cast<int>(other), cannotShowAgain);
    return cannotShowAgain;
  }
  ICMSequence stage = root_;
  for (int i = 0; i < count; ++i, stage = stage->nextStage) {
    ChainStage& step = steps[static_cast<std::size_t>(i)];
    if (!(keepsImage_ && i == 0)) error = openCodec(stage, step.codec);
    if (error != noErr) {
      shared_.search->blackList(step.codec);
      noteFailure(i + 1, error);
      return error;
    }
    if (!(keepsImage_ && i == 0)) {
      if (isWideOpen(step.clip.get())) step.clip.reset();
      replaceRegion(&stage->work.clip, step.clip.release());
      // What is in the image buffer lies in another place.
      const StageWork& old = stage->work;
      const bool isMoved =
          old.source != step.source || old.destination != step.destination || !(old.matrix == step.matrix);
      stage->news |= isMoved && stage->imageBuffer ? std::uint32_t{codecConditionAllNew}
                                                   : newsIn(root_->changes | stage->changes);
      stage->work = {step.source, step.destination, step.matrix, step.mode, stage->work.clip};
    }
    stages.push_back(stage);
    if (i + 1 == count) {
      removeNextStages(stage);
    } else if ((error =
                    ICMSequenceAddNewChannel(stage, step, steps[static_cast<std::size_t>(i) + 1].codec))) {
      noteFailure(i + 1, error);
      return error;
    }
  }
  // The last one first: a codec may want to make the buffer that it reads.
  for (int i = count - 1; i >= (keepsImage_ ? 1 : 0); --i) {
    const auto at = static_cast<std::size_t>(i);
    // Buffers of the graphics processor are the codec's business.
    if ((i + 1 < count || endsInBuffer) && steps[at].format != 'glop') {
      error = AllocateCodecImageBuffer(stages[at], steps[at]);
      if (error == noErr) error = stateRowBytes(stages[at]);
    } else if (stages[at]->imageBuffer) {
      RemoveBandWorld(stages[at]);
    }
    if (error == noErr) error = ICMSequencePreflightNewChannel(stages[at], steps[at]);
    if (error != noErr) {
      noteFailure(i + 1, error);
      return error;
    }
  }
  // Frames come out of the first codec in another order than they went in: the others must be able to drop
  // any of them.
  if (root_->capabilities.moreFlags & codecReordersFrames) {
    for (std::size_t i = 1; i < stages.size(); ++i) {
      if (CallComponentCanDo(stages[i]->codec, ImageCodecFlushFrameAtTimeSelector)) continue;
      noteFailure(static_cast<int>(i) + 1, noCodec);
      return noCodec;
    }
  }
  ++root_->chainSeed;
  if (SessionDestination* session = root_->session) {
    const MRDictionaryRef attributes = ChainSearch::getPixelBufferAttributes(shared_.chain);
    MRRelease(std::exchange(session->chainAttributes, MRRetain(attributes)));
  }
  return noErr;
}

// The number of the first step that the stages as they are do not do; 0 when they do all.
std::size_t ChainBuilder::firstOtherStep(const std::vector<ChainStage>& steps) const {
  const bool endsInBuffer = shared_.search->flags() & (chainEndsInBuffer | chainFillsBuffers);
  const ICMSequence* stage = &root_;
  for (std::size_t i = 0; i < steps.size(); ++i, stage = &(*stage)->nextStage) {
    if (!*stage) return i + 1;
    const ChainStage& step = steps[i];
    const StageWork& work = (*stage)->work;
    const GWorldPtr buffer = (*stage)->imageBuffer;
    const bool isLast = i + 1 == steps.size(), needsBuffer = !isLast || endsInBuffer;
    const bool isSameCodec = (*stage)->codec && (*stage)->codecComponent == step.codec;
    const bool isSameBuffer = needsBuffer ? buffer && work.destination == step.destination &&
                                                work.matrix == step.matrix &&
                                                formatOf(**GetPortPixMap(buffer)) == step.format
                                          : !buffer;
    const bool mayBeOther = isLast && root_->flags & frameMayEndOtherwise;
    if (!isSameBuffer || !(isSameCodec || mayBeOther) || (isLast && (*stage)->nextStage)) return i + 1;
  }
  return 0;
}

OSErr ChainBuilder::ICMSequenceAddNewChannel(ICMSequence stage, const ChainStage& step, Component nextCodec) {
  const auto colors = reinterpret_cast<CTabHandle>(Handle{step.colors});
  const Rect& size = step.destination;
  OwnedHandle made;
  if (const OSErr error =
          describeStage({step.format, size.right, size.bottom, root_->description, colors}, &made)) {
    return error;
  }
  const auto description = reinterpret_cast<ImageDescriptionHandle>(Handle{made});
  if (ICMSequence next = stage->nextStage) {
    Fixed gamma = 0;
    if (GetImageDescriptionGammaLevel(next->description, &gamma) == noErr) {
      SetImageDescriptionGammaLevel(description, gamma);
    }
    if (isDescribedBy(next, description)) return noErr;
    removeNextStages(stage);
  }
  const MatrixRecord matrix = rest(step.matrix, stage->matrix);
  ICMSequence next = nullptr;
  const OSErr error =
      DecompressSequenceBeginPrivate(&next,
                                     {description, nullptr, 0, stage->port, stage->device, nullptr, &matrix,
                                      copyMode, nullptr, stage->flags, stage->accuracy, nextCodec},
                                     stage, nullptr);
  if (error != noErr) return error;
  {
    // Others look through the sequences of a port meanwhile.
    const MutexHold hold(InitCodecManager()->sequenceLock);
    delete std::exchange(next->shared, &shared_);
  }
  stage->nextStage = next;
  return noErr;
}

OSErr ChainBuilder::ICMSequencePreflightNewChannel(ICMSequence stage, const ChainStage& step) {
  stage->capabilities = {};
  CodecParameters parameters(stage, work_, wholeImage(stage, stage->parent ? nullptr : work_.data));
  CodecDecompressParams& asked = parameters.record;
  asked.conditionFlags |= stage->news;
  if (const auto error = static_cast<OSErr>(ImageCodecPreDecompress(stage->codec, &asked))) return error;
  const std::uint32_t flags = stage->capabilities.flags, more = stage->capabilities.moreFlags;
  constexpr std::uint32_t onScreen = codecDrawsOnScreen | codecShowsOverlay;
  const OSType format = step.format == 'glop' ? step.format : formatOf(asked.destination);
  if (!keepsWord(stage, asked, format) || (flags & onScreen && stage->nextStage)) return codecCannotDoIt;
  stage->showsOverlay = flags & codecShowsOverlay || more & codecIsOverlay;
  stage->overlayIsInUse = more & codecOverlayIsInUse;
  enum : std::uint32_t { bufferIsAgp = 0x10, bufferIsPci = 0x20 };
  stage->imageBufferFlags[0] = (flags & onScreen && !(more & bufferIsAgp)) || more & bufferIsPci;
  stage->imageBufferFlags[1] = more & bufferIsAgp;
  stage->firstFill = asked.fillsFirst ? asked.fillColor : -1;
  return noErr;
}

// Whether the stages that follow can go on with a part of the image.
bool ChainBuilder::mayPassInBands(ICMSequence stage) const {
  if (root_->session && !stage->nextStage) return false;
  const bool buildsOnLast = !stage->parent && (*stage->description)->temporalQuality != 0;
  const bool isShownLater =
      root_->flags & (frameUpdatesNoScreen | frameUsesImageBuffer) || root_->screens.areSeveral;
  if (buildsOnLast || isShownLater || root_->matte ||
      GetMatrixType(&stage->work.matrix) != identityMatrixType) {
    return false;
  }
  for (ICMSequence next = stage->nextStage; next; next = next->nextStage) {
    const MatrixRecord& matrix = next->work.matrix;
    if (GetMatrixType(&matrix) > scaleTranslateMatrixType || matrix.a <= 0 || matrix.d <= 0) return false;
  }
  return stage->nextStage || isCopiedUpright(root_);
}

OSErr ChainBuilder::AllocateCodecImageBuffer(ICMSequence stage, const ChainStage& step) {
  if (stage->nextStage && takeCodecsBuffer(stage, step)) return noErr;
  ImageBufferWish wish{step.format, step.destination, reinterpret_cast<CTabHandle>(Handle{step.colors})};
  if (isLargeImage(step.format, wish.bounds) && mayPassInBands(stage)) {
    stage->capabilities = {};
    CodecParameters parameters(stage, work_, wholeImage(stage, stage->parent ? nullptr : work_.data));
    const bool isWhole = ImageCodecPreDecompress(stage->codec, &parameters.record) != noErr ||
                         stage->capabilities.flags & codecMasksItself;
    if (!isWhole) {
      wish.bandMinimum = stage->capabilities.bandMinimum;
      wish.bandIncrement = stage->capabilities.bandIncrement;
    }
  }
  if (const OSErr error = makeImageBuffer(stage, wish)) return error;
  return noErr;
}

// The codec that reads the buffer may have better memory for it.
bool ChainBuilder::takeCodecsBuffer(ICMSequence stage, const ChainStage& step) {
  const ICMSequence reader = stage->nextStage;
  const ComponentInstance codec = reader->codec;
  const bool makesWorld = CallComponentCanDo(codec, ImageCodecNewImageGWorldSelector);
  const bool makesMemory = CallComponentCanDo(codec, ImageCodecNewImageBufferMemorySelector);
  if (!makesWorld && !makesMemory) return false;
  if (stage->imageBuffer && stage->bufferCodec == codec &&
      (**GetPortPixMap(stage->imageBuffer)).bounds == step.destination &&
      formatOf(**GetPortPixMap(stage->imageBuffer)) == step.format) {
    return true;
  }
  CodecParameters parameters(reader, work_, wholeImage(reader, nullptr));
  GWorldPtr world = nullptr;
  BufferKind kind = BufferKind::codecsWorld;
  if (!makesWorld || ImageCodecNewImageGWorld(codec, &parameters.record, &world, 0) != noErr) world = nullptr;
  if (world && formatOf(**GetPortPixMap(world)) != step.format) {
    ImageCodecDisposeImageGWorld(codec, world);
    world = nullptr;
  }
  if (!world && makesMemory) {
    kind = BufferKind::codecsMemory;
    const PixMap& memory = parameters.record.destination;
    if (newBufferMemory(stage, &parameters.record) != noErr) return false;
    const auto colors = reinterpret_cast<CTabHandle>(Handle{step.colors});
    if (KMNewGWorldFromPtr(&world, step.format, &step.destination, colors, nullptr, 0, memory.baseAddr,
                           KMGetPixMapPtrRowBytes(&memory)) != noErr) {
      CDSequenceDisposeMemory(reader, memory.baseAddr);
      return false;
    }
  }
  if (!world) return false;
  RemoveBandWorld(stage);
  LockPixels(GetPortPixMap(world));
  stage->imageBuffer = world;
  stage->bufferKind = kind;
  stage->bufferCodec = codec;
  stage->news = codecConditionAllNew;
  stage->changes |= hasImageBuffer | bufferIsNew;
  return true;
}

}  // namespace

OSErr buildCodecChain(ICMSequence root, const FrameWork& work, bool keepsImage) {
  return withoutExceptions([&]() -> OSErr { return ChainBuilder(root, work, keepsImage).run(); });
}

OSErr openFirstCodec(ICMSequence root) {
  const Component wanted = root->wantedCodec;
  OSErr error = openCodec(root, wanted);
  for (ExtensionWalk walk(root->description); error != noErr && walk.next();) {
    if (walk.type() != 'subs' || walk.data().size() < sizeof(OSType)) continue;
    const OSType type = *reinterpret_cast<const Big<OSType>*>(walk.data().data());
    if (const Component codec = FindNextCodecComponent(nullptr, type, false, installedCodecs)) {
      error = openCodec(root, codec);
    }
  }
  return error;
}

void reportFailure(ICMSequence stage) {
  SequenceShared& shared = *stage->shared;
  if (!shared.search || !shared.chain) return;
  withoutExceptions(
      [&] {
        shared.search->blackList(stage->codecComponent);
        shared.search->chainFailed(shared.chain, stage->depthInChain + 1);
      },
      [&] { disposeChainSearch(&shared); });
  shared.chain = nullptr;
}

bool CanReplaceChainSearchMatrix(ICMSequence root, const MatrixRecord& matrix) {
  const SequenceShared& shared = *root->shared;
  return shared.search && shared.chain && !(shared.search->flags() & chainEndsInBuffer) &&
         shared.search->canReplaceMatrix(matrix);
}

void disposeChainSearch(SequenceShared* shared) {
  shared->chain = nullptr;
  delete std::exchange(shared->search, nullptr);
}
