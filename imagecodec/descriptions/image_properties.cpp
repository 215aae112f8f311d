// The properties of image descriptions.
#include "kinemo/image_properties.h"

#include <cstring>
#include <string>

#include "host/errors.h"
#include "host/fixed.h"
#include "imagecodec/codec_manager.h"
#include "imagecodec/descriptions/image_profile.h"
#include "imagecodec/descriptions/image_summary.h"
#include "imagecodec/extensions.h"
#include "imagecodec/image_descriptions.h"
#include "imagecodec/image_geometry.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"

namespace {

using Description = ImageDescriptionHandle;

// Gives access to image descriptions through one table of properties, each with an id, a value
// type, a size, flags and functions to get and set it. The public calls look up the entry, check
// the size of the caller's buffer and pass the bytes on; templates turn typed getters and setters
// into the untyped ones that the table holds. Getters read extensions, fields of the description
// or values worked out from both, often with a DV format as fallback. Setters replace or remove an
// extension, or write to a field. The description handle is the only state that the functions
// share.
template <typename T>
std::string_view bytesOf(const T& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

OSErr removeAll(Description description, OSType type) {
  const OSErr error = RemoveImageDescriptionExtension(description, type, 1);
  // Having nothing to remove counts as success, so clearing a property twice gives noErr both
  // times.
  return error == noSuchExtension ? noErr : error;
}

// --- Reading. Each fills in the value of its property.

OSErr getPixelAspectRatio(Description description, PixelAspectRatio* ratio) {
  *ratio = pixelAspectRatioOf(description);
  return noErr;
}

// A stored record of the exact size wins over the DV table. One of any other size is passed over,
// so a DV image still gets the fields of its format.
OSErr getFields(Description description, FieldInformation* fields) {
  const auto stored = extensionData(description, 'fiel');
  const DVFormat* format = dvFormatOf(description);
  if (stored && stored->size() == sizeof *fields) {
    std::memcpy(fields, stored->data(), sizeof *fields);
  } else if (format) {
    *fields = format->fields;
  } else {
    return noSuchExtension;
  }
  return noErr;
}

OSErr getGamma(Description description, Fixed* gamma) {
  return GetImageDescriptionGammaLevel(description, gamma);
}

OSErr getProfile(Description description, MRDataRef* profile) {
  return icmImageDescriptionCreateICCProfile(description, profile);
}

OSErr getChromaLocation(Description description, std::uint16_t* location) {
  const auto stored = extensionData(description, 'chrm');
  // Longer data are accepted, but only the first two bytes count, read as a big-endian number.
  if (!stored || stored->size() < sizeof *location) return noSuchProperty;
  *location = *reinterpret_cast<const Big<std::uint16_t>*>(stored->data());
  return noErr;
}

OSErr getRowBytes(Description description, std::int32_t* rowBytes) {
  const auto stored = extensionData(description, 'rowb');
  *rowBytes = 0;
  if (stored && stored->size() == sizeof *rowBytes) {
    *rowBytes = *reinterpret_cast<const Big<std::int32_t>*>(stored->data());
  }
  const ImageDescription& image = **description;
  // 0 stands for not known yet, so a stored 0 also leads on to the prescribed length and then to
  // the average over the data. A dataSize of 614400 with 480 rows gives 1280. If all three fail
  // the result is 0, still with noErr.
  if (*rowBytes == 0) *rowBytes = prescribedRowBytes(image.codec, image.width);
  if (*rowBytes == 0 && image.height > 0) *rowBytes = image.dataSize / image.height;
  return noErr;
}

OSErr getStep(Description description, ColorStep* step) {
  const auto stored = extensionData(description, 'step');
  // Only the values are stored, not the whole ColorStep. The rest of the record is cleared before
  // they are copied in.
  if (!stored || stored->size() < sizeof step->values) return noSuchExtension;
  *step = {};
  std::memcpy(step->values, stored->data(), sizeof step->values);
  return noErr;
}

// Not always the width field: 'dvh5' at 1920 by 1080 gives 1440, the columns that are stored.
OSErr getEncodedWidth(Description description, std::int32_t* width) {
  *width = encodedWidthOf(description);
  return noErr;
}
OSErr getEncodedHeight(Description description, std::int32_t* height) {
  *height = (*description)->height;
  return noErr;
}
OSErr getEncodedDimensions(Description description, FixedPoint* size) {
  *size = {encodedWidthOf(description) * 0x10000, (*description)->height * 0x10000};
  return noErr;
}

// The flag is a template argument because a getter in the table takes just the description and the
// value.
template <bool production>
OSErr getDimensions(Description description, FixedPoint* size) {
  return icmGetCleanOrProductionApertureDisplayDimensions(description, production, &size->x, &size->y);
}
template <bool production>
OSErr getWidth(Description description, std::int32_t* width) {
  // Needs no initial value, as the dimensions call writes both coordinates on every path.
  FixedPoint size;
  const OSErr error = getDimensions<production>(description, &size);
  *width = FixRound(size.x);
  return error;
}
template <bool production>
OSErr getHeight(Description description, std::int32_t* height) {
  FixedPoint size;
  const OSErr error = getDimensions<production>(description, &size);
  *height = FixRound(size.y);
  return error;
}

// The size that a track gets which shows this image.
OSErr getClassicWidth(Description description, Fixed* width) {
  std::int32_t pixels = (*description)->width;
  // DV formats keep the plain width field: 'dvc ' at 720 gives 720. Another codec at 720 with a
  // pixel aspect ratio of 10 to 11 gives 654.5, rounded to 655.
  const OSErr error = dvFormatOf(description) ? OSErr{noErr} : getWidth<true>(description, &pixels);
  *width = pixels * 0x10000;
  return error;
}
OSErr getClassicHeight(Description description, Fixed* height) {
  std::int32_t pixels = (*description)->height;
  // The pixel shape changes the width alone, so here both cases come to the height field.
  const OSErr error = dvFormatOf(description) ? OSErr{noErr} : getHeight<true>(description, &pixels);
  *height = pixels * 0x10000;
  return error;
}

OSErr getApertureRect(Description description, FixedRect* rect) {
  *rect = cleanApertureRectOf(description);
  return noErr;
}
OSErr getApertureMatrix(Description description, MatrixRecord* matrix) {
  *matrix = cleanApertureMatrixOf(description);
  return noErr;
}
OSErr getProductionMatrix(Description description, MatrixRecord* matrix) {
  *matrix = productionApertureMatrixOf(description);
  return noErr;
}

// The string is new and belongs to the caller. createImageSummary gives null when it cannot build
// one, which is reported as a lack of memory.
OSErr getSummary(Description description, MRStringRef* summary) {
  *summary = createImageSummary(description);
  return *summary ? noErr : memFullErr;
}

// --- Writing

template <OSType type, typename Value>
OSErr replaceRecord(Description description, const Value* value) {
  // The bytes go in as they lie in memory, and the getters copy them out in the same way. Plain
  // numbers need replaceNumber, which puts them in big-endian order.
  return replaceExtension(description, type, bytesOf(*value));
}

template <OSType type, typename Value>
OSErr replaceNumber(Description description, const Value* value) {
  // The converted number is a temporary. It lives until the end of this statement, which is long
  // enough for the view of its bytes.
  return replaceExtension(description, type, bytesOf(Big<Value>(*value)));
}

OSErr setProfile(Description description, const MRDataRef* profile) {
  // The value is a pointer to a reference, and the reference itself may be null even though the
  // pointer is not.
  if (!*profile) return paramErr;
  // The type in front is what icmImageDescriptionCreateICCProfile looks for and skips. The 'nclc'
  // property writes to the same 'colr' type, so the two are not independent of each other.
  std::string stored = "prof";
  stored.append(reinterpret_cast<const char*>(MRDataGetBytes(*profile)),
                static_cast<std::size_t>(MRDataGetLength(*profile)));
  return replaceExtension(description, 'colr', stored);
}

OSErr setRowBytes(Description description, const std::int32_t* rowBytes) {
  // 0 means no length of its own: getRowBytes then works one out again.
  if (*rowBytes == 0) return removeAll(description, 'rowb');
  const OSErr error = replaceNumber<'rowb'>(description, rowBytes);
  // Taken only after the extension is written, because a handle that is resized may move its block
  // and leave an earlier reference dangling.
  ImageDescription& image = **description;
  const std::int32_t prescribed = prescribedRowBytes(image.codec, image.width);
  // Readers of older versions take the prescribed length for granted.
  constexpr std::int16_t versionWithRowBytes = 3;
  // For codecs without a prescribed length the comparison has no meaning, and the version stays as
  // it is. The version is only raised, so a later return to the usual length does not lower it.
  const bool isUnusual = prescribed != 0 && prescribed != *rowBytes;
  if (error == noErr && isUnusual && image.version < versionWithRowBytes) image.version = versionWithRowBytes;
  return error;
}

OSErr setStep(Description description, const ColorStep* step) {
  // With both values at zero there is no step to record, so the extension goes away and reading
  // gives noSuchExtension.
  if (step->values[0] == 0 && step->values[1] == 0) return removeAll(description, 'step');
  return replaceExtension(description, 'step', bytesOf(step->values));
}

// The field holds 16 bits, so the value is expected to fit them. What getEncodedWidth then returns
// can still differ for DV formats that store fewer columns.
OSErr setEncodedWidth(Description description, const std::int32_t* width) {
  (*description)->width = static_cast<std::int16_t>(*width);
  return noErr;
}
OSErr setEncodedHeight(Description description, const std::int32_t* height) {
  (*description)->height = static_cast<std::int16_t>(*height);
  return noErr;
}

// --- The table

// Values are handed over as bytes, which need not lie where their type wants them.
using Getter = OSErr (*)(Description description, void* value);
using Setter = OSErr (*)(Description description, const void* value);

// The function comes in twice: as a template argument, which lets the lambda call it without a
// capture and so become a plain function pointer, and as a parameter, from which Value is deduced.
template <auto get, typename Value>
constexpr Getter getterOf(OSErr (*)(Description, Value*)) {
  return [](Description description, void* bytes) {
    // Starts at zero and is copied out even after an error, so the caller's buffer then holds
    // zeros or whatever the getter had filled in, not stray memory.
    Value value{};
    const OSErr error = get(description, &value);
    std::memcpy(bytes, &value, sizeof value);
    return error;
  };
}
template <auto set, typename Value>
constexpr Setter setterOf(OSErr (*)(Description, const Value*)) {
  return [](Description description, const void* bytes) {
    Value value;
    // Copied into a local first, which gives the setter a properly aligned value.
    std::memcpy(&value, bytes, sizeof value);
    return set(description, &value);
  };
}
// The argument serves only to deduce Value; the function is not called.
template <typename Value>
constexpr std::uint32_t sizeOf(OSErr (*)(Description, Value*)) {
  return sizeof(Value);
}

// One row of the table. A null set marks a property that can only be read, and size is the exact
// size of the value.
struct Property {
  OSType id, type;
  std::uint32_t size, flags;
  Getter get;
  Setter set;
};

template <auto get>
constexpr Property readOnly(OSType id, OSType type, std::uint32_t flags = 0) {
  return {id, type, sizeOf(get), propertyIsReadable | flags, getterOf<get>(get), nullptr};
}
// The size comes from the getter alone, so getter and setter must use the same value type. With a
// different type, the setter would copy a number of bytes that the size check had not covered.
template <auto get, auto set>
constexpr Property writable(OSType id, OSType type, std::uint32_t flags = 0) {
  return {id,
          type,
          sizeOf(get),
          propertyIsReadable | propertyIsWritable | flags,
          getterOf<get>(get),
          setterOf<set>(set)};
}

// For getters that hand out a new reference, which the caller has to release.
constexpr std::uint32_t object = propertyIsObject | propertyIsRetained;

// Ids must be unique, as the search stops at the first match. Several ids can rest on the same
// data: 'nclc', 'iccp' and 'pvcs' all look at 'colr', and the sizes from 'endi' to 'clah' are
// worked out anew at each call.
constexpr Property properties[] = {
    writable<getCleanAperture, replaceRecord<'clap', CleanAperture>>('clap', 'clap'),
    writable<getPixelAspectRatio, replaceRecord<'pasp', PixelAspectRatio>>('pasp', 'pasp'),
    writable<getFields, replaceRecord<'fiel', FieldInformation>>('fiel', 'fiel'),
    writable<getColorParameters, replaceRecord<'colr', ColorParameters>>('nclc', 'nclc'),
    writable<getGamma, replaceNumber<'gama', Fixed>>('gama', 'fixd'),
    writable<getProfile, setProfile>('iccp', 'mrdt', object),
    readOnly<createColorSpace>('pvcs', 'pvcs', object),
    writable<getChromaLocation, replaceNumber<'chrm', std::uint16_t>>('chrm', 'chrm'),
    writable<getRowBytes, setRowBytes>('rowb', 'long'),
    writable<getStep, setStep>('step', 'trcd'),
    writable<getEncodedWidth, setEncodedWidth>('encw', 'long'),
    writable<getEncodedHeight, setEncodedHeight>('ench', 'long'),
    readOnly<getEncodedDimensions>('endi', 'fpnt'),
    readOnly<getDimensions<false>>('cadi', 'fpnt'),
    readOnly<getDimensions<true>>('prdi', 'fpnt'),
    readOnly<getWidth<false>>('disw', 'long'),
    readOnly<getHeight<false>>('dish', 'long'),
    readOnly<getWidth<true>>('pdsw', 'long'),
    readOnly<getHeight<true>>('pdsh', 'long'),
    readOnly<getClassicWidth>('claw', 'fixd'),
    readOnly<getClassicHeight>('clah', 'fixd'),
    readOnly<getApertureRect>('cacr', 'frct'),
    readOnly<getApertureMatrix>('camx', 'matr'),
    readOnly<getProductionMatrix>('pamx', 'matr'),
    readOnly<getSummary>('isum', 'mrst', object),
};

OSErr find(Description description, OSType propertyClass, OSType id, const Property** found) {
  if (!isImageDescription(description)) return paramErr;
  for (const Property& property : properties) {
    // 'idsc' is the only class there is, and any other ends in noSuchProperty like an unknown id.
    // The pointer is set only when noErr is returned.
    if (propertyClass != 'idsc' || property.id != id) continue;
    *found = &property;
    return noErr;
  }
  return noSuchProperty;
}

}  // namespace

OSErr ICMImageDescriptionGetPropertyInfo(Description description, OSType propertyClass, OSType id,
                                         OSType* type, std::uint32_t* size, std::uint32_t* flags) {
  const Property* property;
  if (const OSErr error = find(description, propertyClass, id, &property)) return error;
  // Each result is optional, and a null pointer skips it.
  if (type) *type = property->type;
  if (size) *size = property->size;
  if (flags) *flags = property->flags;
  return noErr;
}

OSErr ICMImageDescriptionGetProperty(Description description, OSType propertyClass, OSType id,
                                     std::uint32_t size, void* value, std::uint32_t* sizeUsed) {
  InitCodecManager();
  if (!value) return paramErr;
  const Property* property;
  if (const OSErr error = find(description, propertyClass, id, &property)) return error;
  // A larger buffer is fine when reading, and sizeUsed tells how much of it was filled. Writing
  // asks for the exact size.
  if (size < property->size) return badPropertySize;
  const OSErr error = property->get(description, value);
  if (error == noErr && sizeUsed) *sizeUsed = property->size;
  return error;
}

OSErr ICMImageDescriptionSetProperty(Description description, OSType propertyClass, OSType id,
                                     std::uint32_t size, const void* value) {
  // Setters build strings, as setProfile does, and may throw when memory runs out. The callers
  // expect an error code instead.
  return withoutExceptions([&]() -> OSErr {
    InitCodecManager();
    if (!value) return paramErr;
    const Property* property;
    if (const OSErr error = find(description, propertyClass, id, &property)) return error;
    if (size != property->size) return badPropertySize;
    // The size is checked first, so a read-only property with a wrong size gives badPropertySize
    // and not propertyIsReadOnly.
    return property->set ? property->set(description, value) : propertyIsReadOnly;
  });
}
