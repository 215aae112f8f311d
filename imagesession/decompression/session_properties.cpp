// The properties of decompression sessions.
#include "host/grevel/errors.h"
#include "imagesequence/sequence.h"
#include "imagesession/buffer_attributes.h"
#include "imagesession/decompression/session.h"
#include "imagesession/properties.h"
#include "kinemo/calls/standard.h"

namespace {

using Session = ICMDecompressionSessionRef;
using Row = PropertyRow<Session>;
using Read = ReadOf<Session>;
using Write = WriteOf<Session>;

// Stops at the first error: ducts before it keep the change and those after it never get it. The
// index stays valid when the vector grows, where an iterator would not, and since the size is read
// anew each turn, a duct added meanwhile is visited too.
template <typename Call>
OSErr forEachDuct(ICMDecompressionSessionRef session, Call call) {
  // A frame that is reported meanwhile may bring new ones.
  for (std::size_t i = 0; i < session->ducts.size(); ++i) {
    if (const OSErr error = call(session->ducts[i]->sequence)) return error;
  }
  return noErr;
}

// Passes the client's property code on to the sequence of the current duct, so the sequence must
// know it by the same code. Value has to match the size in the table row, such as one byte for
// 'dndf'. The session must have a current duct.
template <typename Value>
OSErr getFromSequence(const Read& read) {
  Value value{};
  const OSErr error = ICMSequenceGetInfo(read.owner->duct->sequence, read.property, &value);
  return error == noErr ? read.answer(value) : error;
}

OSErr getWithoutScheduling(const Read& read) { return read.answer(read.owner->decodesWithoutScheduling); }
OSErr setWithoutScheduling(const Write& write) {
  write.owner->decodesWithoutScheduling = write.isTrue();
  return noErr;
}

OSErr getSeveralDucts(const Read& read) { return read.answer(read.owner->mayHaveSeveralDucts); }
OSErr setSeveralDucts(const Write& write) {
  constexpr OSErr hasSeveralDucts = -9077;
  // Turning this off is refused while several ducts exist. With two ducts, writing false returns
  // -9077 and the setting stays true; with one it is accepted.
  if (!write.isTrue() && write.owner->ducts.size() > 1) return hasSeveralDucts;
  write.owner->mayHaveSeveralDucts = write.isTrue();
  return noErr;
}

OSErr setDescription(const Write& write) {
  const auto description = write.as<ImageDescriptionHandle>();
  // NULL is turned away here, before changeDescription gets to see it.
  return description ? changeDescription(write.owner, description) : OSErr{paramErr};
}

// Only a session with a visual context has a queue.
OSErr informOfTracking(Session session, OSType, PropertyInfo* info) {
  // Flags of 0 mark the property as neither readable nor writable, while its type and size stay
  // known. getTracking uses the queue without a check and counts on this.
  if (!session->queue) info->flags = 0;
  return noErr;
}
OSErr getTracking(const Read& read) {
  ICMImageQueueTracking tracking;
  const OSErr error =
      KMImageQueueGetTrackingCallback(read.owner->queue, &tracking.procedure, &tracking.refCon);
  return error == noErr ? read.answer(tracking) : error;
}
OSErr setTracking(const Write& write) {
  const auto tracking = write.as<ICMImageQueueTracking>();
  // Needs no check of the queue, because findForSetting hides this row from sessions without one.
  return KMImageQueueSetTrackingCallback(write.owner->queue, tracking.procedure, tracking.refCon);
}

OSErr getDirection(const Read& read) {
  Fixed rate = 0;
  // Asks the current duct alone, although the setter goes through all of them.
  const OSErr error = GetDSequenceNonScheduledDisplayDirection(read.owner->duct->sequence, &rate);
  return error == noErr ? read.answer(rate) : error;
}
OSErr setDirection(const Write& write) {
  // Takes the public call, so that both ways of setting the direction hold the session and reach
  // every duct.
  return ICMDecompressionSessionSetNonScheduledDisplayDirection(write.owner, write.as<Fixed>());
}

OSErr getTime(const Read& read) {
  ICMNonScheduledDisplayTime time{};
  // Only value and scale come back. A client that set the time with flags therefore reads them as
  // 0.
  const OSErr error =
      GetDSequenceNonScheduledDisplayTime(read.owner->duct->sequence, &time.value, &time.scale);
  return error == noErr ? read.answer(time) : error;
}
OSErr setTime(const Write& write) {
  const auto time = write.as<ICMNonScheduledDisplayTime>();
  return ICMDecompressionSessionSetNonScheduledDisplayTime(write.owner, time.value, time.scale, time.flags);
}

// True when the duct has no output pool, which is also when getPool answers with the duct's plain
// pool.
OSErr getIsPoolOurs(const Read& read) { return read.answer(read.owner->duct->outputPool == nullptr); }
OSErr getPool(const Read& read) {
  const DecompressionDuct& duct = *read.owner->duct;
  return read.answer(VIPixelBufferPoolRef{duct.outputPool ? duct.outputPool : duct.pool});
}
// Frames that are not compressed need no pool of their own.
OSErr getUncompressedPool(const Read& read) {
  // For uncompressed frames the codec field holds a pixel format, so it can be tested as one.
  const OSType codec = (*read.owner->duct->sequence->description)->codec;
  if (icmAndVistrelBothKnowPixelFormat(codec)) return read.answer(VIPixelBufferPoolRef{});
  // The client finds NULL for compressed frames as well; only the result tells the two cases
  // apart.
  read.put(VIPixelBufferPoolRef{});
  return depthErr;
}

OSErr getRateChange(const Read& read) { return read.answer(read.owner->rtch); }
OSErr setRateChange(const Write& write) {
  const auto changed = write.as<Fixed>();
  const bool isOn = changed != 0;
  // The queue hears only of a change between zero and nonzero. Going from 0 to 0x10000 sends true,
  // from 0x10000 to 0x20000 sends nothing, and back to 0 sends false. The test needs the old rate,
  // so the new one is stored afterwards.
  if (write.owner->queue && isOn != (write.owner->rtch != 0)) {
    KMSetComponentProperty(write.owner->queue, 'ique', 'timo', sizeof isOn, &isOn);
  }
  write.owner->rtch = changed;
  return noErr;
}

OSErr setTimeBase(const Write& write) {
  return forEachDuct(write.owner, [&](ICMSequence sequence) {
    return CDSequenceSetTimeBase(sequence, write.as<TimeBase>());
  });
}

// In the table below flags and functions must agree: a row that is only writable has no getter,
// and one that is only readable has no setter. The size in a row must also match the type that its
// functions read or write.
constexpr std::uint32_t writeOnly = propertyIsWritable, poolSize = sizeof(VIPixelBufferPoolRef);
// clang-format off
constexpr Row sessionRows[] = {
    {'icds', 'codc', {'cnst', sizeof(ComponentInstance), readOnly}, getFromSequence<ComponentInstance>, nullptr},
    {'icds', 'cwer', {'bool', 1, readWrite}, getWithoutScheduling, setWithoutScheduling},
    {'icds', 'dndf', {'bool', 1, readOnly}, getFromSequence<std::uint8_t>, nullptr},
    {'icds', 'duct', {'bool', 1, readWrite}, getSeveralDucts, setSeveralDucts},
    {'icds', 'ffid', {'bool', 1, readOnly}, getFromSequence<std::uint8_t>, nullptr},
    {'icds', 'idsc', {'imds', sizeof(ImageDescriptionHandle), writeOnly}, nullptr, setDescription},
    {'icds', 'iqtk', {'iqtc', sizeof(ICMImageQueueTracking), readWrite}, getTracking, setTracking, false, false, informOfTracking},
    {'icds', 'nsdu', {'fixd', sizeof(Fixed), readWrite}, getDirection, setDirection},
    {'icds', 'nsti', {'nsdt', sizeof(ICMNonScheduledDisplayTime), readWrite}, getTime, setTime},
    {'icds', 'plsh', {'bool', 1, readOnly}, getIsPoolOurs, nullptr},
    {'icds', 'pool', {'vipp', poolSize, readOnly | propertyIsObject}, getPool, nullptr},
    {'icds', 'rtch', {'fixd', sizeof(Fixed), readWrite}, getRateChange, setRateChange},
    {'icds', 'timb', {'timb', sizeof(TimeBase), writeOnly}, nullptr, setTimeBase},
    {'icds', 'unco', {'vipp', poolSize, readOnly | propertyIsObject}, getUncompressedPool, nullptr},
};
// clang-format on

const Row* findSessionProperty(OSType propertyClass, OSType property) {
  return findProperty<Session>({sessionRows}, propertyClass, property);
}

// For a client that sets properties the codec is none, nor is the tracking where there is no queue.
const Row* findForSetting(Session session, OSType propertyClass, OSType property) {
  // Without a row, setting these is answered like setting an unknown property. Reading does not
  // come through here, so 'codc' can still be read.
  const bool isHidden = property == 'codc' || (property == 'iqtk' && !session->queue);
  return isHidden ? nullptr : findSessionProperty(propertyClass, property);
}

// What cannot be read is not there, whatever the size.
constexpr PropertyRules ofReading{
    .notReadable = noSuchProperty, .wrongSize = badPropertySize, .accessComesFirst = true};

}  // namespace

OSErr ICMDecompressionSessionGetPropertyInfo(ICMDecompressionSessionRef session, OSType propertyClass,
                                             OSType id, OSType* type, std::uint32_t* size,
                                             std::uint32_t* flags) {
  if (!session) return paramErr;
  return getPropertyInfo(findSessionProperty(propertyClass, id), session, id, type, size, flags);
}

OSErr ICMDecompressionSessionGetProperty(ICMDecompressionSessionRef session, OSType propertyClass, OSType id,
                                         std::uint32_t size, void* value, std::uint32_t* sizeUsed) {
  if (!session || !value) return paramErr;
  return getProperty(findSessionProperty(propertyClass, id),
                     {session, propertyClass, id, size, value, sizeUsed}, ofReading);
}

OSErr ICMDecompressionSessionSetProperty(ICMDecompressionSessionRef session, OSType propertyClass, OSType id,
                                         std::uint32_t size, const void* value) {
  if (!session || !value) return paramErr;
  // Frames may be dropped, and the client may let go of the session when it hears of them.
  const auto hold = Owned<ICMDecompressionSessionRef>::retained(session);
  return setProperty(findForSetting(session, propertyClass, id), {session, propertyClass, id, size, value},
                     tellNobody, ofSessions);
}

OSErr ICMDecompressionSessionSetNonScheduledDisplayTime(ICMDecompressionSessionRef session,
                                                        std::int64_t value, TimeScale scale,
                                                        std::uint32_t flags) {
  if (!session) return paramErr;
  // A sequence may report frames during the call, and the client may then release the session. The
  // hold keeps the list of ducts alive until the loop has looked at its size for the last time.
  const auto hold = Owned<ICMDecompressionSessionRef>::retained(session);
  return forEachDuct(session, [&](ICMSequence sequence) {
    return SetDSequenceNonScheduledDisplayTime(sequence, value, scale, flags);
  });
}

OSErr ICMDecompressionSessionSetNonScheduledDisplayDirection(ICMDecompressionSessionRef session, Fixed rate) {
  if (!session) return paramErr;
  // Taken here too because clients can call this directly. When the call comes from setDirection
  // the session is already held, and the second reference does no harm.
  const auto hold = Owned<ICMDecompressionSessionRef>::retained(session);
  return forEachDuct(session, [&](ICMSequence sequence) {
    return SetDSequenceNonScheduledDisplayDirection(sequence, rate);
  });
}
