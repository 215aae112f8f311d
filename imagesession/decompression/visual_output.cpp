// Sessions whose frames go into a visual context.
#include <utility>

#include "foundation/debug_keys.h"
#include "host/mirel/string.h"
#include "imagesequence/sequence.h"
#include "imagesession/decompression/session.h"
#include "imagesession/numbers.h"
#include "kinemo/calls/standard.h"
#include "kinemo/errors.h"

namespace {

// Frames come so much earlier than they are seen, unless the options say otherwise.
constexpr wide aheadValue = 1;
// A value of 1 at 10 units a second is a tenth of a second.
constexpr TimeScale aheadScale = 10;

bool hasColorSpace(ImageDescriptionHandle description) {
  MRTypeRef space = nullptr;
  // Only the presence of a color space counts, so the reference that comes back is let go at once.
  const bool isThere =
      ICMImageDescriptionGetProperty(description, 'idsc', 'pvcs', sizeof space, &space, nullptr) == noErr;
  MRRelease(space);
  return isThere;
}

// The context converts gammas itself, unless it has warned that it cannot.
Owned<MRDictionaryRef> attributesFor(MRDictionaryRef attributes, ImageDescriptionHandle description) {
  auto wanted = Owned<MRDictionaryRef>::retained(attributes);
  // The gamma level stays in the attributes only if the context has warned and the description has
  // no color space. In the other cases it is removed below.
  if (MRDictionaryGetValue(attributes, MRLiteral("VCShaderWarning")) && !hasColorSpace(description)) {
    return wanted;
  }
  Owned<MRMutableDictionaryRef> copy(MRDictionaryCreateMutableCopy(nullptr, attributes));
  // Without memory for a copy the attributes serve as they are, gamma level included, and the
  // session can still be made.
  if (!copy) return wanted;
  MRDictionaryRemoveValue(copy, kVIImageBufferGammaLevelKey);
  return Owned<MRDictionaryRef>(copy.give());
}

// Developers can let the queue hear of what the decompressor does.
void icmDecompressionDuctConnectImageQueueLoggingToBaseCodec(ICMDecompressionSessionRef session) {
  // The key is read once, at the first call. Changing it later has no effect until the process
  // starts again.
  static const bool traces = [] {
    bool value = false;
    KMDebugKeysGetBoolean_priv("ImageQueueTracing", &value, false, nullptr, usualDebugKeyMode);
    return value;
  }();
  if (!traces || !session->queue) return;
  Word procedure, refCon;
  const auto read = [&](OSType property, Word* value) {
    // A property that cannot be read counts as 0, which for the procedure means that there is
    // nothing to connect.
    if (KMGetComponentProperty(session->queue, 'ique', property, sizeof *value, value, nullptr) != noErr) {
      *value = 0;
    }
  };
  read('bftp', &procedure);
  read('bftr', &refCon);
  if (procedure == 0) return;
  // The procedure and its refCon belong together, so both are handed over. Only the sequence of
  // the current duct gets them.
  ICMSequenceSetInfo(session->duct->sequence, 'ftrp', &procedure, sizeof procedure);
  ICMSequenceSetInfo(session->duct->sequence, 'ftrr', &refCon, sizeof refCon);
}

}  // namespace

OSErr ICMDecompressionSessionCreateForVisualContextWithOptionalConnect(
    MRAllocatorRef allocator, ImageDescriptionHandle description, ICMDecompressionSessionOptionsRef options,
    KMVisualContext context, const ICMDecompressionTrackingCallbackRecord* trackingCallback,
    ICMDecompressionSessionRef* result, bool connects) {
  // Cleared before the other checks, so that the client finds NULL after any failure, even if
  // another argument was bad.
  if (result) *result = nullptr;
  if (!description || !context || !trackingCallback || !result) return paramErr;
  MRTypeRef value = nullptr;
  OSErr error = KMVisualContextGetAttribute(
      context, kKMVisualContextDecompressionSessionPixelBufferAttributesKey, &value);
  if (error != noErr) return error;
  Owned<MRDictionaryRef> attributes;
  // If the context gives no dictionary, the session is created with NULL attributes.
  if (asDictionary(value)) attributes = attributesFor(asDictionary(value), description);
  Owned<ICMDecompressionSessionRef> session;
  error = ICMDecompressionSessionCreate(allocator, description, options, attributes, trackingCallback,
                                        session.out());
  if (error != noErr) return error;
  // The session retains the context, so the client may release its own reference after this call.
  session.get()->context = Owned<KMVisualContext>::retained(context);
  session.get()->duct->context = context;
  session.get()->queue = KMImageQueueCreate();
  session.get()->outputAhead = {aheadValue, aheadScale, nullptr};
  if (connects) {
    // A missing queue is an error only when connecting. Otherwise the session is returned without
    // one, which is why showInContext and ICMDecompressionSessionQueueEmptyFrame check for it.
    if (!session.get()->queue) return paramErr;
    icmDecompressionDuctConnectImageQueueLoggingToBaseCodec(session);
    // isConnected stays false, as it records only what
    // ICMDecompressionSessionSwitchOnVisualContext does. Switching off a session that was
    // connected here does nothing until it has been switched on.
    error = KMImageQueueConnect(session.get()->queue, context);
    if (error != noErr) return error;
  }
  *result = session.give();
  return noErr;
}

OSErr ICMDecompressionSessionCreateForVisualContext(
    MRAllocatorRef allocator, ImageDescriptionHandle description, ICMDecompressionSessionOptionsRef options,
    KMVisualContext context, const ICMDecompressionTrackingCallbackRecord* trackingCallback,
    ICMDecompressionSessionRef* session) {
  return ICMDecompressionSessionCreateForVisualContextWithOptionalConnect(
      allocator, description, options, context, trackingCallback, session, true);
}

OSErr ICMDecompressionSessionCreateForVisualContextWithoutConnecting(
    MRAllocatorRef allocator, ImageDescriptionHandle description, ICMDecompressionSessionOptionsRef options,
    KMVisualContext context, const ICMDecompressionTrackingCallbackRecord* trackingCallback,
    ICMDecompressionSessionRef* session) {
  return ICMDecompressionSessionCreateForVisualContextWithOptionalConnect(
      allocator, description, options, context, trackingCallback, session, false);
}

OSErr ICMDecompressionSessionSwitchOnVisualContext(ICMDecompressionSessionRef session) {
  if (!session) return paramErr;
  // A session without a context, or one already switched on, has nothing to do, and that is
  // success.
  if (!session->context || session->isConnected) return noErr;
  icmDecompressionDuctConnectImageQueueLoggingToBaseCodec(session);
  const OSErr error = KMImageQueueConnect(session->queue, session->context);
  // Follows the result, so that a client can try again after a failed connection.
  session->isConnected = error == noErr;
  return error;
}

OSErr ICMDecompressionSessionSwitchOffVisualContext(ICMDecompressionSessionRef session) {
  if (!session) return paramErr;
  // The flag is cleared before the queue is disconnected. Whatever that returns, a second call
  // does nothing and succeeds.
  if (!std::exchange(session->isConnected, false)) return noErr;
  return KMImageQueueConnect(session->queue, nullptr);
}

OSErr ICMDecompressionSessionQueueEmptyFrame(ICMDecompressionSessionRef session,
                                             const ICMFrameTimeRecord* time) {
  if (!session || !session->context || !session->queue) return paramErr;
  Owned<VIPixelBufferRef> nothing;
  if (const OSErr error = KMCreateNullPixelBuffer(nullptr, nothing.out())) return error;
  // Without a time the queue gets NULL, not this zeroed record, which would otherwise read as time
  // 0.
  const TimeRecord when = time ? TimeRecord{time->value, time->scale, time->base} : TimeRecord{};
  KMImageQueueEnqueue(session->queue, nothing, time ? &when : nullptr, 0);
  return noErr;
}

void showInContext(ICMDecompressionSessionRef session, const SessionFrame& frame, VIPixelBufferRef buffer) {
  if (!session->context || !session->queue) return;
  // The movie's time says nothing of a frame that is late.
  if (frame.isDue) VIBufferRemoveAttachment(buffer, kVIBufferMovieTimeKey);
  const ICMFrameTimeRecord& time = frame.time;
  // The queue gets a time only if the frame reports one, the time has a base and the frame is not
  // shown by hand. A frame at 100/600 without a base is queued with no time.
  const bool hasTime = frame.reportsTime && time.base && !(time.flags & frameIsShownByHand);
  const TimeRecord when{time.value, time.scale, time.base};
  // Being due does not depend on having a time: a late frame can carry both its time and the flag.
  KMImageQueueEnqueue(session->queue, buffer, hasTime ? &when : nullptr,
                      frame.isDue ? std::uint32_t{imageIsDue} : 0);
}
