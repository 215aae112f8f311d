// Plug-in helpers: which importers and file types a browser plug-in stands for.
#pragma once

#include "kinemo/calls/call.h"

// ---- The requests that every type of component gets from the registry
KINEMO_CALL(   -6, PluginHelperTarget,   Word)
KINEMO_CALL(   -5, PluginHelperRegister)
KINEMO_CALL(   -4, PluginHelperVersion)
KINEMO_CALL(   -3, PluginHelperCanDo,    std::int16_t)
KINEMO_CALL(   -2, PluginHelperClose,    Word)
KINEMO_CALL(   -1, PluginHelperOpen,     Word)

// ---- Plug-in helper
KINEMO_CALL(    2, PluginHelperGetKMMIMEMappingPrefs,             Word, Word)
KINEMO_CALL(    3, PluginHelperSetKMMIMEMappingPrefs,             Word)
KINEMO_CALL(    4, PluginHelperGetKMMIMEMappingStrings,           Word, Word, Word)
KINEMO_CALL(    5, PluginHelperInstallPlugins,                    Word, Word)
KINEMO_CALL(    7, PluginHelperGetInfo,                           Word, Word, Word)
KINEMO_CALL(    8, PluginHelperSetInfo,                           Word, Word, Word)
KINEMO_CALL(    9, PluginHelperFindPotentialImporters,            Word, std::int16_t, Word, std::int16_t, Word)
KINEMO_CALL(    9, PluginHelperFindPotentialImportersForMIMEType, Word, std::int16_t, Word, std::int16_t, Word)
KINEMO_CALL(   10, PluginHelperRegisterAllWhackers,               Word)
KINEMO_CALL(   11, PluginHelperFindPotentialImportersForKMMediaType, Word, std::int16_t, Word)
KINEMO_CALL(   12, PluginHelperCreateMIMETypesPreferences)
KINEMO_CALL(   13, PluginHelperInstallFileTypesAssociation,       Word)
