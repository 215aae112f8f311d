// Files: naming items, asking the catalog, creating, deleting, and reading and writing forks.
//
// An item is named in one of two ways. An `FSRef` stands for one item by a number, is copied by value and is
// good for the life of the process. An `FSSpec` is a volume, the number of a folder and a name; the item need
// not exist. Either leads to the other, and however an item was reached, it comes out the same.
//
// Volumes: the root of the machine is the volume "Halden", reference -1. Each folder or link in the folder
// `Volumes` of the host's own folder is a further one. Paths that begin with /System/, /Library/ or /Volumes/
// lead to the host's own folder.
//
// Names: an FSSpec carries Halden Roman, all other names UTF-16. A ":" in a Linux name appears as "/" and
// the other way round. A name that does not fit an FSSpec gets a short form with a number in it, by
// which every call here finds the item again.
//
// A symbolic link is an item of its own: a file, which opens as what it leads to. See ResolveAliasFile.
//
// All calls may be made on any thread, and every out-parameter may be NULL unless a line says otherwise.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/errors.h"
#include "host/mirel/object.h"
#include "host/types.h"

// Opaque. All zero names nothing; calls answer paramErr for it.
struct FSRef {
  std::uint8_t hidden[80];
};

#pragma pack(push, 2)
struct FSSpec {
  std::int16_t volume;
  std::int32_t folder;  // the number of the folder that holds the item
  Str63 name;
};

// UTC, since 1 January 1904.
struct UTCDateTime {
  std::uint16_t highSeconds;
  std::uint32_t lowSeconds;
  std::uint16_t fraction;  // in 1/65536 seconds
  constexpr bool operator==(const UTCDateTime& o) const {
    return highSeconds == o.highSeconds && lowSeconds == o.lowSeconds && fraction == o.fraction;
  }
};
#pragma pack(pop)
static_assert(sizeof(FSSpec) == 70 && alignof(FSSpec) == 2 && sizeof(UTCDateTime) == 8);

struct HFSUniStr255 {
  std::uint16_t length;
  UniChar unicode[255];
};

// Numbers of folders that are the same on every volume.
inline constexpr std::int32_t parentOfRootFolder = 1;
inline constexpr std::int32_t rootFolder = 2;
inline constexpr std::int16_t bootVolume = -1;

// ---- Naming items

// The item at a UTF-8 path, which may end in "/": then a link to a folder stands for the folder. fnfErr when
// there is none.
OSErr FSPathMakeRef(const char* path, FSRef* item, bool* isFolder);

// The UTF-8 path by which other programs find the item, zero-terminated. errNameTooLong when the buffer is
// too small.
OSErr FSRefMakePath(const FSRef* item, char* path, std::size_t size);

// The same for an FSSpec. fnfErr, with `spec` filled, when only the item itself is missing.
OSErr NativePathNameToFSSpec(const char* path, FSSpec* spec);
OSErr FSSpecToNativePathName(const FSSpec* spec, char* path, std::size_t size);

// Makes an FSSpec of what the name leads to from the folder. The name may be
//   "clip"       an item in the folder
//   ""           the folder itself (NULL does the same)
//   ":a:clip"    a path from the folder; each further colon goes up one folder, as in "::clip"
//   "Disk:a:b"   a path from a volume, whatever the folder
// Folder 0 is the root of the volume; with volume 0, the working folder of the program. fnfErr, with
// `spec` filled, when only the item itself is missing; dirNFErr when a folder on the way is.
OSErr FSMakeFSSpec(std::int16_t volume, std::int32_t folder, ConstStr255Param name, FSSpec* spec);
// The same for an item in a folder by its name in any letters.
OSErr FSMakeFSSpecWithMRString(const FSRef* folder, MRStringRef name, FSSpec* spec);

// These need the item to exist. The encoding hint is of no account.
OSErr FSpMakeFSRef(const FSSpec* spec, FSRef* item);
OSErr FSMakeFSRefUnicode(const FSRef* parent, std::size_t length, const UniChar* name, TextEncoding hint,
                         FSRef* item);
OSErr FSMakeFolderRef(std::int16_t volume, std::int32_t folder, FSRef* item);

// 0 when both are the same file or folder, also through a link; else an error or 1.
OSErr FSCompareFSRefs(const FSRef* a, const FSRef* b);

// ---- The catalog

struct FilewellInfo {
  OSType type, creator;  // 0 when nobody has set them
  std::uint16_t flags;
  Point location;
  std::uint16_t reserved;
};

inline constexpr std::uint16_t itemIsFolder = 0x10;

// What callers name in `which`. Every field is filled whatever they ask for, but with catalogNodeFlags alone
// nobody looks for type, creator and resource fork.
inline constexpr std::uint32_t catalogNodeFlags = 0x2;
inline constexpr std::uint32_t catalogFilewellInfo = 0x800;

struct FSCatalogInfo {
  std::uint16_t nodeFlags;  // itemIsFolder; not for a link to a folder
  std::int16_t volume;
  std::int32_t parentFolder;
  std::int32_t node;  // the item's own number; for a folder, the one that an FSSpec uses
  UTCDateTime createDate, contentModDate;
  FilewellInfo filewell;
  std::int64_t dataSize, resourceSize;  // of both forks; 0 for a folder, and without a resource fork
};

// The root folder of a volume has no parent: that reference then names nothing.
OSErr FSGetCatalogInfo(const FSRef* item, std::uint32_t which, FSCatalogInfo* info, HFSUniStr255* name,
                       FSSpec* spec, FSRef* parent);

// What lies in a folder, in no particular order, as it was when the iterator was made. The flags are not
// used.
using FSIterator = struct OpaqueFSIterator*;
OSErr FSOpenIterator(const FSRef* folder, std::uint32_t flags, FSIterator* iterator);
// The next items, at most `most`; `actual` is needed. errNoMoreItems behind the last one.
OSErr FSGetCatalogInfoBulk(FSIterator iterator, std::uint32_t most, std::uint32_t* actual,
                           std::uint32_t which, FSCatalogInfo* infos, FSRef* items, HFSUniStr255* names);
OSErr FSCloseIterator(FSIterator iterator);

// Type and creator of a file. fnfErr without the file, paramErr for a folder, a pipe or a device. The rest of
// the record is not kept.
OSErr FSpGetFInfo(const FSSpec* spec, FilewellInfo* info);
OSErr FSpSetFInfo(const FSSpec* spec, const FilewellInfo* info);

// What file filters get to see of an item.
struct CatalogRecord {
  const FSSpec* spec;  // the same item
  std::int16_t volume;
  std::int32_t folder;
  Str63 name;
  std::uint32_t creationDate;  // seconds since 1904, UTC
  OSType type;
};

struct VolumeInfo {
  std::int16_t volume;
  std::uint16_t fileSystem;  // always 0, the host's own
  std::uint64_t freeBytes;
  bool isLocal;  // false for one that lies on another machine
};

// Index 0: the given volume; n: the n-th volume, counted from 1, whatever volume is given. fnfErr when there
// is none.
OSErr FSGetVolumeInfo(std::int16_t volume, std::int32_t index, VolumeInfo* info, HFSUniStr255* name);

// ---- Creating and deleting. dupFNErr when there is an item of that name already.

OSErr FSpCreate(const FSSpec* spec, OSType creator, OSType type, std::int16_t script);
// Takes type and creator from the record when `which` has catalogFilewellInfo.
OSErr FSCreateFileUnicode(const FSRef* parent, std::size_t length, const UniChar* name, std::uint32_t which,
                          const FSCatalogInfo* info, FSRef* item);
OSErr FSCreateDirectoryUnicode(const FSRef* parent, std::size_t length, const UniChar* name, FSRef* item);
OSErr DirCreate(std::int16_t volume, std::int32_t folder, ConstStr255Param name, std::int32_t* made);

// A file that is open stays readable until it is closed. A folder must be empty. Of a link, the link goes.
OSErr FSpDelete(const FSSpec* spec);
OSErr FSDeleteObject(const FSRef* item);

// Gives each of two files of one volume the other's contents, types and resources, and puts them on the disk.
// Forks that are open stay with the contents. paramErr for folders, pipes and devices.
OSErr FSExchangeObjects(const FSRef* a, const FSRef* b);

// ---- Forks. References are positive and shared with resource files. Calls on a reference answer
// errForkNotOpen when it is no open data fork.

enum : std::int8_t {
  openBestAllowed = 0,  // for reading and writing, else for reading
  openForReading = 1,
  openForWriting = 2,  // and reading
  openForReadingAndWriting = 3,
};

// Opens the data fork. permErr when it may not be opened that way, or when it is open for writing already, in
// this process or another. `reference` is needed, and 0 on failure.
OSErr FSOpenFork(const FSRef* item, std::int8_t permission, std::int16_t* reference);
OSErr FSpOpenDF(const FSSpec* spec, std::int8_t permission, std::int16_t* reference);
OSErr FSCloseFork(std::int16_t reference);

// Where an offset counts from. Hints about caches (0x20, 0x08) may be added and change nothing.
enum : std::uint16_t {
  atMark = 0,  // at the mark; the offset does not count
  fromStart = 1,
  fromEnd = 2,
  fromMark = 3,
};

// Both leave the mark behind the last byte, and `actual` tells how many there were. Reading past the end
// answers eofErr with the bytes there are. paramErr for a place before the start.
OSErr FSReadFork(std::int16_t reference, std::uint16_t mode, std::int64_t offset, Size count, void* buffer,
                 Size* actual);
OSErr FSWriteFork(std::int16_t reference, std::uint16_t mode, std::int64_t offset, Size count,
                  const void* buffer, Size* actual);

OSErr FSGetForkSize(std::int16_t reference, std::int64_t* size);
OSErr FSSetForkSize(std::int16_t reference, std::uint16_t mode, std::int64_t offset);
// Sees to it that the disk has room for these bytes when they are written later. The fork keeps its size, and
// the room goes when the size is set. An error too where the volume cannot tell beforehand.
OSErr FSReserveForkRoom(std::int16_t reference, std::int64_t offset, std::int64_t size);
// The mark may lie behind the end.
OSErr FSGetForkPosition(std::int16_t reference, std::int64_t* position);
OSErr FSSetForkPosition(std::int16_t reference, std::uint16_t mode, std::int64_t offset);

// Writes the data fork anew and makes the file when it is missing. The new file takes the old one's place
// when all of it is on the disk, so an error or a crash leaves the old one as it was. `ownerOnly`: nobody
// else may read it.
OSErr FSReplaceData(const FSSpec* file, const void* bytes, Size size, bool ownerOnly);

// Returns when the disk has what was written.
OSErr FSFlushFork(std::int16_t reference);
// The same for every fork of the volume that this process has open for writing; volume 0: for all of them.
OSErr FlushVol(ConstStr255Param name, std::int16_t volume);

// A request that a caller owns and that must stay in place until its completion has run. Both calls may
// finish before they return. `result` and `actual` are set when the completion, if there is one, is called.
// The calls themselves answer errForkNotOpen, without a completion, or noErr, whatever the result will be.
struct ForkRequest {
  void (*completion)(ForkRequest* request);
  OSErr result;
  std::int16_t reference;
  std::uint16_t mode;
  std::int64_t offset;
  void* buffer;
  Size count;
  Size actual;
};
OSErr PBReadForkAsync(ForkRequest* request);
OSErr PBWriteForkAsync(ForkRequest* request);

// What an open fork or resource file belongs to, wherever that lies now. fnfErr when `spec` or `item` is
// asked for and the file has no name any more, because it was deleted or another one took its place.
inline constexpr std::uint32_t openFileIsWritable = 0x100;
inline constexpr std::uint32_t openFileIsResourceFork = 0x200;
OSErr GetOpenFileInfo(std::int16_t reference, FSSpec* spec, FSRef* item, std::uint32_t* flags);

// Whether the open fork or resource file is of the file that lies there now.
bool IsOpenFileAt(std::int16_t reference, const FSRef* item);

// Whether the data or the resource fork is open for writing, in this process or another.
bool IsForkOpenForWriting(const FSRef* item, bool resourceFork);

// ---- Older names for the same forks. `count` says how many bytes are wanted and comes back as how many
// there were.

inline OSErr FSRead(std::int16_t reference, Size* count, void* buffer) {
  return FSReadFork(reference, atMark, 0, *count, buffer, count);
}
inline OSErr FSWrite(std::int16_t reference, Size* count, const void* buffer) {
  return FSWriteFork(reference, atMark, 0, *count, buffer, count);
}
inline OSErr GetEOF(std::int16_t reference, std::int64_t* size) { return FSGetForkSize(reference, size); }
inline OSErr SetEOF(std::int16_t reference, std::int64_t size) {
  return FSSetForkSize(reference, fromStart, size);
}
inline OSErr GetFPos(std::int16_t reference, std::int64_t* position) {
  return FSGetForkPosition(reference, position);
}
inline OSErr SetFPos(std::int16_t reference, std::uint16_t mode, std::int64_t offset) {
  return FSSetForkPosition(reference, mode, offset);
}
inline OSErr FSClose(std::int16_t reference) { return FSCloseFork(reference); }

// ---- Special folders

// Where to look. There is one system and one user, so all of them, and every volume, answer the same.
enum : std::int16_t {
  onSystemDisk = -32768,
  onAppropriateDisk = -32767,
  localDomain = -32765,
  userDomain = -32763,
};

// The user's preferences 'pref', caches 'csch', temporary files 'temp' and plug-ins 'plug' (always made), the
// system's applications 'apps', extensions 'extn' and panes 'sprf'. fnfErr for any other kind, and one that
// is missing and not to be made. permErr when the place of 'temp' or 'plug' is not the user's alone.
OSErr FindFolder(std::int16_t where, OSType kind, bool create, std::int16_t* volume, std::int32_t* folder);
OSErr FSFindFolder(std::int16_t where, OSType kind, bool create, FSRef* folder);
