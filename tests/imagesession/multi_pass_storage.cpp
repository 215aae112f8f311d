/*
 * Checks what a storage for multi-pass data gives back and what it leaves on disk. The fixture
 * gives a test one path in a scratch folder, and its helpers work on that same file, so a test can
 * close a storage, look at or damage the bytes, and open them again. Releasing the storage is part
 * of what is tested: it either finishes the file or removes it, depending on the flags, so a
 * storage is released before its file is looked at.
 */
#include "kinemo/multi_pass_storage.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "host/errors.h"
#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "tests/support/failing_disk.h"
#include "tests/support/host_folder.h"

namespace {

struct StorageFiles : ::testing::Test {
  const std::filesystem::path path = scratchFolder() / "tmp" / "passes";
  FSRef folder{};

  void SetUp() override {
    // An FSRef stands for something that exists, so the folder has to be there before the
    // reference is made.
    std::filesystem::create_directories(path.parent_path());
    bool isFolder;
    ASSERT_EQ(FSPathMakeRef(path.parent_path().c_str(), &folder, &isFolder), noErr);
  }
  Owned<ICMMultiPassStorageRef> open(std::uint32_t flags, OSErr expected = noErr) {
    Owned<ICMMultiPassStorageRef> storage;
    // The name here and the last part of `path` must stay the same, or the helpers below would
    // look at another file.
    EXPECT_EQ(ICMMultiPassStorageCreateWithTemporaryFile(nullptr, &folder, MRLiteral("passes"), flags,
                                                         storage.out()),
              expected);
    return storage;
  }
  std::string bytes() const {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  void replace(const std::string& bytes) const {
    // The stream is a temporary, so it is closed, and its bytes are written out, before the next
    // statement opens the file.
    std::ofstream(path, std::ios::binary | std::ios::trunc) << bytes;
  }
};

void set(ICMMultiPassStorageRef storage, std::int64_t time, std::int32_t index, const std::string& text) {
  const Owned<MRDataRef> data(MRDataCreate(nullptr, text.data(), static_cast<MRIndex>(text.size())));
  EXPECT_EQ(ICMMultiPassStorageSetDataAtTimeStamp(storage, time, index, data), noErr);
}
std::string get(ICMMultiPassStorageRef storage, std::int64_t time, std::int32_t index) {
  Owned<MRDataRef> data;
  EXPECT_EQ(ICMMultiPassStorageCopyDataAtTimeStamp(storage, time, index, data.out()), noErr);
  // Missing data comes with noErr and a null reference. "none" keeps that apart from data of no
  // length, which gives an empty string.
  return data ? std::string(reinterpret_cast<const char*>(MRDataGetBytes(data)),
                            static_cast<std::size_t>(MRDataGetLength(data)))
              : "none";
}
std::int64_t step(ICMMultiPassStorageRef storage, std::int64_t from, ICMMultiPassStorageStep step) {
  // Where there is no such time, the tests expect -1 along with noErr. Starting from 0 makes a
  // result that was not written differ from that.
  std::int64_t time = 0;
  EXPECT_EQ(ICMMultiPassStorageGetTimeStamp(storage, from, step, &time), noErr);
  return time;
}

}  // namespace

TEST_F(StorageFiles, RememberDataByTime) {
  auto storage = open(0);
  EXPECT_EQ(step(storage, 0, firstTimeStamp), -1);
  set(storage, 30, 1, "later");
  set(storage, 10, 0, "first");
  set(storage, 30, -1, "before");
  set(storage, 30, 1, "now longer");
  EXPECT_EQ(get(storage, 30, 1), "now longer");
  EXPECT_EQ(get(storage, 30, -1), "before");
  EXPECT_EQ(get(storage, 30, 0), "none");
  EXPECT_EQ(step(storage, 0, lastTimeStamp), 30);
  EXPECT_EQ(step(storage, 10, nextTimeStamp), 30);
  EXPECT_EQ(step(storage, 30, nextTimeStamp), -1);
  // The starting time need not be stored: from 99, the nearest one before is 30.
  EXPECT_EQ(step(storage, 99, previousTimeStamp), 30);
  EXPECT_EQ(step(storage, 30, previousTimeStamp), 10);
  // Null data removes the entry. It was the only one at time 10, so the first time becomes 30.
  EXPECT_EQ(ICMMultiPassStorageSetDataAtTimeStamp(storage, 10, 0, nullptr), noErr);
  EXPECT_EQ(step(storage, 0, firstTimeStamp), 30);
  storage.reset();
  EXPECT_FALSE(std::filesystem::exists(path));
}

TEST_F(StorageFiles, GoOnWithAnOldFile) {
  auto storage = open(keepsStorageFile);
  set(storage, 0, 0, "0123456789");
  storage.reset();
  const std::string first = bytes();
  // Up to byte 20 there is a head, then 8 bytes of 'wide', 18 of 'impd' (8 and the ten digits) and
  // 44 of the index 'imps': 20 + 8 + 18 + 44 = 90.
  ASSERT_EQ(first.size(), 90u);
  EXPECT_EQ(first.substr(20, 26), std::string("\0\0\0\10wide\0\0\0\22impd0123456789", 26));
  EXPECT_EQ(first.substr(46, 12), std::string("\0\0\0\54imps\0\0\0\0", 12));
  open(keepsStorageFile, dupFNErr);

  // What a run that broke off wrote behind the index does no harm.
  replace(first + std::string("\0\0\0\10wide\0\0\0\0impd rest of a run", 30));
  storage = open(keepsStorageFile | opensOldStorageFile);
  EXPECT_EQ(get(storage, 0, 0), "0123456789");
  set(storage, 5, 0, "x");
  storage.reset();
  // Byte 50 held the type of the old index, which starts at 46. Once there is newer data, that
  // index must no longer be found, so its place is marked as free.
  EXPECT_EQ(bytes().substr(50, 4), "free");
  storage = open(opensOldStorageFile);
  EXPECT_EQ(get(storage, 0, 0) + get(storage, 5, 0), "0123456789x");
  storage.reset();
  EXPECT_FALSE(std::filesystem::exists(path));

  // Damaged files, and those of somebody else, stay as they are.
  const auto changed = [&](std::size_t at, char byte) {
    std::string damaged = first;
    damaged[at] = byte;
    return damaged;
  };
  // Byte 23, for example, makes 'wide' 4 bytes long, less than its own header, and byte 49 makes
  // the index 45 long, so that it would end at 91 in a file of 90.
  for (const std::string& damaged :
       {std::string("a letter"), changed(3, 19), changed(8, 'x'), changed(15, 2), changed(23, 4),
        changed(49, 45), changed(81, 127), changed(81, 60), changed(74, 1)}) {
    replace(damaged);
    open(opensOldStorageFile, -208);
    EXPECT_EQ(bytes(), damaged);
  }
}

TEST_F(StorageFiles, LeaveNoFileThatNobodyCanOpen) {
  auto storage = open(keepsStorageFile);
  for (int time = 0; time < 40; ++time) set(storage, time, 0, "");
  // The limit comes after the entries are set, so that it is the release that runs into it. A file
  // without its whole index could not be opened again, so it has to go although the flag asks to
  // keep it.
  limitDisk(cannotGrow);
  storage.reset();
  limitDisk(0);
  EXPECT_FALSE(std::filesystem::exists(path));
}
