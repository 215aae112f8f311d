// Compression sessions: their begin, their end, and what they tell of themselves.
#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <utility>

#include "host/drop_error.h"
#include "host/grevel/ports.h"
#include "host/mirel/dictionary.h"
#include "host/mirel/string.h"
#include "host/system.h"
#include "imagecodec/codec_lookup.h"
#include "imagesession/compression/frames.h"
#include "imagesession/extended_frame_options.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"
#include "kinemo/properties.h"

namespace {

MRStringRef describeSession(MRTypeRef object) {
  const auto& session = *static_cast<const ICMCompressionSession*>(object);
  Encoder& encoder = *session.encoder.get();
  // The list of pending frames and the display number change while frames are on their way, so
  // they are read under the lock.
  const Lock lock(encoder.lock);
  // The format's %p wants a plain pointer. A variable argument list converts nothing by itself, so
  // the references go through here.
  const auto address = [](const void* value) { return value; };
  return MRStringCreateWithFormat(
      nullptr, nullptr,
      MRLiteral(
          "<ICMCompressionSession %p [%p]>{oldsequence:%p, imageDesc:%p, timescale:%ld, "
          "compressionOptions:%p, sourcePixelBufferAttributes:%p, compressorPixelBufferAttributes:%p, "
          "encodedFrameCallback:{%p,%p,%p}, sourcePixelBufferPool:%p, compressorPixelBufferPool:%p, "
          "compressorSession:%p, nextDisplayNumber:%ld, pendingSourceFrames:%ld, compressorInstance:%p, "
          "shouldCloseInstance:%s, multipassStorage:%p}"),
      object, address(MRGetAllocator(object)), address(encoder.sequence), address(encoder.description()),
      static_cast<long>(encoder.timeScale), address(encoder.options.get()),
      address(encoder.sourceAttributes.get()), address(encoder.attributes.get()),
      reinterpret_cast<const void*>(encoder.output.procedure), encoder.output.refCon.to<const void*>(),
      address(encoder.frameAllocator.get()), address(encoder.sourcePool.get()),
      address(encoder.compressorPool.get()), address(encoder.session),
      static_cast<long>(encoder.nextDisplayNumber), static_cast<long>(encoder.pending.size()),
      address(encoder.codec()), encoder.compressor->isOurs ? "true" : "false",
      address(encoder.storage.get()));
}

// Takes down all that belongs to the session alone.
void end(Encoder& encoder) {
  // Frames stay with a compressor that stays open, unless it finishes them.
  if (encoder.isFrameBased && (!encoder.compressor->isOurs || encoder.hasExtendedOptions)) {
    // This must come first, while the compressor is open and the encoder still has its frames. A
    // compressor that the client opened lives on after the session, so it has to give up this
    // session's frames now.
    dropError("each frame has told its own", completeFrames(encoder, true, 0, 0));
  }
  // The sequence works in the port, so it ends before the port goes, and both go before the
  // compressor. Each exchange leaves null behind, so nothing is taken down twice.
  if (encoder.sequence) CDSequenceEnd(std::exchange(encoder.sequence, nullptr));
  if (encoder.port) DisposePort(std::exchange(encoder.port, nullptr));
  // A thread of the compressor's has ended when this returns.
  encoder.compressor = {};
  // The pools go only after the compressor, whose threads may have been using their buffers until
  // then.
  encoder.sourcePool.reset();
  encoder.compressorPool.reset();
  encoder.conversion.toss();
  // They hold the encoder, and are released without the lock.
  std::vector<Owned<ICMCompressorSourceFrameRef>> sources;
  Owned<ICMCompressorSourceFrameRef> heldSource;
  Owned<ICMEncodedFrame> heldFrame;
  // Locals are destroyed in reverse order: the lock, declared last, opens first, and only then are
  // the frames released. With them goes the circle in which encoder and frames hold each other;
  // without this step neither would be freed.
  const Lock lock(encoder.lock);
  sources.swap(encoder.pending);
  heldSource = std::move(encoder.heldSource);
  heldFrame = std::move(encoder.heldFrame);
}

// Puts end() off to a deferred task, outside the compressor's call. The count added by hand
// belongs to the task: the parameter's own count goes when this function returns, and the task
// gives its count back after end().
void endLater(Kept<Encoder> encoder) {
  Encoder* const kept = encoder.get();
  ++kept->holders;
  DeferredTask task{};
  task.type = DeferredTask::installed;
  task.procedure = [](Word parameter) {
    auto* const encoder = parameter.to<Encoder*>();
    end(*encoder);
    letGo(encoder);
  };
  task.parameter = kept;
  if (DTInstall(&task) != noErr) letGo(kept);  // it stays open: better than to wait for itself
}

// Runs when the last reference to the session has gone. The encoder is moved out first, as it is
// still needed for the end and frames may hold it for longer. The session's members are then
// destroyed by hand, the counterpart of the placement new in sessionClass.
void finalize(void* object) {
  auto* const session = static_cast<ICMCompressionSession*>(object);
  Kept<Encoder> encoder = std::move(session->encoder);
  std::destroy_at(static_cast<SessionState*>(session));
  if (!encoder) return;  // it never began
  {
    // Taken so that listeningSession sees either a session whose memory still exists or null.
    const Lock lock(encoder->lock);
    encoder->session = nullptr;
  }
  // The last reference may be given up inside a call that the compressor makes. Closing the
  // compressor waits for its thread, which could be this very one, so the end must then happen
  // elsewhere.
  if (CallFromCompressor::isOne()) {
    endLater(std::move(encoder));
  } else {
    end(*encoder.get());
  }
}

constexpr MRRuntimeClass sessionClass{
    .name = "ICMCompressionSession",
    .init =
        [](void* object) {
          // The runtime hands out raw memory for the object, so the members have to be constructed
          // in place.
          new (static_cast<SessionState*>(static_cast<ICMCompressionSession*>(object))) SessionState;
        },
    .finalize = finalize,
    .copyFormattingDescription =
        [](MRTypeRef, MRDictionaryRef) { return MRRetain(MRLiteral("[ICMCompressionSession]")); },
    .copyDebugDescription = describeSession};

// The one that the client names, which may be open, or any for the type.
OSErr openCompressor(Component named, OSType codecType, OpenCompressor* compressor) {
  // An instance that the client has open is used as it is and not marked as ours. That mark is why
  // end() has such a compressor finish its frames explicitly.
  if (named && isOpenInstance(named)) {
    compressor->instance = Word(named).to<ComponentInstance>();
    return noErr;
  }
  OSErr error = noErr;
  if (named) {
    error = OpenAComponent(named, &compressor->instance);
    compressor->isOurs = error == noErr;
  } else {
    compressor->instance = OpenCodecComponent(anyCodec, codecType, true, {}, &error, &compressor->isOurs);
  }
  return error;
}

OSErr makeDescription(Encoder& encoder, OSType codecType, const CodecInfo& info, std::int32_t width,
                      std::int32_t height) {
  const CompressionValues& values = encoder.values();
  OSErr error;
  // The memory is cleared, so fields that are not set below read as 0.
  encoder.descriptionHandle.reset(QRMemNewHandleClear(sizeof(ImageDescription), &error));
  if (!encoder.descriptionHandle) return error;
  // A Fixed with 16 bits after the point: 0x48 is 72, so this is 72.0 dots per inch.
  constexpr Fixed screenResolution = 0x480000;
  const auto depth = static_cast<std::int16_t>(values.depth);
  ImageDescription& image = **encoder.description();
  image.size = sizeof image;
  image.codec = codecType;
  image.version = info.version;
  image.revision = info.revision;
  image.vendor = info.vendor;
  image.spatialQuality = values.quality;
  // Difference frames need both the client's wish and a compressor that can make them. If either
  // is missing, the quality is 0.
  image.temporalQuality = values.isTemporal && info.compressFlags & compressesTemporally ? values.quality : 0;
  // The casts lose nothing, as ICMCompressionSessionCreate lets only sides from 1 to 32767
  // through.
  image.width = static_cast<std::int16_t>(width);
  image.height = static_cast<std::int16_t>(height);
  image.hRes = image.vRes = screenResolution;
  image.frameCount = 1;
  std::copy(std::begin(info.typeName), std::end(info.typeName), image.name);
  // A depth of 0 stands for no choice and becomes 24. What is stored is the depth found from the
  // compressor's format flags, which may differ from the one asked for; beginSequence works with
  // the stored one.
  image.depth = GetBestDepth(static_cast<std::uint16_t>(info.formatFlags), depth ? depth : std::int16_t{24});
  image.colorTableID = -1;
  return noErr;
}

bool canDoAll(ComponentInstance instance, std::initializer_list<std::int16_t> selectors) {
  return std::all_of(selectors.begin(), selectors.end(),
                     [&](std::int16_t selector) { return CallComponentCanDo(instance, selector); });
}

// Decides once, with the compressor open, how the session will work. Frame-based takes all three
// calls; a compressor that lacks one goes through beginSequence and encodeWithSequence instead.
// Passes, extended options and properties are asked separately, so one can be there without the
// others.
void askAbilities(Encoder& encoder) {
  const ComponentInstance codec = encoder.codec();
  encoder.isFrameBased = canDoAll(codec, {ImageCodecPrepareToCompressFramesSelector,
                                          ImageCodecEncodeFrameSelector, ImageCodecCompleteFrameSelector});
  encoder.hasPasses = canDoAll(codec, {ImageCodecBeginPassSelector, ImageCodecEndPassSelector,
                                       ImageCodecProcessBetweenPassesSelector});
  encoder.hasExtendedOptions = hasExtendedFrameOptions(codec);
  encoder.hasProperties =
      canDoAll(codec, {KMGetComponentPropertyInfoSelector, KMGetComponentPropertySelector});
}

OSErr begin(Encoder& encoder, std::int32_t width, std::int32_t height, OSType codecType) {
  // The record goes into the encoder before anything is opened, so whatever is opened has an owner
  // if a later step fails. Kept takes a count of its own, and letGo gives back the one that came
  // with makeRecord; the bare pointer stays good through the encoder.
  OpenCompressor* const compressor = makeRecord<OpenCompressor>();
  if (!compressor) return memFullErr;
  encoder.compressor = Kept(compressor);
  letGo(compressor);
  if (const OSErr error = openCompressor(encoder.values().compressor, codecType, compressor)) return error;
  CodecInfo info{};
  if (ImageCodecGetCodecInfo(encoder.codec(), &info) != noErr) return noCodec;
  OSErr error = makeDescription(encoder, codecType, info, width, height);
  if (error != noErr) return error;
  const Handle settings = encoder.options ? Handle{encoder.options.get()->compressorSettings} : nullptr;
  // The settings go in before the abilities are asked and before a sequence begins, so they hold
  // from the first frame. The answer is not looked at: a compressor that refuses them does not
  // stop the session.
  if (settings && QRMemGetHandleSize(settings) > 0) ImageCodecSetSettings(encoder.codec(), settings);
  askAbilities(encoder);
  return encoder.isFrameBased ? OSErr{noErr} : beginSequence(encoder, (*encoder.description())->depth);
}

// --- Properties

struct Property {
  OSType id, type;
  std::uint32_t size, flags;
};
// The flags also tell who owns a value: the client must release batt, which is a copy, while pool
// is only lent.
constexpr Property properties[] = {
    {'idsc', 'imds', sizeof(ImageDescriptionHandle), propertyIsReadable},
    {'batt', 'mrdr', sizeof(MRDictionaryRef), propertyIsReadable | propertyIsRetained | propertyIsObject},
    {'pool', 'vipp', sizeof(VIPixelBufferPoolRef), propertyIsReadable | propertyIsObject},
    {'tscl', 'tscl', sizeof(TimeScale), propertyIsReadable},
};

// This property is the compressor's own: its type, size and value come from there and not from the
// table.
bool isCompressors(const Encoder& encoder, OSType propertyClass, OSType id) {
  return propertyClass == 'h264' && id == 'rpct' && encoder.hasProperties;
}

OSErr getInfo(const Encoder& encoder, OSType propertyClass, OSType id, Property* info) {
  if (isCompressors(encoder, propertyClass, id)) {
    return static_cast<OSErr>(KMGetComponentPropertyInfo(encoder.codec(), propertyClass, id, &info->type,
                                                         &info->size, &info->flags));
  }
  const auto* const known = std::find_if(std::begin(properties), std::end(properties),
                                         [&](const Property& p) { return p.id == id; });
  // The search compares ids alone, so the class has to be tested as well.
  if (propertyClass != 'icse' || known == std::end(properties)) return noSuchProperty;
  *info = *known;
  return noErr;
}

OSErr copyAttributes(Encoder& encoder, MRDictionaryRef* copy) {
  *copy = nullptr;
  // The attributes exist only after a preparation. The client gets a copy, so its changes do not
  // reach the encoder; if there are no attributes, the answer is null without an error.
  if (const OSErr error = icmCompressionSessionPrepareCompressor(encoder)) return error;
  if (!encoder.attributes) return noErr;
  *copy = MRDictionaryCreateMutableCopy(nullptr, encoder.attributes);
  return *copy ? noErr : memFullErr;
}

template <typename Value>
OSErr write(OSErr error, Value result, void* value) {
  // The value is written even when there is an error, so the client finds null or a handle there
  // and not what its memory held before.
  std::memcpy(value, &result, sizeof result);
  return error;
}

}  // namespace

Encoder::~Encoder() = default;

// Answers a counted reference, so the session cannot go while the caller works with it.
// MRTryRetain fails once the last release has begun; the result is then empty, as it is for an
// invalid session.
Owned<ICMCompressionSessionRef> Encoder::listeningSession() {
  const Lock guard(lock);
  return isInvalid || !session || !MRTryRetain(session) ? Owned<ICMCompressionSessionRef>()
                                                        : Owned<ICMCompressionSessionRef>(session);
}

MRTypeID ICMCompressionSessionGetTypeID() {
  // A local static is set up once even when several threads come first together, so the class is
  // not registered twice.
  static const MRTypeID type = MRRuntimeRegisterClass(&sessionClass);
  return type;
}
ICMCompressionSessionRef ICMCompressionSessionRetain(ICMCompressionSessionRef session) {
  return MRRetain(session);
}
void ICMCompressionSessionRelease(ICMCompressionSessionRef session) { MRRelease(session); }

OSErr ICMCompressionSessionCreate(MRAllocatorRef allocator, std::int32_t width, std::int32_t height,
                                  OSType codecType, TimeScale timeScale,
                                  ICMCompressionSessionOptionsRef options, MRDictionaryRef sourceAttributes,
                                  const ICMEncodedFrameOutputRecord* output,
                                  ICMCompressionSessionRef* session) {
  if (!session) return paramErr;
  *session = nullptr;
  const auto isSide = [](std::int32_t side) { return side > 0 && side <= INT16_MAX; };
  // Checked here for the rest of the session: the sides must fit the 16-bit fields of the
  // description, and limitDataRate divides by the time scale.
  if (!isSide(width) || !isSide(height) || codecType == 0 || timeScale == 0 || !output) return paramErr;
  return withoutExceptions([&]() -> OSErr {
    // From here on the new session owns what is made. An error return releases it, finalize()
    // takes down whatever begin() got done, and the client is left with the null set above.
    Owned<ICMCompressionSessionRef> made(
        createInstance<ICMCompressionSession>(allocator, ICMCompressionSessionGetTypeID()));
    Encoder* const encoder = made ? makeRecord<Encoder>() : nullptr;
    if (!encoder) return memFullErr;
    made.get()->encoder = Kept(encoder);
    letGo(encoder);
    // This pointer is not counted. If it were, session and encoder would hold each other and
    // finalize() would not run.
    encoder->session = made;
    encoder->timeScale = timeScale;
    encoder->options = Owned<ICMCompressionSessionOptionsRef>::retained(options);
    encoder->sourceAttributes = Owned<MRDictionaryRef>::retained(sourceAttributes);
    encoder->output = *output;
    encoder->frameAllocator = Owned<MRAllocatorRef>::retained(output->frameDataAllocator);
    // The storage comes with the options; without it ICMCompressionSessionBeginPass answers an
    // error.
    if (options) encoder->storage = options->storage;
    if (const OSErr error = begin(*encoder, width, height, codecType)) return error;
    *session = made.give();
    return noErr;
  });
}

TimeScale ICMCompressionSessionGetTimeScale(ICMCompressionSessionRef session) {
  return session ? session->encoder->timeScale : 0;
}

OSErr ICMCompressionSessionGetImageDescription(ICMCompressionSessionRef session,
                                               ImageDescriptionHandle* description) {
  return session && description ? getDescription(*session->encoder.get(), description) : paramErr;
}

VIPixelBufferPoolRef ICMCompressionSessionGetPixelBufferPool(ICMCompressionSessionRef session) {
  Encoder* const encoder = validEncoder(session);
  if (!encoder) return nullptr;
  if (!encoder->compressorPool)
    dropError("then there is none to answer", icmCompressionSessionBuildPixelBufferPools(*encoder));
  // A source pool exists only when client and compressor could not share one, and the client's
  // buffers then come from there. The pool is not retained for the caller, and a later preparation
  // with other attributes lets go of it.
  return encoder->sourcePool ? encoder->sourcePool : encoder->compressorPool;
}

OSErr ICMCompressionSessionGetPropertyInfo(ICMCompressionSessionRef session, OSType propertyClass, OSType id,
                                           OSType* type, std::uint32_t* size, std::uint32_t* flags) {
  const Encoder* const encoder = validEncoder(session);
  if (!encoder) return paramErr;
  Property info{};
  if (const OSErr error = getInfo(*encoder, propertyClass, id, &info)) return error;
  if (type) *type = info.type;
  if (size) *size = info.size;
  if (flags) *flags = info.flags;
  return noErr;
}

OSErr ICMCompressionSessionGetProperty(ICMCompressionSessionRef session, OSType propertyClass, OSType id,
                                       std::uint32_t size, void* value, std::uint32_t* sizeUsed) {
  Encoder* const encoder = validEncoder(session);
  if (!encoder || !value) return paramErr;
  Property info{};
  if (const OSErr error = getInfo(*encoder, propertyClass, id, &info)) return error;
  // More room than needed is accepted. For the session's own properties just info.size bytes are
  // written and reported.
  if (size < info.size) return badPropertySize;
  if (propertyClass != 'icse') {
    return static_cast<OSErr>(
        KMGetComponentProperty(encoder->codec(), propertyClass, id, size, value, sizeUsed));
  }
  if (sizeUsed) *sizeUsed = info.size;
  switch (id) {
    case 'idsc': {
      ImageDescriptionHandle description = nullptr;
      const OSErr error = getDescription(*encoder, &description);
      return write(error, description, value);
    }
    case 'batt': {
      MRDictionaryRef copy;
      const OSErr error = copyAttributes(*encoder, &copy);
      return write(error, copy, value);
    }
    case 'pool':
      return write(noErr, ICMCompressionSessionGetPixelBufferPool(session), value);
    // getInfo has let only the four ids of the table through, so what is left here is tscl.
    default:
      return write(noErr, encoder->timeScale, value);
  }
}

OSErr ICMCompressionSessionSetProperty(ICMCompressionSessionRef session, OSType propertyClass, OSType id,
                                       std::uint32_t size, const void* value) {
  const Encoder* const encoder = validEncoder(session);
  if (!encoder || !value) return paramErr;
  Property info{};
  if (const OSErr error = getInfo(*encoder, propertyClass, id, &info)) return error;
  // Nothing can be set, so even a known property of the right size gets an error. The error tells
  // which case it was: a wrong size or a property that is only for reading; an unknown one was
  // answered above.
  return size == info.size ? propertyIsReadOnly : badPropertySize;
}

void ICMCompressionSessionSmash(ICMCompressionSessionRef session) {
  if (!session) return;
  // Set before the frames are completed, so listeningSession answers nothing from here on.
  session->encoder->isInvalid = true;
  ICMCompressionSessionCompleteFrames(session, true, 0, 0);
}
