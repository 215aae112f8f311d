/*
 * Tests the preferences file, and the access keys and debug keys that are built on it. A
 * preference is an atom container stored under a type; the helpers wrap a text into such a
 * container and unwrap it again. Many tests change the file behind the library's back and then
 * read or save through it, to see that it notices the change and loses nothing. They often move
 * the file's time into the future, because contents already read are otherwise used again. Debug
 * keys are registered as system-wide access keys and looked up by name.
 */
#include "foundation/preferences.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <thread>
#include <vector>

#include "foundation/access_keys.h"
#include "foundation/atoms.h"
#include "foundation/debug_keys.h"
#include "host/memory.h"
#include "kinemo/errors.h"
#include "kinemo/library.h"
#include "tests/support/failing_disk.h"
#include "tests/support/host_folder.h"
#include "tests/support/saving.h"

namespace fs = std::filesystem;

namespace {

fs::path file() { return scratchFolder() / "config" / "Kinemo Preferences"; }

// A missing atom is not an error here: the size stays 0 and the result is an empty text, which is
// how the tests recognise a preference that is not there. Texts must fit into 64 bytes.
std::string textOf(KMAtomContainer container, KMAtomType type, KMAtomID id = 1) {
  char buffer[64] = {};
  std::int32_t size = 0;
  EXPECT_EQ(KMCopyAtomDataToPtr_priv(container, KMFindChildByID_priv(container, 0, type, id, nullptr), true,
                                     sizeof buffer, buffer, &size),
            noErr);
  return {buffer, static_cast<std::size_t>(size)};
}

// The container gets one atom of the preference's own type with ID 1, which is where textOf looks
// for it.
void store(KMAtomType type, const std::string& text) {
  OwnedContainer container;
  EXPECT_EQ(KMNewAtomContainer_priv(container.out()), noErr);
  EXPECT_EQ(KMInsertChild_priv(container, 0, type, 1, 0, static_cast<std::int32_t>(text.size()), text.data(),
                               nullptr),
            noErr);
  EXPECT_EQ(SetKinemoPreference_priv(type, container), 0);
}

std::string stored(KMAtomType type) {
  OwnedContainer container;
  EXPECT_EQ(GetKinemoPreference_priv(type, container.out()), 0);
  return textOf(container, type);
}

// The type is passed as a Pascal string, whose first byte is the length, so it may have at most
// 255 characters. The key goes into the handle without a closing zero.
void registerKey(const char* type, const char* key, bool systemWide) {
  Str255 name;
  name[0] = static_cast<unsigned char>(std::strlen(type));
  std::memcpy(name + 1, type, name[0]);
  Handle handle = nullptr;
  QRMemPtrToHand(key, &handle, static_cast<Size>(std::strlen(key)));
  const OwnedHandle owned(handle);
  EXPECT_EQ(KMRegisterAccessKey_priv(name, systemWide, handle), 0);
}

}  // namespace

TEST(Preferences, AreKeptInAFileOfTheUsersOwn) {
  store('test', "first");
  store('othr', "stays");
  store('test', "second");
  EXPECT_EQ(stored('test'), "second");
  EXPECT_EQ(stored('othr'), "stays");
  struct stat status {};
  ASSERT_EQ(stat(file().c_str(), &status), 0);
  // Nobody but the owner may read or write the file.
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  // A null container removes the preference, whereas a container without any atom is refused.
  EXPECT_EQ(SetKinemoPreference_priv('test', nullptr), 0);
  EXPECT_EQ(stored('test'), "");
  OwnedContainer empty;
  EXPECT_EQ(KMNewAtomContainer_priv(empty.out()), noErr);
  EXPECT_EQ(SetKinemoPreference_priv('test', empty), paramErr);
  EXPECT_EQ(SetKinemoPreference_priv('lang', empty), paramErr);
}

TEST(Preferences, AnotherProcessMayChangeThem) {
  store('test', "ours");
  const fs::path kept = scratchFolder() / "kept";
  fs::copy_file(file(), kept);
  store('test', "newer");
  // The library has just saved "newer" itself. Putting the old file back in its place must make it
  // read again rather than answer from what it remembers.
  fs::remove(file());
  fs::copy_file(kept, file());
  EXPECT_EQ(stored('test'), "ours");
}

TEST(Preferences, TwoProgramsMaySaveAtOnce) {
  constexpr KMAtomType first = 'aa00', second = 'bb00';
  constexpr int count = 50;
  const auto storeAll = [](KMAtomType type) {
    // Adding up to 49 to the last character, '0' or 0x30, gets no further than 0x61, so nothing
    // carries over and the two programs write 100 different types.
    for (int i = 0; i < count; ++i) store(type + static_cast<KMAtomType>(i), "there");
    return std::string();
  };
  OtherProcess other([&] { return storeAll(first); });
  storeAll(second);
  // Both programs must be done before the check. A save that did not take in what the other one
  // had just written would drop some of its types.
  other.end();
  for (const KMAtomType type : {first, second}) {
    for (int i = 0; i < count; ++i) EXPECT_EQ(stored(type + static_cast<KMAtomType>(i)), "there") << i;
  }
}

TEST(Preferences, AnotherProgramMaySaveWhileTheyAreRead) {
  static const fs::path newer = scratchFolder() / "newer";
  store('othr', "theirs");
  fs::copy_file(file(), newer);
  EXPECT_EQ(SetKinemoPreference_priv('othr', nullptr), 0);
  fs::last_write_time(file(), fs::file_time_type::clock::now() + std::chrono::hours(1));  // to be read anew
  // Runs in the middle of the library's own reading. Once a read has brought in the whole file, it
  // unhooks itself, so as to act a single time, and puts the newer file in place. It captures
  // nothing, which is why the path is static.
  afterRead = [](ssize_t count) {
    if (static_cast<std::uintmax_t>(count) != fs::file_size(file())) return;
    afterRead = nullptr;
    fs::rename(newer, file());
  };
  // This read had already taken in the old contents, so the atom is missing. The save that follows
  // has to notice that the file was replaced since, or it would write the old contents back and
  // lose "theirs".
  EXPECT_EQ(stored('othr'), "");
  store('test', "ours");
  EXPECT_EQ(stored('othr'), "theirs");
}

TEST(Preferences, AFileThatCannotBeReadIsNotLost) {
  store('test', "precious");
  fs::permissions(file(), fs::perms::none);
  // The later time forces a fresh attempt to read, which the permissions then prevent.
  fs::last_write_time(file(), fs::file_time_type::clock::now() + std::chrono::hours(1));
  OwnedContainer container;
  const OSErr error = GetKinemoPreference_priv('test', container.out());
  fs::permissions(file(), fs::perms::owner_read | fs::perms::owner_write);
  // Root may read a file whatever its permissions are, so the error can be expected only of other
  // users.
  if (geteuid() != 0) {
    EXPECT_NE(error, 0);
  }
  // The failed attempt must not be remembered as an empty file, as the next save would then wipe
  // out what is there.
  EXPECT_EQ(stored('test'), "precious");
}

TEST(Preferences, ASaveThatIsCutOffLosesNothing) {
  store('test', "precious");
  const auto contents = [] {
    std::ifstream stream(file(), std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(stream), {});
  };
  const std::string before = contents();
  const pid_t process = fork();
  if (process == 0) {
    const rlimit limit{40, 40};  // the process ends when it writes more than that into a file
    setrlimit(RLIMIT_FSIZE, &limit);
    store('test', std::string(1000, 'x'));
    // Reached only if the save survives the limit. Leaving by _exit keeps the child from running
    // the remaining tests, and the parent then sees an ordinary end instead of a signal.
    _exit(0);
  }
  int status = 0;
  waitpid(process, &status, 0);
  EXPECT_TRUE(WIFSIGNALED(status));
  EXPECT_EQ(contents(), before);
}

TEST(Preferences, StrangeFilesCountAsEmpty) {
  for (const std::string& bytes : {std::string(), std::string(15, 'x'), std::string(100, 'x')}) {
    std::ofstream(file(), std::ios::binary) << bytes;
    // The times lie 1, 16 and 101 hours ahead, so each file looks different from the one read
    // before it.
    fs::last_write_time(file(), fs::file_time_type::clock::now() + std::chrono::hours(bytes.size() + 1));
    EXPECT_EQ(stored('test'), "");
  }
  store('test', "new");
  // 12 bytes come before the root atom and its header takes 20; the new atom adds another header
  // of 20 and the 3 bytes of "new". Nothing of the strange bytes is kept.
  EXPECT_EQ(fs::file_size(file()), 32u + 23);
}

// A disk or another program has spoilt some bytes: what can be read stays, and all can be changed again.
TEST(Preferences, CanBeWrittenAroundADamagedAtom) {
  store('frst', "whole");
  store('test', "damaged");
  store('last', "whole");
  std::string sound(fs::file_size(file()), 0);
  std::ifstream(file(), std::ios::binary).read(sound.data(), static_cast<std::streamsize>(sound.size()));
  // Places in the file: the root atom begins at 12, the first atom at 32 and, after its header and
  // the 5 bytes of "whole", the second at 57.
  constexpr std::size_t root = 12, header = 20, first = root + header, second = first + header + 5;
  const struct {
    const char* what;
    std::size_t place;
    char value;
  } damages[] = {{"children of the file", root + 14, '\x80'},
                 {"most children of the file", root + 15, 1},
                 {"size of the first", first, '\x10'},
                 {"children of the first", first + 15, 7},
                 {"children of the second", second + 14, '\xFF'},
                 {"size of the second", second + 3, 21}};
  int hours = 0;
  for (const auto& damage : damages) {
    std::string bytes = sound;
    bytes[damage.place] = damage.value;
    std::ofstream(file(), std::ios::binary) << bytes;
    // The stores of the round before have rewritten the file, so every round needs a time of its
    // own to have the damaged bytes read.
    fs::last_write_time(file(), fs::file_time_type::clock::now() + std::chrono::hours(++hours));
    // Only damage from place 57 onwards lies behind the first atom and must leave it readable. For
    // damage to the root or to the first atom itself nothing is promised about the old text.
    if (damage.place >= second) {
      EXPECT_EQ(stored('frst'), "whole") << damage.what;
    }
    // The type 'more' was not in the file, so adding is tried as well as replacing.
    for (const KMAtomType type : {'frst', 'test', 'last', 'more'}) {
      store(type, "new");
      EXPECT_EQ(stored(type), "new") << damage.what;
    }
  }
}

// A guest, or a program that may only read: it plays all the same.
TEST(Preferences, AreEmptyWhereNothingCanBeWritten) {
  const fs::path folder = file().parent_path();
  fs::remove_all(folder);
  // An ordinary file where the folder should be stops even root, whom permissions would not.
  std::ofstream(folder) << "a file, in which there can be no other one";
  EXPECT_EQ(stored('test'), "");
  OwnedContainer container;
  EXPECT_EQ(KMNewAtomContainer_priv(container.out()), noErr);
  EXPECT_EQ(KMInsertChild_priv(container, 0, 'test', 1, 0, 1, "x", nullptr), noErr);
  EXPECT_NE(SetKinemoPreference_priv('test', container), 0);
}

TEST(Preferences, GetsNest) {
  KMAtomContainer first = nullptr, second = nullptr;
  ASSERT_EQ(GetKinemoPreferencesForReading_priv(&first), 0);
  // The same thread may ask for writing while it still holds the preferences for reading, and gets
  // the same container. Each get needs its own release, and a container that was not handed out is
  // refused.
  ASSERT_EQ(GetKinemoPreferencesForWriting_priv(&second), 0);
  EXPECT_EQ(first, second);
  OwnedContainer stranger;
  EXPECT_EQ(KMNewAtomContainer_priv(stranger.out()), noErr);
  EXPECT_EQ(ReleaseKinemoPreferencesForReading_priv(stranger), paramErr);
  EXPECT_EQ(ReleaseKinemoPreferencesForWriting_priv(second, false), 0);
  EXPECT_EQ(ReleaseKinemoPreferencesForReading_priv(first), 0);
  EXPECT_EQ(ReleaseKinemoPreferencesForReading_priv(first), paramErr) << "once too often";
}

TEST(Preferences, LanguagesComeFromTheUser) {
  setenv("LANGUAGE", "fr:xx:de", 1);
  OwnedContainer all, first;
  ASSERT_EQ(GetKinemoPreference_priv('lngl', all.out()), 0);
  const KMAtom list = KMFindChildByID_priv(all, 0, 'lngl', 1, nullptr);
  // "xx" is no known language and is left out, so two of the three remain.
  EXPECT_EQ(KMCountChildrenOfType_priv(all, list, 'lnge'), 2);
  ASSERT_EQ(GetKinemoPreference_priv('lang', first.out()), 0);
  // The first language is a code of two bytes with the high byte first, here 1 for French. The
  // length is given because the text begins with a zero byte.
  EXPECT_EQ(textOf(first, 'lang'), std::string("\0\1", 2));
}

TEST(AccessKeys, OfTheProgramComeBeforeThoseOfTheUser) {
  EnterMovies();
  registerKey("movies", "user", true);
  registerKey("movies", "program", false);
  // Capitals in the type make no difference, and the same key of the same program counts once, so
  // "movies" ends up with two keys.
  registerKey("Movies", "program", false);
  registerKey("films", "secret", false);
  registerKey("films", "SECRET", false);
  OwnedContainer both;
  ASSERT_EQ(KMGetAccessKeys_priv(reinterpret_cast<const unsigned char*>("\5films"), 0, both.out()), 0);
  EXPECT_EQ(KMCountChildrenOfType_priv(both, 0, 'acky'), 2) << "capitals count";
  OwnedContainer keys;
  ASSERT_EQ(KMGetAccessKeys_priv(reinterpret_cast<const unsigned char*>("\6movies"), 0, keys.out()), 0);
  EXPECT_EQ(KMCountChildrenOfType_priv(keys, 0, 'acky'), 2);
  // The user's key was registered first, yet the program's comes before it.
  EXPECT_EQ(textOf(keys, 'acky', 1), "program");
  EXPECT_EQ(textOf(keys, 'acky', 2), "user");

  Handle key = nullptr;
  QRMemPtrToHand("user", &key, 4);
  EXPECT_EQ(KMUnregisterAccessKey_priv(reinterpret_cast<const unsigned char*>("\6movies"), 1, key), 0);
  QRMemDisposeHandle(key);
  OwnedContainer stored;
  EXPECT_EQ(GetKinemoPreference_priv('akey', stored.out()), noErr);
  // The system-wide key was kept in the preferences, so unregistering must take it out there too.
  EXPECT_EQ(KMCountChildrenOfType_priv(stored, KMFindChildByID_priv(stored, 0, 'akey', 1, nullptr), 0), 0);
  ExitMovies();
  EXPECT_EQ(KMGetAccessKeys_priv(reinterpret_cast<const unsigned char*>("\6movies"), 0, keys.out()),
            noMoviesOnThread);
}

TEST(AccessKeyThreads, RegisterTogether) {
  EnterMovies();
  constexpr int threadCount = 4, keyCount = 50;
  std::vector<std::thread> threads;
  for (int t = 0; t < threadCount; ++t) {
    // The number t is captured by value, as the loop changes it while the threads run. Each thread
    // registers 50 keys of its own, from t * 50 on, so 200 different ones must arrive.
    threads.emplace_back([t] {
      for (int k = 0; k < keyCount; ++k)
        registerKey("movies", std::to_string(t * keyCount + k).c_str(), false);
    });
  }
  for (std::thread& thread : threads) thread.join();
  OwnedContainer keys;
  ASSERT_EQ(KMGetAccessKeys_priv(reinterpret_cast<const unsigned char*>("\6movies"), 0, keys.out()), 0);
  EXPECT_EQ(KMCountChildrenOfType_priv(keys, 0, 'acky'), threadCount * keyCount);
}

TEST(DebugKeys, AreOffUntilUnlocked) {
  EnterMovies();
  registerKey("Speed", "12", true);
  std::int32_t value = 0;
  EXPECT_FALSE(KMDebugKeysGetInteger_priv("Speed", &value, 5, nullptr, usualDebugKeyMode));
  // The key holds 12, but while keys are locked the caller gets the default.
  EXPECT_EQ(value, 5);
}

TEST(DebugKeys, StandForTheirText) {
  // The variable stays set for the rest of the process, so a test that relies on its absence has
  // to run earlier.
  setenv("KinemoSafety", "KEY", 1);
  EnterMovies();
  registerKey("Flag", "tr", true);
  registerKey("Mode", "disabled", true);
  registerKey("Number", "123", true);
  registerKey("Odd", "12x", true);
  registerKey("Name", "0123456789", true);
  constexpr std::uint32_t fromFile = 8;
  // A table gives texts a meaning of their own and ends with a null name. Without it "disabled"
  // means false; with it the same text stands for 1 and so for true.
  constexpr DebugKeyLookup table[] = {{"disabled", 1}, {nullptr, 0}};
  bool flag = false;
  // The name is found without regard to capitals, and the beginning "tr" is enough for true.
  EXPECT_TRUE(KMDebugKeysGetBoolean_priv("flag", &flag, false, nullptr, fromFile));
  EXPECT_TRUE(flag);
  EXPECT_TRUE(KMDebugKeysGetBoolean_priv("Mode", &flag, true, nullptr, fromFile));
  EXPECT_FALSE(flag);
  EXPECT_TRUE(KMDebugKeysGetBoolean_priv("Mode", &flag, false, table, fromFile));
  EXPECT_TRUE(flag);
  EXPECT_FALSE(KMDebugKeysGetBoolean_priv("Mode", &flag, false, table, 10));
  EXPECT_FALSE(flag);
  std::int32_t number = 0;
  EXPECT_TRUE(KMDebugKeysGetInteger_priv("Number", &number, 5, nullptr, fromFile));
  EXPECT_EQ(number, 123);
  // The answer says whether the key exists, not whether its text is a number: "12x" is found, but
  // the default replaces the 123 of the call before.
  EXPECT_TRUE(KMDebugKeysGetInteger_priv("Odd", &number, 5, nullptr, fromFile));
  EXPECT_EQ(number, 5);
  registerKey("Huge", "99999999999", true);
  EXPECT_TRUE(KMDebugKeysGetInteger_priv("Huge", &number, 5, nullptr, fromFile));
  // A number beyond 32 bits is held at the greatest value.
  EXPECT_EQ(number, INT32_MAX);
  char name[11] = {};
  // Ten characters and the closing zero need 11 bytes. With less room the default is given instead
  // of a shortened text.
  EXPECT_FALSE(KMDebugKeysGetString_priv("Name", 10, name, "none", nullptr, fromFile));
  EXPECT_STREQ(name, "none");
  EXPECT_TRUE(KMDebugKeysGetString_priv("Name", 11, name, "none", nullptr, fromFile));
  EXPECT_STREQ(name, "0123456789");
}
