// What the user's settings say of the connection's speed.
#include <algorithm>

#include "editing/reference_movies/choices.h"
#include "foundation/preferences.h"
#include "host/drop_error.h"
#include "kinemo/bandwidth_cache.h"
#include "kinemo/streaming_preferences.h"

namespace {

constexpr std::uint32_t unknownSpeed = 5600;

template <typename Value>
bool readPreference(KMAtomType type, Value* value) {
  // The preference is a container holding one atom of the same type as the preference, with ID 1.
  // When it is missing the answer is false, and callers must not use the value then.
  OwnedContainer preference;
  if (GetKinemoPreference_priv(type, preference.out()) != noErr) return false;
  const KMAtom atom = KMFindChildByID_priv(preference, rootAtom, type, 1, nullptr);
  return atom && KMCopyAtomDataToPtr_priv(preference, atom, false, sizeof *value, value, nullptr) == noErr;
}

std::uint32_t inBytes(std::uint32_t hundreds) {
  // Multiplied in 64 bits, then capped: 560 gives 56000, while 42949673 would wrap around to 4 in
  // 32 bits and gives INT32_MAX instead.
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(std::uint64_t{hundreds} * 100, INT32_MAX));
}

}  // namespace

std::uint32_t forcedSpeed() {
  struct {
    Big<std::uint32_t> isEnabled, speed;
  } forced;
  // The order matters: forced has no contents until the preference has been read.
  return readPreference('fsbw', &forced) && forced.isEnabled ? std::uint32_t{forced.speed} : 0u;
}

bool kmUseAutoBandwidth() {
  Big<std::uint32_t> isAutomatic;
  // Only the low byte decides, so 1 means yes and 0x100 means no.
  if (readPreference('acsd', &isAutomatic)) return isAutomatic & 0xFF;
  // The user sees the setting, and can change it.
  isAutomatic = 1;
  // Without a stored setting, "yes" is written back. A failure to write it doesn't change the
  // answer.
  OwnedContainer preference;
  if (KMNewAtomContainer_priv(preference.out()) == noErr &&
      KMInsertChild_priv(preference, rootAtom, 'acsd', 1, 0, sizeof isAutomatic, &isAutomatic, nullptr) ==
          noErr) {
    dropError("it is the usual one", SetKinemoPreference_priv('acsd', preference));
  }
  return true;
}

namespace {

// Goes from the user's word to guesses: the usual speed when measuring is off, then a forced
// speed, then the larger of what is cached and what was measured for a host, then the system's
// answer, and unknownSpeed last.
std::uint32_t speedOfConnection(const MovieChoices& choices, MRURLRef base) {
  if (!kmUseAutoBandwidth()) return usualConnectionSpeed;

  const std::uint32_t forced = forcedSpeed();
  std::uint32_t ofCachedMovie = 0;
  std::int32_t measured = 0;
  for (const MovieChoice& choice : choices.all) {
    const Owned<MRURLRef> url = urlOf(choice, base);
    if (!url) continue;
    if (isHttp(url)) {
      // A forced speed counts only once a choice at an HTTP address turns up; a list without one
      // goes on to the other sources.
      if (forced) return inBytes(forced);
      // What has been loaded already plays at any speed.
      if (kmIsUrlHttpCached(url)) ofCachedMovie = std::max(ofCachedMovie, choice.dataRate);
    }
    const std::string host = hostOf(url);
    // Hosts are looked up in list order until one has a positive speed, and later ones don't
    // replace it.
    if (measured <= 0 && !host.empty()) KMSBandwidthCacheLookup(host.c_str(), &measured);
  }
  if (ofCachedMovie || measured > 0) {
    // A lookup may leave a negative number, which would become a huge speed without the max. With
    // a cached movie of 30000 and 560 measured, the answer is 56000.
    return std::max(ofCachedMovie, inBytes(static_cast<std::uint32_t>(std::max(measured, 0))));
  }
  bool isModem = false;
  std::int32_t usual = 0;
  const bool isKnown = KMSIsModemConnection(nullptr, &isModem) == noErr && !isModem &&
                       KMSGetConnectionSpeed(nullptr, &usual, 0) == noErr;
  return isKnown ? static_cast<std::uint32_t>(usual) : unknownSpeed;
}

// What lies beside a reference movie on a disk needs no connection, and plays at any speed.
std::uint32_t bestRateOnDisk(const MovieChoices& choices, MRURLRef base) {
  std::uint32_t best = 0;
  // Applies only when the reference movie itself lies at a file URL; otherwise 0 leaves the
  // connection's speed to decide.
  if (!base || schemeOf(base) != "file") return best;
  for (const MovieChoice& choice : choices.all) {
    const Owned<MRURLRef> url = urlOf(choice, base);
    // A choice whose data reference gives no URL counts as lying on the disk too.
    if (!url || schemeOf(url) == "file") best = std::max(best, choice.dataRate);
  }
  return best;
}

}  // namespace

OSErr kmGetReferenceDesiredSpeed(const PublicMovieReadState* source, MovieChoiceList list,
                                 std::uint32_t* speed) {
  // The source isn't checked: without one there is no base, and relative addresses are read as
  // they stand. Since the larger speed wins, a movie of 200000 on the disk still fits when the
  // connection gives 5600.
  if (!list || !speed) return paramErr;
  const Owned<MRURLRef> base = kmGetReferenceBaseURL(source);
  *speed = std::max(speedOfConnection(*list, base), bestRateOnDisk(*list, base));
  return noErr;
}

// Gives the fixed usual speed and reads no setting; NULL is accepted and still answers noErr.
OSErr KMGetConnectionSpeedFromPrefs_priv(std::uint32_t* speed) {
  if (speed) *speed = usualConnectionSpeed;
  return noErr;
}
