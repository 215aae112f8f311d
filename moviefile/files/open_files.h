// The files that the program has open, and the calls on them inside the library; these are described in
// kinemo/files.h.
#pragma once

#include "host/kept.h"
#include "host/mutex.h"
#include "kinemo/files.h"
#include "kinemo/mutexes.h"

// A fork in one mode, and how many share it. 0: not open.
struct OpenPath {
  std::int16_t reference;
  std::int16_t uses;
};

// The list's lock guards which forks are open, and all files need it: so nobody reads or writes one with it. For that
// each file has two locks of its own. Whoever has `appending` may read other files, and take the list, but append to no
// other file. Whoever has `buffering` takes no other lock: that is for the buffer and its way to the disk.
struct OpenFileRecord : KeptRecord {
  FSRef file;
  std::uint64_t number;  // on its disk
  OpenPath dataRead, dataWrite, resourceRead, resourceWrite;
  OSType cachedFileType;  // what the catalog said when the file was opened last
  bool hasCachedFileType;

  RecursiveMutex appending;
  // An atom for media data was begun that no movie atom has closed yet.
  bool mdatStarted GUARDED_BY(appending);
  // How long the movie is that the file has, and how often something was appended that is not in it.
  std::int64_t movieSize GUARDED_BY(appending), appendCount GUARDED_BY(appending);
  // Up to here the disk had room for data, and for saving behind it, when it was asked last.
  std::int64_t roomSeen GUARDED_BY(appending);
  std::int64_t refusedAt GUARDED_BY(appending);  // where the disk had none for the next sample

  // What was appended and is not in the file yet: `writeBufferFill` bytes that belong at
  // `writeBufferOffset`. Meanwhile the fork has room for the whole buffer.
  Mutex buffering;
  bool writeBehindDisabled GUARDED_BY(buffering);
  bool keepsRoom GUARDED_BY(buffering);  // behind its data, until nobody writes any more
  Handle writeBuffer GUARDED_BY(buffering);
  std::uint32_t writeBufferSize GUARDED_BY(buffering), writeBufferFill GUARDED_BY(buffering);
  std::int64_t writeBufferOffset GUARDED_BY(buffering);
};

// The list of open files. It belongs to whoever has such an object; the same thread may have several. It outlives the
// application, since films of other threads do: they read on, and close their files. A film can name tens of thousands, so
// nobody looks through all of them.
class OpenFiles {
 public:
  OpenFiles();
  ~OpenFiles();
  OpenFiles(const OpenFiles&) = delete;
  OpenFiles& operator=(const OpenFiles&) = delete;

  // NULL when the file is not open.
  OpenFileRecord* find(std::int16_t reference) const;
  OpenFileRecord* find(const FSRef& file) const;
  // Whether one is open that had this name before another file took it.
  bool hasFormer(const FSRef& file) const;
  [[nodiscard]] OSErr add(const FSRef& file, OpenFileRecord** record);
  // One of its forks has this reference from now on; NULL: none has it any more.
  void setReference(std::int16_t reference, OpenFileRecord* record);
  // Its forks stay open.
  void remove(OpenFileRecord* record);
  // For an application that goes: what was appended comes into the files.
  void finishWriting();
};

// For use without the list: the record stays, also when others close the file. Empty when it is not open.
Kept<OpenFileRecord> keepOpenFile(std::int16_t reference);
Kept<OpenFileRecord> keepOpenFile(const FSRef& file);

// As long as it lives, nobody else appends to the file, if there is one, or writes it. All can read it meanwhile. The
// same thread may have several of one file.
class HeldEnd {
 public:
  explicit HeldEnd(const Kept<OpenFileRecord>& file) WITHOUT_THREAD_RULES;
  ~HeldEnd() WITHOUT_THREAD_RULES;
  HeldEnd(const HeldEnd&) = delete;
  HeldEnd& operator=(const HeldEnd&) = delete;

 private:
  const Kept<OpenFileRecord> file_;
};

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
