// Finding the file behind an alias, inside the library. The calls are described in kinemo/aliases.h.
#pragma once

#include <vector>

#include "host/dialogs.h"
#include "kinemo/aliases.h"
#include "moviefile/former_data.h"

[[nodiscard]] OSErr KMNewAlias_priv(const FSSpec* file, Handle* alias, bool minimal);
// The alias of the file behind an open fork.
[[nodiscard]] OSErr PiltAliasFromOpenFile_priv(std::int16_t reference, Handle* alias);

[[nodiscard]] OSErr DorvikResolveAlias_priv(Handle alias, const FSSpec* from, std::uint32_t rules,
                                            FSSpec* target, bool* changed, Media media,
                                            std::int16_t dataRefIndex);
[[nodiscard]] OSErr DorvikResolveAliasWithFlags_priv(Handle alias, const FSSpec* from, std::uint32_t rules,
                                                     FSSpec* target, bool* changed, Media media,
                                                     std::int16_t dataRefIndex, std::uint32_t flags);
[[nodiscard]] OSErr DorvikResolveAlias2_priv(Handle alias, Handle from, std::uint32_t rules, FSSpec* target,
                                             bool* changed, Media media, std::int16_t dataRefIndex);
[[nodiscard]] OSErr DorvikResolveAlias2WithFlags_priv(Handle alias, Handle from, std::uint32_t rules,
                                                      FSSpec* target, bool* changed, Media media,
                                                      std::int16_t dataRefIndex, std::uint32_t flags);
[[nodiscard]] OSErr DorvikFSResolveAlias_priv(Handle alias, const FSRef* from, std::uint32_t rules,
                                              FSRef* target, bool* changed, Media media,
                                              std::int16_t dataRefIndex);
[[nodiscard]] OSErr DorvikFSResolveAliasWithFlags_priv(Handle alias, const FSRef* from, std::uint32_t rules,
                                                       FSRef* target, bool* changed, Media media,
                                                       std::int16_t dataRefIndex, std::uint32_t flags);
[[nodiscard]] OSErr DorvikFSResolveAlias2_priv(Handle alias, Handle from, std::uint32_t rules, FSRef* target,
                                               bool* changed, Media media, std::int16_t dataRefIndex);
[[nodiscard]] OSErr DorvikFSResolveAlias2WithFlags_priv(Handle alias, Handle from, std::uint32_t rules,
                                                        FSRef* target, bool* changed, Media media,
                                                        std::int16_t dataRefIndex, std::uint32_t flags);
[[nodiscard]] OSErr DKResolveAlias_priv(Handle alias, Handle from, std::uint32_t movieFlags, bool* changed,
                                        Media media, std::int16_t dataRefIndex);

// Dialogs say the name of the alias's file for ^0.
void nameInDialogs(Handle alias);

class SearchProgress;

// What the filters of a search know of the missing file.
struct AliasSearchContext {
  Media media = nullptr;
  std::int16_t dataRefIndex = 0;
  SearchProgress* progress = nullptr;  // where a dialog may show it
  Handle alias = nullptr;              // of the missing file
  std::vector<FSRef> places;           // where it leads without a search
  std::vector<DataUser> users = {};    // of the missing file, once somebody has asked
  Str255 name = {};
};

// The filter of the host's search, which shows its progress and lets the user stop it. A wrong file would play in
// place of the missing one, and be recorded in the film. So where the alias leads any file will do that is not
// known to be another; elsewhere only the same one, or a film with the same samples. All others the user chooses.
bool myAliasFilter(const CatalogRecord* candidate, bool* quit, void* context);
// For the panel in which the user locates a file, by the context in the process record. What can be it is
// shown. What has the same samples stands first, then what has about its size, or its name.
bool lostFileFilter(const CatalogRecord* candidate);
int suitsAsLostFile(const CatalogRecord* candidate);
// What the film knows of the missing file, if that is this one.
FormerData dataOf(AliasSearchContext* lost, const FSSpec& file);
// Whether the file has the bytes that the media remembers.
Likeness compareBytes(const AliasSearchContext& lost, const FSSpec& file);
// The same for a file elsewhere. There bytes that are the same do not prove that it is the clip: short samples, and those of
// copies that were changed later, are found in several films.
Likeness compareWithLost(AliasSearchContext* lost, const FSSpec& file);
// Whether all samples of the media may lie in the file.
bool isLargeEnough(AliasSearchContext* lost, const FSSpec& file);

// False for a volume whose files the host reaches through another file system.
bool DorvikIsFastVolume_priv(std::int16_t volume);
// Forgets what was kept for a volume.
void DorvikUnmountVolTailPatch_priv(std::int16_t volume);
