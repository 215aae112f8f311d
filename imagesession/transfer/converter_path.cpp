// Transfers with a converter of our own.
#include <cmath>

#include "host/drop_error.h"
#include "host/errors.h"
#include "imagesession/buffer_attachments.h"
#include "imagesession/numbers.h"
#include "imagesession/transfer/conversion.h"
#include "imagesession/transfer/converters.h"

namespace {

// An absolute tolerance: 2.2 and 2.2f, which differ by about 0.00000005, count as equal.
constexpr double nearness = 1.525879e-05;
bool areNear(double a, double b) { return std::abs(a - b) <= nearness; }
// BT.709's own gamma counts as 2.2.
double effectiveGamma(double gamma) { return icmGammaLevelHas709YCbCrMatrixDouble(gamma) ? 2.2 : gamma; }

// The whole sides are compared, position and buffer size included, and the matrices too. Gamma and
// the number of fields are left out, because they are set anew for each transfer.
bool isPrepared(const PixelConversion& conversion, const TransferSide& from, const TransferSide& to,
                bool sourceIs709, bool destinationIs709) {
  return conversion.converter && conversion.source == from && conversion.destination == to &&
         conversion.sourceIs709 == sourceIs709 && conversion.destinationIs709 == destinationIs709;
}

// The order matters: toss comes before the staging memory is made, and the matrices are set before
// chooseConverter, which reads them. The description is reset separately, since toss leaves it.
void prepare(PixelConversion& conversion, const TransferSide& from, const TransferSide& to, bool sourceIs709,
             bool destinationIs709) {
  conversion.toss();
  conversion.sourceDescription.reset();
  conversion.sourceIs709 = sourceIs709;
  conversion.destinationIs709 = destinationIs709;
  const PixelConverter converter = chooseConverter(from, to, conversion);
  conversion.source = from;
  conversion.destination = to;
  conversion.converter = converter;
}

void noteHalvedColors(VIPixelBufferRef buffer) {
  VIBufferSetAttachment(buffer, kVIImageBufferChromaSubsamplingKey, kVIImageBufferChromaSubsampling_422,
                        kVIAttachmentModeShouldPropagate);
  VIBufferSetAttachment(buffer, kVIImageBufferChromaLocationTopFieldKey, kVIImageBufferChromaLocation_Center,
                        kVIAttachmentModeShouldPropagate);
}

}  // namespace

OSErr icmCopyUsingRastra(VIPixelBufferRef source, VIPixelBufferRef destination, PixelConversion& conversion,
                         const TransferSide& from, const TransferSide& to, std::uint32_t flags) {
  const auto copy = [&]() -> OSErr {
    const Propagation propagation(source, destination);
    const LockedPair locked(source, destination);
    if (locked.error() != noErr) return locked.error();
    const bool sourceIs709 = has709Matrix(source);
    // Where the source's matrix is passed on, it will describe the destination as well, so the
    // colours are written with that one and not with what the destination states now.
    const bool destinationIs709 = propagation.includesMatrix() ? sourceIs709 : has709Matrix(destination);
    if (!isPrepared(conversion, from, to, sourceIs709, destinationIs709)) {
      prepare(conversion, from, to, sourceIs709, destinationIs709);
    }

    double sourceGamma = gammaOf(source);
    const double destinationGamma = gammaOf(destination);
    if (flags & assumeUsualGamma && destinationGamma != 0 && sourceGamma == 0) {
      sourceGamma = usualGammaOf(from.format);
    }
    const double a = effectiveGamma(sourceGamma), b = effectiveGamma(destinationGamma);
    // Nearly equal gammas are handed over as one number twice, so that rounding does not look like
    // a difference.
    conversion.gamma.update(a, areNear(a, b) ? a : b, to.format);

    // Without a number attached this stays 0, and hasTwoFields becomes false.
    std::int32_t fields = 0;
    const MRTypeRef count = VIBufferGetAttachment(source, kVIImageBufferFieldCountKey, nullptr);
    if (const MRNumberRef number = asNumber(count)) fields = wholeNumber(number);
    conversion.hasTwoFields = fields == 2;

    const OSErr error = conversion.converter(viewOf(source, from), viewOf(destination, to), conversion);
    if (error != noErr) return error;
    // In these cases writePixels has halved the colours. Scaling from 32 to '2vuy' or 'yuvs' goes
    // through scaleRGBToPairs instead and gets no such note.
    const bool isSameSize = from.cleanWidth == to.cleanWidth && from.cleanHeight == to.cleanHeight;
    if (from.format == 32 && to.format != 32 && (isSameSize || to.format == 'a2vy'))
      noteHalvedColors(destination);
    dropError("nobody sees what lies outside", icmFillUncleanPixels(destination, to));
    // BT.709's own gamma and 2.2 were treated as equal above, so no difference was handed to the
    // table, and the source's gamma may be passed on although the destination states one.
    const bool isOnly709 = sourceIs709 && propagation.includesMatrix() &&
                           icmGammaLevelHas709YCbCrMatrixDouble(sourceGamma) &&
                           areNear(destinationGamma, static_cast<double>(2.2f));
    propagation.carryOut(destinationGamma == 0 || isOnly709);
    return noErr;
  };
  // Memory can run out halfway through prepare; the toss is there so that no half-made state is
  // taken up by the next transfer.
  return withoutExceptions(copy, [&] { conversion.toss(); });
}
