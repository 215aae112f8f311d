/*
 * Completes, filters and compares the dictionaries that state which pixel buffers are wanted.
 * ICMCreateUsablePixelBufferAttributes works on a copy of the attributes: it settles the formats
 * first, then fills in the width and height, and gives the copy out only if every step succeeded.
 * The filtering of formats rests on one test, which lets the pixel buffer library try to resolve a
 * single format against the attributes. The scaling modes and the aperture keys come from static
 * tables whose order or end mark the functions rely on.
 */
#include "imagesession/buffer_attributes.h"

#include <algorithm>
#include <iterator>

#include "host/errors.h"
#include "imagesession/numbers.h"
#include "kinemo/pixel_formats.h"
#include "kinemo/pixel_transfers.h"

namespace {

struct ScalingMode {
  OSType code;
  MRStringRef name;
};
// The empty last entry ends both searches and is also their answer for something unknown: code 0
// and a null name. It must stay last.
const ScalingMode* scalingModes() {
  static const ScalingMode modes[] = {{'deco', MRLiteral("Decompression")},
                                      {'trim', MRLiteral("Trim")},
                                      {'lett', MRLiteral("Letterbox")},
                                      {'sc2c', MRLiteral("StretchCleanAperture")},
                                      {'sp2p', MRLiteral("StretchProductionAperture")},
                                      {}};
  return modes;
}

// The formats that the completed attributes get; NULL: they keep their own.
OSErr chooseFormats(MRAllocatorRef allocator, std::uint32_t mode, MRDictionaryRef attributes,
                    MRDictionaryRef others, Owned<MRTypeRef>* formats) {
  const auto formatsIn = [](MRDictionaryRef dictionary) {
    return dictionary ? MRDictionaryGetValue(dictionary, kVIPixelBufferPixelFormatTypeKey) : nullptr;
  };
  const MRTypeRef own = formatsIn(attributes);
  OSErr error = noErr;
  // Mode 1 filters the attributes' own formats by the other dictionary. Other modes filter the
  // other dictionary's formats by the attributes, but mode 0 does so only if the attributes state
  // no format.
  if (mode == 1 && others) {
    error = icmCopyCompatiblePixelFormatList(allocator, own, others, formats->out());
  } else if (mode != 1 && (mode != 0 || !own)) {
    error = icmCopyCompatiblePixelFormatList(allocator, formatsIn(others), attributes, formats->out());
  }
  // A filter that leaves nothing is no error: if the attributes have formats, those stay. Only
  // without any does the search for a usual one begin.
  if (error != noErr || *formats || own) return error;
  // 32 is tried before 'BGRA'. If the attributes allow neither, 32 is used all the same, so the
  // result is never without a format.
  for (const std::int32_t usual : {32, 'BGRA'}) {
    *formats = Owned<MRTypeRef>(newNumber(usual).give());
    if (!*formats) return memFullErr;
    if (icmIsPixelFormatCompatibleWithAttributes(asNumber(*formats), attributes)) return noErr;
  }
  *formats = Owned<MRTypeRef>(newNumber(32).give());
  return *formats ? noErr : memFullErr;
}

// Where the attributes state no such side, the other ones do, or the argument.
OSErr completeSide(MRMutableDictionaryRef attributes, MRDictionaryRef others, MRStringRef key,
                   std::int32_t side) {
  // A side already stated is never replaced. If it is missing, a width of 640 in the other
  // attributes wins over an argument of 320.
  if (MRDictionaryGetValue(attributes, key)) return noErr;
  const MRTypeRef other = others ? MRDictionaryGetValue(others, key) : nullptr;
  const Owned<MRNumberRef> number = newNumber(side);
  if (!number) return memFullErr;
  MRDictionaryAddValue(attributes, key, other ? other : number.get());
  return noErr;
}

// Both the order and the number of keys matter: the match with a whole buffer pairs them by index
// with width, height and two zero offsets, and the comparison of apertures walks exactly four.
const MRStringRef* apertureKeys() {
  static const MRStringRef keys[] = {
      kVIImageBufferCleanApertureWidthKey, kVIImageBufferCleanApertureHeightKey,
      kVIImageBufferCleanApertureHorizontalOffsetKey, kVIImageBufferCleanApertureVerticalOffsetKey};
  return keys;
}

}  // namespace

MRStringRef icmScalingModeToString(OSType code) {
  const ScalingMode* mode = scalingModes();
  while (mode->code && mode->code != code) ++mode;
  return mode->name;
}

// A null name matches no entry, so the search runs to the end and gives 0.
OSType icmStringToScalingMode(MRStringRef name) {
  const ScalingMode* mode = scalingModes();
  while (mode->code && !(name && MREqual(name, mode->name))) ++mode;
  return mode->code;
}

bool icmAndVistrelBothKnowPixelFormat(OSType format) {
  // Answered before the lookups, so this format needs no entry in either of them.
  if (format == 'glop') return true;
  ICMPixelFormatInfo info{sizeof info};
  return ICMGetPixelFormatInfo(format, &info) == noErr &&
         VIPixelFormatDescriptionGetDescriptionWithPixelFormatType(format);
}

// Puts the format alone into a dictionary and has it resolved together with the attributes; a
// failure means that they exclude it. The resolved dictionary itself is thrown away. Null
// attributes are left out of the array, so then only the format has to resolve.
bool icmIsPixelFormatCompatibleWithAttributes(MRNumberRef format, MRDictionaryRef attributes) {
  if (!format) return false;
  const void *key = kVIPixelBufferPixelFormatTypeKey, *value = format;
  const Owned<MRDictionaryRef> own(
      MRDictionaryCreate(nullptr, &key, &value, 1, &kMRObjectElements, &kMRObjectElements));
  if (!own) return false;
  const void* const both[] = {own.get(), attributes};
  const Owned<MRArrayRef> all(MRArrayCreate(nullptr, both, attributes ? 2 : 1, &kMRObjectElements));
  Owned<MRDictionaryRef> resolved;
  return all && VIPixelBufferCreateResolvedAttributesDictionary(nullptr, all, resolved.out()) == noErr;
}

OSErr icmCopyCompatiblePixelFormatList(MRAllocatorRef allocator, MRTypeRef formats,
                                       MRDictionaryRef attributes, MRTypeRef* compatible) {
  *compatible = nullptr;
  // The kind of the input is kept: a number comes back as that number with a new hold, an array as
  // a new array in the same order.
  if (const MRNumberRef one = asNumber(formats)) {
    if (icmIsPixelFormatCompatibleWithAttributes(one, attributes)) *compatible = MRRetain(one);
    return noErr;
  }
  const MRArrayRef several = asArray(formats);
  if (!several) return noErr;
  Owned<MRMutableArrayRef> list(MRArrayCreateMutable(allocator, 0, &kMRObjectElements));
  if (!list) return memFullErr;
  for (MRIndex i = 0; i < MRArrayGetCount(several); ++i) {
    // An element that is not a number turns into null here, and the test refuses null, so it is
    // skipped.
    const MRNumberRef each = asNumber(MRArrayGetValueAtIndex(several, i));
    if (icmIsPixelFormatCompatibleWithAttributes(each, attributes)) MRArrayAppendValue(list, each);
  }
  // An empty list is released and the result stays NULL, so callers need to test only for NULL.
  if (MRArrayGetCount(list) != 0) *compatible = list.give();
  return noErr;
}

OSErr ICMCreateUsablePixelBufferAttributes(MRAllocatorRef allocator, std::uint32_t mode, std::int32_t width,
                                           std::int32_t height, MRDictionaryRef attributes,
                                           MRDictionaryRef otherAttributes, MRDictionaryRef* usable) {
  if (!usable) return paramErr;
  *usable = nullptr;
  const auto has = [&](MRStringRef key) { return attributes && MRDictionaryGetValue(attributes, key); };
  // In mode 0, attributes that state all three facts come back as the same object with another
  // hold, not as a copy. The other modes always go through the format step.
  if (mode == 0 && has(kVIPixelBufferPixelFormatTypeKey) && has(kVIPixelBufferWidthKey) &&
      has(kVIPixelBufferHeightKey)) {
    *usable = MRRetain(attributes);
    return noErr;
  }
  Owned<MRMutableDictionaryRef> all(
      attributes ? MRDictionaryCreateMutableCopy(allocator, attributes)
                 : MRDictionaryCreateMutable(allocator, 0, &kMRObjectElements, &kMRObjectElements));
  if (!all) return memFullErr;
  Owned<MRTypeRef> formats;
  OSErr error = chooseFormats(allocator, mode, attributes, otherAttributes, &formats);
  // Set replaces the formats that came with the copy, while the sides below are only added where
  // they are missing.
  if (error == noErr && formats) MRDictionarySetValue(all, kVIPixelBufferPixelFormatTypeKey, formats);
  if (error == noErr) error = completeSide(all, otherAttributes, kVIPixelBufferWidthKey, width);
  if (error == noErr) error = completeSide(all, otherAttributes, kVIPixelBufferHeightKey, height);
  if (error == noErr) *usable = all.give();
  return error;
}

bool icmCleanAperturesMatch(MRDictionaryRef first, MRDictionaryRef second) {
  const auto isComplete = [](MRDictionaryRef aperture) {
    return std::all_of(apertureKeys(), apertureKeys() + 4,
                       [&](MRStringRef key) { return numberIn(aperture, key); });
  };
  // The order of the arguments matters: an incomplete first aperture matches a complete second
  // one, but swapped they do not match.
  if (!isComplete(first)) return true;
  return isComplete(second) && std::all_of(apertureKeys(), apertureKeys() + 4, [&](MRStringRef key) {
           return MREqual(numberIn(first, key), numberIn(second, key));
         });
}

bool icmPixelBufferWidthAndHeightMatchCleanAperture(VIPixelBufferRef buffer, MRDictionaryRef aperture) {
  const std::int32_t wanted[] = {VIPixelBufferGetWidth(buffer), VIPixelBufferGetHeight(buffer), 0, 0};
  for (std::size_t i = 0; i < std::size(wanted); ++i) {
    const MRNumberRef number = numberIn(aperture, apertureKeys()[i]);
    std::int32_t value = 0;
    // A missing key or a value that does not convert counts as a difference, so all four must be
    // present.
    if (!number || !MRNumberGetValue(number, kMRNumberSInt32, &value) || value != wanted[i]) return false;
  }
  return true;
}

void icmExtractPixelAspectRatio(MRDictionaryRef ratio, double* horizontal, double* vertical) {
  // Each spacing defaults on its own: a ratio that states only a horizontal 10 gives 10 and 1.
  const auto spacing = [&](MRStringRef key) {
    const MRNumberRef number = numberIn(ratio, key);
    return number ? realNumber(number) : 1.0;
  };
  *horizontal = spacing(kVIImageBufferPixelAspectRatioHorizontalSpacingKey);
  *vertical = spacing(kVIImageBufferPixelAspectRatioVerticalSpacingKey);
}
