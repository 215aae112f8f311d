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

OpenFiles::OpenFiles() : first_(processRecord().openFiles) { KMMLGrabMutex(processRecord().openFileMutex); }
OpenFiles::~OpenFiles() { KMMLReturnMutex(processRecord().openFileMutex); }

OpenFileRecord* OpenFiles::find(std::int16_t reference) const {
  if (reference == 0) return nullptr;
  OpenFileRecord* record = first_;
  while (record && reference != record->dataRead.reference && reference != record->dataWrite.reference &&
         reference != record->resourceRead.reference && reference != record->resourceWrite.reference) {
    record = record->next;
  }
  return record;
}

OpenFileRecord* OpenFiles::find(const FSRef& file, std::uint32_t flags, std::uint32_t mask) const {
  OpenFileRecord* record = first_;
  if (!record) return nullptr;
  const FileThere there(file);
  while (record && ((record->matchFlags ^ flags) & mask || !isOf(*record, file, there))) {
    record = record->next;
  }
  return record;
}

bool OpenFiles::hasFormer(const FSRef& file) const {
  const OpenFileRecord* record = first_;
  while (record &&
         (std::memcmp(&record->file, &file, sizeof file) != 0 || isOf(*record, file, FileThere(file)))) {
    record = record->next;
  }
  return record;
}

OSErr OpenFiles::add(const FSRef& file, OpenFileRecord** record, std::uint32_t flags) {
  *record = nullptr;
  if (!GetAppGlobals_priv()) return noMoviesOnThread;
  *record = makeRecord<OpenFileRecord>();
  if (!*record) return memFullErr;
  (*record)->file = file;
  (*record)->matchFlags = flags;
  (*record)->next = first_;
  first_ = *record;
  return noErr;
}

OSErr OpenFiles::remove(OpenFileRecord* record) {
  OpenFileRecord** link = &first_;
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

void OpenFiles::finishWriting() {
  for (OpenFileRecord* record = first_; record; record = record->next) {
    const Lock lock(record->buffering);
    dropError("nobody is there to be told", dropWriteBuffer(*record));
  }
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
