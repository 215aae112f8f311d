#include "streaming/preferences.h"

OSErr KMSPrefsGetInstantOnSettings(KMSInstantOnSettings* settings, std::uint32_t) {
  *settings = {KMSInstantOnSettings::isEnabled | KMSInstantOnSettings::connectionIsFast, 50};
  return 0;
}
OSErr KMSPrefsSetInstantOnSettings(const KMSInstantOnSettings*, std::uint32_t) { return 0; }
OSErr KMSPrefsReset(std::uint32_t) { return 0; }
