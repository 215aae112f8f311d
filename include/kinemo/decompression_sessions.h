// Decompression sessions: compressed frames go in, pixel buffers come out.
//
// A session decodes frames that share one image description. The client hands it one frame after the other,
// and hears of each through its tracking procedure, which gets the picture in a pixel buffer of the kind that
// the client wants. Sessions and both kinds of options are core objects; calls on one session come from one
// thread at a time, while frames may be reported on any thread.
#pragma once

#include "host/pixel_buffers.h"
#include "kinemo/image_descriptions.h"
#include "kinemo/image_sequences.h"
#include "kinemo/types.h"
#include "kinemo/valid_times.h"

using ICMDecompressionSessionRef = struct ICMDecompressionSession*;
using ICMDecompressionSessionOptionsRef = struct ICMDecompressionSessionOptions*;
using ICMDecompressionFrameOptionsRef = struct ICMDecompressionFrameOptions*;

enum ICMDecompressionTrackingFlags : std::uint32_t {
  trackingLastCall = 0x1,       // nothing more is reported of this frame
  trackingReleaseSource = 0x2,  // its data may be changed
  trackingEmitsFrame = 0x4,     // the picture comes with this call
  trackingFrameDecoded = 0x8,
  trackingFrameDropped = 0x10,
  trackingFrameNeedsRequeueing = 0x20,  // the codec could not take it now
};

// The buffer, which must not be changed, is valid during the call; retain it to keep it. The procedure is
// called under no lock, and may release the session. `reserved` is 0.
using ICMDecompressionTrackingCallback = void (*)(void* refCon, OSErr result, std::uint32_t trackingFlags,
                                                  VIPixelBufferRef buffer, std::int64_t displayTime,
                                                  std::int64_t displayDuration, std::uint32_t validTimeFlags,
                                                  void* reserved, void* sourceFrameRefCon);
struct ICMDecompressionTrackingCallbackRecord {
  ICMDecompressionTrackingCallback procedure;
  void* refCon;
};

// In the attributes of the buffers that a client wants: how pictures of another shape are fitted into them. A
// string: "Decompression", "Trim", "Letterbox", "StretchCleanAperture" or "StretchProductionAperture".
extern "C" const MRStringRef kICMScalingModeKey;

extern "C" {

MRTypeID ICMDecompressionSessionGetTypeID();
// The options, and the attributes of the wanted buffers, may be NULL.
OSErr ICMDecompressionSessionCreate(MRAllocatorRef allocator, ImageDescriptionHandle description,
                                    ICMDecompressionSessionOptionsRef options,
                                    MRDictionaryRef destinationAttributes,
                                    const ICMDecompressionTrackingCallbackRecord* trackingCallback,
                                    ICMDecompressionSessionRef* session);
// The frames also go into a visual context, a tenth of a second before their time. The second call leaves it
// to ICMDecompressionSessionSwitchOnVisualContext to connect the two.
OSErr ICMDecompressionSessionCreateForVisualContext(
    MRAllocatorRef allocator, ImageDescriptionHandle description, ICMDecompressionSessionOptionsRef options,
    KMVisualContext context, const ICMDecompressionTrackingCallbackRecord* trackingCallback,
    ICMDecompressionSessionRef* session);
OSErr ICMDecompressionSessionCreateForVisualContextWithoutConnecting(
    MRAllocatorRef allocator, ImageDescriptionHandle description, ICMDecompressionSessionOptionsRef options,
    KMVisualContext context, const ICMDecompressionTrackingCallbackRecord* trackingCallback,
    ICMDecompressionSessionRef* session);
OSErr ICMDecompressionSessionCreateForVisualContextWithOptionalConnect(
    MRAllocatorRef allocator, ImageDescriptionHandle description, ICMDecompressionSessionOptionsRef options,
    KMVisualContext context, const ICMDecompressionTrackingCallbackRecord* trackingCallback,
    ICMDecompressionSessionRef* session, bool connects);
ICMDecompressionSessionRef ICMDecompressionSessionRetain(ICMDecompressionSessionRef session);
// The last release waits for frames that are being decoded.
void ICMDecompressionSessionRelease(ICMDecompressionSessionRef session);

// Decodes one frame. With a time on a time base it is shown then: frameNotScheduled when its decompressor
// cannot wait for that, and the property 'cwer' is off. Its data must stay until the tracking procedure says
// that it may go.
OSErr ICMDecompressionSessionDecodeFrame(ICMDecompressionSessionRef session, const void* data,
                                         std::size_t dataSize, ICMDecompressionFrameOptionsRef options,
                                         const ICMFrameTimeRecord* time, void* sourceFrameRefCon);
// Delivers a picture of the client's own like a decoded one.
OSErr ICMDecompressionSessionSendPixelBuffer(ICMDecompressionSessionRef session, VIPixelBufferRef buffer,
                                             ICMDecompressionFrameOptionsRef options,
                                             const ICMFrameTimeRecord* time, void* sourceFrameRefCon);

// The session's clock for frames with `frameIsShownByHand`.
OSErr ICMDecompressionSessionSetNonScheduledDisplayTime(ICMDecompressionSessionRef session,
                                                        std::int64_t value, TimeScale scale,
                                                        std::uint32_t flags);
OSErr ICMDecompressionSessionSetNonScheduledDisplayDirection(ICMDecompressionSessionRef session, Fixed rate);
// Drops the frames that still wait for their time.
OSErr ICMDecompressionSessionFlush(ICMDecompressionSessionRef session);

// For a session with a visual context. Only a context that was switched on can be switched off again.
OSErr ICMDecompressionSessionSwitchOnVisualContext(ICMDecompressionSessionRef session);
OSErr ICMDecompressionSessionSwitchOffVisualContext(ICMDecompressionSessionRef session);
// From that time on there is nothing to be seen; NULL: from now on.
OSErr ICMDecompressionSessionQueueEmptyFrame(ICMDecompressionSessionRef session,
                                             const ICMFrameTimeRecord* time);

// --- Properties. noSuchProperty: there is none of this name; badPropertySize: the size is wrong;
// propertyIsReadOnly: it cannot be set.
//
// Of sessions, class 'icds':
//   'codc'  ComponentInstance: the decompressor                             read
//   'cwer'  bool: frames on a time base are decoded at once when the        read, write
//           decompressor cannot wait
//   'dndf'  bool: the decompressor decodes frames without displaying them   read
//   'duct'  bool: other image descriptions may get decompressors beside     read, write
//           the first one
//   'ffid'  bool: the decompressor identifies frames                        read
//   'idsc'  ImageDescriptionHandle: of the frames from now on; it is        write
//           copied
//   'iqtk'  ICMImageQueueTracking: who hears when an image of the visual       read, write
//           context was seen or dropped
//   'nsdu'  Fixed: the direction of the session's clock                     read, write
//   'nsti'  ICMNonScheduledDisplayTime: its time                            read, write
//   'plsh'  bool: the client gets the buffers that the decompressor fills   read
//   'pool'  VIPixelBufferPoolRef: where its buffers come from, NULL before  read
//           the first frame; the session's
//   'rtch'  Fixed                                                           read, write
//   'timb'  TimeBase                                                        write
//   'unco'  VIPixelBufferPoolRef for uncompressed frames                    read
//           (unknownPixelFormat when there can be none)
struct ICMImageQueueTracking {
  Word procedure, refCon;  // a KMImageQueueTrackingCallback and its constant
};
struct ICMNonScheduledDisplayTime {
  std::int64_t value;
  TimeScale scale;
  std::uint32_t flags;
};
OSErr ICMDecompressionSessionGetPropertyInfo(ICMDecompressionSessionRef session, OSType propertyClass,
                                             OSType property, OSType* type, std::uint32_t* size,
                                             std::uint32_t* flags);
OSErr ICMDecompressionSessionGetProperty(ICMDecompressionSessionRef session, OSType propertyClass,
                                         OSType property, std::uint32_t size, void* value,
                                         std::uint32_t* sizeUsed);
OSErr ICMDecompressionSessionSetProperty(ICMDecompressionSessionRef session, OSType propertyClass,
                                         OSType property, std::uint32_t size, const void* value);

// --- How a session decodes. Properties of class 'idso', all of which can be read and set:
//   'acur'  std::uint32_t: the accuracy; 0x200
//   'apmd'  OSType: which part of the picture counts: 0, 'clas', 'clea', 'enco' or 'prod'; 'clea'
//   'dorq'  bool: the decompressor is to complete frames in the order in which they are shown; true. One that cannot
//           completes them as they are decoded, and `sourceFrameRefCon` tells which one comes. Those of a visual
//           context are shown in their order all the same
//   'fiel'  std::int32_t: 1 or 2 for one field, 3 for both apart; 0
//   'futu'  TimeRecord: how long before their time frames come; 0 of 600
//   'imdc'  Component: the decompressor, 0 for any
//   'm#bf'  std::uint32_t: how many buffers there may be; 0
//   'punt'  Handle: the decompressors that are preferred. What is read is a copy, for the caller to dispose
//           of; what is set is copied
//   'slid', 'wrow'  std::uint32_t for the decompressor; 0
//   'uuid'  KMUUID

MRTypeID ICMDecompressionSessionOptionsGetTypeID();
OSErr ICMDecompressionSessionOptionsCreate(MRAllocatorRef allocator,
                                           ICMDecompressionSessionOptionsRef* options);
OSErr ICMDecompressionSessionOptionsCreateCopy(MRAllocatorRef allocator,
                                               ICMDecompressionSessionOptionsRef source,
                                               ICMDecompressionSessionOptionsRef* copy);
ICMDecompressionSessionOptionsRef ICMDecompressionSessionOptionsRetain(
    ICMDecompressionSessionOptionsRef options);
void ICMDecompressionSessionOptionsRelease(ICMDecompressionSessionOptionsRef options);
OSErr ICMDecompressionSessionOptionsGetPropertyInfo(ICMDecompressionSessionOptionsRef options,
                                                    OSType propertyClass, OSType property, OSType* type,
                                                    std::uint32_t* size, std::uint32_t* flags);
OSErr ICMDecompressionSessionOptionsGetProperty(ICMDecompressionSessionOptionsRef options,
                                                OSType propertyClass, OSType property, std::uint32_t size,
                                                void* value, std::uint32_t* sizeUsed);
OSErr ICMDecompressionSessionOptionsSetProperty(ICMDecompressionSessionOptionsRef options,
                                                OSType propertyClass, OSType property, std::uint32_t size,
                                                const void* value);

// --- How one frame is decoded. Properties of class 'idfo':
//   'diff'  bool: the frame builds on the one before
//   'vipb'  VIPixelBufferRef: the buffer that the picture is to come in, which is retained; NULL for any.
//           One of another size or format than the session's does not count
// Options that were made for a session have those of its decompressor too.

MRTypeID ICMDecompressionFrameOptionsGetTypeID();
OSErr ICMDecompressionFrameOptionsCreate(MRAllocatorRef allocator, ICMDecompressionFrameOptionsRef* options);
// The options hold the session.
OSErr ICMDecompressionFrameOptionsCreateForSession(MRAllocatorRef allocator,
                                                   ICMDecompressionSessionRef session,
                                                   ICMDecompressionFrameOptionsRef* options);
OSErr ICMDecompressionFrameOptionsCreateCopy(MRAllocatorRef allocator, ICMDecompressionFrameOptionsRef source,
                                             ICMDecompressionFrameOptionsRef* copy);
ICMDecompressionFrameOptionsRef ICMDecompressionFrameOptionsRetain(ICMDecompressionFrameOptionsRef options);
void ICMDecompressionFrameOptionsRelease(ICMDecompressionFrameOptionsRef options);
OSErr ICMDecompressionFrameOptionsGetPropertyInfo(ICMDecompressionFrameOptionsRef options,
                                                  OSType propertyClass, OSType property, OSType* type,
                                                  std::uint32_t* size, std::uint32_t* flags);
OSErr ICMDecompressionFrameOptionsGetProperty(ICMDecompressionFrameOptionsRef options, OSType propertyClass,
                                              OSType property, std::uint32_t size, void* value,
                                              std::uint32_t* sizeUsed);
OSErr ICMDecompressionFrameOptionsSetProperty(ICMDecompressionFrameOptionsRef options, OSType propertyClass,
                                              OSType property, std::uint32_t size, const void* value);

}  // extern "C"
