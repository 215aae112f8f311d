// Saving movies among the atoms of a movie file:
//
//   ftyp   what kind of file it is; a place is kept for it while media data is written
//   wide   room for a long size of the next atom
//   mdat   media data, open until a movie is saved
//   moov   the movie; older ones become 'free'
#pragma once

#include "moviefile/files/storage.h"

// Puts the movie behind everything that is there.
[[nodiscard]] OSErr addMovieToStorage(Movie movie, MovieStorage& storage);
// The same in place of the movie that is there, when it fits.
[[nodiscard]] OSErr updateMovieInStorage(Movie movie, MovieStorage& storage);

// The same with a movie atom that is saved elsewhere too: both places get the same bytes. `movie` may be
// NULL.
[[nodiscard]] OSErr saveAtomInStorage(Movie movie, MovieStorage& storage, Handle atom);
// Its place becomes free.
[[nodiscard]] OSErr removeFirstMovieFromStorage(MovieStorage& storage);

// A new handle with the atom 'ftyp' of this library. `size` may be NULL.
[[nodiscard]] OSErr KMCreateFileTypeAtomWithKMBrandCurrentVersion_priv(Handle* atom, std::uint32_t* size);
