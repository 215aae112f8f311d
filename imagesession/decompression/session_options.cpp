/*
 * Implements the options object of a decompression session: a runtime object that is created,
 * copied, and read or written by property class and id. The property calls check their pointers,
 * look up a row in one constant table and pass it to the shared property helpers. Most rows name a
 * field of a plain struct of values; the others have functions of their own that check, trim or
 * copy what passes through. The list of preferred codecs is kept outside that struct as an owned
 * handle, together with a seed that changes whenever the list is set.
 */
#include <algorithm>
#include <iterator>
#include <memory>
#include <new>

#include "host/mirel/string.h"
#include "imagesession/decompression/options.h"
#include "imagesession/properties.h"

namespace {

MRStringRef describeSessionOptions(MRTypeRef object) {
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

constexpr MRRuntimeClass sessionOptionsClass{
    .name = "ICMDecompressionSessionOptions",
    .init =
        [](void* object) {
          auto* const options = static_cast<ICMDecompressionSessionOptions*>(object);
          // The cast picks the state base, so the constructor runs on that part alone and leaves
          // the rest of the object as the runtime set it up.
          new (static_cast<DecompressionOptionsState*>(options)) DecompressionOptionsState;
        },
    .finalize =
        [](void* object) {
          auto* const options = static_cast<ICMDecompressionSessionOptions*>(object);
          // Counterpart of init: destroying the state frees what it owns, such as the handle of
          // preferred codecs. The object's own memory is not freed here.
          std::destroy_at(static_cast<DecompressionOptionsState*>(options));
        },
    .copyFormattingDescription =
        [](MRTypeRef, MRDictionaryRef) { return MRRetain(MRLiteral("[ICMDecompressionSessionOptions]")); },
    .copyDebugDescription = describeSessionOptions};

// The copy is NULL after an error.
OSErr copyHandle(Handle source, OwnedHandle* copy) {
  copy->reset();
  // A NULL source is no error and gives an empty copy, which is how a client can clear the
  // preferred codecs.
  if (!source) return noErr;
  // The call puts the new handle in place of its argument. As source is a parameter by value, the
  // caller's handle stays as it was.
  const OSErr error = QRMemHandToHand(&source);
  if (error == noErr) copy->reset(source);
  return error;
}

using Options = ICMDecompressionSessionOptionsRef;
using OptionRow = PropertyRow<Options>;
using OptionRead = ReadOf<Options>;
using OptionWrite = WriteOf<Options>;
using Values = DecompressionValues;

template <auto field>
constexpr OptionRow plain(OSType property, OSType type) {
  return valueProperty<Options, field>('idso', property, type);
}

OSErr getApertureMode(const OptionRead& read) { return read.answer(read.owner->values.apertureMode); }
OSErr setApertureMode(const OptionWrite& write) {
  constexpr OSType modes[] = {0, 'clas', 'clea', 'enco', 'prod'};
  const auto mode = write.as<OSType>();
  // Checked before anything is stored, so a refused mode leaves the old one in force.
  if (std::ranges::find(modes, mode) == std::end(modes)) return paramErr;
  write.owner->values.apertureMode = mode;
  return noErr;
}

OSErr getOutputAhead(const OptionRead& read) { return read.answer(read.owner->values.outputAhead); }
OSErr setOutputAhead(const OptionWrite& write) {
  write.owner->values.outputAhead = write.as<TimeRecord>();
  // Only value and scale are kept, so the options never refer to a client's time base. A record of
  // 1/10 with a base reads back as 1/10 without one.
  write.owner->values.outputAhead.base = nullptr;
  return noErr;
}

OSErr getPreferredCodecs(const OptionRead& read) {
  OwnedHandle copy;
  const OSErr error = copyHandle(read.owner->preferredCodecs, &copy);
  // The client gets a copy of its own, never the handle that the options hold. If copying failed,
  // the answer is NULL and the copy's error is what counts.
  const OSErr answered = read.answer(copy.release());
  return error == noErr ? answered : error;
}
OSErr setPreferredCodecs(const OptionWrite& write) {
  OwnedHandle copy;
  // The new list is copied before the old one is replaced, so a failure leaves both the list and
  // its seed untouched.
  if (const OSErr error = copyHandle(write.as<Handle>(), &copy)) return error;
  write.owner->preferredCodecs = std::move(copy);
  // Counts every successful set, even of an equal or a NULL list. A duct remembers the seed that
  // its codecs came from and can be compared with this one.
  ++write.owner->preferredCodecsSeed;
  return noErr;
}

// clang-format off
constexpr OptionRow optionRows[] = {
    plain<&Values::accuracy>('acur', 'ui32'),
    {'idso', 'apmd', {'code', sizeof(OSType), readWrite}, getApertureMode, setApertureMode},
    plain<&Values::needsDisplayOrder>('dorq', 'bool'),
    plain<&Values::fieldMode>('fiel', 'shor'),
    {'idso', 'futu', {'trcd', sizeof(TimeRecord), readWrite}, getOutputAhead, setOutputAhead},
    plain<&Values::decompressor>('imdc', 'cnst'),
    plain<&Values::mostBuffers>('m#bf', 'ui32'),
    {'idso', 'punt', {'hndl', sizeof(Handle), readWrite | propertyIsRetained}, getPreferredCodecs, setPreferredCodecs},
    plain<&Values::slid>('slid', 'ui32'),
    plain<&Values::uuid>('uuid', 'opaq'),
    plain<&Values::wrow>('wrow', 'ui32'),
};
// clang-format on

const OptionRow* findOption(OSType propertyClass, OSType property) {
  return findProperty<Options>({optionRows}, propertyClass, property);
}

}  // namespace

const DecompressionValues& valuesOf(ICMDecompressionSessionOptionsRef options) {
  // Stands in for missing options. It is static because the caller gets a reference that must
  // outlive this call.
  static constexpr DecompressionValues usual;
  return options ? options->values : usual;
}

std::uint32_t fieldFlagsOf(const DecompressionValues& values) {
  constexpr std::uint32_t oneField = 0x40, bothApart = 0x400;
  // Modes 1 and 2 give the same flag, so the result does not tell them apart: 2 gives 0x40, 3
  // gives 0x400, and 0 or an unknown 9 gives 0.
  if (values.fieldMode == 1 || values.fieldMode == 2) return oneField;
  return values.fieldMode == 3 ? bothApart : 0;
}

MRTypeID ICMDecompressionSessionOptionsGetTypeID() {
  // Registered once, by the first call, even if several threads arrive together; later calls
  // return the same id.
  static const MRTypeID type = MRRuntimeRegisterClass(&sessionOptionsClass);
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
  // Owns the unfinished copy, so that an early return releases it and the client is left with
  // NULL.
  Owned<ICMDecompressionSessionOptionsRef> copy;
  OSErr error = ICMDecompressionSessionOptionsCreate(allocator, copy.out());
  // The handle is duplicated rather than shared, so that each object can free or replace its own
  // list.
  if (error == noErr) error = copyHandle(source->preferredCodecs, &copy.get()->preferredCodecs);
  if (error != noErr) return error;
  copy.get()->values = source->values;
  // The seed goes along with the list, since the copy holds the same codecs. From here on the two
  // seeds count separately.
  copy.get()->preferredCodecsSeed = source->preferredCodecsSeed;
  *options = copy.give();
  return noErr;
}

OSErr ICMDecompressionSessionOptionsGetPropertyInfo(ICMDecompressionSessionOptionsRef options,
                                                    OSType propertyClass, OSType id, OSType* type,
                                                    std::uint32_t* size, std::uint32_t* flags) {
  if (!options) return paramErr;
  return getPropertyInfo(findOption(propertyClass, id), options, id, type, size, flags);
}

OSErr ICMDecompressionSessionOptionsGetProperty(ICMDecompressionSessionOptionsRef options,
                                                OSType propertyClass, OSType id, std::uint32_t size,
                                                void* value, std::uint32_t* sizeUsed) {
  if (!options || !value) return paramErr;
  return getProperty(findOption(propertyClass, id), {options, propertyClass, id, size, value, sizeUsed},
                     ofSessions);
}

OSErr ICMDecompressionSessionOptionsSetProperty(ICMDecompressionSessionOptionsRef options,
                                                OSType propertyClass, OSType id, std::uint32_t size,
                                                const void* value) {
  if (!options || !value) return paramErr;
  return setProperty(findOption(propertyClass, id), {options, propertyClass, id, size, value}, tellNobody,
                     ofSessions);
}
