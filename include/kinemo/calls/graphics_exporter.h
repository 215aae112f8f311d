// Graphics exporters ('grex'): writing still images. The one that comes with the library takes a picture, and writes
// to a data reference or a handle; to other inputs and outputs it answers 0x80008002 ("no such operation").
#pragma once

#include "kinemo/calls/call.h"

// Declares the calls that set up and run a still image export. A client names an input and an
// output, adds settings such as depth, quality or resolution, and then calls
// GraphicsExportDoExport, which fills in the size. With the library's own exporter that means
// GraphicsExportSetInputPicture, followed by GraphicsExportSetOutputDataReference or
// GraphicsExportSetOutputHandle. Most settings come as a Set and Get pair on neighbouring
// selectors, as 29 and 30 for the depth, but the two lists can differ:
// GraphicsExportSetInputDataReference takes three Words, its Get two. Selector 10 is left out;
// closing that gap would shift each later number and break plug-ins that answer to them.
KINEMO_CALL(    1, GraphicsExportDoExport,                     Word)        // &size
KINEMO_CALL(    2, GraphicsExportCanTranscode,                 Word)
KINEMO_CALL(    3, GraphicsExportDoTranscode)
KINEMO_CALL(    4, GraphicsExportCanUseCompressor,             Word, Word)
KINEMO_CALL(    5, GraphicsExportDoUseCompressor,              Word, Word)
KINEMO_CALL(    6, GraphicsExportDoStandaloneExport)
KINEMO_CALL(    7, GraphicsExportGetDefaultFileTypeAndCreator, Word, Word)  // &type, &creator
KINEMO_CALL(    8, GraphicsExportGetDefaultFileNameExtension,  Word)        // &extension, a four-character code
KINEMO_CALL(    9, GraphicsExportGetMIMETypeList,              Word)        // &list
KINEMO_CALL(   11, GraphicsExportRequestSettings,              Word, Word)  // filter, reference constant
KINEMO_CALL(   12, GraphicsExportSetSettingsFromAtomContainer, Word)        // settings
KINEMO_CALL(   13, GraphicsExportGetSettingsAsAtomContainer,   Word)        // &settings
KINEMO_CALL(   14, GraphicsExportGetSettingsAsText,            Word)
KINEMO_CALL(   15, GraphicsExportSetDontRecompress,            bool)
KINEMO_CALL(   16, GraphicsExportGetDontRecompress,            Word)
KINEMO_CALL(   17, GraphicsExportSetInterlaceStyle,            Word)
KINEMO_CALL(   18, GraphicsExportGetInterlaceStyle,            Word)
KINEMO_CALL(   19, GraphicsExportSetMetaData,                  Word)
KINEMO_CALL(   20, GraphicsExportGetMetaData,                  Word)
KINEMO_CALL(   21, GraphicsExportSetTargetDataSize,            Word)
KINEMO_CALL(   22, GraphicsExportGetTargetDataSize,            Word)
KINEMO_CALL(   23, GraphicsExportSetCompressionMethod,         Word)
KINEMO_CALL(   24, GraphicsExportGetCompressionMethod,         Word)
KINEMO_CALL(   25, GraphicsExportSetCompressionQuality,        Word)
KINEMO_CALL(   26, GraphicsExportGetCompressionQuality,        Word)
KINEMO_CALL(   27, GraphicsExportSetResolution,                Word, Word)
KINEMO_CALL(   28, GraphicsExportGetResolution,                Word, Word)
KINEMO_CALL(   29, GraphicsExportSetDepth,                     Word)
KINEMO_CALL(   30, GraphicsExportGetDepth,                     Word)
KINEMO_CALL(   31, GraphicsExportSetColorTable,                Word)
KINEMO_CALL(   32, GraphicsExportGetColorTable,                Word)
KINEMO_CALL(   33, GraphicsExportSetChromelProfile,            Word)
KINEMO_CALL(   34, GraphicsExportGetChromelProfile,            Word)
KINEMO_CALL(   35, GraphicsExportSetProgressProc,              Word)        // *procedure record
KINEMO_CALL(   36, GraphicsExportGetProgressProc,              Word)
KINEMO_CALL(   37, GraphicsExportSetInputDataReference,        Word, Word, Word)
KINEMO_CALL(   38, GraphicsExportGetInputDataReference,        Word, Word)
KINEMO_CALL(   39, GraphicsExportSetInputFile,                 Word, Word)
KINEMO_CALL(   40, GraphicsExportGetInputFile,                 Word)
KINEMO_CALL(   41, GraphicsExportSetInputHandle,               Word, Word)
KINEMO_CALL(   42, GraphicsExportGetInputHandle,               Word)
KINEMO_CALL(   43, GraphicsExportSetInputPtr,                  Word, Word, Word)
KINEMO_CALL(   44, GraphicsExportGetInputPtr,                  Word, Word)
KINEMO_CALL(   45, GraphicsExportSetInputGraphicsImporter,     Word)
KINEMO_CALL(   46, GraphicsExportGetInputGraphicsImporter,     Word)
KINEMO_CALL(   47, GraphicsExportSetInputPicture,              Word)        // picture
KINEMO_CALL(   48, GraphicsExportGetInputPicture,              Word)
KINEMO_CALL(   49, GraphicsExportSetInputGWorld,               Word)
KINEMO_CALL(   50, GraphicsExportGetInputGWorld,               Word)
KINEMO_CALL(   51, GraphicsExportSetInputPixmap,               Word)
KINEMO_CALL(   52, GraphicsExportGetInputPixmap,               Word)
KINEMO_CALL(   53, GraphicsExportSetInputOffsetAndLimit,       Word, Word)
KINEMO_CALL(   54, GraphicsExportGetInputOffsetAndLimit,       Word, Word)
KINEMO_CALL(   55, GraphicsExportMayExporterReadInputData,     Word)
KINEMO_CALL(   56, GraphicsExportGetInputDataSize,             Word)
KINEMO_CALL(   57, GraphicsExportReadInputData,                Word, Word, Word)
KINEMO_CALL(   58, GraphicsExportGetInputImageDescription,     Word)
KINEMO_CALL(   59, GraphicsExportGetInputImageDimensions,      Word)
KINEMO_CALL(   60, GraphicsExportGetInputImageDepth,           Word)
KINEMO_CALL(   61, GraphicsExportDrawInputImage,               Word, Word, Word, Word)
KINEMO_CALL(   62, GraphicsExportSetOutputDataReference,       Word, Word)  // data reference, type
KINEMO_CALL(   63, GraphicsExportGetOutputDataReference,       Word, Word)
KINEMO_CALL(   64, GraphicsExportSetOutputFile,                Word)
KINEMO_CALL(   65, GraphicsExportGetOutputFile,                Word)
KINEMO_CALL(   66, GraphicsExportSetOutputHandle,              Word)        // handle
KINEMO_CALL(   67, GraphicsExportGetOutputHandle,              Word)
KINEMO_CALL(   68, GraphicsExportSetOutputOffsetAndMaxSize,    Word, Word, bool)
KINEMO_CALL(   69, GraphicsExportGetOutputOffsetAndMaxSize,    Word, Word, Word)
KINEMO_CALL(   70, GraphicsExportSetOutputFileTypeAndCreator,  Word, Word)
KINEMO_CALL(   71, GraphicsExportGetOutputFileTypeAndCreator,  Word, Word)
KINEMO_CALL(   72, GraphicsExportWriteOutputData,              Word, Word)
KINEMO_CALL(   73, GraphicsExportSetOutputMark,                Word)
KINEMO_CALL(   74, GraphicsExportGetOutputMark,                Word)
KINEMO_CALL(   75, GraphicsExportReadOutputData,               Word, Word, Word)
KINEMO_CALL(   76, GraphicsExportSetThumbnailEnabled,          bool, Word, Word)
KINEMO_CALL(   77, GraphicsExportGetThumbnailEnabled,          Word, Word, Word)
KINEMO_CALL(   78, GraphicsExportSetExifEnabled,               bool)
KINEMO_CALL(   79, GraphicsExportGetExifEnabled,               Word)
KINEMO_CALL(   80, GraphicsExportSetInputPRAdodu,              Word)
KINEMO_CALL(   81, GraphicsExportGetInputPRAdodu,              Word)
KINEMO_CALL(   82, GraphicsExportSetInputPVBitmapContext,      Word)
KINEMO_CALL(   83, GraphicsExportGetInputPVBitmapContext,      Word)
KINEMO_CALL(   84, GraphicsExportSetFlags,                     Word)
KINEMO_CALL(   85, GraphicsExportGetFlags,                     Word)

// ---- TIFF
KINEMO_CALL(  260, KMTIFFBuildExifDirectory, Word, Word)
