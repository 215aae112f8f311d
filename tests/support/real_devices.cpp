#include "tests/support/real_devices.h"

#include <cstdlib>

#include "tests/support/host_folder.h"

void useRealDevices() {
  std::filesystem::create_symlink(std::filesystem::path(BUILT_HOST_FOLDER) / "desk.so",
                                  scratchFolder() / "halden" / "desk.so");
  setenv("HALDEN_DESK", "on", 1);
}
