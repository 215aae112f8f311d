// The user's network settings for streams: how they travel, through which proxies, and how fast.
#pragma once

#include "kinemo/types.h"

enum KMSPrefFlags : std::uint32_t {
  kmsPrefActive = 1,
  kmsPrefUseSystem = 2,         // the system's own setting counts
  kmsNoProxyPrefUseSystem = 1,  // ... in a KMSNoProxyPref
};

// The records are those of the preferences file. A seed of -1 says that the system could not be asked.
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
  Big<std::int32_t> seed;  // counts the changes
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

enum KMSConnectionSpeedFlags : std::uint32_t {
  kmsSpeedInBits = 1,       // ten for each byte
  kmsSpeedIsUsual = 2,      // makes no estimate
  kmsSpeedAsksForModem = 4  // ... of the network status component
};

extern "C" {

// Bytes a second to the server, or without one to the usual server.
OSErr KMSGetConnectionSpeed(const char* server, std::int32_t* speed, std::uint32_t flags);
// -2: the system cannot tell.
OSErr KMSIsModemConnection(const char* server, bool* isModem);
OSErr KMSIsModemConnectionWithURL(const char* url, std::uint32_t length, bool* isModem);

OSErr KMSPrefsGetInstantOnSettings(KMSInstantOnSettings* settings, std::uint32_t reserved);
// They follow from the connection, so nothing is kept.
OSErr KMSPrefsSetInstantOnSettings(const KMSInstantOnSettings* settings, std::uint32_t reserved);

// Empties the caches: 1 that of downloads, 2 that of connection speeds, 0 both.
OSErr KMSPrefsReset(std::uint32_t flags);

// --- How streams travel: one setting for each protocol, of which one is active. Calls that look for settings
// answer them one behind the other in the caller's handle, with their number: those of a protocol or, with 0,
// of all, whose flags under the mask are as wanted.

OSErr KMSPrefsAddConnectionSetting(OSType protocol, std::int32_t port, std::uint32_t flags,
                                   std::int32_t seed);
OSErr KMSPrefsFindConnectionByType(OSType protocol, std::uint32_t flags, std::uint32_t mask, Handle found,
                                   std::int16_t* count);
// paramErr when it is not active. There always is one for protocol 0.
OSErr KMSPrefsGetActiveConnection(KMSTransportPref* setting, OSType protocol);
// With flag 1 it gets the port, too.
OSErr KMSPrefsSetActiveConnection(OSType protocol, std::int32_t port, std::uint32_t flags);

// --- Proxies, for 'rtsp', 'sock' (SOCKS) and 'http'. Where the system's own setting counts it is filled in.

OSErr KMSPrefsAddProxySetting(OSType kind, std::int32_t port, std::uint32_t flags, std::int32_t seed,
                              ConstStr255Param serverName);
OSErr KMSPrefsFindProxyByType(OSType kind, std::uint32_t flags, std::uint32_t mask, Handle found,
                              std::int16_t* count);
// The user's name and password at the proxy, which lie in the keychain. Both are empty when there are none;
// NULL for the name removes them.
OSErr KMSPrefsFindProxyUserInfoByType(OSType kind, std::uint32_t reserved, std::uint32_t alsoReserved,
                                      Str255 name, Str255 password);
OSErr KMSPrefsAddProxyUserInfo(OSType kind, std::uint32_t reserved, std::uint32_t alsoReserved,
                               ConstStr255Param name, ConstStr255Param password);

// --- Servers that are reached without a proxy: names with commas between them; "*" stands for any beginning.

OSErr KMSPrefsSetNoProxyURLs(const char* list, std::uint32_t flags, std::int32_t seed);
OSErr KMSPrefsGetNoProxyURLs(Handle setting);  // a KMSNoProxyPref
// With flag 1 the text is the server's name, else a URL.
bool KMSSURLNeedsNoProxy(const char* url, std::uint32_t flags);

// The user's preferences with the atom 'strp' in which all this lies, and those in it, which may be NULL. The
// caller gives the preferences back with ReleaseKinemoPreferences.
OSErr KMSPrefsFindOrCreatePrefsAtoms(KMAtomContainer* preferences, KMAtom* all, KMAtom* transports,
                                     KMAtom* proxies, KMAtom* noProxy, KMAtom* user);

}  // extern "C"
