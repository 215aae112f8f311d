/*
 * Writes 70 MiB piece by piece, with a hole behind the first piece, and checks that the file
 * begins in a memory folder, has left it at the end, and reads back unchanged before and after
 * finish.
 */
#include "components/http_data_handler/arriving_file.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

// Where the folder for temporary files lies in memory, as it often does, a long film would take all of that.
TEST(ArrivingFile, LeavesMemoryWhenItGetsLarge) {
  const std::filesystem::path memory = "/dev/shm";
  std::string folder = memory / "kinemo-test-XXXXXX";
  if (!std::filesystem::exists(memory) || !mkdtemp(folder.data())) GTEST_SKIP();
  setenv("TMPDIR", folder.c_str(), 1);
  // Each entry is a link to an open file, so a file is found here even after its name has been
  // removed from the folder.
  const auto isInMemory = [&] {
    for (const auto& each : std::filesystem::directory_iterator("/proc/self/fd")) {
      std::error_code gone;
      if (std::filesystem::read_symlink(each.path(), gone).string().starts_with(folder)) return true;
    }
    return false;
  };
  // Piece 0 lies at 0 and piece 1 at 6 MiB, so the last one ends at 75 MiB, where reading one more
  // byte must give eofErr.
  constexpr std::int64_t part = 1 << 20, parts = 70, gap = 5 * part;
  ArrivingFile file;
  const auto bytes = [](std::int64_t i) { return std::string(part, static_cast<char>(i)); };
  for (std::int64_t i = 0; i < parts; ++i) {
    ASSERT_EQ(file.write(i * part + (i > 0 ? gap : 0), bytes(i).data(), part), noErr) << i;
    // Only the first piece has to be in memory; at which later piece the file moves is left open.
    EXPECT_TRUE(i > 0 || isInMemory());
  }
  EXPECT_FALSE(isInMemory());
  for (const bool isFinished : {false, true}) {
    std::string read(part, 0);
    for (std::int64_t i = 0; i < parts; ++i) {
      EXPECT_EQ(file.read(i * part + (i > 0 ? gap : 0), read.data(), part), noErr) << i;
      EXPECT_TRUE(read == bytes(i)) << i;
    }
    EXPECT_EQ(file.read(parts * part + gap, read.data(), 1), eofErr);
    if (!isFinished) file.finish(parts * part + gap);
  }
  std::filesystem::remove_all(folder);
}
