/*
 * Checks how bundles are found, described and searched for files and functions. The tests write
 * small framework folders below the scratch folder, each with an Info text of key and value lines,
 * and then open them by path or by identifier. A folder's contents must be in place before the
 * bundle is opened. The last test replaces the program that the main bundle stands for.
 */
#include "host/mirel/bundle.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "host/mirel/bundles/bundle_files.h"
#include "tests/host/mirel/support.h"
#include "tests/support/host_folder.h"

namespace fs = std::filesystem;

namespace {

fs::path frameworks() { return scratchFolder() / "halden/System/Library/Frameworks"; }

// A framework of this name with these lines in its Info.
fs::path writeBundle(const std::string& name, const std::string& info) {
  const fs::path folder = frameworks() / (name + ".framework");
  fs::create_directories(folder);
  // The temporary stream closes at the end of the statement, so the text is complete before a
  // bundle is opened. An existing Info is overwritten, which lets one folder serve several cases.
  std::ofstream(folder / "Info") << info;
  return folder;
}

Owned<MRBundleRef> openBundle(const std::string& path) {
  const Owned<MRURLRef> url(MRURLCreateWithFileSystemPath(nullptr, str(path.c_str()), 0, false));
  return Owned(MRBundleCreate(nullptr, url));
}

// Takes over the reference that the copying calls return, so callers can pass their result
// straight in.
std::string lastName(MRURLRef url) { return url ? textOf(MRURLCopyLastPathComponent(Owned(url))) : "NULL"; }

TEST(Bundle, IsFoundByItsIdentifier) {
  writeBundle("Other", "identifier = velmar.other\n");
  const fs::path folder =
      writeBundle("Test",
                  "identifier=velmar.test\r\n no pair \n type = FMWK\ncreator = \xC2\xA9yz!\n\n"
                  "note = a = b\n");
  const MRBundleRef bundle = MRBundleFind(str("velmar.test"));
  ASSERT_TRUE(bundle);
  EXPECT_EQ(MRBundleFind(str("velmar.test")), bundle);
  EXPECT_FALSE(MRBundleFind(str("velmar")));
  const MRDictionaryRef info = MRBundleGetInfoDictionary(bundle);
  // Four pairs remain: the line without an equals sign is skipped, and note is split only at its
  // first one.
  EXPECT_EQ(MRDictionaryGetCount(info), 4);
  EXPECT_EQ(text(static_cast<MRStringRef>(MRDictionaryGetValue(info, str("note")))), "a = b");
  OSType type, creator;
  MRBundleGetPackageInfo(bundle, &type, &creator);
  EXPECT_EQ(type, OSType{'FMWK'});
  // The two UTF-8 bytes C2 A9 become the single byte 0xA9, octal 251, which makes the creator
  // exactly four bytes long.
  EXPECT_EQ(creator, "\251yz!"_code);

  const Owned<MRBundleRef> same = openBundle("/System/Library/Frameworks/Test.framework");
  EXPECT_TRUE(MREqual(MRBundleGetInfoDictionary(same), info));
  EXPECT_FALSE(openBundle("/System/Library/Frameworks/Missing.framework").get());
  EXPECT_FALSE(openBundle((folder / "Info").string()).get());
}

TEST(Bundle, HasAVersion) {
  // The major number takes two decimal digits and the next two one each, so 7.5.1 begins 0751 and
  // 100.10.10 is held at 9999. The third byte is 20, 40, 60 or 80 for d, a, b or a plain version,
  // and the last is binary: d12 ends in 0C.
  const std::pair<const char*, std::uint32_t> cases[] = {
      {"7.5.1", 0x07518000},    {"7", 0x07008000},     {"12.3", 0x12308000},      {"7.5b3", 0x07506003},
      {"1.0.2d12", 0x0102200C}, {"1.0a1", 0x01004001}, {"100.10.10", 0x99998000}, {"", 0},
  };
  for (const auto& [version, number] : cases) {
    const std::string folder = writeBundle("Version", std::string("version = ") + version);
    EXPECT_EQ(MRBundleGetVersionNumber(openBundle(folder)), number) << version;
  }
}

TEST(Bundle, GivesItsFilesAndFunctions) {
  const fs::path folder = writeBundle("Code", "executable = Code\n");
  std::ofstream(folder / "table.txt") << "x";
  const Owned<MRBundleRef> empty = openBundle(folder);
  // Info names an executable, but no such file exists yet, so there is no URL and no function.
  EXPECT_EQ(lastName(MRBundleCopyExecutableURL(empty)), "NULL");
  EXPECT_FALSE(MRBundleGetFunction(empty, str("MRRetain")));
  EXPECT_FALSE(MRBundleGetFunction(nullptr, str("MRRetain")));
  EXPECT_EQ(lastName(MRBundleCopyResourceURL(empty, str("table"), str("txt"))), "table.txt");
  EXPECT_EQ(lastName(MRBundleCopyResourceURL(empty, str("table.txt"), nullptr)), "table.txt");
  EXPECT_EQ(lastName(MRBundleCopyResourceURL(empty, str("table"), nullptr)), "NULL");

  // The host's own library serves as the code.
  Dl_info library;
  ASSERT_TRUE(dladdr(reinterpret_cast<void*>(&MRBundleGetTypeID), &library));
  // The link needs a full path, because a relative target would be looked up from the bundle's
  // folder.
  fs::create_symlink(fs::canonical(library.dli_fname), folder / "Code");
  const Owned<MRBundleRef> full = openBundle(folder);
  EXPECT_EQ(lastName(MRBundleCopyExecutableURL(full)), "Code");
  EXPECT_EQ(MRBundleGetFunction(full, str("MRBundleGetTypeID")), dlsym(RTLD_DEFAULT, "MRBundleGetTypeID"));
  EXPECT_FALSE(MRBundleGetFunction(full, str("missing")));
}

TEST(Bundle, OfTheProgramIsAlwaysThere) {
  const MRBundleRef bundle = MRBundleGetMainBundle();
  EXPECT_EQ(lastName(MRBundleCopyExecutableURL(bundle)), "mirel_tests");
  EXPECT_EQ(MRDictionaryGetCount(MRBundleGetInfoDictionary(bundle)), 0);
  OSType type, creator;
  MRBundleGetPackageInfo(bundle, &type, &creator);
  EXPECT_EQ(type, OSType{'APPL'});
  // The escapes keep the question marks before the closing quote from being read as a trigraph
  // under older language standards.
  EXPECT_EQ(creator, OSType{'\?\?\?\?'});

  const fs::path folder = writeBundle("Program", "identifier = velmar.program\ncreator = PROG\n");
  std::ofstream(folder / "Program") << "x";
  // This comes after the checks above, which need the test program itself as the main one. The new
  // Info gives no type, so APPL must still be the answer.
  setMainProgram(folder / "Program");
  EXPECT_EQ(lastName(MRBundleCopyExecutableURL(MRBundleGetMainBundle())), "Program");
  MRBundleGetPackageInfo(MRBundleGetMainBundle(), &type, &creator);
  EXPECT_EQ(type, OSType{'APPL'});
  EXPECT_EQ(creator, OSType{'PROG'});
}

}  // namespace
