// Finding the file behind an alias: near where it was, then with a search that the user can stop, and at last
// by asking the user.
//
// The rules are those of the host's search (host/aliases.h), and two more. A search with `searchAllVolumes`
// or `searchMore` shows its progress. With a media, whose data reference of that index is meant, files that
// may be others of the same name are passed over: only the user can choose them.
//
// `changed`, which may be NULL, tells that the file was found elsewhere than recorded; the alias then records
// its new place, except with the flag `keepAlias`. A thread that opens only thread-safe components searches
// nothing and asks nobody.
#pragma once

#include "host/aliases.h"
#include "kinemo/types.h"

inline constexpr std::uint32_t searchMountsVolumes = 0x1, searchWithoutUser = 0x2;
inline constexpr std::uint32_t keepAlias = 0x1;

extern "C" {

// A new alias of a file, which need not exist; its folder does. `minimal`: without a path from other files.
OSErr KMNewAlias(const FSSpec* file, Handle* alias, bool minimal);

// `from` is the file that refers to the target, or an alias of it; it may be NULL, and one that is not found
// does not count.
OSErr DorvikResolveAlias(Handle alias, const FSSpec* from, std::uint32_t rules, FSSpec* target, bool* changed,
                         Media media, std::int16_t dataRefIndex);
OSErr DorvikResolveAliasWithFlags(Handle alias, const FSSpec* from, std::uint32_t rules, FSSpec* target,
                                  bool* changed, Media media, std::int16_t dataRefIndex, std::uint32_t flags);
OSErr DorvikResolveAlias2(Handle alias, Handle from, std::uint32_t rules, FSSpec* target, bool* changed,
                          Media media, std::int16_t dataRefIndex);
OSErr DorvikResolveAlias2WithFlags(Handle alias, Handle from, std::uint32_t rules, FSSpec* target,
                                   bool* changed, Media media, std::int16_t dataRefIndex,
                                   std::uint32_t flags);
OSErr DorvikFSResolveAlias(Handle alias, const FSRef* from, std::uint32_t rules, FSRef* target, bool* changed,
                           Media media, std::int16_t dataRefIndex);
OSErr DorvikFSResolveAliasWithFlags(Handle alias, const FSRef* from, std::uint32_t rules, FSRef* target,
                                    bool* changed, Media media, std::int16_t dataRefIndex,
                                    std::uint32_t flags);
OSErr DorvikFSResolveAlias2(Handle alias, Handle from, std::uint32_t rules, FSRef* target, bool* changed,
                            Media media, std::int16_t dataRefIndex);
OSErr DorvikFSResolveAlias2WithFlags(Handle alias, Handle from, std::uint32_t rules, FSRef* target,
                                     bool* changed, Media media, std::int16_t dataRefIndex,
                                     std::uint32_t flags);

// Finds a media's file while a movie is opened, and asks the user when all searches fail. `movieFlags` are
// those that the movie is opened with: 0x2 no wide search, 0x4 do not ask, 0x2000 mount nothing at first.
// userCanceledErr when the user gave up, now or for another file of the same movie; unresolvedDataRef when no
// file was chosen.
OSErr DKResolveAlias(Handle alias, Handle from, std::uint32_t movieFlags, bool* changed, Media media,
                     std::int16_t dataRefIndex);

}  // extern "C"
