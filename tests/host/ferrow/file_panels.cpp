/*
 * Tests the panels for opening and saving files by driving them with keys alone. A panel returns
 * only once it is closed, so each test first sets HOME to a scratch folder, where the panel
 * begins, and queues the keys that will operate it. The outcome is read from the FSSpec and, for
 * saving, often from the file that FSpCreate then makes on the disk. Keys left over or missing
 * would upset the next panel, so each sequence must match its dialogs exactly.
 */
#include "host/file_panels.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "host/events.h"
#include "host/files.h"
#include "host/pascal_text.h"
#include "host/testing/input.h"
#include "tests/support/host_folder.h"

namespace {

// Files of these names in a folder where the next panel begins, and what the user chooses with the keys.
std::string chosenBy(const std::vector<char>& keys) {
  InputScript user;
  for (const char key : keys) user.type(0, key);
  FSSpec file{};
  return ChooseFileToOpen(0, nullptr, nullptr, &file) ? stringOf(file.name) : "";
}

}  // namespace

TEST(FilePanels, SaveUnderANameAndAskBeforeTheyReplace) {
  setenv("HOME", scratchFolder().c_str(), 1);  // where the panel begins
  InputScript user;
  FSSpec file{};
  // A Pascal string: the length byte 7 and seven letters make the 8 bytes copied. The name in the
  // FSSpec is the one the panel proposes.
  std::memcpy(file.name, "\7new.mov", 8);
  user.type(keyReturn, '\r');
  ASSERT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  EXPECT_EQ(stringOf(file.name), "new.mov");
  ASSERT_EQ(FSpCreate(&file, 'test', 'test', 0), noErr);
  // Once more: "Replace" is taken back, then the panel is left.
  user.type(keyReturn, '\r').type(keyEscape, '\x1B').type(keyEscape, '\x1B');
  // Return asks to save over the file just made, the first Escape declines the question, and the
  // second leaves the panel.
  EXPECT_FALSE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  user.type(keyReturn, '\r').type(keyReturn, '\r');
  EXPECT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  // The name must be free again, as create_directory cannot make a folder where a file stands.
  FSpDelete(&file);
  // A folder of that name is not replaced but opened.
  const std::filesystem::path folder = scratchFolder() / "new.mov";
  std::filesystem::create_directory(folder);
  // The first Return opens the folder and the second saves inside it, so the file ends up as
  // new.mov/new.mov.
  user.type(keyReturn, '\r').type(keyReturn, '\r');
  ASSERT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  ASSERT_EQ(FSpCreate(&file, 'test', 'test', 0), noErr);
  EXPECT_TRUE(std::filesystem::exists(folder / "new.mov"));
}

TEST(FilePanels, ChooseByKeys) {
  enum : char { home = 1, end = 4, pageUp = 11, pageDown = 12, enter = 13, up = 30, down = 31 };
  const std::filesystem::path folder = scratchFolder() / "films";
  std::filesystem::create_directory(folder);
  // Every number has two digits, so the order is the same by letters and by value.
  for (int i = 10; i < 60; ++i) std::ofstream(folder / ("film " + std::to_string(i)));
  setenv("HOME", folder.c_str(), 1);
  // With nothing selected, down begins at the first name and up at the last.
  EXPECT_EQ(chosenBy({down, enter}), "film 10");
  EXPECT_EQ(chosenBy({up, enter}), "film 59");
  EXPECT_EQ(chosenBy({end, up, up, enter}), "film 57");
  EXPECT_EQ(chosenBy({home, down, down, enter}), "film 12");
  EXPECT_EQ(chosenBy({end, home, enter}), "film 10");
  EXPECT_EQ(chosenBy({home, pageDown, pageDown, pageUp, pageUp, enter}), "film 10");
  // The typed letters select "film 33" together, and down goes on from there to 34.
  EXPECT_EQ(chosenBy({'f', 'i', 'l', 'm', ' ', '3', '3', down, enter}), "film 34");
}

// Links to folders are folders, as Videos in many homes.
TEST(FilePanels, ListFilesAndFoldersOnly) {
  constexpr char enter = 13, down = 31;
  const std::filesystem::path folder = scratchFolder() / "mixed";
  std::filesystem::create_directories(folder / "home");
  std::filesystem::create_directories(folder / "disk");
  std::ofstream(folder / "disk" / "film");
  ASSERT_EQ(mkfifo((folder / "home" / "a pipe").c_str(), 0600), 0);
  std::filesystem::create_symlink("nowhere", folder / "home" / "b link");
  // A relative target is resolved from the folder that holds the link, hence the step up to reach
  // disk.
  std::filesystem::create_symlink("../disk", folder / "home" / "videos");
  std::filesystem::create_symlink("../disk/film", folder / "home" / "z film");
  setenv("HOME", (folder / "home").c_str(), 1);
  EXPECT_EQ(chosenBy({'z', enter}), "z film");
  // Were the pipe or the dangling link listed, the first down would land on one of them. Instead
  // it selects videos, Return opens it, and the second down finds the film in disk.
  EXPECT_EQ(chosenBy({down, enter, down, enter}), "film");
}

TEST(FilePanels, SortNamesAsPeopleDo) {
  constexpr char enter = 13, down = 31;
  const std::filesystem::path folder = scratchFolder() / "sorted";
  std::filesystem::create_directory(folder);
  setenv("HOME", folder.c_str(), 1);
  // Case is ignored and numbers count by value, so 2 comes before 10 and "film 02" before "Film
  // 2b". A name comes before longer ones that begin with it.
  const std::vector<std::string> names = {"2 films", "10 films", "film",    "Film 1b",
                                          "film 02", "Film 2b",  "film 10", "films"};
  for (const std::string& name : names) std::ofstream{folder / name};
  std::vector<char> keys{enter};
  for (const std::string& name : names) {
    // One more down goes in front of Return each time, so the nth name is reached by n of them.
    keys.insert(keys.begin(), down);
    EXPECT_EQ(chosenBy(keys), name);
  }
  // In the order of numbers "2 films" would be the first at or after 1, but typed characters must
  // match how the name begins.
  EXPECT_EQ(chosenBy({'1', enter}), "10 films");
}

// Whatever is left of them in an FSSpec.
TEST(FilePanels, ListFilesByTheirWholeNames) {
  const std::filesystem::path folder = scratchFolder() / "foreign";
  std::filesystem::create_directory(folder);
  for (const char* const name : {"Щука", "Волк", "Аист"}) std::ofstream{folder / name};
  setenv("HOME", folder.c_str(), 1);
  InputScript user;
  // The first pair uses the down key and finds the first name in order. The second types a small
  // letter to find a name with a capital.
  for (const auto& [keys, name] : {std::pair(u"\x1F\r", "Аист"), std::pair(u"щ\r", "Щука")}) {
    user.type(keys);
    FSSpec file{};
    FSRef item{};
    char path[1024] = "";
    ASSERT_TRUE(ChooseFileToOpen(0, nullptr, nullptr, &file));
    // The name inside the FSSpec is not compared. What counts is that it leads back to the file
    // with its whole name.
    EXPECT_EQ(FSpMakeFSRef(&file, &item), noErr);
    EXPECT_EQ(FSRefMakePath(&item, path, sizeof path), noErr);
    EXPECT_EQ(path, folder / name);
  }
}

TEST(FilePanels, SaveUnderANameInAnyLetters) {
  const std::filesystem::path folder = scratchFolder() / "any letters";
  std::filesystem::create_directories(folder);
  setenv("HOME", folder.c_str(), 1);
  InputScript user;
  user.type(u"Ёж 🦔\r");
  FSSpec file{};
  ASSERT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  ASSERT_EQ(FSpCreate(&file, 'test', 'test', 0), noErr);
  EXPECT_TRUE(std::filesystem::exists(folder / "Ёж 🦔"));
  // It is proposed whole, though the program knows only what an FSSpec has of it.
  std::filesystem::remove(folder / "Ёж 🦔");
  // The right arrow goes to the end of the proposed name, so that the mark is added to it. Letters
  // typed at once would replace the name, as "new" does below.
  user.type(0, '\x1D').type(u"!\r");
  ASSERT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  ASSERT_EQ(FSpCreate(&file, 'test', 'test', 0), noErr);
  EXPECT_TRUE(std::filesystem::exists(folder / "Ёж 🦔!"));
  // Another name takes over the ending.
  std::memcpy(file.name, "\10film.mov", 9);
  // Only the part before the ending is replaced: "film.mov" becomes "new.mov".
  user.type(u"new\r");
  ASSERT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  EXPECT_EQ(stringOf(file.name), "new.mov");
}

// For saving they are the name's, until Tab gives them to the list.
TEST(FilePanels, SaveIntoAFolderChosenByKeys) {
  constexpr char tab = 9, enter = 13, f10 = 16, left = 28, down = 31;
  const std::filesystem::path folder = scratchFolder() / "saved";
  std::filesystem::create_directories(folder / "inner");
  setenv("HOME", folder.c_str(), 1);
  InputScript user;
  // Left goes to the start of the name and down to its end, F10 types nothing, and x makes
  // "filmx". After Tab, down selects the inner folder, the first Return opens it and the second
  // saves.
  for (const char key : {left, down, f10, 'x', tab, down, enter, enter}) user.type(0, key);
  FSSpec file{};
  std::memcpy(file.name, "\4film", 5);
  ASSERT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  EXPECT_EQ(stringOf(file.name), "filmx");
  ASSERT_EQ(FSpCreate(&file, 'test', 'test', 0), noErr);
  EXPECT_TRUE(std::filesystem::exists(folder / "inner" / "filmx"));
}

TEST(FilePanels, SaveUnderTheNameOfAChosenFile) {
  constexpr char tab = 9, enter = 13, down = 31;
  const std::filesystem::path folder = scratchFolder() / "takes";
  std::filesystem::create_directories(folder);
  for (const char* name : {"take 1", "take 2"}) std::ofstream(folder / name);
  setenv("HOME", folder.c_str(), 1);
  InputScript user;
  // The x is typed as the name, but choosing "take 2" in the list puts that name in its place. The
  // first Return then raises the question whether to replace it.
  for (const char key : {'x', tab, down, down, enter, enter}) user.type(0, key);  // "Replace" comes last
  FSSpec file{};
  ASSERT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
  EXPECT_EQ(stringOf(file.name), "take 2");
}

// The first Return is the panel's. What is typed then goes to the alert that says why the panel stays open.
TEST(FilePanels, SayWhatIsNoName) {
  const std::filesystem::path folder = scratchFolder() / "names";
  std::filesystem::create_directories(folder);
  setenv("HOME", folder.c_str(), 1);
  // In UTF-8 each of these letters takes two bytes, so 130 of them make 260, more than the 255
  // that a file name may have.
  const std::u16string tooLong(130, u'ü');
  for (const std::u16string& wrong : {std::u16string(u"1/2"), std::u16string(u".."), tooLong}) {
    InputScript user;
    user.type(wrong).type(u"\r").type(u"x\r");
    // One backspace for each wrong letter empties the field exactly. Had the x for the alert
    // reached the name, something would be left in front of "film".
    for (std::size_t i = 0; i < wrong.size(); ++i) user.type(0, '\b');
    user.type(u"film\r");
    FSSpec file{};
    ASSERT_TRUE(ChooseFileToSave(ConstStr255Param("\4Save"), &file));
    EXPECT_EQ(stringOf(file.name), "film");
  }
}

// Its owner disposes of it while it tells him something.
TEST(FilePanels, MayGoWhileTheyRun) {
  // The procedure is a plain function pointer and can capture nothing, so the message to act on is
  // static.
  static NavMessage last;
  for (const NavMessage each : {navCustomizeEvent, navStartEvent, navUserActionEvent, navTerminateEvent}) {
    last = each;
    InputScript user;
    // Escape ends the panel if the procedure has not disposed of it by then, so the run cannot
    // hang.
    user.type(keyEscape, '\x1B');
    const NavEventProcedure hear = [](NavMessage message, NavParameters* parameters, Word) {
      if (message == last) NavDialogDispose(parameters->panel);
    };
    NavDialogRef panel = nullptr;
    ASSERT_EQ(NavCreatePutFileDialog(nullptr, nullptr, 0, 0, hear, {}, &panel), noErr);
    EXPECT_NE(NavDialogRun(panel), noErr);
    // This may be the second dispose of the same panel. Its reference must then be refused by
    // NavDialogRun.
    NavDialogDispose(panel);
    EXPECT_EQ(NavDialogRun(panel), paramErr);
  }
}
