// The protocol and the port by which the user wants streams to come.
#include <vector>

#include "host/drop_error.h"
#include "streaming/network/preference_atoms.h"

OSErr KMSPrefsAddConnectionSetting(OSType protocol, std::int32_t port, std::uint32_t flags,
                                   std::int32_t seed) {
  return withoutExceptions([&]() -> OSErr {
    // Protocol 0 means "any" in the lookups of this file, so no setting may be stored under it.
    if (protocol == 0) return paramErr;
    StreamingPreferences preferences;
    if (preferences.error != noErr) return preferences.error;
    const KMSTransportPref setting{protocol, port, flags, seed};
    const OSErr error = preferences.store(preferences.transports, 'conn', protocol, setting);
    return error != noErr ? error : preferences.save();
  });
}

// Gathers the matching settings in found, one record behind the other, and counts them. Only the
// bits in mask are compared: flags 1 with mask 1 takes the active settings, while mask 0 takes
// them all.
OSErr KMSPrefsFindConnectionByType(OSType protocol, std::uint32_t flags, std::uint32_t mask, Handle found,
                                   std::int16_t* count) {
  return withoutExceptions([&]() -> OSErr {
    if (!found || !count) return paramErr;
    *count = 0;
    // Emptied before the preferences are read, so a failure to read them leaves no old records
    // behind. If the emptying itself fails, the visit below adds nothing.
    OSErr error = QRMemSetHandleSize(found, 0);
    const StreamingPreferences preferences;
    if (preferences.error != noErr) return preferences.error;
    preferences.visit<KMSTransportPref>(preferences.transports, 'conn', protocol,
                                        [&](OSType, const KMSTransportPref& setting) {
                                          if (error != noErr || (setting.flags & mask) != (flags & mask))
                                            return;
                                          error = QRMemPtrAndHand(&setting, found, sizeof setting);
                                          ++*count;
                                        });
    // A list that broke off halfway is not handed out: the caller gets all matches or none.
    if (error != noErr) {
      QRMemSetHandleSize(found, 0);
      *count = 0;
    }
    return error;
  });
}

OSErr KMSPrefsGetActiveConnection(KMSTransportPref* setting, OSType protocol) {
  return withoutExceptions([&]() -> OSErr {
    if (!setting) return paramErr;
    *setting = {0, 0, 0, -1};
    const OwnedHandle found(QRMemNewHandle(0));
    std::int16_t count = 0;
    OSErr error = KMSPrefsFindConnectionByType(protocol, kmsPrefActive, kmsPrefActive, found, &count);
    // Only a search for any protocol creates the default. Asking for a certain protocol that is
    // not active ends in paramErr and stores nothing.
    if (error == noErr && count == 0 && protocol == 0) {
      dropError("what cannot be kept holds for this program",
                KMSPrefsAddConnectionSetting('udp ', usualPort, kmsPrefActive, 0));
      // Searched again instead of assumed, so the result comes from what was really stored.
      error = KMSPrefsFindConnectionByType(0, kmsPrefActive, kmsPrefActive, found, &count);
    }
    if (error != noErr) return error;
    if (count == 0) return paramErr;
    *setting = *reinterpret_cast<const KMSTransportPref*>(*Handle{found});
    return noErr;
  });
}

// Keeps one setting active at a time: the wanted one gains the flag and the others lose it. If
// 'tcp ' is active and 'udp ' is wanted, both records change and both seeds rise by 1. A second
// identical call changes nothing and saves nothing.
OSErr KMSPrefsSetActiveConnection(OSType protocol, std::int32_t port, std::uint32_t flags) {
  return withoutExceptions([&]() -> OSErr {
    constexpr std::uint32_t setsPort = 1;
    if (protocol == 0) return paramErr;
    StreamingPreferences preferences;
    if (preferences.error != noErr) return preferences.error;
    // Changes are collected first and stored after the visit, so the settings are not altered
    // while they are being walked through.
    std::vector<KMSTransportPref> changed;
    bool isThere = false;
    preferences.visit<KMSTransportPref>(
        preferences.transports, 'conn', 0, [&](OSType id, const KMSTransportPref& before) {
          KMSTransportPref setting = before;
          setting.protocol = id;
          const bool isWanted = id == protocol;
          // Noted before the early return below, or a wanted setting that needs no change would be
          // added again as new.
          isThere = isThere || isWanted;
          setting.flags =
              isWanted ? setting.flags | kmsPrefActive : setting.flags & ~std::uint32_t{kmsPrefActive};
          if (isWanted && flags & setsPort) setting.port = port;
          if (setting.flags == before.flags && setting.port == before.port) return;
          setting.seed = setting.seed + 1;
          changed.push_back(setting);
        });
    // A new setting takes the usual port unless the caller's flags say that port counts.
    if (!isThere) changed.push_back({protocol, flags & setsPort ? port : usualPort, kmsPrefActive, 0});
    for (const KMSTransportPref& setting : changed) {
      const OSErr error = preferences.store(preferences.transports, 'conn', setting.protocol, setting);
      if (error != noErr) return error;
    }
    return changed.empty() ? OSErr{noErr} : preferences.save();
  });
}
