/*
 * Builds one duct of a decompression session: a sequence that decodes images of one description,
 * together with a graphics world that only lends it bounds and a pixel format. The create function
 * settles the size first, then makes the world, starts the sequence on it and sets the user's and
 * the session's wishes. The duct owns what it has made so far, so an early return cleans up
 * through its destructor. The pixel format search is shared with the code that makes the buffer
 * pools.
 */
#include <utility>

#include "foundation/debug_keys.h"
#include "host/fixed.h"
#include "host/mirel/preferences.h"
#include "host/mirel/string.h"
#include "host/text.h"
#include "imagecodec/codec_lookup.h"
#include "imagecodec/image_descriptions.h"
#include "imagesequence/sequence.h"
#include "imagesession/decompression/attachments.h"
#include "imagesession/decompression/session.h"
#include "imagesession/numbers.h"
#include "kinemo/errors.h"
#include "kinemo/image_properties.h"
#include "kinemo/matrices.h"
#include "kinemo/offscreen_worlds.h"

namespace {

// A side that is 0 or less counts as not stated.
OSErr chooseSide(MRDictionaryRef attributes, MRStringRef key, std::int16_t* side) {
  // A missing number counts as 0 and leaves the caller's side as it was.
  const std::int32_t wanted = wholeNumberIn(attributes, key).value_or(0);
  // The sides of a Rect have 16 bits: 32767 still fits, 32768 is refused.
  if (wanted > INT16_MAX) return paramErr;
  if (wanted > 0) *side = static_cast<std::int16_t>(wanted);
  return noErr;
}

// The user may prefer the decompressor of one maker for this kind of video.
void preferManufacturer(ICMSequence sequence, OSType codec) {
  // Room for four characters and the closing zero.
  char name[5] = {};
  if (codec != 'avc1' ||
      !KMDebugKeysGetString_priv("PreferredH264CodecManufacturer", sizeof name, name, "", nullptr,
                                 usualDebugKeyMode) ||
      name[0] == 0) {
    return;
  }
  // Read as big-endian, the first character lands in the highest byte, as in a literal: "abcd"
  // becomes 'abcd'.
  const OSType manufacturer = *reinterpret_cast<const Big<OSType>*>(name);
  // The two zeros at the end keep component flags out of the search.
  const ComponentDescription wanted{'imdc', codec, manufacturer, 0, 0};
  const Component found = FindNextComponent(nullptr, &wanted);
  if (!found) return;
  // A list of just one component. Without memory for it the sequence keeps its usual choice, as
  // the preference is only a wish.
  const OwnedHandle list(QRMemNewHandle(sizeof found));
  if (!list) return;
  *reinterpret_cast<Component*>(*Handle{list}) = found;
  // The call takes the address of a plain handle, so its size is that of the handle and not of the
  // list.
  const Handle codecs = list;
  ICMSequenceSetInfo(sequence, 'punt', &codecs, sizeof codecs);
}

// What the user has set for Kinemo counts more than a developer's key.
void readSetting(const char* name, std::int32_t* value) {
  KMDebugKeysGetInteger_priv(name, value, *value, nullptr, usualDebugKeyMode);
  // The preference is read second and so overwrites the key. One that is not a string changes
  // nothing.
  const Owned<MRStringRef> key(MRStringCreateWithCString(nullptr, name, encodingASCII));
  const Owned<MRTypeRef> set(key ? MRCopyPreference(key, MRLiteral("velmar.Kinemo")) : nullptr);
  if (const MRStringRef text = asString(set)) *value = MRStringGetIntValue(text);
}

}  // namespace

// The attribute may be one number or an array in order of preference. The two DV formats are
// passed over: of 'dv  ' and 'yuvs' the result is 'yuvs', of 'dv  ' alone it is 0, which means no
// usable format.
OSType getFirstPixelFormatFromPixelBufferAttributes(MRDictionaryRef attributes) {
  const MRTypeRef formats =
      attributes ? MRDictionaryGetValue(attributes, kVIPixelBufferPixelFormatTypeKey) : nullptr;
  const auto usable = [](MRNumberRef number) -> OSType {
    const OSType format = number ? formatOf(number) : 0;
    return format == 'dv  ' || format == 'dvp ' ? 0 : format;
  };
  const MRArrayRef several = asArray(formats);
  if (!several) return usable(asNumber(formats));
  for (MRIndex i = 0; i < MRArrayGetCount(several); ++i) {
    const MRNumberRef number = asNumber(MRArrayGetValueAtIndex(several, i));
    // A member that is no number ends the search, even if usable formats follow.
    if (!number) break;
    if (const OSType format = usable(number)) return format;
  }
  return 0;
}

// `out` is written only on success. Allocation may throw, so callers have to catch.
OSErr icmDecompressionDuctCreate(ICMDecompressionSessionRef session, ImageDescriptionHandle description,
                                 std::unique_ptr<DecompressionDuct>* out) {
  if (!isImageDescription(description)) return paramErr;
  auto duct = std::make_unique<DecompressionDuct>();
  const DecompressionValues& options = valuesOf(session->options);
  const ImageDescription& image = **description;
  duct->session = session;
  duct->context = session->context;
  duct->wantedAttributes = session->wantedAttributes;
  duct->apertureMode = options.apertureMode;
  readSetting("adjustmentAsync", &duct->aheadOfUpload);
  readSetting("adjustmentImmediate", &duct->aheadOfOutput);
  Rect bounds{0, 0, image.height, image.width};
  // The divisions for the matrix rely on this check, since they divide by the image's own sides.
  if (bounds.right < 1 || bounds.bottom < 1) return paramErr;
  OSErr error = chooseSide(duct->wantedAttributes, kVIPixelBufferWidthKey, &bounds.right);
  if (error == noErr) error = chooseSide(duct->wantedAttributes, kVIPixelBufferHeightKey, &bounds.bottom);
  if (error != noErr) return error;
  const OSType scalingMode = scalingModeIn(duct->wantedAttributes);
  CleanAperture aperture;
  // What lies outside the aperture is not to be seen in a buffer of another size. Only a transfer leaves it out.
  const bool isCut =
      scalingMode != 'sp2p' && ICMImageDescriptionGetProperty(description, 'idsc', 'clap', sizeof aperture,
                                                              &aperture, nullptr) == noErr;
  // Decompressors may mix the two fields that they scale. In half of the rows there are none left.
  FieldInformation fields{};
  // Without this property the count stays 0, and the image is treated as having no fields to keep.
  ICMImageDescriptionGetProperty(description, 'idsc', 'fiel', sizeof fields, &fields, nullptr);
  // For 480 rows, a wanted height of 360 keeps the fields, but 240 does not, as it is no more than
  // half. With 480 nothing is scaled.
  const bool keepsFields =
      fields.count == 2 && bounds.bottom != image.height && bounds.bottom > image.height / 2;
  // In these cases the sequence decodes at full size whatever size is wanted, and the matrix
  // scales by 1.
  if (isCut || keepsFields || keepsShape(scalingMode)) bounds = {0, 0, image.height, image.width};
  MatrixRecord matrix = identityMatrix;
  // An image 1920 wide for a buffer 960 wide gets a horizontal scale of 0.5.
  ScaleMatrix(&matrix, FixDiv(bounds.right, image.width), FixDiv(bounds.bottom, image.height), 0, 0);
  OSType format = getFirstPixelFormatFromPixelBufferAttributes(duct->wantedAttributes);
  if (format == 0) format = 32;
  // Nobody ever looks at these pixels.
  void* const nowhere = Word(-1).to<void*>();
  error = KMNewGWorldFromPtr(&duct->world, format, &bounds, nullptr, nullptr, 0, nowhere, 4);
  if (error != noErr) return error;
  // The sequence is given the duct's address. It stays valid when the pointer is moved to the
  // caller, because the duct itself is not moved.
  error = DecompressSequenceBeginPrivate2(&duct->sequence,
                                          {.description = description,
                                           .port = duct->world,
                                           .matrix = &matrix,
                                           .mode = ditherMode,
                                           .accuracy = options.accuracy,
                                           .codec = options.decompressor},
                                          nullptr, nullptr, duct.get());
  if (error != noErr) return error;
  preferManufacturer(duct->sequence, image.codec);
  if (session->options) {
    // The last argument is a mask, so that the other flags of the sequence stay as they are.
    SetDSequenceFlags(duct->sequence, fieldFlagsOf(options), fieldFlags);
    error = ICMSequenceSetInfo(duct->sequence, 'uuid', &options.uuid, sizeof options.uuid);
    if (error != noErr) return error;
  }
  *out = std::move(duct);
  return noErr;
}

DecompressionDuct::~DecompressionDuct() {
  // The sequence draws into the world and has to end before the world goes.
  if (sequence) CDSequenceEnd(sequence);
  if (world) DisposeGWorld(world);
  releasePools();
  MRRelease(chainAttributes);
  MRRelease(attachments);
}

void DecompressionDuct::releasePools() {
  // The fields are null before the release, so the destructor does not release a pool again after
  // a session has already called this.
  VIPixelBufferPoolRelease(std::exchange(pool, nullptr));
  VIPixelBufferPoolRelease(std::exchange(outputPool, nullptr));
}
