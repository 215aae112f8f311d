#include "host/file_panels.h"

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <string>

#include "host/events.h"
#include "host/files.h"
#include "tests/support/host_folder.h"

namespace {

std::string textOf(ConstStr255Param text) { return {reinterpret_cast<const char*>(text + 1), text[0]}; }

}  // namespace

TEST(FilePanels, SaveUnderANameAndAskBeforeTheyReplace) {
  setenv("HOME", scratchFolder().c_str(), 1);  // where the panel begins
  InputScript user;
  FSSpec file{};
  std::memcpy(file.name, "\7new.mov", 8);
  user.type(keyReturn, '\r');
  ASSERT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  EXPECT_EQ(textOf(file.name), "new.mov");
  ASSERT_EQ(FSpCreate(&file, 'test', 'test', 0), noErr);
  // Once more: "Replace" is taken back, then the panel is left.
  user.type(keyReturn, '\r').type(keyEscape, '\x1B').type(keyEscape, '\x1B');
  EXPECT_FALSE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  user.type(keyReturn, '\r').type(keyReturn, '\r');
  EXPECT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  FSpDelete(&file);
  // A folder of that name is not replaced but opened.
  const std::filesystem::path folder = scratchFolder() / "new.mov";
  std::filesystem::create_directory(folder);
  user.type(keyReturn, '\r').type(keyReturn, '\r');
  ASSERT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  ASSERT_EQ(FSpCreate(&file, 'test', 'test', 0), noErr);
  EXPECT_TRUE(std::filesystem::exists(folder / "new.mov"));
}
