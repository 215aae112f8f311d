// The plug-in that puts the files of packages into their places.
#include <gtest/gtest.h>

#include <fstream>

#include "host/components.h"
#include "host/handle_contents.h"
#include "host/pascal_text.h"
#include "host/resources.h"
#include "kinemo/calls/install_action.h"
#include "tests/support/bytes.h"
#include "tests/support/host_folder.h"
#include "tests/support/saving.h"
#include "update/packages/package_list.h"
#include "update/texts.h"

namespace {

namespace fs = std::filesystem;

// The atoms of a file for the plug-in folder. Tests that need another folder, or an atom missing,
// put their atoms together themselves.
std::string parts(const std::string& name, const std::string& data, std::uint32_t version = 0x01008000) {
  return atom('loca', "plug") + atom('fnam', name) + atom('vers', bigEndian(version)) + atom('data', data);
}

// The atoms of one file, and the steps by which the library installs it.
fs::path packagePath() { return scratchFolder() / "package"; }
// The word "before" puts 6 bytes in front of the atom. That is the offset which installPackage()
// passes to InstallActionInit(), so the two must change together.
void writePackage(const std::string& parts) {
  std::ofstream(packagePath(), std::ios::binary) << "before" << atom('file', parts);
}
// Runs the steps in order and stops at the first that fails, whose error is returned. The path is
// asked for only after success, so a failed installation leaves the caller's string as it was.
OSErr installPackage(std::string* installedPath) {
  FSSpec spec;
  std::int16_t file = 0;
  EXPECT_EQ(NativePathNameToFSSpec(packagePath().c_str(), &spec), noErr);
  EXPECT_EQ(FSpOpenDF(&spec, openForReading, &file), noErr);
  OwnedInstance action;
  EXPECT_EQ(OpenADefaultComponent('inac', 'thng', action.out()), noErr);
  // The same two variables go through all three steps, so each step sees what the one before has
  // left in them.
  std::uint32_t flags = 0, shared = 0;
  ComponentResult result = InstallActionInit(action, file, 6);
  if (result == noErr) result = InstallActionPreInstall(action, &flags, &shared);
  if (result == noErr) result = InstallActionInstall(action, &flags, &shared);
  if (result == noErr) result = InstallActionPostInstall(action, &flags, &shared);
  if (result == noErr && installedPath) {
    OwnedHandle path;
    EXPECT_EQ(InstallActionGetInfo(action, 'exnp', path.out()), noErr);
    *installedPath = bytesIn(path);
  }
  FSClose(file);
  return static_cast<OSErr>(result);
}

// Installs into the plug-in folder of the scratch tree. After a failure installedPath still names
// the file of the last success.
class InstallAction : public testing::Test {
 protected:
  OSErr install(const std::string& parts) {
    writePackage(parts);
    return installPackage(&installedPath);
  }
  std::string contents(const std::string& name) const { return contentsOf(plugIns / name); }

  const fs::path plugIns = plugInFolder();
  std::string installedPath;
};

}  // namespace

TEST_F(InstallAction, KeepsTheVersionWithTheFile) {
  EXPECT_EQ(install(parts("codec.so", "first")), noErr);
  // The second text is longer than the first and has a higher version, so a file that was only
  // partly overwritten, or kept its former version, would show.
  EXPECT_EQ(install(parts("codec.so", "second, and longer", 0x02108000)), noErr);
  EXPECT_EQ(contents("codec.so"), "second, and longer");
  EXPECT_EQ(installedPath, plugIns / "codec.so");
  FSSpec file;
  std::uint32_t version = 0;
  ASSERT_EQ(NativePathNameToFSSpec(installedPath.c_str(), &file), noErr);
  EXPECT_EQ(getFileVersion(file, &version), noErr);
  EXPECT_EQ(version, 0x02108000u);

  OwnedInstance action;
  EXPECT_EQ(OpenADefaultComponent('inac', 'thng', action.out()), noErr);
  Str255 name;
  copyText("codec.so", name);
  std::uint32_t flags = 0, value = 0;
  for (int i = 0; i < 2; ++i)  // the second time there is nothing to remove
    EXPECT_EQ(InstallActionUninstall(action, name, 'plug', &flags, &value), noErr);
  EXPECT_FALSE(fs::exists(plugIns / "codec.so"));
}

TEST_F(InstallAction, WritesNowhereElse) {
  const fs::path outside = scratchFolder() / "outside";
  std::ofstream(outside) << "mine";
  // A colon separates folders in these names, so this one, ":outside", is a path and not a plain
  // file name.
  const std::string path = ":" + outside.filename().string();
  // The other names are a full path, a step upwards, the two dot entries, an empty name, one of 64
  // letters, where an FSSpec holds 63, and one with a zero byte. The last needs its length of 3,
  // or the string would end after "a".
  for (const std::string& name :
       {std::string("Halden:tmp:codec.so"), path, std::string("::codec.so"), std::string(".."),
        std::string("."), std::string(), std::string(64, 'x'), std::string("a\0b", 3)})
    EXPECT_NE(install(parts(name, "theirs")), noErr) << name;
  // A good name does not help if the package asks for a folder other than "plug": that is answered
  // with paramErr in particular.
  for (const char* folder : {"pref", "temp", "extn", "kmex"})
    EXPECT_EQ(install(atom('loca', folder) + atom('fnam', "codec.so") + atom('data', "theirs")), paramErr)
        << folder;

  // What a link leads to stays as it is.
  fs::create_symlink(outside, plugIns / "link.so");
  // The link itself gives way to a plain file. Writing through it would have changed the file
  // outside, which must still say "mine" after all the attempts above as well.
  EXPECT_EQ(install(parts("link.so", "theirs")), noErr);
  EXPECT_EQ(contents("link.so"), "theirs");
  EXPECT_FALSE(fs::is_symlink(plugIns / "link.so"));
  EXPECT_EQ(contentsOf(outside), "mine");
}

TEST_F(InstallAction, RefusesWhatIsDamaged) {
  const std::string whole = parts("codec.so", "data");
  EXPECT_NE(install(atom('loca', "plug") + atom('fnam', "codec.so")), noErr) << "no data";
  // writePackage() wraps the shortened text in a fresh 'file' atom of fitting size. So it is the
  // inner 'data' atom that claims one byte more than there is.
  EXPECT_NE(install(whole.substr(0, whole.size() - 1)), noErr) << "an atom that leads out";
  // An atom begins with four bytes of size and four of type, so a size of 4 does not even cover
  // its own head. A reader that trusted it would go on in the middle of that head.
  EXPECT_NE(install(bigEndian(4) + bigEndian('data') + whole), noErr) << "an atom smaller than its head";
  // A version has four bytes and this one has a single byte. The complete atoms behind it do not
  // make up for that.
  EXPECT_NE(install(atom('vers', "1") + whole), noErr);
  EXPECT_FALSE(fs::exists(plugIns / "codec.so"));
}

// The folder for plug-ins is the one in which the disk fails.
TEST(InstallActionOnAFailingDisk, LeavesTheOldFileOrTheNewOne) {
  if (geteuid() != 0) GTEST_SKIP() << "a user's own folder may be no link to that disk";
  const fs::path plugIns = scratchFolder() / "halden/Components", own = "install_action.so";
  // Resolved while the folder still exists: the next line deletes it, and the plug-in has to be
  // copied from its real place later.
  const fs::path plugIn = fs::canonical(plugIns / own);
  fs::remove_all(plugIns);
  fs::permissions(savingFolder(), fs::perms::owner_all);
  fs::create_directory_symlink(savingFolder(), plugIns);
  // Also an older one, which somebody installs by hand, never seems newer than it is: it could not be updated.
  for (const std::uint32_t former : {0x01008000u, 0x03008000u}) {
    // The texts differ in letter and length, so the outcome reads "o10000" or "n20000", and a
    // mixture or a fragment gives something else.
    const std::string older(10000, 'o'), newer(20000, 'n');
    expectNothingIsLost({[&] {
                           // The plug-in that does the installing is itself looked for in this
                           // folder, so it has to be there before the first package is installed.
                           if (!fs::exists(savingFolder() / own)) fs::copy_file(plugIn, savingFolder() / own);
                           writePackage(parts("codec.so", older, former));
                           installPackage(nullptr);
                           writePackage(parts("codec.so", newer, 0x02008000));
                         },
                         [] { return installPackage(nullptr); },
                         [&] {
                           const std::string found = contentsOf(savingFolder() / "codec.so");
                           FSSpec file;
                           std::uint32_t version = 0;
                           NativePathNameToFSSpec((savingFolder() / "codec.so").c_str(), &file);
                           EXPECT_EQ(getFileVersion(file, &version), noErr);
                           // The version is measured against the contents actually found. Old
                           // contents of 0x01008000 that carry 0x02008000 would give "o10000 seems
                           // newer", and so would new contents that still carry 0x03008000, with
                           // their own letter and length.
                           const std::uint32_t its = found == older ? former : 0x02008000;
                           return found.substr(0, 1) + std::to_string(found.size()) +
                                  (version > its ? " seems newer" : "");
                         }});
  }
}
