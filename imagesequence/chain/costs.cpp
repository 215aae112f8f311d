// What a chain costs: the time of its codecs, and penalties for what it loses or makes of the image.
#include <algorithm>

#include "host/pixel_formats.h"
#include "imagecodec/pixel_formats.h"
#include "imagesequence/chain/buffer_attributes.h"
#include "imagesequence/chain/steps.h"
#include "imagesequence/sequence.h"

namespace {

// A sum that stays at the largest number instead of passing it: codecs may state any costs.
class Cost {
 public:
  constexpr Cost(std::int64_t value) : value_(value) {}
  constexpr std::int64_t value() const { return value_; }
  friend Cost operator+(Cost a, Cost b) {
    std::int64_t sum;
    return __builtin_add_overflow(a.value_, b.value_, &sum) ? Cost(INT64_MAX) : Cost(sum);
  }
  friend Cost operator*(Cost a, Cost b) {
    std::int64_t product;
    return __builtin_mul_overflow(a.value_, b.value_, &product) ? Cost(INT64_MAX) : Cost(product);
  }

 private:
  std::int64_t value_;
};

Cost areaOf(const Rect& rect) {
  return std::max<std::int64_t>(rect.right - rect.left, 0) *
         std::max<std::int64_t>(rect.bottom - rect.top, 0);
}

bool isDeep(OSType format) {
  const PixelFormat* const known = findPixelFormat(format);
  return known && known->isDeep();
}

// Formats of the same worth, in the order in which they are preferred. Others of the table come last. Nothing speaks
// against those that keep more of the colours, nor against those that only codecs know. Where more than 8 bits are
// wanted, the others come behind those that have them.
Cost preferenceOf(OSType format, bool wantsDeep) {
  constexpr struct {
    OSType format;
    std::int64_t cost;
  } known[] = {{'2vuy', 0},  {'a2vy', 0},  {'b64a', 0},  {'yuvs', 1},  {'yuvu', 3},  {'yuvx', 7},
               {32, 16},     {'BGRA', 17}, {'RGBA', 19}, {'ABGR', 23}, {16, 32},     {'L565', 33},
               {'L555', 35}, {'5551', 39}, {'B565', 47}, {'24BG', 64}, {24, 65},     {'r408', 70},
               {'v408', 71}, {'v216', 80}, {'v210', 81}, {'b48r', 82}, {'v410', 83}, {'v308', 84},
               {'yuv2', 85}, {'b32a', 90}, {'b16g', 91}, {'y420', 92}};
  const PixelFormat* const own = findPixelFormat(format);
  if (wantsDeep && own && own->isDeep() && own->kind != PixelKind::greys) return 0;
  const std::int64_t behindDeep = wantsDeep ? 1 : 0;
  for (const auto& each : known) {
    if (each.format == format) return each.cost + behindDeep;
  }
  constexpr std::int64_t last = 100;
  return own && !own->hasDeepColors() ? last : behindDeep;
}

// In which a buffer keeps all of an image; indices need the colours of their image.
OSType ownFormat(OSType codec, std::int16_t depth) {
  if (codec != 'raw ') return codec;
  return depth == 16 || depth == 24 ? static_cast<OSType>(depth) : 32;
}

// Whether pixels next to each other come to share colours that were their own. In a smaller picture those
// that shared them are one pixel. What a codec of another type reads is not known.
bool beginsToShareColors(OSType from, OSType to, bool isSmaller) {
  const auto isShared = [](OSType format) {
    const PixelFormat* const known = findPixelFormat(format);
    return known && known->sharesColors();
  };
  return (isDepth(from) || findPixelFormat(from)) && (isSmaller || !isShared(from)) && isShared(to);
}

constexpr std::int16_t smallestKnown(std::initializer_list<std::int16_t> values) {
  std::int16_t smallest = 0;
  for (const std::int16_t value : values) {
    if (value != 0 && (smallest == 0 || value < smallest)) smallest = value;
  }
  return smallest;
}

// Many programs say 32 bits of whatever they write. A codec that has more than 8 bits of each colour would give alpha
// with them, if there were any.
bool hasNoAlpha(const std::vector<OSType>& formats) {
  const auto hasDeepAlpha = [](OSType format) {
    return isDeep(format) && findPixelFormat(format)->hasAlpha();
  };
  return std::any_of(formats.begin(), formats.end(), isDeep) &&
         std::none_of(formats.begin(), formats.end(), hasDeepAlpha);
}

// Uncompressed images say by their type what they have, whatever their description calls the depth.
DepthClass classOfSource(OSType codec, std::int16_t depth) {
  const DepthClass own = codec == 'raw ' ? DepthClass{} : getDepthClassFromPixelFormat(codec);
  return own.kind != DepthClass::unknown ? own : getDepthClassFromPixelFormat(static_cast<OSType>(depth));
}

}  // namespace

// Only few codecs count bits, and the size of an unknown type is asked of its codecs.
OSType StepMaker::inputFormat() const {
  return chain_ || type_ != 'raw ' ? format_ : static_cast<OSType>(depth_);
}

std::int64_t StepMaker::timeOfCodec(const Offer& offer, const ChainStep& step, const Drawn& drawn) const {
  const bool scales = GetMatrixType(&step.matrix) >= scaleMatrixType;
  const std::int32_t* const c = offer.costs.coefficients;
  const Cost from = drawn.from, to = drawn.to;
  const Cost forInput = scales ? c[7] : c[2], forOutput = scales ? c[8] : c[3];
  Cost time = scales ? Cost(c[4]) + Cost(c[5]) * from + Cost(c[6]) * to : Cost(c[0]) + Cost(c[1]) * from;
  if (forInput.value() != 0)
    time = time + forInput * from * getDepthClassFromPixelFormat(inputFormat()).bitsPerPixel;
  time = time + forOutput * to * Cost(drawn.pixels.bitsPerPixel);
  return time.value();
}

std::int64_t StepMaker::lossOfColors(const Offer& offer, const ChainStep& step, const Drawn& drawn) const {
  DepthClass source = classOfSource(search_.codecType_, search_.depth_);
  if (isDeep(search_.destinationFormat_) && !chain_ && !findPixelFormat(search_.codecType_) &&
      hasNoAlpha(offer.formats)) {
    source.kind = std::min<std::int16_t>(source.kind, DepthClass::color);
  }
  const DepthClass input = chain_ ? getDepthClassFromPixelFormat(format_) : source;
  const DepthClass& output = drawn.pixels;
  const DepthClass wanted = getDepthClassFromPixelFormat(search_.destinationFormat_);
  const std::int16_t depth = smallestKnown({source.depth, input.depth, wanted.depth});
  const std::int16_t kind = smallestKnown({source.kind, input.kind, wanted.kind});
  const Cost area = Cost(drawn.from) + drawn.to;
  Cost loss = 0;
  const bool isKnown = output.depth != 0 && output.kind != 0 && depth != 0 && kind != 0;
  if (isKnown && !(wish_.flags & chainFillsBuffers && step.format == 'j420')) {
    if (output.depth < depth) loss = loss + Cost(500) * Cost(depth - output.depth) * area;
    if (output.kind < kind) loss = loss + Cost(5000) * Cost(kind - output.kind) * area;
    // Scaling is better done while all colours are there.
    const bool scales = GetMatrixType(&step.matrix) >= scaleMatrixType;
    if (scales && input.depth > output.depth && wanted.depth >= output.depth) loss = loss + Cost(500) * area;
  }
  // Of what only lies between two codecs all colours are wanted.
  const bool losesPalette = isIndexed(step.format) && step.colors != ColorRelation::source &&
                            !(chain_ && chain_->colors == ColorRelation::destination);
  if (!step.isComplete && (losesPalette || beginsToShareColors(inputFormat(), step.format, drawn.isSmaller)))
    loss = loss + Cost(5000) * area;
  return loss.value();
}

void StepMaker::finishChainCosts(const Offer& offer, bool clips, ChainStep* step) const {
  Drawn drawn{getDepthClassFromPixelFormat(step->format), areaOf(mapped(wish_.source, accumulated_)).value()};
  Rect place = mapped(wish_.source, step->accumulated);
  drawn.isSmaller = areaOf(place).value() < drawn.from;
  if (clips && wish_.clip) {
    Rect bounds;
    GetRegionBounds(wish_.clip, &bounds);
    SectRect(&place, &bounds, &place);
  }
  drawn.to = areaOf(place).value();
  step->codecCost = (Cost(chain_ ? chain_->codecCost : 0) + timeOfCodec(offer, *step, drawn)).value();

  const int before = step->count - 1;
  const Cost length = before >= 3 ? std::int64_t{100000} << (before - 3) : 0;
  step->baseCost = (Cost(chain_ ? chain_->baseCost : 0) + lossOfColors(offer, *step, drawn) + length +
                    preferenceOf(step->format, isDeep(search_.destinationFormat_)))
                       .value();

  constexpr std::int64_t isNotPreferred = 1000000000;
  Cost path = step->baseCost;
  if (hasPreferredCodecs(wish_.sequence) && !hasPreferredCodec(wish_.sequence, step))
    path = path + isNotPreferred;
  if (step->isComplete && search_.isOnScreen_ && !offer.costsNothingOnScreen)
    path = path + Cost(2) * drawn.to;
  if (wish_.flags & chainFillsBuffers) {
    const Rect& size = step->destination;
    const bool scales = GetMatrixType(&step->matrix) >= scaleMatrixType;
    path = path + Cost(costOfOtherBuffer(search_.attributes_, step->format, size.right - size.left,
                                         size.bottom - size.top, scales));
    // Of buffers that are all the same to the client, those with the image's own pixels.
    constexpr std::int64_t isNeedless = 100;
    if (step->format != ownFormat(search_.codecType_, search_.depth_)) path = path + isNeedless;
  }
  const Cost estimate = step->isComplete ? 0 : step->isTerminal ? 53733 : 1;
  step->total = (path + Cost(step->codecCost) + estimate).value();
}
