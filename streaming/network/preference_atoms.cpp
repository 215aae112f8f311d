#include "streaming/network/preference_atoms.h"

#include <cstring>
#include <string>

#include "host/drop_error.h"
#include "host/handle_contents.h"

namespace {

constexpr Big<std::uint32_t> version = 2;
constexpr OSType parts[] = {'trns', 'prxy', 'nopr', 'user'};

template <typename Value>
bool read(KMAtomContainer container, KMAtom parent, OSType type, Value* value) {
  const KMAtom atom = KMFindChildByID_priv(container, parent, type, 1, nullptr);
  return atom && KMCopyAtomDataToPtr_priv(container, atom, false, sizeof *value, value, nullptr) == noErr;
}

KMAtom find(KMAtomContainer container, OSType part) {
  const KMAtom all = KMFindChildByID_priv(container, rootAtom, 'strp', 1, nullptr);
  return part && all ? KMFindChildByID_priv(container, all, part, 1, nullptr) : all;
}

OSErr insert(KMAtomContainer container, OSType part, OSType type, OSType id, const void* data,
             std::size_t size) {
  return KMInsertChild_priv(container, find(container, part), type, static_cast<KMAtomID>(id), 0,
                            static_cast<std::int32_t>(size), data, nullptr);
}

// Settings of an older kind, in which the user chose one way for all streams.
struct OldProxy {
  Str255 serverName;
  Big<std::int32_t> port;
};

OSErr takeOver(KMAtomContainer container) {
  const KMAtom old = KMFindChildByID_priv(container, rootAtom, 'stcm', 1, nullptr);
  Big<OSType> method;
  if (!old || !read(container, old, 'mthd', &method)) return noErr;
  constexpr std::uint32_t wasDirect = 3;
  bool isDirect = method == 'drct';
  Big<std::int32_t> port;
  std::uint32_t flags = isDirect ? wasDirect : kmsPrefActive;
  if (!read(container, old, 'drct', &port) || port == usualPort) {
    port = usualPort;
  } else {
    flags = kmsPrefActive;
    isDirect = false;
  }
  const KMSTransportPref connection{'udp ', port, flags, 0};
  OSErr error = insert(container, 'trns', 'conn', 'udp ', &connection, sizeof connection);

  const std::uint32_t base = isDirect ? std::uint32_t{kmsPrefUseSystem} : 0;
  for (OSType kind : {'rtsp', 'sock', 'http'}) {
    OldProxy proxy{};
    std::uint32_t proxyFlags = base;
    if (kind == 'http') {
      if (isDirect) continue;
    } else if (read(container, KMFindChildByID_priv(container, rootAtom, 'stcm', 1, nullptr), kind, &proxy) &&
               method == kind) {
      proxyFlags |= kmsPrefActive;
    }
    const KMSProxyPref made = makeProxy(proxyFlags, proxy.port, 0, proxy.serverName);
    if (error == noErr) error = insert(container, 'prxy', 'prxy', kind, &made, sizeof made);
  }
  if (error != noErr) return error;

  const OwnedHandle list(QRMemNewHandle(0));
  const KMAtom oldList = KMFindChildByID_priv(
      container, KMFindChildByID_priv(container, rootAtom, 'stcm', 1, nullptr), 'nopr', 1, nullptr);
  if (oldList) error = KMCopyAtomDataToHandle_priv(container, oldList, list);
  if (error != noErr) return error;
  const KMSNoProxyPref head{isDirect ? 1u : 0u, 0};
  std::string setting(reinterpret_cast<const char*>(&head), sizeof head);
  setting += bytesIn(list);
  if (setting.size() == sizeof head || setting.back()) setting += '\0';
  return KMSetAtomData_priv(container, find(container, 'nopr'), static_cast<std::int32_t>(setting.size()),
                            setting.data());
}

// Makes what is missing. Settings of another version are given up.
OSErr complete(KMAtomContainer container, bool* hasChanged) {
  OSErr error = noErr;
  KMAtom all = find(container, 0);
  Big<std::uint32_t> its;
  const bool isNew = !all || !read(container, all, 'vers', &its) || its != version;
  if (isNew) {
    if (all) error = KMRemoveAtom_priv(container, all);
    if (error == noErr) error = KMInsertChild_priv(container, rootAtom, 'strp', 1, 0, 0, nullptr, &all);
    if (error == noErr) {
      error = KMInsertChild_priv(container, all, 'vers', 1, 0, sizeof version, &version, nullptr);
    }
  }
  *hasChanged = isNew;
  for (OSType part : parts) {
    if (error != noErr || find(container, part)) continue;
    error = KMInsertChild_priv(container, find(container, 0), part, 1, 0, 0, nullptr, nullptr);
    *hasChanged = true;
  }
  return error == noErr && isNew ? takeOver(container) : error;
}

}  // namespace

KMSProxyPref makeProxy(std::uint32_t flags, std::int32_t port, std::int32_t seed,
                       ConstStr255Param serverName) {
  KMSProxyPref proxy{flags, port, seed, {}};
  if (serverName) std::memcpy(proxy.serverName, serverName, serverName[0] + std::size_t{1});
  return proxy;
}

OSErr KMSPrefsFindOrCreatePrefsAtoms(KMAtomContainer* preferences, KMAtom* all, KMAtom* transports,
                                     KMAtom* proxies, KMAtom* noProxy, KMAtom* user) {
  return withoutExceptions([&]() -> OSErr {
    if (!preferences || !all) return paramErr;
    *preferences = nullptr;
    KMAtomContainer container = nullptr;
    OSErr error = GetKinemoPreferences_priv(&container);
    if (error != noErr) return error;
    bool hasChanged = false;
    error = withoutExceptions([&] { return complete(container, &hasChanged); });
    if (error == noErr && hasChanged) {
      // Whatever the caller does with them, these are to stay.
      dropError("they are read again below", ReleaseKinemoPreferences_priv(container, true));
      error = GetKinemoPreferences_priv(&container);
      if (error != noErr) return error;
    }
    if (error != noErr) {
      dropError("they are only given back", ReleaseKinemoPreferences_priv(container, false));
      return error;
    }
    *preferences = container;
    *all = find(container, 0);
    KMAtom* const atoms[] = {transports, proxies, noProxy, user};
    for (std::size_t i = 0; i < std::size(parts); ++i) {
      if (atoms[i]) *atoms[i] = find(container, parts[i]);
    }
    return noErr;
  });
}
