// Opening the movie of a file that is open already. NewMovieFromFile is described in kinemo/opening.h.
#pragma once

#include "host/files.h"
#include "movie/movie.h"

[[nodiscard]] OSErr NewMovieFromFile_priv(Movie* movie, std::int16_t reference, std::int16_t* id,
                                          unsigned char* name, std::uint32_t flags, bool* changed);
[[nodiscard]] OSErr NewMovieFromFilePriv(Movie* movie, std::int16_t reference, std::int16_t* id,
                                         unsigned char* name, std::uint32_t flags, bool* changed,
                                         const MovieCreationOptions* options);

// What the data fork of a file says. `how`: dataForkHadText, dataForkHadBrands, or 0 for a movie atom. The
// error -2170 says that the file is of another format.
enum : std::uint32_t { dataForkHadText = 1, dataForkHadBrands = 2 };
[[nodiscard]] OSErr PrivateNewMovieFromDataForkUnicode_priv(Movie* movie, const FSRef* file,
                                                            std::uint32_t flags, bool* changed,
                                                            std::uint32_t* how,
                                                            const MovieCreationOptions* options);
[[nodiscard]] OSErr PrivateNewMovieFromDataFork_priv(Movie* movie, const FSSpec* file, std::uint32_t flags,
                                                     bool* changed, std::uint32_t* how,
                                                     const MovieCreationOptions* options);

// Tries importers for the file's type, then for its extension, then those for still images. With `first` only
// importers that want to be asked first. The previous error is answered when there is nothing better to say.
[[nodiscard]] OSErr getNewMovieFromFileUsingImporters(Movie* movie, const FSRef* file, std::uint32_t flags,
                                                      bool first, OSErr previousError,
                                                      const MovieCreationOptions* options);

// What a data handler must be able to do for a file that is opened with these permissions.
std::uint32_t KMMapFileMgrPermsToGetDataHandlerFlags_priv(std::int8_t permissions);
