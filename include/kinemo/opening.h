// Opening movies.
//
// All calls answer a new movie, or NULL and an error, which is the movies error too. A movie lies in a file
// or in other data in the form that the saving calls of kinemo/movie_files.h write. noMovieFound when there
// is none. A server can answer that it has no such data (fnfErr), that it does not give it (permErr), or
// something else (ioErr); none answers: transferFailed.
//
// With newMovieAsyncOK the answer can be dataStillArriving: then call again a little later.
//
// A movie opens when the data of some of its tracks is missing; these are disabled, and GetMovieStatus
// (kinemo/movie_status.h) tells. unresolvedDataRef when none of its data is found. A track that is damaged is
// missing, and GetMovieStatus answers badMovieAtom; it stays in the file when the movie is saved there.
//
// `changed`, which may be NULL, tells that the movie's data was found elsewhere than it says; save the movie
// to keep the new places.
//
// A movie from a server knows nothing of this machine's files: data and movies that it names there count as
// missing, and are not in what is saved of it. What is added to it later may lie anywhere. A client that
// wants such files too opens the movie with a security policy of its own, which may be that of any other
// movie: the property 'ctxt'/'cops' in kinemo/movie_properties.h and kinemo/movie_creation.h.
#pragma once

#include "host/components.h"
#include "kinemo/callbacks.h"
#include "kinemo/movies.h"

// How a movie is opened, beside what kinemo/movies.h has. Only the low 16 bits count.
inline constexpr MovieFlags          //
    newMovieInPlaceOfThis{0x40},     // `movie` holds a movie that gets the content
    newMovieAsyncOK{0x100},          // data may still arrive: dataStillArriving while it is too little
    newMovieNoPartialImport{0x200},  // then no importer is asked to begin with what is there
    newMovieIdleImportOK{0x400},     // an importer may go on while the movie plays, see below
    newMovieWithoutUser{0x800},      // nothing is asked and shown, now or later on
    newMovieDontBlock{0x1000},       // an importer does not wait for data
    newMovieNoBrandImport{0x4000};   // with newMovieNoPartialImport: at most one importer is tried

// A movie in fragments grows while they arrive. Without newMovieIdleImportOK or newMovieAsyncOK the call
// returns when all are there. With them it returns at once, and MoviesTask adds the others: until
// GetMovieLoadState says that the movie is complete, it cannot be saved or exported, or be copied up to its
// present end (dataStillArriving), and callbacks at its end (kinemo/time_callbacks.h) may come at that one.

// How long each sample is to be that an importer makes. The version is 0.
struct ImportSampleDuration {
  std::int32_t version, duration, timeScale, reserved;
};

extern "C" {

// --- From anything

// What a data reference names: a movie file, or data of any format that there is an importer for. `id`, which
// may be NULL, is of a file's movie, as below.
OSErr NewMovieFromDataRef(Movie* movie, std::uint32_t flags, std::int16_t* id, Handle dataRef,
                          OSType dataRefType);
// What OpenMovieFile opened. `id`, which may be NULL, says which movie of the file is meant: the ID of a
// resource, 0 for the first one, or movieInDataForkResID; it comes back as that of the movie, and as 0 when
// an importer made it. The name of the resource is stored when an address is given.
OSErr NewMovieFromFile(Movie* movie, std::int16_t reference, std::int16_t* id, unsigned char* name,
                       std::uint32_t flags, bool* changed);

// --- From bytes that are known to hold a movie, and begin with it. In a file that was saved it lies behind
// the data: open that with NewMovieFromDataRef, also to save it again through a storage that is open.

// The handle stays the caller's. When it is a resource of an open file, the movie's data may lie there.
OSErr NewMovieFromHandle(Movie* movie, Handle stored, std::uint32_t flags, bool* changed);
// The data may lie where this data reference says.
OSErr NewMovieForDataRefFromHandle(Movie* movie, Handle stored, std::uint32_t flags, bool* changed,
                                   Handle dataRef, OSType dataRefType);
// At a place of an open data fork; -1 is the fork's present position.
OSErr NewMovieFromDataFork(Movie* movie, std::int16_t fork, std::int32_t offset, std::uint32_t flags,
                           bool* changed);
OSErr NewMovieFromDataFork64(Movie* movie, std::int16_t fork, std::int64_t offset, std::uint32_t flags,
                             bool* changed);
// What a procedure brings. The data reference, which may be NULL, says where the movie's data may lie.
OSErr NewMovieFromUserProc(Movie* movie, std::uint32_t flags, bool* changed, GetMovieUPP getData, Word refCon,
                           Handle dataRef, OSType dataRefType);
// At a place of what a data handler reads, which the first form takes to be the beginning.
OSErr NewMovieFromStorage(Movie* movie, std::uint32_t flags, ComponentInstance dataHandler);
OSErr NewMovieFromStorageOffset(Movie* movie, ComponentInstance dataHandler, std::int64_t offset,
                                std::uint32_t flags, bool* changed);

// --- What a movie says of its file

// A copy of the atom 'ftyp' that the movie is saved with. Without one the variable stays as it was.
OSErr KMGetMovieFileTypePublicHandle(Movie movie, Handle* atom);
OSErr KMSetMovieFileTypePublicHandle(Movie movie, Handle atom);
OSErr KMIsMovieFileTypeInfoEnabled(Movie movie, bool* enabled);
OSErr KMEnableMovieFileTypeInfo(Movie movie, bool enabled);

}  // extern "C"
