#include <algorithm>
#include <string>

#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "host/components.h"
#include "kinemo/bandwidth_cache.h"
#include "kinemo/calls/network_status.h"
#include "kinemo/calls/streaming.h"
#include "kinemo/streaming_preferences.h"
#include "streaming/toolkit/internet_texts.h"

namespace {

constexpr std::int32_t usualSpeed = 51200, modemSpeed = 5600;
constexpr char usualServer[] = "streaming.velmar.com";

// Whether the user lets the speed be estimated.
OSErr readIsEstimated(bool* isEstimated) {
  OwnedContainer preference;
  *isEstimated = true;
  if (const OSErr error = GetKinemoPreference_priv('acsd', preference.out())) return error;
  const KMAtom atom = KMFindChildByID_priv(preference, rootAtom, 'acsd', 1, nullptr);
  std::uint8_t value[4];
  if (atom && KMCopyAtomDataToPtr_priv(preference, atom, false, sizeof value, value, nullptr) == noErr) {
    *isEstimated = value[3] != 0;
  }
  return noErr;
}

std::int32_t estimatedSpeed(const char* server, bool asksForModem) {
  bool isModem = false;
  if (asksForModem && KMSIsModemConnection(server, &isModem) == noErr && isModem) return modemSpeed;
  std::int32_t bandwidth = 0;
  if (KMSBandwidthCacheLookup(server, &bandwidth) != noErr || bandwidth <= 0) return usualSpeed;
  return static_cast<std::int32_t>(std::min<std::int64_t>(std::int64_t{bandwidth} * 100, INT32_MAX));
}

}  // namespace

OSErr KMSGetConnectionSpeed(const char* server, std::int32_t* speed, std::uint32_t flags) {
  if (!speed) return paramErr;
  bool isEstimated = true;
  const OSErr error = readIsEstimated(&isEstimated);
  *speed = usualSpeed;
  if (isEstimated && !(flags & kmsSpeedIsUsual)) {
    *speed = estimatedSpeed(server ? server : usualServer, flags & kmsSpeedAsksForModem);
  }
  if (flags & kmsSpeedInBits) *speed = *speed < 0x0CCCCCCC ? *speed * 10 : INT32_MAX;
  return error;
}

OSErr KMSIsModemConnection(const char* server, bool* isModem) {
  constexpr std::uint32_t cannotTell = 1, goesThroughModem = 2;
  constexpr OSErr unknown = -2;
  if (!isModem) return paramErr;
  OwnedInstance status;
  if (const OSErr error = OpenADefaultComponent('nets', 'nets', status.out())) return error;
  std::uint32_t information = 0;
  NetworkConnection connection{0, server ? server : usualServer};
  const ComponentResult error = NetworkStatusGetCurrentConnectionInfo(status, &information, &connection);
  if (error != noErr) return static_cast<OSErr>(error);
  if (connection.flags & cannotTell) return unknown;
  *isModem = connection.flags & goesThroughModem;
  return noErr;
}

OSErr KMSIsModemConnectionWithURL(const char* url, std::uint32_t length, bool* isModem) {
  return withoutExceptions([&]() -> OSErr {
    constexpr std::int32_t tooLong = 256;
    const char* start = nullptr;
    std::int32_t hostLength = 0;
    if (!url || length > 0x7FFFFFFF ||
        !INet_ParseURLServer(url, static_cast<std::int32_t>(length), &start, &hostLength, nullptr, nullptr) ||
        hostLength == 0 || hostLength >= tooLong) {
      return paramErr;
    }
    const std::string host(start, static_cast<std::size_t>(hostLength));
    return KMSIsModemConnection(host.c_str(), isModem);
  });
}

OSErr KMSPrefsGetInstantOnSettings(KMSInstantOnSettings* settings, std::uint32_t) {
  constexpr std::int32_t fast = 11200;
  if (!settings) return noErr;
  *settings = {KMSInstantOnSettings::isEnabled, 50};
  std::int32_t speed = 0;
  const OSErr error = KMSGetConnectionSpeed(nullptr, &speed, 0);
  if (error == noErr && speed >= fast) settings->flags |= KMSInstantOnSettings::connectionIsFast;
  return error;
}
OSErr KMSPrefsSetInstantOnSettings(const KMSInstantOnSettings*, std::uint32_t) { return noErr; }

OSErr KMSPrefsReset(std::uint32_t flags) {
  constexpr std::uint32_t downloads = 1, speeds = 2;
  OwnedInstance cache;
  if ((flags == 0 || flags & downloads) && OpenADefaultComponent('kmch', 'http', cache.out()) == noErr) {
    KMCacheHFlush(cache, 1, 0);
  }
  if (flags == 0 || flags & speeds) KMSBandwidthCacheReset();
  return noErr;
}
