// Gardis, the host's security: signatures, and what a user may do to the system.
#pragma once

#include <string_view>

#include "host/errors.h"

// --- Signatures

inline constexpr OSErr badSignatureErr = -8979;

// Whether an RSA signature with PKCS #1 padding belongs to an MD5 digest. The key is the PKCS #1 form of a
// public key. badSignatureErr when it does not, and on a machine without cryptography always.
OSErr GardisVerifyDigest(std::string_view publicKey, std::string_view digest, std::string_view signature);

// --- Rights. They let nobody do more than the system lets the program do: they ask whether the user wants
// it.

// Whether the user administers this machine: the superuser, and the members of "admin", "sudo" and "wheel".
bool IsAdministrator();
// Asks the user; the superuser has consented already. permErr: no.
OSErr AuthorizeByUser(ConstStr255Param question);
