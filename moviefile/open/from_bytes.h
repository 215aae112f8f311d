// Opening movies whose place in the data is known. The calls that clients have too are described in
// kinemo/opening.h; the others take the options of the new movie as well, which may be NULL.
#pragma once

#include "kinemo/opening.h"
#include "movie/movie.h"

[[nodiscard]] OSErr NewMovieFromHandle_priv(Movie* movie, Handle stored, std::uint32_t flags, bool* changed);
[[nodiscard]] OSErr NewMovieFromHandlePriv(Movie* movie, Handle stored, std::uint32_t flags, bool* changed,
                                           const MovieCreationOptions* options);
[[nodiscard]] OSErr NewMovieForDataRefFromHandle_priv(Movie* movie, Handle stored, std::uint32_t flags,
                                                      bool* changed, Handle dataRef, OSType dataRefType);
[[nodiscard]] OSErr NewMovieFromDataFork_priv(Movie* movie, std::int16_t fork, std::int32_t offset,
                                              std::uint32_t flags, bool* changed);
[[nodiscard]] OSErr NewMovieFromDataFork64_priv(Movie* movie, std::int16_t fork, std::int64_t offset,
                                                std::uint32_t flags, bool* changed);
[[nodiscard]] OSErr NewMovieFromDataFork64Priv(Movie* movie, std::int16_t fork, std::int64_t offset,
                                               std::uint32_t flags, bool* changed,
                                               const MovieCreationOptions* options);
// The place and size of the movie atom are known already. `alias` is the file's.
[[nodiscard]] OSErr NewMovieFromDataForkDoGuts_priv(Movie* movie, Handle alias, std::int16_t fork,
                                                    std::int64_t offset, std::uint32_t size,
                                                    std::uint32_t flags, bool* changed,
                                                    const MovieCreationOptions* options);
[[nodiscard]] OSErr NewMovieFromUserProc_priv(Movie* movie, std::uint32_t flags, bool* changed,
                                              GetMovieUPP getData, Word refCon, Handle dataRef,
                                              OSType dataRefType);
// `source`: of the type of the data reference, when the movie came from elsewhere, and what is relative in it
// counts from there.
[[nodiscard]] OSErr NewMovieFromUserProcPriv(Movie* movie, std::uint32_t flags, bool* changed,
                                             GetMovieUPP getData, Word refCon, Handle dataRef,
                                             OSType dataRefType, const MovieCreationOptions* options,
                                             Handle source = nullptr);
[[nodiscard]] OSErr NewMovieFromStorage_priv(Movie* movie, std::uint32_t flags,
                                             ComponentInstance dataHandler);
[[nodiscard]] OSErr NewMovieFromStorageOffset_priv(Movie* movie, ComponentInstance dataHandler,
                                                   std::int64_t offset, std::uint32_t flags, bool* changed);
[[nodiscard]] OSErr NewMovieFromStorageOffsetPriv(Movie* movie, ComponentInstance dataHandler,
                                                  std::int64_t offset, std::uint32_t flags, bool* changed,
                                                  const MovieCreationOptions* options);

// For NewMovieFromUserProcPriv: brings what a data handler reads; the Word is the address of a StoragePlace.
struct StoragePlace {
  ComponentInstance dataHandler;
  std::int64_t position;
  std::uint32_t size = 0;  // of the movie atom, when what lies at the position does not say it
};
[[nodiscard]] OSErr newMovieFromDataRef64GetProc(std::int32_t offset, std::int32_t size, void* destination,
                                                 Word place);
