// Which settings each exporter was last used with. The user's preferences keep it: an atom 'exp#' with an
// 'expo' for each exporter, which holds
//   expc  whose it is: ExporterIdentity          whic  UsedSettings, a byte
//   pset  the preset's number                    sttg  the user's own settings, an atom container,
//                                                      also while others are used
#pragma once

#include <string>
#include <vector>

#include "host/components.h"
#include "host/memory.h"
#include "kinemo/atoms.h"

enum class UsedSettings : std::uint8_t { defaults, custom, preset };

struct ExporterSettings {
  UsedSettings which = UsedSettings::defaults;
  std::int32_t preset = 0;
  OwnedHandle custom;  // an atom container, or nothing
};

// By which an exporter is known again. The name has its length in front.
struct ExporterIdentity {
  Big<OSType> type, subtype, manufacturer;
  unsigned char name[256];
};
static_assert(sizeof(ExporterIdentity) == 268);
ExporterIdentity identityOf(Component exporter);

// What the preferences have of it; the defaults when that is nothing.
ExporterSettings getLastExporterSettings(Component exporter);
// True when the preferences were changed.
bool saveExporterSettingsToPrefs(KMAtomContainer preferences, Component exporter,
                                 const ExporterSettings& settings);

// --- The exporter that was chosen last, an atom 'expc' of the preferences

// NULL when there was none, or it is not there any more.
Component getLastExporter();
bool saveLastExporterToPrefs(KMAtomContainer preferences, Component exporter);

// --- The presets that an exporter brings

struct ExporterPreset {
  std::int32_t id;
  bool isLine;  // between others
  OSType type;  // of the exporter's resource with the settings
  std::int16_t resource;
  std::string name;
};
std::vector<ExporterPreset> presetsOf(Component exporter);
// Nothing when the exporter lacks them.
OwnedHandle settingsOf(Component exporter, const ExporterPreset& preset);
