/*
 * Checks which folders KMFindFolder finds or makes itself and which it leaves to the host, and
 * turns each result into a path to compare its ending.
 */
#include "kinemo/files.h"

#include <filesystem>

#include "tests/moviefile/stored_movie.h"

TEST(Folders, OfTheLibrary) {
  const Library library;
  std::int16_t volume = 0;
  std::int32_t folder = 0, made = 0;
  const auto path = [&] {
    FSRef item;
    char text[1024] = "";
    EXPECT_EQ(FSMakeFolderRef(volume, folder, &item), noErr);
    EXPECT_EQ(FSRefMakePath(&item, text, sizeof text), noErr);
    return std::string(text);
  };
  const OSType own = "km\304 "_code;
  // The request to create does not help a kind that is unknown.
  EXPECT_EQ(KMFindFolder(onSystemDisk, 'what', true, &volume, &folder), fnfErr);
  ASSERT_EQ(KMFindFolder(onSystemDisk, own, true, &volume, &made), noErr);
  // The folder exists by now, so it is found without creation.
  ASSERT_EQ(KMFindFolder(onSystemDisk, own, false, &volume, &folder), noErr);
  EXPECT_EQ(folder, made);
  EXPECT_TRUE(path().ends_with("/Kinemo")) << path();
  // A new machine does not have these yet.
  for (const OSType kind : {'km3c', 'kmex'}) {
    EXPECT_EQ(KMFindFolder(localDomain, kind, false, &volume, &folder), fnfErr);
    EXPECT_EQ(KMFindFolder(localDomain, kind, true, &volume, &folder), noErr);
    EXPECT_TRUE(path().ends_with("/Library/Kinemo")) << path();
    // Removed again, because the next run expects fnfErr first.
    std::filesystem::remove(path());
  }
  // What the host knows it answers itself.
  EXPECT_EQ(KMFindFolder(onSystemDisk, 'pref', true, &volume, &folder), noErr);
  EXPECT_FALSE(path().ends_with("/Kinemo"));
}
