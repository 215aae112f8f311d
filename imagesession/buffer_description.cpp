// Describing a pixel buffer as an image.
#include <cmath>
#include <cstring>

#include "host/errors.h"
#include "host/fixed.h"
#include "host/memory.h"
#include "host/pixel_formats.h"
#include "host/system.h"
#include "host/text.h"
#include "imagesession/buffer_attachments.h"
#include "imagesession/numbers.h"
#include "kinemo/image_properties.h"
#include "kinemo/pixel_formats.h"
#include "kinemo/pixel_transfers.h"

namespace {

// Builds a complete new description from what the buffer says: make fills the fixed fields, then
// each helper adds one property if its attachments are usable. The buffer is only referred to, so
// it must outlive the object. The handle belongs to the caller's OwnedHandle, and description_ is
// just a view of it.
class BufferDescription {
 public:
  explicit BufferDescription(VIPixelBufferRef buffer) : buffer_(buffer) {}

  OSErr make(bool withUsualGamma, OwnedHandle* out) {
    const std::int32_t width = VIPixelBufferGetWidth(buffer_), height = VIPixelBufferGetHeight(buffer_);
    const std::int64_t size =
        static_cast<std::int64_t>(VIPixelBufferGetBytesPerRow(buffer_)) * std::int64_t{height};
    // The description keeps its sides in 16 bits and the data size in 32, so a width of 32768 is
    // refused. The size was multiplied in 64 bits so that it cannot wrap before this test.
    if (width > INT16_MAX || height > INT16_MAX || size > INT32_MAX) return paramErr;
    // Cleared memory matters, because areSame later compares raw bytes: fields that are not set
    // below must be equal from one call to the next.
    out->reset(QRMemNewHandleClear(sizeof(ImageDescription)));
    if (!*out) return memFullErr;
    description_ = reinterpret_cast<ImageDescriptionHandle>(Handle{*out});
    const OSType format = VIPixelBufferGetPixelFormatType(buffer_);
    // Numbers up to 64 are depths: format 32 becomes codec 'raw ' with depth 32. Any other format
    // is its own codec. ICMCreateVIPixelBufferForImageData reads the pair back by the same rule.
    const bool isDepth = format <= 64;
    const std::int16_t depth =
        isDepth ? static_cast<std::int16_t>(format) : KMGetPixelFormatDepthForImageDescription(format);
    // This reference points into the handle's block, which may move when a property makes it grow.
    // So all fixed fields are set before the first add, and it is not used afterwards.
    ImageDescription& image = **description_;
    image.size = static_cast<std::int32_t>(sizeof image);
    image.codec = isDepth ? OSType{'raw '} : format;
    image.depth = depth;
    image.width = static_cast<std::int16_t>(width);
    image.height = static_cast<std::int16_t>(height);
    // 72 as a fixed-point number with 16 bits of fraction.
    image.hRes = image.vRes = 72 << 16;
    image.spatialQuality = 0x400;
    image.dataSize = static_cast<std::int32_t>(size);
    image.colorTableID = -1;
    add('rowb', static_cast<std::int32_t>(VIPixelBufferGetBytesPerRow(buffer_)));
    addAperture();
    addFields();
    // Zero stands for no fallback: without a gamma of its own the buffer then gets no 'gama'.
    addGamma(withUsualGamma ? usualGammaOf(format) : 0);
    addChromaLocation();
    addPixelAspectRatio();
    addColors();
    return error_;
  }

 private:
  template <typename T>
  void add(OSType property, const T& value) {
    // After the first failure the later calls do nothing, so the helpers need no checks and make
    // returns the first error.
    if (error_ == noErr)
      error_ = ICMImageDescriptionSetProperty(description_, 'idsc', property, sizeof value, &value);
  }

  MRTypeRef attached(MRStringRef key) const { return VIBufferGetAttachment(buffer_, key, nullptr); }

  void addAperture() {
    const MRDictionaryRef aperture = asDictionary(attached(kVIImageBufferCleanApertureKey));
    const auto width = wholeNumberIn(aperture, kVIImageBufferCleanApertureWidthKey);
    const auto height = wholeNumberIn(aperture, kVIImageBufferCleanApertureHeightKey);
    const auto x = wholeNumberIn(aperture, kVIImageBufferCleanApertureHorizontalOffsetKey);
    const auto y = wholeNumberIn(aperture, kVIImageBufferCleanApertureVerticalOffsetKey);
    // All four numbers are required here, while icmGetPixelBufferCleanRect takes a missing offset
    // as 0. Whether the aperture lies within the buffer is not tested.
    if (!width || !height || !x || !y || *width < 1 || *height < 1) return;
    // Each value is a fraction with the denominator 1, so a width of 704 is stored as 704/1.
    add('clap', CleanAperture{static_cast<std::uint32_t>(*width), 1u, static_cast<std::uint32_t>(*height), 1u,
                              *x, 1u, *y, 1u});
  }

  void addFields() {
    const MRNumberRef count = asNumber(attached(kVIImageBufferFieldCountKey));
    // The count decides: a field detail without it is not described at all. A detail that matches
    // no name leaves the code at 0.
    if (!count) return;
    FieldInformation fields{1, 0};
    std::int8_t stated = 0;
    if (MRNumberGetValue(count, kMRNumberSInt8, &stated)) fields.count = static_cast<std::uint8_t>(stated);
    const std::pair<MRStringRef, std::uint8_t> details[] = {
        {kVIImageBufferFieldDetailTemporalTopFirst, 1},
        {kVIImageBufferFieldDetailTemporalBottomFirst, 6},
        {kVIImageBufferFieldDetailSpatialFirstLineEarly, 9},
        {kVIImageBufferFieldDetailSpatialFirstLineLate, 14}};
    const MRStringRef detail = asString(attached(kVIImageBufferFieldDetailKey));
    for (const auto& [name, code] : details) {
      if (detail && MREqual(detail, name)) fields.detail = code;
    }
    add('fiel', fields);
  }

  void addGamma(double usual) {
    const MRNumberRef stated = asNumber(attached(kVIImageBufferGammaLevelKey));
    const double own = stated ? realNumber(stated) : 0, gamma = own > 0 ? own : usual;
    // An attached gamma that is zero or negative gives way to the usual one. The limit is what a
    // signed 16.16 number can hold; 2.2 becomes 144179.
    if (gamma > 0 && gamma < 32768) add('gama', static_cast<Fixed>(std::lround(gamma * 65536)));
  }

  void addChromaLocation() {
    const MRStringRef top = asString(attached(kVIImageBufferChromaLocationTopFieldKey));
    const MRStringRef bottom = asString(attached(kVIImageBufferChromaLocationBottomFieldKey));
    // The bottom location alone describes nothing, while a missing bottom repeats the top.
    if (!top) return;
    const std::uint8_t first = icmConvertChromaLocationVI2KM(top);
    const std::uint8_t second = bottom ? icmConvertChromaLocationVI2KM(bottom) : first;
    // The top field goes into the high byte: TopLeft, 2, over BottomLeft, 4, gives 0x0204.
    add('chrm', static_cast<std::uint16_t>(first << 8 | second));
  }

  void addPixelAspectRatio() {
    const MRDictionaryRef ratio = asDictionary(attached(kVIImageBufferPixelAspectRatioKey));
    const auto h = wholeNumberIn(ratio, kVIImageBufferPixelAspectRatioHorizontalSpacingKey);
    const auto v = wholeNumberIn(ratio, kVIImageBufferPixelAspectRatioVerticalSpacingKey);
    if (!h || !v || *h < 1 || *v < 1) return;
    add('pasp', PixelAspectRatio{static_cast<std::uint32_t>(*h), static_cast<std::uint32_t>(*v)});
  }

  // The numbers in the buffer need not have the matrix of the film that they are from. Whoever makes them says
  // which one they have, if it is not the usual one.
  std::uint16_t matrixOr(std::uint16_t usual) const {
    // The order of precedence is the attached matrix, then 6 for video formats, then the caller's
    // value. So a video buffer with the "HDTV" profile and no attached matrix gets 6, not 1.
    const MRStringRef matrix = asString(attached(kVIImageBufferYCbCrMatrixKey));
    const std::pair<MRStringRef, std::uint16_t> codes[] = {{kVIImageBufferYCbCrMatrix_ITU_R_709_2, 1},
                                                           {kVIImageBufferYCbCrMatrix_ITU_R_601_4, 6},
                                                           {kVIImageBufferYCbCrMatrix_SMPTE_240M_1995, 7}};
    for (const auto& [name, code] : codes) {
      if (matrix && MREqual(matrix, name)) return code;
    }
    if (isVideoFormat(VIPixelBufferGetPixelFormatType(buffer_))) return 6;
    return usual;
  }

  void addColors() {
    const PVColorSpaceRef space = VIImageBufferGetColorSpace(buffer_);
    std::uint32_t system = 0;
    // Below system version 0x1040, or without a colour space, no 'nclc' is written.
    if (!space || Gestalt('sysv', &system) != noErr || system < 0x1040) return;
    const Owned<MRStringRef> name(PVColorSpaceCopyICCProfileDescription(space));
    char text[64];
    // A name that does not fit in 63 characters, or is not ASCII, cannot be converted and ends the
    // step without an error.
    if (!name || !MRStringGetCString(name, text, sizeof text, encodingASCII)) return;
    const struct {
      std::string_view name;
      std::uint16_t primaries, transferFunction, matrix;
    } known[] = {{"HDTV", 1, 1, 1},
                 {"Composite NTSC", 6, 1, 6},
                 {"Composite PAL", 5, 1, 6},
                 {"HDTV Interim Color Implementation", 6, 7, 7}};
    for (const auto& each : known) {
      if (each.name == text) {
        return add('nclc',
                   ColorParameters{'nclc', each.primaries, each.transferFunction, matrixOr(each.matrix)});
      }
    }
    // Any others, as the library names them: three digits.
    const std::string_view start = "Kinemo 'nclc' Video (", all = text;
    const auto isDigit = [&](std::size_t i) { return all[i] >= '0' && all[i] <= '9'; };
    const std::size_t at = start.size();
    // The length is tested before any position after the prefix is read. A name ending in
    // "(5,1,6)" passes, but one with a number of two digits fails on its comma and gets no 'nclc'.
    if (!all.starts_with(start) || all.size() < at + 6 || all[at + 1] != ',' || all[at + 3] != ',' ||
        all[at + 5] != ')' || !isDigit(at) || !isDigit(at + 2) || !isDigit(at + 4)) {
      return;
    }
    const auto digit = [&](std::size_t i) { return static_cast<std::uint16_t>(all[i] - '0'); };
    // "(1,7,6)" gives primaries 1 and transfer function 7; the 6 is used as the matrix only if
    // matrixOr finds nothing better.
    add('nclc', ColorParameters{'nclc', digit(at), digit(at + 2), matrixOr(digit(at + 4))});
  }

  VIPixelBufferRef buffer_;
  ImageDescriptionHandle description_ = nullptr;
  OSErr error_ = noErr;
};

// Apart from the fields that tell where the data is.
bool areSame(Handle a, Handle b) {
  const Size size = QRMemGetHandleSize(a);
  // Bytes 8 to 15 are left out of the comparison. Handles shorter than 16 bytes never count as the
  // same, which also keeps the last length from going negative.
  constexpr Size afterReference = 16, typeEnd = 8;
  return size == QRMemGetHandleSize(b) && size >= afterReference && std::memcmp(*a, *b, typeEnd) == 0 &&
         std::memcmp(*a + afterReference, *b + afterReference,
                     static_cast<std::size_t>(size - afterReference)) == 0;
}

}  // namespace

OSErr icmUpdateImageDescriptionForVIPixelBufferInternal(VIPixelBufferRef buffer,
                                                        ImageDescriptionHandle description, bool* changed,
                                                        bool withUsualGamma) {
  if (!buffer || !description) return paramErr;
  OwnedHandle made;
  // Everything is built in a separate handle first, so an error here leaves the caller's
  // description as it was.
  if (const OSErr error = BufferDescription(buffer).make(withUsualGamma, &made)) return error;
  const auto old = reinterpret_cast<Handle>(description);
  const bool isNew = !areSame(made, old);
  // Equal descriptions are not written at all, so the caller's bytes 8 to 15 survive; otherwise
  // the whole description is replaced, those included.
  if (isNew) {
    const Size size = QRMemGetHandleSize(made);
    if (size != QRMemGetHandleSize(old)) {
      if (const OSErr error = QRMemSetHandleSize(old, size)) return error;
    }
    // The old handle is dereferenced only now, because resizing may have moved its block.
    std::memcpy(*old, *Handle{made}, static_cast<std::size_t>(size));
  }
  if (changed) *changed = isNew;
  return noErr;
}

OSErr ICMUpdateImageDescriptionForVIPixelBuffer(VIPixelBufferRef buffer, ImageDescriptionHandle description,
                                                bool* changed) {
  return icmUpdateImageDescriptionForVIPixelBufferInternal(buffer, description, changed, false);
}
