/*
 * Pins down the bytes of a resource file and how they are read back. Files are built in memory,
 * turned into bytes, and read again through a scratch file, whole, cut short or damaged. The last
 * two tests read finished files through ResourceReader: one made from a source with several kinds
 * of values, and the one in the library's bundle.
 */
#include "host/resources/format.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "host/files.h"
#include "host/resources.h"
#include "tests/support/host_folder.h"

namespace fs = std::filesystem;
using std::string_view_literals::operator""sv;

namespace {

std::string bytesOf(const ResourceFile& file) {
  std::string bytes;
  EXPECT_EQ(resourceFileBytes(file, &bytes), noErr);
  return bytes;
}

OSErr readBytes(std::string_view bytes, ResourceFile* file) {
  const fs::path path = scratchFolder() / "bytes";
  // The stream is a temporary, so it is written out and closed before the next statement reads the
  // file. Each call replaces the bytes of the one before.
  std::ofstream(path, std::ios::binary) << bytes;
  return readResourceFile(path, file);
}

constexpr std::size_t headerLength = sizeof(ResourceFileHeader);

}  // namespace

TEST(ResourceFormat, IsTheSameOnEveryMachineAndReadsBack) {
  const ResourceFile file{'MooV', 'KNPL', true, {{'moov', -2, 0x20, "n", "data"}, {'moov', 3, 0, "", ""}}};
  const std::string bytes = bytesOf(file);
  // Numbers have the big end first. A header of 24 bytes and two entries of 24 put the first name
  // at 72, or 0x48, its data at 0x49 and the end at 0x4D. The empty name and data of the second
  // entry point to that end with a length of 0.
  EXPECT_EQ(bytes,
            "hrsf\0\0\0\1\0\0\0\1MooVKNPL\0\0\0\2"
            "moov\xFF\xFE\0\x20\0\0\0\x48\0\0\0\1\0\0\0\x49\0\0\0\4"
            "moov\0\3\0\0\0\0\0\x4D\0\0\0\0\0\0\0\x4D\0\0\0\0"
            "ndata"sv);
  ResourceFile read;
  ASSERT_EQ(readBytes(bytes, &read), noErr);
  EXPECT_EQ(bytesOf(read), bytes);
}

TEST(ResourceFormat, DamagedFilesAreRefused) {
  const std::string bytes = bytesOf({0, 0, true, {{'a', 1, 0, "name", "data"}, {'b', 1, 0, "", "more"}}});
  ResourceFile read;
  // Each shorter length has to be noticed, down to the one that lacks just the last byte of the
  // last resource.
  for (std::size_t length = 0; length < bytes.size(); ++length) {
    ASSERT_EQ(readBytes(bytes.substr(0, length), &read), eofErr) << length;
  }
  struct Damage {
    std::size_t at;
    std::string_view bytes;
  };
  // Some of these offsets are made to overflow: 0xFFFFFFFC plus the length 4 is 0 in 32 bits, so a
  // check of that sum alone would let it pass. The last length, 64, is small but runs past the
  // file's 84 bytes, as the data begin at 76.
  const Damage damages[] = {{0, "x"},                                 // tag
                            {7, "\2"},                                // version
                            {20, "\xFF\xFF\xFF\xFF"},                 // count
                            {headerLength + 8, "\xFF\xFF\xFF\xFF"},   // offset of a name
                            {headerLength + 12, "\0\0\1\1"sv},        // length of a name
                            {headerLength + 16, "\xFF\xFF\xFF\xFC"},  // offset of the data
                            {headerLength + 20, "\xFF\xFF\xFF\xFF"},  // length of the data
                            {headerLength + 20, "\0\0\0\x40"sv}};     // ... longer than what is left
  for (const Damage& damage : damages) {
    std::string damaged = bytes;
    damaged.replace(damage.at, damage.bytes.size(), damage.bytes);
    EXPECT_EQ(readBytes(damaged, &read), eofErr) << damage.at;
  }
}

TEST(ResourceFormat, SourcesBecomeAFile) {
  FSRef item;
  ResourceReader reader;
  ASSERT_EQ(FSPathMakeRef(TEST_RESOURCE_FILE, &item, nullptr), noErr);
  ASSERT_EQ(reader.open(item), noErr);
  EXPECT_EQ(reader.get('nums', -5), "\1\xFF\xFF\xFE\x12\x34\x56\x78\0\0\0\0\0\0\0\3"sv);
  // The expected text is split because \xC9 would take the b as a further digit. The same goes for
  // \x08 in front of "free".
  EXPECT_EQ(reader.get("\251txt"_code, 1),
            "\2a\xC9"
            "b\0"sv);
  EXPECT_EQ(reader.get('STR#', 128), "\0\3\3one\0\5three"sv);
  // An atom's length counts its own head and what lies inside: 4 for the length, 4 for the type, 4
  // for "abcd" and 8 for the inner atom make 20, or 0x14.
  EXPECT_EQ(reader.get('atom', 0),
            "\0\0\0\x14moovabcd\0\0\0\x08"
            "free"sv);
  EXPECT_EQ(reader.get('file', 0), "resource(");
}

TEST(ResourceFormat, TheLibrarysFileLiesInItsBundle) {
  const char* path = "/System/Library/Frameworks/Kinemo.framework/Kinemo.rsrc";
  FSRef item;
  ResourceReader reader;
  ASSERT_EQ(FSPathMakeRef(path, &item, nullptr), noErr);
  ASSERT_EQ(reader.open(item), noErr);
  EXPECT_EQ(reader.count('vers'), 1);
  EXPECT_EQ(reader.getIndexed('vers', 1), reader.get('vers', 1));
  // Indexes start at 1, and one past the end gives no value instead of an error.
  EXPECT_EQ(reader.getIndexed('vers', 2), std::nullopt);
  // \22 is octal for 18, the length of the string behind it.
  EXPECT_EQ(reader.get('STR ', -19102), "\22Kinemo Preferences");
  EXPECT_EQ(reader.get('STR ', 0), std::nullopt);
}
