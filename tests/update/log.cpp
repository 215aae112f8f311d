#include <gtest/gtest.h>

#include <cstdarg>
#include <fstream>
#include <sstream>

#include "host/memory.h"
#include "kinemo/library.h"
#include "tests/support/host_folder.h"
#include "update/log.h"

namespace {

std::string text(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string made = formatLogText(format, arguments);
  va_end(arguments);
  return made;
}

const std::filesystem::path& logPath() {
  static const auto path = scratchFolder() / "halden/System/Library/Kinemo/kmupdate.log";
  return path;
}
std::string contents() {
  std::ifstream file(logPath());
  std::stringstream all;
  all << file.rdbuf();
  return all.str();
}

}  // namespace

TEST(UpdateLog, HasConversionsOfItsOwn) {
  EXPECT_EQ(text("%d|%5d|%05u|%+i|% d|%.3d", -7, 42, 42u, 3, 4, 5), "-7|   42|00042|+3| 4|005");
  EXPECT_EQ(text("%lx|%xlx|%xlx|%8lX", 0xABCu, 0xABCu, 0u, 0xABCu), "abc|0xabc|0|     ABC");
  EXPECT_EQ(text("%hd|%c|%*d", 0x12345, 'k', 4, 1), "9029|k|   1");
  EXPECT_EQ(text("%s|%.2s|%s|%6s", "movie", "movie", nullptr, "clip"), "movie|mo|[NULL]|  clip");
  const char bytes[] = {'a', 'b', 'c'};
  EXPECT_EQ(text("%P|%3S|%O|%O", "\4clip", bytes, 'moov', 0x01414202u), "clip|abc|moov|.AB.");
  OwnedHandle handle;
  QRMemPtrToHand("a\0b", handle.out(), 3);
  EXPECT_EQ(text("%H|%H", Handle{handle}, nullptr), std::string("a\0b|[NULL]", 10));
  EXPECT_EQ(text("%f|%f|%f", 0x18000, -0x4000, 0x1FFFF), "1.5|-0.25|2.");
}

TEST(UpdateLog, IsWrittenOnlyWhereTheFileIs) {
  EnterMovies();
  UpdateLogFileCheck();
  UpdateLogFilePrintf("nobody reads this\n");
  EXPECT_FALSE(std::filesystem::exists(logPath()));

  std::ofstream(logPath()) << "before\n";
  UpdateLogFileCheck();
  UpdateLogFileOpen();
  UpdateLogFileOpen();
  UpdateLogFilePrintf("%s\n", "one");
  UpdateLogFileClose();
  UpdateLogFilePrintf("two\n");
  UpdateLogFileCloseWithPrejudice();
  UpdateLogFilePrintf("%s", std::string(2000, 'x').c_str());
  EXPECT_EQ(contents(), "before\none\ntwo\n" + std::string(1023, 'x'));
  ExitMovies();
}
