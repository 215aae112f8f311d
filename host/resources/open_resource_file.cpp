/*
 * Opens a resource file, keeps its resources in memory beside the handles lent out for them, and
 * writes it back once something has changed. lent_ runs parallel to contents_.resources, so a
 * place is an index into both. Changes travel from a handle into contents_ through collect, which
 * raises unsaved_ by way of edit, and from there to the disk through update and save. The caller
 * holds resourceManagerLock(), except for flush, which takes it itself; save gives it up while the
 * disk writes.
 */
#include "host/resources/open_resource_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string_view>

#include "host/files/items.h"
#include "host/files/side_files.h"
#include "host/files/side_folder_lock.h"
#include "host/handle_contents.h"
#include "host/memory/master.h"
#include "host/mutex.h"

OSErr OpenResourceFile::open(const FSRef& item, std::int8_t permission,
                             std::shared_ptr<OpenResourceFile>* file) {
  const std::string path = itemPath(item);
  // Has to come first: further down, fnfErr means only that the file has no resources, and becomes
  // eofErr.
  if (access(path.c_str(), F_OK) != 0) return fnfErr;
  const std::string kept = resourceFilePath(path);
  ResourceFileHeader header;
  std::uint64_t length;
  const OSErr missing = readResourceFileHeader(kept, &header, &length);
  const bool hasNone =
      missing == fnfErr || missing == dirNFErr;  // a file can lie in the place of their folder
  if (hasNone || (missing == noErr && !(header.flags & resourceFileHasFork))) return eofErr;
  if (missing != noErr) return missing;

  WritingRight right;
  bool writable = false;
  if (permission != openForReading) {
    // With openBestAllowed a refusal leaves the file open for reading only; another permission to
    // write fails with it.
    const OSErr refused = WritingRight::take(path, true, &right);
    if (refused != noErr && permission != openBestAllowed) return refused;
    writable = refused == noErr;
  }
  // The constructor is private, out of reach for make_shared.
  std::shared_ptr<OpenResourceFile> opened(new OpenResourceFile(path, writable));
  if (const OSErr error = readResourceFile(kept, &opened->contents_)) return error;
  opened->file_ = Descriptor(::open(path.c_str(), O_PATH | O_CLOEXEC));
  if (!opened->file_) return errorFromErrno(errno);
  opened->isItsOwn_ = kept != sideFilePath(path);
  opened->right_ = std::move(right);
  opened->lent_.resize(opened->contents_.resources.size());
  *file = std::move(opened);
  return noErr;
}

std::size_t OpenResourceFile::find(OSType type, std::int16_t id) const {
  // The pointer leads into the vector, so its distance from the front is the place.
  const Resource* found = contents_.find(type, id);
  return found ? static_cast<std::size_t>(found - contents_.resources.data()) : none;
}

std::size_t OpenResourceFile::findIndexed(OSType type, std::int32_t index) const {
  // index counts from 1 within the type: given 2, the first match lowers it to 1 and the second to
  // 0, which ends the search.
  for (std::size_t place = 0; place < contents_.resources.size(); ++place) {
    if (contents_.resources[place].type == type && --index == 0) return place;
  }
  return none;
}

std::size_t OpenResourceFile::findHandle(Handle handle) const {
  // Resources that are not lent hold a null handle, and the search would stop at one of them.
  if (!handle) return none;
  const auto found =
      std::find_if(lent_.begin(), lent_.end(), [&](const Lent& lent) { return lent.handle.get() == handle; });
  return found == lent_.end() ? none : static_cast<std::size_t>(found - lent_.begin());
}

OSErr OpenResourceFile::lend(std::size_t place, bool load, Handle* handle) {
  LentHandle& lent = lent_[place].handle;
  if (!lent.get()) {
    OSErr error = noErr;
    const Handle made = QRMemNewEmptyHandle(&error);
    if (!made) return error;
    lent = LentHandle(made);
    lent_[place].changed = false;
  }
  *handle = lent.get();
  // The parameter hides the method of the same name, hence this->.
  return load ? this->load(place) : noErr;
}

OSErr OpenResourceFile::load(std::size_t place) {
  const Handle handle = lent_[place].handle.get();
  // A filled handle is left alone, as the client may have changed its bytes.
  if (*handle) return noErr;
  const std::string& bytes = contents_.resources[place].bytes;
  return QRMemPtrToXHand(bytes.data(), handle, static_cast<Size>(bytes.size()));
}

void OpenResourceFile::collect(std::size_t place) {
  Lent& lent = lent_[place];
  if (!lent.changed) return;
  // An empty handle has nothing to take over; the stored bytes stay.
  if (const Handle handle = lent.handle.get(); handle && *handle) {
    const std::string_view now = bytesIn(handle);
    // edit sets unsaved_, so bytes that are marked but equal cause no writing.
    if (now != resource(place).bytes) edit(place).bytes = now;
  }
  lent.changed = false;
}

Handle OpenResourceFile::takeBack(std::size_t place) {
  // Must come before the exchange, while the place still has its handle.
  collect(place);
  return std::exchange(lent_[place].handle, {}).get();
}

void OpenResourceFile::add(Handle handle, Resource resource) {
  // Room is made beforehand, so that no lack of memory can strike between the two push_backs and
  // leave the lists of unequal length.
  lent_.reserve(lent_.size() + 1);
  contents_.resources.push_back(std::move(resource));
  // Marked as changed, so that the next collect fetches the bytes from the handle.
  lent_.push_back({LentHandle(handle), true});
  unsaved_ = true;
}

// Later places move down by one in both lists, so a place found earlier no longer holds.
void OpenResourceFile::remove(std::size_t place) {
  contents_.resources.erase(contents_.resources.begin() + static_cast<std::ptrdiff_t>(place));
  lent_.erase(lent_.begin() + static_cast<std::ptrdiff_t>(place));
  unsaved_ = true;
}

namespace {
// Gives the resource manager's lock up for the length of a scope.
class ManagerUnlocked {
 public:
  ManagerUnlocked() { resourceManagerLock().unlock(); }
  ~ManagerUnlocked() { resourceManagerLock().lock(); }
  ManagerUnlocked(const ManagerUnlocked&) = delete;
  ManagerUnlocked& operator=(const ManagerUnlocked&) = delete;
};
}  // namespace

OSErr OpenResourceFile::save() {
  // The side file of a file that was deleted meanwhile must not come back.
  const std::string file = path();
  if (file.empty()) return fnfErr;
  const std::string kept = isItsOwn_ ? file : sideFilePath(file);
  // A copy is written, since other threads may change contents_ while the manager's lock is given
  // up.
  ResourceFile now = contents_;
  WritingRight right;
  Descriptor replaced;
  std::unique_lock saving(saving_);
  unsaved_ = false;  // what changes from now on is for the next time
  {
    const ManagerUnlocked others;
    // Destroyed before others, as the later of the two. A thread in update waits for saving_ with
    // the manager's lock held, so taking that lock back with saving_ still held would be a
    // deadlock.
    const std::unique_lock hold = std::move(saving);  // given up first
    const OSErr error = withoutExceptions([&] { return write(kept, &now, &right, &replaced); });
    if (error != noErr) {
      unsaved_ = true;
      return error;
    }
  }
  // Another thread may have closed the file during the write; what it cleared must stay cleared.
  if (closed_) return noErr;
  contents_.type = now.type;
  contents_.creator = now.creator;
  if (isItsOwn_) {
    right_ = std::move(right);
    file_ = std::move(replaced);
  }
  return noErr;
}

OSErr OpenResourceFile::write(const std::string& kept, ResourceFile* contents, WritingRight* right,
                              Descriptor* replaced) const {
  // Held until the return, so that reading the header and writing the side file are one step for
  // others who take it.
  SideFolderLock lock;
  if (!isItsOwn_) {
    if (const OSErr error = lock.take(kept)) return error;
  }
  // Type and creator may have been set since the file was opened.
  ResourceFileHeader header;
  std::uint64_t length;
  if (readResourceFileHeader(kept, &header, &length) == noErr) {
    contents->type = header.type;
    contents->creator = header.creator;
  }
  if (!isItsOwn_) return writeResourceFile(kept, *contents);
  const OSErr error = writeResourceFile(kept, *contents, right);
  if (error == noErr) *replaced = Descriptor(::open(kept.c_str(), O_PATH | O_CLOEXEC));
  return error;
}

OSErr OpenResourceFile::update(std::size_t finished) {
  { const std::lock_guard wait(saving_); }  // another thread may be writing the file, and fail
  for (std::size_t place = 0; place < lent_.size(); ++place) {
    // A marked resource other than the finished one is collected as it is now and marked again, so
    // that what follows is collected too.
    const bool staysMarked = finished != none && finished != place && isChanged(place);
    collect(place);
    if (staysMarked) markChanged(place);
  }
  // Asked only after the loop, as collect may have just set it.
  if (!unsaved_) return noErr;
  return writable ? save() : permErr;
}

OSErr OpenResourceFile::close() {
  if (closed_) return noErr;
  const OSErr error = withoutExceptions([&] { return update(); });
  // Any other error is passed on too, but the file closes all the same.
  if (error == memFullErr) return error;
  for (const Lent& lent : lent_) QRMemDisposeHandle(lent.handle.get());
  lent_.clear();
  contents_ = {};
  right_ = {};
  closed_ = true;
  return error;
}

OSErr OpenResourceFile::flush() {
  const Lock guard(resourceManagerLock());
  return closed_ ? noErr : update();
}

Mutex& resourceManagerLock() {
  static Mutex lock;
  return lock;
}
