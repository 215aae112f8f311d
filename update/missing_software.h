// Missing software inside the library; kinemo/missing_software.h describes the calls.
#pragma once

#include "host/components.h"
#include "kinemo/missing_software.h"

[[nodiscard]] OSErr KMReportMissingSoftware_priv(Word target, Word description, Word message,
                                                 std::uint32_t flags);
[[nodiscard]] OSErr KMGetMissingSoftwareNotificationInfo_priv(Word reserved, std::uint32_t* pending,
                                                              KMMissingSoftwareCallbackUPP procedure,
                                                              Word refCon);

// Tells the user what is missing, and notes when that was. True takes what the user was told before, when
// nothing was reported since.
void installMissingSoftware(bool loadStoredList);
// Starts the system's own updater.
void LaunchVelmarPatchwell();

// The names of the packages that the stored list of missing software needs, each behind its length; NULL:
// none.
[[nodiscard]] OSErr getMissingPackageNames(Handle* names, KMMissingSoftwareRequest* request);
