// Where the buffers of decoded frames come from.
#include <cmath>
#include <utility>

#include "host/errors.h"
#include "host/pixel_formats.h"
#include "imagesession/decompression/session.h"
#include "imagesession/numbers.h"
#include "kinemo/pixel_transfers.h"

namespace {

// What both sides say of the colours. Buffers with other ones have to be converted.
struct Colors {
  // These references are borrowed from the dictionaries and must not outlive them. The first side
  // that states a value sets it.
  MRNumberRef gamma = nullptr;
  MRStringRef matrix = nullptr;
  bool agree = true;

  // A value that just one side states is no disagreement. Once `agree` is false, it stays so.
  void add(MRDictionaryRef attributes) {
    const MRNumberRef otherGamma = numberIn(attributes, kVIImageBufferGammaLevelKey);
    const MRStringRef otherMatrix = asString(MRDictionaryGetValue(attributes, kVIImageBufferYCbCrMatrixKey));
    // Gammas of 2.2 and 2.205 agree, 1.8 and 2.2 do not.
    if (gamma && otherGamma) agree &= std::abs(realNumber(gamma) - realNumber(otherGamma)) < 0.01;
    if (matrix && otherMatrix) agree &= MREqual(matrix, otherMatrix);
    if (!gamma) gamma = otherGamma;
    if (!matrix) matrix = otherMatrix;
  }
};

// Looks for attributes that suit both sides. The caller takes any error to mean that there are
// none, and then makes two pools.
OSErr resolve(MRDictionaryRef delivered, MRDictionaryRef wanted, Owned<MRDictionaryRef>* resolved) {
  Colors colors;
  const Owned<MRMutableArrayRef> both(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  if (!both) return memFullErr;
  for (const MRDictionaryRef each : {delivered, wanted}) {
    if (!each) continue;
    colors.add(each);
    MRArrayAppendValue(both, each);
  }
  // The colours are compared by hand before the rest is resolved, with the tolerance for gammas
  // given above.
  if (!colors.agree) return paramErr;
  const OSErr error = VIPixelBufferCreateResolvedAttributesDictionary(nullptr, both, resolved->out());
  // A result that has a gamma is returned as it is. Otherwise the colours collected from both
  // sides are added below.
  if (error != noErr || numberIn(*resolved, kVIImageBufferGammaLevelKey)) return error;
  Owned<MRMutableDictionaryRef> all(MRDictionaryCreateMutableCopy(nullptr, *resolved));
  if (!all) return memFullErr;
  if (colors.gamma) MRDictionarySetValue(all, kVIImageBufferGammaLevelKey, colors.gamma);
  if (colors.matrix) MRDictionarySetValue(all, kVIImageBufferYCbCrMatrixKey, colors.matrix);
  *resolved = Owned<MRDictionaryRef>(all.give());
  return noErr;
}

// `own` belongs to the side that the pool is for, `others` to the opposite side. The latter is
// null when `own` already speaks for both.
struct Attributes {
  std::uint32_t mode;
  MRDictionaryRef own, others;
};
// Replaces a pool only when the new one exists. On failure the old pool and its format stay in
// place.
OSErr renewPool(const Attributes& wish, std::int32_t width, std::int32_t height, VIPixelBufferPoolRef* pool,
                OSType* format) {
  Owned<MRDictionaryRef> usable;
  OSErr error = ICMCreateUsablePixelBufferAttributes(nullptr, wish.mode, width, height, wish.own, wish.others,
                                                     usable.out());
  VIPixelBufferPoolRef made = nullptr;
  if (error == noErr) error = VIPixelBufferPoolCreate(nullptr, nullptr, usable, &made);
  if (error != noErr) return error;
  VIPixelBufferPoolRelease(std::exchange(*pool, made));
  // The format is taken from the attributes that the pool was really made with, which need not be
  // the first one wished for.
  if (format) *format = getFirstPixelFormatFromPixelBufferAttributes(usable);
  return noErr;
}

// Buffers of the graphics processor are no pixel buffers to Vistrel, and have attributes of their own.
OSErr renewGraphicsPool(SessionDestination* duct, std::int32_t width, std::int32_t height) {
  const auto withMargin = [&](std::int32_t side, MRStringRef key) {
    // A width of 1920 with 8 extended pixels on the right gives 1928. A missing margin adds
    // nothing.
    return side + wholeNumberIn(duct->chainAttributes, key).value_or(0);
  };
  constexpr std::int32_t rectangleTexture = 0x84F5, rgba = 0x1908;
  const std::pair<MRStringRef, std::int32_t> values[] = {
      {kVIOpenGLBufferWidth, withMargin(width, kVIPixelBufferExtendedPixelsRightKey)},
      {kVIOpenGLBufferHeight, withMargin(height, kVIPixelBufferExtendedPixelsBottomKey)},
      {kVIOpenGLBufferTarget, rectangleTexture},
      {kVIOpenGLBufferInternalFormat, rgba}};
  const Owned<MRMutableDictionaryRef> attributes(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  if (!attributes) return memFullErr;
  for (const auto& [key, value] : values) {
    const Owned<MRNumberRef> number = newNumber(value);
    if (!number) return memFullErr;
    MRDictionarySetValue(attributes, key, number);
  }
  VIOpenGLBufferPoolRef made = nullptr;
  if (const OSErr error = VIOpenGLBufferPoolCreate(nullptr, nullptr, attributes, &made)) return error;
  VIPixelBufferPoolRelease(std::exchange(duct->pool, made));
  duct->poolFormat = 'glop';
  return noErr;
}

}  // namespace

// Makes the pools anew for a size, in one of three ways: a graphics pool, one pool that suits both
// sides, or one for decoded frames and another for the output.
OSErr ICMBuildDecompressionDuctPixelBufferPools(SessionDestination* duct, std::int32_t width,
                                                std::int32_t height) {
  const MRDictionaryRef delivered = duct->chainAttributes, wanted = duct->wantedAttributes;
  // Reset before anything can fail, so that no size from the former pools remains.
  duct->sentWidth = duct->sentHeight = 0;
  if (getFirstPixelFormatFromPixelBufferAttributes(delivered) == 'glop') {
    return renewGraphicsPool(duct, width, height);
  }
  Owned<MRDictionaryRef> resolved;
  if (resolve(delivered, wanted, &resolved) == noErr) {
    const OSErr error = renewPool({0, resolved, nullptr}, width, height, &duct->pool, &duct->poolFormat);
    // One pool serves both sides, so no output pool is kept. It goes only after the new pool is
    // there.
    if (error == noErr) VIPixelBufferPoolRelease(std::exchange(duct->outputPool, nullptr));
    return error;
  }
  // 16 bits for each colour are only worth their memory when the decompressor has so many.
  const auto isDeep = [](MRDictionaryRef attributes) {
    const PixelFormat* const format =
        findPixelFormat(getFirstPixelFormatFromPixelBufferAttributes(attributes));
    // A format that is not known counts as not deep.
    return format && format->hasDeepColors();
  };
  // True when the client wants deep colours and the decompressor delivers fewer. If both are deep,
  // nothing has to be widened.
  const bool widens = isDeep(wanted) && !isDeep(delivered);
  const std::uint32_t mode = widens ? 1 : 0;
  const OSErr error = renewPool({mode, delivered, wanted}, width, height, &duct->pool, &duct->poolFormat);
  // The sides change places for the second pool. When colours are widened the modes are 1 and then
  // 2, otherwise both are 0. The null leaves `poolFormat` describing the first pool.
  return error == noErr ? renewPool({mode * 2, wanted, delivered}, width, height, &duct->outputPool, nullptr)
                        : error;
}
