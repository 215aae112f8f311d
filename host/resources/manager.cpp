// Open resource files, the current one, and finding resources in them.
#include <algorithm>
#include <cstring>

#include "host/files.h"
#include "host/resources.h"
#include "host/resources/string_list.h"
#include "host/resources/thread_files.h"
#include "host/thread_owned.h"

namespace {

using Link = ThreadResources::Link;

// Null both for an unknown reference and for an open file that is not a resource file; callers
// answer resFNotFound for either.
std::shared_ptr<OpenResourceFile> resourceFile(std::int16_t reference) {
  return std::dynamic_pointer_cast<OpenResourceFile>(findOpenFile(reference));
}

// Answers the first resource that `place` finds in one of the files.
template <typename Find>
Handle lendFirst(bool currentFileOnly, Find find) {
  Handle handle = nullptr;
  runResourceCall([&](ThreadResources& thread) -> OSErr {
    std::vector<Link> files = thread.searched();
    // The current file comes first in the list, so keeping one entry keeps that file.
    if (currentFileOnly && files.size() > 1) files.resize(1);
    for (const Link& link : files) {
      const std::size_t place = find(*link.file);
      // The first file that has the resource ends the search, even if lending it fails.
      if (place != OpenResourceFile::none) return link.file->lend(place, thread.load, &handle);
    }
    return resNotFound;
  });
  // The call leaves its result in the thread's error, and a handle is given out only when that is
  // noErr.
  return threadResources().error == noErr ? handle : nullptr;
}

// Lets `use` read a resource's bytes, without a handle.
template <typename Use>
void readFirst(OSType type, std::int16_t id, Use use) {
  runResourceCall([&](ThreadResources& thread) -> OSErr {
    for (const Link& link : thread.searched()) {
      const std::size_t place = link.file->find(type, id);
      if (place == OpenResourceFile::none) continue;
      // A lent handle may hold newer contents than the record, so these are collected before the
      // bytes are read.
      link.file->collect(place);
      // When `use` refuses the bytes, the search ends there; files further down are not tried.
      return use(link.file->resource(place).bytes) ? noErr : resNotFound;
    }
    return resNotFound;
  });
}

}  // namespace

ThreadResources& threadResources() {
  static constinit thread_local ThreadOwned<ThreadResources> own;
  return own.get();
}

ThreadResources::~ThreadResources() {
  if (process != getpid()) return;  // a copy, whose changes are the other process's
  const std::lock_guard guard(resourceManagerLock());
  for (const Link& link : chain) {
    constexpr long holders = 2;  // this thread and the list of open files
    // A file that another thread has in its chain too has a higher count and stays open for that
    // thread.
    if (!link.file->writable || link.file->isClosed() || link.file.use_count() > holders) continue;
    removeOpenFile(link.reference);
    // An exception must not leave a destructor, and there is nobody left to take the error.
    withoutExceptions([&] { return link.file->close(); });
  }
}

// Other threads can close files that are still in this chain. If the current one is among those
// dropped, the newest of the rest takes over, or -1 when none is left.
void ThreadResources::dropClosed() {
  if (std::erase_if(chain, [](const Link& link) { return link.file->isClosed(); }) == 0) return;
  const bool isThere =
      std::any_of(chain.begin(), chain.end(), [&](const Link& link) { return link.reference == current; });
  if (!isThere) current = chain.empty() ? -1 : chain.back().reference;
}

std::vector<Link> ThreadResources::searched() {
  // The chain runs from oldest to newest and is searched backwards from the current file. With 3,
  // 5, 7 and 5 current, the answer is 5, 3. A current file of -1 matches no link and gives an
  // empty list.
  const auto from =
      std::find_if(chain.rbegin(), chain.rend(), [&](const Link& link) { return link.reference == current; });
  return {from, chain.rend()};
}

OSErr ResourceError() { return threadResources().error; }
void CurrentResourceFile::setError(OSErr error) { threadResources().error = error; }

std::int16_t FSOpenResFile(const FSRef* item, std::int8_t permission) {
  std::int16_t reference = -1;
  runResourceCall([&](ThreadResources& thread) -> OSErr {
    std::shared_ptr<OpenResourceFile> file;
    if (const OSErr error = OpenResourceFile::open(*item, permission, &file)) return error;
    // Makes room before the file enters the list of open files, so that the push_back below cannot
    // fail for want of memory and leave the file listed but in no chain.
    thread.chain.reserve(thread.chain.size() + 1);
    const std::int16_t added = addOpenFile(file);
    if (added == 0) return memFullErr;
    thread.chain.push_back({added, std::move(file)});
    thread.current = reference = added;
    return noErr;
  });
  return reference;
}

std::int16_t HOpenResFile(std::int16_t volume, std::int32_t folder, ConstStr255Param name,
                          std::int8_t permission) {
  FSSpec spec;
  FSRef item;
  OSErr error = FSMakeFSSpec(volume, folder, name, &spec);
  if (error == noErr) error = FSpMakeFSRef(&spec, &item);
  if (error == noErr) return FSOpenResFile(&item, permission);
  threadResources().error = error;
  return -1;
}

OSErr CloseResFile(std::int16_t reference) {
  return runResourceCall([&](ThreadResources& thread) -> OSErr {
    const auto file = resourceFile(reference);
    if (!file) return resFNotFound;
    const OSErr error = file->close();
    // Closing can fail in two ways. A file that is still open keeps its reference and its place;
    // one that closed with an error is removed all the same, and the error is passed on.
    if (!file->isClosed()) return error;
    removeOpenFile(reference);
    const auto link = std::find_if(thread.chain.begin(), thread.chain.end(),
                                   [&](const Link& each) { return each.reference == reference; });
    // The next older file becomes current. With 3, 5, 7 and 5 closed, that is 3, where dropClosed
    // alone would choose 7. This has to happen first, since dropClosed erases the link that the
    // iterator points to.
    const bool hasNext = link != thread.chain.begin() && link != thread.chain.end();
    if (thread.current == reference && hasNext) thread.current = std::prev(link)->reference;
    thread.dropClosed();
    return error;
  });
}

OSErr UpdateResFile(std::int16_t reference) {
  return runResourceCall([&](ThreadResources&) -> OSErr {
    const auto file = resourceFile(reference);
    return file ? file->update() : resFNotFound;
  });
}

std::int16_t CurResFile() { return threadResources().current; }

OSErr UseResFile(std::int16_t reference) {
  return runResourceCall([&](ThreadResources& thread) -> OSErr {
    const bool isThere = std::any_of(thread.chain.begin(), thread.chain.end(),
                                     [&](const Link& link) { return link.reference == reference; });
    // A file that is open but not in this thread's chain, such as one opened by another thread,
    // joins it as the newest. A reference of -1 is accepted and leaves nothing to search.
    if (!isThere && reference != -1) {
      auto file = resourceFile(reference);
      if (!file) return resFNotFound;
      thread.chain.push_back({reference, std::move(file)});
    }
    thread.current = reference;
    return noErr;
  });
}

void SetResLoad(bool load) { threadResources().load = load; }

Handle GetResource(OSType type, std::int16_t id) {
  return lendFirst(false, [&](const OpenResourceFile& file) { return file.find(type, id); });
}
Handle Get1Resource(OSType type, std::int16_t id) {
  return lendFirst(true, [&](const OpenResourceFile& file) { return file.find(type, id); });
}
Handle Get1IndResource(OSType type, std::int16_t index) {
  return lendFirst(true, [&](const OpenResourceFile& file) { return file.findIndexed(type, index); });
}

void GetString(std::int16_t id, Str255 text) {
  // Cleared first, so that the text is empty whenever nothing is found.
  text[0] = 0;
  readFirst('STR ', id, [&](const std::string& bytes) {
    // The first byte is the length of the text after it. A length of 3 needs at least 4 bytes;
    // with fewer, the copy would read past the end.
    if (bytes.empty() || static_cast<unsigned char>(bytes[0]) >= bytes.size()) return false;
    std::memcpy(text, bytes.data(), 1u + static_cast<unsigned char>(bytes[0]));
    return true;
  });
}

void GetIndString(Str255 text, std::int16_t listId, std::int16_t index) {
  text[0] = 0;
  readFirst('STR#', listId, [&](const std::string& bytes) { return copyStringOfList(bytes, index, text); });
}

std::int16_t UniqueResourceID(OSType type) {
  std::int16_t id = 128;
  runResourceCall([&](ThreadResources& thread) {
    // Asks the whole chain, also the files newer than the current one. If one file has 128 and
    // another 129, the answer is 130.
    const auto isTaken = [&](const Link& link) {
      return link.file->find(type, id) != OpenResourceFile::none;
    };
    while (std::any_of(thread.chain.begin(), thread.chain.end(), isTaken)) ++id;
    return noErr;
  });
  return id;
}
