/*
 * Makes the reference-counted frames that a compressor fills and a client receives, and gives
 * access to their data, numbers and times. A new frame takes its display number and times from its
 * source frame and its buffer from the encoder's allocator. The setters fill in the rest, and
 * setting a time also raises the flag that marks it as valid. Emission reads those flags to learn
 * which decode times it still has to give. A frame keeps the encoder record and not the session,
 * so it can outlive the session.
 */
#include "kinemo/encoded_frames.h"

#include <memory>
#include <new>

#include "host/mirel/allocator.h"
#include "host/mirel/string.h"
#include "imagesession/compression/frames.h"

namespace {

MRStringRef describeEncodedFrame(MRTypeRef object) {
  const auto& frame = *static_cast<const OpaqueICMEncodedFrame*>(object);
  // A format takes its arguments unchecked, so their types must match it: this one widens for
  // %lld, the next for %ld.
  const auto time = [](TimeValue64 value) { return static_cast<long long>(value); };
  const auto number = [](std::uint32_t value) { return static_cast<long>(value); };
  return MRStringCreateWithFormat(
      nullptr, nullptr,
      MRLiteral(
          "<ICMEncodedFrame %p [%p]>{ownerCompressionSession:%p, bufferPtr:%p, bufferSize:%ld, dataSize:%ld, "
          "decodeNumber:%ld, displayNumber:%ld, validTimeFlags:%#x, decodeTimeStamp:%lld, "
          "displayTimeStamp:%lld, decodeDuration:%lld, displayDuration:%lld, frameType:%s, "
          "similarity:%1.1f, sourceFrameRefCon:%#lx}"),
      object, static_cast<const void*>(MRGetAllocator(object)),
      static_cast<const void*>(frame.encoder->session), static_cast<const void*>(frame.data),
      number(frame.bufferSize), number(frame.dataSize), number(frame.decodeNumber),
      number(frame.displayNumber), frame.validTimeFlags, time(frame.decodeTimeStamp),
      time(frame.displayTimeStamp), time(frame.decodeDuration), time(frame.displayDuration),
      nameOfFrameType(frame.frameType), double{frame.similarity},
      static_cast<unsigned long>(frame.sourceRefCon.to<std::uintptr_t>()));
}

constexpr MRRuntimeClass encodedFrameClass{
    .name = "ICMEncodedFrame",
    .init =
        [](void* object) {
          // Only the state is constructed here, since the object's head is the runtime's. The cast
          // goes through the whole object first, so that the second step can find the state's
          // place in it.
          new (static_cast<EncodedFrameState*>(static_cast<OpaqueICMEncodedFrame*>(object)))
              EncodedFrameState;
        },
    .finalize =
        [](void* object) {
          auto* const frame = static_cast<OpaqueICMEncodedFrame*>(object);
          // The buffer has to go first: its allocator and its address are both read from the state
          // that the next line destroys.
          MRAllocatorDeallocate(frame->dataAllocator, frame->data);
          std::destroy_at(static_cast<EncodedFrameState*>(frame));
        },
    .copyFormattingDescription = [](MRTypeRef,
                                    MRDictionaryRef) { return MRRetain(MRLiteral("[ICMEncodedFrame]")); },
    .copyDebugDescription = describeEncodedFrame};

}  // namespace

// The names are literals, so nobody releases them. A type outside the three still gives a
// printable string, and never NULL.
const char* nameOfFrameType(std::uint16_t type) {
  switch (type) {
    case keyFrameType:
      return "I";
    case differenceFrameType:
      return "P";
    case betweenFrameType:
      return "B";
    default:
      return "unknown";
  }
}

MRTypeID ICMEncodedFrameGetTypeID() {
  // Registered on the first call and then reused: a local static is initialised once, also when
  // several threads arrive together.
  static const MRTypeID type = MRRuntimeRegisterClass(&encodedFrameClass);
  return type;
}
ICMEncodedFrame ICMEncodedFrameRetain(ICMEncodedFrame frame) { return MRRetain(frame); }
void ICMEncodedFrameRelease(ICMEncodedFrame frame) { MRRelease(frame); }

OSErr ICMEncodedFrameCreateMutable(ICMCompressorSessionRef session, ICMCompressorSourceFrameRef source,
                                   std::uint32_t bufferSize, ICMEncodedFrame* frame) {
  // The result stays NULL until the frame is whole, so that no error leaves the caller with half a
  // frame.
  if (!frame) return paramErr;
  *frame = nullptr;
  // Sizes from 1 to 2147483647 pass.
  if (!session || !source || bufferSize == 0 || bufferSize > INT32_MAX) return paramErr;
  auto& encoder = static_cast<Encoder&>(*session);
  Owned<ICMEncodedFrame> made(createInstance<OpaqueICMEncodedFrame>(nullptr, ICMEncodedFrameGetTypeID()));
  if (!made) return memFullErr;
  EncodedFrameState& state = *made.get();
  state.encoder = Kept(encoder);
  // Remembered in the frame, because the finalizer must give the buffer back to the allocator it
  // came from.
  state.dataAllocator = encoder.frameAllocator;
  state.data =
      static_cast<std::uint8_t*>(MRAllocatorAllocate(state.dataAllocator, static_cast<Size>(bufferSize), 0));
  if (!state.data) return memFullErr;
  // The whole buffer counts as data until ICMEncodedFrameSetDataSize says how much of it is used.
  state.bufferSize = state.dataSize = bufferSize;
  state.displayNumber = source->displayNumber;
  state.displayTimeStamp = source->displayTimeStamp;
  state.displayDuration = source->displayDuration;
  // The flags come along with the times, so a time that the source does not know stays marked as
  // unknown here too. The decode number and decode times are not set here: they follow from the
  // compressor or at emission.
  state.validTimeFlags = source->validTimeFlags;
  state.sourceRefCon = source->refCon;
  *frame = made.give();
  return noErr;
}

OSErr ICMEncodedFrameGetImageDescription(ICMEncodedFrame frame, ImageDescriptionHandle* description) {
  return frame && description ? getDescription(*frame->encoder.get(), description) : paramErr;
}

// The buffer stays the frame's own: the pointer is good only while the frame is retained.
std::uint8_t* ICMEncodedFrameGetDataPtr(ICMEncodedFrame frame) { return frame ? frame->data : nullptr; }

// A NULL frame reads as zero, which can also be a real value. The flags are not looked at either,
// so a caller has to ask for them to know whether a time means something. The display offset is
// worked out at each call: shown at 300 and decoded at 200 gives 100.
#define GETTER(name, type, value) \
  type ICMEncodedFrameGet##name(ICMEncodedFrame frame) { return frame ? value : type{}; }
GETTER(BufferSize, std::uint32_t, frame->bufferSize)
GETTER(DataSize, std::uint32_t, frame->dataSize)
GETTER(DecodeNumber, std::uint32_t, frame->decodeNumber)
GETTER(DisplayNumber, std::uint32_t, frame->displayNumber)
GETTER(TimeScale, TimeScale, frame->encoder->timeScale)
GETTER(DecodeTimeStamp, TimeValue64, frame->decodeTimeStamp)
GETTER(DisplayTimeStamp, TimeValue64, frame->displayTimeStamp)
GETTER(DisplayOffset, TimeValue64, frame->displayTimeStamp - frame->decodeTimeStamp)
GETTER(DecodeDuration, TimeValue64, frame->decodeDuration)
GETTER(DisplayDuration, TimeValue64, frame->displayDuration)
GETTER(MediaSampleFlags, std::uint32_t, frame->sampleFlags)
GETTER(FrameType, std::uint16_t, frame->frameType)
GETTER(Similarity, double, frame->similarity)
GETTER(SourceFrameRefCon, Word, frame->sourceRefCon)
#undef GETTER

std::uint32_t ICMEncodedFrameGetValidTimeFlags(ICMEncodedFrame frame) {
  if (!frame) return 0;
  // The offset is a difference of two times, so it is valid just when both are. Its flag is added
  // to the answer and not stored.
  constexpr std::uint32_t both = displayTimeIsValid | decodeTimeIsValid;
  const std::uint32_t flags = frame->validTimeFlags;
  return (flags & both) == both ? flags | displayOffsetIsValid : flags;
}

OSErr ICMEncodedFrameSetDataSize(ICMEncodedFrame frame, std::uint32_t size) {
  // The size may shrink and grow again within the buffer, which is never reallocated: with 4096
  // bytes, 4096 passes and 4097 is refused.
  if (!frame || size == 0 || size > frame->bufferSize) return paramErr;
  frame->dataSize = size;
  return noErr;
}

// The flag is added to those already there, so setting one time leaves the validity of the others
// alone. Fields without a validity flag pass 0.
#define SETTER(name, type, field, flag)                               \
  OSErr ICMEncodedFrameSet##name(ICMEncodedFrame frame, type value) { \
    if (!frame) return paramErr;                                      \
    frame->field = static_cast<decltype(frame->field)>(value);        \
    frame->validTimeFlags |= flag;                                    \
    return noErr;                                                     \
  }
// This one replaces all flags at once, and can so take back the validity of a time. The 0 adds
// nothing to what was given.
SETTER(ValidTimeFlags, std::uint32_t, validTimeFlags, 0)
SETTER(DecodeTimeStamp, TimeValue64, decodeTimeStamp, decodeTimeIsValid)
SETTER(DisplayTimeStamp, TimeValue64, displayTimeStamp, displayTimeIsValid)
SETTER(DecodeDuration, TimeValue64, decodeDuration, decodeDurationIsValid)
SETTER(DisplayDuration, TimeValue64, displayDuration, displayDurationIsValid)
SETTER(MediaSampleFlags, std::uint32_t, sampleFlags, 0)
SETTER(FrameType, std::uint16_t, frameType, 0)
SETTER(Similarity, double, similarity, 0)
#undef SETTER
