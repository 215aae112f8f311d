// Aliases: bytes in a handle that find a file or folder again, also in another run and after it has moved.
// They are written into movie files as they lie in the handle.
//
// An alias records the item's name, its volume, its path, what tells it from all other files, and, when it
// was made from a file, the path from that file's folder. Two aliases of one file need not have the same
// bytes. The caller disposes of the handles. Calls answer paramErr for a handle that holds no sound alias,
// and every out-parameter may be NULL unless a line says otherwise.
#pragma once

#include <string>

#include "host/files.h"

// ---- Making. `alias` is needed.

// An alias of an item that exists. `from` is the file that will refer to it, or NULL. The minimal forms
// record no path from a file.
OSErr FSNewAlias(const FSRef* from, const FSRef* target, Handle* alias);
OSErr FSNewAliasMinimal(const FSRef* target, Handle* alias);
OSErr NewAlias(const FSSpec* from, const FSSpec* target, Handle* alias);
OSErr NewAliasMinimal(const FSSpec* target, Handle* alias);

// An alias of the item of that name in a folder. When the item is missing they answer fnfErr and make the
// alias all the same.
OSErr FSNewAliasUnicode(const FSRef* from, const FSRef* folder, std::size_t length, const UniChar* name,
                        Handle* alias, bool* isFolder);
OSErr FSNewAliasMinimalUnicode(const FSRef* folder, std::size_t length, const UniChar* name, Handle* alias,
                               bool* isFolder);

// ---- Resolving

// Tries the path from the file, then the recorded path, and does not search. `changed`: the item was found
// elsewhere than recorded, and UpdateAlias would note it. `target` is needed.
// When only the item is missing, ResolveAlias answers fnfErr and fills the target with where it would
// be; dirNFErr when its folder is gone too. FSResolveAlias answers the same errors and no target.
OSErr ResolveAlias(const FSSpec* from, Handle alias, FSSpec* target, bool* changed);
OSErr FSResolveAlias(const FSRef* from, Handle alias, FSRef* target, bool* changed);

// How widely to search. Other bits are allowed and change nothing here: nothing is mounted, and nobody is
// asked. Hidden folders are left out, and searches end after some seconds, which those that follow one another
// share.
enum : std::uint32_t {
  searchAllVolumes = 0x8,       // the name anywhere below the home folder, below what is left of the recorded
                                // path, and on the disks of users
  searchNearby = 0x100,         // the name beside the file and in the recorded folder
  searchMore = 0x200,           // the name anywhere below these two folders
  searchRelativeFirst = 0x400,  // the path from the file before the recorded one
  searchFileNumberFirst = 0x800  // the file itself, whatever it is called now, before all others
};

// Gets each candidate and answers true to pass it over. Gets NULL at least every 256 items of a search.
// Setting `quit` ends it with userCanceledErr.
using AliasFilter = bool (*)(const CatalogRecord* candidate, bool* quit, void* context);

// Looks for the item by the two paths and then as widely as the rules say. `count` is the room in the list
// and comes back as the number found, which is 0 after an error; fnfErr when there is none. `needsUpdate`:
// the first one lies elsewhere than recorded, or its volume has another name now.
OSErr MatchAlias(const FSSpec* from, std::uint32_t rules, Handle alias, std::int16_t* count, FSSpec* list,
                 bool* needsUpdate, AliasFilter filter, void* context);
OSErr FSMatchAlias(const FSRef* from, std::uint32_t rules, Handle alias, std::int16_t* count, FSRef* list,
                   bool* needsUpdate, AliasFilter filter, void* context);

// Records the target anew in the same handle. `changed`: its bytes are others now.
OSErr UpdateAlias(const FSSpec* from, const FSSpec* target, Handle alias, bool* changed);
OSErr FSUpdateAlias(const FSRef* from, const FSRef* target, Handle alias, bool* changed);

// Lets the alias lead to this very file, wherever that is later, and never to another one of its name.
// Without a file it leads nowhere, whatever has the name. That ends when the alias is updated.
OSErr BindAlias(Handle alias, const FSRef* file);
bool IsAliasBound(Handle alias);

// ---- Alias files, which are symbolic links. Replaces a link by what it leads to, one step or, to follow
// chains, all of them; any other item stays as it is. fnfErr, and the same item, when it leads nowhere.
OSErr ResolveAliasFile(FSSpec* spec, bool followChains, bool* isFolder, bool* wasAlias);
OSErr FSResolveAliasFile(FSRef* item, bool followChains, bool* isFolder, bool* wasAlias);

// ---- What an alias records

// Index 0: the target's name; -1: the volume's. In Halden Roman, cut to the room there is.
OSErr GetAliasInfo(Handle alias, std::int16_t index, Str63 text);

// `path` is the recorded path as FSRefMakePath would answer it. `isLocal`: whether the path leads to this
// machine; fnfErr when that cannot be told, because nothing of the path is there.
OSErr FSCopyAliasInfo(Handle alias, HFSUniStr255* targetName, HFSUniStr255* volumeName, std::string* path,
                      bool* isLocal);

// The target's creation date as recorded, in seconds since 1904 (UTC), lies here as a big-endian number.
inline constexpr Size aliasCreationDateOffset = 118;
