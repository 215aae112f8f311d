/*
 * Translates between what is attached to a pixel buffer and the numbers that image descriptions
 * use, and works out geometry from the attachments. The three copy functions share one table and
 * one lookup, and differ just in the field and the column they pass. The clean rectangle falls
 * back on the whole buffer, and the pixel ratio on 1:1, when an attachment is missing or unusable.
 * Attachments can also be passed from one buffer to another with some keys left out.
 */
#include "imagesession/buffer_attachments.h"

#include "host/buffer_attachments.h"
#include "host/errors.h"
#include "host/pixel_formats.h"
#include "imagesession/numbers.h"
#include "kinemo/image_properties.h"

namespace {

// One index serves all three columns, and a null marks a column that has no name for it: 5 names
// primaries but neither a matrix nor a transfer function.
struct ColorNames {
  std::uint16_t index;
  MRStringRef matrix, transferFunction, primaries;
};

std::span<const ColorNames> colorNames() {
  static const ColorNames names[] = {
      {1, kVIImageBufferYCbCrMatrix_ITU_R_709_2, kVIImageBufferTransferFunction_ITU_R_709_2,
       kVIImageBufferColorPrimaries_ITU_R_709_2},
      {2, nullptr, kVIImageBufferTransferFunction_UseGamma, nullptr},
      {5, nullptr, nullptr, kVIImageBufferColorPrimaries_EBU_3213},
      {6, kVIImageBufferYCbCrMatrix_ITU_R_601_4, nullptr, kVIImageBufferColorPrimaries_SMPTE_C},
      {7, kVIImageBufferYCbCrMatrix_SMPTE_240M_1995, kVIImageBufferTransferFunction_SMPTE_240M_1995,
       nullptr}};
  return names;
}

// The member pointers pick both the number to read and the column to answer from, so primaries of
// 6 give the SMPTE_C name. A description without 'nclc', or an index that no row has, gives NULL.
MRStringRef copyColorName(ImageDescriptionHandle description, Big<std::uint16_t> ColorParameters::*field,
                          MRStringRef ColorNames::*name) {
  ColorParameters colors;
  if (ICMImageDescriptionGetProperty(description, 'idsc', 'nclc', sizeof colors, &colors, nullptr) != noErr) {
    return nullptr;
  }
  const std::uint16_t index = colors.*field;
  for (const ColorNames& names : colorNames()) {
    if (names.index == index) return MRRetain(names.*name);
  }
  return nullptr;
}

}  // namespace

MRStringRef icmCopyYCbCrMatrixStringFromImageDescription(ImageDescriptionHandle description) {
  return copyColorName(description, &ColorParameters::matrix, &ColorNames::matrix);
}
MRStringRef icmCopyTransferFunctionStringFromImageDescription(ImageDescriptionHandle description) {
  return copyColorName(description, &ColorParameters::transferFunction, &ColorNames::transferFunction);
}
MRStringRef icmCopyColorPrimariesStringFromImageDescription(ImageDescriptionHandle description) {
  return copyColorName(description, &ColorParameters::primaries, &ColorNames::primaries);
}

std::uint8_t icmConvertChromaLocationVI2KM(MRTypeRef location) {
  const std::pair<MRStringRef, std::uint8_t> codes[] = {
      {kVIImageBufferChromaLocation_Left, 0},       {kVIImageBufferChromaLocation_Center, 1},
      {kVIImageBufferChromaLocation_TopLeft, 2},    {kVIImageBufferChromaLocation_Top, 3},
      {kVIImageBufferChromaLocation_BottomLeft, 4}, {kVIImageBufferChromaLocation_Bottom, 5},
      {kVIImageBufferChromaLocation_DV420, 255}};
  for (const auto& [name, code] : codes) {
    if (MREqual(location, name)) return code;
  }
  MRShow(location);
  return 1;
}

CleanRect icmGetPixelBufferCleanRect(VIPixelBufferRef buffer, std::uint32_t flags) {
  const std::int64_t width = VIPixelBufferGetWidth(buffer), height = VIPixelBufferGetHeight(buffer);
  const auto whole = [](std::int64_t value) { return static_cast<std::int32_t>(value); };
  const CleanRect all{whole(width), whole(height), false, 0, 0, whole(width), whole(height)};

  MRTypeRef value = VIBufferGetAttachment(buffer, kVIImageBufferCleanApertureKey, nullptr);
  // The preferred aperture counts only if the buffer has none of its own. An own aperture that is
  // unusable leads to the whole buffer, not to the preferred one.
  const bool isPreferred = !value && flags & acceptPreferredAperture;
  if (isPreferred) value = VIBufferGetAttachment(buffer, kVIImageBufferPreferredCleanApertureKey, nullptr);
  const MRDictionaryRef aperture = asDictionary(value);
  const auto cleanWidth = wholeNumberIn(aperture, kVIImageBufferCleanApertureWidthKey);
  const auto cleanHeight = wholeNumberIn(aperture, kVIImageBufferCleanApertureHeightKey);
  if (!cleanWidth || !cleanHeight || *cleanWidth < 1 || *cleanHeight < 1) return all;
  const auto offset = [&](MRStringRef key) -> std::int64_t {
    return wholeNumberIn(aperture, key).value_or(0);
  };
  // Offsets are measured from the centred position. In a buffer 720 wide, a clean width of 704
  // starts at 8; with an offset of 8 it starts at 16 and just fits, and with 9 it would end at
  // 721, so the whole buffer is returned.
  const std::int64_t x = (width - *cleanWidth) / 2 + offset(kVIImageBufferCleanApertureHorizontalOffsetKey);
  const std::int64_t y = (height - *cleanHeight) / 2 + offset(kVIImageBufferCleanApertureVerticalOffsetKey);
  if (x < 0 || x + *cleanWidth > width || y < 0 || y + *cleanHeight > height) return all;
  // Comes after the range checks, so a preferred aperture that does not fit never becomes the
  // buffer's own. The adopt flag has no effect without the accept flag.
  if (isPreferred && flags & adoptPreferredAperture) {
    VIBufferSetAttachment(buffer, kVIImageBufferCleanApertureKey, aperture, kVIAttachmentModeShouldPropagate);
  }
  return {whole(width), whole(height), true, whole(x), whole(y), *cleanWidth, *cleanHeight};
}

AspectRatios icmGetPixelBufferPixelAndPictureAspectRatio(VIPixelBufferRef buffer, std::int32_t width,
                                                         std::int32_t height) {
  const MRDictionaryRef ratio =
      asDictionary(VIBufferGetAttachment(buffer, kVIImageBufferPixelAspectRatioKey, nullptr));
  std::int64_t h = wholeNumberIn(ratio, kVIImageBufferPixelAspectRatioHorizontalSpacingKey).value_or(0);
  std::int64_t v = wholeNumberIn(ratio, kVIImageBufferPixelAspectRatioVerticalSpacingKey).value_or(0);
  // One bad or missing spacing discards both, so a stated number is never paired with a default.
  if (h <= 0 || v <= 0) h = v = 1;
  // For 720 by 480 with spacings 10 and 11, the pixel ratio is about 0.909 and the picture ratio
  // 7200 / 5280, about 1.364.
  return {static_cast<double>(h) / static_cast<double>(v),
          static_cast<double>(width * h) / static_cast<double>(height * v)};
}

OSErr icmPropagateBufferAttachmentsExcept(VIPixelBufferRef source, VIPixelBufferRef destination,
                                          std::span<const MRStringRef> keys) {
  const Owned<MRDictionaryRef> all = heldAttachments(source, kVIAttachmentModeShouldPropagate);
  if (!all) return noErr;
  Owned<MRMutableDictionaryRef> rest;
  for (const MRStringRef key : keys) {
    if (!MRDictionaryGetValue(all, key)) continue;
    // The copy is made at the first key that is really present. If none is, the source's
    // dictionary is handed on as it is.
    if (!rest) rest.reset(MRDictionaryCreateMutableCopy(nullptr, all));
    if (!rest) return memFullErr;
    MRDictionaryRemoveValue(rest, key);
  }
  VIBufferSetAttachments(destination, rest ? rest.get() : all.get(), kVIAttachmentModeShouldPropagate);
  return noErr;
}

// Only a fallback for descriptions: a positive gamma attached to the buffer goes before it.
double usualGammaOf(OSType format) { return isVideoFormat(format) ? 2.2 : 1.8; }
