/*
 * Holds what a client asks for a single frame: whether it must be a key frame, its type, and
 * properties that only the compressor understands. A property call first looks among the options'
 * own fields and passes everything else to the compressor. The compressor's part is made when it
 * is first needed, and from then on the options keep that compressor open, because only it can
 * copy or dispose of that part. The options hold the encoder record and not the session: when the
 * session has gone, their own fields still work, but the compressor's properties are no longer
 * found.
 */
#include <cstring>
#include <memory>
#include <new>

#include "host/mirel/string.h"
#include "imagesession/compression/encoder.h"
#include "imagesession/compression/frames.h"
#include "imagesession/extended_frame_options.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"

struct FrameOptionsState {
  Kept<Encoder> encoder;
  bool isKeyFrame = false;
  std::uint16_t frameType = unknownFrameType;

  // What the compressor keeps for these options. It is there from the first property on that is the
  // compressor's.
  Word extended;
  // Set whenever extended is not 0, as the finalizer relies on it. The encoder's own reference
  // will not do, since it becomes NULL when the session goes.
  Kept<OpenCompressor> compressor;
};
struct ICMCompressionFrameOptions : MRObject, FrameOptionsState {};

namespace {

// Shows the options' own two fields; what the compressor keeps is left out.
MRStringRef describeFrameOptions(MRTypeRef object) {
  const auto& options = *static_cast<const ICMCompressionFrameOptions*>(object);
  return MRStringCreateWithFormat(
      nullptr, nullptr, MRLiteral("<ICMCompressionFrameOptions %p [%p]>{forceKeyFrame:%s, frameType:%s}"),
      object, static_cast<const void*>(MRGetAllocator(object)), options.isKeyFrame ? "true" : "false",
      nameOfFrameType(options.frameType));
}

constexpr MRRuntimeClass frameOptionsClass{
    .name = "ICMCompressionFrameOptions",
    .init =
        [](void* object) {
          auto* const options = static_cast<ICMCompressionFrameOptions*>(object);
          new (static_cast<FrameOptionsState*>(options)) FrameOptionsState;
        },
    .finalize =
        [](void* object) {
          auto* const options = static_cast<ICMCompressionFrameOptions*>(object);
          // This must come before the state is destroyed: the compressor may be closed when the
          // last reference to it goes, and it is needed here to dispose of its part.
          if (options->extended != 0) {
            ImageCodecDisposeExtendedFrameOptions(options->compressor->instance, options->extended);
          }
          std::destroy_at(static_cast<FrameOptionsState*>(options));
        },
    .copyFormattingDescription =
        [](MRTypeRef, MRDictionaryRef) { return MRRetain(MRLiteral("[ICMCompressionFrameOptions]")); },
    .copyDebugDescription = describeFrameOptions};

// A property that is a field of the options. A NULL value means that it is not one, and callers
// then turn to the compressor.
struct OwnProperty {
  OSType type = 0;
  std::uint32_t size = 0;
  void* value = nullptr;
};
// Those that are not the compressor's.
OwnProperty ownProperty(ICMCompressionFrameOptionsRef options, OSType propertyClass, OSType id) {
  // An unknown id of this class also gives an empty answer, so the compressor is asked about it as
  // well. The value points into the options themselves and is good only as long as they are.
  if (propertyClass != 'icfo') return {};
  if (id == 'keyf') return {'bool', sizeof options->isKeyFrame, &options->isKeyFrame};
  if (id == 'frty') return {'ui16', sizeof options->frameType, &options->frameType};
  return {};
}

// NULL when the compressor knows no such options, or has gone.
ComponentInstance codecOf(ICMCompressionFrameOptionsRef options) {
  return options->encoder->hasExtendedOptions ? options->encoder->codec() : nullptr;
}

OSErr create(MRAllocatorRef allocator, Encoder* encoder, ICMCompressionFrameOptionsRef* options) {
  // An invalid session gets no new options. As copies are made here too, options that outlived
  // their session can still be read but no longer copied.
  if (!encoder || encoder->isInvalid) return paramErr;
  *options = createInstance<ICMCompressionFrameOptions>(allocator, ICMCompressionFrameOptionsGetTypeID());
  if (!*options) return memFullErr;
  (*options)->encoder = Kept(encoder);
  return noErr;
}

}  // namespace

MRTypeID ICMCompressionFrameOptionsGetTypeID() {
  static const MRTypeID type = MRRuntimeRegisterClass(&frameOptionsClass);
  return type;
}
ICMCompressionFrameOptionsRef ICMCompressionFrameOptionsRetain(ICMCompressionFrameOptionsRef options) {
  return MRRetain(options);
}
void ICMCompressionFrameOptionsRelease(ICMCompressionFrameOptionsRef options) { MRRelease(options); }

OSErr ICMCompressionFrameOptionsCreate(MRAllocatorRef allocator, ICMCompressionSessionRef session,
                                       ICMCompressionFrameOptionsRef* options) {
  if (!options) return paramErr;
  *options = nullptr;
  // A NULL session becomes a NULL encoder, which create refuses with paramErr.
  return create(allocator, session ? session->encoder.get() : nullptr, options);
}

OSErr ICMCompressionFrameOptionsCreateCopy(MRAllocatorRef allocator, ICMCompressionFrameOptionsRef source,
                                           ICMCompressionFrameOptionsRef* options) {
  if (!options) return paramErr;
  *options = nullptr;
  if (!source) return paramErr;
  // Owns the copy until it is whole, so each early return below releases it and runs the finalizer
  // on what is there so far.
  Owned<ICMCompressionFrameOptionsRef> copy;
  if (const OSErr error = create(allocator, source->encoder.get(), copy.out())) return error;
  FrameOptionsState& state = *copy.get();
  state.isKeyFrame = source->isKeyFrame;
  state.frameType = source->frameType;
  if (source->extended != 0) {
    // The part must be copied by the compressor that made it, so this takes the one the source
    // keeps and not the encoder's.
    const ComponentInstance codec = source->compressor->instance;
    OSErr error = static_cast<OSErr>(ImageCodecNewExtendedFrameOptions(codec, &state.extended));
    if (error != noErr) {
      // Back to 0, whatever the failed call left there: the finalizer would otherwise dispose of
      // it through a compressor that is not set yet.
      state.extended = 0;
      return error;
    }
    // Set before the contents are copied, so that the finalizer can dispose of the new part if the
    // copying fails.
    state.compressor = Kept(source->compressor.get());
    error = static_cast<OSErr>(ImageCodecCopyExtendedFrameOptions(codec, source->extended, state.extended));
    if (error != noErr) return error;
  }
  *options = copy.give();
  return noErr;
}

OSErr ICMCompressionFrameOptionsGetPropertyInfo(ICMCompressionFrameOptionsRef options, OSType propertyClass,
                                                OSType id, OSType* type, std::uint32_t* size,
                                                std::uint32_t* flags) {
  if (!options) return paramErr;
  if (const OwnProperty own = ownProperty(options, propertyClass, id); own.value) {
    // Each of the three answers is optional; a caller passes NULL for what it does not want.
    if (type) *type = own.type;
    if (size) *size = own.size;
    if (flags) *flags = propertyIsReadable | propertyIsWritable;
    return noErr;
  }
  const ComponentInstance codec = codecOf(options);
  return codec ? icmTryExtendedFrameOptionsGetPropertyInfo(codec, options->extended, propertyClass, id, type,
                                                           size, flags)
               : noSuchProperty;
}

OSErr ICMCompressionFrameOptionsGetProperty(ICMCompressionFrameOptionsRef options, OSType propertyClass,
                                            OSType id, std::uint32_t size, void* value,
                                            std::uint32_t* sizeUsed) {
  if (!options || !value) return paramErr;
  if (const OwnProperty own = ownProperty(options, propertyClass, id); own.value) {
    // A larger buffer is fine when reading: the two-byte frame type fits into four bytes, and
    // sizeUsed then says 2.
    if (size < own.size) return badPropertySize;
    std::memcpy(value, own.value, own.size);
    if (sizeUsed) *sizeUsed = own.size;
    return noErr;
  }
  const ComponentInstance codec = codecOf(options);
  return codec ? icmTryExtendedFrameOptionsGetProperty(codec, options->extended, propertyClass, id, size,
                                                       value, sizeUsed)
               : noSuchProperty;
}

OSErr ICMCompressionFrameOptionsSetProperty(ICMCompressionFrameOptionsRef options, OSType propertyClass,
                                            OSType id, std::uint32_t size, const void* value) {
  if (!options || !value) return paramErr;
  if (const OwnProperty own = ownProperty(options, propertyClass, id); own.value) {
    // Writing needs the exact size, unlike reading: four bytes for the two-byte frame type are
    // refused.
    if (size != own.size) return badPropertySize;
    if (own.type == 'bool') {
      // Any byte but 0 counts as true. Copying it raw could put a value such as 2 into a bool,
      // which C++ does not allow.
      options->isKeyFrame = *static_cast<const char*>(value) != 0;
    } else {
      std::memcpy(own.value, value, own.size);
    }
    return noErr;
  }
  const ComponentInstance codec = codecOf(options);
  if (!codec) return noSuchProperty;
  // The address is passed, and not the value as when reading, so that the compressor's part can be
  // made on the first set.
  const OSErr error =
      icmTryExtendedFrameOptionsSetProperty(codec, &options->extended, propertyClass, id, size, value);
  // Done before the error is looked at: the part may exist even if the property was refused, and
  // must then have its compressor for the finalizer. Later sets leave the reference as it is.
  if (options->extended != 0 && !options->compressor) {
    options->compressor = Kept(options->encoder->compressor.get());
  }
  return error;
}

OSErr ICMCompressionFrameOptionsSetForceKeyFrame(ICMCompressionFrameOptionsRef options, bool isForced) {
  if (!options) return paramErr;
  // The same field as the property 'keyf'. The frame type is not touched, so the two can be set
  // independently.
  options->isKeyFrame = isForced;
  return noErr;
}
bool ICMCompressionFrameOptionsGetForceKeyFrame(ICMCompressionFrameOptionsRef options) {
  return options && options->isKeyFrame;
}
OSErr ICMCompressionFrameOptionsSetFrameType(ICMCompressionFrameOptionsRef options, std::uint16_t type) {
  if (!options) return paramErr;
  options->frameType = type;
  return noErr;
}
std::uint16_t ICMCompressionFrameOptionsGetFrameType(ICMCompressionFrameOptionsRef options) {
  // NULL options give 0, whereas new options start out with unknownFrameType.
  return options ? options->frameType : std::uint16_t{0};
}
