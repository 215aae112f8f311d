// Graphics importers ('grip'): reading and drawing still images.
//
// An importer needs GraphicsImportSetDataReference, GraphicsImportValidate, GraphicsImportGetNaturalBounds,
// GraphicsImportSetBoundsRect, GraphicsImportGetBoundsRect, GraphicsImportSetGWorld and GraphicsImportDraw: then its
// images can be drawn, opened as movies and have previews. What its description says about it is in
// kinemo/importers.h. Where GraphicsImportGetImageDescription and GraphicsImportGetDataOffsetAndSize64 tell of data
// that a codec reads, movies play that. Those that come with the library leave out much of the rest: the answer is
// 0x80008002 ("no such operation").
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    1, GraphicsImportSetDataReference,                Word, Word)  // data reference, type
KINEMO_CALL(    2, GraphicsImportGetDataReference,                Word, Word)  // &data reference, &type
KINEMO_CALL(    3, GraphicsImportSetDataFile,                     Word)
KINEMO_CALL(    4, GraphicsImportGetDataFile,                     Word)
KINEMO_CALL(    5, GraphicsImportSetDataHandle,                   Word)        // handle
KINEMO_CALL(    6, GraphicsImportGetDataHandle,                   Word)
KINEMO_CALL(    7, GraphicsImportGetImageDescription,             Word)        // &description
KINEMO_CALL(    8, GraphicsImportGetDataOffsetAndSize,            Word, Word)
KINEMO_CALL(    9, GraphicsImportReadData,                        Word, Word, Word)
KINEMO_CALL(   10, GraphicsImportSetClip,                         Word)
KINEMO_CALL(   11, GraphicsImportGetClip,                         Word)
KINEMO_CALL(   12, GraphicsImportSetSourceRect,                   Word)
KINEMO_CALL(   13, GraphicsImportGetSourceRect,                   Word)
KINEMO_CALL(   14, GraphicsImportGetNaturalBounds,                Word)        // &bounds
KINEMO_CALL(   15, GraphicsImportDraw)
KINEMO_CALL(   16, GraphicsImportSetGWorld,                       Word, Word)  // port, device
KINEMO_CALL(   17, GraphicsImportGetGWorld,                       Word, Word)  // &port, &device
KINEMO_CALL(   18, GraphicsImportSetMatrix,                       Word)        // *matrix
KINEMO_CALL(   19, GraphicsImportGetMatrix,                       Word)        // &matrix
KINEMO_CALL(   20, GraphicsImportSetBoundsRect,                   Word)        // *rectangle
KINEMO_CALL(   21, GraphicsImportGetBoundsRect,                   Word)        // &bounds
KINEMO_CALL(   22, GraphicsImportSaveAsPicture,                   Word, std::int16_t)
KINEMO_CALL(   23, GraphicsImportSetGraphicsMode,                 Word, Word)  // mode, *colour
KINEMO_CALL(   24, GraphicsImportGetGraphicsMode,                 Word, Word)
KINEMO_CALL(   25, GraphicsImportSetQuality,                      Word)
KINEMO_CALL(   26, GraphicsImportGetQuality,                      Word)
KINEMO_CALL(   27, GraphicsImportSaveAsKinemoImageFile,           Word, std::int16_t)
KINEMO_CALL(   28, GraphicsImportSetDataReferenceOffsetAndLimit,  Word, Word)
KINEMO_CALL(   29, GraphicsImportGetDataReferenceOffsetAndLimit,  Word, Word)
KINEMO_CALL(   30, GraphicsImportGetAliasedDataReference,         Word, Word)  // &data reference, &type
KINEMO_CALL(   31, GraphicsImportValidate,                        Word)        // &isValid
KINEMO_CALL(   32, GraphicsImportGetMetaData,                     Word)
KINEMO_CALL(   33, GraphicsImportGetMIMETypeList,                 Word)        // &atom container
KINEMO_CALL(   34, GraphicsImportDoesDrawAllPixels,               Word)
KINEMO_CALL(   35, GraphicsImportGetAsPicture,                    Word)        // &picture
KINEMO_CALL(   36, GraphicsImportExportImageFile,                 Word, Word, Word, std::int16_t)
KINEMO_CALL(   37, GraphicsImportGetExportImageTypeList,          Word)
KINEMO_CALL(   38, GraphicsImportDoExportImageFileDialog,         Word, Word, Word, Word, Word, Word)
KINEMO_CALL(   39, GraphicsImportGetExportSettingsAsAtomContainer, Word)
KINEMO_CALL(   40, GraphicsImportSetExportSettingsFromAtomContainer, Word)     // settings
KINEMO_CALL(   41, GraphicsImportSetProgressProc,                 Word)
KINEMO_CALL(   42, GraphicsImportGetProgressProc,                 Word)
KINEMO_CALL(   43, GraphicsImportGetImageCount,                   Word)        // &count
KINEMO_CALL(   44, GraphicsImportSetImageIndex,                   Word)        // index
KINEMO_CALL(   45, GraphicsImportGetImageIndex,                   Word)        // &index
KINEMO_CALL(   46, GraphicsImportGetDataOffsetAndSize64,          Word, Word)  // &offset, &size
KINEMO_CALL(   47, GraphicsImportReadData64,                      Word, Word, Word)
KINEMO_CALL(   48, GraphicsImportSetDataReferenceOffsetAndLimit64, Word, Word)  // *offset, *limit
KINEMO_CALL(   49, GraphicsImportGetDataReferenceOffsetAndLimit64, Word, Word)
KINEMO_CALL(   50, GraphicsImportGetDefaultMatrix,                Word)
KINEMO_CALL(   51, GraphicsImportGetDefaultClip,                  Word)
KINEMO_CALL(   52, GraphicsImportGetDefaultGraphicsMode,          Word, Word)
KINEMO_CALL(   53, GraphicsImportGetDefaultSourceRect,            Word)
KINEMO_CALL(   54, GraphicsImportGetChromelProfile,               Word)
KINEMO_CALL(   55, GraphicsImportSetDestRect,                     Word)
KINEMO_CALL(   56, GraphicsImportGetDestRect,                     Word)
KINEMO_CALL(   57, GraphicsImportSetFlags,                        Word)
KINEMO_CALL(   58, GraphicsImportGetFlags,                        Word)
KINEMO_CALL(   59, GraphicsImportSetPlaybackTimeHints,            Word, Word, Word, Word, Word)
KINEMO_CALL(   60, GraphicsImportGetPlaybackTimeHints,            Word, Word, Word, Word, Word)
KINEMO_CALL(   61, GraphicsImportGetBaseDataOffsetAndSize64,      Word, Word)
KINEMO_CALL(   62, GraphicsImportSetImageIndexToThumbnail)
KINEMO_CALL(   63, GraphicsImportCreatePRAdodu,                   Word, Word)
KINEMO_CALL(   64, GraphicsImportSaveAsPictureToDataRef,          Word, Word)
KINEMO_CALL(   65, GraphicsImportSaveAsKinemoImageFileToDataRef,  Word, Word)
KINEMO_CALL(   66, GraphicsImportExportImageFileToDataRef,        Word, Word, Word, Word)
KINEMO_CALL(   67, GraphicsImportDoExportImageFileToDataRefDialog, Word, Word, Word, Word, Word, Word, Word)  // data reference, type, 0, 0, 0, 0, 0
KINEMO_CALL(   68, GraphicsImportSetOverrideSourceChromelProfileRef, Word)
KINEMO_CALL(   69, GraphicsImportGetOverrideSourceChromelProfileRef, Word)
KINEMO_CALL(   70, GraphicsImportSetDestinationChromelProfileRef, Word)
KINEMO_CALL(   71, GraphicsImportGetDestinationChromelProfileRef, Word)
KINEMO_CALL(   72, GraphicsImportWillUseColorMatching,            Word)
KINEMO_CALL(   73, GraphicsImportGetGenericChromelProfile,        Word, Word, Word, Word)
KINEMO_CALL(   74, GraphicsImportSetReturnGenericChromelProfile,  bool)
KINEMO_CALL(   75, GraphicsImportGetReturnGenericChromelProfile,  Word)

// ---- Importers that make movies of numbered images
KINEMO_CALL(  256, GraphicsImageImportSetSequenceEnabled, bool)
KINEMO_CALL(  257, GraphicsImageImportGetSequenceEnabled, Word)
