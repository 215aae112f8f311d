// Where an alias leads, also when the file is still to be made, and the ways between aliases and URLs.
#pragma once

#include "host/aliases.h"
#include "host/memory.h"

// A file by its folder and name.
struct Place {
  FSRef folder;
  HFSUniStr255 name;
};

// Finds the file, also near the place that the alias records, and brings the alias up to date. `from` is the
// file that refers to it, or NULL.
[[nodiscard]] OSErr findFile(const FSRef* from, Handle alias, FSRef* file);

// Where the file is or would be; dirNFErr when its folder is missing too.
[[nodiscard]] OSErr findPlace(Handle alias, Place* place);

// An alias of the item of that name, which may be missing.
[[nodiscard]] OSErr aliasOfPlace(const Place& place, Handle* alias);

// "file:" URLs, as 'url ' references have them. A relative one begins at the file `from`.
[[nodiscard]] OSErr aliasFromURL(const FSRef* from, Handle url, Handle* alias);
[[nodiscard]] OSErr urlFromAlias(Handle alias, Handle* url);
