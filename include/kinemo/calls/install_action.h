// Install actions ('inac'): installing a downloaded package.
#pragma once

#include "kinemo/calls/call.h"

KINEMO_CALL(    0, InstallActionInit,        std::int16_t, Word)      // open package file, offset of its 'file' atom
KINEMO_CALL(    1, InstallActionPreInstall,  Word, Word)              // &flags, &shared value
KINEMO_CALL(    2, InstallActionInstall,     Word, Word)              // &flags, &shared value
KINEMO_CALL(    3, InstallActionPostInstall, Word, Word)              // &flags, &shared value
KINEMO_CALL(    4, InstallActionGetInfo,     Word, Word)              // what, &value
KINEMO_CALL(    5, InstallActionSetInfo,     Word, Word)
KINEMO_CALL(    6, InstallActionUninstall,   Word, Word, Word, Word)  // file name (Str255), folder, &flags, &value
