// Status handlers show the user what presentations do while their own pictures are not there yet: a small
// movie that repeats, what is going on, and what went wrong. A presentation makes one for itself; streaming
// components and clients can also drive one.
//
// A handler has a number. For one that is unknown the calls answer paramErr, or where they only tell it
// something, noErr; they change nothing. 0 stands for none. All calls belong to the thread of the
// presentations.
#pragma once

#include "kinemo/conductors.h"
#include "kinemo/image_descriptions.h"

enum KMSStatusHandlerFlags : std::uint32_t {
  kmsShowsNoStatus = 0x1,
  kmsShowsNoError = 0x2,
  kmsShowsNoWaitMovie = 0x4,
  kmsStatusFlushesVideo = 0x8,
  kmsStatusHasOwnPlace = 0x10000,    // presentations do not say where they are shown
  kmsStatusWaitsToShow = 0x10000000  // for an instant-on presentation; see KMSStatusHSetInfo
};

// For KMSStatusHIdle.
enum KMSStatusIdleFlags : std::uint32_t { kmsStatusMustDraw = 0x8, kmsStatusOnlyTells = 0x20 };
enum KMSStatusIdleResult : std::uint32_t { kmsStatusDrew = 0x1, kmsStatusWantsToDraw = 0x4 };

// Takes the handler's pictures in place of its port. The procedure hears (KMSStatusFrame*, refCon).
struct KMSSendDataRecord {
  Word reserved;
  SHSendDataUPP procedure;  // NULL: none
  Word refCon;
};
struct KMSStatusFrame {
  std::uint32_t reserved;
  OSType type;             // 'vide'
  std::uint32_t sequence;  // changes with the description
  ImageDescriptionHandle description;
  const void* data;
  std::int32_t dataSize;
  std::uint32_t more[3];
};
#if __SIZEOF_POINTER__ == 4
static_assert(sizeof(KMSSendDataRecord) == 12 && sizeof(KMSStatusFrame) == 36);
#endif

extern "C" {

OSErr KMSStatusHNewHandler(std::uint32_t flags, KMSStatusHandler* handler);
// The presentation is not told.
OSErr KMSStatusHNewHandlerWithPres(KMSPresentation presentation, Handle editList, std::uint32_t flags,
                                   KMSStatusHandler* handler);
OSErr KMSStatusHDisposeHandler(KMSStatusHandler handler);
// Sets the KMSStatusHandlerFlags that the mask selects.
OSErr KMSStatusHSetFlags(KMSStatusHandler handler, std::uint32_t flags, std::uint32_t mask);
OSErr KMSStatusHGetFlags(KMSStatusHandler handler, std::uint32_t* flags);

// --- Its presentations, which hear that they have it, or have it no longer

OSErr KMSStatusHSetPresentation(KMSStatusHandler handler, KMSPresentation presentation);  // adds it
OSErr KMSStatusHRemovePresentation(KMSStatusHandler handler, KMSPresentation presentation);
// The same without a word to the presentation.
OSErr KMSStatusHRemovePresDontSetPres(KMSStatusHandler handler, KMSPresentation presentation);
OSErr KMSStatusHRemoveAllPresentations(KMSStatusHandler handler);
std::int32_t KMSStatusHGetNumPresentations(KMSStatusHandler handler);
// From 1; unknownStreamData when there is none.
OSErr KMSStatusHGetIndPresentation(KMSStatusHandler handler, std::int32_t index,
                                   KMSPresentation* presentation);
// Where the edit list is empty, nothing is shown. It stays the caller's.
void KMSStatusHSetEditList(KMSStatusHandler handler, Handle editList);

// --- What presentations tell

OSErr KMSStatusHPrerollNotification(KMSStatusHandler handler, const std::int64_t* time, Fixed rate,
                                    std::uint32_t flags);
OSErr KMSStatusHPreviewNotification(KMSStatusHandler handler, const std::int64_t* time, Fixed rate,
                                    std::uint32_t flags);
OSErr KMSStatusHStartNotification(KMSStatusHandler handler, std::uint32_t flags);
OSErr KMSStatusHTimeStartNotification(KMSStatusHandler handler);  // the media play
OSErr KMSStatusHStopNotification(KMSStatusHandler handler, std::uint32_t flags);
OSErr KMSStatusHStreamChangedNotification(KMSStatusHandler handler);

// --- Texts. The detail takes the place of the status after some seconds.

// Without a text, or with an empty one, the usual one is shown.
void KMSStatusHSetCurrentStatus(KMSStatusHandler handler, std::int32_t status, const char* text,
                                std::int32_t detail, const char* detailText);
// The usual text of the status is written where the record points: up to 32 bytes, as below.
void KMSStatusHGetCurrentStatus(KMSStatusHandler handler, KMSStatusRecord* status);
void KMSStatusHSetCurrentError(KMSStatusHandler handler, OSErr error, const char* text);  // noErr: none
void KMSStatusHGetStatusString(KMSStatusRecord* status, bool fillsText, bool fillsDetail);

// --- Showing it

// `params` may be NULL. For a time that nothing is shown at the result stays as it is.
void KMSStatusHIdle(KMSStatusHandler handler, KMSIdleParams* params);
OSErr KMSStatusHInvalidateRegion(KMSStatusHandler handler, RgnHandle region);  // NULL: all
OSErr KMSStatusHGetPicture(KMSStatusHandler handler, PicHandle* picture);      // of the movie
void KMSStatusHSetSendDataProc(KMSStatusHandler handler, const KMSSendDataRecord* record);

// 'mstd' and 'nstd', of every handler: the width and the height that suit one with its movie and one without,
// two Big<Fixed>. 'ssng' fills a KMSStatusRecord with the usual texts. unknownStreamSelector for anything
// else.
OSErr KMSStatusHGetInfo(KMSStatusHandler handler, OSType what, void* value);
// 'iomd', a byte: the movie is not shown as long as it is 1.
OSErr KMSStatusHSetInfo(KMSStatusHandler handler, OSType what, const void* value);

// As in KMSMediaParams. NULL for a port is the current one. Regions are copied, in and out.
OSErr KMSStatusHSetDimensions(KMSStatusHandler handler, Fixed width, Fixed height);
OSErr KMSStatusHGetDimensions(KMSStatusHandler handler, Fixed* width, Fixed* height);
OSErr KMSStatusHSetMatrix(KMSStatusHandler handler, const MatrixRecord* matrix);
OSErr KMSStatusHGetMatrix(KMSStatusHandler handler, MatrixRecord* matrix);
OSErr KMSStatusHSetGWorld(KMSStatusHandler handler, CGrafPtr port, GDHandle device);
OSErr KMSStatusHGetGWorld(KMSStatusHandler handler, CGrafPtr* port, GDHandle* device);
OSErr KMSStatusHSetVisualContext(KMSStatusHandler handler, KMVisualContext context);
OSErr KMSStatusHSetClip(KMSStatusHandler handler, RgnHandle clip);
OSErr KMSStatusHGetClip(KMSStatusHandler handler, RgnHandle* clip);
OSErr KMSStatusHSetGraphicsMode(KMSStatusHandler handler, std::int16_t mode, const RGBColor* color);
OSErr KMSStatusHGetGraphicsMode(KMSStatusHandler handler, std::int16_t* mode, RGBColor* color);
OSErr KMSStatusHSetVolumes(KMSStatusHandler handler, std::int16_t left, std::int16_t right);
OSErr KMSStatusHGetVolumes(KMSStatusHandler handler, std::int16_t* left, std::int16_t* right);

}  // extern "C"
