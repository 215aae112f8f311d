// Changes of side files in one folder come one after the other, in all processes: each reads a side file and
// writes it again as a whole, and the last one that leaves nothing there takes the folder away.
#pragma once

#include <string>

#include "host/errors.h"
#include "host/files/descriptor.h"

class SideFolderLock {
 public:
  // Waits for the folder of this side file, which is made when it is missing. No thread may take a folder
  // twice.
  OSErr take(const std::string& sidePath);

 private:
  Descriptor folder_;
};
