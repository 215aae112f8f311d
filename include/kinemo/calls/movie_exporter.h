// Movie exporters ('spit'): writing movies in other formats.
//
// An exporter needs MovieExportToDataRef, with the flag exportsToHandles MovieExportToHandle, and with
// exporterValidates MovieExportValidate. What its description says about it is in kinemo/conversion.h. A track of
// NULL stands for the whole movie.
//
// It writes through a data handler: OpenADataHandler, DataHOpenForWrite, DataHWrite64 and DataHCloseForWrite. What a
// client wants to be replaced is out of the way before. So where data is already, it answers dupFNErr, or the end of
// that stays behind its own. ConvertMovieToDataRef makes the file, too; whoever calls MovieExportToDataRef itself makes
// an empty one first (DataHCreateFile). After an error the library takes away what it has written. With
// MovieExportSetProgressProc it can tell how far it is (progressExport in kinemo/progress.h); an error that the
// procedure answers ends the export. The example is examples/exporter.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(  128, MovieExportToHandle,                         Word, Word, Word, Word, Word)  // handle to fill, movie, only track, start, duration
KINEMO_CALL(  129, MovieExportToFile,                           Word, Word, Word, Word, Word)  // *file, movie, only track, start, duration
KINEMO_CALL(  131, MovieExportGetAuxiliaryData,                 Word, Word)                 // handle to fill, &type
KINEMO_CALL(  132, MovieExportSetProgressProc,                  Word, Word)                 // procedure, reference constant
KINEMO_CALL(  133, MovieExportSetSampleDescription,             Word, Word)
KINEMO_CALL(  134, MovieExportDoUserDialog,                     Word, Word, Word, Word, Word)  // movie, only track, start, duration, &cancelled
KINEMO_CALL(  135, MovieExportGetCreatorType,                   Word)                       // &creator
KINEMO_CALL(  136, MovieExportToDataRef,                        Word, Word, Word, Word, Word, Word)  // data reference, type, movie, only track, start, duration
KINEMO_CALL(  137, MovieExportFromProceduresToDataRef,          Word, Word)
KINEMO_CALL(  138, MovieExportAddDataSource,                    Word, Word, Word, Word, Word, Word)
KINEMO_CALL(  139, MovieExportValidate,                         Word, Word, Word)           // movie, only track, &valid
KINEMO_CALL(  140, MovieExportGetSettingsAsAtomContainer,       Word)                       // &atom container
KINEMO_CALL(  141, MovieExportSetSettingsFromAtomContainer,     Word)                       // atom container
KINEMO_CALL(  142, MovieExportGetFileNameExtension,             Word)                       // &extension, a four-character code
KINEMO_CALL(  143, MovieExportGetShortFileTypeString,           Word)                       // &string
KINEMO_CALL(  144, MovieExportGetSourceMediaType,               Word)                       // &type
KINEMO_CALL(  145, MovieExportSetGetMoviePropertyProc,          Word, Word)
KINEMO_CALL(  256, MovieExportNewGetDataAndPropertiesProcs,     Word, Word, Word, Word, Word, Word, Word, Word, Word)
KINEMO_CALL(  257, MovieExportDisposeGetDataAndPropertiesProcs, Word, Word, Word)
KINEMO_CALL(  258, MovieExportGetSettingsAsDictionary,          Word, Word)
KINEMO_CALL(  259, MovieExportSetSettingsFromDictionary,        Word, Word)

// ---- Text
KINEMO_CALL(  256, TextExportGetDisplayData,  Word)
KINEMO_CALL(  257, TextExportGetTimeFraction, Word)
KINEMO_CALL(  258, TextExportSetTimeFraction, Word)
KINEMO_CALL(  259, TextExportGetSettings,     Word)
KINEMO_CALL(  260, TextExportSetSettings,     Word)

// ---- Music
KINEMO_CALL(  256, MusicExportInitialize, Word, Word, Word, Word)
KINEMO_CALL(  257, MusicExportHeader,     Word, Word, Word, Word)
KINEMO_CALL(  258, MusicExportEvent,      Word, Word, Word, Word, Word)
KINEMO_CALL(  259, MusicExportTerminate,  Word, Word)

// ---- Export sessions
KINEMO_CALL(    0, KMMovieExportSessionInitializeFromSerializedState, Word, Word)
KINEMO_CALL(    1, KMMovieExportSessionCopySerializedState,       Word, Word)
KINEMO_CALL(    2, KMMovieExportSessionDoUserDialog)
KINEMO_CALL(    3, KMMovieExportSessionPerform,                   Word, Word, Word)
KINEMO_CALL(    4, KMMovieExportSessionTask,                      Word)
