// Uncompressed image data as a pixel buffer.
#include <algorithm>
#include <cstring>

#include "host/errors.h"
#include "host/grevel/errors.h"
#include "host/mirel/allocator.h"
#include "imagecodec/attachments.h"
#include "imagecodec/image_descriptions.h"
#include "imagesession/buffer_attachments.h"
#include "imagesession/buffer_attributes.h"
#include "imagesession/numbers.h"
#include "kinemo/pixel_transfers.h"

namespace {

// The size comes from the type of the value, so that type must be the one the property is stored
// as.
template <typename T>
OSErr read(ImageDescriptionHandle description, OSType property, T* value) {
  return ICMImageDescriptionGetProperty(description, 'idsc', property, sizeof *value, value, nullptr);
}

// A null value is skipped, so a dictionary that could not be made leaves the buffer without that
// attachment and reports no error.
void attach(VIPixelBufferRef buffer, MRStringRef key, const Owned<MRTypeRef>& value) {
  if (value) VIBufferSetAttachment(buffer, key, value, kVIAttachmentModeShouldPropagate);
}

// Undoes the work of BufferDescription. Each property is read on its own, so one that is missing
// does not stop the others.
void attachDescription(VIPixelBufferRef buffer, ImageDescriptionHandle description) {
  using Value = Owned<MRTypeRef>;
  CleanAperture aperture;
  if (read(description, 'clap', &aperture) == noErr) {
    attach(buffer, kVIImageBufferCleanApertureKey,
           Value(icmCreateCleanApertureDictionaryFromStruct(aperture, 1, 1)));
  }
  PixelAspectRatio ratio;
  if (read(description, 'pasp', &ratio) == noErr) {
    attach(buffer, kVIImageBufferPixelAspectRatioKey,
           Value(icmCreatePixelAspectRatioDictionaryFromStruct(ratio, 1, 1)));
  }
  FieldInformation fields;
  if (read(description, 'fiel', &fields) == noErr) {
    MRNumberRef count;
    MRStringRef detail;
    icmCreateFieldCountNumberAndDetailStringFromStruct(fields, &count, &detail);
    // The wrappers take over the holds on the number and the string and give them up after
    // attaching.
    attach(buffer, kVIImageBufferFieldCountKey, Value(count));
    attach(buffer, kVIImageBufferFieldDetailKey, Value(detail));
  }
  Fixed gamma;
  if (read(description, 'gama', &gamma) == noErr && gamma > 0) {
    // Back from 16.16: 144179 gives about 2.2.
    attach(buffer, kVIImageBufferGammaLevelKey, Value(newNumber(gamma / 65536.0).give()));
  }
  MRTypeRef space = nullptr;
  if (read(description, 'pvcs', &space) == noErr) attach(buffer, kVIImageBufferPVColorSpaceKey, Value(space));
  std::uint16_t locations;
  if (read(description, 'chrm', &locations) == noErr) {
    const auto location = [](int code) {
      // The conversion hands out a name without a hold, so one is taken here for the wrapper to
      // give up.
      return Value::retained(icmConvertChromaLocationKM2VI(static_cast<std::uint8_t>(code)));
    };
    attach(buffer, kVIImageBufferChromaLocationTopFieldKey, location(locations >> 8));
    attach(buffer, kVIImageBufferChromaLocationBottomFieldKey, location(locations & 0xFF));
  }
  attach(buffer, kVIImageBufferYCbCrMatrixKey,
         Value(icmCopyYCbCrMatrixStringFromImageDescription(description)));
}

void icmReleaseCopiedImageData(void* copy, const void*) { MRAllocatorDeallocate(nullptr, copy); }

// Rows of pixels of a packed format, or of one plane.
struct Rows {
  std::int64_t count, least;  // bytes of a row, without what fills it up; 0 for an unknown format

  Rows(MRDictionaryRef format, std::int64_t width, std::int64_t height) {
    const auto number = [&](MRStringRef key, std::int32_t usual) -> std::int64_t {
      // Missing numbers, and those below the usual one, are raised to it, so the divisors below
      // are at least 1.
      return std::max(wholeNumberIn(format, key).value_or(usual), usual);
    };
    const auto across = number(kVIPixelFormatHorizontalSubsampling, 1),
               down = number(kVIPixelFormatVerticalSubsampling, 1),
               block = number(kVIPixelFormatBlockWidth, 1);
    // Divisions round up, so partly used samples count in full: a width of 721 halved across gives
    // 361.
    width = (width + across - 1) / across;
    count = (height + down - 1) / down;
    // A width of 7 in blocks of 2 pixels with 32 bits takes 4 blocks, so 16 bytes.
    least = ((width + block - 1) / block * number(kVIPixelFormatBitsPerBlock, 0) + 7) / 8;
  }
  // The last row may end with its last pixel.
  bool fit(std::int64_t start, std::int64_t bytesPerRow, std::int64_t size) const {
    // With 4 rows, 16 bytes from row to row and 10 bytes of pixels, 16 * 3 + 10 = 58 bytes are
    // enough, not 64.
    return start >= 0 && bytesPerRow >= least && start + bytesPerRow * (count - 1) + least <= size;
  }
};

// Planes say themselves where they lie in the data.
bool isWhole(OSType format, std::int32_t width, std::int32_t height, const void* data,
             std::int64_t bytesPerRow, std::int64_t size) {
  const MRDictionaryRef known = VIPixelFormatDescriptionGetDescriptionWithPixelFormatType(format);
  const MRArrayRef planes = asArray(known ? MRDictionaryGetValue(known, kVIPixelFormatPlanes) : nullptr);
  if (!planes) return Rows(known, width, height).fit(0, bytesPerRow, size);
  const MRIndex count = MRArrayGetCount(planes);
  // The records stand at the start of the data, so they must fit before the loop reads any of
  // them.
  if (size < std::int64_t{sizeof(VIPlaneRecord)} * count) return false;
  const auto* const records = static_cast<const VIPlaneRecord*>(data);
  for (MRIndex i = 0; i < count; ++i) {
    // Each plane is measured with its own subsampling and checked with the offset and row length
    // of its record; the bytesPerRow argument matters only for packed formats.
    const Rows rows(asDictionary(MRArrayGetValueAtIndex(planes, i)), width, height);
    if (!rows.fit(records[i].offset, records[i].bytesPerRow, size)) return false;
  }
  return true;
}

// A pixel buffer has no colours: its indices always stand for those of its depth.
bool hasOwnColors(ImageDescriptionHandle description) {
  const std::int16_t depth = (*description)->depth;
  const OwnedHandle usual(reinterpret_cast<Handle>(GetCTable(depth)));
  CTabHandle colors = nullptr;
  // Where there is no usual table for the depth, or the description's own cannot be had, the
  // answer is no. Both tables are disposed of on return.
  if (!usual || GetImageDescriptionCTable(description, &colors) != noErr) return false;
  const OwnedHandle owned(reinterpret_cast<Handle>(colors));
  return !areSameColors(colors, reinterpret_cast<CTabHandle>(Handle{usual}));
}

}  // namespace

OSErr ICMCreateVIPixelBufferForImageData(MRAllocatorRef allocator, ImageDescriptionHandle description,
                                         void* data, std::size_t dataSize, std::uint32_t flags,
                                         VIPixelBufferReleaseBytesCallback release, void* releaseData,
                                         MRDictionaryRef attributes, VIPixelBufferRef* buffer) {
  if (buffer) *buffer = nullptr;
  // Without data the call is only a test: format, colours and the needed properties are checked,
  // nothing is made, and buffer may be null.
  if (!isImageDescription(description) || (data && (dataSize == 0 || !buffer))) return paramErr;
  const OSType codec = (*description)->codec;
  const OSType format = codec == 'raw ' ? static_cast<OSType>(+(*description)->depth) : codec;
  if (!icmAndVistrelBothKnowPixelFormat(format)) return depthErr;
  if (codec == 'raw ' && hasOwnColors(description)) return depthErr;
  std::int32_t width, height, rowBytes;
  OSErr error = read(description, 'encw', &width);
  if (error == noErr) error = read(description, 'ench', &height);
  if (error == noErr) error = read(description, 'rowb', &rowBytes);
  if (error != noErr || !data) return error;
  if (width < 1 || height < 1 || rowBytes < 0) return paramErr;
  const auto size = static_cast<std::int64_t>(dataSize);
  // Without a stated row length the data is shared out evenly: 1000 bytes for 10 rows give 100
  // each.
  const std::int64_t bytesPerRow = rowBytes ? rowBytes : size / height;
  // Must come before the copy and the creation, because the buffer reads these bytes later with no
  // further check here.
  if (!isWhole(format, width, height, data, bytesPerRow, size)) return paramErr;
  constexpr std::uint32_t mustCopy = 1;
  if (flags & mustCopy) {
    void* const copy = MRAllocatorAllocate(nullptr, static_cast<Size>(dataSize), 0);
    if (!copy) return memFullErr;
    // From here the buffer owns a copy of its own, so the caller's release callback is not passed
    // on and the caller keeps the original data.
    data = releaseData = std::memcpy(copy, data, dataSize);
    release = icmReleaseCopiedImageData;
  }
  error = VIPixelBufferCreateWithBytes(allocator, width, height, format, data,
                                       static_cast<std::size_t>(bytesPerRow), release, releaseData,
                                       attributes, buffer);
  // No buffer exists that could release the copy, so it is freed here. Data that was not copied is
  // left to the caller.
  if (error != noErr && flags & mustCopy) icmReleaseCopiedImageData(data, data);
  if (error == noErr) attachDescription(*buffer, description);
  return error;
}
