// Preview makers ('pmak'): the small picture of a file.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, PreviewShowData,                        Word, Word, Word)
KINEMO_CALL(    2, PreviewMakePreview,                     Word, Word, Word, Word)  // &type, &data, *file, *progress
KINEMO_CALL(    3, PreviewMakePreviewReference,            Word, Word, Word)        // &type, &resource ID, *file
KINEMO_CALL(    4, PreviewEvent,                           Word, Word)
KINEMO_CALL(    5, PreviewMakePreviewFromDataRef,          Word, Word, Word, Word, Word)
KINEMO_CALL(    6, PreviewMakePreviewReferenceFromDataRef, Word, Word, Word, Word)
