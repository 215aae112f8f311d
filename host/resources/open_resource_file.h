// A resource file that is open in the resource manager: its contents, and which of them are in handles.
//
// The functions here take no lock: the manager holds its own around them. Resources are named by their place
// in the file.
#pragma once

#include <sys/stat.h>

#include <atomic>
#include <cstddef>
#include <memory>
#include <mutex>
#include <vector>

#include "host/files/open_references.h"
#include "host/memory.h"
#include "host/mutex.h"
#include "host/resources/format.h"

class OpenResourceFile final : public OpenFile {
 public:
  static constexpr std::size_t none = ~std::size_t{0};

  [[nodiscard]] static OSErr open(const FSRef& item, std::int8_t permission,
                                  std::shared_ptr<OpenResourceFile>* file);

  std::size_t find(OSType type, std::int16_t id) const;
  std::size_t findIndexed(OSType type, std::int32_t index) const;
  std::size_t findHandle(Handle handle) const;

  // The resource's handle; one is made when there is none. It stays empty when it need not be loaded.
  [[nodiscard]] OSErr lend(std::size_t place, bool load, Handle* handle);
  [[nodiscard]] OSErr load(std::size_t place);
  // The handle is no longer the file's. What was changed in it stays with the file.
  Handle takeBack(std::size_t place);

  void add(Handle handle, Resource resource);
  void remove(std::size_t place);
  void markChanged(std::size_t place) { lent_[place].changed = true; }
  // Takes over what was changed in the handle.
  void collect(std::size_t place);

  const Resource& resource(std::size_t place) const { return contents_.resources[place]; }
  // For changes: the next update writes the file.
  Resource& edit(std::size_t place) {
    unsaved_ = true;
    return contents_.resources[place];
  }

  // Others may use the resource manager while the disk writes: its lock is given up meanwhile. Where only one
  // resource is finished, the client may still be filling in others that it marked as changed: they stay so.
  [[nodiscard]] OSErr update(std::size_t finished = none);
  // Updates the file and frees its handles. After memFullErr it is still open, so that nothing is lost.
  OSErr close();
  bool isClosed() const { return closed_; }

  [[nodiscard]] OSErr flush() override;
  std::string path() override { return pathOfOpenFile(*file_, openedAt); }
  bool is(dev_t disk, ino_t number) override {
    struct stat own;
    return fstat(*file_, &own) == 0 && own.st_dev == disk && own.st_ino == number;
  }

 private:
  struct Lent {
    LentHandle handle;
    bool changed = false;
  };

  bool isChanged(std::size_t place) const { return lent_[place].changed; }
  OpenResourceFile(const std::string& path, bool writable) : OpenFile(path, writable, true) {}
  [[nodiscard]] OSErr save();
  [[nodiscard]] OSErr write(const std::string& kept, ResourceFile* contents, WritingRight* right,
                            Descriptor* replaced) const;

  Descriptor file_;        // whose resources these are, whatever it is called by now
  bool isItsOwn_ = false;  // they lie in the file itself, not in its side file
  WritingRight right_;
  ResourceFile contents_;
  std::vector<Lent> lent_;  // one for each resource
  std::mutex saving_;       // while the file is written; given up before the manager's is taken again
  std::atomic<bool> unsaved_ = false;
  bool closed_ = false;
};

// The lock of the resource manager, for what does not come through its calls.
Mutex& resourceManagerLock();
