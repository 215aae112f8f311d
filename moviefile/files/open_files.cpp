#include "moviefile/files/open_files.h"

#include <cstring>

#include "foundation/app_globals.h"
#include "host/drop_error.h"
#include "host/file_identity.h"
#include "host/memory.h"
#include "host/text.h"
#include "kinemo/error_numbers.h"
#include "kinemo/errors.h"
#include "moviefile/files/write_buffer.h"

namespace {

// An open file stays the one that was opened, whatever lies under its name by now.
bool isOf(const OpenFileRecord& record, const FSRef& file, const FileThere& there) {
  for (const OpenPath* path :
       {&record.dataRead, &record.dataWrite, &record.resourceRead, &record.resourceWrite}) {
    if (path->reference) return there.isOpenAs(path->reference);
  }
  return FSCompareFSRefs(&record.file, &file) == noErr;
}

}  // namespace

OpenFiles::OpenFiles() : globals_(GetAppGlobals_priv()) {
  if (globals_) KMMLGrabMutex(globals_->openFileMutex);
}
OpenFiles::~OpenFiles() {
  if (globals_) KMMLReturnMutex(globals_->openFileMutex);
}

OpenFileRecord* OpenFiles::find(std::int16_t reference) const {
  if (reference == 0) return nullptr;
  OpenFileRecord* record = globals_ ? globals_->openFiles : nullptr;
  while (record && reference != record->dataRead.reference && reference != record->dataWrite.reference &&
         reference != record->resourceRead.reference && reference != record->resourceWrite.reference) {
    record = record->next;
  }
  return record;
}

OpenFileRecord* OpenFiles::find(const FSRef& file, std::uint32_t flags, std::uint32_t mask) const {
  OpenFileRecord* record = globals_ ? globals_->openFiles : nullptr;
  if (!record) return nullptr;
  const FileThere there(file);
  while (record && ((record->matchFlags ^ flags) & mask || !isOf(*record, file, there))) {
    record = record->next;
  }
  return record;
}

bool OpenFiles::hasFormer(const FSRef& file) const {
  const OpenFileRecord* record = globals_ ? globals_->openFiles : nullptr;
  while (record &&
         (std::memcmp(&record->file, &file, sizeof file) != 0 || isOf(*record, file, FileThere(file)))) {
    record = record->next;
  }
  return record;
}

OSErr OpenFiles::add(const FSRef& file, OpenFileRecord** record, std::uint32_t flags) {
  *record = nullptr;
  if (!globals_) return noMoviesOnThread;
  *record = makeRecord<OpenFileRecord>();
  if (!*record) return memFullErr;
  (*record)->file = file;
  (*record)->matchFlags = flags;
  (*record)->next = globals_->openFiles;
  globals_->openFiles = *record;
  return noErr;
}

OSErr OpenFiles::remove(OpenFileRecord* record) {
  if (!globals_) return noMoviesOnThread;
  OpenFileRecord** link = &globals_->openFiles;
  while (*link && *link != record) link = &(*link)->next;
  if (!*link) return movieFileNotOpen;
  *link = record->next;
  {
    const Lock lock(record->buffering);
    dropError("whoever closed the file has written it", dropWriteBuffer(*record));
  }
  letGo(record);
  return noErr;
}

Kept<OpenFileRecord> keepOpenFile(std::int16_t reference) {
  const OpenFiles files;
  return Kept<OpenFileRecord>(files.find(reference));
}
Kept<OpenFileRecord> keepOpenFile(const FSRef& file) {
  const OpenFiles files;
  return Kept<OpenFileRecord>(files.find(file));
}

HeldEnd::HeldEnd(const Kept<OpenFileRecord>& file) : file_(file.get()) {
  if (file_) file_->appending.lock();
}
HeldEnd::~HeldEnd() {
  if (file_) file_->appending.unlock();
}

OSErr RemoveFileFromGlobals_priv(OpenFileRecord* file) { return OpenFiles().remove(file); }

bool IsFSRefOpenForWriteSomewhere_priv(const FSRef* file, bool resourceFork) {
  return IsForkOpenForWriting(file, resourceFork);
}
bool IsFileOpenForWriteSomewhere_priv(const FSSpec* file, bool resourceFork) {
  FSRef item;
  return FSpMakeFSRef(file, &item) == noErr && IsForkOpenForWriting(&item, resourceFork);
}

bool FSSpecEqual_priv(const FSSpec* a, const FSSpec* b) {
  if (!a || !b) return a == b;
  return a->volume == b->volume && a->folder == b->folder && RelString(a->name, b->name, false, true) == 0;
}
