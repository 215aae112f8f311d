// What a presentation tells its status handler. 0 stands for none; the calls do nothing then.
#pragma once

#include "kinemo/conductors.h"

extern "C" {

// The new handler comes back through the last parameter and the OSErr tells only how the call
// went, so look at the error before using what was stored.
OSErr KMSStatusHNewHandlerWithPres(KMSPresentation presentation, Handle editList, std::uint32_t flags,
                                   KMSStatusHandler* handler);
OSErr KMSStatusHDisposeHandler(KMSStatusHandler handler);
OSErr KMSStatusHRemovePresentation(KMSStatusHandler handler, KMSPresentation presentation);
// The same without a word to the presentation.
OSErr KMSStatusHRemovePresDontSetPres(KMSStatusHandler handler, KMSPresentation presentation);
void KMSStatusHSetEditList(KMSStatusHandler handler, Handle editList);

// The rate is 16.16 fixed point: 0x00010000 is 1.0 and 0x00008000 is 0.5. The time goes in as a
// pointer to a 64-bit value.
OSErr KMSStatusHPrerollNotification(KMSStatusHandler handler, const std::int64_t* time, Fixed rate,
                                    std::uint32_t flags);
OSErr KMSStatusHPreviewNotification(KMSStatusHandler handler, const std::int64_t* time, Fixed rate,
                                    std::uint32_t flags);
OSErr KMSStatusHStartNotification(KMSStatusHandler handler, std::uint32_t flags);
OSErr KMSStatusHTimeStartNotification(KMSStatusHandler handler);
OSErr KMSStatusHStopNotification(KMSStatusHandler handler, std::uint32_t flags);
OSErr KMSStatusHStreamChangedNotification(KMSStatusHandler handler);

// NULL for a text stands for the usual one.
void KMSStatusHSetCurrentStatus(KMSStatusHandler handler, std::int32_t status, const char* text,
                                std::int32_t detail, const char* detailText);
// Has no result to look at, and for handler 0 the record stays as it was, so clear it beforehand
// if it may be read afterwards.
void KMSStatusHGetCurrentStatus(KMSStatusHandler handler, KMSStatusRecord* status);
void KMSStatusHSetCurrentError(KMSStatusHandler handler, OSErr error, const char* text);
// Writes the usual texts where the record points, which takes up to 64 bytes each.
void KMSStatusHGetStatusString(KMSStatusRecord* status, bool fillsText, bool fillsDetail);

void KMSStatusHIdle(KMSStatusHandler handler, KMSIdleParams* params);
// The value is untyped, so the compiler cannot check that what it points to fits the selector. The
// same goes for KMSStatusHSetInfo.
OSErr KMSStatusHGetInfo(KMSStatusHandler handler, OSType what, void* value);
OSErr KMSStatusHSetInfo(KMSStatusHandler handler, OSType what, const void* value);
OSErr KMSStatusHSetFlags(KMSStatusHandler handler, std::uint32_t flags, std::uint32_t mask);
OSErr KMSStatusHInvalidateRegion(KMSStatusHandler handler, RgnHandle region);

// Both are 16.16 fixed point and not plain pixels: a width of 320 is passed as 320 << 16, or
// 0x01400000.
OSErr KMSStatusHSetDimensions(KMSStatusHandler handler, Fixed width, Fixed height);
OSErr KMSStatusHSetMatrix(KMSStatusHandler handler, const MatrixRecord* matrix);
OSErr KMSStatusHSetGWorld(KMSStatusHandler handler, CGrafPtr port, GDHandle device);
OSErr KMSStatusHSetVisualContext(KMSStatusHandler handler, KMVisualContext context);
OSErr KMSStatusHSetClip(KMSStatusHandler handler, RgnHandle clip);
OSErr KMSStatusHSetGraphicsMode(KMSStatusHandler handler, std::int16_t mode, const RGBColor* color);
OSErr KMSStatusHSetVolumes(KMSStatusHandler handler, std::int16_t left, std::int16_t right);

}  // extern "C"
