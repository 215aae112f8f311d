#include "update/packages/package_list.h"

#include <gtest/gtest.h>

#include <fstream>

#include "host/pascal_text.h"
#include "host/resources.h"
#include "kinemo/library.h"
#include "tests/support/host_folder.h"
#include "update/packages/md5.h"
#include "update/texts.h"

namespace {

namespace fs = std::filesystem;

std::string textIn(KMAtomContainer container, KMAtom parent, KMAtomType type) {
  std::string text;
  return getAtomText(container, parent, type, 1000, &text) ? text : "(none)";
}

std::string package(const std::string& system, const std::string& files) {
  return "<package name=\"p\" display_name=\"P\" target_os=\"" + system + "\">" + files + "</package>";
}
std::string file(const std::string& name, const std::string& more, const std::string& date = "00000000") {
  return "<file name=\"" + name + "\" display_name=\"F\" moddate=\"" + date +
         "\" install_location=\"plug\" " + more + ">";
}

void installFile(const std::string& name, std::uint32_t version) {
  FSSpec spec;
  std::ofstream(plugInFolder() / name) << "plug-in";
  ASSERT_EQ(NativePathNameToFSSpec((plugInFolder() / name).c_str(), &spec), noErr);
  if (version == 0) return;
  ASSERT_EQ(FSpCreateResFile(&spec, 0, 0, 0), noErr);
  const std::int16_t resources = HOpenResFile(spec.volume, spec.folder, spec.name, openForReadingAndWriting);
  const Big<std::uint32_t> stored = version;
  Handle data = nullptr;
  QRMemPtrToHand(&stored, &data, sizeof stored);
  EXPECT_EQ(AddResource(data, 'vers', 1, nullptr), noErr);
  EXPECT_EQ(CloseResFile(resources), noErr);
}

bool isNeeded(const std::string& list, std::uint32_t flags = 0) {
  OwnedContainer packages;
  EXPECT_EQ(getPackageTagsAsAtomContainer(list, packages.out()), noErr);
  const KMAtom atom = KMFindChildByIndex_priv(packages, rootAtom, 'pckg', 1, nullptr);
  EXPECT_NE(atom, 0);
  return doesThisPackageNeedToBeInstalled(packages, atom, flags);
}

}  // namespace

TEST(PackageList, KeepsWhatIsComplete) {
  const std::string text =
      "junk <PACKAGE display_name=\"A%20codec\" name = \"codec%\" target_os=haldenos size=\"%2000\">"
      "<file display_name=\"F\" name=\"f.so\" moddate=\"1\" install_location=\"plug\">"
      "<file name=\"no date\" display_name=\"F\" install_location=\"plug\"></Package>"
      "<package name=\"no system\" display_name=\"N\"></package>"
      "<package name=\"last\" display_name=\"L\" target_os=haldenos></package>"
      "<package name=\"Zw\xF6lf\" display_name=\"Z\" target_os=\"x\" url=u ></package><package name=\"cut\"";
  OwnedContainer packages;
  ASSERT_EQ(getPackageTagsAsAtomContainer(text, packages.out()), noErr);
  ASSERT_EQ(KMCountChildrenOfType_priv(packages, rootAtom, 'pckg'), 2);
  const KMAtom first = KMFindChildByID_priv(packages, rootAtom, 'pckg', 1, nullptr);
  EXPECT_EQ(textIn(packages, first, 'pnam'), "codec%");
  EXPECT_EQ(textIn(packages, first, 'punm'), "A codec");
  EXPECT_EQ(textIn(packages, first, 'size'), "%2000");
  EXPECT_EQ(textIn(packages, first, 'url '), "(none)");
  EXPECT_EQ(KMCountChildrenOfType_priv(packages, first, 'file'), 1);
  const KMAtom second = KMFindChildByID_priv(packages, rootAtom, 'pckg', 2, nullptr);
  EXPECT_EQ(textIn(packages, second, 'url '), "u");
  Str255 name;
  copyText("zwolf", name);
  EXPECT_EQ(findPackageAtomByName(name, packages, rootAtom), second);
  copyText("zw", name);
  EXPECT_EQ(findPackageAtomByName(name, packages, rootAtom), 0);
}

TEST(PackageList, TellsWhatIsOlderHere) {
  EnterMovies();
  installFile("codec.so", 0x01058000);
  installFile("plain.so", 0);
  const auto byVersion = [](const std::string& version) {
    return isNeeded(package("HaldenOS", file("codec.so", "version=\"" + version + "\"")));
  };
  EXPECT_TRUE(byVersion("01068000"));
  EXPECT_FALSE(byVersion("01058000"));
  EXPECT_FALSE(byVersion("0105807F")) << "a revision of the same stage is older than the release";
  EXPECT_FALSE(byVersion("no digit"));
  EXPECT_FALSE(isNeeded(package("other", file("codec.so", "version=\"09008000\""))));
  EXPECT_TRUE(isNeeded(package("haldenos", file("plain.so", "version=\"01008000\"")))) << "no version here";

  EXPECT_FALSE(isNeeded(package("haldenos", file("plain.so", "", "00000001"))));
  EXPECT_TRUE(isNeeded(package("haldenos", file("plain.so", "", "ffffffff"))));
  FSRef item;
  FSCatalogInfo info;
  ASSERT_EQ(FSPathMakeRef((plugInFolder() / "plain.so").c_str(), &item, nullptr), noErr);
  ASSERT_EQ(FSGetCatalogInfo(&item, 0, &info, nullptr, nullptr, nullptr), noErr);
  constexpr std::uint32_t day = 86400;
  const std::uint32_t now = info.contentModDate.lowSeconds;
  EXPECT_FALSE(isNeeded(package("haldenos", file("plain.so", "", hexadecimal(now + day)))));
  EXPECT_TRUE(isNeeded(package("haldenos", file("plain.so", "", hexadecimal(now + 3 * day)))));

  EXPECT_FALSE(isNeeded(package("haldenos", file("new.so", ""))));
  EXPECT_TRUE(isNeeded(package("haldenos", file("new.so", "")), missingFilesCount));
  ExitMovies();
}

TEST(Digest, IsThatOfTheStandard) {
  const auto digest = [](const std::string& text, std::size_t step) {
    MD5Context context;
    MD5Digest value;
    MD5Init_priv(&context);
    for (std::size_t i = 0; i < text.size(); i += step)
      MD5Update_priv(&context, text.data() + i, std::min(step, text.size() - i));
    MD5Final_priv(&value, &context);
    return hexadecimal(value.data(), value.size());
  };
  EXPECT_EQ(digest("", 1), "d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_EQ(digest("message digest", 5), "f96b697d7cb7938d525a2f31aaf161d0");
  const std::string digits =
      "12345678901234567890123456789012345678901234567890123456789012345678901234567890";
  for (const std::size_t step : {1, 7, 64, 80})
    EXPECT_EQ(digest(digits, step), "57edf4a22be3c955ac49da2e2107b67a");
}
