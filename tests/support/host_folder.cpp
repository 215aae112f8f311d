/*
 * Asks the host for the plug-in folder of the system disk and answers its path.
 */
#include "tests/support/host_folder.h"

#include <gtest/gtest.h>

#include "host/files.h"

std::filesystem::path plugInFolder() {
  FSRef folder;
  char path[1024] = {};
  EXPECT_EQ(FSFindFolder(onSystemDisk, 'plug', true, &folder), noErr);
  EXPECT_EQ(FSRefMakePath(&folder, path, sizeof path), noErr);
  return path;
}
