// Installing packages, with all that the user is asked and told on the way.
#include "update/installing/install_driver.h"

#include <grp.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

#include "host/gardis.h"
#include "host/grevel/pixels.h"
#include "host/launching.h"
#include "host/system.h"
#include "kinemo/kinemo.h"
#include "tests/support/host_folder.h"
#include "tests/support/saving.h"
#include "tests/support/server.h"
#include "tests/update/user.h"
#include "tests/update/vendor.h"
#include "update/texts.h"

namespace {

namespace fs = std::filesystem;

// The number in 'lcid' is the length of the text, so texts of equal length count as one license
// here: "the same" gets 8 and "another" gets 7. New texts in these tests need lengths of their own
// if they are to be told apart.
std::string license(const std::string& text) {
  return atom('lice', atom('lcmn', bigEndian(1)) +
                          atom('lcid', bigEndian(static_cast<std::uint32_t>(text.size()))) +
                          atom('lcag', "I Agree") + atom('lcdg', "I Disagree") + atom('lctx', text));
}

// Copies the raw pixels of a window. The size is taken from the bytes of a row and not from the
// width, since rows may be padded.
std::string pictureOf(WindowRef window) {
  const PixMapHandle pixels = GetPortPixMap(GetWindowPort(window));
  const Rect& bounds = (**pixels).bounds;
  return {GetPixBaseAddr(pixels),
          static_cast<std::size_t>(KMGetPixMapHandleRowBytes(pixels) * (bounds.bottom - bounds.top))};
}

// Each test sets up a server and a scratch system, and then installs in separate programs. What
// such a program has learned comes back as a string, and what it has done is read from the files
// it leaves.
class InstallDriver : public testing::Test {
 protected:
  // Skipping here, and not in the constructor, keeps the body of the test from running.
  void SetUp() override {
    if (!IsAdministrator()) GTEST_SKIP() << "nobody else installs anything";
  }
  InstallDriver() {
    writeVendorResources(server.url("/updates"));
    fs::create_directories(system / "Quorel/Patchwell.app/Contents/Resources");
  }

  // A list with one package, which installs a file of this name.
  void offer(const std::string& name, const std::string& attributes, std::uint32_t version = 0x01008000,
             const std::string& contents = "new") {
    // The version given goes into the package itself, while the list below names 02008000 in every
    // case. The two can therefore disagree, which the test about older software relies on.
    const std::string package = signedPackage(fileAtom(name, contents, version));
    server.answer("/a.pkg", {package});
    // The checksum is taken from the very bytes that the server hands out, so the package passes
    // that check whatever its contents are. The attributes are pasted in as they stand and must be
    // well-formed.
    server.answer("/updates",
                  {"<package name=\"p\" display_name=\"A Codec\" target_os=\"haldenos\" checksum=\"" +
                   checksumOf(package) + "\" url=\"" + server.url("/a.pkg") + "\" " + attributes +
                   "><file name=\"" + name +
                   "\" display_name=\"F\" version=\"02008000\" moddate=\"0\" "
                   "install_location=\"plug\"></package>"});
  }
  // In a program of its own.
  template <typename Run>
  static std::string program(Run run) {
    // The answer is made before ExitMovies(), while the user and the record of launched programs
    // are still there to be asked.
    return inNewProcess([&] {
      EXPECT_EQ(EnterMovies(), noErr);
      setNetworkStatus(1);
      LaunchRecorder launched;
      User user;
      const std::string answer = run(&user, &launched);
      ExitMovies();
      return answer;
    });
  }
  // Asks for the package that offer() lists as "p": the name is a Pascal string, a length byte of
  // 1 and the letter. Returns the file name of the first thing that was opened, or an empty string
  // if nothing was.
  static std::string installIt(User*, LaunchRecorder* launched) {
    OwnedHandle names;
    EXPECT_EQ(makeTextHandle("\1p", names.out()), noErr);
    EXPECT_EQ(KMReportMissingSoftware(Handle{names}, nullptr, nullptr, installNamed), noErr);
    return launched->opened.empty() ? "" : fs::path(launched->opened[0]).filename().string();
  }
  // The tests count on an empty string for a file that does not exist.
  std::string installed(const std::string& name) const { return contentsOf(plugIns / name); }
  // The temporary folder carries the number of the user, for instance tmp/halden-0 for root, so
  // this has to be asked under the same user as the installation.
  static bool isPackageLeft() {
    return fs::exists(scratchFolder() / "tmp" / ("halden-" + std::to_string(getuid())) /
                      "KMInstallTemporary1.pkg");
  }

  const fs::path plugIns = plugInFolder(), system = scratchFolder() / "halden/System/Library";
  Server server;
};

}  // namespace

TEST_F(InstallDriver, ALicenseIsShownOnce) {
  const std::string answer = program([&](User* user, LaunchRecorder*) {
    std::string files;
    for (const char* const name : {"a.so", "b.so", "c.so"}) {
      const auto path = scratchFolder() / name;
      // The first two packages share a license and the third has another.
      std::ofstream(path) << signedPackage(license(*name == 'c' ? "another" : "the same") +
                                           fileAtom(name, "new"));
      const FSSpec file = specOf(path);
      // The list for installFiles is simply the FSSpec records one behind the other, without a
      // count.
      files.append(reinterpret_cast<const char*>(&file), sizeof file);
    }
    bool isFirst = true;
    // Refuses the first "I Agree" and accepts everything after it. The refusal for a.so must also
    // hold for b.so, so the next license that appears is that of c.so, and this one is accepted.
    user->accepts = [&](const std::string& words) {
      return words != "I Agree" || !std::exchange(isFirst, false);
    };
    OwnedHandle list;
    EXPECT_EQ(makeTextHandle(files, list.out()), noErr);
    EXPECT_EQ(KMReportMissingSoftware(Handle{list}, nullptr, nullptr, installFiles), noErr);
    return std::to_string(user->answered.size()) + user->answered.back();
  });
  // The three answers are the refusal, the agreement and the OK to the last message. A license
  // shown again for b.so would make a fourth, and b.so would be installed.
  EXPECT_EQ(answer, "3OK: Some of the software was installed. Open the program again to use it.");
  EXPECT_EQ(installed("a.so") + installed("b.so") + "|" + installed("c.so"), "|new");
}

TEST_F(InstallDriver, ALicenseIsShownInItsOwnLetters) {
  // Runs an installation up to the license and returns a hash of what the window showed, which is
  // short enough to be handed out of the other program.
  const auto pictureWith = [&](const std::string& text) {
    return program([&](User* user, LaunchRecorder*) {
      const auto path = scratchFolder() / "a.so";
      std::ofstream(path) << signedPackage(license(text) + fileAtom("a.so", "new"));
      const FSSpec file = specOf(path);
      std::string picture;
      user->accepts = [&](const std::string& words) {
        if (words != "I Agree") return true;
        // The picture has to be taken from within the question, while its window is in front. Only
        // the first one is kept, and the refusal below ends the matter without an installation.
        if (picture.empty()) picture = pictureOf(FrontWindow());
        return false;
      };
      OwnedHandle list;
      EXPECT_EQ(makeTextHandle({reinterpret_cast<const char*>(&file), sizeof file}, list.out()), noErr);
      KMReportMissingSoftware(Handle{list}, nullptr, nullptr, installFiles);
      return std::to_string(std::hash<std::string>()(picture));
    });
  };
  // If the Cyrillic letters were lost on the way and replaced by question marks, both windows
  // would look alike.
  EXPECT_NE(pictureWith("Всё"), pictureWith("???"));
}

TEST_F(InstallDriver, OlderSoftwareNeverTakesThePlaceOfNewer) {
  // Joins the last message to the user with the contents of the file afterwards, so one comparison
  // covers what was said and what was done.
  const auto install = [&](std::uint32_t version, const std::string& contents) {
    offer("a.so", "", version, contents);
    const std::string said = program([](User* user, LaunchRecorder* launched) {
      installIt(user, launched);
      return user->answered.back();
    });
    return said + " " + installed("a.so");
  };
  const std::string isDone = "OK: The software was installed. Open the program again to use it. ";
  EXPECT_EQ(install(0x01508000, "first"), isDone + "first");
  // The same version may be installed again; only a lower one is turned away.
  EXPECT_EQ(install(0x01508000, "again"), isDone + "again");
  // 0x01506010 is less than 0x01508000, so the file stays at "again". The list promised 02008000,
  // which shows that the version inside the package decides.
  EXPECT_EQ(install(0x01506010, "a beta version of it"),
            "OK: Nothing was installed: the software on this computer is newer. again");
  // A version of 0 does not count as older than what is there, and the file is replaced.
  EXPECT_EQ(install(0, "without a version"), isDone + "without a version");
}

TEST_F(InstallDriver, TheUserHearsWhatIsLeftOfAPackageThatFails) {
  const auto install = [&](const std::string& files) {
    return program([&](User* user, LaunchRecorder*) {
      const auto path = scratchFolder() / "a.pkg";
      std::ofstream(path) << signedPackage(files);
      const FSSpec file = specOf(path);
      OwnedHandle list;
      EXPECT_EQ(makeTextHandle({reinterpret_cast<const char*>(&file), sizeof file}, list.out()), noErr);
      KMMissingSoftwareRequest request{};
      request.version = 1;
      request.flags = KMMissingSoftwareRequest::hasHandedOn;
      EXPECT_EQ(KMReportMissingSoftware(Handle{list}, &request, nullptr, installFiles), noErr);
      return user->answered.back();
    });
  };
  // The name is a path and no plain file name, so this file cannot be installed.
  const std::string damaged = fileAtom("../b.so:", "new");
  EXPECT_EQ(install(damaged), "OK: Nothing was installed.");
  // The order matters: a.so is already in place when the second file fails, and the message must
  // not claim that nothing has happened.
  EXPECT_EQ(install(fileAtom("a.so", "new") + damaged),
            "OK: The installation is not complete: only a part of the software was installed.");
  EXPECT_EQ(install(fileAtom("a.so", "new")),
            "OK: The software was installed. Open the program again to use it.");
}

TEST_F(InstallDriver, WhatNeedsARestartIsLeftToTheUpdater) {
  offer("a.so", "after_install=\"RESTART\"");
  // The updater does not exist yet, so nothing is launched, and the package is installed at once
  // and cleared away.
  EXPECT_EQ(program(installIt), "") << "there is no updater";
  EXPECT_EQ(installed("a.so"), "new");
  EXPECT_FALSE(isPackageLeft());

  offer("b.so", "after_install=\"restart\"");
  // With this file there the work is handed over: the updater is opened, the plug-in is not
  // installed, and the package has to stay for the later program.
  std::ofstream(system / "Kinemo/Kinemo Updater.app") << "updater";
  EXPECT_EQ(program(installIt), "Kinemo Updater.app");
  EXPECT_EQ(installed("b.so"), "");
  EXPECT_TRUE(isPackageLeft());
  program([](User*, LaunchRecorder*) {
    OwnedHandle left;
    KMMissingSoftwareRequest request{};
    request.version = 1;
    // The program before has left its list of waiting packages in this preference, and it is
    // passed on unchanged. This run plays the part of the updater: it installs b.so and then
    // removes the package.
    EXPECT_EQ(GetKinemoPreference('updt', left.out()), noErr);
    EXPECT_EQ(KMReportMissingSoftware(Handle{left}, &request, 'dfop', requestBySelector), noErr);
    return std::string();
  });
  EXPECT_EQ(installed("b.so"), "new");
  EXPECT_FALSE(isPackageLeft());
}

TEST_F(InstallDriver, TheSystemsUpdaterGetsItsOwn) {
  offer("a.so", "VPW_string=\"x\"");
  // An older plug-in is in place, so a package installed here by mistake would overwrite "old" and
  // be noticed.
  std::ofstream(plugIns / "a.so") << "old";
  // The constructor makes only the folder. The tool itself exists in this test alone, and it is
  // what must be opened.
  std::ofstream(system / "Quorel/Patchwell.app/Contents/Resources/PatchwellCheck") << "tool";
  EXPECT_EQ(program([&](User*, LaunchRecorder* launched) {
              // Set inside the new program, before the request that is to depend on it.
              SetGestaltValue('sysv', 0x1040);
              EXPECT_EQ(
                  KMReportMissingSoftware(nullptr, nullptr, nullptr, requestInstallation | installMissingNow),
                  noErr);
              return launched->opened.empty() ? "" : fs::path(launched->opened[0]).filename().string();
            }),
            "PatchwellCheck");
  EXPECT_EQ(installed("a.so"), "old");
}

// Nobody has more rights than before: an administrator's plug-ins are their own.
TEST_F(InstallDriver, OnlyAdministratorsInstall) {
  const group* const administrators = getgrnam("sudo");
  // Only root can take on another user and group, as the runs below do.
  if (getuid() != 0 || !administrators) GTEST_SKIP() << "this test has to be somebody else";
  offer("a.so", "");
  // The runs belong to another user, who must be able to write into these folders. The empty name
  // stands for the scratch folder itself.
  for (const char* const name : {"", "home", "tmp", "config"})
    fs::permissions(scratchFolder() / name, fs::perms::all);
  const auto installAs = [&](gid_t group, bool consents) {
    return inNewProcess([&] {
      // Each of the calls returns 0 or -1, so the sum is 0 only if all three have succeeded.
      EXPECT_EQ(setgroups(0, nullptr) + setgid(group) + setuid(65534), 0);
      EXPECT_EQ(EnterMovies(), noErr);
      setNetworkStatus(1);
      LaunchRecorder launched;
      User user;
      // Without consent the user refuses just the question that begins with "Allow" and agrees to
      // everything else.
      user.accepts = [&](const std::string& words) { return consents || !words.starts_with("Allow"); };
      installIt(&user, &launched);
      ExitMovies();
      return user.answered.back();
    });
  };
  // He may not be able to read the tree in which this was built.
  const fs::path components = scratchFolder() / "halden/Components", copies = scratchFolder() / "copies";
  // Copying follows links, so the folder that takes the old one's place holds real files, which
  // the other user can read.
  fs::copy(components, copies);
  fs::remove_all(components);
  fs::rename(copies, components);
  const fs::path own = scratchFolder() / "home/.local/lib/halden/Components/a.so";
  EXPECT_EQ(installAs(65534, true), "OK: You need the rights of an administrator to install software.");
  // Somebody without the rights is turned away before the package is fetched: a second request
  // would be the one for /a.pkg.
  EXPECT_EQ(server.requests().size(), 1u) << "the list alone";
  EXPECT_EQ(installAs(administrators->gr_gid, false), "OK: Nothing was installed.");
  EXPECT_FALSE(fs::exists(own));
  // The group is the same as in the run before, and only the consent differs.
  EXPECT_EQ(installAs(administrators->gr_gid, true),
            "OK: The software was installed. Open the program again to use it.");
  EXPECT_EQ(contentsOf(own), "new");
  // The plug-in went into the home folder, and the shared folder has none.
  EXPECT_EQ(installed("a.so"), "");
}
