/*
 * Checks that paths, FSRefs, FSSpecs, Unicode names and names with colons can be turned into each
 * other and still mean the same item. The tests lay out files and links in the scratch folder,
 * where the entries of halden/Volumes appear as volumes below /Volumes. They then go from one form
 * to another and compare the results byte for byte or as paths. The later tests turn to names that
 * are missing, too long, oddly encoded or not allowed, and to the list of volumes.
 */
#include <cstring>

#include "tests/host/files/items.h"

namespace {

// Equal items must have equal bytes throughout, unused ones behind a name included. Programs can
// then compare them without asking the host.
void expectSameItem(const FSRef& a, const FSRef& b) {
  EXPECT_EQ(std::memcmp(&a, &b, sizeof a), 0) << pathOf(a) << " " << pathOf(b);
}
void expectSameItem(const FSSpec& a, const FSSpec& b) { EXPECT_EQ(std::memcmp(&a, &b, sizeof a), 0); }

}  // namespace

TEST(Naming, EveryWayToAnItemLeadsToTheSameOne) {
  const fs::path disk = scratchFolder() / "disk", file = writeFile(disk / "films" / "clip.mov");
  fs::create_directory_symlink(disk, scratchFolder() / "halden" / "Volumes" / "Disk");
  fs::create_directory_symlink(disk / "films", scratchFolder() / "shortcut");
  const FSRef item = refOf(file);
  const FSSpec spec = specOf(file);
  EXPECT_EQ(pathOf(item), file);
  EXPECT_EQ(pathOf(spec), file);
  EXPECT_EQ(textOf(spec.name), "clip.mov");

  // In turn: through the link that serves as a volume, through the boot volume with the full path
  // behind it, with a detour and a doubled slash, and through a link to the folder. Links must be
  // resolved before an item is made, or these would differ.
  for (const std::string& path :
       {std::string("/Volumes/Disk/films/clip.mov"), "/Volumes/Halden" + file.string(),
        std::string("/Volumes/Disk/films/../films//clip.mov"),
        (scratchFolder() / "shortcut" / "clip.mov").string()}) {
    expectSameItem(refOf(path), item);
    expectSameItem(specOf(path), spec);
  }

  const FSRef folder = refOf(disk / "films");
  FSRef found;
  // The 8 counts UTF-16 units; no zero is needed at the end.
  ASSERT_EQ(FSMakeFSRefUnicode(&folder, 8, u"clip.mov", 0, &found), noErr);
  expectSameItem(found, item);
  ASSERT_EQ(FSpMakeFSRef(&spec, &found), noErr);
  expectSameItem(found, item);
  ASSERT_EQ(FSMakeFolderRef(spec.volume, spec.folder, &found), noErr);
  expectSameItem(found, folder);
  // The plus makes a plain value of the field, as EXPECT_EQ takes its arguments by reference.
  EXPECT_EQ(infoOf(folder).node, +spec.folder);

  // Names with colons, from a volume and from a folder.
  const struct {
    std::int16_t volume;
    std::int32_t folder;
    const char* name;
  } ways[] = {{0, 0, "Disk:films:clip.mov"},
              {spec.volume, spec.folder, "clip.mov"},
              {spec.volume, spec.folder, ":clip.mov"},
              {spec.volume, spec.folder, "::films:clip.mov"},
              {spec.volume, rootFolder, ":films::films:clip.mov"},
              {spec.volume, 0, ":films:clip.mov"}};
  for (const auto& way : ways) {
    // Left unset on purpose for the comparison: the call has to fill every byte.
    FSSpec made;
    EXPECT_EQ(FSMakeFSSpec(way.volume, way.folder, Name(way.name), &made), noErr) << way.name;
    expectSameItem(made, spec);
  }
}

// What has a number keeps it, and with it memory, until the program ends. Some make ever new films for years.
TEST(Naming, FilesNeedNoNumbers) {
  const auto called = [](std::size_t length) {
    return writeFile(scratchFolder() / "a" / std::string(length, 'x'));
  };
  // The number of folder "a". Whatever gets a number after this would take the next one.
  const std::int32_t before = specOf(called(1)).folder;
  for (const std::size_t length : {1, 63, 76}) EXPECT_EQ(pathOf(refOf(called(length))), called(length));
  for (const std::size_t length : {1, 63}) EXPECT_EQ(pathOf(specOf(called(length))), called(length));
  EXPECT_NE(infoOf(refOf(called(1))).node, infoOf(refOf(called(2))).node);
  // Folder "b" gets the very next number, so none of the files above has used one up. They still
  // have different nodes.
  EXPECT_EQ(+specOf(writeFile(scratchFolder() / "b" / "film.mov")).folder, before + 1);
  // These longer names come after the count, so the test asks only that they are found again, not
  // that they do without numbers.
  for (const std::size_t length : {77, 255}) {
    EXPECT_EQ(pathOf(refOf(called(length))), called(length));
    EXPECT_EQ(pathOf(specOf(called(length))), called(length));
  }
}

TEST(Naming, RootFoldersAreNumberTwoBelowNumberOne) {
  fs::create_directory(scratchFolder() / "halden" / "Volumes" / "Disk");
  for (const char* name : {"Halden", "Disk"}) {
    const FSRef root = refOf(std::string("/Volumes/") + name);
    FSSpec spec, byName, byNumber;
    HFSUniStr255 unicode;
    FSRef parent;
    FSCatalogInfo info;
    ASSERT_EQ(FSGetCatalogInfo(&root, 0, &info, &unicode, &spec, &parent), noErr);
    EXPECT_EQ(info.node, rootFolder);
    EXPECT_EQ(info.parentFolder, parentOfRootFolder);
    EXPECT_EQ(info.nodeFlags, itemIsFolder);
    EXPECT_EQ(textOf(spec.name), name);
    EXPECT_EQ(std::string(unicode.unicode, unicode.unicode + unicode.length), name);
    EXPECT_EQ(infoOf(root).volume == bootVolume, spec.volume == bootVolume);
    EXPECT_EQ(FSMakeFSSpec(0, 0, Name(std::string(name) + ":"), &byName), noErr);
    // Without a name, the folder number itself says which item is meant.
    EXPECT_EQ(FSMakeFSSpec(spec.volume, rootFolder, nullptr, &byNumber), noErr);
    expectSameItem(byName, spec);
    expectSameItem(byNumber, spec);
    // Nothing lies above a root. This comes last because it may overwrite `spec`.
    EXPECT_EQ(FSMakeFSSpec(spec.volume, rootFolder, Name("::"), &spec), dirNFErr);
  }
}

TEST(Naming, MissingItemsFillTheFSSpec) {
  const fs::path folder = scratchFolder() / "folder", missing = folder / "later.mov";
  writeFile(folder / "clip.mov");
  FSSpec byPath, byName;
  // When only the last part of a path is missing, the FSSpec is filled all the same, so that a
  // file can be made with it. A missing folder on the way gives dirNFErr instead, while
  // FSPathMakeRef answers fnfErr to both.
  EXPECT_EQ(NativePathNameToFSSpec(missing.c_str(), &byPath), fnfErr);
  const FSSpec neighbour = specOf(folder / "clip.mov");
  EXPECT_EQ(FSMakeFSSpec(neighbour.volume, neighbour.folder, Name("later.mov"), &byName), fnfErr);
  expectSameItem(byPath, byName);
  EXPECT_EQ(pathOf(byPath), missing);

  FSRef item;
  EXPECT_EQ(FSpMakeFSRef(&byPath, &item), fnfErr);
  EXPECT_EQ(FSPathMakeRef(missing.c_str(), &item, nullptr), fnfErr);
  EXPECT_EQ(FSPathMakeRef((folder / "no" / "clip.mov").c_str(), &item, nullptr), fnfErr);
  EXPECT_EQ(NativePathNameToFSSpec((folder / "no" / "clip.mov").c_str(), &byPath), dirNFErr);
  // A file in the middle of a name counts as a missing folder.
  EXPECT_EQ(FSMakeFSSpec(neighbour.volume, neighbour.folder, Name(":clip.mov:x"), &byName), dirNFErr);
  EXPECT_EQ(FSMakeFSSpec(0, 0, Name("Nowhere:x"), &byName), dirNFErr);
}

TEST(Naming, LongAndOddNamesAreFoundAgain) {
  // A colon separates folders in the old names, so it is shown as a slash. The two bytes C3 A9
  // become the single byte E9. Names that are too long or cannot be expressed are cut and
  // numbered, and real names that merely contain "#" must not be mistaken for those. FF occurs in
  // no valid UTF-8; for such names no Unicode text is demanded, only that it leads back to the
  // file.
  const struct {
    std::string linux;
    std::string roman;  // empty: cut, with a number in it
    std::u16string unicode;
  } names[] = {
      {"10:30 Uhr.mov", "10/30 Uhr.mov", u"10/30 Uhr.mov"},
      {"Caf\xC3\xA9.mov", "Caf\xE9.mov", u"Caf\u00E9.mov"},
      {"\xE6\x98\xA0\xE7\x94\xBB.mov", "", u"\u6620\u753B.mov"},
      {std::string(200, 'a') + ".mov", "", std::u16string(200, 'a') + u".mov"},
      {"broken \xFF.mov", "", u""},
      {std::string(100, '\xFF') + ".mov", "", u""},
      {"take #2.mov", "take #2.mov", u"take #2.mov"},
      {std::string(80, 'a') + ".#2.mov", "", std::u16string(80, 'a') + u".#2.mov"},
      {std::string(80, 'a') + ".c#.mov", "", std::u16string(80, 'a') + u".c#.mov"},
      {std::string(80, 'a') + ".#mov", "", std::u16string(80, 'a') + u".#mov"},
  };
  const fs::path folder = scratchFolder() / "names";
  for (const auto& name : names) {
    const fs::path file = writeFile(folder / name.linux);
    const FSRef item = refOf(file), parent = refOf(folder);
    FSSpec spec, again;
    HFSUniStr255 unicode;
    FSRef found;
    ASSERT_EQ(FSGetCatalogInfo(&item, 0, nullptr, &unicode, &spec, nullptr), noErr);
    if (name.roman.empty()) {
      // Without the dot, as one of the names ends with "#mov".
      EXPECT_TRUE(textOf(spec.name).ends_with("mov")) << textOf(spec.name);
    } else {
      EXPECT_EQ(textOf(spec.name), name.roman);
    }
    if (!name.unicode.empty()) {
      EXPECT_EQ(std::u16string(unicode.unicode, unicode.length), name.unicode);
    }
    EXPECT_EQ(pathOf(spec), file);
    // The name is given back as it was handed out, cut or not, and must lead to the same file.
    EXPECT_EQ(FSMakeFSSpec(spec.volume, spec.folder, spec.name, &again), noErr);
    expectSameItem(again, spec);
    EXPECT_EQ(FSMakeFSRefUnicode(&parent, unicode.length, unicode.unicode, 0, &found), noErr);
    expectSameItem(found, item);
  }
}

TEST(Naming, NamesThatWouldLeaveTheFolderAreRefused) {
  const fs::path folder = scratchFolder() / "inner";
  // Really lies beside the folder, so a name that got out would find something.
  writeFile(scratchFolder() / "secret");
  writeFile(folder / "clip.mov");
  const FSRef parent = refOf(folder);
  FSRef item;
  for (const std::u16string& name :
       {std::u16string(u".."), std::u16string(u"."), std::u16string(u"..:secret"), std::u16string(),
        std::u16string(u"a\0b", 3)}) {
    // The length is passed along, so the zero within "a\0b" does not end the name early and must
    // be refused itself.
    EXPECT_EQ(FSMakeFSRefUnicode(&parent, name.size(), name.data(), 0, &item), bdNamErr);
    EXPECT_EQ(FSCreateFileUnicode(&parent, name.size(), name.data(), 0, nullptr, &item), bdNamErr);
  }
  EXPECT_EQ(FSMakeFSRefUnicode(&parent, 256, std::u16string(256, 'a').data(), 0, &item), errNameTooLong);

  char small[8];
  // A path that does not fit is an error, not a shortened path.
  EXPECT_EQ(FSRefMakePath(&parent, small, sizeof small), errNameTooLong);
  const FSRef nothing{};
  EXPECT_EQ(FSRefMakePath(&nothing, small, sizeof small), paramErr);
}

TEST(Naming, VolumesAreTheRootAndWhatLiesInTheirFolder) {
  const fs::path volumes = scratchFolder() / "halden" / "Volumes";
  fs::create_directory(volumes / "Beta");
  // Leads to a volume that is already listed, so it must not appear a second time. The next link
  // leads nowhere and is left out.
  fs::create_directory_symlink("/", volumes / "All of it");  // the boot volume once more
  fs::create_directory_symlink("/nowhere", volumes / "Gone");
  std::vector<std::string> names;
  VolumeInfo info;
  HFSUniStr255 name;
  // Volumes are counted from 1, and the first error ends the list.
  for (std::int32_t index = 1; FSGetVolumeInfo(0, index, &info, &name) == noErr; ++index) {
    names.emplace_back(name.unicode, name.unicode + name.length);
    EXPECT_GT(info.freeBytes, 0u);
    EXPECT_TRUE(info.isLocal);
    // Kept aside because the next call writes into the same `info`. With index 0 the volume is
    // asked for by its number.
    const std::int16_t volume = info.volume;
    EXPECT_EQ(FSGetVolumeInfo(volume, 0, &info, nullptr), noErr);
    EXPECT_EQ(info.volume, volume);
  }
  EXPECT_EQ(names, (std::vector<std::string>{"Halden", "Beta"}));
  EXPECT_EQ(FSGetVolumeInfo(-99, 0, &info, nullptr), fnfErr);
}
