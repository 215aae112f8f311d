/*
 * Turns files into aliases and aliases back into folders, names and URLs, using real files in a
 * scratch folder. An alias is made while its file exists and is resolved after the file, and later
 * its folder, has gone. The URL cases go the other way and pair each text with the error it must
 * give. Handles and references are turned back into strings or paths before they are compared.
 */
#include "foundation/alias_conversions.h"

#include <algorithm>

#include "tests/foundation/strings.h"
#include "tests/host/files/items.h"

namespace {

std::string nameOf(const HFSUniStr255& name) {
  return textOf(Owned<MRStringRef>(MRStringCreateWithCharacters(nullptr, name.unicode, name.length)));
}

}  // namespace

TEST(AliasConversions, FindFolderAndNameOfAMissingFile) {
  const fs::path clip = writeFile(scratchFolder() / "media" / "clip.mov");
  const FSRef file = refOf(clip);
  OwnedHandle alias;
  ASSERT_EQ(FSNewAlias(nullptr, &file, alias.out()), noErr);
  // The reference and the alias are made from the file on disk, so it can go only now.
  fs::remove(clip);
  FSRef found;
  HFSUniStr255 name;
  EXPECT_EQ(KMFSResolveAliasUnicode(nullptr, alias, &found, &name, nullptr), noErr);
  EXPECT_EQ(pathOf(found), clip.parent_path());
  EXPECT_EQ(nameOf(name), "clip.mov");

  OwnedHandle url;
  EXPECT_EQ(KMAliasToURL(alias, url.out()), noErr);
  EXPECT_EQ(bytesOf(url), "file://" + clip.string() + '\0');
  fs::remove_all(clip.parent_path());
  EXPECT_EQ(KMFSResolveAliasUnicode(nullptr, alias, &found, &name, nullptr), dirNFErr);
}

TEST(AliasConversions, ReadURLs) {
  const fs::path clip = writeFile(scratchFolder() / "a folder" / "clip.mov");
  const FSRef anchor = refOf(clip.parent_path());
  const std::string start = "file://" + scratchFolder().string();
  // A missing file still gives an alias if its folder exists, but a missing folder does not. 256
  // letters are one more than an HFSUniStr255 holds.
  const struct {
    std::string url;
    const FSRef* anchor;
    OSErr error;
  } cases[] = {
      {start + "/a%20folder/clip.mov", nullptr, noErr},
      {start + "/a%20folder/missing.mov", nullptr, noErr},
      {start + "/no%20folder/clip.mov", nullptr, paramErr},
      {"clip.mov", &anchor, noErr},
      {"clip.mov", nullptr, paramErr},
      {"http://h/clip.mov", nullptr, paramErr},
      {"no url", nullptr, memFullErr},
      {start + "/a%20folder/" + std::string(256, 'x'), nullptr, errNameTooLong},
  };
  for (const auto& c : cases) {
    OwnedHandle alias;
    EXPECT_EQ(KMURLToAliasOnAnchor(c.anchor, urlHandle(c.url.c_str()), alias.out()), c.error) << c.url;
    EXPECT_EQ(Handle{alias} != nullptr, c.error == noErr) << c.url;
  }
}

TEST(AliasConversions, NamesOfFSSpecs) {
  const FSSpec clip = specOf(writeFile(scratchFolder() / "clip.mov"));
  const OwnedHandle path(PathNameFromFSSpec(&clip));
  std::string expected = "Halden" + scratchFolder().string() + "/clip.mov";
  std::replace(expected.begin(), expected.end(), '/', ':');
  EXPECT_EQ(bytesOf(path), expected);

  HFSUniStr255 name;
  EXPECT_EQ(Str255ToHFSUniStr255(Name("\xE4.mov"), &name), noErr);  // a with two dots in Halden Roman
  // The first letter may take several bytes in UTF-8, so only the last four are compared. The
  // length counts UTF-16 units: one and four.
  EXPECT_EQ(nameOf(name).substr(nameOf(name).size() - 4), ".mov");
  EXPECT_EQ(name.length, 5);
}
