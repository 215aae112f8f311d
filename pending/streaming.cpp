/*
 * Accepts the status handler calls without acting on them. No handler is made: creation succeeds
 * with 0, and the other calls ignore the handler they are given. Since no state is kept,
 * notifications may come in any order, and disposing of a handler changes nothing.
 */
#include "streaming/status_handlers.h"

OSErr KMSStatusHNewHandlerWithPres(KMSPresentation, Handle, std::uint32_t, KMSStatusHandler* handler) {
  *handler = 0;
  return 0;
}
OSErr KMSStatusHDisposeHandler(KMSStatusHandler) { return 0; }
OSErr KMSStatusHRemovePresentation(KMSStatusHandler, KMSPresentation) { return 0; }
OSErr KMSStatusHRemovePresDontSetPres(KMSStatusHandler, KMSPresentation) { return 0; }
void KMSStatusHSetEditList(KMSStatusHandler, Handle) {}

OSErr KMSStatusHPrerollNotification(KMSStatusHandler, const std::int64_t*, Fixed, std::uint32_t) { return 0; }
OSErr KMSStatusHPreviewNotification(KMSStatusHandler, const std::int64_t*, Fixed, std::uint32_t) { return 0; }
OSErr KMSStatusHStartNotification(KMSStatusHandler, std::uint32_t) { return 0; }
OSErr KMSStatusHTimeStartNotification(KMSStatusHandler) { return 0; }
OSErr KMSStatusHStopNotification(KMSStatusHandler, std::uint32_t) { return 0; }
OSErr KMSStatusHStreamChangedNotification(KMSStatusHandler) { return 0; }

void KMSStatusHSetCurrentStatus(KMSStatusHandler, std::int32_t, const char*, std::int32_t, const char*) {}
// The record is not written, so a caller has to clear it before the call if it reads it
// afterwards.
void KMSStatusHGetCurrentStatus(KMSStatusHandler, KMSStatusRecord*) {}
void KMSStatusHSetCurrentError(KMSStatusHandler, OSErr, const char*) {}
// The record keeps its contents here too.
void KMSStatusHGetStatusString(KMSStatusRecord*, bool, bool) {}

// The idle parameters stay as the caller set them.
void KMSStatusHIdle(KMSStatusHandler, KMSIdleParams*) {}
// Unlike the calls around them, this and KMSStatusHSetInfo return an error, so a caller can tell
// that no value was delivered or stored.
OSErr KMSStatusHGetInfo(KMSStatusHandler, OSType, void*) { return -5400; }
OSErr KMSStatusHSetInfo(KMSStatusHandler, OSType, const void*) { return -5400; }
OSErr KMSStatusHSetFlags(KMSStatusHandler, std::uint32_t, std::uint32_t) { return 0; }
OSErr KMSStatusHInvalidateRegion(KMSStatusHandler, RgnHandle) { return 0; }

OSErr KMSStatusHSetDimensions(KMSStatusHandler, Fixed, Fixed) { return 0; }
OSErr KMSStatusHSetMatrix(KMSStatusHandler, const MatrixRecord*) { return 0; }
OSErr KMSStatusHSetGWorld(KMSStatusHandler, CGrafPtr, GDHandle) { return 0; }
OSErr KMSStatusHSetVisualContext(KMSStatusHandler, KMVisualContext) { return 0; }
OSErr KMSStatusHSetClip(KMSStatusHandler, RgnHandle) { return 0; }
OSErr KMSStatusHSetGraphicsMode(KMSStatusHandler, std::int16_t, const RGBColor*) { return 0; }
OSErr KMSStatusHSetVolumes(KMSStatusHandler, std::int16_t, std::int16_t) { return 0; }
