/*
 * Plays the vendor towards the library: it digests and signs packages and writes the resources
 * that the library reads. One RSA key, made at first use, serves both signatureOf and the public
 * key in writeVendorResources, so packages signed here fit the resources of the same process. The
 * rest builds file atoms, sets the network status that a test component reports and turns paths
 * into file specifications.
 */
#include "tests/update/vendor.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>

#include <fstream>
#include <iterator>

#include "host/components.h"
#include "kinemo/calls/network_status.h"
#include "tests/support/bytes.h"
#include "tests/support/host_folder.h"
#include "tests/support/network_status.h"
#include "update/packages/md5.h"

std::string digestOf(const std::string& text) {
  MD5Context context;
  MD5Digest digest;
  MD5Init_priv(&context);
  MD5Update_priv(&context, text.data(), text.size());
  MD5Final_priv(&digest, &context);
  return {digest.begin(), digest.end()};
}

std::string checksumOf(const std::string& package) {
  std::string text;
  for (const char byte : digestOf(downloadPrefix + package)) {
    // The byte 0xA7 gives "A7". The cast comes before the shift because a negative char would
    // otherwise yield a negative index.
    text += "0123456789ABCDEF"[static_cast<unsigned char>(byte) >> 4];
    text += "0123456789ABCDEF"[byte & 15];
  }
  return text;
}

namespace {
EVP_PKEY* key() {
  // Its 2048 bits make each signature 256 bytes long.
  static EVP_PKEY* const made = EVP_RSA_gen(2048);
  return made;
}
}  // namespace

std::string signatureOf(const std::string& digest) {
  EVP_PKEY_CTX* const context = EVP_PKEY_CTX_new(key(), nullptr);
  EVP_PKEY_sign_init(context);
  EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_PADDING);
  // The input is a finished MD5 digest of 16 bytes. It is not hashed again; the padding names MD5
  // as its algorithm.
  EVP_PKEY_CTX_set_signature_md(context, EVP_md5());
  std::string signature(256, 0);
  std::size_t size = signature.size();
  EXPECT_EQ(EVP_PKEY_sign(context, reinterpret_cast<unsigned char*>(signature.data()), &size,
                          reinterpret_cast<const unsigned char*>(digest.data()), digest.size()),
            1);
  EVP_PKEY_CTX_free(context);
  return signature;
}

std::string fileAtom(const std::string& name, const std::string& data, std::uint32_t version,
                     const std::string& more) {
  return atom('file', atom('inac', "thng") + atom('loca', "plug") + atom('fnam', name) +
                          atom('vers', bigEndian(version)) + more + atom('data', data));
}

std::string signedPackage(const std::string& contents) {
  // The digest covers the prefix and the whole 'pckg' atom with its head, but not 'dsig', which
  // could not contain a digest of itself.
  const std::string package = atom('pckg', contents), digest = digestOf(signaturePrefix + package);
  return package + atom('dsig', atom('hash', "md5 " + digest) + atom('sign', "rsa " + signatureOf(digest)));
}

void writeVendorResources(const std::string& server, const std::string& site, bool hasKey) {
  struct Resource {
    OSType type;
    std::int16_t id;
    std::string data;
  };
  std::vector<Resource> resources{{'TEXT', -19100, downloadPrefix}, {'TEXT', -19099, signaturePrefix}};
  if (!server.empty()) resources.push_back({'url ', -19100, server});
  if (!site.empty()) resources.push_back({'url ', -19098, site});
  if (hasKey) {
    unsigned char* bytes = nullptr;
    // With a null pointer OpenSSL allocates the buffer. The bytes are copied into the resource,
    // and the buffer must be freed with OPENSSL_free.
    const int size = i2d_PublicKey(key(), &bytes);
    resources.push_back({'pkey', -19100, {reinterpret_cast<char*>(bytes), static_cast<std::size_t>(size)}});
    OPENSSL_free(bytes);
  }
  const auto count = static_cast<std::uint32_t>(resources.size());
  std::string file = "hrsf" + bigEndian(1) + bigEndian(1) + bigEndian(0) + bigEndian(0) + bigEndian(count),
              contents;
  // The head takes 4 + 5 * 4 = 24 bytes and each entry 6 * 4 = 24. With three resources the data
  // starts at 96, and the second, behind the 21 characters of the first, at 117.
  const std::size_t start = file.size() + 24 * resources.size();
  for (const Resource& each : resources) {
    const auto place = static_cast<std::uint32_t>(start + contents.size());
    // The ID fills the upper half of its field: -19100 is 0xB564 in 16 bits and becomes
    // 0xB5640000.
    file += bigEndian(each.type) + bigEndian(static_cast<std::uint32_t>(each.id) << 16) + bigEndian(place) +
            bigEndian(0) + bigEndian(place) + bigEndian(static_cast<std::uint32_t>(each.data.size()));
    contents += each.data;
  }
  std::ofstream(scratchFolder() / "halden/System/Library/Frameworks/Kinemo.framework/Localized.rsrc",
                std::ios::binary)
      << file << contents;
}

namespace {
std::int32_t networkStatus = 1;
OSErr getStatus(Word, std::int32_t* status) {
  *status = networkStatus;
  return noErr;
}
}  // namespace

void setNetworkStatus(std::int32_t status) {
  networkStatus = status;
  removeNetworkStatus();
  static constexpr ComponentOperation operations[] = {
      {NetworkStatusGetCurrentSelector, receiveCall<getStatus>}};
  // Registered once per process. Later calls just change networkStatus, which getStatus reads
  // whenever it is asked.
  static const Component registered =
      RegisterComponent({{'nets', 'nets', 'test'}, 1, "Network", operations, {}});
  EXPECT_NE(registered, nullptr);
}

FSSpec specOf(const std::string& path) {
  FSSpec spec{};
  const OSErr error = NativePathNameToFSSpec(path.c_str(), &spec);
  // A file that does not exist yet is fine; its specification can still be used to create it.
  EXPECT_TRUE(error == noErr || error == fnfErr) << error;
  return spec;
}
