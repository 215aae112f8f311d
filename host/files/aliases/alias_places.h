// Where an alias says that its target is, and looking for it elsewhere. All paths are canonical.
#pragma once

#include <string>
#include <vector>

#include "host/aliases.h"
#include "host/files/aliases/alias_format.h"

// The recorded path as it leads today, and that from a file; empty when the folder is gone, or without a
// file.
std::string recordedPlace(const AliasContents& alias);
std::string placeFromFile(const AliasContents& alias, const std::string& from);

// Whether there is something at the path that the alias may lead to.
bool isTarget(const AliasContents& alias, const std::string& path);

struct AliasSearch {
  std::uint32_t rules;
  std::size_t room;  // how many to find
  AliasFilter filter;
  void* context;
};

// Finds up to `room` items, the likeliest first. userCanceledErr when the filter ended the search.
[[nodiscard]] OSErr searchForAlias(const AliasContents& alias, const std::string& from,
                                   const AliasSearch& search, std::vector<std::string>* found);
