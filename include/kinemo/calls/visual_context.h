// Visual contexts ('kmvc') and visual units ('kmvu'): where a movie's pictures go.
#pragma once

#include "kinemo/calls/call.h"

// ---- Visual contexts
KINEMO_CALL(    0, KMVCInitialize,                          Word)                    // the context that it stands behind
KINEMO_CALL(    1, KMVCCopyDescription,                     Word)                    // &text
KINEMO_CALL(    2, KMVCCopyPixelBufferOptions,              Word, Word)              // allocator, &options
KINEMO_CALL(    3, KMVCGetExpectedReadAhead,                Word)                    // &seconds (float)
KINEMO_CALL(    4, KMVCNewImageAvailable,                   Word)                    // *time
KINEMO_CALL(    5, KMVCSetIsNewImageAvailableCallback,      Word, Word)              // procedure, reference constant
KINEMO_CALL(    6, KMVCSetGenerateImageCallback,            Word, Word)              // procedure, reference constant
KINEMO_CALL(    7, KMVCSetImageAvailableCallback,           Word, Word)              // procedure, reference constant
KINEMO_CALL(    8, KMVCIsNewImageAvailable,                 Word, Word)              // *time, &answer
KINEMO_CALL(    9, KMVCCopyImageForTime,                    Word, Word, Word)        // allocator, *time, &image
KINEMO_CALL(   10, KMVCTask)
KINEMO_CALL(   11, KMVCAddVisualContextPropertyListener,    Word, Word, Word, Word)  // class, property, procedure, reference constant
KINEMO_CALL(   12, KMVCRemoveVisualContextPropertyListener, Word, Word, Word, Word)  // class, property, procedure, reference constant
KINEMO_CALL(   13, KMVCGetVisualGraph,                      Word)                    // &graph
KINEMO_CALL(   14, KMVCSetVisualGraph,                      Word)                    // graph
KINEMO_CALL(   15, KMVCSetGetAttributeCallback,             Word, Word)              // procedure, reference constant
KINEMO_CALL(   16, KMVCGetAttribute,                        Word, Word)              // key, &value
KINEMO_CALL(   17, KMVCSetAttribute,                        Word, Word)              // key, value
KINEMO_CALL(   18, KMVCSetAttributeChangedCallback,         Word, Word)              // procedure, reference constant
KINEMO_CALL(   19, KMVCAttributeChanged,                    Word)                    // key
KINEMO_CALL(   20, KMVCInitializeOpenGLTextureContext,      Word, Word, Word)        // drawing context, pixel format, attributes
KINEMO_CALL(   21, KMVCInitializePixelBufferContext,        Word)                    // attributes

// ---- Visual units of every subtype
KINEMO_CALL(    0, KMVUInitialize)
KINEMO_CALL(    1, KMVUSetOutputVisualContext,      Word)                          // visual context, NULL to disconnect
KINEMO_CALL(    2, KMVUCreateInputVisualContext,    Word)                          // &visual context
KINEMO_CALL(    3, KMVUReleaseInputVisualContext,   Word)                          // visual context
KINEMO_CALL(    4, KMVUGrabProcessingMutex)
KINEMO_CALL(    5, KMVUReturnProcessingMutex)
KINEMO_CALL(    6, KMVUGrabConfiguringMutex)
KINEMO_CALL(    7, KMVUReturnConfiguringMutex)
KINEMO_CALL(    8, KMVUIsNewImageAvailable,         Word, Word)                    // *time, &isAvailable
KINEMO_CALL(    9, KMVUGenerateImage,               Word, Word, Word)              // 0, *time, &buffer
KINEMO_CALL(   10, KMVUNewImageAvailable,           Word)                          // *time or NULL
KINEMO_CALL(   11, KMVUGetOutputVisualContext,      Word)                          // &context
KINEMO_CALL(   12, KMVUPortAddPropertyListener,     Word, Word, Word, Word, Word)
KINEMO_CALL(   13, KMVUPortRemovePropertyListener,  Word, Word, Word, Word, Word)
KINEMO_CALL(   14, KMVUPortGetPropertyInfo,         Word, Word, Word, Word, Word, Word)
KINEMO_CALL(   15, KMVUPortGetProperty,             Word, Word, Word, Word, Word, Word)
KINEMO_CALL(   16, KMVUPortSetProperty,             Word, Word, Word, Word, Word)  // port, class, property, size, *value
KINEMO_CALL(   17, KMVUSetPassThruVisualContext,    Word)
KINEMO_CALL(   18, KMVUAttributeChanged,            Word)                          // key
KINEMO_CALL(   19, KMVUGetAttribute,                Word, Word)                    // key, &value
KINEMO_CALL(   20, KMVUSetTrackingCallback,         Word, Word)                    // procedure, reference constant
KINEMO_CALL(   21, KMVUGetTrackingCallback,         Word, Word)                    // &procedure, &reference constant
KINEMO_CALL(   23, KMVUSetAttributeChangedCallback, Word, Word)

// ---- Image queues ('ique')
KINEMO_CALL(  256, ImageQueueVUEnqueue, Word, Word, Word)  // image, *time, flags
KINEMO_CALL(  257, ImageQueueVUFlush)

// ---- Image queues of a drawing port ('gviq')
KINEMO_CALL(  256, GRAdoduQueueVUInitializeOffscreen,      Word, Word, Word, Word, bool, Word)  // pixel format, width, height, bytes in a row, handler reports drawing, &changed
KINEMO_CALL(  257, GRAdoduQueueVUGetGWorld,                Word)                            // &world
KINEMO_CALL(  258, GRAdoduQueueVUCopyAndEnqueue,           Word, Word)                      // *time, flags
KINEMO_CALL(  259, GRAdoduQueueVUFlush)
KINEMO_CALL(  260, GRAdoduQueueVUReleasePreviousOffscreen)
KINEMO_CALL(  261, GRAdoduQueueVUEraseOffscreen)
KINEMO_CALL(  262, GRAdoduQueueVUActiveStateChanged,       Word, bool)

// ---- The compositor ('vcom')
KINEMO_CALL(  256, VisualCompositorVUBeginConfiguration)
KINEMO_CALL(  257, VisualCompositorVUCommitConfiguration)
