// The atoms in which the network settings lie: 'strp' with a version, and in it 'trns' with a 'conn' for each
// protocol, 'prxy' with a 'prxy' for each kind, and 'nopr'.
#pragma once

#include <utility>

#include "foundation/atoms.h"
#include "foundation/preferences.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/streaming_preferences.h"

// Holds the preferences until the end of the scope.
class StreamingPreferences {
 public:
  StreamingPreferences() {
    error = KMSPrefsFindOrCreatePrefsAtoms(&container, &all, &transports, &proxies, &noProxy, nullptr);
  }
  ~StreamingPreferences() { dropError("they are only given back", release(false)); }
  StreamingPreferences(const StreamingPreferences&) = delete;
  StreamingPreferences& operator=(const StreamingPreferences&) = delete;
  [[nodiscard]] OSErr save() { return release(true); }

  // Stores the settings of a protocol or kind in place of those that it had.
  template <typename Setting>
  [[nodiscard]] OSErr store(KMAtom parent, OSType type, OSType id, const Setting& setting) {
    const KMAtom atom = KMFindChildByID_priv(container, parent, type, static_cast<KMAtomID>(id), nullptr);
    return atom ? KMSetAtomData_priv(container, atom, sizeof setting, &setting)
                : KMInsertChild_priv(container, parent, type, static_cast<KMAtomID>(id), 1, sizeof setting,
                                     &setting, nullptr);
  }
  // Calls `visit` with each setting of a protocol or kind, or with 0 with all. Damaged ones are passed over.
  template <typename Setting, typename Visit>
  void visit(KMAtom parent, OSType type, OSType id, Visit visit) const {
    KMAtomID its = 0;
    for (std::int16_t i = 1; const KMAtom atom = KMFindChildByIndex_priv(container, parent, type, i, &its);
         ++i) {
      Setting setting;
      if ((id == 0 || its == static_cast<KMAtomID>(id)) &&
          KMCopyAtomDataToPtr_priv(container, atom, false, sizeof setting, &setting, nullptr) == noErr) {
        visit(static_cast<OSType>(its), setting);
      }
    }
  }

  KMAtomContainer container = nullptr;
  KMAtom all = 0, transports = 0, proxies = 0, noProxy = 0;
  OSErr error;

 private:
  [[nodiscard]] OSErr release(bool save) {
    const KMAtomContainer held = std::exchange(container, nullptr);
    return held ? ReleaseKinemoPreferences_priv(held, save) : noErr;
  }
};

constexpr std::int32_t usualPort = 554;
KMSProxyPref makeProxy(std::uint32_t flags, std::int32_t port, std::int32_t seed,
                       ConstStr255Param serverName);
