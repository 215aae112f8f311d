// Running importers on data that is to become a movie.
//
// All take the flags and options of an opening call (see kinemo/opening.h) and treat `movie` as it does: it
// receives a new movie or NULL, or holds the one that gets the content.
#pragma once

#include "host/components.h"
#include "host/files.h"
#include "kinemo/errors.h"
#include "movie/movie.h"

// What an importer answered after which no other one is asked: this thread may not have it, or the client has disposed
// of the movie.
constexpr bool endsSearch(OSErr error) { return error == componentNotThreadSafeErr || error == invalidMovie; }

[[nodiscard]] OSErr newMovieFromDataRefFromComponent(Movie* movie, Component importer, Handle dataRef,
                                                     OSType dataRefType, std::uint32_t flags,
                                                     const MovieCreationOptions* options);
// Serves importers that only know files as well.
[[nodiscard]] OSErr newMovieFromFileFromComponent(Movie* movie, Component importer, const FSRef* file,
                                                  std::uint32_t flags, const MovieCreationOptions* options);

// Tries the importers that declare one of the file's brands, in the order of the brands. `fileType` is the
// atom 'ftyp'.
[[nodiscard]] OSErr NewMovieFromDataRefWithFileTypeAtom(Movie* movie, std::uint32_t flags, Handle dataRef,
                                                        OSType dataRefType, Handle fileType,
                                                        const MovieCreationOptions* options);

// For text that begins with the subtype of its importer and 'text': the importer gets what lies between the
// two places.
[[nodiscard]] OSErr importText(Movie* movie, OSType subtype, std::int64_t start, std::int64_t end,
                               Handle dataRef, OSType dataRefType, std::uint32_t flags,
                               const MovieCreationOptions* options);

// Lets the component that follows movies in fragments go on with a movie that has some.
[[nodiscard]] OSErr importFragments(Movie* movie, Handle dataRef, OSType dataRefType, std::uint32_t flags,
                                    const MovieCreationOptions* options);

// Tells an importer what the client wishes, as far as it can be told.
void setMovieImportPropertiesFromMovieContext(const MovieCreationOptions* options,
                                              ComponentInstance importer);

// Hands an importer that goes on loading to the movie; the variable is then empty.
[[nodiscard]] OSErr addIdlingImporter(Movie movie, OwnedInstance* importer);
