/*
 * Opens a bundle's resource files, looks up resources through them, and closes them again, which
 * brings back the file that was current before. One bundle is opened twice, and in between a
 * helper writes a localized file into its folder, so the same string id gives a different text.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "host/files.h"
#include "host/memory.h"
#include "host/mirel/bundle.h"
#include "host/resources.h"
#include "tests/host/mirel/support.h"
#include "tests/support/host_folder.h"

namespace {

constexpr std::int16_t preferencesName = -19102;  // a string in the library's own resource file

std::string stringResource(std::int16_t id) {
  Str255 text;
  GetString(id, text);
  // Byte 0 of a Str255 is its length and the characters follow: 3, 'a', 'b', 'c' becomes "abc".
  return {reinterpret_cast<const char*>(text) + 1, text[0]};
}

// Writes a resource file with this one string.
void writeLocalizedFile(const std::filesystem::path& folder, std::int16_t id, const std::string& text) {
  FSRef parent, file;
  ASSERT_EQ(FSPathMakeRef(folder.c_str(), &parent, nullptr), noErr);
  const std::u16string name = u"Localized.rsrc";
  ASSERT_EQ(FSCreateResourceFile(&parent, name.size(), name.data(), 0, 0), noErr);
  ASSERT_EQ(FSPathMakeRef((folder / name).c_str(), &file, nullptr), noErr);
  const std::int16_t reference = FSOpenResFile(&file, openForWriting);
  // The length byte goes first, which works for up to 255 characters: "localized" is stored as 9
  // and nine characters.
  const std::string string = static_cast<char>(text.size()) + text;
  Handle data = nullptr;
  ASSERT_EQ(QRMemPtrToHand(string.data(), &data, static_cast<Size>(string.size())), noErr);
  // AddResource puts the handle into the current resource file, the one just opened, and takes it
  // over; closing the file writes it out.
  EXPECT_EQ(AddResource(data, 'STR ', id, nullptr), noErr);
  EXPECT_EQ(CloseResFile(reference), noErr);
}

TEST(Bundle, OpensItsResourceFilesTheLocalizedOneFirst) {
  const MRBundleRef bundle = MRBundleFind(str("velmar.Kinemo"));
  ASSERT_TRUE(bundle);
  const std::int16_t before = CurResFile();
  const std::int16_t mainOnly = MRBundleOpenResourceFiles(bundle);
  EXPECT_EQ(ResourceError(), noErr);
  EXPECT_EQ(CurResFile(), mainOnly);
  EXPECT_NE(stringResource(preferencesName), "");
  MRBundleCloseResourceFiles(bundle, mainOnly);
  EXPECT_EQ(CurResFile(), before);

  writeLocalizedFile(scratchFolder() / "halden/System/Library/Frameworks/Kinemo.framework", preferencesName,
                     "localized");
  const std::int16_t both = MRBundleOpenResourceFiles(bundle);
  EXPECT_EQ(CurResFile(), both);
  EXPECT_EQ(stringResource(preferencesName), "localized");
  EXPECT_TRUE(GetResource('vers', 1));  // from the main one
  MRBundleCloseResourceFiles(bundle, both);
  EXPECT_EQ(CurResFile(), before);
  // This one came from the main file, so its absence shows that both files were closed.
  EXPECT_FALSE(GetResource('vers', 1));

  EXPECT_EQ(MRBundleOpenResourceFiles(MRBundleGetMainBundle()), -1);
  EXPECT_EQ(ResourceError(), resFNotFound);
}

}  // namespace
