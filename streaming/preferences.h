// Network settings, as they lie in the preferences file.
#pragma once

#include "host/types.h"

enum KMSPrefFlags : std::uint32_t {
  kmsPrefActive = 1,
  kmsPrefUseSystem = 2,         // the system's own setting counts
  kmsNoProxyPrefUseSystem = 1,  // ... in a KMSNoProxyPref
};

struct KMSProxyPref {
  Big<std::uint32_t> flags;
  Big<std::int32_t> port, seed;
  Str255 serverName;
};
static_assert(sizeof(KMSProxyPref) == 268);

struct KMSTransportPref {
  Big<OSType> protocol;
  Big<std::int32_t> port;
  Big<std::uint32_t> flags;
  Big<std::int32_t> seed;
};

// Domains that are reached without a proxy. It lies in a handle; behind it comes their list, with commas
// between them and a closing zero.
struct KMSNoProxyPref {
  Big<std::uint32_t> flags;
  Big<std::int32_t> seed;
};

// Whether streams play at once, and how much is kept in store meanwhile.
struct KMSInstantOnSettings {
  static constexpr std::uint32_t isEnabled = 1, connectionIsFast = 2;
  std::uint32_t flags;
  std::uint32_t factor;
};
OSErr KMSPrefsGetInstantOnSettings(KMSInstantOnSettings* settings, std::uint32_t reserved);
OSErr KMSPrefsSetInstantOnSettings(const KMSInstantOnSettings* settings, std::uint32_t reserved);

// Empties the caches: 1 that of downloads, 2 that of connection speeds, 0 both.
OSErr KMSPrefsReset(std::uint32_t flags);
