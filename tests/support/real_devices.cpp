/*
 * Links the built desk.so into the scratch host folder and switches HALDEN_DESK on, which main()
 * had set to off.
 */
#include "tests/support/real_devices.h"

#include <cstdlib>

#include "tests/support/host_folder.h"

bool useRealDevices() {
  const std::filesystem::path built = std::filesystem::path(BUILT_HOST_FOLDER) / "desk.so";
  if (!std::filesystem::exists(built)) return false;
  std::filesystem::create_symlink(built, scratchFolder() / "halden" / "desk.so");
  setenv("HALDEN_DESK", "on", 1);
  return true;
}
