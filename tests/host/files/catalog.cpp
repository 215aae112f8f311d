/*
 * Tests what the catalog calls do to real files and folders, checked through the file system
 * itself. Types, creators and resource forks lie in side files of the same name in a .halden
 * folder beside the file, so many tests look at whether these move, survive and vanish with their
 * file. Refs and specs stand for a place and not for what lies there, and are used again after the
 * file was exchanged, replaced or deleted. Some tests first take abilities away from the disk, so
 * that the other ways to the same result run too.
 */
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <unistd.h>

#include "host/file_moves.h"
#include "host/memory.h"
#include "host/resources.h"
#include "tests/host/files/items.h"
#include "tests/support/failing_disk.h"

TEST(Catalog, TellsFilesFoldersAndLinksApart) {
  const fs::path folder = scratchFolder() / "folder", file = writeFile(folder / "clip.mov", "12345");
  fs::create_symlink("clip.mov", folder / "link");
  fs::create_directory_symlink(".", folder / "loop");
  // The second entry is the time of the last change: a thousand million seconds and a half.
  const timeval times[] = {{0, 0}, {1000000000, 500000}};
  ASSERT_EQ(utimes(file.c_str(), times), 0);

  FSCatalogInfo info;
  FSRef item = refOf(file), parent;
  FSSpec spec;
  ASSERT_EQ(FSGetCatalogInfo(&item, 0, &info, nullptr, &spec, &parent), noErr);
  EXPECT_EQ(info.nodeFlags, 0);
  EXPECT_EQ(info.dataSize, 5);
  EXPECT_EQ(info.resourceSize, 0);
  EXPECT_EQ(info.parentFolder, +spec.folder);
  EXPECT_EQ(pathOf(parent), folder);
  // Catalog dates count from 1904, which is 2082844800 seconds before 1970. The sum, 3082844800,
  // fits only an unsigned 32-bit number. The fraction counts in parts of 65536, so half a second
  // is 0x8000.
  EXPECT_EQ(info.contentModDate, (UTCDateTime{0, 1000000000u + 2082844800u, 0x8000}));
  EXPECT_NE(info.createDate, UTCDateTime{});

  EXPECT_EQ(infoOf(parent).nodeFlags, itemIsFolder);
  // A link to a folder is no folder itself; the slash at the end of the next path is what follows
  // it. A link to a file, below, counts as that file.
  EXPECT_EQ(infoOf(refOf(folder / "loop")).nodeFlags, 0);
  EXPECT_EQ(infoOf(refOf(folder / "loop/")).nodeFlags, itemIsFolder);
  const FSRef link = refOf(folder / "link");
  EXPECT_EQ(infoOf(link).dataSize, 5);
  EXPECT_EQ(FSCompareFSRefs(&link, &item), 0);
  EXPECT_NE(FSCompareFSRefs(&parent, &item), 0);
}

TEST(Catalog, TypeAndCreatorStayWithTheFileUntilItIsDeleted) {
  const fs::path folder = scratchFolder() / "typed", side = folder / ".halden" / "clip.mov";
  fs::create_directory(folder);
  const FSSpec spec = specOf(folder / "clip.mov");
  // The creator comes before the type here, while FilewellInfo starts with the type.
  ASSERT_EQ(FSpCreate(&spec, 'KNPL', 'MooV', 0), noErr);
  EXPECT_EQ(FSpCreate(&spec, 'KNPL', 'MooV', 0), dupFNErr);
  FilewellInfo info;
  ASSERT_EQ(FSpGetFInfo(&spec, &info), noErr);
  EXPECT_EQ(info.type, 'MooV');
  EXPECT_EQ(info.creator, 'KNPL');
  EXPECT_TRUE(fs::exists(side));
  // The side file exists but holds only type and creator, which do not count as a resource fork.
  EXPECT_EQ(infoOf(refOf(folder / "clip.mov")).resourceSize, 0);

  // With both at zero the side file has no purpose, so it has to go, and the folder with it once
  // it is empty.
  info.type = info.creator = 0;
  EXPECT_EQ(FSpSetFInfo(&spec, &info), noErr);
  EXPECT_FALSE(fs::exists(side.parent_path())) << "nothing is left to keep";
  info.type = 'TEXT';
  EXPECT_EQ(FSpSetFInfo(&spec, &info), noErr);
  EXPECT_EQ(infoOf(refOf(folder / "clip.mov")).filewell.type, 'TEXT');

  EXPECT_EQ(FSpDelete(&spec), noErr);
  EXPECT_TRUE(fs::is_empty(folder));
  EXPECT_EQ(FSpGetFInfo(&spec, &info), fnfErr);

  // A file that another program deleted leaves its type to no other.
  ASSERT_EQ(FSpCreate(&spec, 'KNPL', 'MooV', 0), noErr);
  // Deleted behind the host's back, so the side file stays with the old type in it. The new file
  // of the same name must not take that over.
  fs::remove(folder / "clip.mov");
  ASSERT_EQ(FSpCreate(&spec, 0, 0, 0), noErr);
  ASSERT_EQ(FSpGetFInfo(&spec, &info), noErr);
  EXPECT_EQ(info.type, 0u);
}

TEST(Catalog, ATemporaryFileKeepsItsTypeWhileOthersAreSavedBesideIt) {
  const fs::path folder = scratchFolder() / "temporary";
  fs::create_directory(folder);
  const FSSpec temporary = specOf(folder / (".clip " + std::string(32, 'A') + ".mov")),
               other = specOf(folder / "other.mov");
  // Both files keep their types in the same side folder, so saving the second must leave the side
  // file of the first alone.
  ASSERT_EQ(FSpCreate(&temporary, 'KNPL', 'MooV', 0), noErr);
  ASSERT_EQ(FSpCreate(&other, 'KNPL', 'MooV', 0), noErr);
  FilewellInfo info;
  ASSERT_EQ(FSpGetFInfo(&temporary, &info), noErr);
  EXPECT_EQ(info.type, 'MooV');
}

TEST(Catalog, TheResourceForkStaysWithTheFileUntilItIsDeleted) {
  const fs::path path = scratchFolder() / "forked" / "clip.mov";
  const FSSpec spec = specOf(writeFile(path));
  // Narrower than what new files usually get, so that the check below shows whether the side file
  // takes its permissions from its file.
  fs::permissions(path, fs::perms::owner_read | fs::perms::owner_write);
  // The first round ends with the file gone and its fork left over. The second therefore begins
  // with a fork that belongs to no file, and has to make both anew.
  for (const bool deletedByOthers : {true, false}) {
    ASSERT_EQ(FSpCreateResFile(&spec, 'KNPL', 'MooV', 0), noErr) << "another file's fork was found";
    const std::int16_t file = HOpenResFile(spec.volume, spec.folder, spec.name, openForWriting);
    ASSERT_GT(file, 0);
    EXPECT_EQ(AddResource(NewHandle(1000), 'moov', 128, nullptr), noErr);
    EXPECT_EQ(UpdateResFile(file), noErr);
    const fs::path side = path.parent_path() / ".halden" / "clip.mov";
    EXPECT_EQ(fs::status(side).permissions(), fs::status(path).permissions());
    if (deletedByOthers) {
      // The open resource file lives on in memory, so adding still works. The error comes at
      // closing, when the change has to be written for a file that is gone.
      fs::remove(path);
      EXPECT_EQ(AddResource(NewHandle(1), 'moov', 129, nullptr), noErr);
    }
    EXPECT_EQ(CloseResFile(file), deletedByOthers ? fnfErr : noErr);
  }
  const FilewellInfo info{'TEXT', 'KNPL', 0, {0, 0}, 0};
  EXPECT_EQ(FSpSetFInfo(&spec, &info), noErr);
  const FSCatalogInfo catalog = infoOf(refOf(path));
  // Setting the type kept the fork, which holds the 1000 bytes of the resource and its own tables
  // besides.
  EXPECT_GT(catalog.resourceSize, 1000);
  // The file written at the start was not empty. This one was made along with its fork in the
  // second round, and has no data.
  EXPECT_EQ(catalog.dataSize, 0);
  EXPECT_EQ(catalog.filewell.type, 'TEXT');
  EXPECT_EQ(FSpDelete(&spec), noErr);
  EXPECT_TRUE(fs::is_empty(path.parent_path()));
}

TEST(Catalog, TwoFilesExchangeAllTheyHold) {
  // Each round lacks more than the one before, and the result has to be the same whichever way the
  // exchange is done.
  for (const unsigned lacks : {0u, unsigned{cannotExchange}, cannotExchange | cannotLink}) {
    limitDisk(lacks);
    const fs::path a = writeFile(scratchFolder() / "one" / "a", "A"),
                   b = writeFile(scratchFolder() / "two" / "b", "B");
    const FSRef itemA = refOf(a), itemB = refOf(b), folder = refOf(a.parent_path());
    const FSSpec specA = specOf(a), specB = specOf(b);
    const FilewellInfo info{'MooV', 'KNPL'};
    ASSERT_EQ(FSpSetFInfo(&specA, &info), noErr);
    EXPECT_EQ(FSExchangeObjects(&itemA, &itemB), noErr);
    EXPECT_EQ(contentsOf(a) + contentsOf(b), "BA");
    // The ref still means the place a, which now has what came from b, and b had no type. The type
    // went along with the contents.
    EXPECT_EQ(infoOf(itemA).filewell.type, 0u);
    EXPECT_EQ(infoOf(itemB).filewell.type, OSType{'MooV'});
    EXPECT_FALSE(fs::exists(a.parent_path() / ".halden"));
    EXPECT_EQ(FSExchangeObjects(&itemA, &itemB), noErr);
    EXPECT_EQ(infoOf(itemA).filewell.type, OSType{'MooV'});
    EXPECT_EQ(FSExchangeObjects(&itemA, &itemA), paramErr);
    EXPECT_EQ(FSExchangeObjects(&itemA, &folder), paramErr);
    fs::remove(b);
    // Opening a pipe waits until somebody opens its other end, so the calls have to refuse it
    // before they open it, or the test would hang.
    ASSERT_EQ(mkfifo(b.c_str(), 0600), 0);
    EXPECT_EQ(FSExchangeObjects(&itemA, &itemB), paramErr) << "somebody waits at the pipe";
    EXPECT_EQ(FSReplaceData(&specB, "film", 4, false), paramErr);
    EXPECT_TRUE(fs::is_fifo(b));
    fs::remove(b);
    EXPECT_EQ(FSExchangeObjects(&itemA, &itemB), fnfErr);
    // A file that an exchange made for its own use and left behind would be a third entry.
    EXPECT_EQ(std::distance(fs::directory_iterator(a.parent_path()), {}), 2) << "the file and its type";
  }
}

// /dev/stdout is one when another program reads what this one writes.
TEST(Catalog, NoFileTakesThePlaceOfALinkToAPipe) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  const fs::path out = scratchFolder() / "out";
  // The link leads to the writing end of the pipe through its descriptor. Putting a file in place
  // of the link would cut the reader off, so the call has to refuse.
  fs::create_symlink("/proc/self/fd/" + std::to_string(ends[1]), out);
  const FSSpec file = specOf(out);
  EXPECT_EQ(FSReplaceData(&file, "film", 4, false), paramErr);
  EXPECT_TRUE(fs::is_symlink(out));
}

TEST(Catalog, AFileTakesThePlaceOfAnother) {
  for (const unsigned lacks : {0u, unsigned{cannotExchange}, cannotExchange | cannotLink}) {
    limitDisk(lacks);
    const fs::path made = writeFile(scratchFolder() / "replaced" / "made", "new"),
                   old = writeFile(scratchFolder() / "replaced" / "old", "old");
    const FSRef madeItem = refOf(made), oldItem = refOf(old);
    for (const auto& [path, type] : {std::pair(made, OSType{'MooV'}), {old, 'TEXT'}}) {
      const FSSpec spec = specOf(path);
      const FilewellInfo info{type, 'KNPL'};
      ASSERT_EQ(FSpSetFInfo(&spec, &info), noErr);
    }
    EXPECT_EQ(FSReplaceObject(&madeItem, &oldItem), noErr);
    EXPECT_EQ(contentsOf(old), "new");
    EXPECT_EQ(infoOf(oldItem).filewell.type, OSType{'MooV'});
    // Only the last round lacks links, and only there is nothing left at the old place of the new
    // file. In the others something still lies there and can be deleted.
    EXPECT_EQ(FSDeleteObject(&madeItem), lacks & cannotLink ? fnfErr : noErr);
    EXPECT_EQ(FSDeleteObject(&oldItem), noErr);
    EXPECT_TRUE(fs::is_empty(old.parent_path()));
  }
}

// As a container gets single files. The disk is not damaged then.
TEST(Catalog, NoFileTakesThePlaceOfOneThatIsMountedByItself) {
  const fs::path made = writeFile(scratchFolder() / "made", "new"),
                 old = writeFile(scratchFolder() / "old", "old");
  const FSRef madeItem = refOf(made), oldItem = refOf(old);
  // The test gets its own view of the mounts, made private so that nothing spreads to the rest of
  // the system. Binding the file onto itself then makes it a mount point, which no rename can
  // replace. This takes rights that a plain user often lacks, hence the skip.
  if (unshare(CLONE_NEWNS) != 0 || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
      mount(old.c_str(), old.c_str(), nullptr, MS_BIND, nullptr) != 0)
    GTEST_SKIP() << "there can be no container in this place";
  EXPECT_EQ(FSReplaceObject(&madeItem, &oldItem), permErr);
  EXPECT_EQ(contentsOf(old), "old");
  // A file that is still a mount point could not be deleted afterwards.
  EXPECT_EQ(umount2(old.c_str(), MNT_DETACH), 0);
}

TEST(Catalog, SideFilesAreNotWrittenThroughLinks) {
  const fs::path folder = scratchFolder() / "trap", precious = writeFile(scratchFolder() / "precious" / "a");
  fs::create_directory(folder);
  // The side folder leads to a folder with a file of the same name, so writing the type through
  // the link would overwrite that file.
  fs::create_directory_symlink(precious.parent_path(), folder / ".halden");
  const FSSpec spec = specOf(folder / "a");
  EXPECT_EQ(FSpCreate(&spec, 'KNPL', 'MooV', 0), noErr) << "without its type it is a film all the same";
  EXPECT_EQ(fs::file_size(precious), 8u);
}

TEST(Catalog, FoldersAreMadeAndDeleted) {
  const FSRef parent = refOf(scratchFolder());
  FSRef made, inner;
  ASSERT_EQ(FSCreateDirectoryUnicode(&parent, 3, u"new", &made), noErr);
  // The ref is used again below, so the call that fails has to leave it as it was.
  EXPECT_EQ(FSCreateDirectoryUnicode(&parent, 3, u"new", &made), dupFNErr);
  FSCatalogInfo info = infoOf(made);
  std::int32_t number = 0;
  // Answers with the number of the new folder, from which a ref can be made. Callers who do not
  // need the number may pass null, as below.
  ASSERT_EQ(DirCreate(info.volume, info.node, Name("inner"), &number), noErr);
  EXPECT_EQ(DirCreate(info.volume, info.node, Name("inner"), nullptr), dupFNErr);
  ASSERT_EQ(FSMakeFolderRef(info.volume, number, &inner), noErr);
  EXPECT_EQ(pathOf(inner), scratchFolder() / "new" / "inner");

  info.filewell = {'MooV', 'KNPL', 0, {0, 0}, 0};
  FSRef file;
  ASSERT_EQ(FSCreateFileUnicode(&inner, 1, u"a", catalogFilewellInfo, &info, &file), noErr);
  EXPECT_EQ(infoOf(file).filewell.type, 'MooV');
  // A folder that holds a file is not deleted.
  EXPECT_NE(FSDeleteObject(&inner), noErr);
  fs::remove(pathOf(file));  // its side file is left behind, and keeps no folder
  EXPECT_EQ(FSDeleteObject(&inner), noErr);
  EXPECT_EQ(FSDeleteObject(&inner), fnfErr);
  EXPECT_TRUE(fs::is_empty(pathOf(made)));
}

TEST(Catalog, SpecialFolders) {
  const struct {
    OSType kind;
    fs::path path;
  } folders[] = {{'pref', scratchFolder() / "config"},
                 {'apps', scratchFolder() / "halden" / "Applications"},
                 {'extn', scratchFolder() / "halden" / "System" / "Extensions"},
                 {'sprf', scratchFolder() / "halden" / "System" / "Panes"}};
  for (const auto& folder : folders) {
    FSRef item;
    std::int16_t volume;
    std::int32_t number;
    // Removed so that the first call shows that without leave to create nothing is made, and the
    // second that the folder comes into being. The last one finds it under a third domain, as
    // these folders are the same for each.
    fs::remove(folder.path);
    EXPECT_EQ(FSFindFolder(userDomain, folder.kind, false, &item), fnfErr);
    ASSERT_EQ(FSFindFolder(onSystemDisk, folder.kind, true, &item), noErr);
    EXPECT_EQ(pathOf(item), folder.path);
    ASSERT_EQ(FindFolder(localDomain, folder.kind, false, &volume, &number), noErr);
    EXPECT_EQ(infoOf(item).node, number);
  }
  FSRef item;
  // An unknown kind is not found even with leave to create, as there is no place to create it.
  EXPECT_EQ(FSFindFolder(onSystemDisk, 'kmex', true, &item), fnfErr);

  ASSERT_EQ(FSFindFolder(onAppropriateDisk, 'temp', true, &item), noErr);
  const fs::path temporary = pathOf(item);
  EXPECT_EQ(temporary.parent_path(), scratchFolder() / "tmp");
  struct stat status;
  ASSERT_EQ(stat(temporary.c_str(), &status), 0);
  // Only the owner may enter, since the temporary folder lies where others could reach it.
  EXPECT_EQ(status.st_mode & 0777, 0700u);
  // Somebody else took the name to read or change what is put there.
  fs::permissions(temporary, fs::perms::all);
  EXPECT_EQ(FSFindFolder(onAppropriateDisk, 'temp', true, &item), permErr);
  fs::remove(temporary);
  // A link in place of the folder is refused as well, even though it leads to a folder of the same
  // user.
  fs::create_directory_symlink(scratchFolder(), temporary);
  EXPECT_EQ(FSFindFolder(onAppropriateDisk, 'temp', true, &item), permErr);
}
