#include "host/mirel/url.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "host/files.h"
#include "tests/host/mirel/support.h"
#include "tests/support/host_folder.h"

namespace {

Owned<MRURLRef> url(const std::string& utf8, MRURLRef base = nullptr) {
  return Owned(MRURLCreateWithString(nullptr, str(utf8.c_str()), base));
}

std::string text(MRURLRef url) { return text(MRURLGetString(url)); }
std::string textOf(MRURLRef url) { return text(Owned(url)); }
using ::text;
using ::textOf;

TEST(Url, RefusesWhatMayNotStandInOne) {
  for (const char* bad : {"", "http://h/a b", "http://h/a\tb", "a\x7F", "\"a\"", "a<b", "a>b", "a\\b", "a^b",
                          "{a", "a|b", "a}", "a`b", "100%", "a%2", "a%2gb"}) {
    EXPECT_FALSE(url(bad).get()) << bad;
  }
  for (const char* good :
       {"http://h/a%20b", "clip.mov", "file:///Users/\xC3\xA9.mov", "rtsp://[::1]:554/a"}) {
    EXPECT_EQ(text(url(good)), good);
  }
  const Owned<MRURLRef> latin(
      MRURLCreateWithBytes(nullptr, "http://h/\xE9", 10, encodingWindowsLatin1, nullptr));
  EXPECT_EQ(text(latin), "http://h/\xC3\xA9");
}

TEST(Url, IsTakenApart) {
  struct Case {
    const char *url, *scheme, *host, *lastName, *folder;
  };
  const Case cases[] = {
      {"http://h/a/b.mov", "http", "h", "b.mov", "http://h/a/"},
      {"HTTP://me:secret@Host.example:80/a/?q=a/b#f", "HTTP", "Host.example", "a",
       "HTTP://me:secret@Host.example:80/"},
      {"rtsp://[::1]:554/a%20b", "rtsp", "[::1]", "a b", "rtsp://[::1]:554/"},
      {"http://h/", "http", "h", "", "http://h/"},
      {"http://h", "http", "h", "", "http://h/"},
      {"http://h/a%2Fb/caf%C3%A9", "http", "h", "caf\xC3\xA9", "http://h/a%2Fb/"},
      {"http://h/caf%E9", "http", "h", "caf%E9", "http://h/"},
      {"file:///a/12%3A30.mov", "file", "NULL", "12/30.mov", "file:///a/"},
      {"data:video/mp4;base64,AAAA", "data", "NULL", "NULL", "NULL"},
      {"a/b.mov", "NULL", "NULL", "b.mov", "a/"},
      {"b.mov", "NULL", "NULL", "b.mov", "./"},
  };
  for (const Case& c : cases) {
    const Owned<MRURLRef> whole = url(c.url);
    EXPECT_EQ(textOf(MRURLCopyScheme(whole)), c.scheme) << c.url;
    EXPECT_EQ(textOf(MRURLCopyHostName(whole)), c.host) << c.url;
    EXPECT_EQ(textOf(MRURLCopyLastPathComponent(whole)), c.lastName) << c.url;
    EXPECT_EQ(textOf(MRURLCreateCopyDeletingLastPathComponent(nullptr, whole)), c.folder) << c.url;
  }
}

TEST(Url, IsReadAgainstItsBase) {
  const Owned<MRURLRef> base = url("http://h/a/b/c.mov?q#f");
  const std::pair<const char*, const char*> cases[] = {
      {"d.mov", "http://h/a/b/d.mov"},
      {"./d/e", "http://h/a/b/d/e"},
      {"../d", "http://h/a/d"},
      {"../../../../d", "http://h/d"},
      {"..", "http://h/a/"},
      {"/d", "http://h/d"},
      {"//other/d", "http://other/d"},
      {"?r", "http://h/a/b/c.mov?r"},
      {"#g", "http://h/a/b/c.mov?q#g"},
      {"", "http://h/a/b/c.mov?q"},
      {"rtsp://r/x/../y", "rtsp://r/x/../y"},
  };
  for (const auto& [relative, absolute] : cases) {
    const Owned<MRURLRef> whole = url(relative, base);
    EXPECT_EQ(text(whole), relative);
    EXPECT_EQ(textOf(MRURLCopyAbsoluteURL(whole)), absolute);
  }
  // A text without a scheme has its base's, through every base.
  const Owned<MRURLRef> folder = url("file:///Movies/"), inner = url("old/", folder),
                        clip = url("clip.mov", inner);
  EXPECT_EQ(textOf(MRURLCopyScheme(clip)), "file");
  EXPECT_EQ(textOf(MRURLCopyFileSystemPath(clip, kMRURLPOSIXPathStyle)), "/Movies/old/clip.mov");
  EXPECT_EQ(textOf(MRURLCopyAbsoluteURL(url("a", url("http://h")))), "http://h/a");
}

TEST(Url, TakesANameAsAWhole) {
  struct Case {
    const char *folder, *name;
    bool isFolder;
    const char* expected;
  };
  const Case cases[] = {
      {"http://h/a", "b c.mov", false, "http://h/a/b%20c.mov"},
      {"http://h/a/", "100%?#.mov", false, "http://h/a/100%25%3F%23.mov"},
      {"http://h", "b", true, "http://h/b/"},
      {"http://h/a/?q", "b/c", false, "http://h/a/b%2Fc"},
      {"file:///a/", "12/30 \xC3\xA9", false, "file:///a/12%3A30%20%C3%A9"},
      {"data:x", "b", false, "NULL"},
  };
  for (const Case& c : cases) {
    const Owned<MRURLRef> whole(
        MRURLCreateCopyAppendingPathComponent(nullptr, url(c.folder), str(c.name), c.isFolder));
    EXPECT_EQ(text(whole), c.expected);
    if (whole) {
      EXPECT_EQ(textOf(MRURLCopyLastPathComponent(whole)), c.name);
    }
  }
}

TEST(Url, StandsForPathsInAllStyles) {
  struct Case {
    const char *path, *url;
    int style;
    bool isFolder;
  };
  const Case cases[] = {
      {"/a b/c#1.mov", "file:///a%20b/c%231.mov", kMRURLPOSIXPathStyle, false},
      {"/a", "file:///a/", kMRURLPOSIXPathStyle, true},
      {"/", "file:///", kMRURLPOSIXPathStyle, true},
      {"Halden:a:b/c", "file:///a/b%3Ac", kMRURLColonPathStyle, false},
      {"Disk:a", "file:///Volumes/Disk/a/", kMRURLColonPathStyle, true},
      {"Halden:", "file:///", kMRURLColonPathStyle, true},
      {"C:\\a b\\c", "file:///C%3A/a%20b/c", kMRURLWindowsPathStyle, false},
      {"\\a\\b", "file:///a/b", kMRURLWindowsPathStyle, false},
  };
  for (const Case& c : cases) {
    const Owned<MRURLRef> made(MRURLCreateWithFileSystemPath(nullptr, str(c.path), c.style, c.isFolder));
    EXPECT_EQ(text(made), c.url);
    EXPECT_EQ(textOf(MRURLCopyFileSystemPath(url(c.url), c.style)), c.path);
  }
  EXPECT_EQ(textOf(MRURLCopyFileSystemPath(url("http://h/a%20b/"), kMRURLPOSIXPathStyle)), "/a b");
  EXPECT_EQ(textOf(MRURLCopyFileSystemPath(url("file:///a%00b"), kMRURLPOSIXPathStyle)), "NULL");
  EXPECT_EQ(textOf(MRURLCopyFileSystemPath(url("file:///a"), 3)), "NULL");
  EXPECT_FALSE(MRURLCreateWithFileSystemPath(nullptr, str("/a"), 3, false));
  const std::string here = std::filesystem::current_path();
  const Owned<MRURLRef> relative(MRURLCreateWithFileSystemPath(nullptr, str("x.mov"), 0, false));
  EXPECT_EQ(textOf(MRURLCopyFileSystemPath(relative, 0)), here + "/x.mov");
}

TEST(Url, TakesPathsFromABase) {
  const Owned<MRURLRef> base = url("http://h/dir/");
  struct Case {
    const char* path;
    int style;
    const char* absolute;
  };
  const Case cases[] = {
      {"a:b.mov", kMRURLPOSIXPathStyle, "http://h/dir/a%3Ab.mov"},
      {"../x", kMRURLPOSIXPathStyle, "http://h/x"},
      {"//evil/x", kMRURLPOSIXPathStyle, "http://h/evil/x"},
      {"c:d.mov", kMRURLColonPathStyle, "http://h/dir/c/d.mov"},
      {"::c", kMRURLColonPathStyle, "http://h/c"},
      {"c\\d", kMRURLWindowsPathStyle, "http://h/dir/c/d"},
  };
  for (const Case& c : cases) {
    const Owned<MRURLRef> made(
        MRURLCreateWithFileSystemPathRelativeToBase(nullptr, str(c.path), c.style, false, base));
    EXPECT_EQ(textOf(MRURLCopyAbsoluteURL(made)), c.absolute);
  }
}

TEST(Url, LeadsToFilesAndBack) {
  const std::filesystem::path folder = scratchFolder() / "tmp" / "a b";
  std::filesystem::create_directories(folder);
  const std::string oddName = "caf\xE9%.mov";  // no UTF-8
  std::ofstream(folder / oddName) << "x";
  const std::string folderUrl = "file://" + (scratchFolder() / "tmp").string() + "/a%20b/";
  FSRef item;
  for (const std::string& each : {folderUrl, folderUrl + "caf%E9%25.mov"}) {
    ASSERT_TRUE(MRURLGetFSRef(url(each), &item)) << each;
    EXPECT_EQ(textOf(MRURLCreateFromFSRef(nullptr, &item)), each);
  }
  EXPECT_FALSE(MRURLGetFSRef(url(folderUrl + "missing"), &item));
  EXPECT_FALSE(MRURLGetFSRef(url("http://h/"), &item));
}

}  // namespace
