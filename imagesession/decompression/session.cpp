/*
 * Creates decompression sessions, switches them between ducts and flushes them. A session owns its
 * ducts in a list, and `duct` merely points to the current one. When a new image description
 * arrives, the current duct is asked to take it, then the others, and only then is a new duct
 * added. A new duct takes over the clock of the current one before it joins the list, and a duct
 * that is left behind gives up its pools but keeps its sequence.
 */
#include "imagesession/decompression/session.h"

#include <new>
#include <utility>

#include "host/errors.h"
#include "host/fixed.h"
#include "host/mirel/string.h"
#include "imagecodec/image_descriptions.h"
#include "imagesequence/sequence.h"
#include "imagesequence/trace.h"
#include "imagesession/extended_frame_options.h"
#include "imagesession/numbers.h"
#include "kinemo/errors.h"
#include "movie/handles.h"

namespace {

MRStringRef describeSession(MRTypeRef object) {
  const auto& session = *static_cast<const ICMDecompressionSession*>(object);
  return MRStringCreateWithFormat(
      nullptr, nullptr,
      MRLiteral("<ICMDecompressionSession %p [%p]>{decompressionOptions:%p, "
                "destinationPixelBufferAttributes:%p, visualContext:%p, trackingCallback:{%p,%p}}"),
      object, static_cast<const void*>(MRGetAllocator(object)),
      static_cast<const void*>(session.options.get()),
      static_cast<const void*>(session.wantedAttributes.get()),
      static_cast<const void*>(session.context.get()),
      reinterpret_cast<const void*>(session.tracking.procedure), session.tracking.refCon);
}

constexpr MRRuntimeClass sessionClass{
    .name = "ICMDecompressionSession",
    .init =
        [](void* object) {
          // The fields get their defaults here. A null `duct` tells the code that adds ducts that
          // there is no clock to take over yet.
          new (static_cast<DecompressionSessionState*>(static_cast<ICMDecompressionSession*>(object)))
              DecompressionSessionState;
        },
    .finalize =
        [](void* object) {
          auto* const session = static_cast<ICMDecompressionSession*>(object);
          // This comes first because ending the sequences below can still lead to reports.
          forgetSessionInReports(session);
          // Frames may still be reported while their sequence ends.
          for (auto& duct : session->ducts) duct.reset();
          // The ducts are gone by now, but the state around them is still whole, as it is
          // destroyed last.
          if (session->queue) KMImageQueueDispose(session->queue);
          std::destroy_at(static_cast<DecompressionSessionState*>(session));
          trace(TraceEvent::disposed, session);
        },
    .copyFormattingDescription =
        [](MRTypeRef, MRDictionaryRef) { return MRRetain(MRLiteral("[ICMDecompressionSession]")); },
    .copyDebugDescription = describeSession};

// Sizes and gammas of 0 or less say nothing.
Owned<MRDictionaryRef> withoutNonsense(MRDictionaryRef attributes) {
  // Good attributes are shared and not copied. With a width of 0 and a height of 480, the result
  // is a copy that lacks the width and keeps the height.
  auto sound = Owned<MRDictionaryRef>::retained(attributes);
  for (const MRStringRef key :
       {kVIPixelBufferWidthKey, kVIPixelBufferHeightKey, kVIImageBufferGammaLevelKey}) {
    const MRNumberRef number = numberIn(attributes, key);
    if (!number || realNumber(number) > 0) continue;
    Owned<MRMutableDictionaryRef> copy(MRDictionaryCreateMutableCopy(nullptr, sound));
    // An empty result for attributes that were given means that memory ran out. The caller tells
    // this apart from having been given none.
    if (!copy) return {};
    MRDictionaryRemoveValue(copy, key);
    sound = Owned<MRDictionaryRef>(copy.give());
  }
  return sound;
}

// The client has set the clock for the whole session, whatever the frames are.
OSErr takeClockOver(ICMSequence from, ICMSequence to) {
  // These are just starting values, which the old sequence overwrites. The first error ends the
  // transfer, and the caller then drops the new duct.
  wide value = 0;
  TimeScale scale = 1;
  Fixed direction = fixedOne;
  OSErr error = GetDSequenceNonScheduledDisplayTime(from, &value, &scale);
  if (error == noErr) error = GetDSequenceNonScheduledDisplayDirection(from, &direction);
  if (error == noErr) error = SetDSequenceNonScheduledDisplayDirection(to, direction);
  if (error == noErr) error = SetDSequenceNonScheduledDisplayTime(to, value, scale, 0);
  // An old sequence without a time base leaves the new one as it was created.
  if (error == noErr && from->timeBase) error = CDSequenceSetTimeBase(to, from->timeBase);
  return error;
}

// Appends a duct without making it current. If anything fails, the list and the current duct stay
// as they were.
OSErr addDuct(ICMDecompressionSessionRef session, ImageDescriptionHandle description) {
  // Making the duct and growing the list can both throw, and callers expect an error code.
  return withoutExceptions([&]() -> OSErr {
    std::unique_ptr<DecompressionDuct> duct;
    OSErr error = icmDecompressionDuctCreate(session, description, &duct);
    if (error == noErr && session->duct) error = takeClockOver(session->duct->sequence, duct->sequence);
    if (error != noErr) return error;
    // Growing the list moves only the pointers. The ducts stay where they are, so `session->duct`
    // remains valid.
    session->ducts.push_back(std::move(duct));
    trace(TraceEvent::linked, session, session->ducts.back()->sequence);
    return noErr;
  });
}

// The one that is left behind makes new pools when it is needed again.
void makeCurrent(ICMDecompressionSessionRef session, DecompressionDuct* duct) {
  // Callers pass a duct other than the current one, which would otherwise lose the pools it is
  // still using.
  if (session->duct) session->duct->releasePools();
  session->duct = duct;
}

}  // namespace

MRTypeID ICMDecompressionSessionGetTypeID() {
  static const MRTypeID type = MRRuntimeRegisterClass(&sessionClass);
  return type;
}
ICMDecompressionSessionRef ICMDecompressionSessionRetain(ICMDecompressionSessionRef session) {
  return MRRetain(session);
}
void ICMDecompressionSessionRelease(ICMDecompressionSessionRef session) { MRRelease(session); }

OSErr ICMDecompressionSessionCreate(MRAllocatorRef allocator, ImageDescriptionHandle description,
                                    ICMDecompressionSessionOptionsRef options,
                                    MRDictionaryRef destinationAttributes,
                                    const ICMDecompressionTrackingCallbackRecord* trackingCallback,
                                    ICMDecompressionSessionRef* result) {
  // Cleared before the arguments are checked, so that a failed call leaves null behind.
  if (result) *result = nullptr;
  if (!isImageDescription(description) || !trackingCallback || !result) return paramErr;
  // Until the end this owns the session, and each early return releases it along with what it
  // holds.
  Owned<ICMDecompressionSessionRef> session(
      createInstance<ICMDecompressionSession>(allocator, ICMDecompressionSessionGetTypeID()));
  if (!session) return memFullErr;
  session.get()->options = Owned<ICMDecompressionSessionOptionsRef>::retained(options);
  session.get()->wantedAttributes = withoutNonsense(destinationAttributes);
  if (destinationAttributes && !session.get()->wantedAttributes) return memFullErr;
  session.get()->tracking = *trackingCallback;
  trace(TraceEvent::created, session.get());
  // The duct reads the options and the wanted attributes from the session, so both have to be set
  // before this.
  if (const OSErr error = addDuct(session, description)) return error;
  session.get()->duct = session.get()->ducts.front().get();
  *result = session.give();
  return noErr;
}

// The session must have a current duct. If the sequence gives no decompressor, or one without
// extended frame options, the result is null.
ComponentInstance decompressorWithFrameOptions(ICMDecompressionSessionRef session) {
  ComponentInstance decompressor = nullptr;
  ICMSequenceGetInfo(session->duct->sequence, 'codc', &decompressor);
  return decompressor && hasExtendedFrameOptions(decompressor) ? decompressor : nullptr;
}

// Afterwards the current duct accepts the description, or an error is returned and the current
// duct is still the same.
OSErr changeDescription(ICMDecompressionSessionRef session, ImageDescriptionHandle description) {
  const OSErr error = ReplaceDSequenceImageDescription(session->duct->sequence, description);
  // A session limited to one duct reports the refusal of its sequence to the caller.
  if (error == noErr || !session->mayHaveSeveralDucts) return error;
  // Frames that are dropped meanwhile may bring new ones.
  for (std::size_t i = 0; i < session->ducts.size(); ++i) {
    // A pointer to the duct stays good even if the list grows during the calls below, which a
    // reference to the list's element would not.
    DecompressionDuct* const duct = session->ducts[i].get();
    if (duct == session->duct) continue;
    const auto own = reinterpret_cast<Handle>(duct->sequence->description);
    // A duct also fits when its sequence refuses the replacement but already has an equal
    // description.
    if (ReplaceDSequenceImageDescription(duct->sequence, description) == noErr ||
        EqualHandles_priv(own, reinterpret_cast<Handle>(description))) {
      makeCurrent(session, duct);
      return noErr;
    }
  }
  if (const OSErr failure = addDuct(session, description)) return failure;
  // The new duct is the last in the list. Switching waits until it exists, so a failure keeps the
  // old duct and its pools in use.
  makeCurrent(session, session->ducts.back().get());
  return noErr;
}

OSErr ICMDecompressionSessionFlush(ICMDecompressionSessionRef session) {
  if (!session) return paramErr;
  // Clients may let go of the session when they hear of the frames.
  const auto hold = Owned<ICMDecompressionSessionRef>::retained(session);
  // Ducts that are not current may still hold frames, so they are flushed too. The size is read
  // again in each round and takes in ducts that are added meanwhile.
  for (std::size_t i = 0; i < session->ducts.size(); ++i) CDSequenceFlush(session->ducts[i]->sequence);
  // The queue's turn comes when every sequence has been flushed. Not every session has one.
  if (session->queue) KMImageQueueFlush(session->queue);
  return noErr;
}
