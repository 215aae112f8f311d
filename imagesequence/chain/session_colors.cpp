/*
 * Settles the gamma in which a session's pixel buffers are delivered and tells the session what
 * those buffers hold. adjustSessionColors weighs the session's wanted attributes against the
 * codec's answer, passes the resulting gamma down the chain, and then renews two dictionaries that
 * the session owns: chainAttributes for format, size and gamma, attachments for the colours. Both
 * are filled from root->gamma, so that has to be settled first.
 */
#include "imagesequence/chain/session_colors.h"

#include <cmath>
#include <cstdlib>
#include <utility>

#include "imagecodec/attachments.h"
#include "imagecodec/pixel_formats.h"
#include "imagecodec/pixel_transfer.h"
#include "imagesequence/session_buffers.h"
#include "imagesession/buffer_attachments.h"
#include "imagesession/numbers.h"
#include "imagesession/transfer/gamma.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/image_properties.h"
#include "kinemo/offscreen_worlds.h"
#include "kinemo/visual_contexts.h"

namespace {

using Value = Owned<MRTypeRef>;

// The type is checked before the cast, so a missing dictionary, a missing key and a value that is
// no Boolean all count as false.
bool isTrueIn(MRDictionaryRef attributes, MRStringRef key) {
  const void* const value = attributes ? MRDictionaryGetValue(attributes, key) : nullptr;
  return value && MRGetTypeID(value) == MRBooleanGetTypeID() &&
         MRBooleanGetValue(static_cast<MRBooleanRef>(value));
}

// Buffers state their gamma as a number, 1.8 for example. 0: any will do.
Fixed wantedGamma(const SessionDestination& session, Fixed sourceGamma) {
  const MRNumberRef number = numberIn(session.wantedAttributes, kVIImageBufferGammaLevelKey);
  // A number from the client takes precedence; this default applies only without one.
  if (!number && sourceGamma == largeVideoGamma &&
      isTrueIn(session.wantedAttributes, kKMVisualContextFixColorMatrixInCodecKey)) {
    return usualVideoGamma;
  }
  const double gamma = number ? realNumber(number) : 0;
  constexpr double most = 100;
  // The bounds keep the product well within a Fixed and turn zero, negative numbers and NaN into
  // 0. A wish of 1.8 becomes lround(117964.8) = 117965, or 0x1CCCD.
  return gamma > 0 && gamma < most ? static_cast<Fixed>(std::lround(gamma * 0x10000)) : 0;
}

bool convertsTo(ICMSequence root, Fixed gamma) {
  std::int32_t doesConvert = 0;
  // A codec without this selector is not called at all and counts as one that cannot convert.
  return CallComponentCanDo(root->codec, ImageCodecRequestGammaLevelSelector) &&
         ImageCodecRequestGammaLevel(root->codec, root->gamma.source, gamma, &doesConvert) == noErr &&
         doesConvert != 0;
}

template <typename T>
bool read(ImageDescriptionHandle description, OSType property, T* value) {
  return ICMImageDescriptionGetProperty(description, 'idsc', property, sizeof *value, value, nullptr) ==
         noErr;
}

MRStringRef subsamplingOf(OSType codec) {
  switch (codec) {
    case ' 420':
      return kVIImageBufferChromaSubsampling_420;
    case ' 422':
      return kVIImageBufferChromaSubsampling_422;
    case ' 411':
      return kVIImageBufferChromaSubsampling_411;
    default:
      return nullptr;
  }
}

MRDictionaryRef createAttachments(ICMSequence root) {
  const ImageDescriptionHandle description = root->description;
  Owned<MRMutableDictionaryRef> all(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  if (!all) return nullptr;
  const auto set = [&](MRStringRef key, const Value& value) {
    if (value) MRDictionarySetValue(all, key, value);
  };
  const Fixed gamma = root->gamma.destination;
  set(kVIImageBufferGammaLevelKey, Value(newNumber(gamma / 65536.0).give()));
  MRTypeRef space = nullptr;
  // The source's colour space is passed on only while the gamma stays the same, the YCbCr matrix
  // aside. A difference of 1, which is 1/65536 in a Fixed, counts as rounding.
  const bool hasSameColors = std::abs(icmGammaLevelIgnoringYCbCrMatrix(root->gamma.source) -
                                      icmGammaLevelIgnoringYCbCrMatrix(gamma)) <= 1;
  if (hasSameColors && read(description, 'pvcs', &space)) {
    set(kVIImageBufferPVColorSpaceKey, Value(space));
  }
  set(kVIImageBufferChromaSubsamplingKey, Value::retained(subsamplingOf((*description)->codec)));
  std::uint16_t locations;
  // The high byte is for the top field and the low byte for the bottom one: 0x0201 gives code 2
  // for the top and 1 for the bottom.
  if (read(description, 'chrm', &locations)) {
    const auto location = [](int code) {
      return Value::retained(icmConvertChromaLocationKM2VI(static_cast<std::uint8_t>(code)));
    };
    set(kVIImageBufferChromaLocationTopFieldKey, location(locations >> 8));
    set(kVIImageBufferChromaLocationBottomFieldKey, location(locations & 0xFF));
  }
  // The description speaks of the source's colours, so its strings hold only for unconverted
  // pixels. After a conversion the new gamma decides the matrix, and transfer function and
  // primaries are left out.
  if (root->gamma.source == gamma) {
    set(kVIImageBufferYCbCrMatrixKey, Value(icmCopyYCbCrMatrixStringFromImageDescription(description)));
    set(kVIImageBufferTransferFunctionKey,
        Value(icmCopyTransferFunctionStringFromImageDescription(description)));
    set(kVIImageBufferColorPrimariesKey, Value(icmCopyColorPrimariesStringFromImageDescription(description)));
  } else if (gamma == usualVideoGamma || gamma == largeVideoGamma) {
    set(kVIImageBufferYCbCrMatrixKey,
        Value::retained(gamma == usualVideoGamma ? kVIImageBufferYCbCrMatrix_ITU_R_601_4
                                                 : kVIImageBufferYCbCrMatrix_ITU_R_709_2));
  }
  return all.give();
}

// The search knows what buffers the codec could fill; these are the ones that it does fill. When the client
// wants others they have to be converted.
void stateWhatIsDelivered(ICMSequence root) {
  SessionDestination& session = *root->session;
  // Begins with a copy so that keys which are not set below survive. Without memory the session
  // keeps the dictionary that it has.
  Owned<MRMutableDictionaryRef> all(
      session.chainAttributes
          ? MRDictionaryCreateMutableCopy(nullptr, session.chainAttributes)
          : MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  if (!all) return;
  const ICMSequence last = lastStage(root);
  const auto set = [&](MRStringRef key, auto number) { MRDictionarySetValue(all, key, newNumber(number)); };
  // Without an image buffer in the last stage, format and size stay as the copy has them and only
  // the gamma is stated.
  if (last->imageBuffer) {
    const PixMap& map = **GetPortPixMap(last->imageBuffer);
    const Rect picture = withoutMargins(session, map.bounds);
    const OSType format = formatOf(map);
    const OSType delivered = hasPixelBuffers(format) ? format : format == 'syv9' ? OSType{'2vuy'} : 32;
    set(kVIPixelBufferPixelFormatTypeKey, static_cast<std::int32_t>(delivered));
    set(kVIPixelBufferWidthKey, std::int32_t{picture.right - picture.left});
    set(kVIPixelBufferHeightKey, std::int32_t{picture.bottom - picture.top});
  }
  set(kVIImageBufferGammaLevelKey, root->gamma.destination / 65536.0);
  MRRelease(std::exchange(session.chainAttributes, all.give()));
}

}  // namespace

void adjustSessionColors(ICMSequence root, Fixed sourceGamma) {
  SessionDestination& session = *root->session;
  // convertsTo reads this, so it has to be set before the codec is asked.
  root->gamma.source = sourceGamma;
  const Fixed wanted = wantedGamma(session, sourceGamma);
  if (wanted != 0) KMSetPixMapHandleRequestedGammaLevel(GetPortPixMap(root->port), wanted);
  // The session does it better.
  const bool leavesIt =
      wanted == 0 || isTrueIn(session.wantedAttributes, kKMImageBufferUseHighQualityGammaCorrectionKey);
  // When the gamma is to be left alone the codec is asked for the source's own. If it refuses a
  // wanted gamma, the pixels keep that of the source.
  const bool converts = convertsTo(root, leavesIt ? sourceGamma : wanted);
  root->gamma.destination = converts && !leavesIt ? wanted : sourceGamma;
  for (ICMSequence stage = root; stage; stage = stage->nextStage) {
    // Later stages get pixels that the root has already converted, so nothing is left for them to
    // change. The root keeps its two values apart because createAttachments compares them.
    if (stage->parent) stage->gamma.source = stage->gamma.destination = root->gamma.destination;
    if (stage->imageBuffer) {
      KMSetPixMapHandleGammaLevel(GetPortPixMap(stage->imageBuffer), root->gamma.destination);
    }
    if (stage->nextStage)
      SetImageDescriptionGammaLevel(stage->nextStage->description, root->gamma.destination);
  }
  stateWhatIsDelivered(root);
  // The attachments are used again while both the chain's seed and the aperture mode match. If
  // createAttachments gave null, the next call tries again.
  if (session.attachments && session.attachmentsSeed == root->chainSeed &&
      session.attachmentsMode == session.apertureMode) {
    return;
  }
  MRRelease(std::exchange(session.attachments, createAttachments(root)));
  session.attachmentsSeed = root->chainSeed;
  session.attachmentsMode = session.apertureMode;
}
