/*
 * Keeps the settings of a compression session in a reference-counted object and lets clients reach
 * them through a property table or a few direct accessors. A get or set finds its row by class and
 * property, and the shared property helpers then work on the object through that row. Most rows
 * stand for one field of CompressionValues; handles, data rate limits and the multi-pass storage
 * have procedures of their own, because they involve ownership or a varying size. The direct
 * accessors use the same fields as the rows, so a change made one way shows in the other. No lock
 * guards the object here.
 */
#include "imagesession/compression/session_options.h"

#include <cstring>
#include <memory>
#include <new>

#include "host/mirel/string.h"
#include "imagesession/properties.h"

namespace {

// The values go through a variable argument list, where nothing converts them to what the format
// expects. The casts and the two lambdas give each one the type of its specifier, so a field that
// changes its type needs its specifier and cast changed too.
MRStringRef describeSessionOptions(MRTypeRef object) {
  const auto& options = *static_cast<const ICMCompressionSessionOptions*>(object);
  const CompressionValues& values = options.values;
  const auto text = [](bool value) { return value ? "true" : "false"; };
  const auto address = [](const void* value) { return value; };
  // Both slots are printed whatever dataRateLimitCount says; the format has the array size of two
  // built in.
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

constexpr MRRuntimeClass sessionOptionsClass{
    .name = "ICMCompressionSessionOptions",
    .init =
        [](void* object) {
          auto* const options = static_cast<ICMCompressionSessionOptions*>(object);
          // Constructs just the state part in memory that the runtime has already allocated, which
          // gives the fields their defaults, such as depth 24 and quality 512. The MRObject base
          // is left as the runtime set it up.
          new (static_cast<SessionOptionsState*>(options)) SessionOptionsState;
        },
    .finalize =
        [](void* object) {
          // Disposes of the handles and lets go of the storage, but does not free the memory. The
          // cast goes through the full type because the state part need not begin at the object's
          // own address.
          std::destroy_at(
              static_cast<SessionOptionsState*>(static_cast<ICMCompressionSessionOptions*>(object)));
        },
    .copyFormattingDescription =
        [](MRTypeRef, MRDictionaryRef) { return MRRetain(MRLiteral("[ICMCompressionSessionOptions]")); },
    .copyDebugDescription = describeSessionOptions};

using Options = ICMCompressionSessionOptionsRef;
using Row = PropertyRow<Options>;
using Read = ReadOf<Options>;
using Write = WriteOf<Options>;

// Readers get a handle of their own, so nothing they do to it reaches the options.
template <OwnedHandle SessionOptionsState::*handle>
OSErr getCopy(const Read& read) {
  OwnedHandle copy;
  const OSErr error = replaceByCopy(read.owner->*handle, &copy);
  // release gives up ownership, so the handle that goes out is the reader's to dispose of. If the
  // copy failed, the answer is NULL and the error of the copy is the one returned.
  const OSErr answered = read.answer(copy.release());
  return error == noErr ? answered : error;
}
template <OwnedHandle SessionOptionsState::*handle>
OSErr setCopy(const Write& write) {
  // The client keeps the handle it passed in. If copying fails, the options still hold their
  // former handle.
  return replaceByCopy(write.as<Handle>(), &(write.owner->*handle));
}

// As many limits as there are.
OSErr informOfLimits(Options options, OSType, PropertyInfo* info) {
  // The table gives this property a size of 0, and the real one is worked out here for the object
  // at hand: with one limit set it is the size of one record, with none it is 0.
  info->size = static_cast<std::uint32_t>(sizeof(ICMDataRateLimit) * options->values.dataRateLimitCount);
  return noErr;
}
OSErr getLimits(const Read& read) {
  PropertyInfo info{};
  // Asks the same procedure that reports the size to clients, so the reported and the copied size
  // cannot differ.
  informOfLimits(read.owner, read.property, &info);
  std::memcpy(read.value, read.owner->values.dataRateLimits, info.size);
  if (read.sizeUsed) *read.sizeUsed = info.size;
  return noErr;
}
OSErr setLimits(const Write& write) {
  CompressionValues& values = write.owner->values;
  // Accepts whole records only, and no more than fit the array: none, one or two. The test comes
  // before the copy, so a refused call changes nothing.
  if (write.size % sizeof(ICMDataRateLimit) != 0 || write.size > sizeof values.dataRateLimits) {
    return badPropertySize;
  }
  std::memcpy(values.dataRateLimits, write.value, write.size);
  // A size of 0 gives a count of 0, which is how a client takes the limits away.
  values.dataRateLimitCount = static_cast<std::uint32_t>(write.size / sizeof(ICMDataRateLimit));
  return noErr;
}
OSErr getLimitCount(const Read& read) { return read.answer(read.owner->values.dataRateLimitCount); }
OSErr getMostLimits(const Read& read) { return read.answer(mostDataRateLimits); }

OSErr getStorage(const Read& read) { return read.answer(ICMMultiPassStorageRef{read.owner->storage}); }
OSErr setStorage(const Write& write) {
  // Takes a reference of its own before the former storage is let go, so setting the storage that
  // is already there does no harm.
  write.owner->storage = Owned<ICMMultiPassStorageRef>::retained(write.as<ICMMultiPassStorageRef>());
  return noErr;
}

// Makes a row for a field that needs no special handling. The field is a template argument, so the
// row can be built at compile time; its type code has to fit the type of the field, for instance
// 'comp' for the 64-bit longestDelay.
template <auto field>
constexpr Row plain(OSType property, OSType type) {
  return valueProperty<Options, field>('icso', property, type);
}

using Values = CompressionValues;
using State = SessionOptionsState;
// clang-format off
constexpr Row rows[] = {
    plain<&Values::mostDelayedFrames>('cwin', 'long'),
    plain<&Values::longestDelay>('cwit', 'comp'),
    plain<&Values::reordersFrames>('b ok', 'bool'),
    plain<&Values::changesFrameTimes>('+ ok', 'bool'),
    plain<&Values::completesLater>('asok', 'bool'),
    plain<&Values::compressor>('imco', 'cnst'),
    {'icso', 'cost', {'hndl', sizeof(Handle), readWrite | propertyIsRetained},
     getCopy<&State::compressorSettings>, setCopy<&State::compressorSettings>},
    plain<&Values::depth>('deep', 'ui32'),
    {'icso', 'clut', {'ctab', sizeof(Handle), readWrite | propertyIsRetained},
     getCopy<&State::colors>, setCopy<&State::colors>},
    plain<&Values::quality>('qual', 'ui32'),
    plain<&Values::keyFrameRate>('kyfr', 'long'),
    plain<&Values::partialKeyFrameRate>('psfr', 'long'),
    plain<&Values::averageDataRate>('aver', 'long'),
    {.propertyClass = 'icso', .property = 'hard', .info = {'har#', 0, readWrite},
     .get = getLimits, .set = setLimits, .inform = informOfLimits, .takesAnySize = true},
    {'icso', 'har#', {'ui32', 4, readOnly}, getLimitCount, nullptr},
    {'icso', 'mhar', {'ui32', 4, readOnly}, getMostLimits, nullptr},
    plain<&Values::ends>('ends', 'ends'),
    plain<&Values::isTemporal>('p ok', 'bool'),
    plain<&Values::needsDurations>('need', 'bool'),
    plain<&Values::wasCompressed>('wasc', 'bool'),
    plain<&Values::timeForFrame>('cput', 'ui32'),
    {'icso', 'imps', {'imps', sizeof(ICMMultiPassStorageRef), readWrite | propertyIsObject}, getStorage, setStorage},
    plain<&Values::frameCount>('frco', 'ui64'),
    plain<&Values::isLive>('live', 'bool'),
    plain<&Values::frameRate>('fran', 'fixd'),
    plain<&Values::scalingMode>('scam', 'code'),
    plain<&Values::aperture>('clap', 'clap'),
    plain<&Values::pixelAspect>('pasp', 'pasp'),
    plain<&Values::fields>('fiel', 'fiel'),
    plain<&Values::aspectFactor>('exsf', 'fixd'),
};
// clang-format on

const Row* find(OSType propertyClass, OSType property) {
  return findProperty<Options>({rows}, propertyClass, property);
}

}  // namespace

const CompressionValues& valuesOf(ICMCompressionSessionOptionsRef options) {
  // Static, because a reference to it is returned and has to outlive the call. With options given,
  // the reference lasts only as long as they do, and it shows later changes to them.
  static constexpr CompressionValues usual;
  return options ? options->values : usual;
}

OSErr replaceByCopy(Handle source, OwnedHandle* place) {
  // Works on a local variable because QRMemHandToHand overwrites the handle it is given with the
  // new one.
  Handle copy = source;
  if (copy) {
    if (const OSErr error = QRMemHandToHand(&copy)) return error;
  }
  // Reached only when there is a copy or the source was NULL, so the old handle is disposed of
  // last. That also lets source be the very handle that place holds.
  place->reset(copy);
  return noErr;
}

MRTypeID ICMCompressionSessionOptionsGetTypeID() {
  // The local static registers the class once, on first use, even if several threads come here
  // together.
  static const MRTypeID type = MRRuntimeRegisterClass(&sessionOptionsClass);
  return type;
}
ICMCompressionSessionOptionsRef ICMCompressionSessionOptionsRetain(ICMCompressionSessionOptionsRef options) {
  return MRRetain(options);
}
void ICMCompressionSessionOptionsRelease(ICMCompressionSessionOptionsRef options) { MRRelease(options); }

OSErr ICMCompressionSessionOptionsCreate(MRAllocatorRef allocator, ICMCompressionSessionOptionsRef* options) {
  if (!options) return paramErr;
  *options = createInstance<ICMCompressionSessionOptions>(allocator, ICMCompressionSessionOptionsGetTypeID());
  // A failed creation leaves NULL in the client's variable along with the error.
  return *options ? noErr : memFullErr;
}

// The two handles are duplicated, while the storage is shared with the source. The result is NULL
// after an error, unless there was no place to put it.
OSErr ICMCompressionSessionOptionsCreateCopy(MRAllocatorRef allocator, ICMCompressionSessionOptionsRef source,
                                             ICMCompressionSessionOptionsRef* options) {
  if (!options) return paramErr;
  *options = nullptr;
  if (!source) return paramErr;
  Owned<ICMCompressionSessionOptionsRef> copy;
  OSErr error = ICMCompressionSessionOptionsCreate(allocator, copy.out());
  // The steps that can fail come first. If one does, the Owned variable releases the half-filled
  // object on return.
  if (error == noErr) error = replaceByCopy(source->compressorSettings, &copy.get()->compressorSettings);
  if (error == noErr) error = replaceByCopy(source->colors, &copy.get()->colors);
  if (error != noErr) return error;
  copy.get()->values = source->values;
  // Adds a reference to the same storage, so both options objects refer to one set of multi-pass
  // data.
  copy.get()->storage = source->storage;
  *options = copy.give();
  return noErr;
}

OSErr ICMCompressionSessionOptionsGetPropertyInfo(ICMCompressionSessionOptionsRef options,
                                                  OSType propertyClass, OSType id, OSType* type,
                                                  std::uint32_t* size, std::uint32_t* flags) {
  if (!options) return paramErr;
  // The object is passed along as well as the row, because the size of the data rate limits
  // depends on how many are set.
  return getPropertyInfo(find(propertyClass, id), options, id, type, size, flags);
}

OSErr ICMCompressionSessionOptionsGetProperty(ICMCompressionSessionOptionsRef options, OSType propertyClass,
                                              OSType id, std::uint32_t size, void* value,
                                              std::uint32_t* sizeUsed) {
  // sizeUsed may be NULL, as getLimits shows, but the options and the place for the value are
  // required.
  if (!options || !value) return paramErr;
  return getProperty(find(propertyClass, id), {options, propertyClass, id, size, value, sizeUsed},
                     ofSessions);
}

OSErr ICMCompressionSessionOptionsSetProperty(ICMCompressionSessionOptionsRef options, OSType propertyClass,
                                              OSType id, std::uint32_t size, const void* value) {
  if (!options || !value) return paramErr;
  return setProperty(find(propertyClass, id), {options, propertyClass, id, size, value}, tellNobody,
                     ofSessions);
}

// Defines a setter and a getter for one field. The setter refuses NULL options, while the getter
// has no way to report an error and answers false or 0. For the five fields below that equals the
// default in CompressionValues; a field with another default, such as depth, would need a
// different answer.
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
