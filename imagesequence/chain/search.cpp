/*
 * Runs a best-first search over partial chains. The constructor copies the wish and classifies its
 * clips; findBest then takes the cheapest chain from the queue, answers it if it is complete, and
 * otherwise has StepMaker queue its extensions. Queue, routes and steps outlast an answer, so the
 * next call goes on from there, and chainFailed brings back ways that had been dropped in favour
 * of the failed one. getStep turns a step of an answer into what its codec needs, moved by what
 * replaceMatrix has noted.
 */
#include "imagesequence/chain/search.h"

#include <algorithm>
#include <utility>

#include "host/errors.h"
#include "host/grevel/errors.h"
#include "host/handle_contents.h"
#include "host/pixel_formats.h"
#include "host/system.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/pixel_formats.h"
#include "imagecodec/pixel_transfer.h"
#include "imagesequence/chain/steps.h"
#include "imagesequence/sequence.h"
#include "kinemo/errors.h"
#include "kinemo/pixel_formats.h"

namespace {

// A chain of 9 steps is still extended, so answers have up to 10. The second number limits the
// extensions within one call of findBest.
constexpr int longestExtended = 9, mostExtended = 1000;

// Greys are told from other tables of a depth by their seed.
OSType withGreys(const PixMap& map) {
  const OSType format = formatOf(map);
  const bool mayBeGrey = format == 2 || format == 4 || format == 8;
  // A map of depth 8 whose table has the seed 40 gets the format 40; with another seed it stays 8.
  return mayBeGrey && map.colorTable && (*map.colorTable)->seed == format + 32 ? format + 32 : format;
}

// The copy replaces only the local handle, and the caller owns it. NULL comes back for NULL as
// well as for a failed copy.
Handle copyOf(Handle handle) { return handle && QRMemHandToHand(&handle) == noErr ? handle : nullptr; }

bool isIn(Handle codecs, Component codec) {
  return std::ranges::count(rowsIn<const Component>(codecs), codec) > 0;
}

// With 4 bits per pixel, 3 pixels from the left edge are 12 bits, which ends within a byte; 2
// pixels are 8 and do not. From 8 bits per pixel on, this is false for the usual depths.
bool beginsWithinByte(const Rect& rect, const PixMap& pixels) {
  return (rect.left - pixels.bounds.left) * pixels.pixelSize % 8 != 0;
}

// Walks back from the last step. A number below 1 or beyond the chain's end gives NULL.
const ChainStep* stepOf(const ChainStep* chain, int number) {
  while (chain && chain->count > number) chain = chain->previous;
  return chain && chain->count == number ? chain : nullptr;
}

}  // namespace

bool hasPreferredCodecs(ICMSequence sequence) {
  return sequence && (sequence->shared->preferredCodecs || sequence->shared->transferCodecs);
}

bool isPreferredCodec(ICMSequence sequence, Component codec) {
  return sequence &&
         (isIn(sequence->shared->preferredCodecs, codec) || isIn(sequence->shared->transferCodecs, codec));
}

bool hasPreferredCodec(ICMSequence sequence, const ChainStep* chain) {
  while (chain && !isPreferredCodec(sequence, chain->codec)) chain = chain->previous;
  return chain != nullptr;
}

ChainSearch::ChainSearch(const ChainWish& wish)
    : wish_(wish), pixels_(*wish.pixels), attributes_(Owned<MRDictionaryRef>::retained(wish.attributes)) {
  // A constructor cannot return the error, so it is kept for error() and findBest.
  error_ = prepare();
}

MRDictionaryRef ChainSearch::getPixelBufferAttributes(const ChainStep* chain) {
  return stepOf(chain, 1)->attributes;
}

OSErr ChainSearch::prepare() {
  const auto given = reinterpret_cast<Handle>(wish_.description);
  if (!given) return paramErr;
  // The frame that the search is for may be long over.
  description_.reset(copyOf(given));
  if (!description_) return memFullErr;
  // From here on the wish points to the search's own copy, which lives as long as the search does.
  wish_.description = reinterpret_cast<ImageDescriptionHandle>(Handle{description_});
  const ImageDescription& image = **wish_.description;
  if (image.width <= 0 || image.height <= 0) return paramErr;
  destinationColors_.reset(copyOf(reinterpret_cast<Handle>(pixels_.colorTable)));
  pixels_.colorTable = reinterpret_cast<CTabHandle>(Handle{destinationColors_});

  codecType_ = image.codec;
  depth_ = image.depth;
  destinationFormat_ = withGreys(pixels_);
  if (isIndexed(static_cast<OSType>(depth_)) && isIndexed(destinationFormat_) && pixels_.colorTable) {
    CTabHandle colors = nullptr;
    GetImageDescriptionCTable(wish_.description, &colors);
    // The table that was handed out belongs to this block and is released at its end, after the
    // comparison.
    const OwnedHandle owned(reinterpret_cast<Handle>(colors));
    hasEqualColors_ = colors && areSameColors(colors, pixels_.colorTable);
  }
  bounds_ = boundsOf(image);
  // A source that reaches beyond the image is cut to it first, so that extracts_ is set only if a
  // real part of the image is left out.
  SectRect(&wish_.source, &bounds_, &wish_.source);
  extracts_ = !(wish_.source == bounds_);
  isOnScreen_ = !(wish_.flags & chainEndsInBuffer) && !IsPortOffscreen(wish_.port);
  isUnaligned_ =
      !(wish_.flags & chainEndsInBuffer) && beginsWithinByte(mapped(wish_.source, wish_.matrix), pixels_);
  std::uint32_t features = 0;
  if (Gestalt('ppcf', &features) == noErr && features & 0x10) processor_ = 1;

  destinationRgn_.reset(NewRgn());
  if (!destinationRgn_) return memFullErr;
  RectRgn(destinationRgn_.get(), &wish_.source);
  ComplexTransformRgn(&wish_.matrix, destinationRgn_.get());
  OSErr error = noErr;
  if (wish_.clip) {
    clip_.reset(NewRgn());
    if (!clip_) return memFullErr;
    CopyRgn(wish_.clip, clip_.get());
    // CopyRgn returns nothing, so its failure has to be asked for before another call changes the
    // error.
    if (GVError() != noErr) return GVError();
    wish_.clip = clip_.get();
    error = classifyClipRegion(wish_.source, wish_.matrix, wish_.clip, &clipClass_);
    if (error == noErr) SectRgn(destinationRgn_.get(), wish_.clip, destinationRgn_.get());
  }
  if (error == noErr && extracts_) {
    // A codec that draws the whole image instead of the wanted part has to be clipped to where
    // that part lands. This class says what kind of clip that takes.
    error = classifyClipRegion(bounds_, wish_.matrix, destinationRgn_.get(), &extractionClipClass_);
  }
  const bool isTurned = GetMatrixType(&wish_.matrix) >= linearMatrixType;
  // A turn by 45 degrees makes a region that is no rectangle, which needs clipping to a shape even
  // without a clip of the client's. After a turn by 90 degrees it is still a rectangle, and the
  // clip's own class stands.
  overallClipClass_ =
      isTurned && !IsRegionRectangular(destinationRgn_.get()) ? std::int32_t{clippedToShape} : clipClass_;
  return error;
}

bool ChainSearch::suits(const PixMap& pixels) const {
  // Tables are compared by seed alone, and an indexed destination needs one on both sides.
  const bool hasColors =
      !isIndexed(destinationFormat_) || (pixels.colorTable && pixels_.colorTable &&
                                         +(*pixels.colorTable)->seed == +(*pixels_.colorTable)->seed);
  const Rect to = mapped(wish_.source, wish_.matrix);
  return withGreys(pixels) == destinationFormat_ && hasColors &&
         (wish_.flags & chainEndsInBuffer || beginsWithinByte(to, pixels) == isUnaligned_);
}

bool ChainSearch::isBlackListed(Component codec) const {
  return std::find(blackList_.begin(), blackList_.end(), codec) != blackList_.end();
}

// Looks at every step, since a codec may be blacklisted or a shared step may fail while chains
// with it are already queued. They are dropped here when their turn comes.
bool ChainSearch::isUsable(const ChainStep* chain) const {
  while (chain && !chain->hasFailed && !isBlackListed(chain->codec)) chain = chain->previous;
  return chain == nullptr;
}

OSErr ChainSearch::findBest(const ChainStep** chain) {
  return withoutExceptions([&]() -> OSErr {
    *chain = nullptr;
    // An error of one codec does not end the search; it is only returned at the end if no chain
    // was found.
    if (error_ != noErr && !isOfOneCodec(error_)) return error_;
    if (!abilities_) abilities_ = startUsingCachedCodecCharacterizations();
    // Only the first call queues the first steps. After require this is skipped, which leaves its
    // step as the only beginning.
    if (!std::exchange(hasBegun_, true)) {
      if (const OSErr error = StepMaker(*this, nullptr).insertPossibleChains()) return error;
    }
    int budget = mostExtended;
    while (ChainStep* best = queue_.takeBest()) {
      if (!isUsable(best)) continue;
      if (best->isComplete) {
        // When a longer chain with a preferred codec was left out, a complete one without any is
        // no answer: the caller gets none rather than a chain that passes over the preference.
        if (hasLeftOutPreferred_ && !hasPreferredCodec(wish_.sequence, best)) continue;
        *chain = best;
        return noErr;
      }
      if (wish_.flags & chainHasOneStep) {
        hasLeftOutPreferred_ |= hasPreferredCodec(wish_.sequence, best);
        continue;
      }
      // What is missing is the session's work.
      if (budget == 0 || wish_.flags & chainFillsBuffers) continue;
      --budget;
      if (best->count > longestExtended || isRedundant(best)) continue;
      if (const OSErr error = StepMaker(*this, best).insertPossibleChains()) return error;
    }
    return error_;
  });
}

// Only the cheapest way to each state is followed; it comes first.
bool ChainSearch::isRedundant(ChainStep* chain) {
  const Rect &a = chain->destination, &b = chain->source;
  const MatrixRecord& m = chain->remaining;
  const State state{static_cast<std::int32_t>(chain->format),
                    static_cast<std::int32_t>(chain->colors),
                    a.top,
                    a.left,
                    a.bottom,
                    a.right,
                    b.top,
                    b.left,
                    b.bottom,
                    b.right,
                    m.a,
                    m.b,
                    m.u,
                    m.c,
                    m.d,
                    m.v,
                    m.tx,
                    m.ty,
                    m.w};
  // The first chain to reach a state holds its route. Later ones are parked in its redundantRoutes
  // in case it fails, except those with a preferred codec, which are followed in any case.
  const auto [route, isNew] = routes_.try_emplace(state, chain);
  if (isNew || hasPreferredCodec(wish_.sequence, chain)) return false;
  if (route->second != chain)
    route->second->redundantRoutes.insert(route->second->redundantRoutes.begin(), chain);
  return route->second != chain;
}

// Without this, the revived chains would again be found redundant beside a route that can no
// longer be used.
void ChainSearch::forgetRoutes(ChainStep* chain) {
  std::erase_if(routes_, [&](const auto& route) { return route.second == chain; });
  for (ChainStep* extension : chain->extensions) forgetRoutes(extension);
}

void ChainSearch::reviveRoutes(ChainStep* chain) {
  // The list is emptied as it is read, so each parked chain is queued again once, at its old cost.
  for (ChainStep* route : std::exchange(chain->redundantRoutes, {})) queue_.insert(route, route->total);
  for (ChainStep* extension : chain->extensions) reviveRoutes(extension);
}

void ChainSearch::chainFailed(const ChainStep* chain, int number) {
  auto* reported = const_cast<ChainStep*>(chain);
  // A chain counts as reported once, whatever step is named; later reports of it do nothing.
  if (std::exchange(reported->isReported, true)) return;
  auto* failed = const_cast<ChainStep*>(stepOf(chain, number));
  if (!failed) return;
  // The mark is on the step, not the chain. If step 2 of A-B-C fails, other chains through B are
  // dropped too, but A-D stays usable.
  failed->hasFailed = true;
  forgetRoutes(failed);
  reviveRoutes(failed);
}

void ChainSearch::require(const ChainStep* chain) {
  const ChainStep& old = *stepOf(chain, 1);
  // The old step belongs to another search, so its values are copied instead of linking to it. The
  // deque keeps the addresses of its steps as it grows, which queue and routes rely on.
  ChainStep& step = steps_.emplace_back();
  step.codec = old.codec;
  step.sourceType = old.sourceType;
  step.format = old.format;
  step.colors = old.colors;
  step.matrix = step.accumulated = old.matrix;
  // If the old step scales by 2 and the wish by 3, a scaling by 1.5 remains. Since isComplete
  // stays false, the step is extended and not answered.
  step.remaining = rest(old.matrix, wish_.matrix);
  step.masks = old.masks;
  step.clip = old.masks ? std::int32_t{clippedToShape} : clipClass_;
  step.extractionClip = extractionClipClass_;
  step.destination = old.destination;
  // What was not cut out then still has to be.
  step.extracts = old.extracts;
  step.hasExtracted = old.extracts || !extracts_;
  step.source = old.extracts ? old.source : mapped(wish_.source, old.matrix);
  step.codecCost = old.codecCost;
  step.total = old.total;
  queue_.insert(&step, step.total);
  hasBegun_ = true;
}

bool ChainSearch::canReplaceMatrix(const MatrixRecord& matrix) const {
  const std::int16_t kind = GetMatrixType(&wish_.matrix);
  // Matrices with perspective are refused; moved, scaled and turned ones may go on.
  if (kind > linearTranslateMatrixType) return false;
  // The clip does not move, and cuts something else off in another place.
  std::int32_t clip = nothingIsClipped;
  if (wish_.clip && classifyClipRegion(wish_.source, matrix, wish_.clip, &clip) != noErr) return false;
  if (clip != nothingIsClipped || clipClass_ != nothingIsClipped) return false;
  MatrixRecord moved = wish_.matrix;
  moved.tx = matrix.tx;
  moved.ty = matrix.ty;
  // Between two pixels other colours would come out than in the place before.
  const bool isWhole = ((matrix.tx ^ wish_.matrix.tx) | (matrix.ty ^ wish_.matrix.ty)) % 0x10000 == 0;
  return moved == matrix && isWhole &&
         beginsWithinByte(mapped(wish_.source, matrix), pixels_) == isUnaligned_;
}

OSErr ChainSearch::replaceMatrix(const MatrixRecord& matrix) {
  if (!canReplaceMatrix(matrix)) return paramErr;
  // Only the distance from the first matrix is kept and wish_.matrix stays, so repeated
  // replacements do not add up.
  movedX_ = matrix.tx - wish_.matrix.tx;
  movedY_ = matrix.ty - wish_.matrix.ty;
  return noErr;
}

OSErr ChainSearch::copyClip(const ChainStep& step, OwnedRgn* copy) const {
  copy->reset();
  RgnHandle clip = nullptr;
  if (step.clipMode == ClipMode::search) clip = wish_.clip;
  if (step.clipMode == ClipMode::own) {
    // The nearest clip counts, from this step backwards; without one it is the region where the
    // image lands.
    for (const ChainStep* each = &step; each && !clip; each = each->previous) clip = each->ownClip.get();
    if (!clip) clip = destinationRgn_.get();
  }
  // An empty copy together with noErr means that there is no clip.
  if (!clip && step.clipMode != ClipMode::open) return noErr;
  copy->reset(NewRgn());
  if (!*copy) return memFullErr;
  if (!clip) {
    constexpr Rect everywhere{-32000, -32000, 32000, 32000};
    RectRgn(copy->get(), &everywhere);
    return noErr;
  }
  CopyRgn(clip, copy->get());
  return GVError();
}

OSErr ChainSearch::copyColors(const ChainStep& step, OwnedHandle* copy) const {
  copy->reset();
  if (!isIndexed(step.format)) return noErr;
  CTabHandle colors = nullptr;
  if (step.colors == ColorRelation::source) {
    if (const OSErr error = GetImageDescriptionCTable(wish_.description, &colors)) return error;
  } else if (step.colors == ColorRelation::destination && pixels_.colorTable) {
    colors = reinterpret_cast<CTabHandle>(copyOf(destinationColors_));
  } else {
    // Also taken when the destination has no table. The format serves as the table's number, such
    // as 40 for 256 greys. Each branch gives a new handle, which the caller then owns.
    colors = GetCTable(static_cast<std::int16_t>(step.format));
  }
  copy->reset(reinterpret_cast<Handle>(colors));
  return colors ? noErr : OSErr{memFullErr};
}

OSErr ChainSearch::getStep(const ChainStep* chain, int number, ChainStage* stage) const {
  const ChainStep* const step = stepOf(chain, number);
  if (!step) return paramErr;
  const ChainStep* const before = step->previous;
  stage->codec = step->codec;
  stage->format = step->format;
  stage->mode = step->mode;
  stage->matrix = step->matrix;
  stage->destination = step->destination;
  if (step->extracts) {
    // A step reads what the one before it drew, or the image if it is the first. One that extracts
    // takes only the wanted part of that.
    stage->source = before ? before->source : wish_.source;
  } else {
    stage->source = before ? before->destination : bounds_;
  }
  const auto movedX = static_cast<std::int16_t>(movedX_ >> 16),
             movedY = static_cast<std::int16_t>(movedY_ >> 16);
  // Only the last step draws at the destination, so only it moves. A shift from 1.5 to 3.5 is
  // 0x20000, which gives 2 whole pixels.
  const bool isMoved = step == chain && (movedX != 0 || movedY != 0);
  if (isMoved) {
    TranslateMatrix(&stage->matrix, movedX_, movedY_);
    OffsetRect(&stage->destination, movedX, movedY);
  }

  if (const OSErr error = copyClip(*step, &stage->clip)) return error;
  // The step's own clip follows the image. The client's clip stays where it is, which
  // canReplaceMatrix allows only if it cuts nothing off in either place.
  if (isMoved && step->clipMode == ClipMode::own) OffsetRgn(stage->clip.get(), movedX, movedY);
  return copyColors(*step, &stage->colors);
}
