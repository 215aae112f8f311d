#include "imagesession/compression/session_options.h"

#include <cstddef>
#include <cstring>
#include <memory>
#include <new>

#include "host/mirel/string.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"

namespace {

MRStringRef copyDebugDescription(MRTypeRef object) {
  const auto& options = *static_cast<const ICMCompressionSessionOptions*>(object);
  const CompressionValues& values = options.values;
  const auto text = [](bool value) { return value ? "true" : "false"; };
  const auto address = [](const void* value) { return value; };
  const ICMDataRateLimit* const limits = values.dataRateLimits;
  return MRStringCreateWithFormat(
      nullptr, nullptr,
      MRLiteral(
          "<ICMCompressionSessionOptions %p [%p]>{maximumFrameDelayCount:%d, maximumFrameDelayTime:%lld, "
          "allowFrameReordering:%s, allowFrameTimeChanges:%s, allowAsyncCompletion:%s, "
          "compressorComponent:%#lx, depth:%d, colorTable:%p, quality:%#x, keyFrameRate:%d, "
          "averageDataRate:%d, dataRateLimits:{{%d,%1.0g},{%d,%1.0g}}, allowTemporalCompression:%s, "
          "decodeDurationsNeeded:%s, wasCompressed:%s, cpuTimeBudget:%d, multiPassStorage:%p}"),
      object, address(MRGetAllocator(object)), values.mostDelayedFrames,
      static_cast<long long>(values.longestDelay), text(values.reordersFrames),
      text(values.changesFrameTimes), text(values.completesLater),
      static_cast<unsigned long>(Word(values.compressor).to<std::uintptr_t>()),
      static_cast<int>(values.depth), address(Handle{options.colors}), values.quality, values.keyFrameRate,
      values.averageDataRate, limits[0].byteCount, double{limits[0].duration}, limits[1].byteCount,
      double{limits[1].duration}, text(values.isTemporal), text(values.needsDurations),
      text(values.wasCompressed), static_cast<int>(values.timeForFrame), address(options.storage.get()));
}

constexpr MRRuntimeClass optionsClass{
    .name = "ICMCompressionSessionOptions",
    .init =
        [](void* object) {
          auto* const options = static_cast<ICMCompressionSessionOptions*>(object);
          new (static_cast<SessionOptionsState*>(options)) SessionOptionsState;
        },
    .finalize =
        [](void* object) {
          std::destroy_at(
              static_cast<SessionOptionsState*>(static_cast<ICMCompressionSessionOptions*>(object)));
        },
    .copyFormattingDescription =
        [](MRTypeRef, MRDictionaryRef) { return MRRetain(MRLiteral("[ICMCompressionSessionOptions]")); },
    .copyDebugDescription = copyDebugDescription};

constexpr std::uint32_t isPlain = propertyIsReadable | propertyIsWritable;

struct Property {
  OSType id, type;
  std::uint32_t size, flags;
  std::size_t offset;  // in CompressionValues; none for those that have a case of their own
};
#define PLAIN(id, type, field) \
  { id, type, sizeof(CompressionValues::field), isPlain, offsetof(CompressionValues, field) }
constexpr Property properties[] = {
    PLAIN('cwin', 'long', mostDelayedFrames),
    PLAIN('cwit', 'comp', longestDelay),
    PLAIN('b ok', 'bool', reordersFrames),
    PLAIN('+ ok', 'bool', changesFrameTimes),
    PLAIN('asok', 'bool', completesLater),
    PLAIN('imco', 'cnst', compressor),
    {'cost', 'hndl', sizeof(Handle), isPlain | propertyIsRetained, 0},
    PLAIN('deep', 'ui32', depth),
    {'clut', 'ctab', sizeof(Handle), isPlain | propertyIsRetained, 0},
    PLAIN('qual', 'ui32', quality),
    PLAIN('kyfr', 'long', keyFrameRate),
    PLAIN('psfr', 'long', partialKeyFrameRate),
    PLAIN('aver', 'long', averageDataRate),
    PLAIN('hard', 'har#', dataRateLimits),  // as many as there are
    {'har#', 'ui32', 4, propertyIsReadable, offsetof(CompressionValues, dataRateLimitCount)},
    {'mhar', 'ui32', 4, propertyIsReadable, 0},
    PLAIN('ends', 'ends', ends),
    PLAIN('p ok', 'bool', isTemporal),
    PLAIN('need', 'bool', needsDurations),
    PLAIN('wasc', 'bool', wasCompressed),
    PLAIN('cput', 'ui32', timeForFrame),
    {'imps', 'imps', sizeof(ICMMultiPassStorageRef), isPlain | propertyIsObject, 0},
    PLAIN('frco', 'ui64', frameCount),
    PLAIN('live', 'bool', isLive),
    PLAIN('fran', 'fixd', frameRate),
    PLAIN('scam', 'code', scalingMode),
    PLAIN('clap', 'clap', aperture),
    PLAIN('pasp', 'pasp', pixelAspect),
    PLAIN('fiel', 'fiel', fields),
    PLAIN('exsf', 'fixd', aspectFactor),
};
#undef PLAIN

const Property* find(OSType propertyClass, OSType id) {
  if (propertyClass != 'icso') return nullptr;
  for (const Property& property : properties) {
    if (property.id == id) return &property;
  }
  return nullptr;
}

std::uint32_t sizeOf(const Property& property, const CompressionValues& values) {
  return property.id == 'hard'
             ? static_cast<std::uint32_t>(sizeof(ICMDataRateLimit) * values.dataRateLimitCount)
             : property.size;
}

template <typename Value>
Value read(const void* value) {
  Value result;
  std::memcpy(&result, value, sizeof result);
  return result;
}

// Handles that are colour tables are copied like others.
OSErr copyOut(const OwnedHandle& source, void* value) {
  OwnedHandle copy;
  const OSErr error = replaceByCopy(source, &copy);
  const Handle given = copy.release();
  std::memcpy(value, &given, sizeof given);
  return error;
}

}  // namespace

const CompressionValues& valuesOf(ICMCompressionSessionOptionsRef options) {
  static constexpr CompressionValues usual;
  return options ? options->values : usual;
}

OSErr replaceByCopy(Handle source, OwnedHandle* place) {
  Handle copy = source;
  if (copy) {
    if (const OSErr error = QRMemHandToHand(&copy)) return error;
  }
  place->reset(copy);
  return noErr;
}

MRTypeID ICMCompressionSessionOptionsGetTypeID() {
  static const MRTypeID type = MRRuntimeRegisterClass(&optionsClass);
  return type;
}
ICMCompressionSessionOptionsRef ICMCompressionSessionOptionsRetain(ICMCompressionSessionOptionsRef options) {
  return MRRetain(options);
}
void ICMCompressionSessionOptionsRelease(ICMCompressionSessionOptionsRef options) { MRRelease(options); }

OSErr ICMCompressionSessionOptionsCreate(MRAllocatorRef allocator, ICMCompressionSessionOptionsRef* options) {
  if (!options) return paramErr;
  *options = createInstance<ICMCompressionSessionOptions>(allocator, ICMCompressionSessionOptionsGetTypeID());
  return *options ? noErr : memFullErr;
}

OSErr ICMCompressionSessionOptionsCreateCopy(MRAllocatorRef allocator, ICMCompressionSessionOptionsRef source,
                                             ICMCompressionSessionOptionsRef* options) {
  if (!options) return paramErr;
  *options = nullptr;
  if (!source) return paramErr;
  Owned<ICMCompressionSessionOptionsRef> copy;
  OSErr error = ICMCompressionSessionOptionsCreate(allocator, copy.out());
  if (error == noErr) error = replaceByCopy(source->compressorSettings, &copy.get()->compressorSettings);
  if (error == noErr) error = replaceByCopy(source->colors, &copy.get()->colors);
  if (error != noErr) return error;
  copy.get()->values = source->values;
  copy.get()->storage = source->storage;
  *options = copy.give();
  return noErr;
}

OSErr ICMCompressionSessionOptionsGetPropertyInfo(ICMCompressionSessionOptionsRef options,
                                                  OSType propertyClass, OSType id, OSType* type,
                                                  std::uint32_t* size, std::uint32_t* flags) {
  if (!options) return paramErr;
  const Property* const property = find(propertyClass, id);
  if (!property) return noSuchProperty;
  if (type) *type = property->type;
  if (size) *size = sizeOf(*property, options->values);
  if (flags) *flags = property->flags;
  return noErr;
}

OSErr ICMCompressionSessionOptionsGetProperty(ICMCompressionSessionOptionsRef options, OSType propertyClass,
                                              OSType id, std::uint32_t size, void* value,
                                              std::uint32_t* sizeUsed) {
  if (!options || !value) return paramErr;
  const Property* const property = find(propertyClass, id);
  if (!property) return noSuchProperty;
  const std::uint32_t needed = sizeOf(*property, options->values);
  if (size < needed) return badPropertySize;
  if (sizeUsed) *sizeUsed = needed;
  const void* source = reinterpret_cast<const char*>(&options->values) + property->offset;
  const ICMMultiPassStorageRef storage = options->storage;
  switch (id) {
    case 'cost':
      return copyOut(options->compressorSettings, value);
    case 'clut':
      return copyOut(options->colors, value);
    case 'imps':
      source = &storage;
      break;
    case 'mhar':
      source = &mostDataRateLimits;
      break;
  }
  std::memcpy(value, source, needed);
  return noErr;
}

OSErr ICMCompressionSessionOptionsSetProperty(ICMCompressionSessionOptionsRef options, OSType propertyClass,
                                              OSType id, std::uint32_t size, const void* value) {
  if (!options || !value) return paramErr;
  const Property* const property = find(propertyClass, id);
  if (!property) return noSuchProperty;
  const bool isRight =
      id == 'hard' ? size % sizeof(ICMDataRateLimit) == 0 && size <= property->size : size == property->size;
  if (!isRight) return badPropertySize;
  if (!(property->flags & propertyIsWritable)) return propertyIsReadOnly;
  char* const place = reinterpret_cast<char*>(&options->values) + property->offset;
  switch (id) {
    case 'cost':
      return replaceByCopy(read<Handle>(value), &options->compressorSettings);
    case 'clut':
      return replaceByCopy(read<Handle>(value), &options->colors);
    case 'imps':
      options->storage = Owned<ICMMultiPassStorageRef>::retained(read<ICMMultiPassStorageRef>(value));
      return noErr;
    case 'hard':
      options->values.dataRateLimitCount = static_cast<std::uint32_t>(size / sizeof(ICMDataRateLimit));
      break;
  }
  if (property->type == 'bool') {
    *place = read<char>(value) != 0;  // any other number but 0 is true as well
  } else {
    std::memcpy(place, value, size);
  }
  return noErr;
}

#define ACCESSORS(name, type, field)                                                                 \
  OSErr ICMCompressionSessionOptionsSet##name(ICMCompressionSessionOptionsRef options, type value) { \
    if (!options) return paramErr;                                                                   \
    options->values.field = value;                                                                   \
    return noErr;                                                                                    \
  }                                                                                                  \
  type ICMCompressionSessionOptionsGet##name(ICMCompressionSessionOptionsRef options) {              \
    return options ? options->values.field : type{};                                                 \
  }
ACCESSORS(AllowFrameReordering, bool, reordersFrames)
ACCESSORS(AllowFrameTimeChanges, bool, changesFrameTimes)
ACCESSORS(MaxKeyFrameInterval, std::int32_t, keyFrameRate)
ACCESSORS(AllowTemporalCompression, bool, isTemporal)
ACCESSORS(DurationsNeeded, bool, needsDurations)
#undef ACCESSORS
