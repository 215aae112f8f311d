/*
 * Takes file names to their stored bytes and back, and checks that no letter is lost on the way. A
 * name is stored in Halden Roman where that can be told apart from UTF-8 again, and otherwise in
 * UTF-8. The same reading must work on the name field of an FSSpec.
 */
#include "host/stored_names.h"

#include <gtest/gtest.h>

#include "host/files.h"
#include "host/pascal_text.h"
#include "host/text.h"
#include "tests/support/host_folder.h"

namespace {

Owned<MRStringRef> stringOf(const std::string& utf8) {
  return Owned<MRStringRef>(
      MRStringCreateWithBytes(nullptr, utf8.data(), static_cast<MRIndex>(utf8.size()), encodingUTF8, false));
}
std::string repeated(const std::string& text, int times) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

}  // namespace

TEST(StoredNames, KeepEveryLetter) {
  const struct {
    std::string name, stored;
  } cases[] = {
      {"Trip", "Trip"}, {"Fête", "F\xEAte"}, {"Праздник", "Праздник"}, {"東京 🎬", "東京 🎬"},
      {"Ã©", "Ã©"},  // its Halden Roman is an é in UTF-8
      {"", ""},
  };
  for (const auto& [name, stored] : cases) {
    EXPECT_EQ(storedFormOf(stringOf(name)), stored);
    const Owned<MRStringRef> again = nameFromStored(stored);
    EXPECT_EQ(MRStringCompare(again, stringOf(name), 0), 0) << name;
  }
  Str255 stored;
  // Each letter takes two bytes, so 127 of them fill 254 of the 255 bytes; the last byte stays
  // free because it could hold only half a letter.
  copyStoredName(stringOf(repeated("я", 200)), stored);
  EXPECT_EQ(charactersOf(stored), repeated("я", 127)) << "no half letter at the end";
  copyStoredName(nullptr, stored);
  EXPECT_EQ(stored[0], 0);
}

// As error dialogs get the name of their file.
TEST(StoredNames, AreWholeAlsoFromAnFSSpec) {
  // The spec starts zeroed, so a conversion that left it alone would give an empty name and fail
  // the comparison.
  FSSpec file{};
  NativePathNameToFSSpec((scratchFolder() / "東京 🎬.mov").c_str(), &file);
  EXPECT_EQ(MRStringCompare(nameFromStored(charactersOf(file.name)), stringOf("東京 🎬.mov"), 0), 0);
}
