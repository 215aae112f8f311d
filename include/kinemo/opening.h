// Opening movies.
//
// All calls answer a new movie, or NULL and an error, which is the movies error too. A movie lies in a file
// or in other data in the form that the saving calls of kinemo/movie_files.h write. -2048 when there is none.
//
// `changed`, which may be NULL, tells that the movie's data was found elsewhere than it says; save the movie
// to keep the new places.
#pragma once

#include "host/components.h"
#include "kinemo/callbacks.h"
#include "kinemo/movies.h"

// How a movie is opened, beside MovieFlags. Only the low 16 bits count.
enum OpeningFlags : std::uint32_t {
  newMovieInPlaceOfThis = 0x40,  // `movie` holds a movie that gets the content
  newMovieAsyncOK = 0x100,       // the data may still be arriving
  newMovieWithoutUser = 0x800,   // nothing is asked and shown, now or later on
};

extern "C" {

// --- From bytes that are known to hold a movie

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
