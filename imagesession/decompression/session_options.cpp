#include <cstddef>
#include <cstring>
#include <iterator>
#include <memory>
#include <new>

#include "host/mirel/string.h"
#include "imagesession/decompression/options.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"

namespace {

MRStringRef copyDebugDescription(MRTypeRef object) {
  const DecompressionValues& values = static_cast<const ICMDecompressionSessionOptions*>(object)->values;
  return MRStringCreateWithFormat(
      nullptr, nullptr,
      MRLiteral("<ICMDecompressionSessionOptions %p [%p]>{displayOrderRequired:%s, "
                "decompressorComponent:%#lx, accuracy:%x, fieldMode:%d, maximumNumberOfBuffers:%d, "
                "outputAheadTime:%ld/%ld}"),
      object, static_cast<const void*>(MRGetAllocator(object)), values.needsDisplayOrder ? "true" : "false",
      static_cast<unsigned long>(Word(values.decompressor).to<std::uintptr_t>()), values.accuracy,
      values.fieldMode, static_cast<int>(values.mostBuffers), static_cast<long>(values.outputAhead.value),
      static_cast<long>(values.outputAhead.scale));
}

constexpr MRRuntimeClass optionsClass{
    .name = "ICMDecompressionSessionOptions",
    .init =
        [](void* object) {
          auto* const options = static_cast<ICMDecompressionSessionOptions*>(object);
          new (static_cast<DecompressionOptionsState*>(options)) DecompressionOptionsState;
        },
    .finalize =
        [](void* object) {
          auto* const options = static_cast<ICMDecompressionSessionOptions*>(object);
          std::destroy_at(static_cast<DecompressionOptionsState*>(options));
        },
    .copyFormattingDescription =
        [](MRTypeRef, MRDictionaryRef) { return MRRetain(MRLiteral("[ICMDecompressionSessionOptions]")); },
    .copyDebugDescription = copyDebugDescription};

struct Property {
  OSType id, type;
  std::uint32_t size;
  std::size_t offset;  // in DecompressionValues
};
#define VALUE(id, type, field) \
  { id, type, sizeof(DecompressionValues::field), offsetof(DecompressionValues, field) }
constexpr Property properties[] = {
    VALUE('acur', 'ui32', accuracy),
    VALUE('apmd', 'code', apertureMode),
    VALUE('dorq', 'bool', needsDisplayOrder),
    VALUE('fiel', 'shor', fieldMode),
    VALUE('futu', 'trcd', outputAhead),
    VALUE('imdc', 'cnst', decompressor),
    VALUE('m#bf', 'ui32', mostBuffers),
    {'punt', 'hndl', sizeof(Handle), 0},
    VALUE('slid', 'ui32', slid),
    VALUE('uuid', 'opaq', uuid),
    VALUE('wrow', 'ui32', wrow),
};
#undef VALUE

const Property* find(OSType propertyClass, OSType id) {
  if (propertyClass != 'idso') return nullptr;
  for (const Property& property : properties) {
    if (property.id == id) return &property;
  }
  return nullptr;
}

template <typename Value>
Value read(const void* value) {
  Value result;
  std::memcpy(&result, value, sizeof result);
  return result;
}

// The copy is NULL after an error.
OSErr copyHandle(Handle source, OwnedHandle* copy) {
  copy->reset();
  if (!source) return noErr;
  const OSErr error = QRMemHandToHand(&source);
  if (error == noErr) copy->reset(source);
  return error;
}

bool isApertureMode(OSType mode) {
  constexpr OSType modes[] = {0, 'clas', 'clea', 'enco', 'prod'};
  for (const OSType known : modes) {
    if (mode == known) return true;
  }
  return false;
}

}  // namespace

const DecompressionValues& valuesOf(ICMDecompressionSessionOptionsRef options) {
  static constexpr DecompressionValues usual;
  return options ? options->values : usual;
}

std::uint32_t fieldFlagsOf(const DecompressionValues& values) {
  constexpr std::uint32_t oneField = 0x40, bothApart = 0x400;
  if (values.fieldMode == 1 || values.fieldMode == 2) return oneField;
  return values.fieldMode == 3 ? bothApart : 0;
}

MRTypeID ICMDecompressionSessionOptionsGetTypeID() {
  static const MRTypeID type = MRRuntimeRegisterClass(&optionsClass);
  return type;
}
ICMDecompressionSessionOptionsRef ICMDecompressionSessionOptionsRetain(
    ICMDecompressionSessionOptionsRef options) {
  return MRRetain(options);
}
void ICMDecompressionSessionOptionsRelease(ICMDecompressionSessionOptionsRef options) { MRRelease(options); }

OSErr ICMDecompressionSessionOptionsCreate(MRAllocatorRef allocator,
                                           ICMDecompressionSessionOptionsRef* options) {
  if (!options) return paramErr;
  *options =
      createInstance<ICMDecompressionSessionOptions>(allocator, ICMDecompressionSessionOptionsGetTypeID());
  return *options ? noErr : memFullErr;
}

OSErr ICMDecompressionSessionOptionsCreateCopy(MRAllocatorRef allocator,
                                               ICMDecompressionSessionOptionsRef source,
                                               ICMDecompressionSessionOptionsRef* options) {
  if (!source || !options) return paramErr;
  *options = nullptr;
  Owned<ICMDecompressionSessionOptionsRef> copy;
  OSErr error = ICMDecompressionSessionOptionsCreate(allocator, copy.out());
  if (error == noErr) error = copyHandle(source->preferredCodecs, &copy.get()->preferredCodecs);
  if (error != noErr) return error;
  copy.get()->values = source->values;
  copy.get()->preferredCodecsSeed = source->preferredCodecsSeed;
  *options = copy.give();
  return noErr;
}

OSErr ICMDecompressionSessionOptionsGetPropertyInfo(ICMDecompressionSessionOptionsRef options,
                                                    OSType propertyClass, OSType id, OSType* type,
                                                    std::uint32_t* size, std::uint32_t* flags) {
  if (!options) return paramErr;
  const Property* const property = find(propertyClass, id);
  if (!property) return noSuchProperty;
  if (type) *type = property->type;
  if (size) *size = property->size;
  if (flags) *flags = propertyIsReadable | propertyIsWritable | (id == 'punt' ? propertyIsRetained : 0u);
  return noErr;
}

OSErr ICMDecompressionSessionOptionsGetProperty(ICMDecompressionSessionOptionsRef options,
                                                OSType propertyClass, OSType id, std::uint32_t size,
                                                void* value, std::uint32_t* sizeUsed) {
  if (!options || !value) return paramErr;
  const Property* const property = find(propertyClass, id);
  if (!property) return noSuchProperty;
  if (size < property->size) return badPropertySize;
  if (sizeUsed) *sizeUsed = property->size;
  if (id != 'punt') {
    std::memcpy(value, reinterpret_cast<const char*>(&options->values) + property->offset, property->size);
    return noErr;
  }
  OwnedHandle copy;
  const OSErr error = copyHandle(options->preferredCodecs, &copy);
  const Handle given = copy.release();
  std::memcpy(value, &given, sizeof given);
  return error;
}

OSErr ICMDecompressionSessionOptionsSetProperty(ICMDecompressionSessionOptionsRef options,
                                                OSType propertyClass, OSType id, std::uint32_t size,
                                                const void* value) {
  if (!options || !value) return paramErr;
  const Property* const property = find(propertyClass, id);
  if (!property) return noSuchProperty;
  if (size != property->size) return badPropertySize;
  DecompressionValues& values = options->values;
  switch (id) {
    case 'punt': {
      OwnedHandle copy;
      if (const OSErr error = copyHandle(read<Handle>(value), &copy)) return error;
      options->preferredCodecs = std::move(copy);
      ++options->preferredCodecsSeed;
      return noErr;
    }
    case 'apmd':
      if (!isApertureMode(read<OSType>(value))) return paramErr;
      break;
    case 'dorq':
      values.needsDisplayOrder = read<std::uint8_t>(value) != 0;
      return noErr;
  }
  std::memcpy(reinterpret_cast<char*>(&values) + property->offset, value, size);
  values.outputAhead.base = nullptr;
  return noErr;
}
