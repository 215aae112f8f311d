/*
 * Checks an RSA signature over a digest that the caller has already computed. The key is parsed
 * from its bytes, then verify sets up a context and compares. Every failure on the way, from an
 * unreadable key to a wrong signature, ends in the same badSignatureErr.
 */
#include "host/gardis.h"

#ifdef HALDEN_HAS_OPENSSL
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>

#include <memory>

namespace {

const unsigned char* bytesOf(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

bool verify(EVP_PKEY* key, std::string_view digest, std::string_view signature) {
  const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(EVP_PKEY_CTX_new(key, nullptr),
                                                                            EVP_PKEY_CTX_free);
  // The padding and digest kind can be set only after the init, and the verification uses both.
  // These calls return 1 for success but 0 or a negative number for failure, so a mere test for
  // nonzero would take errors for success.
  return context && EVP_PKEY_verify_init(context.get()) == 1 &&
         EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) == 1 &&
         EVP_PKEY_CTX_set_signature_md(context.get(), EVP_md5()) == 1 &&
         EVP_PKEY_verify(context.get(), bytesOf(signature), signature.size(), bytesOf(digest),
                         digest.size()) == 1;
}

}  // namespace

OSErr GardisVerifyDigest(std::string_view publicKey, std::string_view digest, std::string_view signature) {
  // What OpenSSL would free at the end of the process, threads of the library still use.
  OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
  // d2i_PublicKey moves the pointer it gets past what it has read, so it is given a copy.
  const unsigned char* next = bytesOf(publicKey);
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(
      publicKey.empty() ? nullptr
                        : d2i_PublicKey(EVP_PKEY_RSA, nullptr, &next, static_cast<long>(publicKey.size())),
      EVP_PKEY_free);
  return key && verify(key.get(), digest, signature) ? OSErr{noErr} : badSignatureErr;
}
#else
// Built without OpenSSL, nothing can be checked and every signature is refused.
OSErr GardisVerifyDigest(std::string_view, std::string_view, std::string_view) { return badSignatureErr; }
#endif
