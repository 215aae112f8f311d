#include "update/installing/installation.h"

#include <gtest/gtest.h>

#include <fstream>

#include "kinemo/library.h"
#include "tests/support/host_folder.h"
#include "tests/update/vendor.h"
#include "update/packages/signature.h"

namespace {

namespace fs = std::filesystem;

class Installation : public testing::Test {
 protected:
  Installation() {
    writeVendorResources("");
    EnterMovies();
  }
  ~Installation() override { ExitMovies(); }

  void open(const std::string& file) {
    const auto path = scratchFolder() / "some.pkg";
    std::ofstream(path, std::ios::binary) << file;
    const FSSpec spec = specOf(path);
    OwnedHandle data;
    QRMemPtrToHand(&spec, data.out(), sizeof spec);
    EXPECT_EQ(KMInstallNewPackage('spec', data, 0, package.out()), noErr);
  }
  OSErr install(const std::string& contents, OSType* action = nullptr) {
    OSType own = 0;
    std::uint32_t flags = 0;
    open(signedPackage(contents));
    return KMInstallPackageInstall(package, action ? action : &own, &flags);
  }

  const fs::path plugIns = plugInFolder();
  OwnedPackage package;
};

std::string script(const std::string& text) {
  return fileAtom("script", "#!/bin/sh\n" + text, 0x01008000, atom('scpt', bigEndian(1)));
}

}  // namespace

TEST_F(Installation, PutsFilesIntoTheirPlacesAndRemovesOthers) {
  std::ofstream(plugIns / "old.so") << "old";
  OSType action = 0;
  const std::string gone = atom('ufil', atom('loca', "plug") + atom('fnam', "old.so"));
  EXPECT_EQ(
      install(gone + gone + atom('ufil', atom('fnam', "x")) + fileAtom("a.so", "A") + fileAtom("b.so", "B"),
              &action),
      noErr);
  EXPECT_EQ(action, packageNeedsReopen);
  EXPECT_EQ(contentsOf(plugIns / "a.so") + contentsOf(plugIns / "b.so"), "AB");
  EXPECT_FALSE(fs::exists(plugIns / "old.so"));
  EXPECT_EQ(install(atom('pact', "rsrt"), &action), noErr);
  EXPECT_EQ(action, packageNeedsRestart);

  // What was installed before a failure stays.
  EXPECT_NE(install(fileAtom("c.so", "C") + fileAtom("../d.so:", "D") + fileAtom("e.so", "E")), noErr);
  EXPECT_TRUE(fs::exists(plugIns / "c.so"));
  EXPECT_FALSE(fs::exists(plugIns / "e.so"));
}

TEST_F(Installation, NothingIsReadWithoutASignature) {
  std::string file = signedPackage(atom('tos ', "other") + atom('pact', "rsrt") + fileAtom("a.so", "A"));
  file[20] = static_cast<char>(file[20] ^ 1);
  open(file);
  OSType action = 0;
  std::uint32_t flags = 0;
  bool isForThisSystem = false;
  LicenseAgreement license;
  EXPECT_EQ(KMInstallGetPackageTargetOSType(package, &isForThisSystem), digestDiffers);
  EXPECT_EQ(KMInstallGetPackageActionType(package, &action), digestDiffers);
  EXPECT_EQ(KMInstallGetPackageLicenseAgreement(package, &license), digestDiffers);
  EXPECT_EQ(KMInstallPackageInstall(package, &action, &flags), digestDiffers);
  EXPECT_FALSE(fs::exists(plugIns / "a.so"));

  // Nothing signs what lies in the signature.
  const std::string empty = digestOf(signaturePrefix);
  open(atom('dsig', atom('hash', "md5 " + empty) + atom('sign', "rsa " + signatureOf(empty)) +
                        fileAtom("a.so", "A")));
  EXPECT_EQ(KMInstallCheckSignature(package), noErr);
  EXPECT_NE(KMInstallPackageInstall(package, &action, &flags), noErr);
  EXPECT_FALSE(fs::exists(plugIns / "a.so"));
}

TEST_F(Installation, ScriptsRunWithTheFilesThatFollow) {
  const std::string output = scratchFolder() / "said";
  EXPECT_EQ(install(fileAtom("a.so", "A") + script("echo \"$#:$1\" > '" + output + "'") +
                    fileAtom("b; false", "B")),
            noErr);
  EXPECT_EQ(contentsOf(output), "1:" + (plugIns / "b; false").string() + "\n");
  constexpr OSErr scriptFailed = -1753;
  EXPECT_EQ(install(script("exit 1") + fileAtom("c.so", "C")), scriptFailed);
  EXPECT_TRUE(fs::exists(plugIns / "c.so"));
}

TEST_F(Installation, TellsTheSystemAndTheLicense) {
  const auto isForThisSystem = [&](const std::string& contents) {
    bool answer = false;
    open(signedPackage(contents));
    EXPECT_EQ(KMInstallGetPackageTargetOSType(package, &answer), noErr);
    return answer;
  };
  EXPECT_TRUE(isForThisSystem(""));
  EXPECT_TRUE(isForThisSystem(atom('tos ', "HALDENOS") + atom('tos ', "other")));
  EXPECT_FALSE(isForThisSystem(atom('tos ', "other")));

  const std::string numbers = atom('lcmn', bigEndian(7)) + atom('lcid', bigEndian(9));
  LicenseAgreement license;
  open(signedPackage(
      atom('lice', numbers + atom('lcag', "Yes") + atom('lcdg', "No") + atom('lctx', "All of it"))));
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(KMInstallGetPackageLicenseAgreement(package, &license), noErr);
    EXPECT_TRUE(license.exists);
    EXPECT_EQ(license.vendor * 10 + license.number, 79u);
    EXPECT_EQ(license.agreeTitle + license.disagreeTitle + license.text, "YesNoAll of it");
  }
  constexpr OSErr partMissing = -2107;
  open(signedPackage(atom('lice', numbers)));
  EXPECT_EQ(KMInstallGetPackageLicenseAgreement(package, &license), partMissing);
  EXPECT_FALSE(license.exists);
}
