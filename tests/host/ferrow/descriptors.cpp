/*
 * Puts two items into a descriptor list and takes them out again by position, as they are or
 * converted to another type.
 */
#include "host/descriptors.h"

#include <gtest/gtest.h>

#include <string>

#include "host/errors.h"
#include "host/files.h"

TEST(Descriptors, KeepItemsInOrderAndFilesInBothForms) {
  FSSpec file;
  FSRef folder;
  ASSERT_EQ(NativePathNameToFSSpec("/tmp", &file), noErr);
  VEDesc list, item, found;
  VECreateList(&list);
  VECreateDesc('fss ', &file, sizeof file, &item);
  EXPECT_EQ(VEPutDesc(&list, 0, &item), noErr);
  VEDisposeDesc(&item);
  VECreateDesc('TEXT', "abc", 3, &item);
  // Putting at 1 moves the file to 2 instead of replacing it, so the count is 2. The item could be
  // disposed of after the first put because the list no longer needs it.
  EXPECT_EQ(VEPutDesc(&list, 1, &item), noErr);
  std::int32_t count = 0;
  VECountItems(&list, &count);
  EXPECT_EQ(count, 2);

  char text[4] = {};
  ASSERT_EQ(VEGetNthDesc(&list, 1, '****', nullptr, &found), noErr);
  VEGetDescData(&found, text, 10);
  EXPECT_STREQ(text, "abc");
  VEDisposeDesc(&found);
  ASSERT_EQ(VEGetNthDesc(&list, 2, 'fsrf', nullptr, &found), noErr);
  VEGetDescData(&found, &folder, sizeof folder);
  FSSpec again{};
  EXPECT_EQ(FSGetCatalogInfo(&folder, 0, nullptr, nullptr, &again, nullptr), noErr);
  EXPECT_EQ(again.name[0], file.name[0]);
  VEDisposeDesc(&found);
  // Text cannot become a file reference, which is another error than a position past the end.
  EXPECT_EQ(VEGetNthDesc(&list, 1, 'fsrf', nullptr, &found), descriptorTypeErr);
  EXPECT_EQ(VEGetNthDesc(&list, 3, '****', nullptr, &found), descriptorNotFoundErr);
  VEDisposeDesc(&item);
  VEDisposeDesc(&list);
}
