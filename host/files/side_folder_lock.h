// Changes of side files in one folder come one after the other, in all processes: each reads a side file and
// writes it again as a whole, and the last one that leaves nothing there takes the folder away.
#pragma once

#include <string>

#include "host/errors.h"
#include "host/files/descriptor.h"

// What is locked is a file in the folder, which lies there only meanwhile. Who may write in the folder can
// open it, and nobody else: who may only read must not be able to stop the others. In a folder like /tmp,
// where each changes only what is his, each has a lock of his own, and nobody waits for another one.
class SideFolderLock {
 public:
  SideFolderLock() = default;
  ~SideFolderLock();
  SideFolderLock(const SideFolderLock&) = delete;
  SideFolderLock& operator=(const SideFolderLock&) = delete;

  // Waits for the folder of this side file, which is made when it is missing: whoever may write beside the
  // file may write there. permErr when something else has its name. No thread may take a folder twice.
  [[nodiscard]] OSErr take(const std::string& sidePath);
  const std::string& path() const { return path_; }

 private:
  std::string folder_, path_;
  Descriptor file_;
};
