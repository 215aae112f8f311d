// Image queues, which are components, and the image that stands for none.
#include "host/mirel/string.h"
#include "kinemo/calls/visual_context.h"
#include "kinemo/visual_contexts.h"

// Opens image queue components and forwards connecting, enqueuing, flushing and tracking callbacks
// to them, with the results narrowed to OSErr. A queue comes out of creation initialised but not
// connected, so a visual context has to be set separately. Null pixel buffers stand apart from
// this: they are made here with a marking attachment, and recognised by it.
KMImageQueue KMImageQueueCreate() {
  OwnedInstance queue(OpenDefaultComponent('kmvu', 'ique'));
  // If opening failed, this test is skipped and release() below hands the caller null as well.
  if (queue && KMVUInitialize(queue) != noErr) return nullptr;
  return queue.release();
}

OSErr KMImageQueueDispose(KMImageQueue queue) { return CloseComponent(queue); }

OSErr KMImageQueueConnect(KMImageQueue queue, KMVisualContext context) {
  return static_cast<OSErr>(KMVUSetOutputVisualContext(queue, context));
}

OSErr KMImageQueueEnqueue(KMImageQueue queue, VIPixelBufferRef image, const TimeRecord* time,
                          std::uint32_t flags) {
  return static_cast<OSErr>(ImageQueueVUEnqueue(queue, image, time, flags));
}

OSErr KMImageQueueFlush(KMImageQueue queue) { return static_cast<OSErr>(ImageQueueVUFlush(queue)); }

OSErr KMImageQueueSetTrackingCallback(KMImageQueue queue, Word procedure, Word refCon) {
  return static_cast<OSErr>(KMVUSetTrackingCallback(queue, procedure, refCon));
}

OSErr KMImageQueueGetTrackingCallback(KMImageQueue queue, Word* procedure, Word* refCon) {
  return static_cast<OSErr>(KMVUGetTrackingCallback(queue, procedure, refCon));
}

namespace {
MRStringRef nullKey() { return MRLiteral("KMNull"); }
}  // namespace

OSErr KMCreateNullPixelBuffer(MRAllocatorRef allocator, VIPixelBufferRef* buffer) {
  const OSErr error = VIPixelBufferCreate(allocator, 1, 1, 32, nullptr, buffer);
  if (error == noErr) {
    // The key doubles as the value, since only the presence of the attachment is looked at.
    VIBufferSetAttachment(*buffer, nullKey(), nullKey(), kVIAttachmentModeShouldNotPropagate);
  }
  return error;
}

bool KMIsNullPixelBuffer(VIPixelBufferRef buffer) {
  // A missing buffer counts as a null one too.
  return !buffer || VIBufferGetAttachment(buffer, nullKey(), nullptr);
}
