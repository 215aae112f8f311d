// What the resource manager keeps for each thread.
#pragma once

#include <unistd.h>

#include <vector>

#include "host/resources/open_resource_file.h"

struct ThreadResources {
  struct Link {
    std::int16_t reference;
    std::shared_ptr<OpenResourceFile> file;
  };
  std::vector<Link> chain;  // in order of opening
  std::int16_t current = -1;
  OSErr error = noErr;
  bool load = true;
  pid_t process = getpid();

  ThreadResources() = default;
  // What the thread has left open is saved and closed, unless others use it.
  ~ThreadResources();
  ThreadResources(ThreadResources&&) = default;
  ThreadResources& operator=(ThreadResources&&) = delete;

  // The links from the current file to the first one opened, in this order.
  std::vector<Link> searched();
  // Forgets closed files; another thread may have closed them. When the current one was among them, the last
  // one opened takes its place.
  void dropClosed();
};
ThreadResources& threadResources();

// Runs one call of the manager: under its lock, with the error kept for ResourceError().
template <typename Action>
OSErr runResourceCall(Action action) {
  ThreadResources& thread = threadResources();
  const std::lock_guard guard(resourceManagerLock());
  thread.dropClosed();
  thread.error = withoutExceptions([&]() -> OSErr { return action(thread); });
  return thread.error;
}

// The same for a call on one resource: the action gets its file and its place there.
template <typename Action>
OSErr runResourceCall(Handle resource, Action action) {
  return runResourceCall([&](ThreadResources& thread) -> OSErr {
    for (const ThreadResources::Link& link : thread.chain) {
      const std::size_t place = link.file->findHandle(resource);
      if (place != OpenResourceFile::none) return action(link, place);
    }
    return resNotFound;
  });
}

// And for one that changes the file.
template <typename Action>
[[nodiscard]] OSErr runResourceChange(Handle resource, Action action) {
  return runResourceCall(resource, [&](const ThreadResources::Link& link, std::size_t place) -> OSErr {
    return link.file->writable ? action(*link.file, place) : permErr;
  });
}
