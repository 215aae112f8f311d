/*
 * Implements the options of a single frame as a reference-counted runtime object. Two properties
 * of the class 'idfo', 'diff' and 'vipb', live in fields here, and requests for others go to the
 * session's decompressor if it has extended frame options. The decompressor is picked at creation
 * and its data hangs on `extended`, which is 0 as long as there is none. Copying and finalizing
 * must therefore use the same decompressor that made that data.
 */
#include <cstring>
#include <memory>
#include <new>

#include "host/mirel/string.h"
#include "imagesession/decompression/options.h"
#include "imagesession/decompression/session.h"
#include "imagesession/extended_frame_options.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"

namespace {

MRStringRef describeFrameOptions(MRTypeRef object) {
  const auto& options = *static_cast<const ICMDecompressionFrameOptions*>(object);
  return MRStringCreateWithFormat(
      nullptr, nullptr,
      MRLiteral("<ICMDecompressionFrameOptions %p [%p]>{channel:%p, differenceFrame:%s, "
                "forcedPixelBuffer:%p}"),
      object, static_cast<const void*>(MRGetAllocator(object)),
      static_cast<const void*>(options.session.get()), options.isDifference ? "true" : "false",
      static_cast<const void*>(options.forcedBuffer.get()));
}

// The runtime allocates the object and counts its references. These functions only build, tear
// down and describe the part behind its header.
constexpr MRRuntimeClass frameOptionsClass{
    .name = "ICMDecompressionFrameOptions",
    .init =
        [](void* object) {
          // Only the state is constructed in place. Constructing the whole object would overwrite
          // the header that the runtime has filled in. The inner cast comes first so that the
          // outer one can find where the state begins.
          new (static_cast<FrameOptionsState*>(static_cast<ICMDecompressionFrameOptions*>(object)))
              FrameOptionsState;
        },
    .finalize =
        [](void* object) {
          auto* const options = static_cast<ICMDecompressionFrameOptions*>(object);
          // This has to happen while the state still holds its reference to the session, which the
          // decompressor came from.
          if (options->extended != 0) {
            ImageCodecDisposeExtendedFrameOptions(options->decompressor, options->extended);
          }
          std::destroy_at(static_cast<FrameOptionsState*>(options));
        },
    .copyFormattingDescription =
        [](MRTypeRef, MRDictionaryRef) { return MRRetain(MRLiteral("[ICMDecompressionFrameOptions]")); },
    .copyDebugDescription = describeFrameOptions};

// The size of a property of our own; 0 for others.
std::uint32_t sizeOf(OSType propertyClass, OSType id) {
  // The callers take 0 as the sign to ask the decompressor instead.
  if (propertyClass != 'idfo') return 0;
  return id == 'vipb' ? sizeof(VIPixelBufferRef) : id == 'diff' ? 1 : 0;
}

}  // namespace

MRTypeID ICMDecompressionFrameOptionsGetTypeID() {
  // A local static is initialized once, even if several threads come here first together.
  static const MRTypeID type = MRRuntimeRegisterClass(&frameOptionsClass);
  return type;
}
ICMDecompressionFrameOptionsRef ICMDecompressionFrameOptionsRetain(ICMDecompressionFrameOptionsRef options) {
  return MRRetain(options);
}
void ICMDecompressionFrameOptionsRelease(ICMDecompressionFrameOptionsRef options) { MRRelease(options); }

// Without a session there is no decompressor, so that just the two properties of our own can be
// used.
OSErr ICMDecompressionFrameOptionsCreate(MRAllocatorRef allocator, ICMDecompressionFrameOptionsRef* options) {
  return ICMDecompressionFrameOptionsCreateForSession(allocator, nullptr, options);
}

// When memory runs out, `options` receives null. A null session is allowed.
OSErr ICMDecompressionFrameOptionsCreateForSession(MRAllocatorRef allocator,
                                                   ICMDecompressionSessionRef session,
                                                   ICMDecompressionFrameOptionsRef* options) {
  if (!options) return paramErr;
  *options = createInstance<ICMDecompressionFrameOptions>(allocator, ICMDecompressionFrameOptionsGetTypeID());
  if (!*options) return memFullErr;
  (*options)->session = Owned<ICMDecompressionSessionRef>::retained(session);
  // This asks the duct that is current now and may give null, which is no error.
  if (session) (*options)->decompressor = decompressorWithFrameOptions(session);
  return noErr;
}

// After the check of the arguments, `options` is null until the copy is complete.
OSErr ICMDecompressionFrameOptionsCreateCopy(MRAllocatorRef allocator, ICMDecompressionFrameOptionsRef source,
                                             ICMDecompressionFrameOptionsRef* options) {
  if (!source || !options) return paramErr;
  *options = nullptr;
  // Owns the half-made copy. An early return releases it, and its finalizer also disposes of
  // extended options that were already made.
  Owned<ICMDecompressionFrameOptionsRef> made;
  if (const OSErr error =
          ICMDecompressionFrameOptionsCreateForSession(allocator, source->session, made.out())) {
    return error;
  }
  ICMDecompressionFrameOptions& copy = *made.get();
  copy.isDifference = source->isDifference;
  copy.forcedBuffer = source->forcedBuffer;
  // Replaces the decompressor that creation has just looked up. The session may have moved on to
  // another one, but the extended options can only be copied by the one they belong to.
  copy.decompressor = source->decompressor;
  if (source->extended != 0) {
    // The decompressor first makes empty options and then fills them from the source. A source
    // without any leaves the copy at 0.
    ComponentResult result = ImageCodecNewExtendedFrameOptions(copy.decompressor, &copy.extended);
    if (result == noErr) {
      result = ImageCodecCopyExtendedFrameOptions(copy.decompressor, source->extended, copy.extended);
    }
    if (result != noErr) return static_cast<OSErr>(result);
  }
  *options = made.give();
  return noErr;
}

// Each of the three results may be null if the client does not want it.
OSErr ICMDecompressionFrameOptionsGetPropertyInfo(ICMDecompressionFrameOptionsRef options,
                                                  OSType propertyClass, OSType id, OSType* type,
                                                  std::uint32_t* size, std::uint32_t* flags) {
  if (!options) return paramErr;
  const std::uint32_t known = sizeOf(propertyClass, id);
  if (known == 0) {
    if (!options->decompressor) return noSuchProperty;
    return icmTryExtendedFrameOptionsGetPropertyInfo(options->decompressor, options->extended, propertyClass,
                                                     id, type, size, flags);
  }
  // 'diff' has the type 'bool', while 'vipb' serves as its own type.
  if (type) *type = id == 'diff' ? OSType{'bool'} : id;
  if (size) *size = known;
  if (flags) *flags = propertyIsReadable | propertyIsWritable | (id == 'vipb' ? propertyIsObject : 0u);
  return noErr;
}

OSErr ICMDecompressionFrameOptionsGetProperty(ICMDecompressionFrameOptionsRef options, OSType propertyClass,
                                              OSType id, std::uint32_t size, void* value,
                                              std::uint32_t* sizeUsed) {
  if (!options || !value) return paramErr;
  const std::uint32_t known = sizeOf(propertyClass, id);
  if (known == 0) {
    if (!options->decompressor) return noSuchProperty;
    return icmTryExtendedFrameOptionsGetProperty(options->decompressor, options->extended, propertyClass, id,
                                                 size, value, sizeUsed);
  }
  // More room than needed is fine here, and `sizeUsed` tells how much was filled. Setting a
  // property demands the exact size.
  if (size < known) return badPropertySize;
  if (sizeUsed) *sizeUsed = known;
  // A plain copy of the reference, since the field is an owning wrapper. The client gets it
  // without a retain of its own.
  const VIPixelBufferRef buffer = options->forcedBuffer;
  std::memcpy(value, id == 'vipb' ? static_cast<const void*>(&buffer) : &options->isDifference, known);
  return noErr;
}

OSErr ICMDecompressionFrameOptionsSetProperty(ICMDecompressionFrameOptionsRef options, OSType propertyClass,
                                              OSType id, std::uint32_t size, const void* value) {
  if (!options || !value) return paramErr;
  const std::uint32_t known = sizeOf(propertyClass, id);
  if (known == 0) {
    if (!options->decompressor) return noSuchProperty;
    // Unlike the getters, this passes the address of `extended`, so that the first set property
    // can bring the options into being.
    return icmTryExtendedFrameOptionsSetProperty(options->decompressor, &options->extended, propertyClass, id,
                                                 size, value);
  }
  if (size != known) return badPropertySize;
  if (id == 'diff') {
    // Any byte other than 0 counts as true, so 2 is stored as a proper true.
    options->isDifference = *static_cast<const char*>(value) != 0;
  } else {
    VIPixelBufferRef buffer;
    std::memcpy(&buffer, value, sizeof buffer);
    // The new buffer is retained before the old one is let go, so setting the same buffer again
    // cannot free it in between.
    options->forcedBuffer = Owned<VIPixelBufferRef>::retained(buffer);
  }
  return noErr;
}
