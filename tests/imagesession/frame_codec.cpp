/*
 * Provides a compressor component that queues, reorders, drops or refuses frames as a test tells
 * it, and a film that drives a compression session and notes what comes out. The session calls the
 * functions in the table of operations; encode queues each frame, and emitDownTo and emit hand
 * them back, from where they reach the callback that Film::begin has set. The component's state
 * lies in one global codec, which addFrameCodec resets, so a test calls that first, then sets its
 * wishes and begins the film.
 */
#include "frame_codec.h"

#include <algorithm>
#include <cstring>

#include "imagesession/numbers.h"
#include "kinemo/calls/image_codec.h"

// The component's functions ignore their own storage and use this object, so two open instances
// would share one queue and one session.
FrameCodec codec;

namespace {

// All that an encoded frame contains. It lets a test tell which frame it has and which colour went
// in.
struct Written {
  Big<std::uint32_t> displayNumber, pixel;
};

OSErr closeCodec(Word, ComponentInstance) {
  ++codec.closed;
  // Gives up the references that encode took for frames not yet emitted.
  codec.frames.clear();
  return noErr;
}
OSErr describe(Word, CodecInfo* info) {
  if (codec.failsNow()) return codecsError;
  *info = {};
  info->formatFlags = 0x20;  // 32 bits
  info->compressFlags = 0x400;
  return noErr;
}
OSErr prepare(Word, ICMCompressorSessionRef session, ICMCompressionSessionOptionsRef,
              ImageDescriptionHandle image, void*, MRDictionaryRef* attributes) {
  if (codec.failsNow()) return codecsError;
  ++codec.prepared;
  // Kept for emit, which gets no session from its callers. It is not retained.
  codec.session = session;
  // A test may put its own attributes in place of the usual ones. They are retained, as the caller
  // gets a reference of its own.
  if (codec.attributes) {
    *attributes = static_cast<MRDictionaryRef>(MRRetain(*codec.attributes));
    return noErr;
  }
  const Owned<MRMutableDictionaryRef> wanted(
      MRDictionaryCreateMutable(nullptr, 0, &kMRObjectElements, &kMRObjectElements));
  // The same 32-bit format that coloredBuffer makes. emit relies on it when it takes four bytes as
  // one pixel.
  const Owned<MRNumberRef> format = newNumber(32), width = newNumber(std::int32_t{(*image)->width}),
                           height = newNumber(std::int32_t{(*image)->height});
  if (!wanted || !format || !width || !height) return memFullErr;
  MRDictionarySetValue(wanted, kVIPixelBufferPixelFormatTypeKey, format);
  MRDictionarySetValue(wanted, kVIPixelBufferWidthKey, width);
  MRDictionarySetValue(wanted, kVIPixelBufferHeightKey, height);
  *attributes = MRRetain(wanted.get());
  return noErr;
}
OSErr encode(Word, ICMCompressorSourceFrameRef frame, std::uint32_t) {
  // Runs before the checks, so that an error it sets already holds for this very frame.
  if (codec.onEncode) codec.onEncode();
  if (codec.failsNow()) return codecsError;
  // The error counts once: it is taken out here, and the next frame goes through. A frame refused
  // here leaves no trace in the queue.
  if (const OSErr error = std::exchange(codec.error, OSErr{noErr})) return error;
  codec.keyFrames.push_back(
      ICMCompressionFrameOptionsGetForceKeyFrame(ICMCompressorSourceFrameGetFrameOptions(frame)));
  codec.frames.push_back(Owned<ICMCompressorSourceFrameRef>::retained(frame));
  // With 2 held, the first two frames only wait, and the third brings one out.
  if (codec.frames.size() <= codec.held) return noErr;
  // When reordering, the whole group goes at once: frames 1, 2, 3 come out as 3, 1, 2.
  const OSErr error = codec.emitDownTo(codec.reorders ? 0 : codec.held);
  // After an error the session knows nothing of the frame any more.
  if (error != noErr) std::erase_if(codec.frames, [&](const auto& each) { return each == frame; });
  return error;
}
OSErr complete(Word, ICMCompressorSourceFrameRef, std::uint32_t) {
  if (codec.failsNow()) return codecsError;
  // Empties the queue, whichever frame was asked for. With nothing queued it does nothing and
  // succeeds.
  return codec.emitDownTo(0);
}

OSErr beginPass(Word, std::uint32_t mode, std::uint32_t, ICMMultiPassStorageRef) {
  if (codec.failsNow()) return codecsError;
  codec.passes.push_back(mode);
  return noErr;
}
OSErr endPass(Word) {
  if (codec.failsNow()) return codecsError;
  return noErr;
}
// Asks for a pass that only reads as long as none has begun, and after that for the one that emits
// frames.
OSErr think(Word, ICMMultiPassStorageRef, bool* isDone, std::uint32_t* mode) {
  if (codec.failsNow()) return codecsError;
  *isDone = true;
  *mode = codec.passes.empty() ? std::uint32_t{passReadsOnly} : std::uint32_t{passEmitsFrames};
  return noErr;
}

// One number for each frame, under 'test' 'numb'.
OSErr newOptions(Word, std::int32_t** options) {
  // Goes up here and down in disposeOptions, so it tells how many are alive; a test can see
  // whether all were given back.
  ++codec.extendedOptions;
  *options = new std::int32_t(0);
  return noErr;
}
OSErr disposeOptions(Word, std::int32_t* options) {
  --codec.extendedOptions;
  delete options;
  return noErr;
}
OSErr copyOptions(Word, std::int32_t* from, std::int32_t* to) {
  *to = *from;
  return noErr;
}
bool isNumber(OSType propertyClass, OSType property) { return propertyClass == 'test' && property == 'numb'; }
OSErr getOptionInfo(Word, std::int32_t*, OSType propertyClass, OSType property, OSType*, std::uint32_t* size,
                    std::uint32_t*) {
  if (!isNumber(propertyClass, property)) return -1;
  if (size) *size = 4;
  return noErr;
}
OSErr getOption(Word, std::int32_t* options, OSType propertyClass, OSType property, std::uint32_t,
                void* value, std::uint32_t*) {
  // Options may be missing here, which counts as an unknown property. The value must have room for
  // the four bytes that getOptionInfo names.
  if (!options || !isNumber(propertyClass, property)) return -1;
  std::memcpy(value, options, 4);
  return noErr;
}
OSErr setOption(Word, std::int32_t* options, OSType propertyClass, OSType property, std::uint32_t,
                const void* value) {
  if (!isNumber(propertyClass, property)) return -1;
  std::memcpy(options, value, 4);
  return noErr;
}

// A function above is reached only through its row here.
constexpr ComponentOperation operations[] = {
    {closeComponentSelector, receiveCall<closeCodec>},
    {ImageCodecGetCodecInfoSelector, receiveCall<describe>},
    {ImageCodecPrepareToCompressFramesSelector, receiveCall<prepare>},
    {ImageCodecEncodeFrameSelector, receiveCall<encode>},
    {ImageCodecCompleteFrameSelector, receiveCall<complete>},
    {ImageCodecBeginPassSelector, receiveCall<beginPass>},
    {ImageCodecEndPassSelector, receiveCall<endPass>},
    {ImageCodecProcessBetweenPassesSelector, receiveCall<think>},
    {ImageCodecNewExtendedFrameOptionsSelector, receiveCall<newOptions>},
    {ImageCodecDisposeExtendedFrameOptionsSelector, receiveCall<disposeOptions>},
    {ImageCodecCopyExtendedFrameOptionsSelector, receiveCall<copyOptions>},
    {ImageCodecExtendedFrameOptionsGetPropertyInfoSelector, receiveCall<getOptionInfo>},
    {ImageCodecExtendedFrameOptionsGetPropertySelector, receiveCall<getOption>},
    {ImageCodecExtendedFrameOptionsSetPropertySelector, receiveCall<setOption>},
};

}  // namespace

OSErr FrameCodec::emit(ICMCompressorSourceFrameRef source) {
  const std::uint32_t number = ICMCompressorSourceFrameGetDisplayNumber(source);
  // A dropped frame is still reported to the session, which otherwise would go on waiting for it.
  if (std::count(droppedNumbers.begin(), droppedNumbers.end(), static_cast<int>(number))) {
    return ICMCompressorSessionDropFrame(session, source);
  }
  Owned<ICMEncodedFrame> frame;
  if (const OSErr error = ICMEncodedFrameCreateMutable(session, source, sizeof(Written), frame.out()))
    return error;
  const VIPixelBufferRef buffer = ICMCompressorSourceFrameGetPixelBuffer(source);
  Written written{number, 0};
  // Only the first pixel is kept, which is enough for pictures of one colour. Without a buffer it
  // stays 0.
  if (buffer) std::memcpy(&written.pixel, VIPixelBufferGetBaseAddress(buffer), 4);
  std::memcpy(ICMEncodedFrameGetDataPtr(frame), &written, sizeof written);
  const bool isKey = number == 1 || ICMCompressionFrameOptionsGetForceKeyFrame(
                                        ICMCompressorSourceFrameGetFrameOptions(source));
  // 1 marks a sample that is not a sync sample. The first frame is a key frame even if nobody asks
  // for it.
  ICMEncodedFrameSetMediaSampleFlags(frame, isKey ? 0 : 1);
  ICMEncodedFrameSetFrameType(frame, isKey ? keyFrameType : differenceFrameType);
  // A frame shown at 100 gets the decode time 95. Otherwise no decode time is set here.
  if (hasTimes) ICMEncodedFrameSetDecodeTimeStamp(frame, ICMEncodedFrameGetDisplayTimeStamp(frame) - 5);
  return ICMCompressorSessionEmitEncodedFrame(session, frame, 1, &source);
}

OSErr FrameCodec::emitDownTo(std::size_t count) {
  // Only the first round takes the frame at the end, the others go on from the front.
  bool isLast = reorders;
  while (frames.size() > count) {
    const auto place = isLast ? std::prev(frames.end()) : frames.begin();
    // A reference of its own, as emitting runs callbacks of the test that may change the queue.
    // For the same reason the frame is looked up again below and not erased through place.
    const Owned<ICMCompressorSourceFrameRef> frame = *place;
    isLast = false;
    const OSErr error = emit(frame);
    if (error == memFullErr) return error;  // it stays for the next time
    frames.erase(std::find(frames.begin(), frames.end(), frame));
    // Unlike after a lack of memory, this frame is gone, while those behind it stay queued.
    if (error != noErr) return error;
  }
  return noErr;
}

Component addFrameCodec() {
  // Clears what an earlier test left, including its wishes, so wishes set before this call are
  // lost.
  codec = {};
  return RegisterComponent({{'imco', 'fram', 'test', 0x400, 0}, 1, "Frames", operations, {}});
}

// Made here and not in begin, so that a test can change the options before the session gets them.
Film::Film() { EXPECT_EQ(ICMCompressionSessionOptionsCreate(nullptr, options.out()), noErr); }

// The session keeps the address of this film for its callback, so the film must stay in place
// while the session lives. Times count in 600ths of a second.
OSErr Film::begin(OSType type, std::int32_t width, std::int32_t height) {
  const ICMEncodedFrameOutputRecord output{
      [](Word film, ICMCompressionSessionRef session, OSErr, ICMEncodedFrame frame, void*) -> OSErr {
        auto& self = *film.to<Film*>();
        // Noted before onFrame runs, so a frame that onFrame refuses is in the list too.
        self.frames.push_back(
            {ICMEncodedFrameGetDecodeNumber(frame), ICMEncodedFrameGetDisplayNumber(frame),
             ICMEncodedFrameGetValidTimeFlags(frame), ICMEncodedFrameGetDecodeTimeStamp(frame),
             ICMEncodedFrameGetDecodeDuration(frame), ICMEncodedFrameGetDisplayTimeStamp(frame)});
        return self.onFrame ? self.onFrame(session, frame) : OSErr{noErr};
      },
      this, nullptr};
  return ICMCompressionSessionCreate(nullptr, width, height, type, 600, options, nullptr, &output,
                                     session.out());
}

Owned<VIPixelBufferRef> coloredBuffer(std::int32_t width, std::int32_t height, std::uint32_t color) {
  Owned<VIPixelBufferRef> buffer;
  EXPECT_EQ(VIPixelBufferCreate(nullptr, width, height, 32, nullptr, buffer.out()), noErr);
  // EXPECT does not stop after a failure, and there would be no memory to fill.
  if (!buffer) return buffer;
  // Goes by bytes per row, as rows may end in padding, which is left as it is.
  for (std::int32_t v = 0; v < height; ++v) {
    auto* const row = reinterpret_cast<Big<std::uint32_t>*>(
        static_cast<char*>(VIPixelBufferGetBaseAddress(buffer)) +
        static_cast<std::size_t>(v) * VIPixelBufferGetBytesPerRow(buffer));
    std::fill_n(row, width, color);
  }
  return buffer;
}

OSErr Film::add(TimeValue64 time, TimeValue64 duration, std::uint32_t color,
                ICMCompressionFrameOptionsRef frameOptions) {
  const ICMSourceTrackingCallbackRecord tracking{
      [](Word film, std::uint32_t flags, Word, void*) { film.to<Film*>()->tracked.push_back(flags); }, this};
  // The flags say which times are valid: 1 for the time alone, 3 for time and duration. So a
  // duration of 0 means that it is unknown.
  return ICMCompressionSessionEncodeFrame(session, coloredBuffer(8, 4, color), time, duration,
                                          duration ? 3 : 1, frameOptions, &tracking, time);
}

std::vector<TimeValue64> Film::decodeTimes() const {
  std::vector<TimeValue64> times;
  for (const Frame& frame : frames) times.push_back(frame.decodeTime);
  return times;
}
std::vector<TimeValue64> Film::decodeDurations() const {
  std::vector<TimeValue64> durations;
  for (const Frame& frame : frames) durations.push_back(frame.decodeDuration);
  return durations;
}
// In the order of output, so that reordering shows, as in 3, 1, 2.
std::vector<std::uint32_t> Film::displayNumbers() const {
  std::vector<std::uint32_t> numbers;
  for (const Frame& frame : frames) numbers.push_back(frame.displayNumber);
  return numbers;
}
