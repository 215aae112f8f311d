// The way of a frame from the compressor to the client.
#include <algorithm>
#include <span>
#include <utility>

#include "imagesession/compression/frames.h"
#include "kinemo/calls/image_codec.h"
#include "kinemo/errors.h"

namespace {

using Sources = std::span<ICMCompressorSourceFrameRef const>;

bool areOf(const Encoder& encoder, Sources frames) {
  return std::all_of(frames.begin(), frames.end(), [&](ICMCompressorSourceFrameRef frame) {
    return frame && frame->encoder.get() == &encoder;
  });
}

// The frame has come out, or never will. The caller releases the answer without the lock.
Owned<ICMCompressorSourceFrameRef> takeOut(Encoder& encoder, ICMCompressorSourceFrameRef frame)
    REQUIRES(encoder.lock) {
  frame->isDone = true;
  const auto place = std::find_if(encoder.pending.begin(), encoder.pending.end(),
                                  [&](const auto& each) { return each.get() == frame; });
  if (place == encoder.pending.end()) return {};
  Owned<ICMCompressorSourceFrameRef> taken = std::move(*place);
  encoder.pending.erase(place);
  return taken;
}

void number(Encoder& encoder, ICMEncodedFrame frame) {
  constexpr std::uint32_t needsOthers = 1;
  const std::int32_t keyFrameRate = encoder.values().keyFrameRate;
  const Lock lock(encoder.lock);
  frame->decodeNumber = encoder.nextDecodeNumber++;
  encoder.framesSinceKey = frame->sampleFlags & needsOthers ? encoder.framesSinceKey + 1 : 0;
  if (keyFrameRate != 0 && encoder.framesSinceKey > keyFrameRate) encoder.forcesKeyFrame = true;
}

// Gives the frame the decode times that its compressor left open. False: the next frame will tell how long it
// lasts.
bool giveTimes(Encoder& encoder, ICMEncodedFrame frame) REQUIRES(encoder.lock) {
  const CompressionValues& values = encoder.values();
  const bool hasTime = frame->validTimeFlags & decodeTimeIsValid;
  const bool hasDuration = frame->validTimeFlags & decodeDurationIsValid;
  bool isReady = true;
  if (hasTime) {
    isReady = hasDuration || !values.needsDurations;
  } else if (hasDuration || encoder.times.empty()) {
    ICMEncodedFrameSetDecodeTimeStamp(frame, encoder.nextDecodeTimeStamp);
    isReady = hasDuration || !values.needsDurations;
  } else {
    const TimePair& oldest = encoder.times.front();
    const TimeValue64 end = oldest.displayTimeStamp + oldest.displayDuration + oldest.bonus;
    const TimeValue64 start =
        std::exchange(encoder.timeWithoutFrame, std::nullopt).value_or(oldest.displayTimeStamp);
    ICMEncodedFrameSetDecodeTimeStamp(frame, start);
    // The next frame may correct it.
    ICMEncodedFrameSetDecodeDuration(frame, end - start);
    isReady = !values.changesFrameTimes;
  }
  encoder.nextDecodeTimeStamp = frame->decodeTimeStamp + frame->decodeDuration;
  if (!encoder.times.empty()) encoder.times.erase(encoder.times.begin());
  return isReady;
}

// The frame before lasts longer then, also when it has come out already and only waits for its duration. When
// the client has that one, the next frame is decoded earlier, and not shown earlier: the film stays as long
// as it was. When a frame that came out early has taken the frame's own times, those behind the oldest go, so
// that there is one pair for each frame that is still to come.
void dropTimes(Encoder& encoder, std::uint32_t displayNumber) REQUIRES(encoder.lock) {
  std::vector<TimePair>& times = encoder.times;
  auto pair = std::find_if(times.begin(), times.end(),
                           [&](const TimePair& each) { return each.displayNumber == displayNumber; });
  if (pair == times.end()) pair = times.begin() + (times.size() > 1 ? 1 : 0);
  if (pair == times.end()) return;
  const TimeValue64 duration = pair->displayDuration + pair->bonus;
  if (pair != times.begin()) {
    std::prev(pair)->bonus += duration;
  } else if (const ICMEncodedFrame held = encoder.heldFrame) {
    ICMEncodedFrameSetDecodeDuration(held, held->decodeDuration + duration);
    encoder.nextDecodeTimeStamp += duration;
  } else if (encoder.nextDecodeNumber > 1 && !encoder.timeWithoutFrame) {
    encoder.timeWithoutFrame = pair->displayTimeStamp;
  }
  times.erase(pair);
}

void tellSources(Encoder& encoder, ICMEncodedFrame frame, Sources sources) {
  const ICMCompressorSourceFrameRef first = *std::min_element(
      sources.begin(), sources.end(),
      [](const auto& one, const auto& other) { return one->displayNumber < other->displayNumber; });
  for (const ICMCompressorSourceFrameRef source : sources) {
    std::uint32_t flags = sourceFrameWasEncoded;
    if (sources.size() > 1) flags |= sourceFrameWasMerged;
    if (frame->displayTimeStamp != source->displayTimeStamp) flags |= sourceFrameWasMoved;
    if (encoder.listeningSession()) source->tell(flags);
    Lock lock(encoder.lock);
    // The frame stands for all of them, and lasts as long.
    if (source != first && !source->isDone) dropTimes(encoder, source->displayNumber);
    const auto taken = takeOut(encoder, source);
    lock.unlock();
  }
}

// The duration follows from the next decode time, which is always a later one. What is shown next can have come out long
// ago: then the frame lasts as long as it is shown.
OSErr deliverHeld(Encoder& encoder, ICMEncodedFrame held, std::optional<TimeValue64> nextDecodeTimeStamp) {
  if (nextDecodeTimeStamp && *nextDecodeTimeStamp > held->decodeTimeStamp) {
    ICMEncodedFrameSetDecodeDuration(held, *nextDecodeTimeStamp - held->decodeTimeStamp);
  } else if (!(held->validTimeFlags & decodeDurationIsValid) && held->displayDuration > 0) {
    ICMEncodedFrameSetDecodeDuration(held, held->displayDuration);
  }
  return deliver(encoder, held);
}

OSErr completeSource(Encoder& encoder, ICMCompressorSourceFrameRef frame) {
  const OSErr error = static_cast<OSErr>(ImageCodecCompleteFrame(encoder.codec(), frame, 0));
  if (error != noErr) return error;
  const Lock lock(encoder.lock);
  return frame->isDone ? OSErr{noErr} : codecCannotDoIt;
}

bool isDue(const SourceFrameState& frame, const FramesDue& due) {
  if (!frame.isWithCompressor) return false;
  const bool hasTime = frame.validTimeFlags & displayTimeIsValid;
  return due.areAll || (due.displayNumber && frame.displayNumber <= *due.displayNumber) ||
         (due.displayTimeStamp && hasTime && frame.displayTimeStamp <= *due.displayTimeStamp);
}

Owned<ICMCompressorSourceFrameRef> firstDue(Encoder& encoder, const FramesDue& due) {
  const Lock lock(encoder.lock);
  const auto first = std::find_if(encoder.pending.begin(), encoder.pending.end(),
                                  [&](const auto& frame) { return isDue(*frame.get(), due); });
  return first == encoder.pending.end() ? Owned<ICMCompressorSourceFrameRef>() : *first;
}

// What is held back and due leaves its place.
template <typename Frame>
Owned<Frame> takeHeld(Encoder& encoder, Owned<Frame>* place, bool takesAll, TimeValue64 until) {
  const Lock lock(encoder.lock);
  const bool isDue = *place && (takesAll || (until != 0 && (*place).get()->displayTimeStamp <= until));
  return isDue ? std::exchange(*place, Owned<Frame>()) : Owned<Frame>();
}

}  // namespace

bool canTakeTimeOf(Encoder& encoder, std::uint32_t displayNumber) {
  const Lock lock(encoder.lock);
  return encoder.heldFrame ||
         (!encoder.times.empty() && encoder.times.front().displayNumber != displayNumber);
}

OSErr deliver(Encoder& encoder, ICMEncodedFrame frame) {
  const Owned<ICMCompressionSessionRef> session = encoder.listeningSession();
  if (!session || !encoder.output.procedure) return noErr;
  return encoder.output.procedure(encoder.output.refCon, session, noErr, frame, nullptr);
}

OSErr ICMCompressorSessionEmitEncodedFrame(ICMCompressorSessionRef session, ICMEncodedFrame frame,
                                           std::int32_t sourceCount,
                                           ICMCompressorSourceFrameRef const* sourceFrames) {
  if (!session || !frame || !sourceFrames || sourceCount < 1) return paramErr;
  auto& encoder = static_cast<Encoder&>(*session);
  const Sources sources(sourceFrames, static_cast<std::size_t>(sourceCount));
  if (!areOf(encoder, sources)) return paramErr;
  const Kept hold(encoder);
  const CallFromCompressor call;
  number(encoder, frame);
  tellSources(encoder, frame, sources);
  Owned<ICMEncodedFrame> before;
  bool isReady;
  {
    const Lock lock(encoder.lock);
    isReady = giveTimes(encoder, frame);
    before = std::exchange(encoder.heldFrame,
                           isReady ? Owned<ICMEncodedFrame>() : Owned<ICMEncodedFrame>::retained(frame));
  }
  const OSErr error = before ? deliverHeld(encoder, before, frame->decodeTimeStamp) : OSErr{noErr};
  if (!isReady) return error;
  const OSErr own = deliver(encoder, frame);
  return error != noErr ? error : own;
}

OSErr ICMCompressorSessionDropFrame(ICMCompressorSessionRef session, ICMCompressorSourceFrameRef source) {
  if (!session || !source) return paramErr;
  auto& encoder = static_cast<Encoder&>(*session);
  if (!areOf(encoder, {&source, 1})) return paramErr;
  const Kept hold(encoder);
  const CallFromCompressor call;
  source->tell(sourceFrameWasDropped);
  Owned<ICMCompressorSourceFrameRef> taken;
  const Lock lock(encoder.lock);
  if (source->isDone) return noErr;
  taken = takeOut(encoder, source);
  dropTimes(encoder, source->displayNumber);
  return noErr;
}

OSErr icmCompressionSessionCompleteFramesUpToDisplayNumberAndDisplayTimeStamp(Encoder& encoder,
                                                                              const FramesDue& due) {
  // The compressor may bring out several at once.
  while (const auto frame = firstDue(encoder, due)) {
    if (const OSErr error = completeSource(encoder, frame)) return error;
  }
  return noErr;
}

OSErr completeFrames(Encoder& encoder, bool completesAll, TimeValue64 until,
                     TimeValue64 nextDisplayTimeStamp) {
  OSErr first = noErr;
  const auto note = [&](OSErr error) {
    if (first == noErr) first = error;
  };
  if (const auto source = takeHeld(encoder, &encoder.heldSource, completesAll, until)) {
    // Without the next time it lasts as long as the one before: a client could not add it without a duration.
    Lock lock(encoder.lock);
    source.get()->displayDuration = nextDisplayTimeStamp != 0
                                        ? nextDisplayTimeStamp - source.get()->displayTimeStamp
                                        : encoder.lastDuration;
    source.get()->validTimeFlags |= displayDurationIsValid;
    lock.unlock();
    note(icmCompressionSessionEncodeSourceFrame(encoder, source));
  }
  if (encoder.isFrameBased) {
    const OSErr error = icmCompressionSessionCompleteFramesUpToDisplayNumberAndDisplayTimeStamp(
        encoder, {.areAll = completesAll, .displayTimeStamp = until});
    note(error);
    if (error != noErr) return first;
  }
  if (const auto frame = takeHeld(encoder, &encoder.heldFrame, completesAll, until)) {
    note(deliverHeld(encoder, frame,
                     nextDisplayTimeStamp != 0 ? std::optional(nextDisplayTimeStamp) : std::nullopt));
  }
  return first;
}

OSErr ICMCompressionSessionCompleteFrames(ICMCompressionSessionRef session, bool completesAll,
                                          TimeValue64 completeUntil, TimeValue64 nextDisplayTimeStamp) {
  if (!session) return paramErr;
  const auto held = Owned<ICMCompressionSessionRef>::retained(session);
  return completeFrames(*session->encoder.get(), completesAll, completeUntil, nextDisplayTimeStamp);
}
