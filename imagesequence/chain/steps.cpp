/*
 * Extends a partial chain of codecs by one step, or begins a chain. The constructor takes over
 * what the chain so far has left to do; insertPossibleChains then looks for codecs that read its
 * output. What a codec can do becomes an Offer, taken from its recorded abilities or, without
 * these, from its answer to ImageCodecPreDecompress. insert turns an Offer into steps, one for
 * each usable mix of format, clipping, share of the matrix and transfer mode, and queues them by
 * total cost. The results are left in the search, in steps_ and queue_.
 */
#include "imagesequence/chain/steps.h"

#include <algorithm>

#include "host/drop_error.h"
#include "host/fixed.h"
#include "host/grevel/errors.h"
#include "host/grevel/shapes.h"
#include "host/pixel_formats.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/extensions.h"
#include "imagecodec/pixel_formats.h"
#include "imagecodec/pixel_transfer.h"
#include "imagesequence/chain/buffer_attributes.h"
#include "imagesequence/chain/stage_description.h"
#include "imagesequence/sequence.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"

namespace {

// Zero and values that are negative as signed numbers name no component; insertPossibleChains then
// looks through the installed codecs.
bool isNamed(Component codec) { return Word(codec).to<std::intptr_t>() > 0; }

bool has(const std::vector<OSType>& list, OSType value) {
  return std::find(list.begin(), list.end(), value) != list.end();
}

MatrixRecord translation(std::int16_t x, std::int16_t y) {
  MatrixRecord matrix = identityMatrix;
  TranslateMatrix(&matrix, x * 0x10000, y * 0x10000);
  return matrix;
}

// A smaller picture may have no pixel that begins where the part does.
bool beginsAndEndsWithPixels(const Rect& part, const MatrixRecord& matrix) {
  FixedPoint corners[] = {{part.left * fixedOne, part.top * fixedOne},
                          {part.right * fixedOne, part.bottom * fixedOne}};
  TransformFixedPoints(&matrix, corners, 2);
  // The OR gathers the fractions of all four numbers for one test. At half size a left edge of 3
  // becomes 0x18000, which leaves a fraction and fails; 4 becomes 0x20000 and passes.
  return (corners[0].x | corners[0].y | corners[1].x | corners[1].y) % fixedOne == 0;
}

bool isAtOrigin(const Rect& rect) { return rect.left == 0 && rect.top == 0; }

std::int32_t missing(std::int32_t length, std::int32_t multiple) {
  // A length of 13 with a multiple of 8 lacks 8 - 5 = 3. The outer remainder turns the 8 that a
  // length of 16 would give into 0.
  return multiple > 0 ? (multiple - length % multiple) % multiple : 0;
}

Rect enlarged(Rect rect, std::int32_t width, std::int32_t height) {
  // A Rect holds 16-bit numbers, so the sum is capped before the cast.
  rect.right = static_cast<std::int16_t>(std::min(rect.right + width, 0x7FFF));
  rect.bottom = static_cast<std::int16_t>(std::min(rect.bottom + height, 0x7FFF));
  return rect;
}

}  // namespace

StepMaker::StepMaker(ChainSearch& search, ChainStep* chain)
    : search_(search), wish_(search.wish_), chain_(chain) {
  // With a chain, its last step says what is left to do; without one, the work begins with the
  // image itself and the entire wish.
  if (chain) {
    type_ = chain->outputType();
    format_ = chain->format;
    depth_ = KMGetPixelFormatDepthForImageDescription(format_);
    accumulated_ = chain->accumulated;
    wanted_ = chain->remaining;
    source_ = chain->source;
    destination_ = chain->destination;
    clip_ = chain->clip;
    extractionClip_ = chain->extractionClip;
    mustExtract_ = !chain->hasExtracted;
  } else {
    type_ = format_ = search.codecType_;
    depth_ = search.depth_;
    wanted_ = wish_.matrix;
    source_ = wish_.source;
    destination_ = search.bounds_;
    clip_ = search.clipClass_;
    extractionClip_ = search.extractionClipClass_;
    mustExtract_ = search.extracts_;
  }
  // Uses mustExtract_ and accumulated_, so it has to follow the branches above. A part whose edges
  // fall between two pixels of the scaled image is not offered for extraction.
  canExtract_ = mustExtract_ && beginsAndEndsWithPixels(wish_.source, accumulated_);
}

OSErr StepMaker::insertPossibleChains() {
  if (chain_ && chain_->isTerminal) return noErr;
  if (chain_) return insertOfType(type_);
  if (isNamed(wish_.codec)) return insertPossibleChainsUsingCodec(wish_.codec, type_);
  if (const OSErr error = insertOfType(type_)) return error;
  // Runs only while the queue is empty, so a 'subs' type is tried only when the codecs for the
  // image's own type have given no step. type_ and format_ change with it because reads compares
  // against both.
  for (ExtensionWalk walk(wish_.description); search_.queue_.isEmpty() && walk.next();) {
    if (walk.type() != 'subs' || walk.data().size() < sizeof(OSType)) continue;
    // The codec reads this image as one of another type.
    type_ = format_ = *reinterpret_cast<const Big<OSType>*>(walk.data().data());
    if (const OSErr error = insertOfType(type_)) return error;
  }
  return noErr;
}

OSErr StepMaker::insertOfType(OSType type) {
  for (Component codec = FindNextCodecComponent(nullptr, type, false, installedCodecs); codec;
       codec = FindNextCodecComponent(codec, type, false, installedCodecs)) {
    if (search_.isBlackListed(codec)) continue;
    if (const OSErr error = insertPossibleChainsUsingCodec(codec, type)) return error;
  }
  return noErr;
}

OSErr StepMaker::insertPossibleChainsUsingCodec(Component codec, OSType type) {
  ComponentDescription description;
  if (const OSErr error = GetComponentInfo(codec, &description, nullptr)) return error;
  // An instance is described by its component.
  const auto known = search_.abilities_->find(Word(description.flagsMask).to<Component>());
  // A codec without recorded abilities is asked directly. An error there rules out this codec
  // alone; only componentNotThreadSafeErr is noted for the search, and only if no error was noted
  // before.
  if (known == search_.abilities_->end()) {
    const OSErr error = insertPossibleChainsUsingPreDecompress(codec, type);
    if (error == componentNotThreadSafeErr && search_.error_ == noErr) search_.error_ = error;
    return noErr;
  }
  if (!known->second) {
    // Others may do it.
    if (search_.error_ == noErr) search_.error_ = malformedCharacterization;
    return noErr;
  }
  // Each way makes an offer of its own, so one codec can enter the queue several times with
  // different abilities and costs.
  for (const CodecAbilities& way : *known->second) {
    Offer offer{codec, type};
    if (!reads(way) || !fits(way, codec) || !chooseCosts(way, &offer.costs)) continue;
    describe(way, &offer);
    insert(offer);
  }
  return noErr;
}

void StepMaker::describe(const CodecAbilities& way, Offer* offer) const {
  offer->formats = way.formats;
  // Clip classes are ordered, so a codec that handles one class is taken to handle the lower ones
  // too.
  offer->clips = clip_ > 0 && way.clip && clip_ <= *way.clip;
  if (mustExtract_ && way.clip && *way.clip >= extractionClip_) {
    offer->clipsForExtraction = true;
    // With nothing else to clip the offer still has to allow clipping, or insertSteps would not
    // try to extract by means of a clip.
    offer->clips |= clip_ == 0;
  }
  offer->extracts = canExtract_ && way.extracts;
  offer->masks = way.masks == 2 || (way.masks == 1 && wish_.flags & chainMayMask);
  if (way.modes) {
    const auto does = [&](std::int16_t mode) {
      // Both sides get the dither bit, so it makes no difference: plain copyMode in the list also
      // answers for copyMode | ditherMode.
      const OSType dithered = static_cast<std::uint16_t>(mode | ditherMode);
      return std::any_of(way.modes->begin(), way.modes->end(),
                         [&](OSType other) { return (other | ditherMode) == dithered; });
    };
    offer->copies = does(copyMode);
    offer->hasWantedMode = does(wish_.mode);
  }
  if (!chain_) {
    const ImageDescription& image = **wish_.description;
    // An image 13 wide with a widthMultiple of 8 gets 3 extra columns. cannotComplete below then
    // keeps this step from being the last, as a later one has to cut them off.
    offer->extraWidth = missing(image.width, way.widthMultiple);
    offer->extraHeight = missing(image.height, way.heightMultiple);
  }
  offer->writesDestinationColors = way.writesDestinationColors;
  offer->costsNothingOnScreen = way.costsNothingOnScreen;
  offer->isTerminal = way.requirements & (drawsIntoDestination | drawsIntoScreen);
  offer->cannotComplete =
      way.requirements & isNeverLast || (way.requirements & isNeverLastOnScreen && search_.isOnScreen_) ||
      offer->extraWidth > 0 || offer->extraHeight > 0 || (wish_.flags & chainIsIndirect && !way.isIndirect) ||
      (search_.isUnaligned_ && !way.takesAnyBit);
  addShares(way.matrices, &offer->shares);
}

bool StepMaker::reads(const CodecAbilities& way) const {
  // A form of 0 stands for any depth. A way for 'raw ' can also read another type if it lists that
  // pixel format.
  if (way.source == type_) return has(way.forms, 0) || has(way.forms, static_cast<OSType>(depth_));
  return way.source == 'raw ' && has(way.forms, format_);
}

bool StepMaker::fits(const CodecAbilities& way, Component codec) const {
  const bool isSingle = wish_.flags & chainEndsInBuffer;  // something else draws the picture
  const bool dithers = wish_.mode & ditherMode, drawsOneField = wish_.flags & chainDrawsOneField;
  // In a rule, 1 forbids the case that is asked for and 2 the other one. Rule 2 with dithering
  // gives 2 & 1 = 0 and is allowed; without dithering 2 & 2 refuses it.
  const auto isAllowed = [](std::uint32_t rule, bool isAsked) { return !(rule & (isAsked ? 1 : 2)); };
  return wish_.accuracy >= way.leastAccuracy && wish_.accuracy <= way.mostAccuracy &&
         !(isSingle && way.requirements & (drawsIntoDestination | drawsIntoScreen)) &&
         !(way.requirements & drawsIntoScreen && !search_.isOnScreen_) &&
         !(way.requirements & isAlwaysFirst && chain_) && !(way.requirements & isNeverFirst && !chain_) &&
         !(way.isOnlyForPreferred && !isPreferredCodec(wish_.sequence, codec)) &&
         !(way.showsOverlay && wish_.flags & chainShowsNoOverlay) && isAllowed(way.fields, drawsOneField) &&
         isAllowed(way.dithering, dithers);
}

bool StepMaker::chooseCosts(const CodecAbilities& way, CostModel* costs) const {
  bool isFound = way.costs.empty();
  for (const CostModel& model : way.costs) {
    // A model that needs a processor bit which the search lacks is skipped: 3 against 1 leaves 2.
    // The loop goes on after a match, so the last fitting model wins; an empty list keeps the
    // offer's costs as they are.
    if (model.processor & ~search_.processor_) continue;
    *costs = model;
    isFound = true;
  }
  return isFound;
}

// --- The matrix

void StepMaker::addShares(const std::optional<std::uint32_t>& matrices, std::vector<Share>* shares) const {
  // Nothing is known of the matrices here, so the codec is offered without a transformation or,
  // for a pure move, with all of it.
  if (!matrices) {
    shares->push_back({identityMatrix, wanted_});
    if (GetMatrixType(&wanted_) == translateMatrixType) shares->push_back({wanted_, identityMatrix, true});
    return;
  }
  constexpr std::uint32_t doesNothing = 0x300801;
  // Any one of these bits is enough for a share that leaves the whole matrix to later steps.
  if (*matrices & doesNothing) shares->push_back({identityMatrix, wanted_});
  if (GetMatrixType(&wanted_) != identityMatrixType && *matrices & classifyMatrix(wanted_)) addWhole(shares);
  if (!shares->empty()) return;
  constexpr struct {
    std::uint32_t ability;
    Fixed x, y;
  } scales[] = {{0x2, 0x20000, 0x20000}, {0x4, 0x40000, 0x40000}, {0x8, 0x80000, 0x80000},
                {0x20, 0x10000, 0x8000}, {0x40, 0x8000, 0x10000}, {0x80, 0x8000, 0x8000},
                {0x100, 0x4000, 0x4000}, {0x200, 0x2000, 0x2000}};
  // Fixed scales are tried only when neither share above was possible. The factors are Fixed: when
  // a quarter, 0x4000, is wanted, a codec that halves with 0x8000 leaves another half to the next
  // step.
  for (const auto& scale : scales) {
    if (!(*matrices & scale.ability)) continue;
    MatrixRecord matrix = identityMatrix;
    matrix.a = scale.x;
    matrix.d = scale.y;
    shares->push_back({matrix, rest(matrix, wanted_)});
  }
}

// All of it, in the image's place or, for others to move it there, at the origin.
void StepMaker::addWhole(std::vector<Share>* shares) const {
  const Rect to = mapped(wish_.source, chained(accumulated_, wanted_));
  shares->push_back({wanted_, identityMatrix, !isAtOrigin(to)});
  if (isAtOrigin(to)) return;
  // If the picture lands at (40, 30), home takes it back to (0, 0), and away, the move by (40,
  // 30), remains for a later step. When nothing beyond a move is left in the matrix, this share is
  // not added.
  const MatrixRecord away = translation(to.left, to.top), home = rest(away, identityMatrix);
  const MatrixRecord matrix = chained(wanted_, home);
  if (GetMatrixType(&matrix) > translateMatrixType) shares->push_back({matrix, away});
}

void StepMaker::addSharesOf(const CodecDecompressParams& answer, std::vector<Share>* shares) const {
  const std::uint32_t flags = answer.capabilities->flags;
  const std::int16_t kind = GetMatrixType(&wanted_);
  const bool isUpright = kind <= scaleTranslateMatrixType && wanted_.a >= 0 && wanted_.d >= 0;
  if (flags & codecChoosesSize) {
    const Rect all{0, 0, answer.ownHeight, answer.ownWidth};
    // The codec dictates the size, so its share is whatever maps the image to that. Without an
    // ownRect this is ownWidth by ownHeight at the origin; an empty rectangle on either side gives
    // no share and therefore no step.
    const Rect& to = EmptyRect(&answer.ownRect) ? all : answer.ownRect;
    const Rect& from = flags & codecCanExtract ? source_ : destination_;
    if (EmptyRect(&to) || EmptyRect(&from)) return;
    MatrixRecord matrix;
    RectMatrix(&matrix, &from, &to);
    shares->push_back({matrix, matrix == wanted_ ? identityMatrix : rest(matrix, wanted_)});
    // When the codec's size is the wanted one and only the position differs, it can also draw in
    // place, which ends the chain.
    MatrixRecord placed = matrix;
    TranslateMatrixTo(&placed, wanted_.tx, wanted_.ty);
    if (isUpright && placed == wanted_ && !(matrix == wanted_))
      shares->push_back({wanted_, identityMatrix, true});
    return;
  }
  constexpr std::uint32_t transformsOldPixels = codecNeedsOldPixels | codecCanTransform;
  // A codec that transforms and needs the old pixels is not offered untransformed when the matrix
  // does more than scale upright and move.
  const bool mustTransform = (flags & transformsOldPixels) == transformsOldPixels && !isUpright;
  const bool canDoAll =
      kind >= scaleMatrixType && (flags & codecCanTransform || (flags & codecCanScale && isUpright));
  const bool onlyAll = canDoAll && answer.capabilities->moreFlags & codecTransformsAll;
  if (!mustTransform && !onlyAll) shares->push_back({identityMatrix, wanted_});
  if (kind == translateMatrixType) shares->push_back({wanted_, identityMatrix, true});
  if (canDoAll) addWhole(shares);
}

// --- Codecs that say nothing about themselves are asked as if they were to draw.

OSErr StepMaker::ask(ComponentInstance codec, CodecDecompressParams* answer, CodecCapabilities* capabilities,
                     OwnedHandle* description) const {
  answer->description = wish_.description;
  answer->sourceRect = source_;
  // A later step reads an image that no codec has written yet, so its description is made from the
  // chain. The caller holds the handle because the answer goes on pointing to it.
  if (chain_) {
    ChainStage stage;
    if (const OSErr error = search_.getStep(chain_, chain_->count, &stage)) return error;
    const auto colors = reinterpret_cast<CTabHandle>(Handle{stage.colors});
    const StageImage image{format_, destination_.right, destination_.bottom, wish_.description, colors};
    if (const OSErr error = describeStage(image, description)) return error;
    answer->description = reinterpret_cast<ImageDescriptionHandle>(Handle{*description});
  }
  // So that it has to say whether it can cut out any shape.
  OwnedRgn shape;
  RgnHandle clip = wish_.clip;
  if (chain_ && chain_->masks) {
    constexpr Rect small{0, 0, 16, 16};
    shape.reset(NewRgn());
    if (!shape) return memFullErr;
    OpenRgn();
    FrameOval(&small);
    CloseRgn(shape.get());
    clip = shape.get();
  } else if (GetMatrixType(&accumulated_) >= linearMatrixType) {
    clip = search_.destinationRgn_.get();
  }
  const PixMapForCodec pixels(search_.pixels_);
  answer->sequence = wish_.sequence;
  answer->stopLine = source_.bottom - source_.top;
  answer->conditionFlags = 0xFF9;
  answer->capabilities = capabilities;
  answer->port = wish_.port;
  answer->destination = pixels.record;
  answer->matrix = &wanted_;
  answer->matrixType = GetMatrixType(&wanted_);
  answer->accuracy = wish_.accuracy;
  answer->transferMode = wish_.mode;
  answer->destinationRect = mapped(source_, wanted_);
  answer->maskRegion = clip;
  answer->scale = scaleClassOf(source_, answer->destinationRect);
  return static_cast<OSErr>(ImageCodecPreDecompress(codec, answer));
}

void StepMaker::describe(const CodecDecompressParams& answer, const CodecCapabilities& capabilities,
                         Offer* offer) const {
  const std::uint32_t flags = capabilities.flags;
  if (capabilities.wantedPixelSize != 0) {
    offer->formats.push_back(static_cast<OSType>(capabilities.wantedPixelSize));
  }
  for (const Big<OSType>* format = answer.wantedPixelFormats; format && *format != 0; ++format) {
    // A format listed twice would make insertSteps build the same steps twice.
    if (!has(offer->formats, *format)) offer->formats.push_back(*format);
  }
  const std::int32_t clip = chain_ && chain_->masks ? std::int32_t{clippedToShape} : clip_;
  offer->clips = answer.maskRegion && (flags & codecCanMask || (flags & codecCanMaskRect && clip < 3) ||
                                       (flags & codecCanMaskRows && clip < 2));
  offer->masks = flags & codecMasksItself && (flags & codecMasksChain || wish_.flags & chainMayMask);
  offer->hasWantedMode = flags & codecCanTransferMode;
  offer->extracts = canExtract_ && flags & codecCanExtract;
  offer->writesDestinationColors = flags & codecWritesDestinationColors;
  offer->isTerminal = flags & (codecDrawsOnScreen | codecShowsOverlay);
  offer->extraWidth = std::max<std::int32_t>(capabilities.extendWidth, 0);
  offer->extraHeight = std::max<std::int32_t>(capabilities.extendHeight, 0);
  // These conditions only keep the codec from being the last; another step can still follow.
  offer->cannotComplete = (flags & codecNeedsBuffer && !(wish_.flags & chainEndsInBuffer)) ||
                          offer->extraWidth > 0 || offer->extraHeight > 0 ||
                          (wish_.flags & chainIsIndirect && !(flags & codecIsIndirect)) ||
                          (search_.isUnaligned_ && !(flags & codecTakesAnyBit));
  addSharesOf(answer, &offer->shares);
}

OSErr StepMaker::insertPossibleChainsUsingPreDecompress(Component codec, OSType type) {
  OwnedInstance opened;
  ComponentInstance instance = nullptr;
  // An instance that is open already is borrowed; one that is opened here belongs to opened and
  // lasts for this call.
  if (isOpenInstance(codec)) {
    instance = Word(codec).to<ComponentInstance>();
  } else if (const OSErr error = OpenAComponent(codec, opened.out())) {
    return error;
  } else {
    instance = opened;
  }
  CodecCapabilities capabilities;
  CodecDecompressParams answer{};
  OwnedHandle description;
  if (const OSErr error = ask(instance, &answer, &capabilities, &description)) return error;
  const std::uint32_t flags = capabilities.flags;
  const bool drawsOnScreenOnly = flags & (codecDrawsOnScreen | codecShowsOverlay);
  const bool isOverlay = flags & codecShowsOverlay || capabilities.moreFlags & codecIsOverlay;
  if ((drawsOnScreenOnly && !search_.isOnScreen_) || (isOverlay && wish_.flags & chainShowsNoOverlay) ||
      (!chain_ && flags & codecShowsOverlay) ||
      (answer.isOnlyForPreferred && !isPreferredCodec(wish_.sequence, codec))) {
    return noErr;
  }
  Offer offer{codec, type};
  describe(answer, capabilities, &offer);
  CodecInfo info{};
  ImageCodecGetCodecInfo(instance, &info);
  std::int32_t* const costs = offer.costs.coefficients;
  // Without recorded costs the codec's stated speed has to serve. info begins zeroed, and a speed
  // of 0 gives 100000.
  costs[0] = costs[4] = info.decompressionSpeed + 100000;
  if (isPreferredCodec(wish_.sequence, codec)) costs[6] = 0;
  insert(offer);
  return noErr;
}

// --- Making the steps

// The image may come out in its own size as long as one of the shares leaves the scaling to others.
Owned<MRDictionaryRef> StepMaker::attributesOf(const Offer& offer, const Share& share) const {
  // For a 640 by 480 image, a share that halves gives attributes of 320 by 240 if it is the only
  // one, but 640 by 480 if an identity share is offered too.
  const bool mayKeepSize = std::any_of(offer.shares.begin(), offer.shares.end(), [](const Share& each) {
    return GetMatrixType(&each.matrix) < scaleMatrixType;
  });
  const Rect to = mapped(destination_, mayKeepSize ? identityMatrix : share.matrix);
  return createPixelBufferAttributes(
      {offer.formats, to.right - to.left, to.bottom - to.top, offer.extraWidth, offer.extraHeight});
}

// False: nothing comes of the step, which can neither end a chain nor be continued.
bool StepMaker::insertStep(const Offer& offer, OSType format, bool clips, const Share& share,
                           std::int16_t mode) {
  // The queue and the chain's extensions keep the address of this step, so steps_ must not move
  // its elements when it grows.
  ChainStep& step = search_.steps_.emplace_back();
  step.format = format;
  step.mode = mode;
  if (wish_.flags & chainFillsBuffers) step.attributes = attributesOf(offer, share);
  configureChain(offer, share, clips, &step);
  // This comes before the address is stored anywhere, so pop_back can take the step away without
  // leaving a pointer to it.
  if (step.isTerminal && !step.isComplete) {
    search_.steps_.pop_back();
    return false;
  }
  if (chain_) chain_->extensions.insert(chain_->extensions.begin(), &step);
  search_.queue_.insert(&step, step.total);
  return true;
}

// False: nothing comes of any.
bool StepMaker::insertSteps(const Offer& offer) {
  const bool isPlain = (wish_.mode & ~ditherMode) == copyMode;
  bool isAny = false;
  for (const OSType format : offer.formats) {
    // Clipping is tried both ways because a later step may do it instead. Two formats, two shares
    // and both modes make 2 * 2 * 2 * 2 = 16 attempts for an offer that clips.
    for (const bool clips : {false, true}) {
      if (clips && !offer.clips) continue;
      for (const Share& share : offer.shares) {
        if (offer.copies) isAny |= insertStep(offer, format, clips, share, copyMode);
        // A plain wish is covered by the copyMode step; without the test for it the same step
        // would be made twice.
        if (offer.hasWantedMode && !isPlain) isAny |= insertStep(offer, format, clips, share, wish_.mode);
      }
    }
  }
  return isAny;
}

void StepMaker::insert(const Offer& offer) {
  // The second round, without extraction, is only for an offer whose extracting steps all came to
  // nothing.
  if (insertSteps(offer) || !offer.extracts) return;
  // Those that follow can still cut out the wanted part.
  Offer whole = offer;
  whole.extracts = false;
  insertSteps(whole);
}

void StepMaker::configureChain(const Offer& offer, const Share& share, bool clips, ChainStep* step) {
  step->previous = chain_;
  step->count = chain_ ? chain_->count + 1 : 1;
  step->codec = offer.codec;
  step->sourceType = offer.type;
  step->matrix = share.matrix;
  step->accumulated = chained(accumulated_, share.matrix);
  step->remaining = share.remaining;
  // chooseRects has to run before chooseClip, which may replace the source and hasExtracted.
  // isComplete below depends on the results of all three.
  const bool matches = chooseColors(offer, step);
  chooseRects(offer, step);
  if (clips) chooseClip(offer, step);

  const bool wasMasked = chain_ && chain_->masks;
  const bool isTurned = GetMatrixType(&share.matrix) >= linearMatrixType;
  step->masks = offer.masks || wasMasked;
  // Once a step has masked, the clip counts as a shape whatever it was before; otherwise a share
  // that is linear or more general takes the class of the overall clip.
  step->clip = step->masks ? std::int32_t{clippedToShape} : isTurned ? search_.overallClipClass_ : clip_;
  const bool copies = step->mode == copyMode;
  const bool hasMode = !copies || (wish_.mode & ~ditherMode) == copyMode;
  // A step may go without clipping only if there is nothing to cut and no earlier step has left a
  // mask.
  const bool isClipped = clips || (clip_ == nothingIsClipped && !wasMasked);
  const bool endsInBuffer = wish_.flags & chainEndsInBuffer;
  const bool isTooShort = wish_.flags & chainHasTwoSteps && !chain_;
  step->isComplete = matches && GetMatrixType(&step->remaining) == identityMatrixType && hasMode &&
                     isClipped && (step->hasExtracted || endsInBuffer) && !offer.cannotComplete &&
                     !isTooShort;
  if (wish_.flags & chainFillsBuffers) {
    // For buffers this replaces the answer above, so the remaining matrix, the clip and the mode
    // no longer count.
    step->isComplete = GetMatrixType(&share.matrix) <= scaleMatrixType && isFormatForBuffers(step->format);
  }
  // Dithering is for the last one, for the one that loses colours, and for the one that shrinks: it looks at
  // every pixel.
  const bool isScaled = GetMatrixType(&share.matrix) >= scaleMatrixType,
             losesColors = isIndexed(step->format) && !isIndexed(chain_ ? format_ : OSType(depth_));
  // copies still holds the answer from before this change, so a step that takes on dithering here
  // does not become terminal for it.
  if (copies && (step->isComplete || ((isScaled || losesColors) && wish_.mode == ditherMode)))
    step->mode = wish_.mode;
  // A buffer for others begins at the origin.
  step->isTerminal =
      clips || !copies || offer.isTerminal || share.isTerminal || !isAtOrigin(step->destination);
  finishChainCosts(offer, clips, step);
}

// Answers whether the pixels are as the destination has them.
bool StepMaker::chooseColors(const Offer& offer, ChainStep* step) const {
  // A grey depth is the indexed depth plus 0x20: 40 is 8 bits of grey, and 40 & ~0x20 gives 8. A
  // format of 8 therefore has the source's depth when that is 40.
  constexpr OSType greys = 0x20;
  const OSType format = step->format, wanted = search_.destinationFormat_;
  const auto sourceDepth = static_cast<OSType>(search_.depth_);
  const bool hasSourceDepth =
      isIndexed(sourceDepth) && (format == sourceDepth || format == (sourceDepth & ~greys));
  if (wish_.flags & chainEndsInBuffer) {
    if (hasSourceDepth) step->colors = ColorRelation::source;
    return hasSourceDepth || format == 16 || format == 32;
  }
  if (isIndexed(wanted) && (format & ~greys) == (wanted & ~greys)) {
    // Grey pixels do not match a destination with a colour table, while an indexed format without
    // the grey bit is accepted for a grey one.
    if (format & greys && !(wanted & greys)) return false;
    // With different colour tables the source's indexes mean other colours at the destination.
    // Such a step is no match, and a later one has to translate the pixels.
    const bool keepsSourceColors = !search_.hasEqualColors_ && !offer.writesDestinationColors &&
                                   !(chain_ && chain_->colors == ColorRelation::destination);
    if (keepsSourceColors && format == sourceDepth) {
      step->colors = ColorRelation::source;
      return false;
    }
    // What is in a buffer may go to another destination, with other colours.
    step->colors = search_.hasEqualColors_ ? ColorRelation::source : ColorRelation::destination;
    return true;
  }
  if (hasSourceDepth) {
    step->colors = ColorRelation::source;
    return false;
  }
  return format == wanted;
}

void StepMaker::chooseRects(const Offer& offer, ChainStep* step) const {
  const MatrixRecord& matrix = step->matrix;
  step->source = mapped(source_, matrix);
  step->destination = mapped(destination_, matrix);
  step->extractionClip = extractionClip_;
  // With 3 extra columns on an image 13 wide, an identity matrix makes the destination 16 wide
  // while the source keeps its 13. The step's own clip is made from that source, carried through
  // the remaining matrix and limited to the destination's region.
  if (offer.extraWidth > 0 || offer.extraHeight > 0) {
    // What belongs to the image has to be cut out of it later.
    step->destination = mapped(enlarged(destination_, offer.extraWidth, offer.extraHeight), matrix);
    step->ownClip.reset(NewRgn());
    if (!step->ownClip) return;
    RectRgn(step->ownClip.get(), &step->source);
    ComplexTransformRgn(&step->remaining, step->ownClip.get());
    SectRgn(step->ownClip.get(), search_.destinationRgn_.get(), step->ownClip.get());
    dropError(
        "without memory for it the clip counts as a shape",
        classifyClipRegion(step->destination, step->remaining, step->ownClip.get(), &step->extractionClip));
  } else if (!mustExtract_) {
    // There is nothing to cut out, so the wanted part is all that the step writes, and the steps
    // after it inherit the extraction as done.
    step->source = step->destination;
    step->hasExtracted = true;
  } else if (offer.extracts && GetMatrixType(&accumulated_) <= scaleTranslateMatrixType) {
    // The output shrinks to the wanted part, so later steps see nothing of the rest.
    step->destination = step->source;
    step->extracts = step->hasExtracted = true;
  }
}

void StepMaker::chooseClip(const Offer& offer, ChainStep* step) const {
  // Extraction by clipping is only for a codec that cannot extract by itself. The clip then cuts
  // out the part, so the step may read everything and the extraction still counts as done.
  const bool extractsByClipping = offer.clipsForExtraction && !offer.extracts;
  const bool wasTurned = GetMatrixType(&accumulated_) >= linearMatrixType;
  if (extractsByClipping || (wasTurned && search_.overallClipClass_ > nothingIsClipped)) {
    step->clipMode = ClipMode::own;
    step->source = step->destination;
    step->hasExtracted = true;
  } else if (wish_.clip) {
    step->clipMode = ClipMode::search;
  } else if (chain_ && chain_->masks) {
    // The client gave no clip here, but an earlier step has masked, so the step still needs a clip
    // mode.
    step->clipMode = ClipMode::open;
  }
}
