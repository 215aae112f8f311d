/*
 * Works out how long a presentation waits before it plays, and keeps the answer in a record that
 * is counted by references. A new record is 'auto' until KMSStartMode_ResolveAutoMode makes it a
 * fixed wait ('wall') or instant-on ('inst'). Both setters first fill in their usual or given
 * times and read the debug keys afterwards, so that a key wins.
 */
#include "streaming/presentations/start_modes.h"

#include "foundation/debug_keys.h"
#include "kinemo/streaming_memory.h"
#include "kinemo/streaming_preferences.h"

namespace {

constexpr std::uint32_t connectionIsSlow = 0x40000000;  // decided once and for all
constexpr std::int32_t usualWait = 3000;

// A key that is set replaces the value.
bool replaceByKey(const char* name, std::int32_t* value) {
  std::int32_t found = 0;
  if (!KMDebugKeysGetInteger_priv(name, &found, 0, nullptr, usualDebugKeyMode)) return false;
  *value = found;
  return true;
}
bool replaceByKey(const char* name, bool* value) {
  bool found = false;
  if (!KMDebugKeysGetBoolean_priv(name, &found, false, nullptr, usualDebugKeyMode)) return false;
  *value = found;
  return true;
}

// 0 for instant-on, else why not.
OSType reasonToWait(KMSStartMode* mode, std::uint32_t flags) {
  constexpr std::uint32_t speedDoesNotMatter = 1;
  constexpr std::int32_t slowest = 10000;
  KMSInstantOnSettings settings{};
  // Fails before the record is touched, so its factor stays as it was, -1 in a new one.
  if (KMSPrefsGetInstantOnSettings(&settings, 0) != noErr) return 'none';
  mode->instantOnFactor = static_cast<std::int32_t>(settings.factor);
  // An unknown speed counts as 0 and hence as slow, unless the flag says that speed does not
  // matter.
  if (KMSGetConnectionSpeed(nullptr, &mode->connectionSpeed, 0) != noErr) mode->connectionSpeed = 0;
  if (!(settings.flags & KMSInstantOnSettings::isEnabled)) return 'pref';
  if (flags & speedDoesNotMatter || mode->connectionSpeed >= slowest) return 0;
  // Makes later calls to KMSStartMode_ResolveAutoMode return at once. A speed of 9999 comes here,
  // 10000 does not; a setting that is off has returned earlier and can be decided anew.
  mode->flags |= connectionIsSlow;
  return 'cspd';
}

}  // namespace

OSErr KMSStartMode_New(KMSStartMode** mode) {
  *mode = static_cast<KMSStartMode*>(KMSAllocMemPtr(sizeof(KMSStartMode), kmsAllocCleared));
  // The memory comes cleared, so the times, the speed and the flags are 0. The factor is set to -1
  // because 0 is a usable value.
  if (!*mode) return memFullErr;
  (*mode)->version = 1;
  (*mode)->references = 1;
  (*mode)->mode = 'auto';
  (*mode)->instantOnFactor = -1;
  return noErr;
}
void KMSStartMode_AddRef(KMSStartMode* mode) {
  if (mode) ++mode->references;
}
void KMSStartMode_RemoveRef(KMSStartMode* mode) {
  // A count already at 0 is not lowered again. The last reference frees the record.
  if (mode && mode->references >= 1 && --mode->references == 0) KMSReleaseMemPtr(mode);
}

OSErr KMSStartMode_ResolveAutoMode(KMSStartMode* mode, std::uint32_t flags) {
  if (!mode || mode->flags & connectionIsSlow) return noErr;
  OSType reason = reasonToWait(mode, flags);
  bool isInstantOn = false, waits = false;
  if (replaceByKey("kms_instant_on", &isInstantOn)) reason = isInstantOn ? 0 : 'mkey';
  // Asked second, so a fixed wait prevails when both keys are on. Set to false, this key changes
  // nothing.
  if (replaceByKey("kms_fixed_wait_time", &waits) && waits) reason = 'mkey';
  // Comes first for instant-on too, because it fills in the reason, which
  // KMSStartMode_SetInstantOnMode leaves alone.
  KMSStartMode_SetFixedDurationMode(mode, usualWait, reason ? reason : 'none');
  if (reason == 0) KMSStartMode_SetInstantOnMode(mode, 0);
  return noErr;
}

void KMSStartMode_SetFixedDurationMode(KMSStartMode* mode, std::int32_t milliseconds, OSType reason) {
  mode->mode = 'wall';
  mode->waitTime = milliseconds < 1 ? usualWait : milliseconds;
  mode->timeout = 0;
  mode->reason = reason;
  replaceByKey("kms_wait_time", &mode->waitTime);
}

void KMSStartMode_SetInstantOnMode(KMSStartMode* mode, std::int32_t milliseconds) {
  mode->mode = 'inst';
  mode->waitTime = milliseconds;
  if (milliseconds < 1) {
    mode->waitTime = 1000;
    // Without a known factor and speed the wait stays at 1000 and the media duration is not
    // touched. The same goes for the duration when the caller names a wait.
    if (mode->instantOnFactor != -1 && mode->connectionSpeed != 0) {
      struct Times {
        std::int32_t wait, media;
      };
      // By how much is to be kept in store.
      static constexpr Times slow[] = {{300, 500}, {1000, 1000}, {2000, 2000}};
      static constexpr Times fast[] = {{200, 200}, {500, 500}, {1000, 1000}};
      // Factors up to 32 take the first row, 33 to 65 the second, the rest the third. A factor of
      // 50 gives 1000 and 1000 at a speed of 150000, but 500 and 500 at 300000.
      const int row = mode->instantOnFactor < 33 ? 0 : mode->instantOnFactor <= 65 ? 1 : 2;
      const Times times = (mode->connectionSpeed <= 200000 ? slow : fast)[row];
      mode->waitTime = times.wait;
      mode->mediaDuration = times.media;
    }
  }
  mode->secondTimeout = 2000;
  mode->timeout = 4000;
  std::int32_t factor = 0;
  replaceByKey("kms_ui_timeout", &mode->timeout);
  if (replaceByKey("kms_ui_timeout_factor", &factor)) {
    // The factor counts in tenths of the timeout, which its own key may have replaced just before:
    // 5 makes 2000 out of 4000. The product is formed in 64 bits so that it cannot overflow.
    mode->timeout = static_cast<std::int32_t>(std::int64_t{factor} * (mode->timeout / 10));
  }
  replaceByKey("kms_wait_time", &mode->waitTime);
  replaceByKey("kms_media_duration", &mode->mediaDuration);
}

bool KMSStartMode_DoInstantOnBasedOnRTT(const KMSStartMode* mode) {
  constexpr std::int32_t farAway = 400;
  // A new record holds 0 and so counts as near; 399 still does, 400 does not.
  return mode && mode->roundTripTime < farAway;
}
