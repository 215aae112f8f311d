/*
 * Runs the frames of a sequence through a row of codecs. ChainBuilder::run first tries the chain
 * that is there, then takes chains from the search until build accepts one. build connects the
 * stages, opens their codecs, prepares them from the last to the first and checks the order of
 * frames; a refusal is reported to the search before the next chain is asked for. The search and
 * its current chain live in the shared record of the stages and last from frame to frame. The
 * chain points into the search, so it must be forgotten when the search goes.
 */
#include "imagesequence/chain/building.h"

#include <memory>
#include <utility>

#include "foundation/mutexes.h"
#include "host/errors.h"
#include "host/grevel/pictures.h"
#include "host/pixel_formats.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/extensions.h"
#include "imagecodec/pixel_formats.h"
#include "imagesequence/chain/buffers.h"
#include "imagesequence/chain/gamma.h"
#include "imagesequence/chain/search.h"
#include "imagesequence/chain/stage.h"
#include "imagesequence/chain/stage_description.h"
#include "imagesequence/decompression/image_buffer.h"
#include "imagesequence/sequence.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/image_descriptions.h"
#include "movie/handles.h"

namespace {

// matrixMoved is not among them: run first lets the search replace its matrix, and turns the
// change into matrixChanged when that fails.
constexpr std::uint32_t searchChanges = matrixChanged | sourceRectChanged | maskChanged | matteChanged |
                                        modeChanged | accuracyChanged | mustChooseCodec;

// Apart from the length of its rows, which depends on the buffer.
bool isDescribedBy(ICMSequence stage, ImageDescriptionHandle wanted) {
  // Compared on a copy, so that the stage keeps its own row length. The version is taken from the
  // wanted description and so cannot make a difference. Without memory for the copy the stage
  // counts as different and is made anew.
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
  // Why the chain will not do, and the number of the step that is to blame. False: it will.
  struct Refusal {
    Refusal() = default;
    // Indexes start at 0 and steps at 1, as the search counts them: index 1 becomes step 2. Step 0
    // means no refusal.
    Refusal(std::size_t index, OSErr reason) : step(static_cast<int>(index) + 1), error(reason) {}
    explicit operator bool() const { return error != noErr; }

    int step = 0;
    OSErr error = noErr;
  };

  std::uint32_t flags() const;
  bool isSearchOver() const;
  bool isKnownRefusal();
  void noteRefusal();
  OSErr beginSearch(std::uint32_t flags);
  OSErr findWorkingChain();
  OSErr findSameCodecs();
  OSErr getChain();
  OSErr showWithGrevel();

  bool endsInBuffer() const { return shared_.search->flags() & (chainEndsInBuffer | chainFillsBuffers); }
  bool staysAsItIs(std::size_t step) const { return keepsImage_ && step == 0; }
  OSErr build();
  Refusal findOtherStep(const std::vector<ChainStage>& steps) const;
  Refusal connectStages(std::vector<ChainStage>& steps);
  OSErr addStage(ICMSequence stage, const ChainStage& step, Component nextCodec);
  Refusal openCodecs(const std::vector<ChainStage>& steps);
  Refusal prepareCodecs(const std::vector<ChainStage>& steps, BufferChanges& buffers);
  Refusal checkOrder() const;

  const ICMSequence root_;
  const FrameWork& work_;
  SequenceShared& shared_;
  const bool keepsImage_;
  // The chain whose first image is to be shown again.
  std::unique_ptr<ChainSearch> shownBy_;
  // It points into the search held by shownBy_, which must live as long as this is used.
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
  // Only Grevel draws through a matte, asks a device's own search for colours, and records pictures.
  if (root_->matte || root_->endsInGrevel || root_->bits || CheckPictureRecording())
    return flags | chainEndsInBuffer;
  // Without a buffer the stages can match one step at most: findOtherStep wants a buffer behind a
  // step that another follows.
  if (root_->flags & frameKeepsCodecs && !root_->imageBuffer) flags |= chainHasOneStep;
  if (root_->flags & (frameUpdatesNoScreen | frameUsesImageBuffer)) flags |= chainHasTwoSteps;
  return flags;
}

bool ChainBuilder::isSearchOver() const {
  const ChainSearch* search = shared_.search;
  if (!search || root_->changes & searchChanges || !search->suits(*work_.pixels)) return true;
  const std::uint32_t wanted = flags();
  // A search that ends in a buffer may go on when this is no longer wanted, which keeps the chains
  // that findWorkingChain found for Grevel. The reverse needs a new search. Where two steps are
  // wanted, a chain of two or more already has its buffer, while a chain of one step may draw
  // straight to the destination.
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
  // Grevel does the last step and applies the mode and the clip then, so the codecs just copy.
  if (flags & chainEndsInBuffer) {
    wish.mode = copyMode;
    wish.clip = nullptr;
    // An upright copy asks for the whole image unscaled, which is what showWithGrevel later needs
    // in the buffer.
    if (isCopiedUpright(root_)) {
      wish.source = boundsOf(**root_->description);
      wish.matrix = identityMatrix;
    }
  }
  auto search = std::make_unique<ChainSearch>(wish);
  if (search->error() != noErr) return search->error();
  // The old search is kept aside, not deleted, since its chain is needed below. A later call in
  // the same run must not take a newer chain for the shown one.
  if (keepsImage_ && shared_.chain && !shown_) {
    shownBy_.reset(std::exchange(shared_.search, nullptr));
    shown_ = shared_.chain;
  }
  if (shown_) search->require(shown_);
  delete std::exchange(shared_.search, search.release());
  shared_.chain = nullptr;
  return noErr;
}

OSErr ChainBuilder::getChain() {
  shared_.chain = nullptr;
  const OSErr error = shared_.search->findBest(&shared_.chain);
  if (shared_.chain) return noErr;
  if (isOfOneCodec(error)) reason_ = error;
  // An empty answer and an error of one codec both count as noCodec, so that the caller goes on to
  // its next attempt. Other errors end the search.
  return error == noErr || error == reason_ ? noCodec : error;
}

// One chain after the other, then those that leave the last step to Grevel, if it can draw such pixels. When
// none is left, the codecs that failed with a frame get another chance: it may have been the frame.
OSErr ChainBuilder::findWorkingChain() {
  const bool suitsGrevel = isGrevels(formatOf(*work_.pixels));
  // With a format that Grevel draws, flags that ask for no buffer at the end, and codecs that
  // fail, there are up to four rounds: direct chains, chains that end in a buffer without the
  // failed codecs, then both again with the failed codecs allowed. isLastTry is set when the third
  // begins and ends the loop after the fourth.
  for (bool isLastTry = false;;) {
    OSErr error;
    while ((error = getChain()) == noErr) {
      if (build() == noErr) return noErr;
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
  while (error == noErr && (error = getChain()) == noErr) {
    if (build() == noErr) return noErr;
  }
  root_->changes |= mustChooseCodec;
  return error == noCodec ? cannotShowAgain : error;
}

bool ChainBuilder::isKnownRefusal() {
  SequenceShared::Refusal& refusal = shared_.refusal;
  // The mark is cleared first and set again if nothing has changed since: the same data size,
  // flags and set of installed codecs, and no new changes. Otherwise the changes that noteRefusal
  // took away are put back, so that the search sees them.
  if (!std::exchange(refusal.isKnown, false)) return false;
  refusal.isKnown = root_->changes == 0 && !keepsImage_ && refusal.dataSize == root_->dataSize &&
                    refusal.codecSeed == GetComponentTypeModSeed('imdc') && refusal.chainFlags == flags();
  if (!refusal.isKnown) root_->changes |= refusal.changes;
  return refusal.isKnown;
}

void ChainBuilder::noteRefusal() {
  shared_.refusal = {true, root_->dataSize, GetComponentTypeModSeed('imdc'), flags(),
                     root_->changes.exchange(0)};
}

OSErr ChainBuilder::run() {
  if (isKnownRefusal()) return noCodec;
  if (root_->changes & matrixMoved && shared_.search &&
      shared_.search->replaceMatrix(root_->matrix) != noErr) {
    root_->changes |= matrixChanged;
  }
  const bool isOver = isSearchOver(), keepsCodecs = root_->flags & frameKeepsCodecs;
  OSErr error = !isOver && shared_.chain ? build() : noCodec;
  if (error != noErr && keepsCodecs) {
    error = findSameCodecs();
  } else if (error != noErr) {
    // A search that is still good goes on with its next chain; an image to be shown again needs a
    // new search that knows of the old chain.
    error = isOver || keepsImage_ ? beginSearch(flags()) : noErr;
    if (error == noErr) error = keepsImage_ && !shown_ ? noCodec : findWorkingChain();
  }
  if (error != noErr && keepsImage_ && !keepsCodecs) error = showWithGrevel();
  if (error == noErr) {
    AdjustCodecChainGammaLevel(root_);
  } else if (!keepsImage_ && !keepsCodecs) {
    removeNextStages(root_);
    closeCodec(root_);
    // Only a lack of codecs is remembered. Short memory may pass, so after such an error the next
    // frame tries again.
    if (error == noCodec) noteRefusal();
  }
  return error;
}

// No codec goes on from the buffer to this destination, but the image is there.
OSErr ChainBuilder::showWithGrevel() {
  // The buffer has to have the size of the image: if one of 320 by 240 was decoded at half size,
  // 160 by 120, the answer is cannotShowAgain.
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

// A chain that is refused leaves the image buffers as they were.
OSErr ChainBuilder::build() {
  std::vector<ChainStage> steps(static_cast<std::size_t>(shared_.chain->count));
  for (std::size_t i = 0; i < steps.size(); ++i) {
    if (const OSErr error = shared_.search->getStep(shared_.chain, static_cast<int>(i) + 1, &steps[i]))
      return error;
  }
  // Declared before the stages change, so that a return below without accept puts the buffers
  // back.
  BufferChanges buffers(work_);
  // A frame that keeps its codecs is checked before any stage is touched.
  Refusal refusal = root_->flags & frameKeepsCodecs ? findOtherStep(steps) : Refusal{};
  if (!refusal) refusal = connectStages(steps);
  if (!refusal) refusal = openCodecs(steps);
  if (!refusal) refusal = prepareCodecs(steps, buffers);
  if (!refusal) refusal = checkOrder();
  if (refusal) {
    if (refusal.error == memFullErr || refusal.error == componentNotThreadSafeErr) reason_ = refusal.error;
    shared_.search->chainFailed(shared_.chain, refusal.step);
    return refusal.error;
  }
  buffers.accept(root_);
  ++root_->chainSeed;
  if (SessionDestination* session = root_->session) {
    const MRDictionaryRef attributes = ChainSearch::getPixelBufferAttributes(shared_.chain);
    // The new attributes are retained before the old ones are released, as both may be the same
    // object.
    MRRelease(std::exchange(session->chainAttributes, MRRetain(attributes)));
  }
  return noErr;
}

ChainBuilder::Refusal ChainBuilder::connectStages(std::vector<ChainStage>& steps) {
  ICMSequence stage = root_;
  for (std::size_t i = 0; i < steps.size(); ++i, stage = stage->nextStage) {
    if (!staysAsItIs(i)) setWork(stage, steps[i], root_->changes | stage->changes);
    if (i + 1 == steps.size()) {
      // Stages left over from a longer chain go here: of three old ones a chain of two keeps at
      // most two.
      removeNextStages(stage);
    } else if (const OSErr error = addStage(stage, steps[i], steps[i + 1].codec)) {
      return {i, error};
    }
  }
  return {};
}

ChainBuilder::Refusal ChainBuilder::openCodecs(const std::vector<ChainStage>& steps) {
  ICMSequence stage = root_;
  for (std::size_t i = 0; i < steps.size(); ++i, stage = stage->nextStage) {
    if (staysAsItIs(i)) continue;
    if (const OSErr error = openCodec(stage, steps[i].codec)) {
      shared_.search->blackList(steps[i].codec);
      return {i, error};
    }
  }
  return {};
}

// The last one first: a codec may want to make the buffer that it reads.
ChainBuilder::Refusal ChainBuilder::prepareCodecs(const std::vector<ChainStage>& steps,
                                                  BufferChanges& buffers) {
  ICMSequence stage = lastStage(root_);
  // i is already lowered when staysAsItIs sees it: with two steps and a kept image, index 1 is
  // prepared and index 0 ends the loop.
  for (std::size_t i = steps.size(); i-- > 0 && !staysAsItIs(i); stage = stage->parent) {
    OSErr error = noErr;
    // Buffers of the graphics processor are the codec's business.
    if ((stage->nextStage || endsInBuffer()) && steps[i].format != 'glop') {
      error = buffers.make(stage, steps[i]);
      if (error == noErr) error = stateRowBytes(stage);
    } else {
      buffers.remove(stage);
    }
    if (error == noErr) error = prepareCodec(stage, steps[i], work_);
    if (error != noErr) return {i, error};
  }
  return {};
}

// Frames may come out of the first codec in another order than they went in: the others must be able to drop
// any of them.
ChainBuilder::Refusal ChainBuilder::checkOrder() const {
  if (!(root_->capabilities.moreFlags & codecReordersFrames)) return {};
  std::size_t step = 1;
  for (ICMSequence stage = root_->nextStage; stage; stage = stage->nextStage, ++step) {
    if (!CallComponentCanDo(stage->codec, ImageCodecFlushFrameAtTimeSelector)) return {step, noCodec};
  }
  return {};
}

// The first step that the stages as they are do not do.
ChainBuilder::Refusal ChainBuilder::findOtherStep(const std::vector<ChainStage>& steps) const {
  const ICMSequence* stage = &root_;
  for (std::size_t i = 0; i < steps.size(); ++i, stage = &(*stage)->nextStage) {
    if (!*stage) return {i, cannotShowAgain};
    const ChainStage& step = steps[i];
    const StageWork& work = (*stage)->work;
    const GWorldPtr buffer = (*stage)->imageBuffer;
    const bool isLast = i + 1 == steps.size(), needsBuffer = !isLast || endsInBuffer();
    const bool isSameCodec = (*stage)->codec && (*stage)->codecComponent == step.codec;
    const bool isSameBuffer = needsBuffer ? buffer && work.destination == step.destination &&
                                                work.matrix == step.matrix &&
                                                formatOf(**GetPortPixMap(buffer)) == step.format
                                          : !buffer;
    const bool mayBeOther = isLast && root_->flags & frameMayEndOtherwise;
    // A step fits if its buffer does and its codec is the same. The last one may have another
    // codec when the frame allows it, but no stages behind it.
    if (!isSameBuffer || !(isSameCodec || mayBeOther) || (isLast && (*stage)->nextStage))
      return {i, cannotShowAgain};
  }
  return {};
}

OSErr ChainBuilder::addStage(ICMSequence stage, const ChainStage& step, Component nextCodec) {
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
    // The old gamma level is taken over so that it does not count as a difference; run adjusts the
    // levels once the chain works.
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
    // The new stage was begun with a shared record of its own. It gets the root's instead, so that
    // the stages know one search and one chain.
    delete std::exchange(next->shared, &shared_);
  }
  stage->nextStage = next;
  return noErr;
}

}  // namespace

OSErr buildCodecChain(ICMSequence root, const FrameWork& work, bool keepsImage) {
  return withoutExceptions([&]() -> OSErr { return ChainBuilder(root, work, keepsImage).run(); });
}

OSErr openFirstCodec(ICMSequence root) {
  const Component wanted = root->wantedCodec;
  OSErr error = openCodec(root, wanted);
  for (ExtensionWalk walk(root->description); error != noErr && walk.next();) {
    // The extension has to hold at least a type, four bytes with the highest first. The walk ends
    // with the first codec that opens; if none does, the last error is returned.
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
        // A stage of depth 0 is step 1. If noting the failure throws, the search is given up as a
        // whole.
        shared.search->chainFailed(shared.chain, stage->depthInChain + 1);
      },
      [&] { disposeChainSearch(&shared); });
  // With no chain but the search still there, run goes on with the next chain.
  shared.chain = nullptr;
}

bool CanReplaceChainSearchMatrix(ICMSequence root, const MatrixRecord& matrix) {
  const SequenceShared& shared = *root->shared;
  // A search that ends in a buffer may work with the identity matrix instead of the sequence's,
  // see beginSearch, so it is not asked.
  return shared.search && shared.chain && !(shared.search->flags() & chainEndsInBuffer) &&
         shared.search->canReplaceMatrix(matrix);
}

void disposeChainSearch(SequenceShared* shared) {
  shared->chain = nullptr;
  delete std::exchange(shared->search, nullptr);
}
