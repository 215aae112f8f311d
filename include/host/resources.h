// Resources: numbered pieces of data of a type, in the resource fork of any file or in a file of their own.
//
// Two ways lead to them. A `ResourceReader` reads one file and touches nothing else. The resource manager
// below it keeps, for each thread, a chain of open files, a current one and a last error, and gives out
// handles that belong to their file.
#pragma once

#include <memory>
#include <optional>
#include <string_view>

#include "host/errors.h"
#include "host/types.h"

struct FSRef;
struct FSSpec;
struct ResourceFile;

// ---- Reading from any thread

class ResourceReader {
 public:
  // Reads the resource fork of a file, or a resource file itself. fnfErr, eofErr: a file without resources.
  OSErr open(const FSRef& file);
  bool isOpen() const { return file_ != nullptr; }

  // The bytes stay where they are as long as the reader, or a copy of it, lives. An index counts from 1.
  std::optional<std::string_view> get(OSType type, std::int16_t id) const;
  std::optional<std::string_view> getIndexed(OSType type, std::int32_t index) const;
  std::int32_t count(OSType type) const;

 private:
  std::shared_ptr<const ResourceFile> file_;
};

// ---- The resource manager. Every call leaves its error in ResourceError(); one that has nothing else to
// answer answers it too. An open file serves the thread that opened it.

OSErr ResourceError();

// The opened file becomes the current one. -1 on failure: fnfErr without the file, eofErr when it has no
// resource fork, permErr when another writer has it. Permissions are those of FSOpenFork.
std::int16_t FSOpenResFile(const FSRef* file, std::int8_t permission);
std::int16_t HOpenResFile(std::int16_t volume, std::int32_t folder, ConstStr255Param name,
                          std::int8_t permission);

// Writes what changed, frees the file's resources and makes the file current that was opened before it.
OSErr CloseResFile(std::int16_t file);

// Writes what changed: a new file beside the old one, which then takes its place. After an error the old one
// is as it was.
OSErr UpdateResFile(std::int16_t file);

// Give a file an empty resource fork, and make the file when it is missing. dupFNErr when it has one.
OSErr FSpCreateResFile(const FSSpec* spec, OSType creator, OSType type, std::int16_t script);
OSErr FSCreateResourceFile(const FSRef* parent, std::size_t length, const UniChar* name, OSType creator,
                           OSType type);

// The current file of this thread; -1 when none is open.
std::int16_t CurResFile();
OSErr UseResFile(std::int16_t file);

// While loading is off, a resource that is not in memory is found as an empty handle. On at first.
void SetResLoad(bool load);

// Search the current file and then those opened before it, or (`Get1...`) the current one only. NULL and
// resNotFound when there is none. An index counts from 1. The handle belongs to the file: dispose of it only
// after DetachResource.
Handle GetResource(OSType type, std::int16_t id);
Handle Get1Resource(OSType type, std::int16_t id);
Handle Get1IndResource(OSType type, std::int16_t index);

// Text of a 'STR ' resource, or one string, counted from 1, of a 'STR#'. Empty when it is absent.
void GetString(std::int16_t id, Str255 text);
void GetIndString(Str255 text, std::int16_t listId, std::int16_t index);

// ---- One resource. All answer resNotFound for a handle that is no resource of this thread's open files.

OSErr LoadResource(Handle resource);        // reads it into its handle, when that is empty
OSErr ReleaseResource(Handle resource);     // frees the handle; the resource stays in the file
OSErr DetachResource(Handle resource);      // the handle is now the caller's; the resource stays in the file
std::int16_t HomeResFile(Handle resource);  // -1 when it is no resource

// Work on the file, whether the resource is in memory or not, and leave the handle alone. Reading past the
// end answers eofErr with the bytes there are; writing past the end lengthens the resource.
Size ResourceSizeOnDisk(Handle resource);
OSErr ReadPartialResource(Handle resource, Size offset, void* buffer, Size count);
OSErr WritePartialResource(Handle resource, Size offset, const void* bytes, Size count);

// Makes a handle a resource of the current file, which owns it from then on.
OSErr AddResource(Handle data, OSType type, std::int16_t id, ConstStr255Param name);
OSErr RemoveResource(Handle resource);   // out of the file; the handle is now the caller's
OSErr ChangedResource(Handle resource);  // the next update writes its contents
OSErr WriteResource(Handle resource);    // writes it now, when it was marked as changed

inline constexpr std::int16_t purgeableResource = 0x20;
OSErr GetResInfo(Handle resource, std::int16_t* id, OSType* type, Str255 name);
OSErr SetResInfo(Handle resource, std::int16_t id, ConstStr255Param name);  // name NULL: as it was
std::int16_t GetResAttrs(Handle resource);
OSErr SetResAttrs(Handle resource, std::int16_t attributes);

// A number from 128 on that no open file has for this type.
std::int16_t UniqueResourceID(OSType type);

// Gives this thread back the current resource file that it had.
class CurrentResourceFile {
 public:
  CurrentResourceFile() : file_(CurResFile()) {}
  explicit CurrentResourceFile(std::int16_t use) : CurrentResourceFile() { UseResFile(use); }
  ~CurrentResourceFile() {
    const OSErr error = ResourceError();
    UseResFile(file_);
    setError(error);
  }
  CurrentResourceFile(const CurrentResourceFile&) = delete;
  CurrentResourceFile& operator=(const CurrentResourceFile&) = delete;

 private:
  static void setError(OSErr error);
  std::int16_t file_;
};
