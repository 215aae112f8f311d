// What is in a package file, and installing it.
//
// Nothing is read before the signature holds: all of these check it first, and answer why it does not.
#pragma once

#include "update/installing/install_package.h"

// What has to happen after the installation.
inline constexpr OSType packageNeedsReopen = 'ropn', packageNeedsRestart = 'rsrt';

[[nodiscard]] OSErr KMInstallGetPackageTargetOSType(KMInstallPackage* package, bool* forThisSystem);
[[nodiscard]] OSErr KMInstallGetPackageActionType(KMInstallPackage* package, OSType* action);

// Two numbers tell one agreement from another.
struct LicenseAgreement {
  bool exists = false;
  std::uint32_t vendor = 0, number = 0;  // 'lcmn' and 'lcid'
  std::string agreeTitle, disagreeTitle, text;
};
[[nodiscard]] OSErr KMInstallGetPackageLicenseAgreement(KMInstallPackage* package, LicenseAgreement* license);

inline constexpr OSErr packageIsOlder = -8990;  // than what is installed

// Removes and installs the files, and runs the scripts among them. What was done before an error stays. A
// package from the server that has an older file than the one here changes nothing; one on this machine was
// chosen by the user. Bit 0 of the flags: some package needs a restart.
[[nodiscard]] OSErr KMInstallPackageInstall(KMInstallPackage* package, OSType* action,
                                            std::uint32_t* installFlags);
