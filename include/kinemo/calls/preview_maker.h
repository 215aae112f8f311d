// Preview makers ('pmak'): the small picture of a file. Their subtype is the type of the files (FSpGetFInfo in
// host/files.h) that they make it for, when a client calls MakeFilePreview (kinemo/file_previews.h).
//
// PreviewMakePreview answers a type, such as 'PICT', and a new handle with data of that type, which then belongs to the
// file. Only it is needed.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, PreviewShowData,                        Word, Word, Word)
KINEMO_CALL(    2, PreviewMakePreview,                     Word, Word, Word, Word)  // &type, &data, *file, *progress
KINEMO_CALL(    3, PreviewMakePreviewReference,            Word, Word, Word)        // &type, &resource ID, *file
KINEMO_CALL(    4, PreviewEvent,                           Word, Word)
KINEMO_CALL(    5, PreviewMakePreviewFromDataRef,          Word, Word, Word, Word, Word)
KINEMO_CALL(    6, PreviewMakePreviewReferenceFromDataRef, Word, Word, Word, Word)
