// Folders in which several people save: each can, and nobody gets what is another's.
#include <dlfcn.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <thread>

#include "host/file_moves.h"
#include "host/files/descriptor.h"
#include "host/memory.h"
#include "host/resources.h"
#include "tests/host/files/items.h"
#include "tests/support/failing_disk.h"
#include "tests/support/other_user.h"

namespace {

constexpr uid_t anna = 2001, ben = 2002, guest = 2003;
constexpr gid_t film = 3001;  // the group of the first two

// Called when a folder was made, before anybody has opened it.
void (*whenFolderIsMade)(const fs::path& folder) = nullptr;

// Root owns the folder unless told otherwise, and the group is film. The mode is set with chmod,
// which the umask doesn't touch, so 0777 and 01777 arrive in full. Both calls return 0 or -1, so
// their sum is 0 only if neither failed.
fs::path sharedFolder(const char* name, mode_t mode, uid_t owner = 0, gid_t group = film) {
  const fs::path folder = scratchFolder() / name;
  fs::create_directory(folder);
  // The users that a test acts as have to pass through the scratch folder to reach what lies in
  // it.
  chmod(scratchFolder().c_str(), 0755);
  EXPECT_EQ(chown(folder.c_str(), owner, group) + chmod(folder.c_str(), mode), 0);
  return folder;
}

// lstat tells about a symbolic link itself and not about what it leads to. NoPrivateFolderIsOpened
// needs this, or a link to the private folder would be taken for that folder.
struct stat statusOf(const fs::path& path) {
  struct stat status {};
  EXPECT_EQ(lstat(path.c_str(), &status), 0) << path;
  return status;
}
mode_t modeOf(const fs::path& path) { return statusOf(path).st_mode & 07777; }

// Saves as a program does: create, open, add one resource of 1000 bytes, close. A file that is
// there already (dupFNErr) is opened and saved again, so a test may use a path twice. Otherwise
// the first error of creating, opening or closing is returned.
OSErr saveWithResources(const fs::path& path) {
  const FSSpec spec = specOf(path);
  const OSErr error = FSpCreateResFile(&spec, 'KNPL', 'MooV', 0);
  if (error != noErr && error != dupFNErr) return error;
  const std::int16_t file = HOpenResFile(spec.volume, spec.folder, spec.name, openForWriting);
  if (file < 0) return ResourceError();
  AddResource(NewHandle(1000), 'moov', 128, nullptr);
  return CloseResFile(file);
}

}  // namespace

// Stands in front of the C library's function for the whole test program, and finds the real one
// with RTLD_NEXT. The hook runs between the making of a folder and the caller's first use of it.
// With no hook set, or when the folder couldn't be made, the result is just passed on.
char* mkdtemp(char* path) noexcept {
  static auto* const next = reinterpret_cast<char* (*)(char*)>(dlsym(RTLD_NEXT, "mkdtemp"));
  char* const made = next(path);
  if (made && whenFolderIsMade) whenFolderIsMade(made);
  return made;
}

TEST(SharedFolders, AllMembersOfAGroupSaveInTurn) {
  if (!ActingAs::isPossible()) GTEST_SKIP();
  const fs::path folder = sharedFolder("group", 0770);
  // Anna comes twice, so she also has to save after ben has used the side folder. The static
  // counter gives each save its own film: "film 1.mov" to "film 3.mov".
  for (const uid_t user : {anna, ben, anna}) {
    static int count = 0;
    const ActingAs member(user, user, film);
    EXPECT_EQ(saveWithResources(folder / ("film " + std::to_string(++count) + ".mov")), noErr) << user;
  }
  // The side folder must have the group and mode of the folder it lies in. With a user's own
  // group, or without the group's right to write, the next member would be shut out.
  EXPECT_EQ(statusOf(folder / ".halden").st_gid, film);
  EXPECT_EQ(modeOf(folder / ".halden"), 0770u);
}

// The folder for temporary files belongs to a group that nobody is in.
TEST(SharedFolders, WhatIsOpenToAllStaysSoForThoseOfTheFirstOnesGroup) {
  if (!ActingAs::isPossible()) GTEST_SKIP();
  const fs::path folder = sharedFolder("all", 01777, 0, 0);
  // Unix looks at one class of permissions only: who is in a file's group gets the group's bits,
  // even if those for others are wider. Both users act with group 100, so what anna makes must not
  // give less to its group than to everybody.
  constexpr gid_t users = 100;
  for (const uid_t user : {anna, ben}) {
    const ActingAs one(user, users);
    EXPECT_EQ(saveWithResources(folder / std::to_string(user)), noErr) << user;
  }
}

// The guest holds a lock on the side folder itself during the second save, which must succeed all
// the same. The lock file that is used meanwhile must be closed to him, and gone afterwards.
TEST(SharedFolders, WhoMayOnlyReadStopsNobody) {
  if (!ActingAs::isPossible()) GTEST_SKIP();
  const fs::path folder = sharedFolder("read", 0775);
  ASSERT_EQ(saveWithResources(folder / "first.mov"), noErr);
  // A lambda without captures can use only variables that are static, so the hook below shares
  // these two with the test.
  static fs::path lock;
  static int seen = 0;
  lock = folder / ".halden" / ".halden";
  Descriptor held;
  {
    const ActingAs reader(guest, guest);
    held = Descriptor(open(lock.parent_path().c_str(), O_RDONLY | O_CLOEXEC));
    // flock needs no right to write, so a descriptor for reading is enough for an exclusive lock.
    // The lock belongs to the open file, so it stays after this block, for as long as held is
    // open.
    ASSERT_EQ(flock(*held, LOCK_EX | LOCK_NB), 0);
  }
  beforeFlush = [] {
    // Flushes without a lock file don't count. That seen ends above 0 proves that the guest was
    // refused at least once while the file was there.
    if (!fs::exists(lock)) return;
    ++seen;
    const ActingAs reader(guest, guest);
    EXPECT_LT(open(lock.c_str(), O_RDONLY | O_CLOEXEC), 0);
  };
  EXPECT_EQ(saveWithResources(folder / "second.mov"), noErr);
  beforeFlush = nullptr;
  EXPECT_GT(seen, 0);
  EXPECT_FALSE(fs::exists(lock)) << "a copy of the folder would miss it";
}

// Right after a new folder is made, it is exchanged for a link to a private folder, or for the
// private folder itself. Creating a film must then fail with permErr and leave the private
// folder's mode alone. The folder gets the owner that the test has already, so this runs without
// root too.
TEST(SharedFolders, NoPrivateFolderIsOpened) {
  static const fs::path secrets = scratchFolder() / "private";
  void (*const tricks[])(const fs::path&) = {
      [](const fs::path& made) {
        fs::remove(made);
        fs::create_directory_symlink(secrets, made);
      },
      [](const fs::path& made) {
        fs::remove(made);
        fs::rename(secrets, made);
      },
  };
  for (const auto trick : tricks) {
    writeFile(secrets / "diary");
    chmod(secrets.c_str(), 0700);
    const struct stat before = statusOf(secrets);
    const fs::path folder = sharedFolder("open", 0777, geteuid(), getegid());
    whenFolderIsMade = trick;
    const FSSpec spec = specOf(folder / "clip.mov");
    EXPECT_EQ(FSpCreate(&spec, 'KNPL', 'MooV', 0), permErr);
    whenFolderIsMade = nullptr;
    for (const auto& entry : fs::recursive_directory_iterator(scratchFolder())) {
      const struct stat now = statusOf(entry.path());
      // The second trick moves the private folder, so it is looked for by its inode and not by its
      // path.
      if (now.st_ino == before.st_ino) {
        EXPECT_EQ(now.st_mode, before.st_mode) << entry.path();
      }
    }
    fs::remove_all(folder);
  }
}

TEST(SharedFolders, SomebodyElsesSideFolderKeepsOnlyTypesAway) {
  if (!ActingAs::isPossible()) GTEST_SKIP();
  for (const mode_t mode : {0700u, 0755u}) {
    // In a folder with the sticky bit, ben can't remove or rename anna's side folder, although he
    // may make files next to it. He has to get along with it as it is.
    const fs::path folder = sharedFolder(mode == 0700 ? "closed" : "readable", 01777);
    const fs::path side = folder / ".halden", path = folder / "clip.mov";
    writeFile(side / "left.mov");
    EXPECT_EQ(chown(side.c_str(), anna, anna) + chmod(side.c_str(), mode), 0);
    const ActingAs other(ben, ben);
    const FSSpec spec = specOf(path), left = specOf(folder / "left.mov");
    // A film can be made without its type being stored, so this succeeds. Resources have nowhere
    // else to go, so FSpCreateResFile below refuses, and must not leave an empty film behind.
    EXPECT_EQ(FSpCreate(&spec, 'KNPL', 'MooV', 0), noErr);
    EXPECT_TRUE(fs::exists(path));
    EXPECT_EQ(FSpDelete(&spec), noErr);
    EXPECT_FALSE(fs::exists(path));
    EXPECT_EQ(FSpCreateResFile(&spec, 'KNPL', 'MooV', 0), permErr) << "resources would be lost";
    EXPECT_FALSE(fs::exists(path));
    // With 0755 ben can see left.mov in the side folder, which has no film. A new film of that
    // name would take over what is stored there. With 0700 he can't look, so nothing is asked.
    if (mode == 0755) {
      EXPECT_EQ(FSpCreate(&left, 'KNPL', 'MooV', 0), permErr) << "has another film's type";
    }
  }
}

// He may have put it there for that, or his program did before it was ended.
TEST(SharedFolders, SomebodyElsesLockStopsNobody) {
  // Anna holds a lock file while ben saves. Holding .halden doesn't hinder him, with or without
  // the sticky bit. In the third case the file bears his own number, .halden-2002: he can still
  // make a film, but its type isn't kept and saving resources gives permErr.
  if (!ActingAs::isPossible()) GTEST_SKIP();
  const struct {
    const char* folder;
    mode_t mode;
    std::string lock;
    OSErr savingResources;
  } cases[] = {{"each his own", 01777, ".halden", noErr},
               {"all", 0777, ".halden", noErr},
               {"against one", 01777, ".halden-" + std::to_string(ben), permErr}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.folder);
    const fs::path folder = sharedFolder(one.folder, one.mode);
    Descriptor held;
    {
      const ActingAs other(anna, anna);
      ASSERT_EQ(saveWithResources(folder / "first.mov"), noErr);
      // O_CREAT opens the lock file whether or not anna's save has left one.
      held = Descriptor(open((folder / ".halden" / one.lock).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
      ASSERT_EQ(flock(*held, LOCK_EX | LOCK_NB), 0);
    }
    const ActingAs user(ben, ben);
    const FSSpec film = specOf(folder / "film.mov");
    EXPECT_EQ(FSpCreate(&film, 'KNPL', 'MooV', 0), noErr);
    FilewellInfo info{};
    EXPECT_EQ(FSpGetFInfo(&film, &info), noErr);
    EXPECT_EQ(info.type == 'MooV', one.savingResources == noErr);
    EXPECT_EQ(saveWithResources(folder / "second.mov"), one.savingResources);
  }
}

// An export is written under a temporary name, and then takes the film's place.
TEST(SharedFolders, WhatIsWrittenBesideAFilmIsForThoseWhoHaveTheFilm) {
  const fs::path folder = scratchFolder() / "exports";
  const std::string longName = std::string(60, 'n') + ".mov", title = "1. Anna's birthday in the garden";
  const struct {
    std::string film;
    mode_t mode;
    std::string exported;
    mode_t expected;
  } cases[] = {
      {"clip.mov", 0600, "clip.mov", 0600}, {"clip.mov", 0664, "clip.mov", 0664},
      {"clip.mov", 0440, "clip.mov", 0640}, {"clip", 0600, "clip", 0600},
      {".clip", 0600, ".clip", 0600},       {"other.mov", 0600, "clip.mov", 0644},
      {longName, 0600, longName, 0600},     {title, 0600, title, 0600},
  };
  umask(022);
  for (const auto& one : cases) {
    chmod(writeFile(folder / one.film).c_str(), one.mode);
    HFSUniStr255 name{};
    name.length = static_cast<std::uint16_t>(one.exported.size());
    std::copy(one.exported.begin(), one.exported.end(), name.unicode);
    // The name is changed in place, so its length is taken from the structure again when the file
    // is made.
    FSMakeTemporaryName(&name);
    const FSRef parent = refOf(folder);
    FSRef made{};
    EXPECT_EQ(FSCreateFileUnicode(&parent, name.length, name.unicode, 0, nullptr, &made), noErr);
    EXPECT_EQ(modeOf(pathOf(made)), one.expected) << one.film << " " << one.mode;
    fs::remove_all(folder);
  }
}

// Who opened it a moment too early could read on.
TEST(SharedFolders, WhatReplacesAPrivateFileIsPrivateFromTheStart) {
  const fs::path path = writeFile(scratchFolder() / "secrets" / "clip.mov");
  chmod(path.c_str(), 0600);
  umask(022);
  static int seen = 0;
  // The hook looks at each regular file just before its owner changes. Group and others must have
  // no rights by then, because a descriptor that was opened earlier would stay usable after a
  // later chmod.
  beforeOwnerChanges = [](int file) {
    struct stat status {};
    fstat(file, &status);
    if (!S_ISREG(status.st_mode)) return;
    ++seen;
    EXPECT_EQ(status.st_mode & 077, 0u);
  };
  const FSSpec film = specOf(path), secret = specOf(path.parent_path() / "password");
  EXPECT_EQ(FSReplaceData(&film, "film", 4, false), noErr);
  EXPECT_EQ(saveWithResources(path), noErr);
  EXPECT_EQ(FSReplaceData(&secret, "word", 4, true), noErr);
  beforeOwnerChanges = nullptr;
  EXPECT_GT(seen, 1);
  for (const fs::path& one :
       {path, path.parent_path() / ".halden" / "clip.mov", path.parent_path() / "password"})
    EXPECT_EQ(modeOf(one), 0600u) << one;
}

TEST(SharedFolders, FilmsAreSavedOnDisksWithoutPermissions) {
  const fs::path folder = scratchFolder() / "phone";
  fs::create_directory(folder);
  // The disk is limited only while films are saved. The second a.mov saves over a film that is
  // there already.
  const auto save = [&](unsigned lacks) {
    limitDisk(lacks);
    for (const char* const name : {"a.mov", "b.mov", "a.mov"})
      EXPECT_EQ(saveWithResources(folder / name), noErr) << lacks;
    limitDisk(0);
  };
  save(cannotChangeMode);
  save(ownsNothing);
  // Memory sticks and servers that root has mounted for others: what is made there is his, and for all.
  static const auto belongsToRoot = [](const fs::path& made) {
    EXPECT_EQ(chown(made.c_str(), ben, film) + chmod(made.c_str(), 0777), 0);
  };
  // Without the side folder, the next save has to make it anew, now with the hooks set. The folder
  // and the films that stay are handed over here.
  fs::remove_all(folder / ".halden");
  for (const fs::path& one : {folder, folder / "a.mov", folder / "b.mov"}) belongsToRoot(one);
  whenFolderIsMade = belongsToRoot;
  // The path under /proc/self/fd leads to the open file itself, whatever its name is at this
  // moment.
  beforeOwnerChanges = [](int file) { belongsToRoot("/proc/self/fd/" + std::to_string(file)); };
  save(ownsNothing);
  whenFolderIsMade = nullptr;
  beforeOwnerChanges = nullptr;
}

// The last side file takes the folder with it, in the middle of what others do.
TEST(SharedFolders, FilesAreMadeAndDeletedByManyThreads) {
  const fs::path folder = scratchFolder() / "busy";
  fs::create_directory(folder);
  limitDisk(cannotFlush);
  // Each thread makes and deletes only its own film, but both share the side folder, which one may
  // remove just when the other needs it. None of the 4000 calls of a thread may fail because of
  // that.
  const auto work = [&](const char* name) {
    const FSSpec spec = specOf(folder / name);
    int errors = 0;
    for (int i = 0; i < 2000; ++i) {
      errors += FSpCreate(&spec, 'KNPL', 'MooV', 0) != noErr;
      errors += FSpDelete(&spec) != noErr;
    }
    EXPECT_EQ(errors, 0);
  };
  std::thread other(work, "a.mov");
  work("b.mov");
  other.join();
  EXPECT_TRUE(fs::is_empty(folder));
}
