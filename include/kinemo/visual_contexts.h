// Visual contexts: where pictures go that are not drawn into a port. A movie or a decompression session puts
// them in, the client takes them out again as pixel buffers.
//
// Contexts and graphs are core objects: whoever creates or retains one releases it. Any thread may ask for
// pictures. Calls answer paramErr without a context, else what the component behind it answers.
#pragma once

#include "host/components.h"
#include "host/vistrel.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"

// The lock under which those who share it set up contexts and make pictures.
using KMVisualGraph = struct OpaqueKMVisualGraph*;

// Images with the times at which they are to be seen, on their way into a context.
using KMImageQueue = ComponentInstance;

// Hears when an image leaves the queue: because it is seen now, or because it was dropped.
using KMImageQueueTrackingCallback = void (*)(Word refCon, VIPixelBufferRef image, bool isSeen);

// What a context calls. It calls them on any thread.
using KMVisualContextImageAvailableCallback = void (*)(KMVisualContext context, const VITimeStamp* time,
                                                       Word refCon);
using KMVisualContextIsNewImageAvailableCallback = bool (*)(KMVisualContext context, const VITimeStamp* time,
                                                            Word refCon);
// The image is a new reference, or NULL when there is nothing to be seen.
using KMVisualContextGenerateImageCallback = OSErr (*)(KMVisualContext context, MRAllocatorRef allocator,
                                                       const VITimeStamp* time, VIPixelBufferRef* image,
                                                       Word refCon);
// Answers the attributes that nobody has set on the context itself.
using KMVisualContextGetAttributeCallback = OSErr (*)(KMVisualContext context, MRStringRef key,
                                                      MRTypeRef* value, Word refCon);
using KMVisualContextAttributeChangedCallback = void (*)(KMVisualContext context, MRStringRef key,
                                                         Word refCon);

extern "C" {

// --- Attributes

extern const MRStringRef kKMVisualContextTypeKey;
extern const MRStringRef kKMVisualContextType_PixelBuffer, kKMVisualContextType_OpenGLTexture;

// Number: so many seconds before its time the context wants to have an image.
extern const MRStringRef kKMVisualContextExpectedReadAheadKey;

// Dictionary: which pixel buffers the client wants, as in host/pixel_buffers.h.
extern const MRStringRef kKMVisualContextPixelBufferAttributesKey;
// Dictionary of two numbers: the size in which the client shows them.
extern const MRStringRef kKMVisualContextTargetDimensionsKey, kKMVisualContextTargetDimensions_WidthKey,
    kKMVisualContextTargetDimensions_HeightKey;
// Number: nothing wider or higher can be shown.
extern const MRStringRef kKMVisualContextMaximumTextureSizeKey;

extern const MRStringRef kKMVisualContextWorkingColorSpaceKey, kKMVisualContextOutputColorSpaceKey;
extern const MRStringRef kKMVisualContextFixColorMatrixInCodecKey;  // Boolean

// Dictionary of four numbers from 0 to 1. Boolean: show it where there is no image.
extern const MRStringRef kKMVisualContextBackgroundColorKey, kKMVisualContextBackgroundColor_RedKey,
    kKMVisualContextBackgroundColor_GreenKey, kKMVisualContextBackgroundColor_BlueKey,
    kKMVisualContextBackgroundColor_AlphaKey;
extern const MRStringRef kKMVisualContextReturnBackgroundForEmptyImagesKey;

// String: whether the pictures of all tracks may be put together here, or are drawn as into a port where that
// looks otherwise.
extern const MRStringRef kKMVisualContextRenderPathKey, kKMVisualContextRenderPath_ForceAccelerated,
    kKMVisualContextRenderPath_ForceConsistency, kKMVisualContextRenderPath_PreferAccelerated;

// Data, read only: the TimeRecord of the movie time that the last image belongs to.
extern const MRStringRef kKMVisualContextLastImageBufferMovieTimeKey;
extern const MRStringRef kKMVisualContextDebuggingNameKey;  // string

// What those who put images in tell each other: the size of the movie, and the buffers to decompress into.
extern const MRStringRef kKMVisualContextInternalTargetDimensionsKey,
    kKMVisualContextDecompressionSessionPixelBufferAttributesKey;

// Hints for graphics hardware.
extern const MRStringRef kKMVisualContextKeepTarnelFromGoingToSleepKey, kKMVisualContextOpenGLDisplayMaskKey,
    kKMVisualContextAvoidUnneededUploadKey, kKMVisualContextAllowHardwareDecode,
    kKMVisualContextPVMainDisplay, kKMVisualContextPixelBufferForceSharesurfBackingKey;

// Attachments of pixel buffers.
extern const MRStringRef kKMImageBufferUseHighQualityGammaCorrectionKey,
    kKMVIBufferWasConvertedWith601MatrixKey;

// --- Making contexts. The context is NULL after an error.

// Gives out images as pixel buffers. Attributes: `kKMVisualContextPixelBufferAttributesKey` and others; NULL
// for none.
OSErr KMPixelBufferContextCreate(MRAllocatorRef allocator, MRDictionaryRef attributes,
                                 KMVisualContext* context);
// Gives them out for a drawing context of the graphics hardware.
OSErr KMOpenGLTextureContextCreate(MRAllocatorRef allocator, void* openGLContext, void* openGLPixelFormat,
                                   MRDictionaryRef attributes, KMVisualContext* context);
// A context of any component of type 'kmvc'.
OSErr KMVisualContextCreate(MRAllocatorRef allocator, OSType subtype, KMVisualContext* context);

MRTypeID KMVisualContextGetTypeID();
KMVisualContext KMVisualContextRetain(KMVisualContext context);  // NULL is ignored, here and in the next
void KMVisualContextRelease(KMVisualContext context);

// --- Taking images out. A time of NULL is now; only its host time counts.

// Whether the image for that time is another one than the last that was taken.
bool KMVisualContextIsNewImageAvailable(KMVisualContext context, const VITimeStamp* time);
// A new reference, or NULL when there is nothing to be seen at that time.
OSErr KMVisualContextCopyImageForTime(KMVisualContext context, MRAllocatorRef allocator,
                                      const VITimeStamp* time, VIPixelBufferRef* image);
// Called when there may be a new image; NULL for none.
OSErr KMVisualContextSetImageAvailableCallback(KMVisualContext context,
                                               KMVisualContextImageAvailableCallback callback, Word refCon);
// Lets the context do what waits. Call it after images were taken.
void KMVisualContextTask(KMVisualContext context);

// --- Attributes. One that nobody has set is NULL, and no error.

OSErr KMVisualContextSetAttribute(KMVisualContext context, MRStringRef key, MRTypeRef value);
OSErr KMVisualContextGetAttribute(KMVisualContext context, MRStringRef key, MRTypeRef* value);
// The options are those that buffers for the context shall meet.
OSErr KMVisualContextCopyPixelBufferOptions(KMVisualContext context, Word allocator,
                                            MRDictionaryRef* options);
float KMVisualContextGetExpectedReadAhead(KMVisualContext context);  // seconds

OSErr KMVisualContextGetPropertyInfo(KMVisualContext context, OSType propertyClass, OSType property,
                                     OSType* type, std::uint32_t* size, std::uint32_t* flags);
OSErr KMVisualContextGetProperty(KMVisualContext context, OSType propertyClass, OSType property,
                                 std::uint32_t size, void* value, std::uint32_t* sizeUsed);
OSErr KMVisualContextSetProperty(KMVisualContext context, OSType propertyClass, OSType property,
                                 std::uint32_t size, const void* value);
OSErr KMVisualContextAddPropertyListener(KMVisualContext context, OSType propertyClass, OSType property,
                                         KMComponentPropertyListenerUPP listener, Word refCon);
OSErr KMVisualContextRemovePropertyListener(KMVisualContext context, OSType propertyClass, OSType property,
                                            KMComponentPropertyListenerUPP listener, Word refCon);

// --- For those who put images in. A callback of NULL takes the old one away, unless it was set with another
// reference constant: then somebody else is connected by now.

OSErr KMVisualContextSetIsNewImageAvailableCallback(KMVisualContext context,
                                                    KMVisualContextIsNewImageAvailableCallback callback,
                                                    Word refCon);
OSErr KMVisualContextSetGenerateImageCallback(KMVisualContext context,
                                              KMVisualContextGenerateImageCallback callback, Word refCon);
OSErr KMVisualContextSetGetAttributeCallback(KMVisualContext context,
                                             KMVisualContextGetAttributeCallback callback, Word refCon);
OSErr KMVisualContextSetAttributeChangedCallback(KMVisualContext context,
                                                 KMVisualContextAttributeChangedCallback callback,
                                                 Word refCon);
// Tells whoever takes the images, or whoever puts them in.
OSErr KMVisualContextNewImageAvailable(KMVisualContext context, const VITimeStamp* time);
OSErr KMVisualContextAttributeChanged(KMVisualContext context, MRStringRef key);

// An image that stands for nothing to be seen.
OSErr KMCreateNullPixelBuffer(MRAllocatorRef allocator, VIPixelBufferRef* buffer);
bool KMIsNullPixelBuffer(VIPixelBufferRef buffer);  // true also for NULL

// --- Image queues

KMImageQueue KMImageQueueCreate();  // NULL when there can be none
OSErr KMImageQueueDispose(KMImageQueue queue);
OSErr KMImageQueueConnect(KMImageQueue queue, KMVisualContext context);  // NULL disconnects it

enum ImageQueueFlags : std::uint32_t { imageIsDue = 0x2 };  // show it at once
// The queue retains the image. Without a time it is shown at once.
OSErr KMImageQueueEnqueue(KMImageQueue queue, VIPixelBufferRef image, const TimeRecord* time,
                          std::uint32_t flags);
OSErr KMImageQueueFlush(KMImageQueue queue);  // drops what waits
// A KMImageQueueTrackingCallback, or NULL.
OSErr KMImageQueueSetTrackingCallback(KMImageQueue queue, Word procedure, Word refCon);
OSErr KMImageQueueGetTrackingCallback(KMImageQueue queue, Word* procedure, Word* refCon);

// --- Visual graphs. Both locks are the same one, which its thread may take again; NULL is ignored.

OSErr KMVisualGraphCreate(MRAllocatorRef allocator, KMVisualGraph* graph);
MRTypeID KMVisualGraphGetTypeID();
KMVisualGraph KMVisualGraphRetain(KMVisualGraph graph);
void KMVisualGraphRelease(KMVisualGraph graph);
OSErr KMVisualContextSetVisualGraph(KMVisualContext context, KMVisualGraph graph);
KMVisualGraph KMVisualContextGetVisualGraph(KMVisualContext context);

void KMVisualGraphGrabProcessingMutex(KMVisualGraph graph);
void KMVisualGraphReturnProcessingMutex(KMVisualGraph graph);
void KMVisualGraphGrabConfiguringMutex(KMVisualGraph graph);
void KMVisualGraphReturnConfiguringMutex(KMVisualGraph graph);

// The same calls for plug-ins that were built for debugging.
void _DebugKMVisualGraphGrabProcessingMutex(KMVisualGraph graph);
void _DebugKMVisualGraphReturnProcessingMutex(KMVisualGraph graph);
void _DebugKMVisualGraphGrabConfiguringMutex(KMVisualGraph graph);
void _DebugKMVisualGraphReturnConfiguringMutex(KMVisualGraph graph);

void KMVCReportError();  // does nothing

}  // extern "C"
