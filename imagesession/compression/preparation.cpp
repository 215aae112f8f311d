// What the compressor wants, and the pools and the description that follow from it.
#include <algorithm>
#include <utility>

#include "host/drop_error.h"
#include "host/handle_contents.h"
#include "host/mirel/array.h"
#include "host/mirel/string.h"
#include "imagecodec/attachments.h"
#include "imagecodec/codec_lookup.h"
#include "imagesession/buffer_attributes.h"
#include "imagesession/compression/encoder.h"
#include "imagesession/numbers.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/calls/standard.h"
#include "kinemo/decompression_sessions.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/codec_abilities.h"

namespace {

// --- Buffers for a compressor that is not frame-based

// The formats that it lists, the best first.
OSErr listFormats(const Encoder& encoder, MRMutableArrayRef formats) {
  OwnedHandle list;
  GetComponentPublicResource(encoder.codec(), codecFormats, 1, list.out());
  const auto listed = rowsIn<const Big<OSType>>(list);
  const auto placeOf = [&](OSType format) {
    return static_cast<std::size_t>(std::find(listed.begin(), listed.end(), format) - listed.begin());
  };
  // A format that is not listed gets the place after the last row, so a place below size means
  // that it is listed. With no rows all three are 0, and the array gets the format 32 alone.
  const std::size_t size = listed.size(), video = placeOf('2vuy'), exact = placeOf('r408');
  const OSType codec = (*encoder.description())->codec;
  const bool isDV =
      codec == 'dvc ' || codec == 'dvcp' || codec == 'dvpp' || codec == 'dv5n' || codec == 'dv5p';
  // For these codecs 2vuy changes places with r408 when both are listed and r408 comes first. A
  // list of r408, 2vuy goes out as 2vuy, r408: for i = 0 the row is read from place 1, for i = 1
  // from place 0. Other rows stay where they are.
  const bool swaps = isDV && exact < video && video < size;
  const auto add = [&](OSType format) {
    const Owned<MRNumberRef> number = newNumber(static_cast<std::int32_t>(format));
    if (number) MRArrayAppendValue(formats, number);
    return number.get() != nullptr;
  };
  for (std::size_t i = 0; i < size; ++i) {
    const std::size_t from = swaps && i == exact ? video : swaps && i == video ? exact : i;
    if (!add(listed[from])) return memFullErr;
  }
  // A list without 2vuy gets 32 as its last and least wanted format, so the array has at least one
  // entry on success.
  return video < size || add(32) ? noErr : memFullErr;
}

// Makes the attributes for a compressor that gave none: its formats and the size from the
// description. The result is handed out only on success, and the caller owns it.
OSErr listAttributes(const Encoder& encoder, MRDictionaryRef* attributes) {
  const Owned<MRMutableArrayRef> formats(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  Owned<MRMutableDictionaryRef> all(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  const ImageDescription& image = **encoder.description();
  const Owned<MRNumberRef> width = newNumber(std::int32_t{image.width}),
                           height = newNumber(std::int32_t{image.height});
  if (!formats || !all || !width || !height) return memFullErr;
  if (const OSErr error = listFormats(encoder, formats)) return error;
  MRDictionarySetValue(all, kVIPixelBufferPixelFormatTypeKey, formats);
  MRDictionarySetValue(all, kVIPixelBufferWidthKey, width);
  MRDictionarySetValue(all, kVIPixelBufferHeightKey, height);
  *attributes = all.give();
  return noErr;
}

// --- The picture's geometry, from the compressor or else from the options

template <typename Record>
bool askCompressor(const Encoder& encoder, OSType property, Record* record) {
  // A compressor without the property calls, which askAbilities finds out once, counts as one that
  // does not know the property. The callers then fall back on the options or leave the key alone.
  return encoder.hasProperties &&
         KMGetComponentProperty(encoder.codec(), 'imco', property, sizeof *record, record, nullptr) == noErr;
}

// `make` answers the attachments' form of a record, or nothing.
template <typename Record, typename Make>
bool find(const Encoder& encoder, OSType property, const Record& optional, Record* found, const Make& make) {
  *found = {};
  // An answer that make cannot turn into an attachment counts as no answer. The record is then
  // overwritten with the client's option, so that it matches what make was given last.
  if (askCompressor(encoder, property, found) && make(*found)) return true;
  *found = optional;
  return make(optional);
}

// A side of 0 counts as unknown. The empty result makes set() in completeAttributes skip the key,
// and the width or height that was there before stays.
Owned<MRNumberRef> encodedSide(const Encoder& encoder, OSType property) {
  std::int32_t side = 0;
  return askCompressor(encoder, property, &side) && side != 0 ? newNumber(side) : Owned<MRNumberRef>();
}

// Adds to the attributes what the compressor and the client want beyond them. They stay as they are when
// memory is short.
void completeAttributes(Encoder& encoder, Owned<MRDictionaryRef>* attributes) {
  const CompressionValues& values = encoder.values();
  auto& geometry = encoder.geometry;
  // The geometry is found anew at each preparation, and its flags decide later which extensions
  // the description gets. A key that is already in the attributes leaves its part unset, so the
  // description gets no extension for it from here.
  geometry = {};
  const auto has = [&](MRStringRef key) { return *attributes && MRDictionaryGetValue(*attributes, key); };
  Owned<MRDictionaryRef> aperture, aspect;
  Owned<MRNumberRef> fieldCount;
  Owned<MRStringRef> fieldDetail;
  if (!has(kVIImageBufferCleanApertureKey) && !has(kVIImageBufferPreferredCleanApertureKey)) {
    geometry.hasAperture =
        find(encoder, 'encl', values.aperture, &geometry.aperture, [&](const CleanAperture& record) {
          aperture.reset(icmCreateCleanApertureDictionaryFromStruct(record, 1, 1));
          return aperture.get() != nullptr;
        });
  }
  if (!has(kVIImageBufferPixelAspectRatioKey)) {
    geometry.hasPixelAspect =
        find(encoder, 'enpa', values.pixelAspect, &geometry.pixelAspect, [&](const PixelAspectRatio& record) {
          aspect.reset(icmCreatePixelAspectRatioDictionaryFromStruct(record, 1, 1));
          return aspect.get() != nullptr;
        });
  }
  if (!has(kVIImageBufferFieldCountKey)) {
    geometry.hasFields =
        find(encoder, 'enfi', values.fields, &geometry.fields, [&](const FieldInformation& record) {
          icmCreateFieldCountNumberAndDetailStringFromStruct(record, fieldCount.out(), fieldDetail.out());
          return fieldCount.get() != nullptr;
        });
  }
  // With no mode chosen in the options, sp2p is the one that is looked up.
  const MRStringRef scaling =
      icmScalingModeToString(values.scalingMode ? values.scalingMode : OSType{'sp2p'});
  if (!aperture && !aspect && !fieldCount && !scaling) return;
  // The changes go into a copy, since others may hold the dictionary too. It takes the place of
  // the old one only when it is complete.
  Owned<MRMutableDictionaryRef> all(
      *attributes ? MRDictionaryCreateMutableCopy(nullptr, *attributes)
                  : MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  if (!all) return;
  const auto set = [&](MRStringRef key, MRTypeRef value) {
    if (value) MRDictionarySetValue(all, key, value);
  };
  set(kVIPixelBufferWidthKey, encodedSide(encoder, 'enwi'));
  set(kVIPixelBufferHeightKey, encodedSide(encoder, 'enhe'));
  set(kVIImageBufferPreferredCleanApertureKey, aperture);
  set(kVIImageBufferPixelAspectRatioKey, aspect);
  set(kVIImageBufferFieldCountKey, fieldCount);
  set(kVIImageBufferFieldDetailKey, fieldDetail);
  set(kICMScalingModeKey, scaling);
  attributes->reset(all.give());
}

// --- Pools

OSErr makePool(MRDictionaryRef attributes, Owned<VIPixelBufferPoolRef>* pool) {
  // The caller's pool is replaced only after success, so a failure leaves it as it was.
  Owned<VIPixelBufferPoolRef> made;
  const OSErr error = VIPixelBufferPoolCreate(nullptr, nullptr, attributes, made.out());
  if (error == noErr) *pool = std::move(made);
  return error;
}

// The exact aperture wins over the preferred one. The result is lent by the attributes and must
// not outlive them.
MRDictionaryRef apertureIn(MRDictionaryRef attributes) {
  const auto under = [&](MRStringRef key) { return asDictionary(MRDictionaryGetValue(attributes, key)); };
  const MRDictionaryRef own = under(kVIImageBufferCleanApertureKey);
  return own ? own : under(kVIImageBufferPreferredCleanApertureKey);
}

// One dictionary for both sides; NULL when the client has other buffers than the compressor wants.
OSErr resolve(const Encoder& encoder, MRDictionaryRef* resolved) {
  *resolved = nullptr;
  const MRDictionaryRef wanted = encoder.attributes, source = encoder.sourceAttributes;
  const Owned<MRMutableArrayRef> both(MRArrayCreateMutable(nullptr, 0, &kMRObjectElements));
  if (!both) return memFullErr;
  if (wanted) MRArrayAppendValue(both, wanted);
  if (source) MRArrayAppendValue(both, source);
  const MRDictionaryRef first = wanted ? apertureIn(wanted) : nullptr;
  const MRDictionaryRef second = source ? apertureIn(source) : nullptr;
  // One pool cannot serve two apertures that differ. The answer is then noErr with nothing
  // resolved, which tells icmCompressionSessionBuildPixelBufferPools to make two pools.
  if (first && second && !icmCleanAperturesMatch(first, second)) return noErr;
  const OSErr error = VIPixelBufferCreateResolvedAttributesDictionary(nullptr, both, resolved);
  // Wishes that cannot be merged are no failure. Only short memory is passed on; other errors lead
  // to two pools as well.
  return error == memFullErr ? error : OSErr{noErr};
}

}  // namespace

// Finds out which buffers the compressor wants and derives the attributes, the geometry and, for a
// frame-based one, the description's extensions. Calls after the first success return at once
// until prepareAgain clears isPrepared. The flag is set only when the attributes stand, so after a
// failure the next call tries again.
OSErr icmCompressionSessionPrepareCompressor(Encoder& encoder) {
  if (encoder.isPrepared) return noErr;
  if (!encoder.compressor) return paramErr;
  Owned<MRDictionaryRef> attributes;
  if (encoder.isFrameBased) {
    const ComponentResult result = ImageCodecPrepareToCompressFrames(
        encoder.codec(), static_cast<ICMCompressorSessionRef>(&encoder), encoder.options.get(),
        encoder.description(), nullptr, attributes.out());
    if (result != noErr) return static_cast<OSErr>(result);
  }
  // Some say nothing of their buffers, or something that is no dictionary.
  if (!asDictionary(attributes)) {
    if (const OSErr error = listAttributes(encoder, attributes.out())) return error;
  }
  completeAttributes(encoder, &attributes);
  // MREqual compares contents, not addresses, so a repeated preparation with the same wishes keeps
  // the pools. Changed wishes empty both, because their buffers would have the wrong form, and the
  // pools are made again when they are next needed.
  const bool areSame = attributes && encoder.attributes && MREqual(attributes, encoder.attributes);
  if (!areSame) {
    encoder.sourcePool.reset();
    encoder.compressorPool.reset();
  }
  encoder.attributes = std::move(attributes);
  encoder.isPrepared = true;
  // For other compressors the extensions wait until encodeWithSequence has compressed a first
  // frame.
  if (encoder.isFrameBased) {
    dropError("the description goes without what it cannot hold",
              icmCompressionSessionUpdateImageDescriptionUsingEnforcedPropertiesAndSessionOptions(encoder));
  }
  return noErr;
}

OSErr prepareAgain(Encoder& encoder) {
  encoder.isPrepared = false;
  return icmCompressionSessionPrepareCompressor(encoder);
}

OSErr icmCompressionSessionUpdateImageDescriptionUsingEnforcedPropertiesAndSessionOptions(Encoder& encoder) {
  const ImageDescriptionHandle description = encoder.description();
  const auto add = [&](bool isKnown, OSType type, const auto& record) -> OSErr {
    std::int32_t count = 0;
    if (!isKnown) return noErr;
    if (const OSErr error = CountImageDescriptionExtensionType(description, type, &count)) return error;
    // An extension that is already in the description stays as it is; adding this one would give
    // the type twice.
    return count == 0 ? ICMImageDescriptionSetProperty(description, 'idsc', type, sizeof record, &record)
                      : OSErr{noErr};
  };
  const auto& geometry = encoder.geometry;
  OSErr error = add(geometry.hasAperture, 'clap', geometry.aperture);
  if (error == noErr) error = add(geometry.hasPixelAspect, 'pasp', geometry.pixelAspect);
  if (error == noErr) error = add(geometry.hasFields, 'fiel', geometry.fields);
  return error;
}

OSErr getDescription(Encoder& encoder, ImageDescriptionHandle* description) {
  // A compressor that is not frame-based has no finished description before its first frame, so
  // asking earlier is an error. A frame-based one is prepared here, and the handle is answered
  // even when that fails; the caller must look at the error.
  if (encoder.isInvalid || (!encoder.isFrameBased && !encoder.hasCompressed)) return paramErr;
  const OSErr error = encoder.isFrameBased ? icmCompressionSessionPrepareCompressor(encoder) : OSErr{noErr};
  *description = encoder.description();
  return error;
}

OSErr icmCompressionSessionBuildPixelBufferPools(Encoder& encoder) {
  if (const OSErr error = icmCompressionSessionPrepareCompressor(encoder)) return error;
  // The preparation above empties both pools together when the attributes change, so one that is
  // left shows that the earlier build still holds.
  if (encoder.sourcePool || encoder.compressorPool) return noErr;
  const std::int32_t width = (*encoder.description())->width, height = (*encoder.description())->height;
  Owned<MRDictionaryRef> resolved, complete;
  OSErr error = resolve(encoder, resolved.out());
  if (error != noErr) return error;
  // With a resolved dictionary one pool serves both sides. Without one, this pool follows the
  // compressor's wishes alone and the client's buffers get a second pool below.
  const MRDictionaryRef compressors = resolved ? resolved : encoder.attributes;
  error =
      ICMCreateUsablePixelBufferAttributes(nullptr, 0, width, height, compressors, nullptr, complete.out());
  Owned<VIPixelBufferPoolRef> pool;
  if (error == noErr) error = makePool(complete, &pool);
  if (error == noErr && !resolved) {
    error = ICMCreateUsablePixelBufferAttributes(nullptr, 0, width, height, encoder.sourceAttributes,
                                                 encoder.attributes, complete.out());
    if (error == noErr) error = makePool(complete, &encoder.sourcePool);
  }
  // Set last, so that a failure leaves both pools empty and the next call starts over instead of
  // stopping at the test above.
  if (error == noErr) encoder.compressorPool = std::move(pool);
  return error;
}
