/*
 * Fetches texts and packages from a small server and checks what comes of them, from the query
 * that is sent to the file that is left over. A fetch is started with make(), driven to its end by
 * finish() and then asked for its data; a checksum has to be set between the first two. Texts are
 * handed out as data, while packages are reached through their file. The temporary files are
 * counted to see who still owns one. Which servers may be asked at all is checked without any
 * fetching.
 */
#include "update/installing/install_package.h"

#include <gtest/gtest.h>

#include <optional>

#include "host/clock.h"
#include "host/handle_contents.h"
#include "host/system.h"
#include "host/testing/clock.h"
#include "kinemo/error_numbers.h"
#include "kinemo/library.h"
#include "tests/support/host_folder.h"
#include "tests/support/patience.h"
#include "tests/support/server.h"
#include "tests/update/vendor.h"
#include "update/preference_atoms.h"
#include "update/texts.h"

namespace {

// Keeps the library open for as long as a test runs, with a server that stands in for the vendor's
// own.
class InstallPackage : public testing::Test {
 protected:
  InstallPackage() {
    writeVendorResources(server.url("/updates"));
    EnterMovies();
    setNetworkStatus(1);
  }
  ~InstallPackage() override { ExitMovies(); }

  // What the query to the server is, behind the path.
  std::string queryFor(OSType kind, std::string_view data) {
    OwnedHandle text, url;
    EXPECT_EQ(makeTextHandle(data, text.out()), noErr);
    EXPECT_EQ(KMInstallGetURL(kind, text, url.out()), noErr);
    const std::string all(bytesIn(url));
    // Without a question mark find() gives npos, and adding 1 makes that 0: the whole address is
    // then returned and the comparison fails visibly.
    return all.substr(all.find('?') + 1);
  }

  OSErr make(const std::string& path, OwnedPackage* package) {
    OwnedHandle url;
    EXPECT_EQ(makeTextHandle(server.url(path), url.out()), noErr);
    return KMInstallNewPackage('url ', url, 0, package->out());
  }
  // Works on the package until it is done or has failed for good. dataStillArriving is no failure
  // but a reason to go on; if it is what comes back, the fetch has not ended.
  OSErr finish(KMInstallPackage* package) {
    OSErr error = dataStillArriving;
    comesTrue([&] {
      bool isDone = false;
      error = KMInstallPackageLoadDone(package, &isDone);
      if (isDone || (error != noErr && error != dataStillArriving)) return true;
      // With a stopped clock no time passes by itself, so the pause before another attempt would
      // never end. The clock is moved on only while the server is left alone.
      if (KMInstallTask(package) == noErr && clock && server.isLeftAlone())
        clock->advance(0.5);  // it waits before it asks again
      return false;
    });
    return error;
  }
  static int temporaryFiles() {
    int count = 0;
    // Files with the ending .pkg count, except those directly in a folder named .halden.
    for (const auto& each : std::filesystem::recursive_directory_iterator(scratchFolder() / "tmp"))
      count += each.path().extension() == ".pkg" && each.path().parent_path().filename() != ".halden";
    return count;
  }

  Server server;
  std::optional<StoppedClock> clock;
};

}  // namespace

TEST_F(InstallPackage, AsksTheServerInItsWay) {
  SetGestaltValue('kmim', 0x07018000);
  SetGestaltValue('sysv', 0x1040);
  // The numbers are written with eight hexadecimal digits, so 0x1040 becomes 00001040.
  const std::string common = "os=haldenos&kmvers=07018000&lang=en&osvers=00001040";
  EXPECT_EQ(queryFor('url ', server.url("/a")), common);
  EXPECT_EQ(queryFor('list', "full"), common + "&list=full");
  // News are passed on as they are, and the & in them starts a further parameter.
  EXPECT_EQ(queryFor('news', "a&b=1"), common + "&news=a&b=1");
  // The first four letters, "code", become the type and the rest is the text to search for. A
  // space is escaped and a slash is not.
  EXPECT_EQ(queryFor('srch', "codeA b/C"), common + "&styp=code&sstr=A%20b/C");
  // Eight of the fifteen bytes are sent, up to and including \xFF, and the digits are dropped. The
  // literal is in two pieces because the digits would otherwise be read as part of the escape.
  EXPECT_EQ(queryFor('thng',
                     "imdc a-\xFF"
                     "1234567"),
            common + "&thng=imdc%20a-%ff");

  PreferenceAtoms once('inio'), always('inix');
  EXPECT_EQ(KMInsertChild_priv(once.container(), rootAtom, 'inio', 1, 0, 2, "1+", nullptr), noErr);
  EXPECT_EQ(KMInsertChild_priv(always.container(), rootAtom, 'inix', 1, 0, 1, "x", nullptr), noErr);
  EXPECT_EQ(once.store(), noErr);
  EXPECT_EQ(always.store(), noErr);
  // Both preferences go into the first query, but 'inio' is used up by it, so the same question
  // asked again carries 'inix' alone.
  EXPECT_EQ(queryFor('list', "l"), common + "&inix=x&inio=1%2b&list=l");
  EXPECT_EQ(queryFor('list', "l"), common + "&inix=x&list=l");
}

TEST(UpdateServer, IsReachedSafely) {
  // Plain http passes only for this computer itself, with or without a port.
  for (const char* url :
       {"https://updates.example/query", "http://127.0.0.1:80/", "http://localhost", "http://[::1]:5/x"})
    EXPECT_TRUE(isSafeServer(url)) << url;
  // These have the local name in the wrong place: as the beginning of a longer host name, as the
  // user name before the @, or in the path.
  for (const char* url :
       {"", "https://", "http://updates.example/", "http://localhost.example/", "http://127.0.0.1@example/",
        "http://example/127.0.0.1", "ftp://localhost/", "file:///etc"})
    EXPECT_FALSE(isSafeServer(url)) << url;
}

TEST_F(InstallPackage, ATextIsWhole) {
  const std::string text(100000, 'k');
  // Neither the capitals in the type nor the charset behind it may keep this from being taken for
  // a text.
  server.answer("/list", {text, "Text/XML; charset=utf-8"});
  OwnedPackage package;
  OwnedHandle data;
  std::int64_t size = 0;
  ASSERT_EQ(make("/list", &package), noErr);
  EXPECT_EQ(KMInstallGetPackageData(package, data.out()), dataStillArriving);
  EXPECT_EQ(KMInstallGetPackageSize(package, &size), dataStillArriving);
  EXPECT_EQ(finish(package), noErr);
  EXPECT_NE(KMInstallGetConnectionStartTime(package), 0u);
  ASSERT_EQ(KMInstallGetPackageData(package, data.out()), noErr);
  EXPECT_EQ(bytesIn(data), text);
  // The file belongs to the package and disappears with it.
  EXPECT_EQ(temporaryFiles(), 1);
  package.reset();
  EXPECT_EQ(temporaryFiles(), 0);

  // One byte more than 16 MiB, 16777217 in all, is too much for a text.
  server.answer("/long", {std::string((16 << 20) + 1, 'k'), "text/plain"});
  ASSERT_EQ(make("/long", &package), noErr);
  EXPECT_EQ(finish(package), memFullErr);
  // No length is announced here, so the limit has to take effect while the bytes come in.
  server.answer("/updates", {std::string(17 << 20, 'k'), "text/plain", 200, "", {}, noLength});
  OwnedHandle name;
  EXPECT_EQ(makeTextHandle("full", name.out()), noErr);
  ASSERT_EQ(KMInstallNewPackage('list', name, 0, package.out()), noErr);
  EXPECT_EQ(finish(package), memFullErr) << "a text without an end";
  server.answer("/empty", {"", "text/plain"});
  ASSERT_EQ(make("/empty", &package), noErr);
  EXPECT_EQ(finish(package), noErr);
}

TEST_F(InstallPackage, APackageNeedsItsChecksum) {
  const std::string file = signedPackage(atom('data', std::string(25000, 'd')));
  // The address ends in .PKG, and this outweighs the type, which speaks of a text.
  server.answer("/a.PKG", {file, "text/plain"});
  server.answer("/get", {file, "application/octet-stream"});
  // The last checksum is one character too long. It is treated like a missing one, not like one
  // that differs.
  const struct {
    std::string checksum;
    OSErr error;
  } cases[] = {{checksumOf(file), noErr},
               {"", noExpectedChecksum},
               {checksumOf(file + "x"), checksumDiffers},
               {checksumOf(file) + "0", noExpectedChecksum}};
  for (const auto& each : cases) {
    OwnedPackage package;
    OwnedHandle data;
    ASSERT_EQ(make("/a.PKG", &package), noErr);
    KMInstallSetExpectedCheckSum(package, each.checksum);
    EXPECT_EQ(finish(package), each.error) << each.checksum;
    if (each.error != noErr) continue;
    // A package is not handed out as data; its contents are reached through the file.
    EXPECT_EQ(KMInstallGetPackageData(package, data.out()), paramErr);
    char path[1024];
    FSSpecToNativePathName(&package->file, path, sizeof path);
    EXPECT_EQ(contentsOf(path), file);
    package->keepsFile = true;
  }
  // The one file left is that of the good package, which was told to keep it. The three failures
  // have left nothing behind.
  EXPECT_EQ(temporaryFiles(), 1);

  // Neither its address nor its type says what it is.
  OwnedPackage package;
  ASSERT_EQ(make("/get?id=7", &package), noErr);
  // Here the expected checksum has to be enough to treat the answer as a package.
  KMInstallSetExpectedCheckSum(package, checksumOf(file));
  EXPECT_EQ(finish(package), noErr);
}

TEST_F(InstallPackage, FailsWithTheServerAndCanTryAgain) {
  // The clock stands still from here on, and finish() moves it on through the waits between
  // attempts.
  clock.emplace();
  const std::string text(50000, 'k');
  const struct {
    const char* what;
    Page page;
  } cases[] = {
      {"an error", {text, "text/plain", 500}},
      {"no such page", {text, "text/plain", 404}},
      {"a type that nobody knows", {text, "video/x-unknown"}},
      {"a connection that breaks at once", {text, "text/plain", 200, "", {cutConnection()}}},
      {"... and in the middle", {text, "text/plain", 200, "", {sendBytes(30000), cutConnection()}}},
      {"a redirection in a circle", {"", "", 302, "Location: /page\r\n"}},
  };
  for (const auto& each : cases) {
    server.answer("/page", each.page);
    OwnedPackage package;
    OwnedHandle data;
    ASSERT_EQ(make("/page", &package), noErr);
    const OSErr error = finish(package);
    EXPECT_TRUE(error != noErr && error != dataStillArriving) << each.what << " " << error;
    // Asking for the data repeats the error of the fetch, except for the unknown type, which is
    // the one that begins with "v" and gives paramErr.
    EXPECT_EQ(KMInstallGetPackageData(package, data.out()), each.page.type[0] == 'v' ? paramErr : error)
        << each.what;

    server.answer("/page", {text, "text/plain"});
    clock->advance(10);  // the user reads what has happened
    // The same package is used again. After the break at 30000 bytes the text must still have
    // exactly 50000, so nothing of the first attempt may be left in front of the second.
    EXPECT_EQ(KMInstallRetry(package), noErr);
    EXPECT_EQ(finish(package), noErr) << each.what;
    ASSERT_EQ(KMInstallGetPackageData(package, data.out()), noErr) << each.what;
    EXPECT_EQ(bytesIn(data), text) << each.what;
  }
}
