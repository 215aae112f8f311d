/*
 * Tests the signature check of packages with files built in memory. The fixture writes the
 * vendor's resources, with or without the public key, and enters the library; check then writes a
 * package to a scratch file, installs it from there and returns the error of the signature check.
 * The tests change single bytes, rearrange the atoms in 'dsig' or leave the key out, and compare
 * that error.
 */
#include "update/packages/signature.h"

#include <gtest/gtest.h>

#include <fstream>

#include "kinemo/library.h"
#include "tests/support/host_folder.h"
#include "tests/update/vendor.h"
#include "update/packages/package_file.h"

namespace {

class Signature : public testing::Test {
 protected:
  explicit Signature(bool hasKey = true) {
    // The resources must be in place before the library is entered.
    writeVendorResources("", "", hasKey);
    EnterMovies();
  }
  ~Signature() override { ExitMovies(); }

  // With `read`, the file is overwritten after the check and the checked fork is read back, so a
  // caller can see whether it still holds the bytes that were checked.
  static OSErr check(const std::string& file, std::string* read = nullptr) {
    const auto path = scratchFolder() / "some.pkg";
    std::ofstream(path, std::ios::binary) << file;
    OwnedHandle data;
    const FSSpec spec = specOf(path);
    QRMemPtrToHand(&spec, data.out(), sizeof spec);
    OwnedPackage package;
    EXPECT_EQ(KMInstallNewPackage('spec', data, 0, package.out()), noErr);
    const OSErr error = KMInstallCheckSignature(package);
    if (read) {
      // Others may write to the file now.
      std::ofstream(path, std::ios::binary) << std::string(file.size(), 'x');
      read->resize(file.size());
      EXPECT_EQ(FSReadFork(package->checkedFile, fromStart, 0, static_cast<Size>(read->size()), read->data(),
                           nullptr),
                noErr);
    }
    return error;
  }
};
class NoKey : public Signature {
 protected:
  NoKey() : Signature(false) {}
};

const std::string contents = atom('tos ', "haldenos") + atom('more', "contents");

}  // namespace

TEST_F(Signature, HoldsForWhatWasSigned) {
  const std::string good = signedPackage(contents);
  std::string read;
  EXPECT_EQ(check(good, &read), noErr);
  EXPECT_EQ(read, good);
  EXPECT_EQ(check(good + "anything"), noErr) << "bytes behind the signature do not count";
  // Every byte before the signature counts, and every one of digest and signature.
  const std::size_t start = good.size() - 8 - 28 - 268;
  // Goes byte by byte up to start and in steps of 13 from there.
  for (std::size_t i = 0; i < good.size(); i += i < start ? 1 : 13) {
    std::string changed = good;
    changed[i] = static_cast<char>(changed[i] ^ 1);
    EXPECT_NE(check(changed), noErr) << i;
  }
}

TEST_F(Signature, SaysWhatIsWrong) {
  const std::string package = atom('pckg', contents), digest = digestOf(signaturePrefix + package);
  const std::string hash = atom('hash', "md5 " + digest), sign = atom('sign', "rsa " + signatureOf(digest));
  // A well-formed digest, but of other bytes. Signed with the same key, it shows that a genuine
  // signature must also belong to this package.
  const std::string other = digestOf("another text");
  // Each end goes behind the same 'pckg' atom. The long signature has 261 bytes where "rsa " and
  // 256 make 260, and a size of 7 is below the 8 bytes of an atom's head.
  const struct {
    const char* what;
    std::string end;
    OSErr error;
  } cases[] = {
      {"both, and another", atom('dsig', sign + atom('none', "?") + hash), noErr},
      {"none", "", packageNotSigned},
      {"an empty one", atom('dsig', ""), noDigest},
      {"only the signature", atom('dsig', sign), noDigest},
      {"only the digest", atom('dsig', hash), noSignature},
      {"two digests", atom('dsig', hash + hash + sign), badDigest},
      {"two signatures", atom('dsig', hash + sign + sign), badSignature},
      {"a short digest", atom('dsig', atom('hash', "md5 ") + sign), badDigest},
      {"a long signature", atom('dsig', hash + atom('sign', std::string(261, 0))), badSignature},
      {"another digest", atom('dsig', atom('hash', "sha " + digest) + sign), unknownDigest},
      {"another signature", atom('dsig', hash + atom('sign', "dsa " + signatureOf(digest))),
       unknownSignature},
      {"that of another text", atom('dsig', atom('hash', "md5 " + other) + sign), digestDiffers},
      {"another's signature", atom('dsig', hash + atom('sign', "rsa " + signatureOf(other))), badSignature},
      {"atoms that lead out", atom('dsig', bigEndian(99999) + "hash" + sign), noDigest},
      {"atoms smaller than a head", atom('dsig', bigEndian(7) + "hash" + sign), noDigest},
      {"a package that leads out", bigEndian(99999) + "more", damagedPackage},
      {"half a head", "abc", damagedPackage},
  };
  for (const auto& each : cases) EXPECT_EQ(check(package + each.end), each.error) << each.what;
}

// The same package passes in HoldsForWhatWasSigned; here the resources have no 'pkey'.
TEST_F(NoKey, NothingIsTrusted) { EXPECT_EQ(check(signedPackage(contents)), badSignature); }
