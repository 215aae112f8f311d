// Movie importers ('eat '): making movies of other formats.
//
// An importer needs MovieImportDataRef; what its description says about it is in kinemo/importers.h. Samples that
// it puts into memory (data references 'hndl') stay until the program ends, since other movies may use them: a
// whole film belongs in a file.
//
// One that reads bit by bit says importsWhileIdled in its description. When it is told importMayGoOn, it may
// return with a part of the film, or none, and answer importGoesOn. From then on it belongs to the movie, and
// needs MovieImportIdle, which adds the next part whenever the movie is served, and answers importHasFinished
// when nothing more comes. An error alone does not end it, since its server may come back: it is called again, and
// the movie cannot be saved. One that gives up answers the error and importHasFinished. The idle manager of MovieImportSetIdleManager says
// when that is: now, unless the importer sets another time. MovieImportGetLoadState tells programs how far it is
// (LoadState in kinemo/movie_status.h). Who lacks it counts as reading until it has finished, and the movie
// cannot be saved before; an error that it answers is the movie's. MovieImportEstimateCompletionTime tells how long
// it takes until the film has all: a value of 0x7FFFFFFF where nobody knows, as while it is recorded, 0 when nothing
// more is expected. Who is not told importMayGoOn reads all at once. The example, examples/importer, always
// does.
#pragma once

#include "kinemo/calls/call.h"

// What an importer is told, and what it answers ("what it did"), in bits.
enum MovieImportFlags : std::uint32_t {
  importMayGoOn = 0x10,  // told
  importGoesOn = 0x20,   // answered
  importHasFinished = 0x40,
};

KINEMO_CALL(    1, MovieImportHandle,                       Word, Word, Word, Word, Word, Word, Word, Word)  // data, movie, track, &used track, start, &duration, flags, &what it did
KINEMO_CALL(    2, MovieImportFile,                         Word, Word, Word, Word, Word, Word, Word, Word)  // *file, movie, track, &used track, start, &duration, flags, &what it did
KINEMO_CALL(    3, MovieImportSetSampleDuration,            Word, Word)                     // duration, time scale
KINEMO_CALL(    4, MovieImportSetSampleDescription,         Word, Word)
KINEMO_CALL(    5, MovieImportSetMediaFile,                 Word)                           // alias
KINEMO_CALL(    6, MovieImportSetDimensions,                Word, Word)
KINEMO_CALL(    7, MovieImportSetChunkSize,                 Word)
KINEMO_CALL(    8, MovieImportSetProgressProc,              Word, Word)                     // procedure, reference constant
KINEMO_CALL(    9, MovieImportSetAuxiliaryData,             Word, Word)
KINEMO_CALL(   10, MovieImportSetFromScrap,                 bool)                           // from the clipboard
KINEMO_CALL(   11, MovieImportDoUserDialog,                 Word, Word, Word)               // *file or NULL, data, &cancelled
KINEMO_CALL(   12, MovieImportSetDuration,                  Word)                           // duration
KINEMO_CALL(   13, MovieImportGetAuxiliaryDataType,         Word)
KINEMO_CALL(   14, MovieImportValidate,                     Word, Word, Word)               // *file, data, &valid
KINEMO_CALL(   15, MovieImportGetFileType,                  Word)                           // &type
KINEMO_CALL(   16, MovieImportDataRef,                      Word, Word, Word, Word, Word, Word, Word, Word, Word)  // data reference, type, movie, track, &used track, start, &duration, flags, &what it did
KINEMO_CALL(   17, MovieImportGetSampleDescription,         Word, Word)
KINEMO_CALL(   18, MovieImportGetMIMETypeList,              Word)                           // &atom container
KINEMO_CALL(   19, MovieImportSetOffsetAndLimit,            Word, Word)                     // offset, limit
KINEMO_CALL(   20, MovieImportGetSettingsAsAtomContainer,   Word)                           // &atom container
KINEMO_CALL(   21, MovieImportSetSettingsFromAtomContainer, Word)                           // atom container
KINEMO_CALL(   22, MovieImportSetOffsetAndLimit64,          Word, Word)                     // *offset, *limit
KINEMO_CALL(   23, MovieImportIdle,                         Word, Word)                     // flags, &what it did
KINEMO_CALL(   24, MovieImportValidateDataRef,              Word, Word, Word)               // data reference, type, &valid
KINEMO_CALL(   25, MovieImportGetLoadState,                 Word)                           // &state
KINEMO_CALL(   26, MovieImportGetMaxLoadedTime,             Word)                           // &time
KINEMO_CALL(   27, MovieImportEstimateCompletionTime,       Word)                           // &time left (TimeRecord)
KINEMO_CALL(   28, MovieImportSetDontBlock,                 bool)                           // does not wait for data
KINEMO_CALL(   29, MovieImportGetDontBlock,                 Word)
KINEMO_CALL(   30, MovieImportSetIdleManager,               Word)                           // idle manager
KINEMO_CALL(   31, MovieImportSetNewMovieFlags,             Word)                           // flags
KINEMO_CALL(   32, MovieImportGetDestinationMediaType,      Word)
KINEMO_CALL(   33, MovieImportSetMediaDataRef,              Word, Word)
KINEMO_CALL(   34, MovieImportDoUserDialogDataRef,          Word, Word, Word)               // data reference, type, &isCancelled

// ---- MIDI
KINEMO_CALL(  256, MIDIImportGetSettings, Word)
KINEMO_CALL(  257, MIDIImportSetSettings, Word)
