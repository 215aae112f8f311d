// Getting packages and installing them, with all that the user is asked and told on the way.
#pragma once

#include "foundation/atoms.h"
#include "kinemo/missing_software.h"

enum InstallDriverFlags : std::uint32_t {
  hidesPackageList = 0x1,  // only a restart is announced
  hidesDownloads = 0x2,    // the packages are on this machine
  restartsAfterwards = 0x4,
  warnsOfRestart = 0x8,
};

// Installs the 'pckg' atoms under the parent. Beside them may stand texts for the list of packages: 'mesg'
// the message, 'oktl' and 'cltl' the buttons, 'cxtl' the check box. A package that cannot be installed is
// passed over; the end of the dialogs says so.
[[nodiscard]] OSErr downloadAndInstallNecessarySoftware(KMAtomContainer packages, KMAtom parent, bool* check,
                                                        std::uint32_t flags,
                                                        KMMissingSoftwareRequest* request);

// Those of the server's list that have these names, each behind its length, and are newer than what is here.
[[nodiscard]] OSErr installThesePackages(Handle names, KMMissingSoftwareRequest* request);

// Whether the user may install anything: permErr.
[[nodiscard]] OSErr HaldenOS_PreflightPrivileges();
// Whether the user wants it: permErr.
[[nodiscard]] OSErr HaldenOS_AuthenticateUser();
