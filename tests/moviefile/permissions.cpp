// An export over a film leaves it to those who had it before.
#include <sys/stat.h>
#include <sys/xattr.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "host/files.h"
#include "tests/editing/film.h"
#include "tests/moviefile/stored_movie.h"
#include "tests/support/failing_disk.h"
#include "tests/support/host_folder.h"
#include "tests/support/other_user.h"

namespace fs = std::filesystem;

namespace {

// Exports films over files that exist already and checks that the mode, the access list, the
// extended attributes and the write protection of the old file still hold. exportOver does the
// replacing, and modeOf reads the permission bits of the path itself, without following a link.
// While an export is written, lookAround can be called through beforeFlush; it takes no arguments
// and works with the variables folder, allowed and files, which the test has to set before. The
// access list, attribute and ownership tests are skipped where the disk or the user does not
// permit them.
mode_t modeOf(const fs::path& path) {
  struct stat status {};
  EXPECT_EQ(lstat(path.c_str(), &status), 0) << path;
  return status.st_mode & 0777;
}

fs::path folder;
// The permission bits that a file may have at most while lookAround looks at it.
mode_t allowed = 0;
// Counts what lookAround has seen, so a test can tell that it was called and found something.
int files = 0;

// Others see what lies there while it is written.
void lookAround() {
  // Goes into subfolders too, as files that belong to a film can lie in one, such as .halden.
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    if (!entry.is_regular_file()) continue;
    ++files;
    // What is left are the bits beyond those allowed: 0644 with 0600 allowed leaves 044, and
    // fails.
    EXPECT_EQ(modeOf(entry.path()) & ~allowed, 0u) << entry.path();
  }
}

void exportOver(const fs::path& path) {
  const Library library;
  FSSpec file;
  NativePathNameToFSSpec(path.c_str(), &file);
  const Film movie("rgb");
  const Movie flat = FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'test', 0,
                                      createMovieFileDeleteCurFile | createMovieFileDontCreateResFile);
  EXPECT_NE(flat, nullptr) << GetMoviesError();
  if (flat) DisposeMovie(flat);
}

}  // namespace

TEST(Permissions, StayThoseOfTheFilmThatIsReplaced) {
  folder = scratchFolder() / "films";
  fs::create_directory(folder);
  // Set explicitly so that the result does not depend on who runs the test: a new file gets 0666
  // without 022, which is 0644.
  umask(022);
  const std::string longName(50, 'n');
  for (const std::string& name : {std::string("clip.mov"), std::string("clip"), longName + ".mov"}) {
    const fs::path path = folder / name;
    exportOver(path);
    EXPECT_EQ(modeOf(path), 0644u) << "a new film is like any new file";
    fs::remove_all(folder / ".halden");  // its type is as open as it was
    // 0600 and 0640 are narrower than a new file's mode. 0664 is wider than the umask lets a new
    // file be, so it holds only if the mode is set on purpose.
    for (const mode_t mode : {0600u, 0640u, 0664u}) {
      chmod(path.c_str(), mode);
      allowed = mode;
      files = 0;
      // Hung in for the second export alone. The first one makes a new file, for which allowed
      // does not hold.
      beforeFlush = lookAround;
      exportOver(path);
      beforeFlush = nullptr;
      EXPECT_GT(files, 1) << "the new film and the old one";
      EXPECT_EQ(modeOf(path), mode) << name;
    }
    fs::remove_all(folder / ".halden");
    fs::remove(path);
  }
}

// Then the mode says of the group only what none of those may exceed.
TEST(Permissions, OfSingleUsersStayToo) {
  using namespace std::literals;
  // As Linux keeps them: the owner and the user 1 may read and write, and nobody else.
  const std::string all = "\xFF\xFF\xFF\xFF", rights = "\2\0\0\0\1\0\6\0"s + all +
                                                       "\2\0\6\0\1\0\0\0\4\0\0\0"s + all + "\x10\0\6\0"s +
                                                       all + "\x20\0\0\0"s + all;
  // The first name is the list of a file itself, the second the list that new files inherit from
  // their folder.
  constexpr const char *ofFile = "system.posix_acl_access", *ofNewFiles = "system.posix_acl_default";
  folder = scratchFolder() / "shared";
  fs::create_directory(folder);
  const fs::path open = folder / "open.mov", limited = folder / "limited.mov";
  // Both films are there before any list is. Then one gets a list of its own, and the folder one
  // that new files would inherit.
  exportOver(open);
  exportOver(limited);
  if (setxattr(limited.c_str(), ofFile, rights.data(), rights.size(), 0) != 0 ||
      setxattr(folder.c_str(), ofNewFiles, rights.data(), rights.size(), 0) != 0)
    GTEST_SKIP() << "this disk has no such rights";
  exportOver(open);
  exportOver(limited);
  std::string found(100, 0);
  found.resize(static_cast<std::size_t>(getxattr(limited.c_str(), ofFile, found.data(), found.size())));
  EXPECT_EQ(found, rights);
  // A film without a list must not get the folder's just because its replacement was made as a new
  // file there.
  EXPECT_LT(getxattr(open.c_str(), ofFile, nullptr, 0), 0);
}

// Such as the tags and comments that file managers keep.
TEST(Permissions, LeaveAFilmItsNotes) {
  folder = scratchFolder() / "noted";
  fs::create_directory(folder);
  for (const std::string& name : {std::string("clip.mov"), std::string(50, 'n') + ".mov"}) {
    const fs::path path = folder / name;
    exportOver(path);
    if (setxattr(path.c_str(), "user.tags", "holiday", 7, 0) != 0) GTEST_SKIP() << "this disk has no notes";
    // Seven bytes are read into eight zeros, so the text is ended by the last one.
    const auto hasNote = [&] {
      char found[8] = {};
      return getxattr(path.c_str(), "user.tags", found, 7) == 7 && found == std::string("holiday");
    };
    exportOver(path);
    EXPECT_TRUE(hasNote()) << name;
    FSSpec file;
    NativePathNameToFSSpec(path.c_str(), &file);
    // The other way to replace a file's contents has to keep the note as well.
    EXPECT_EQ(FSReplaceData(&file, "film", 4, false), noErr);
    EXPECT_TRUE(hasNote()) << name;
  }
}

// His folder lets him replace any file in it.
TEST(Permissions, ProtectAFilmAlsoFromItsOwner) {
  if (!ActingAs::isPossible()) GTEST_SKIP();
  const Library library;
  constexpr uid_t owner = 4711;
  folder = scratchFolder() / "own";
  const fs::path path = folder / "clip.mov";
  fs::create_directory(folder);
  std::ofstream(path) << "a film";
  // Either call gives -1 when it fails, so the sum is 0 only if both have worked.
  ASSERT_EQ(chown(folder.c_str(), owner, owner) + chown(path.c_str(), owner, owner), 0);
  // Nobody may write the file, but its folder belongs to the user, so the system itself would let
  // him put another file in its place.
  chmod(path.c_str(), 0444);
  // The other user has to get through the scratch folder to reach his own.
  chmod(scratchFolder().c_str(), 0755);
  const fs::path closed = scratchFolder() / "closed", link = folder / "link.mov";
  fs::create_directory(closed);
  std::ofstream(closed / "clip.mov") << "a film";
  // Only the user who runs the test may enter this folder, so the link in the other user's folder
  // leads to a film that he cannot reach.
  fs::permissions(closed, fs::perms::owner_all);
  fs::create_symlink(closed / "clip.mov", link);
  const Film movie("rgb");
  for (const fs::path& place : {path, link}) {
    FSSpec file;
    NativePathNameToFSSpec(place.c_str(), &file);
    // Lasts until the end of the round, so the checks behind the loop are made with the rights of
    // before.
    const ActingAs user(owner, owner);
    constexpr std::uint32_t flags = createMovieFileDeleteCurFile | createMovieFileDontCreateResFile;
    EXPECT_EQ(CreateMovieFile(&file, 'test', 0, flags, nullptr, nullptr), permErr);
    EXPECT_EQ(FlattenMovieData(movie, flattenAddMovieToDataFork, &file, 'test', 0, flags), nullptr);
    EXPECT_EQ(GetMoviesError(), permErr);
  }
  // Still the six bytes of "a film".
  EXPECT_EQ(fs::file_size(path), 6u);
  EXPECT_TRUE(fs::is_symlink(link));
}
