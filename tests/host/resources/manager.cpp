/*
 * Takes resources through their life in open files: added, found, changed, written and closed,
 * also under failing disks, other threads and handles that went astray. Most tests make a file
 * with makeFile, open it, which makes it the current one, and put resources into it with add.
 * onDisk then reads the file through a separate ResourceReader, so it shows what was really
 * written and not what the manager holds in memory. A resource's handle belongs to its file until
 * it is removed or detached.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

#include "host/files.h"
#include "host/memory.h"
#include "host/resources.h"
#include "tests/support/failing_disk.h"
#include "tests/support/host_folder.h"

namespace fs = std::filesystem;

namespace {

// The file has to exist already, as the reference is made from its path.
FSRef itemAt(const fs::path& path) {
  FSRef item{};
  EXPECT_EQ(FSPathMakeRef(path.c_str(), &item, nullptr), noErr);
  return item;
}

// A file with an empty resource fork.
FSRef makeFile(const std::string& name) {
  const fs::path path = scratchFolder() / name;
  // The first test checks that these nine bytes still make up the data fork after its resources
  // were changed.
  std::ofstream(path) << "data fork";
  FSSpec spec;
  EXPECT_EQ(NativePathNameToFSSpec(path.c_str(), &spec), noErr);
  EXPECT_EQ(FSpCreateResFile(&spec, 'KNPL', 'MooV', 0), noErr);
  return itemAt(path);
}

// The resource goes to the thread's current file, which owns the handle from then on. Names are
// Pascal strings with the length in front, such as "\5First"; the default is an empty one.
Handle add(OSType type, std::int16_t id, const std::string& text, const char* name = "\0") {
  Handle handle;
  EXPECT_EQ(PtrToHand(text.data(), &handle, static_cast<Size>(text.size())), noErr);
  EXPECT_EQ(AddResource(handle, type, id, reinterpret_cast<ConstStr255Param>(name)), noErr);
  return handle;
}

std::string text(Handle handle) { return handle ? std::string(*handle, GetHandleSize(handle)) : "none"; }

// A missing resource reads as "none", so that tests can compare it like any other text.
std::string onDisk(const FSRef& item, OSType type, std::int16_t id) {
  ResourceReader reader;
  EXPECT_EQ(reader.open(item), noErr);
  return std::string(reader.get(type, id).value_or("none"));
}

}  // namespace

TEST(Resources, AreAddedChangedRemovedAndFoundAgain) {
  const FSRef item = makeFile("clip.mov");
  std::int16_t file = FSOpenResFile(&item, openForReadingAndWriting);
  ASSERT_GT(file, 0);
  EXPECT_EQ(CurResFile(), file);
  add('text', 1, "one", "\5First");
  add('text', 2, "two");
  // Free numbers are looked for from 128 on, although 3 would be free here too.
  EXPECT_EQ(UniqueResourceID('text'), 128);
  EXPECT_EQ(CloseResFile(file), noErr);
  EXPECT_EQ(CurResFile(), -1);

  file = FSOpenResFile(&item, openForReadingAndWriting);
  const Handle one = Get1Resource('text', 1);
  EXPECT_EQ(text(one), "one");
  // A resource that is loaded already comes back as the same handle, not as a second copy.
  EXPECT_EQ(GetResource('text', 1), one);
  EXPECT_EQ(Get1IndResource('text', 2), Get1Resource('text', 2));
  EXPECT_EQ(HomeResFile(one), file);
  std::int16_t id;
  OSType type;
  Str255 name;
  EXPECT_EQ(GetResInfo(one, &id, &type, name), noErr);
  EXPECT_TRUE(id == 1 && type == 'text' && std::string(name, name + 6) == "\5First");
  SetResInfo(one, 9, nullptr);
  SetResAttrs(one, GetResAttrs(one) | purgeableResource);
  PtrAndHand("!", one, 1);
  // The manager does not notice by itself that a handle's content has changed; this marks it for
  // writing when the file closes.
  ChangedResource(one);
  const Handle two = Get1Resource('text', 2);
  // Removing takes the resource out of the file but leaves the handle to the caller, who disposes
  // of it below.
  EXPECT_EQ(RemoveResource(two), noErr);
  EXPECT_EQ(HomeResFile(two), -1);
  EXPECT_EQ(ResourceError(), resNotFound);
  DisposeHandle(two);
  EXPECT_EQ(CloseResFile(file), noErr);
  // Closing the file has disposed of the handles that it still owned.
  EXPECT_EQ(*one, nullptr);

  EXPECT_EQ(onDisk(item, 'text', 9), "one!");
  EXPECT_EQ(onDisk(item, 'text', 2), "none");
  FSCatalogInfo info;
  FSGetCatalogInfo(&item, catalogFilewellInfo, &info, nullptr, nullptr, nullptr);
  EXPECT_EQ(info.filewell.type, 'MooV');
  // Type and data fork have come through the changes to the resources unharmed.
  EXPECT_EQ(info.dataSize, 9);
}

TEST(Resources, TheChainIsSearchedFromTheCurrentFileOn) {
  const FSRef firstItem = makeFile("first"), secondItem = makeFile("second");
  const std::int16_t first = FSOpenResFile(&firstItem, openForReadingAndWriting);
  add('text', 1, "first");
  add('text', 2, "only in first");
  // The file opened last becomes the current one, and a search goes on from it to those opened
  // before.
  const std::int16_t second = FSOpenResFile(&secondItem, openForReadingAndWriting);
  add('text', 1, "second");
  add('STR ', 5, "\2hi");
  add('STR#', 5, std::string("\0\2\1a\1b", 6));

  EXPECT_EQ(text(GetResource('text', 1)), "second");
  EXPECT_EQ(text(GetResource('text', 2)), "only in first");
  // Get1Resource looks into the current file alone, where GetResource has just found the same
  // number further down the chain.
  EXPECT_EQ(Get1Resource('text', 2), nullptr);
  EXPECT_EQ(ResourceError(), resNotFound);
  Str255 string;
  GetIndString(string, 5, 2);
  EXPECT_EQ(std::string(string, string + 2), "\1b");
  GetIndString(string, 5, 3);
  // An index past the end empties the string, so the text of the call before does not stay in it.
  EXPECT_EQ(string[0], 0);
  GetString(5, string);
  EXPECT_EQ(std::string(string, string + 3), "\2hi");
  {
    // The first file is current within this block only. The failed search at its end shows that
    // switching back does not wipe out the error.
    const CurrentResourceFile use(first);
    EXPECT_EQ(text(GetResource('text', 1)), "first");
    GetResource('none', 1);
  }
  EXPECT_EQ(ResourceError(), resNotFound);
  EXPECT_EQ(CurResFile(), second);
  // Each thread has a current file and a chain of its own. A new one starts without any, but it
  // can use a file that another thread has opened, by its number.
  std::thread([&] {
    EXPECT_EQ(CurResFile(), -1);
    EXPECT_EQ(GetResource('text', 1), nullptr);
    EXPECT_EQ(UseResFile(first), noErr);
    EXPECT_EQ(text(GetResource('text', 1)), "first");
    EXPECT_EQ(UseResFile(30000), resFNotFound);
  }).join();
  EXPECT_EQ(CloseResFile(second), noErr);
  // When the current file is closed, the next one in the chain takes its place.
  EXPECT_EQ(CurResFile(), first);
  EXPECT_EQ(CloseResFile(first), noErr);
  EXPECT_EQ(CloseResFile(first), resFNotFound);
}

TEST(Resources, ThreadsNeitherWaitForTheDiskNorLoseWhatTheyLeftOpen) {
  // Static, so that the lambdas reach them without capturing.
  static const FSRef item = makeFile("left"), other = makeFile("other");
  const std::int16_t file = FSOpenResFile(&other, openForReadingAndWriting);
  // This thread ends without closing its file; the resource has to be saved nevertheless.
  std::thread([] {
    EXPECT_GT(FSOpenResFile(&item, openForReadingAndWriting), 0);
    add('text', 1, "kept");
  }).join();
  EXPECT_EQ(onDisk(item, 'text', 1), "kept");

  static std::string found;
  add('text', 2, "written");
  // While one file is being written, a second thread opens another and reads from it. The writer
  // waits for that thread, so a lock held during the writing would stop the test here for good.
  beforeFlush = [] {
    std::thread([] {
      const std::int16_t again = FSOpenResFile(&item, openForReadingAndWriting);
      found = text(GetResource('text', 1));
      CloseResFile(again);
    }).join();
  };
  EXPECT_EQ(CloseResFile(file), noErr);
  beforeFlush = nullptr;
  // This also proves that the function above was called at all.
  EXPECT_EQ(found, "kept");
  EXPECT_EQ(onDisk(other, 'text', 2), "written");
}

TEST(Resources, PartsAreReadAndWrittenWithoutLoading) {
  const FSRef item = makeFile("parts");
  const std::int16_t file = FSOpenResFile(&item, openForReadingAndWriting);
  const Handle added = add('moov', 1, "0123456789");
  // The resource is on disk at once, without the file being updated or closed.
  EXPECT_EQ(WriteResource(added), noErr);
  EXPECT_EQ(onDisk(item, 'moov', 1), "0123456789");
  EXPECT_EQ(ReleaseResource(added), noErr);

  // With loading switched off, the search gives a handle without content, and the partial calls
  // work on the file directly.
  SetResLoad(false);
  const Handle resource = Get1Resource('moov', 1);
  SetResLoad(true);
  ASSERT_NE(resource, nullptr);
  EXPECT_EQ(*resource, nullptr);
  EXPECT_EQ(ResourceSizeOnDisk(resource), 10);
  char part[8] = {};
  EXPECT_EQ(ReadPartialResource(resource, 2, part, 3), noErr);
  EXPECT_STREQ(part, "234");
  // From offset 8 there are two bytes left of the five asked for. They are copied in spite of the
  // error, and the 4 behind them is left from the call before.
  EXPECT_EQ(ReadPartialResource(resource, 8, part, 5), eofErr);
  EXPECT_STREQ(part, "894");
  EXPECT_EQ(ReadPartialResource(resource, 11, part, 1), eofErr);
  EXPECT_EQ(ReadPartialResource(resource, -1, part, 1), paramErr);
  // Three bytes at offset 9 replace the last one and make the resource longer: 10 bytes become 12.
  EXPECT_EQ(WritePartialResource(resource, 9, "abc", 3), noErr);
  EXPECT_EQ(*resource, nullptr);
  EXPECT_EQ(LoadResource(resource), noErr);
  EXPECT_EQ(text(resource), "012345678abc");
  EXPECT_EQ(UpdateResFile(file), noErr);
  EXPECT_EQ(onDisk(item, 'moov', 1), "012345678abc");
  // A detached handle belongs to the caller: it keeps its content when the file closes and has to
  // be disposed of by hand.
  EXPECT_EQ(DetachResource(resource), noErr);
  CloseResFile(file);
  EXPECT_EQ(text(resource), "012345678abc");
  DisposeHandle(resource);
}

TEST(Resources, CanBeFilledInWhileAnotherOneIsWritten) {
  const FSRef item = makeFile("filled");
  const std::int16_t file = FSOpenResFile(&item, openForReadingAndWriting);
  // Both resources are added empty and count as changed from then on.
  const Handle first = add('text', 1, ""), second = add('text', 2, "");
  PtrToXHand("first", first, 5);
  EXPECT_EQ(WriteResource(first), noErr);
  PtrToXHand("second", second, 6);
  // The second one got its content after the file had been written for the first, and nobody
  // called ChangedResource. Writing the first must therefore not make the second count as written.
  EXPECT_EQ(WriteResource(second), noErr);
  EXPECT_EQ(onDisk(item, 'text', 1) + onDisk(item, 'text', 2), "firstsecond");
  CloseResFile(file);
}

TEST(Resources, FilesAndForksThatAreNotThereAndOtherWriters) {
  const fs::path path = scratchFolder() / "plain";
  std::ofstream(path) << "no resources";
  FSRef item = itemAt(path);
  EXPECT_EQ(FSOpenResFile(&item, openForReading), -1);
  // A file without a resource fork and a file that is gone are told apart by the error. The
  // reference was made before the file was removed.
  EXPECT_EQ(ResourceError(), eofErr);
  fs::remove(path);
  EXPECT_EQ(FSOpenResFile(&item, openForReading), -1);
  EXPECT_EQ(ResourceError(), fnfErr);

  FSRef folder = itemAt(scratchFolder());
  EXPECT_EQ(FSCreateResourceFile(&folder, 5, u"plain", 'KNPL', 'MooV'), noErr);
  EXPECT_EQ(FSCreateResourceFile(&folder, 5, u"plain", 'KNPL', 'MooV'), dupFNErr);
  item = itemAt(path);
  const std::int16_t writer = FSOpenResFile(&item, openForReadingAndWriting);
  std::uint32_t flags;
  EXPECT_EQ(GetOpenFileInfo(writer, nullptr, nullptr, &flags), noErr);
  EXPECT_EQ(flags, openFileIsWritable | openFileIsResourceFork);
  EXPECT_TRUE(IsForkOpenForWriting(&item, true));
  // A file has one writer at a time, even within one process. Asking for the best access allowed
  // still succeeds, but for reading only, which is why adding a resource fails below.
  EXPECT_EQ(FSOpenResFile(&item, openForReadingAndWriting), -1);
  EXPECT_EQ(ResourceError(), permErr);
  const std::int16_t reader = FSOpenResFile(&item, openBestAllowed);
  ASSERT_GT(reader, 0);
  Handle handle = NewHandle(0);
  EXPECT_EQ(AddResource(handle, 'text', 1, nullptr), permErr);
  // AddResource has failed, so the handle is still the caller's.
  DisposeHandle(handle);
  CloseResFile(reader);
  CloseResFile(writer);
  EXPECT_FALSE(IsForkOpenForWriting(&item, true));
}

// A resource's handle that a client disposed of by mistake may serve somebody else by the time the file
// closes.
TEST(Resources, AHandleThatIsGoneIsNotTakenForALaterOne) {
  const FSRef item = makeFile("gone");
  const std::int16_t file = FSOpenResFile(&item, openForReadingAndWriting);
  const Handle resource = add('text', 1, "text");
  // Once written, the resource can be loaded from the file again after its handle is gone.
  WriteResource(resource);
  DisposeHandle(resource);
  Handle stranger = nullptr;
  // Handles are made and given up until one has the very number of the resource's old handle.
  for (int i = 0; i < 20000 && stranger != resource; ++i) {
    DisposeHandle(stranger);
    stranger = NewHandle(1);
  }
  ASSERT_EQ(stranger, resource);
  // The number is the same but the handle is not a resource: the manager has to notice that
  // instead of disposing of somebody else's memory.
  EXPECT_EQ(ReleaseResource(stranger), resNotFound);
  EXPECT_EQ(text(Get1Resource('text', 1)), "text");
  CloseResFile(file);
  // Closing the file has not touched the stranger either.
  EXPECT_EQ(GetHandleSize(stranger), 1);
  DisposeHandle(stranger);
}

TEST(Resources, AFailedUpdateLeavesTheOldFile) {
  // The library's kind: a file that is its own resource file. Its permissions outlive the update too.
  const fs::path folder = scratchFolder() / "folder", path = folder / "own.rsrc";
  fs::create_directories(folder);
  fs::copy(TEST_RESOURCE_FILE, path);
  chmod(path.c_str(), 0640);
  const FSRef item = itemAt(path);
  const std::int16_t file = FSOpenResFile(&item, openForReadingAndWriting);
  const Handle resource = Get1Resource('file', 0);
  PtrToXHand("new", resource, 3);
  ChangedResource(resource);

  // The disk refuses during the update. The old content has to be there still, and the change
  // stays in memory, so the later attempt can write it.
  failDiskAt(DiskFailure::refuses, 1);
  EXPECT_NE(UpdateResFile(file), noErr);
  failDiskAt(DiskFailure::refuses, 0);
  EXPECT_EQ(onDisk(item, 'file', 0), "resource(");

  EXPECT_EQ(WriteResource(resource), noErr);
  EXPECT_EQ(onDisk(item, 'file', 0), "new");
  // The folder holds just the one file: neither the failed attempt nor the good one has left
  // another behind.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1);
  struct stat status;
  stat(path.c_str(), &status);
  EXPECT_EQ(status.st_mode & 0777, 0640u);
  // The right to write went over to the new file.
  EXPECT_EQ(FSOpenResFile(&item, openForReadingAndWriting), -1);
  EXPECT_EQ(ResourceError(), permErr);
  CloseResFile(file);
}

// Somebody saves a file safely while its resources are open: they stay with their file.
TEST(Resources, GoWithTheirFileWhenNamesAreExchanged) {
  const FSRef first = makeFile("first.mov"), second = makeFile("second.mov");
  const std::int16_t file = FSOpenResFile(&first, openForReadingAndWriting);
  ASSERT_GT(file, 0);
  add('text', 1, "of the first file");
  ASSERT_EQ(FSExchangeObjects(&first, &second), noErr);
  EXPECT_EQ(CloseResFile(file), noErr);
  // The resource was added before the exchange and written after it. The file that was opened now
  // goes by the second name, so that is where the resource has to turn up.
  EXPECT_EQ(onDisk(second, 'text', 1), "of the first file");
  EXPECT_EQ(onDisk(first, 'text', 1), "none");
}

// Types and resources lie in one side file, and the last side file takes its folder away.
TEST(Resources, AreNotLostToTypesThatAreSetMeanwhile) {
  const FSRef item = makeFile("busy.mov");
  FSSpec spec, other;
  FSGetCatalogInfo(&item, 0, nullptr, nullptr, &spec, nullptr);
  const fs::path otherPath = scratchFolder() / "other.mov";
  std::ofstream(otherPath) << "data";
  NativePathNameToFSSpec(otherPath.c_str(), &other);
  std::thread types([&] {
    for (OSType i = 1; i <= 100; ++i) {
      // The numbers themselves serve as types, so the last one set can be recognised at the end.
      const FilewellInfo info{i, 0, 0, {}, 0}, none{};
      EXPECT_EQ(FSpSetFInfo(&spec, &info), noErr);
      // Odd rounds give the other file a type and even ones take it away, so its side file comes
      // and goes during the test.
      EXPECT_EQ(FSpSetFInfo(&other, i % 2 ? &info : &none), noErr);
    }
  });
  // Each round rewrites the same side file that the other thread is putting types into. A writer
  // that went by an old copy would lose a type or a resource, so the last type and all hundred
  // resources are checked.
  for (std::int16_t i = 1; i <= 100; ++i) {
    const std::int16_t file = FSOpenResFile(&item, openForReadingAndWriting);
    ASSERT_GT(file, 0);
    add('text', i, "text");
    EXPECT_EQ(CloseResFile(file), noErr);
  }
  types.join();
  FilewellInfo info{};
  EXPECT_EQ(FSpGetFInfo(&spec, &info), noErr);
  EXPECT_EQ(info.type, 100u);
  for (std::int16_t i = 1; i <= 100; ++i) EXPECT_EQ(onDisk(item, 'text', i), "text") << i;
}

TEST(Resources, AreSavedWhereNobodyCanGiveFilesAway) {
  const FSRef item = makeFile("boxed.mov");
  const fs::path path = scratchFolder() / "boxed.mov";
  fs::permissions(path, fs::perms(0664));
  // The result decides below which rights are right, as the test runs with root's powers in some
  // places and without them in others.
  const bool isOfOtherGroup = chown(path.c_str(), geteuid(), getegid() + 1) == 0;  // only root can do that
  limitDisk(cannotGiveAway);
  const std::int16_t file = FSOpenResFile(&item, openForReadingAndWriting);
  add('text', 1, "saved");
  EXPECT_EQ(CloseResFile(file), noErr);
  EXPECT_EQ(onDisk(item, 'text', 1), "saved");
  const auto rights = fs::status(scratchFolder() / ".halden" / "boxed.mov").permissions();
  // The side file cannot be handed to the file's group here. If that group is another one, the
  // writer's own group must not gain its rights, so none are given; otherwise the group keeps
  // reading and writing, the 0060 of 0664.
  EXPECT_EQ(rights & fs::perms::group_all, isOfOtherGroup ? fs::perms::none : fs::perms(0060));
}
