// Conversion: making movie files of files in other formats, and writing movies in other formats.
//
// Plug-ins do the work: movie importers ('eat ') and movie exporters ('spit'). The library chooses one by
// what the file is or shall be, unless the caller gives one: a component, which is opened and closed here, or
// an open instance, which stays the caller's. Every call leaves its error as the movies error. What a failed
// call has begun to write is gone again, and a file that it was to replace is as it was.
#pragma once

#include "host/components.h"
#include "host/files.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"

enum ConversionFlags : std::uint32_t {
  conversionShowsDialog = 0x2,          // the user is asked, and can cancel: userCanceledErr
  conversionOffersOnlyExporters = 0x4,  // the dialog has no movie files
  // What is there already, as when the user has said so in the dialog. Else exporters may write on it; those
  // for 'MooV' and 'WAVE' answer dupFNErr.
  conversionReplacesFile = 0x80000000u,
};

// What can stand for an exporter: a movie file that refers to the movie's data, or one that holds it all.
inline const auto exportAsReferenceMovie = reinterpret_cast<ComponentInstance>(std::intptr_t{1});
inline const auto exportAsWholeMovie = reinterpret_cast<ComponentInstance>(std::intptr_t{2});

// What an exporter says of itself, in the flags of its description (host/components.h). Its subtype is the
// type of the files that it writes, its manufacturer the only type of media that it takes; or 0, and then it
// exports a single track only with exporterNamesMediaType. For importers see kinemo/importers.h.
enum ExporterFlags : std::uint32_t {
  exportsToHandles = 0x8,            // needs MovieExportToHandle
  exportsMovies = 0x10,              // needs MovieExportToDataRef
  exporterHasDialog = 0x20,          // needs MovieExportDoUserDialog
  exporterValidates = 0x10000,       // needs MovieExportValidate; else it is offered for every movie
  exporterWantsResources = 0x20000,  // gets a file that can have resources beside its data
  exporterNamesMediaType =
      0x80000,  // needs MovieExportGetSourceMediaType; else its manufacturer is that, or 0
};

extern "C" {

// --- To movies. A file that is a movie already gives a movie that refers to it, and so does one whose data
// plays from where it lies, such as a WAVE file: it must stay, unless you flatten the movie
// (kinemo/flattening.h). The progress procedure may be NULL, or defaultMovieProgress. noHandlerFound: no
// importer takes the file; paramErr: it would be replaced itself.

// The new movie goes into the data fork, or with an `id` other than movieInDataForkResID becomes a resource;
// 0 chooses its ID and tells it. A creator of 0 is that of the input.
OSErr ConvertFileToMovieFile(const FSSpec* input, const FSSpec* output, OSType creator, std::int16_t script,
                             std::int16_t* id, std::uint32_t flags, ComponentInstance importer,
                             MovieProgressUPP progress, Word refCon);
void ConvertDataRefToMovieDataRef(Handle input, OSType inputType, Handle output, OSType outputType,
                                  OSType creator, std::uint32_t flags, ComponentInstance importer,
                                  MovieProgressUPP progress, Word refCon);

// --- From movies. A track means that only this one is exported. 0 as the type of the file: that of the
// exporter; as its creator: the program that such files belong to. The movie's own progress procedure hears
// of it. Without a dialog the output is needed; with one it is only a proposal. handlerNotOpened: nobody writes
// such files, or not of this movie. noTrackAtIndex: it has nothing for them, as a silent one for 'WAVE'.
//
// An open exporter can be given settings first (MovieExportSetSettingsFromAtomContainer, in
// kinemo/calls/movie_exporter.h). That for 'WAVE' takes an atom 'wave' 1 of 8 big-endian bytes: the rate (4),
// how many channels (2), up to 2, and how many bits (2), 16 or 24. 0 for the rate or the channels is the
// movie's own.

// The user's choice comes back in `output`. The `id` is only for a movie file.
void ConvertMovieToFile(Movie movie, Track onlyTrack, FSSpec* output, OSType fileType, OSType creator,
                        std::int16_t script, std::int16_t* id, std::uint32_t flags,
                        ComponentInstance exporter);
OSErr ConvertMovieToDataRef(Movie movie, Track onlyTrack, Handle output, OSType outputType, OSType fileType,
                            OSType creator, std::uint32_t flags, ComponentInstance exporter);

// A part of the movie as data of that type, in place of what the handle has. Without a handle it goes on the
// clipboard, beside what is there.
void PutMovieIntoTypedHandle(Movie movie, Track track, OSType type, Handle data, TimeValue start,
                             TimeValue duration, std::uint32_t flags, ComponentInstance exporter);

}  // extern "C"
