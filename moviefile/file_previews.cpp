/*
 * Stores a preview in a file's resource fork, and answers the older calls in which the user
 * chooses a file. A maker component yields either data, which becomes a new resource, or the type
 * and ID of a resource to refer to; the 'pnot' record names the one or the other. The helpers work
 * on whichever resource file is current, so the public calls select it first and, when all went
 * well, write it with UpdateResFile. The calls for choosing a file all end in
 * StandardGetFilePreview.
 */
#include "kinemo/file_previews.h"

#include <algorithm>
#include <cstring>

#include "foundation/resource_file.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/resources.h"
#include "kinemo/calls/preview_maker.h"
#include "kinemo/calls/progress.h"
#include "kinemo/errors.h"
#include "kinemo/graphics_importers.h"
#include "moviefile/file_types.h"

namespace {

// 'pnot' 0. Others may have put something behind it.
struct PreviewRecord {
  Big<std::uint32_t> date;
  Big<std::uint16_t> isOthers;  // 1: the resource does not go with the preview
  // 0 where the record names no preview.
  Big<OSType> type;
  Big<std::int16_t> id;
};
// 4 + 2 + 4 + 2 bytes. The struct is laid over the resource's bytes, so padding would shift the
// fields.
static_assert(sizeof(PreviewRecord) == 12);

// 'PRVL' 0, which older programs wrote.
struct OldPreviewList {
  Big<std::uint32_t> reserved;
  Big<std::int16_t> count;  // 3 in the lists that are known
  std::uint8_t others[42];
  Big<OSType> type;
  Big<std::int16_t> id;
};
static_assert(sizeof(OldPreviewList) == 54);

std::uint32_t now() {
  std::uint32_t seconds = 0;
  GetDateTime(&seconds);
  return seconds;
}

// RemoveResource takes the resource out of the file's map but leaves its memory to the caller.
// After an error the handle still belongs to the file and must not be disposed of.
OSErr removeResource(Handle resource) {
  const OSErr error = RemoveResource(resource);
  if (error == noErr) QRMemDisposeHandle(resource);
  return error;
}

// The record of the current resource file, which a new file gets when it is needed.
class Record {
 public:
  // Get1Resource looks in the current file only, so a record of another open file is not taken for
  // this one's. A new record is all zeros, and its type 0 tells removePreview() that there is
  // nothing to remove.
  Record() : handle_(Get1Resource('pnot', 0)), isNew_(!handle_) {
    if (isNew_) handle_ = QRMemNewHandleClear(sizeof(PreviewRecord));
    if (handle_ && QRMemGetHandleSize(handle_) < Size{sizeof(PreviewRecord)}) {
      QRMemSetHandleSize(handle_, sizeof(PreviewRecord));
    }
  }
  // Once AddResource has succeeded, the handle belongs to the resource file. Only a record that
  // was never added is freed here.
  ~Record() {
    if (isNew_ && handle_) QRMemDisposeHandle(handle_);
  }
  Record(const Record&) = delete;
  Record& operator=(const Record&) = delete;

  // False when memory ran out, and after drop() has removed the record. Ask before using
  // operator*.
  bool isThere() const { return handle_; }
  PreviewRecord& operator*() const { return *reinterpret_cast<PreviewRecord*>(*handle_); }

  OSErr removePreview() {
    const PreviewRecord old = **this;
    // Bit 0 of isOthers protects a resource that the file needs for itself: with 1, type 'PICT'
    // and ID 128, that picture stays and only the record's type is cleared.
    Handle preview = old.type != 0 && !(old.isOthers & 1) ? Get1Resource(old.type, old.id) : nullptr;
    const OSErr error = preview ? removeResource(preview) : OSErr{noErr};
    // Cleared only after success, so that the record goes on naming a preview that could not be
    // removed.
    if (error == noErr) (**this).type = 0;
    return error;
  }
  OSErr save() {
    if (!isNew_) return ChangedResource(handle_);
    const OSErr error = AddResource(handle_, 'pnot', 0, nullptr);
    // After a failure the record still counts as new, and the destructor frees it.
    isNew_ = error != noErr;
    return error;
  }
  // What others have put behind the record stays.
  OSErr drop() {
    if (isNew_) return noErr;
    // A record of 20 bytes has 8 of somebody else's, so it stays in the file, with the type 0 that
    // removePreview() has set.
    if (QRMemGetHandleSize(handle_) > Size{sizeof(PreviewRecord)}) return ChangedResource(handle_);
    const OSErr error = removeResource(handle_);
    if (error == noErr) handle_ = nullptr;
    return error;
  }

 private:
  Handle handle_;
  bool isNew_;
};

void removeOldList() {
  Handle list = Get1Resource('PRVL', 0);
  if (!list) return;
  // A list shorter than 54 bytes leaves zeros in the rest. One that ends before the count thus
  // reads as 0 and is not touched.
  OldPreviewList old{};
  std::memcpy(&old, *list, std::min(sizeof old, static_cast<std::size_t>(QRMemGetHandleSize(list))));
  // With another count the type and ID may lie elsewhere, and a wrong resource could be removed.
  if (old.count == 3) {
    if (Handle preview = Get1Resource(old.type, old.id)) removeResource(preview);
    removeResource(list);
  }
}

// Without data it only removes the preview that is there. With data, the handle belongs to the
// resource file as soon as AddResource succeeds, even if a later step fails.
OSErr addPreview(OSType type, Handle data) {
  Record record;
  if (!record.isThere()) return memFullErr;
  // The old preview goes only when the new one is there.
  const std::int16_t id = data ? UniqueResourceID(type) : std::int16_t{0};
  OSErr error = data ? AddResource(data, type, id, nullptr) : OSErr{noErr};
  if (error == noErr) error = record.removePreview();
  if (error != noErr) return error;
  removeOldList();
  if (!data) return record.drop();
  // The attributes are added to, not replaced: AddResource has marked the resource as changed, and
  // without that mark UpdateResFile would not write it.
  SetResAttrs(data, static_cast<std::int16_t>(GetResAttrs(data) | purgeableResource));
  *record = {now(), 0, type, id};
  return record.save();
}

// A preview that is part of the file anyway.
OSErr addReference(OSType type, std::int16_t id) {
  // Clears the old preview first. The record is looked up only afterwards, since this call may
  // have removed it and freed its handle.
  OSErr error = addPreview(0, nullptr);
  Record record;
  if (!record.isThere()) return memFullErr;
  *record = {now(), 1, type, id};
  if (error == noErr) error = record.save();
  return error;
}

// The resource fork of the file behind a reference; it is closed again when it had to be opened.
class ResourceFork {
 public:
  OSErr open(std::int16_t reference, FSSpec* file) {
    FSRef item;
    std::uint32_t flags = 0;
    FilewellInfo info{};
    OSErr error = GetOpenFileInfo(reference, file, &item, &flags);
    if (error == noErr) error = FSpGetFInfo(file, &info);
    if (error != noErr) return error;
    reference_ = reference;
    // The caller's own fork is used as it is, and stays open because isOwn_ is still false.
    if (flags & openFileIsResourceFork) return noErr;
    // Where the file has a resource fork already, this changes nothing. Its error is not looked
    // at, as opening the fork shows whether there is one.
    FSpCreateResFile(file, info.creator, info.type, 0);
    reference_ = FSOpenResFile(&item, openForReadingAndWriting);
    error = ResourceError();
    isOwn_ = reference_ != -1;
    // A reference of -1 without an error becomes permErr, so that no caller goes on without a
    // fork.
    return isOwn_ ? error : error == noErr ? OSErr{permErr} : error;
  }
  ~ResourceFork() {
    if (isOwn_) CloseResFile(reference_);
  }
  std::int16_t reference() const { return reference_; }

 private:
  std::int16_t reference_ = -1;
  bool isOwn_ = false;
};

// Tries a maker for the file's own type, then the one for films if the file opens as a film, then
// the one for images if an importer takes it. An 'MPEG' file without a maker of its own can so get
// the film maker.
OSErr openMaker(const FSSpec& file, OwnedInstance* maker) {
  // A subtype of 0 would stand for any maker.
  const OSType type = typeOfFile(&file, 0, nullptr);
  if (type != 0 && OpenADefaultComponent('pmak', type, maker->out()) == noErr) return noErr;
  constexpr OSType film = 'MooV';
  if (typeOfFile(&file, 1, &film) == film && OpenADefaultComponent('pmak', film, maker->out()) == noErr)
    return noErr;
  OwnedInstance image;
  const OSErr error = GetGraphicsImporterForFileWithFlags(&file, image.out(), withoutTryingAll);
  if (error != noErr || OpenADefaultComponent('pmak', 'kmif', maker->out()) != noErr) return paramErr;
  return noErr;
}

// The library's own window for the progress, when there is one.
class ProgressWindow {
 public:
  // Only -1 asks for this window; another value is passed on as it came. Afterwards progress_
  // points into this very object, so it must neither be copied nor go away while the maker runs.
  explicit ProgressWindow(Word progress) : progress_(progress) {
    const bool isWanted = progress.to<std::intptr_t>() == -1;
    if (!isWanted || OpenADefaultComponent('prog', 0, window_.out()) != noErr) return;
    if (ProgressGetICMProc(window_, &record_) == noErr) {
      record_.refCon = window_;
      progress_ = &record_;
    }
    const OwnedHandle prompt(KMGetDorvikResource_priv('STR ', -19105, 0, nullptr));
    if (!prompt) return;
    // The pointer passed below goes straight into the block, which must not move meanwhile.
    const HandleLock lock(prompt);
    ProgressSetPrompt(window_, *Handle{prompt});
  }
  operator Word() const { return progress_; }

 private:
  struct {
    Word procedure, refCon;
  } record_;
  OwnedInstance window_;
  Word progress_;
};

}  // namespace

OSErr AddFilePreview(std::int16_t reference, OSType type, Handle data) {
  const CurrentResourceFile current(reference);
  // Read at once, because the next resource call sets it anew.
  OSErr error = ResourceError();
  if (error == noErr) error = addPreview(type, data);
  const OSErr updated = error == noErr ? UpdateResFile(reference) : OSErr{noErr};
  return error == noErr ? updated : error;
}

OSErr MakeFilePreview(std::int16_t reference, Word progress) {
  // Declared before the fork, so it is destroyed only after the fork was closed.
  const CurrentResourceFile callers;
  FSSpec file;
  OSType type = 0;
  ResourceFork fork;
  OwnedInstance maker;
  OSErr error = fork.open(reference, &file);
  if (error == noErr) error = openMaker(file, &maker);
  if (error != noErr) return error;
  OwnedHandle data;
  {
    const ProgressWindow window(progress);
    error = static_cast<OSErr>(PreviewMakePreview(maker, &type, data.out(), &file, Word(window)));
  }
  // An abort ends it here; other errors still let the maker offer a reference.
  if (error == codecAborted) return error;
  if (error == noErr && type != 0) {
    // Without data AddFilePreview would remove the old preview and report success.
    if (!data) return paramErr;
    error = AddFilePreview(fork.reference(), type, data);
    // HomeResFile answers -1 for a handle that is no resource. Where the old preview could not be
    // removed, for example, the new data is in the file already, and freeing it would leave the
    // map with a dead handle.
    if (HomeResFile(data) != -1) data.release();  // the file may own it in spite of an error
    return error;
  }
  std::int16_t id = 0;
  type = 0;  // a maker that failed may have set it
  const ComponentResult older = PreviewMakePreviewReference(maker, &type, &id, &file);
  // A maker without this call leaves the first result standing, be it an error or noErr with
  // nothing made.
  if (notImplemented(older)) return error;
  error = static_cast<OSErr>(older);
  if (error != noErr || type == 0) return error;
  const CurrentResourceFile current(fork.reference());
  error = addReference(type, id);
  return error == noErr ? UpdateResFile(fork.reference()) : error;
}

void StandardGetFilePreview(FileFilter filter, std::int16_t typeCount, const OSType* types,
                            StandardFileReply* reply) {
  if (!reply) return;
  reply->good = false;
  FSSpec file;
  // A count of -1 becomes 0, and so does 3 without a list, so nobody reads through a null `types`.
  const auto wantedCount = types ? std::max<std::int16_t>(typeCount, 0) : std::int16_t{0};
  if (!ChooseFileToOpen(wantedCount, types, filter, &file)) return;
  reply->good = true;
  reply->replacing = false;
  // The same list as in the panel, so a file that fits several types is reported as a wanted one.
  reply->type = typeOfFile(&file, wantedCount, types);
  reply->file = file;
  reply->script = 0;
  reply->flags = 0;
  reply->isFolder = reply->isVolume = false;
}

// The filter is not passed on, so only the types decide what is shown.
void CustomGetFilePreview(Word, std::int16_t typeCount, const OSType* types, StandardFileReply* reply,
                          std::int16_t, Point, Word, Word, Word, Word, Word) {
  StandardGetFilePreview(nullptr, typeCount, types, reply);
}

void SFGetFilePreview(Point, ConstStr255Param, Word, std::int16_t typeCount, const OSType* types, Word,
                      SFReply* reply) {
  if (!reply) return;
  StandardFileReply chosen{};
  StandardGetFilePreview(nullptr, typeCount, types, &chosen);
  reply->good = chosen.good;
  if (!chosen.good) return;
  reply->copy = false;
  reply->type = chosen.type;
  reply->volume = chosen.file.volume;
  reply->version = 0;
  // Copies the length byte and the characters in one go, as many bytes as the reply's name has.
  std::memcpy(reply->name, chosen.file.name, sizeof reply->name);
}
void SFPGetFilePreview(Point place, ConstStr255Param prompt, Word filter, std::int16_t typeCount,
                       const OSType* types, Word hook, SFReply* reply, std::int16_t, Word) {
  SFGetFilePreview(place, prompt, filter, typeCount, types, hook, reply);
}
