// Audio contexts ('acca'): the tree through which sound reaches a device.
#pragma once

#include "kinemo/calls/call.h"

// Declares the operations a client sends to an audio context instance, one selector and parameter
// list per row. The numbers are grouped by their high bits: 1 to 17 start, stop, reset, count and
// walk the tree, 8193 is 0x2000 + 1 and opens the processor calls, 16385 is 0x4000 + 1 and opens
// supplier and format, and 24578 is 0x6000 + 2, the first private one. A selector must fit
// std::int16_t, so 32767 is the ceiling. Parents and roots are each read as a count and then by
// index. A plug-in knows an operation by its number, so a changed one reaches the wrong operation.
KINEMO_CALL(    1, AudioContextCreateChildContext,         Word, Word)        // *description, &child
KINEMO_CALL(    2, AudioContextDispose)
KINEMO_CALL(    3, AudioContextInitialize)
KINEMO_CALL(    4, AudioContextUninitialize)
KINEMO_CALL(    5, AudioContextStart,                      Word, Word)        // *time or NULL, flags
KINEMO_CALL(    6, AudioContextStop,                       Word, Word)        // *time or NULL, flags
KINEMO_CALL(    7, AudioContextReset,                      Word, Word)        // *time, flags
KINEMO_CALL(    8, AudioContextTask)
KINEMO_CALL(    9, AudioContextFinishStopping,             Word, Word)
KINEMO_CALL(   10, AudioContextProtectedReset,             Word, Word)        // *time, flags
KINEMO_CALL(   11, AudioContextDeferredStart,              Word, Word, Word)  // *time or NULL, 0, flags
KINEMO_CALL(   12, AudioContextGetParentContextCount,      Word)              // &count
KINEMO_CALL(   13, AudioContextGetParentContextWithIndex,  Word, Word)        // index, &context
KINEMO_CALL(   14, AudioContextGetRootContextCount,        Word)              // &count
KINEMO_CALL(   15, AudioContextGetRootContextWithIndex,    Word, Word)        // index, &context
KINEMO_CALL(   16, AudioContextRetain,                     Word)              // &count
KINEMO_CALL(   17, AudioContextRelease,                    Word)              // &count
KINEMO_CALL( 8193, AudioContextAddProcessor,               Word, Word)        // count, *descriptions
KINEMO_CALL( 8194, AudioContextRemoveProcessor,            Word, Word)        // count, *descriptions
KINEMO_CALL( 8195, AudioContextGetProcessorCount,          Word)              // &count
KINEMO_CALL( 8196, AudioContextGetProcessorWithIndex,      Word, Word)
KINEMO_CALL(16385, AudioContextSetSupplier,                Word, Word)
KINEMO_CALL(16386, AudioContextGetSupplier,                Word, Word)
KINEMO_CALL(16387, AudioContextSetFormat,                  Word, Word)
KINEMO_CALL(16388, AudioContextGetFormat,                  Word, Word)
KINEMO_CALL(24578, AudioContextPrivateInitializeContext,   Word, Word)        // *description, proxy
KINEMO_CALL(24579, AudioContextPrivateUninitializeContext)
KINEMO_CALL(24580, AudioContextPrivateGetChannel,          Word)
KINEMO_CALL(24581, AudioContextPrivateGetProcessor,        Word, Word)
KINEMO_CALL(24582, AudioContextPrivateRetain,              Word, Word)
KINEMO_CALL(24583, AudioContextPrivateRelease,             Word, Word)
KINEMO_CALL(24584, AudioContextPrivateComponentMessage,    Word, Word)
KINEMO_CALL(24585, AudioContextPrivateChannelProperty,     Word)
