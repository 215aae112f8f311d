// Whether a package file comes from the vendor.
//
// The file ends with an atom 'dsig' that holds the MD5 digest of all before it, begun with a short text, and
// the vendor's RSA signature of that digest.
#pragma once

#include "update/installing/install_package.h"

inline constexpr OSErr badSignature = -8979, unknownDigest = -8980, unknownSignature = -8981,
                       badDigest = -8982, digestDiffers = -8984, noDigest = -8985, noSignature = -8986,
                       packageNotSigned = -8987;

// 0 when it does. The answer is found once; from then on the package is read from the file that was checked,
// whatever takes its place.
[[nodiscard]] OSErr KMInstallCheckSignature(KMInstallPackage* package);

// Both atoms whole, with their headers.
[[nodiscard]] OSErr VerifySignedDigest(OSType kind, std::string_view digest, std::string_view hashAtom,
                                       std::string_view signAtom);
