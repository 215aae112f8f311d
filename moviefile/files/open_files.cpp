/*
 * Keeps the process-wide list of open files, which finds a record by fork reference, by file
 * number or by the bytes of its FSRef. An OpenFiles object holds the list's mutex as long as it
 * lives, and the tables are reached through its methods. add() enters a record without any fork,
 * setReference() connects forks to it, and remove() takes it out and writes its buffer.
 * keepOpenFile() and HeldEnd let callers work on one file after the list is free again.
 */
#include "moviefile/files/open_files.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>

#include "foundation/app_globals.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/file_identity.h"
#include "host/lasting.h"
#include "host/memory.h"
#include "host/text.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "moviefile/files/write_buffer.h"

namespace {

// There are 32768 places, so every positive reference is a valid index. find() doesn't look at
// place 0 or below.
constinit OpenFileRecord* byReference[INT16_MAX + 1] = {};

struct Table {
  // One number can belong to several records, because it is unique on one disk only.
  std::unordered_multimap<std::uint64_t, OpenFileRecord*> byNumber;
  // The keys point into the records' own `file`: a record has to leave this table before it is let
  // go, and its `file` must not change meanwhile.
  std::unordered_multimap<std::string_view, OpenFileRecord*> byName;
};
Table& table() {
  static Lasting<Table> all;
  return *all;
}

std::string_view nameOf(const FSRef& file) { return {reinterpret_cast<const char*>(&file), sizeof file}; }

// An open file stays the one that was opened, whatever lies under its name by now.
bool isOf(const OpenFileRecord& record, const FileThere& there) {
  for (const OpenPath* path :
       {&record.dataRead, &record.dataWrite, &record.resourceRead, &record.resourceWrite}) {
    // The first open fork decides, since all forks of a record belong to one file. A record
    // without open forks matches nothing.
    if (path->reference) return there.isOpenAs(path->reference);
  }
  return false;
}

template <typename Records, typename Key>
void erase(Records& records, const Key& key, const OpenFileRecord* record) {
  // Others can share the key, so just the pair with this very record goes. If there is none,
  // nothing happens.
  const auto [first, end] = records.equal_range(key);
  const auto found = std::find_if(first, end, [&](const auto& each) { return each.second == record; });
  if (found != end) records.erase(found);
}

}  // namespace

OpenFiles::OpenFiles() { KMMLGrabMutex(processRecord().openFileMutex); }
OpenFiles::~OpenFiles() { KMMLReturnMutex(processRecord().openFileMutex); }

OpenFileRecord* OpenFiles::find(std::int16_t reference) const {
  return reference > 0 ? byReference[reference] : nullptr;
}

// A file of resources gets another number when it is written.
OpenFileRecord* OpenFiles::find(const FSRef& file) const {
  if (table().byNumber.empty()) return nullptr;
  const FileThere there(file);
  const auto findIn = [&](const auto& candidates) -> OpenFileRecord* {
    const auto [first, end] = candidates;
    const auto found = std::find_if(first, end, [&](const auto& each) { return isOf(*each.second, there); });
    return found != end ? found->second : nullptr;
  };
  OpenFileRecord* const record = findIn(table().byNumber.equal_range(there.number()));
  return record ? record : findIn(table().byName.equal_range(nameOf(file)));
}

bool OpenFiles::hasFormer(const FSRef& file) const {
  const auto [first, end] = table().byName.equal_range(nameOf(file));
  // The name is the same, but the open forks belong to another file than the one there now.
  return std::any_of(first, end, [&](const auto& each) { return !isOf(*each.second, FileThere(file)); });
}

OSErr OpenFiles::add(const FSRef& file, OpenFileRecord** record) {
  *record = nullptr;
  if (!GetAppGlobals_priv()) return noMoviesOnThread;
  auto* const added = makeRecord<OpenFileRecord>();
  if (!added) return memFullErr;
  added->file = file;
  added->number = FileThere(file).number();
  const OSErr error = withoutExceptions([&]() -> OSErr {
    table().byNumber.emplace(added->number, added);
    table().byName.emplace(nameOf(added->file), added);
    return noErr;
  });
  if (error != noErr) {
    // If the second entry failed, the first one must not keep a pointer to a record that goes. If
    // the first failed, this finds nothing.
    erase(table().byNumber, added->number, added);
    letGo(added);
    return error;
  }
  *record = added;
  return noErr;
}

void OpenFiles::setReference(std::int16_t reference, OpenFileRecord* record) {
  byReference[reference] = record;
}

// The places in byReference aren't cleared here. setReference() with NULL has to do that for each
// fork, or find() would return a record that may be gone.
void OpenFiles::remove(OpenFileRecord* record) {
  erase(table().byNumber, record->number, record);
  erase(table().byName, nameOf(record->file), record);
  {
    const Lock lock(record->buffering);
    dropError("whoever closed the file has written it", dropWriteBuffer(*record));
  }
  letGo(record);
}

void OpenFiles::finishWriting() {
  for (const auto& [name, record] : table().byName) {
    const Lock lock(record->buffering);
    dropError("nobody is there to be told", dropWriteBuffer(*record));
  }
}

Kept<OpenFileRecord> keepOpenFile(std::int16_t reference) {
  const OpenFiles files;
  // The result is made before `files` goes, so nobody can remove the record between finding and
  // keeping it.
  return Kept<OpenFileRecord>(files.find(reference));
}
Kept<OpenFileRecord> keepOpenFile(const FSRef& file) {
  const OpenFiles files;
  return Kept<OpenFileRecord>(files.find(file));
}

// An empty `file` is allowed and locks nothing. Otherwise file_ keeps the record, and with it the
// mutex, until after the unlocking.
HeldEnd::HeldEnd(const Kept<OpenFileRecord>& file) : file_(file.get()) {
  if (file_) file_->appending.lock();
}
HeldEnd::~HeldEnd() {
  if (file_) file_->appending.unlock();
}

bool IsFSRefOpenForWriteSomewhere_priv(const FSRef* file, bool resourceFork) {
  return IsForkOpenForWriting(file, resourceFork);
}
bool IsFileOpenForWriteSomewhere_priv(const FSSpec* file, bool resourceFork) {
  FSRef item;
  return FSpMakeFSRef(file, &item) == noErr && IsForkOpenForWriting(&item, resourceFork);
}

bool FSSpecEqual_priv(const FSSpec* a, const FSSpec* b) {
  // Two NULLs are equal, one NULL is equal to nothing else.
  if (!a || !b) return a == b;
  // Case doesn't count in names, but accents do: "Film" equals "film".
  return a->volume == b->volume && a->folder == b->folder && RelString(a->name, b->name, false, true) == 0;
}
