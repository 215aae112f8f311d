// Aliases from and to folders with names, paths and URLs. Nobody is asked and nothing is searched for; the
// caller disposes of what it gets.
#pragma once

#include "host/aliases.h"
#include "host/mirel/url.h"

// The folder that holds the target, which itself may be missing, and the target's name. `from` is the file
// that refers to it; it, the name and `changed` may be NULL.
[[nodiscard]] OSErr KMFSResolveAliasUnicode(const FSRef* from, Handle alias, FSRef* folder,
                                            HFSUniStr255* name, bool* changed);
[[nodiscard]] OSErr KMFSResolveAliasMRString(const FSRef* from, Handle alias, FSRef* folder,
                                             MRStringRef* name, bool* changed);

// The item at the POSIX path that a part of the string holds.
[[nodiscard]] OSErr KMFSMakeRefFromMRStringPath(MRStringRef string, MRIndex location, MRIndex length,
                                                FSRef* item, bool* isFolder);

// Aliases of an item by its folder and name. fnfErr, with an alias, when the item is missing.
[[nodiscard]] OSErr KMFSNewAliasMinimalMRString(const FSRef* folder, MRStringRef name, Handle* alias,
                                                bool* isFolder);
[[nodiscard]] OSErr KMFSNewAliasMRString(const FSRef* from, const FSRef* folder, MRStringRef name,
                                         Handle* alias, bool* isFolder);

// The name of an FSSpec in UTF-16.
[[nodiscard]] OSErr Str255ToHFSUniStr255(ConstStr255Param text, HFSUniStr255* name);
// "Disk:folder:name" as text in a handle, or NULL.
Handle PathNameFromFSSpec(const FSSpec* spec);
TextEncoding FindApplicationEncoding();

// URLs here are text in UTF-8 with a closing zero. Only those that begin with "file:" have an alias.
[[nodiscard]] OSErr KMAliasToURL(Handle alias, Handle* url);
[[nodiscard]] OSErr KMMRURLToAlias(MRURLRef url, Handle* alias);
// `anchor` is the folder at which a relative URL begins, or NULL.
[[nodiscard]] OSErr KMURLToAliasOnAnchor(const FSRef* anchor, Handle url, Handle* alias);
[[nodiscard]] OSErr KMURLToAlias(Handle url, Handle* alias);
