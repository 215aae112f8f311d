// The files that an application has open, and the calls on them inside the library; these are described in
// kinemo/files.h.
#pragma once

#include "kinemo/files.h"
#include "kinemo/mutexes.h"

struct AppGlobals;

// A fork in one mode, and how many share it. 0: not open.
struct OpenPath {
  std::int16_t reference;
  std::int16_t uses;
};

struct OpenFileRecord {
  OpenFileRecord* next;
  FSRef file;
  OpenPath dataRead, dataWrite, resourceRead, resourceWrite;
  std::uint32_t matchFlags;
  OSType cachedFileType;  // what the catalog said when the file was opened last
  bool hasCachedFileType;

  // What was appended and is not in the file yet: `writeBufferFill` bytes that belong at
  // `writeBufferOffset`. Meanwhile the fork has room for the whole buffer.
  bool writeBehindDisabled;
  bool mdatStarted;  // an atom for media data was begun that no movie atom has closed yet
  Handle writeBuffer;
  std::uint32_t writeBufferSize, writeBufferFill;
  std::int64_t writeBufferOffset;
};

// The application's list of open files. It belongs to whoever has such an object; the same thread may have
// several.
class OpenFiles {
 public:
  OpenFiles();
  ~OpenFiles();
  OpenFiles(const OpenFiles&) = delete;
  OpenFiles& operator=(const OpenFiles&) = delete;

  // NULL when the file is not open. The flags are compared under the mask.
  OpenFileRecord* find(std::int16_t reference) const;
  OpenFileRecord* find(const FSRef& file, std::uint32_t flags = 0, std::uint32_t mask = 0) const;
  // Whether one is open that had this name before another file took it.
  bool hasFormer(const FSRef& file) const;
  [[nodiscard]] OSErr add(const FSRef& file, OpenFileRecord** record, std::uint32_t flags = 0);
  [[nodiscard]] OSErr remove(OpenFileRecord* record);

 private:
  AppGlobals* globals_;
};

// Unlinks a record from the application's list and frees it; its forks stay open. movieFileNotOpen when it is
// not there.
[[nodiscard]] OSErr RemoveFileFromGlobals_priv(OpenFileRecord* file);

// Whether anybody, in this process or another, has the fork open for writing.
bool IsFSRefOpenForWriteSomewhere_priv(const FSRef* file, bool resourceFork);
bool IsFileOpenForWriteSomewhere_priv(const FSSpec* file, bool resourceFork);

[[nodiscard]] OSErr DKFindPlace_priv(Handle alias, FSRef* folder, HFSUniStr255* name);
bool FSSpecEqual_priv(const FSSpec* a, const FSSpec* b);
[[nodiscard]] OSErr DKOpen_priv(Handle alias, std::uint32_t permission, std::int16_t* reference,
                                bool* changed);
[[nodiscard]] OSErr DKOpenWithFlags_priv(Handle alias, std::uint32_t permission, std::int16_t* reference,
                                         bool* changed, const FSSpec* spec, FSSpec* resolved,
                                         std::uint32_t flags);
[[nodiscard]] OSErr DKOpenUnicodeWithFlags_priv(Handle alias, std::uint32_t permission,
                                                std::int16_t* reference, bool* changed, const FSSpec* spec,
                                                const FSRef* file, std::uint32_t which,
                                                const FSCatalogInfo* info, FSSpec* resolved,
                                                std::uint32_t flags);
[[nodiscard]] OSErr DKOpenRes_priv(Handle alias, std::uint32_t permission, std::int16_t* reference,
                                   bool* changed);
[[nodiscard]] OSErr DKOpenResWithFlags_priv(Handle alias, std::uint32_t permission, std::int16_t* reference,
                                            bool* changed, const FSSpec* spec, FSSpec* resolved,
                                            std::uint32_t flags);
[[nodiscard]] OSErr DKOpenUnicodeResWithFlags_priv(Handle alias, std::uint32_t permission,
                                                   std::int16_t* reference, bool* changed, const FSSpec* spec,
                                                   const FSRef* file, FSSpec* resolved, std::uint32_t flags);
// The resource fork, or the data fork of a file that has no other or on a thread that may not read resources.
[[nodiscard]] OSErr openResourcesOrData(Handle alias, std::uint32_t permission, std::int16_t* reference);
[[nodiscard]] OSErr DKOpenAgain_priv(std::int16_t reference);
[[nodiscard]] OSErr DKClose_priv(std::int16_t reference);
[[nodiscard]] OSErr DKRead_priv(std::int16_t reference, Size* count, void* buffer, std::uint32_t offset,
                                ForkRequest* request);
[[nodiscard]] OSErr DKReadWithFlags_priv(std::int16_t reference, Size* count, void* buffer,
                                         std::uint32_t offset, ForkRequest* request, std::uint32_t flags);
[[nodiscard]] OSErr DKRead64_priv(std::int16_t reference, Size* count, void* buffer, std::int64_t offset,
                                  ForkRequest* request);
[[nodiscard]] OSErr DKRead64WithFlags_priv(std::int16_t reference, Size* count, void* buffer,
                                           std::int64_t offset, ForkRequest* request, std::uint32_t flags);
[[nodiscard]] OSErr DKWrite_priv(std::int16_t reference, Size count, const void* buffer, std::uint32_t offset,
                                 ForkRequest* request);
[[nodiscard]] OSErr DKWrite64_priv(std::int16_t reference, Size count, const void* buffer,
                                   std::int64_t offset, ForkRequest* request);
[[nodiscard]] OSErr DKAppend_priv(std::int16_t reference, Size* count, const void* buffer,
                                  std::uint32_t* offset);
[[nodiscard]] OSErr DKAppend64_priv(std::int16_t reference, Size* count, const void* buffer,
                                    std::int64_t* offset);
[[nodiscard]] OSErr DKBeginNewMediaData_priv(std::int16_t reference);
[[nodiscard]] OSErr DKGetEOF_priv(std::int16_t reference, std::uint32_t* size);
[[nodiscard]] OSErr DKGetEOF64_priv(std::int16_t reference, std::int64_t* size);
[[nodiscard]] OSErr DKFlush_priv(std::int16_t reference);
