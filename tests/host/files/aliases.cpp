/*
 * Tests aliases, records in a handle that lead to a file by its full path, by the way from another
 * file, by name or by file number. Most tests share a fixture with a movie, a clip and an alias of
 * the clip. They rename, copy or remove files without telling the alias, then ask for the clip
 * through resolve, which follows the record, or match, which searches by given rules. Both give an
 * empty string on failure and leave their result code in error and the change flag in changed,
 * where the next call overwrites them.
 */
#include "host/aliases.h"

#include <set>

#include "host/files/disks.h"
#include "host/memory.h"
#include "tests/host/files/items.h"

namespace {

// A movie beside a folder of media, and an alias from one to the other.
class Aliases : public testing::Test {
 protected:
  void SetUp() override {
    // Both files have to exist before the alias is made, as NewAlias answers fnfErr for a target
    // that is not there.
    writeFile(project / "movie.mov");
    writeFile(project / "media" / "clip.mov");
    movie = specOf(project / "movie.mov");
    const FSSpec clip = specOf(project / "media" / "clip.mov");
    ASSERT_EQ(NewAlias(&movie, &clip, &alias), noErr);
  }
  void TearDown() override { QRMemDisposeHandle(alias); }

  // Where the alias leads, seen from a file; empty on an error.
  std::string resolve(const fs::path& from) {
    const FSRef file = from.empty() ? FSRef{} : refOf(from);
    FSRef found;
    // Cleared so that a true from an earlier call cannot pass for the answer of this one.
    changed = false;
    error = FSResolveAlias(from.empty() ? nullptr : &file, alias, &found, &changed);
    return error ? "" : pathOf(found);
  }

  // What a search from the movie finds.
  std::string match(std::uint32_t rules, AliasFilter filter = nullptr, void* context = nullptr) {
    FSSpec found;
    // Goes in as the room for results and comes back as the number found, which has to be 0 when
    // the search fails.
    std::int16_t count = 1;
    error = MatchAlias(&movie, rules, alias, &count, &found, &changed, filter, context);
    EXPECT_EQ(count, error ? 0 : 1);
    return error ? "" : pathOf(found);
  }

  const fs::path project = scratchFolder() / "project";
  FSSpec movie;
  Handle alias = nullptr;
  OSErr error = noErr;
  bool changed = false;
};

}  // namespace

TEST_F(Aliases, FindTheirFileAgainAfterTheWholeFolderMoved) {
  EXPECT_EQ(resolve({}), project / "media" / "clip.mov");
  EXPECT_FALSE(changed);
  const fs::path moved = scratchFolder() / "elsewhere";
  fs::rename(project, moved);
  // With no file to start from only the recorded full path is left, and that went with the folder.
  // From the movie in its new place the way to media/clip.mov still holds.
  EXPECT_EQ(resolve({}), "");
  EXPECT_EQ(error, dirNFErr);
  EXPECT_EQ(resolve(moved / "movie.mov"), moved / "media" / "clip.mov");
  EXPECT_TRUE(changed);

  const FSRef from = refOf(moved / "movie.mov"), target = refOf(moved / "media" / "clip.mov");
  EXPECT_EQ(FSUpdateAlias(&from, &target, alias, &changed), noErr);
  EXPECT_TRUE(changed);
  EXPECT_EQ(resolve({}), moved / "media" / "clip.mov");
  // The record already says this, so the second update reports no change.
  EXPECT_EQ(FSUpdateAlias(&from, &target, alias, &changed), noErr);
  EXPECT_FALSE(changed);
}

TEST_F(Aliases, PreferTheCopyBesideTheMovieToTheOriginal) {
  const fs::path copy = scratchFolder() / "copy";
  fs::copy(project, copy, fs::copy_options::recursive);
  EXPECT_EQ(resolve(copy / "movie.mov"), copy / "media" / "clip.mov");
  // match starts from this member, so it is turned to the copied movie. With searchRelativeFirst
  // the way from there wins; without it the full path does, where the original still lies.
  movie = specOf(copy / "movie.mov");
  EXPECT_EQ(match(searchRelativeFirst), copy / "media" / "clip.mov");
  EXPECT_EQ(match(0), project / "media" / "clip.mov");
}

TEST_F(Aliases, MissingItemsAnswerWhereTheyWouldBe) {
  fs::remove(project / "media" / "clip.mov");
  FSSpec target;
  // A missing file still fills the target with the place where it would be. Once its folder is
  // missing too, the code is dirNFErr.
  EXPECT_EQ(ResolveAlias(nullptr, alias, &target, nullptr), fnfErr);
  EXPECT_EQ(pathOf(target), project / "media" / "clip.mov");
  fs::remove(project / "media");
  EXPECT_EQ(ResolveAlias(nullptr, alias, &target, nullptr), dirNFErr);

  // An alias of a file that is still to be written.
  const FSRef folder = refOf(project);
  Handle later;
  // Starts as true so that the false expected below has to come from the call.
  bool isFolder = true;
  ASSERT_EQ(FSNewAliasMinimalUnicode(&folder, 5, u"later", &later, &isFolder), fnfErr);
  EXPECT_FALSE(isFolder);
  EXPECT_EQ(ResolveAlias(nullptr, later, &target, nullptr), fnfErr);
  writeFile(project / "later");
  EXPECT_EQ(ResolveAlias(nullptr, later, &target, nullptr), noErr);
  EXPECT_EQ(pathOf(target), project / "later");
  QRMemDisposeHandle(later);

  const FSSpec missing = specOf(project / "missing");
  // The variable still holds the handle disposed of above, so finding null in it shows that a
  // failed call clears it.
  EXPECT_EQ(NewAlias(nullptr, &missing, &later), fnfErr);
  EXPECT_EQ(later, nullptr);
}

TEST_F(Aliases, SearchesReachAsFarAsTheRulesSay) {
  const struct {
    fs::path place;
    std::uint32_t rules;
  } places[] = {{project / "clip.mov", searchNearby},
                {project / "old" / "2001" / "clip.mov", searchMore},
                {scratchFolder() / "home" / "films" / "clip.mov", searchAllVolumes},
                {scratchFolder() / "halden" / "Volumes" / "Disk" / "clip.mov", searchAllVolumes}};
  // One file wanders from place to place, and this is where it was last. It keeps its name, by
  // which the searches find it.
  fs::path last = project / "media" / "clip.mov";
  for (const auto& place : places) {
    fs::create_directories(place.place.parent_path());
    fs::rename(last, place.place);
    last = place.place;
    // This rule only sets which recorded way is tried first. It starts no search, so a file that
    // has left both ways is not found.
    EXPECT_EQ(match(searchRelativeFirst), "");
    EXPECT_EQ(error, fnfErr);
    EXPECT_EQ(match(place.rules), place.place);
    EXPECT_TRUE(changed);
  }
}

TEST_F(Aliases, KnowTheirFileByAnyName) {
  const struct {
    fs::path place;
    std::uint32_t rules;
  } places[] = {{project / "media" / "renamed.mov", searchNearby},
                {project / "old" / "2001.mov", searchMore},
                {scratchFolder() / "home" / "films" / "film.mov", searchAllVolumes}};
  // A rename within the disk keeps the file's number, so the number finds it under each new name,
  // while the other rules look for clip.mov in vain.
  fs::path last = project / "media" / "clip.mov";
  for (const auto& place : places) {
    fs::create_directories(place.place.parent_path());
    fs::rename(last, place.place);
    last = place.place;
    EXPECT_EQ(match(place.rules), "");
    EXPECT_EQ(match(place.rules | searchFileNumberFirst), place.place);
  }
  // Now one file has the name and another the number, and searchFileNumberFirst decides between
  // them. The new file is written while the old one still exists, so it cannot have been given the
  // old one's number.
  writeFile(project / "media" / "clip.mov");
  EXPECT_EQ(match(searchAllVolumes), project / "media" / "clip.mov");
  EXPECT_EQ(match(searchAllVolumes | searchFileNumberFirst), last);
  fs::remove(last);
  // With the numbered file gone the search falls back to the name.
  EXPECT_EQ(match(searchAllVolumes | searchFileNumberFirst), project / "media" / "clip.mov");
}

// As when a folder on the way to the clip, which is not below home, has got another name.
TEST_F(Aliases, SearchFromWhatIsLeftOfTheirPath) {
  // The recorded folder no longer exists, so the search has to begin at project, the part of the
  // path that remains.
  fs::rename(project / "media", project / "films");
  EXPECT_EQ(match(searchAllVolumes), project / "films" / "clip.mov");
  // What was thrown away is gone, although the disk still has it.
  fs::create_directories(project / ".Trash");
  fs::rename(project / "films" / "clip.mov", project / ".Trash" / "clip.mov");
  EXPECT_EQ(match(searchAllVolumes | searchFileNumberFirst), "");
}

TEST(Disks, OfUsers) {
  // The table has the form of /proc/mounts, where \040 is the octal escape for a space and has to
  // be turned back into one. Left out are the root, /boot/efi, the squashfs image, proc, the
  // network share, /run/user/1000 and /dev/shm; /tmp stays although it is a tmpfs like the last
  // two.
  const fs::path table =
      writeFile(scratchFolder() / "mounts",
                "/dev/sda1 / ext4 rw 0 0\n/dev/sda2 /boot/efi vfat rw 0 0\n"
                "/dev/loop3 /snap/core squashfs ro 0 0\nproc /proc proc rw 0 0\n"
                "/dev/sdb1 /run/media/anna/MY\\040DISK exfat rw 0 0\n"
                "server:/films /films nfs4 rw 0 0\n/dev/sdc1 /home/anna/Videos ext4 rw 0 0\n"
                "tmpfs /run/user/1000 tmpfs rw 0 0\ntmpfs /dev/shm tmpfs rw 0 0\ntmpfs /tmp tmpfs rw 0 0\n");
  EXPECT_EQ(foldersOfDisks(table.c_str()),
            (std::vector<std::string>{"/run/media/anna/MY DISK", "/home/anna/Videos", "/tmp"}));
}

TEST_F(Aliases, CanBeBoundToOneFile) {
  const fs::path clip = project / "media" / "clip.mov", renamed = project / "media" / "renamed.mov";
  FSRef file = refOf(clip);
  // From here on the alias accepts this file alone, whatever else gets its name or its place.
  ASSERT_EQ(BindAlias(alias, &file), noErr);
  EXPECT_TRUE(IsAliasBound(alias));
  EXPECT_EQ(resolve({}), clip);
  fs::rename(clip, renamed);
  // The ref goes by the path, where nothing is left after the rename, so binding anew fails. The
  // first binding stays in force: the new file written to the same path below is refused.
  EXPECT_EQ(BindAlias(alias, &file), fnfErr);
  writeFile(clip);
  EXPECT_EQ(resolve({}), "");
  EXPECT_EQ(error, fnfErr);
  // Found under its new name without searchFileNumberFirst, since a bound alias asks for the file
  // itself.
  EXPECT_EQ(match(searchNearby), renamed);
  fs::remove(renamed);
  // The other file still has the right name at the recorded path, but it is not the bound one.
  EXPECT_EQ(match(searchNearby | searchMore), "");

  file = refOf(clip);
  // Giving the alias a target anew also releases it from its file.
  EXPECT_EQ(FSUpdateAlias(nullptr, &file, alias, nullptr), noErr);
  EXPECT_FALSE(IsAliasBound(alias));
  // Binding to null leaves the alias bound to nothing that exists, so even the clip at its
  // recorded place does not match.
  EXPECT_EQ(BindAlias(alias, nullptr), noErr);
  EXPECT_EQ(match(searchNearby), "") << "no file will do";
}

TEST_F(Aliases, FiltersSeeCandidatesAndCanEndTheSearch) {
  writeFile(project / "clip.mov");
  // Captures nothing, since a filter is a plain function pointer; what it collects goes through
  // the context.
  const auto notTheFirst = [](const CatalogRecord* record, bool*, void* context) {
    auto* seen = static_cast<std::vector<std::string>*>(context);
    // A filter is also called without a candidate, which lets it end a search that has found
    // nothing for a while.
    if (!record) return false;
    EXPECT_EQ(pathOf(*record->spec), pathOf(FSSpec(*record->spec)));
    EXPECT_EQ(textOf(record->name), "clip.mov");
    EXPECT_NE(record->creationDate, 0u);
    seen->push_back(pathOf(*record->spec));
    // True rejects a candidate and the search goes on. The clip at its recorded place is the first
    // and is skipped, so the one beside the movie is the answer.
    return seen->size() == 1;
  };
  std::vector<std::string> seen;
  EXPECT_EQ(match(searchNearby, notTheFirst, &seen), project / "clip.mov");
  EXPECT_EQ(seen.front(), project / "media" / "clip.mov");

  fs::remove(project / "clip.mov");
  fs::remove(project / "media" / "clip.mov");
  // None of these has the name that is looked for, so the filter below gets its chance to quit in
  // a call without a record.
  for (int i = 0; i < 300; ++i) writeFile(project / "media" / std::to_string(i));
  const auto quitWhenAsked = [](const CatalogRecord* record, bool* quit, void*) {
    *quit = !record;
    return false;
  };
  EXPECT_EQ(match(searchMore, quitWhenAsked), "");
  EXPECT_EQ(error, userCanceledErr);
}

TEST_F(Aliases, TellWhatTheyRecord) {
  Str63 text;
  HFSUniStr255 name, volume;
  std::string path;
  bool isLocal = false;
  // Index 0 asks for the name of the target and -1 for that of its volume.
  EXPECT_EQ(GetAliasInfo(alias, 0, text), noErr);
  EXPECT_EQ(textOf(text), "clip.mov");
  EXPECT_EQ(GetAliasInfo(alias, -1, text), noErr);
  EXPECT_EQ(textOf(text), "Halden");
  EXPECT_EQ(FSCopyAliasInfo(alias, &name, &volume, &path, &isLocal), noErr);
  EXPECT_EQ(std::u16string(name.unicode, name.length), u"clip.mov");
  EXPECT_EQ(std::u16string(volume.unicode, volume.length), u"Halden");
  EXPECT_EQ(path, project / "media" / "clip.mov");
  EXPECT_TRUE(isLocal);
  // The date is stored with its high byte first, and the unary plus turns it into a number of this
  // machine for the comparison.
  const auto* date = reinterpret_cast<const Big<std::uint32_t>*>(*alias + aliasCreationDateOffset);
  EXPECT_EQ(+*date, +infoOf(refOf(path)).createDate.lowSeconds);

  // On another volume, which is mounted elsewhere the next time.
  const fs::path disk = scratchFolder() / "halden" / "Volumes" / "Disk";
  writeFile(scratchFolder() / "mount1" / "clip.mov");
  // A symbolic link among the volumes plays the part of a mounted disk.
  fs::create_directory_symlink(scratchFolder() / "mount1", disk);
  const FSRef target = refOf(disk / "clip.mov");
  EXPECT_EQ(FSUpdateAlias(nullptr, &target, alias, nullptr), noErr);
  fs::rename(scratchFolder() / "mount1", scratchFolder() / "mount2");
  fs::remove(disk);
  // The target cannot be reached while the disk is away, yet the name of the volume comes from the
  // record and is given along with the error.
  EXPECT_EQ(FSCopyAliasInfo(alias, nullptr, &volume, nullptr, &isLocal), fnfErr);
  EXPECT_EQ(std::u16string(volume.unicode, volume.length), u"Disk");
  fs::create_directory_symlink(scratchFolder() / "mount2", disk);
  // The record names the volume and the way from there, so it leads into whatever folder the
  // volume is mounted from now.
  EXPECT_EQ(resolve({}), scratchFolder() / "mount2" / "clip.mov");
}

// The host's own folder lies elsewhere on another machine, and in another build.
TEST_F(Aliases, RecordPlacesInTheHostsFolderWithoutIt) {
  const FSRef library = refOf("/System/Library");
  EXPECT_EQ(pathOf(library), scratchFolder() / "halden" / "System" / "Library");
  ASSERT_EQ(FSUpdateAlias(nullptr, &library, alias, nullptr), noErr);
  const std::string bytes(*alias, static_cast<std::size_t>(QRMemGetHandleSize(alias)));
  // The texts at the end follow each other without separators. Right before Halden/System/Library
  // comes the name Library, and not the path of the scratch folder.
  EXPECT_TRUE(bytes.ends_with("LibraryHalden/System/Library"));
  EXPECT_EQ(resolve({}), pathOf(library));
}

TEST_F(Aliases, BytesOfOthersBehindTheAliasStay) {
  const FSSpec other = specOf(writeFile(project / "a longer name.mov"));
  // Six bytes go behind the alias. The size is given because the first is a zero, which would end
  // a C string. The new target has a longer name, so the alias grows and these bytes have to move
  // along with its end.
  EXPECT_EQ(QRMemPtrAndHand("\0\x80moov", alias, 6), noErr);
  EXPECT_EQ(UpdateAlias(&movie, &other, alias, nullptr), noErr);
  EXPECT_EQ(resolve({}), project / "a longer name.mov");
  const Size size = QRMemGetHandleSize(alias);
  EXPECT_EQ(std::string(*alias + size - 6, 6), std::string("\0\x80moov", 6));
}

// Films that are older than what other programs look for have them like that.
TEST_F(Aliases, LeadThereAlsoWithoutEntriesForOthers) {
  std::string bytes(*alias, static_cast<std::size_t>(QRMemGetHandleSize(alias)));
  constexpr std::size_t head = 122;
  std::size_t texts = 0;
  // These bytes hold the lengths of the four texts at the end. They are read as unsigned, or a
  // length above 127 could count as negative.
  for (const std::size_t place : {13, 15, 17, 19}) texts += static_cast<std::uint8_t>(bytes[place]);
  // Takes out what lies between the fixed head and the texts, so that the texts follow the head
  // directly.
  bytes.erase(head, bytes.size() - head - texts);
  // The alias holds its own size in two bytes, high one first: 300 would be 1 and 44. It has to
  // agree with the shortened bytes.
  bytes[10] = static_cast<char>(bytes.size() >> 8);
  bytes[11] = static_cast<char>(bytes.size());
  ASSERT_EQ(QRMemPtrToXHand(bytes.data(), alias, static_cast<Size>(bytes.size())), noErr);
  EXPECT_EQ(resolve({}), project / "media" / "clip.mov");
}

// Every byte of a sound alias is cut off or changed in turn: nothing outside the handle may be read.
TEST_F(Aliases, DamagedBytesAreRefused) {
  const std::string bytes(*alias, static_cast<std::size_t>(QRMemGetHandleSize(alias)));
  Str63 text;
  // Stops before the full size, at which the alias would be sound again. Size 0 is an empty handle
  // and gives paramErr, unlike the null handle at the end.
  for (std::size_t size = 0; size < bytes.size(); ++size) {
    ASSERT_EQ(QRMemPtrToXHand(bytes.data(), alias, static_cast<Size>(size)), noErr);
    EXPECT_EQ(GetAliasInfo(alias, 0, text), paramErr) << size;
  }
  for (const std::size_t place : {0, 5, 8, 12, 14, 16, 18}) {
    std::string damaged = bytes;
    damaged[place] = '\xFF';
    ASSERT_EQ(QRMemPtrToXHand(damaged.data(), alias, static_cast<Size>(damaged.size())), noErr);
    EXPECT_EQ(GetAliasInfo(alias, 0, text), paramErr) << place;
  }
  EXPECT_EQ(GetAliasInfo(nullptr, 0, text), nilHandleErr);
}

TEST(AliasFiles, AreSymbolicLinks) {
  const fs::path folder = scratchFolder() / "links", file = writeFile(folder / "clip.mov");
  fs::create_symlink("clip.mov", folder / "one");
  fs::create_symlink("one", folder / "two");
  fs::create_symlink("gone", folder / "broken");
  fs::create_directory_symlink(folder, folder / "up");
  // Without chains one link is followed, so two leads to one, which is a link itself. A broken
  // link gives fnfErr and leaves the item where it was, but is still reported as an alias.
  const struct {
    const char* name;
    bool chains;
    OSErr error;
    fs::path target;
    bool isFolder, wasAlias;
  } links[] = {{"clip.mov", true, noErr, file, false, false},
               {"two", false, noErr, folder / "one", false, true},
               {"two", true, noErr, file, false, true},
               {"up", true, noErr, folder, true, true},
               {"broken", true, fnfErr, folder / "broken", false, true}};
  for (const auto& link : links) {
    FSSpec spec = specOf(folder / link.name);
    FSRef item = refOf(folder / link.name);
    bool isFolder = false, wasAlias = false;
    EXPECT_EQ(ResolveAliasFile(&spec, link.chains, &isFolder, &wasAlias), link.error) << link.name;
    EXPECT_EQ(pathOf(spec), link.target);
    EXPECT_EQ(isFolder, link.isFolder);
    EXPECT_EQ(wasAlias, link.wasAlias);
    // The variant for refs has to agree with the one for specs, and takes null for answers that
    // nobody wants.
    EXPECT_EQ(FSResolveAliasFile(&item, link.chains, nullptr, nullptr), link.error);
    EXPECT_EQ(pathOf(item), link.target);
  }
}
