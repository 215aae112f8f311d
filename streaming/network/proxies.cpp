// The proxies among the user's settings for streams, and whom they are not for.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "host/handle_contents.h"
#include "host/internet.h"
#include "host/pascal_text.h"
#include "kinemo/streaming.h"
#include "streaming/network/preference_atoms.h"
#include "streaming/toolkit/internet_texts.h"
#include "streaming/toolkit/texts.h"
#include "ui/interaction.h"

namespace {

// Fills in what the system says.
void followSystem(OSType kind, KMSProxyPref* proxy) {
  *proxy = makeProxy(kmsPrefUseSystem, 0, 0, nullptr);
  if (kind != 'rtsp' && kind != 'sock' && kind != 'http') {
    *proxy = makeProxy(0, 0, -1, nullptr);
    return;
  }
  const std::string server = InternetProxy(kind);
  if (server.empty()) return;
  const std::size_t address = std::min(server.find(']'), server.size());  // "[::1]:8080"
  const std::size_t colon = std::min(server.find(':', address < server.size() ? address : 0), server.size());
  proxy->flags = proxy->flags | kmsPrefActive;
  copyText(std::string_view(server).substr(0, colon), proxy->serverName);
  if (colon < server.size()) proxy->port = std::atoi(server.c_str() + colon + 1);
}

// The keychain's names for the protocols; 0 for another kind.
OSType keychainProtocol(OSType kind) {
  return kind == 'rtsp' ? 'rtsx' : kind == 'sock' ? 'sox ' : kind == 'http' ? 'htpx' : 0;
}

// The keychain speaks UTF-8.
OSErr toKeychain(ConstStr255Param text, std::string* converted) {
  OwnedHandle utf8;
  const OSErr error = KMSConvertBufferToUTF8(text + 1, text[0], utf8.out());
  if (error == noErr) *converted = bytesIn(utf8);
  return error;
}
OSErr fromKeychain(const std::string& text, Str255 converted) {
  OwnedHandle own;
  const OSErr error = KMSConvertUTF8ToBuffer(text.data(), static_cast<std::uint32_t>(text.size()), own.out());
  if (error == noErr) copyText(bytesIn(own), converted);
  return error;
}

std::string_view trimmed(std::string_view text) {
  const std::size_t start = std::min(text.find_first_not_of(' '), text.size());
  text.remove_prefix(start);
  return text.substr(0, text.find_last_not_of(' ') + 1);
}

bool matches(std::string_view host, std::string_view pattern) {
  if (pattern.empty()) return false;
  if (pattern.front() != '*') return isSameText(host, pattern);
  pattern.remove_prefix(1);
  return host.size() >= pattern.size() && isSameText(host.substr(host.size() - pattern.size()), pattern);
}

}  // namespace

OSErr KMSPrefsAddProxySetting(OSType kind, std::int32_t port, std::uint32_t flags, std::int32_t seed,
                              ConstStr255Param serverName) {
  return withoutExceptions([&]() -> OSErr {
    if (kind == 0) return paramErr;
    StreamingPreferences preferences;
    if (preferences.error != noErr) return preferences.error;
    const OSErr error =
        preferences.store(preferences.proxies, 'prxy', kind, makeProxy(flags, port, seed, serverName));
    return error != noErr ? error : preferences.save();
  });
}

OSErr KMSPrefsFindProxyByType(OSType kind, std::uint32_t flags, std::uint32_t mask, Handle found,
                              std::int16_t* count) {
  return withoutExceptions([&]() -> OSErr {
    if (!found || !count) return paramErr;
    *count = 0;
    OSErr error = QRMemSetHandleSize(found, 0);
    bool isThere = false;
    const auto collect = [&](OSType its, KMSProxyPref proxy) {
      isThere = true;
      if (proxy.flags & kmsPrefUseSystem) followSystem(its, &proxy);
      if (error != noErr || (proxy.flags & mask) != (flags & mask)) return;
      error = QRMemPtrAndHand(&proxy, found, sizeof proxy);
      ++*count;
    };
    {
      const StreamingPreferences preferences;
      if (preferences.error != noErr) return preferences.error;
      preferences.visit<KMSProxyPref>(preferences.proxies, 'prxy', kind, collect);
    }
    if (kind != 0 && !isThere && error == noErr) {
      error = KMSPrefsAddProxySetting(kind, 0, kmsPrefUseSystem, 0, nullptr);
      if (error == noErr) collect(kind, makeProxy(kmsPrefUseSystem, 0, 0, nullptr));
    }
    if (error != noErr) {
      QRMemSetHandleSize(found, 0);
      *count = 0;
    }
    return error;
  });
}

OSErr KMSPrefsFindProxyUserInfoByType(OSType kind, std::uint32_t, std::uint32_t, Str255 name,
                                      Str255 password) {
  return withoutExceptions([&]() -> OSErr {
    if (!name || !password) return paramErr;
    name[0] = password[0] = 0;
    const OSType protocol = keychainProtocol(kind);
    if (!protocol) return paramErr;
    InternetAccount account;
    const OSErr error = FindInternetAccount(protocol, KMIsUserInteractionAllowed_priv(), &account);
    if (error == keychainItemNotFound || error == keychainNotAvailable) return noErr;
    if (error != noErr && error != keychainDataNotAvailable) return error;
    const OSErr failed = fromKeychain(account.name, name);
    return failed != noErr ? failed : fromKeychain(account.password, password);
  });
}

OSErr KMSPrefsAddProxyUserInfo(OSType kind, std::uint32_t, std::uint32_t, ConstStr255Param name,
                               ConstStr255Param password) {
  return withoutExceptions([&]() -> OSErr {
    const OSType protocol = keychainProtocol(kind);
    if (!protocol) return paramErr;
    if (!name) {
      const OSErr error = RemoveInternetAccount(protocol);
      return error == keychainItemNotFound ? OSErr{noErr} : error;
    }
    InternetAccount account;
    OSErr error = toKeychain(name, &account.name);
    if (error == noErr && password) error = toKeychain(password, &account.password);
    return error != noErr ? error : SetInternetAccount(protocol, account);
  });
}

OSErr KMSPrefsSetNoProxyURLs(const char* list, std::uint32_t flags, std::int32_t seed) {
  return withoutExceptions([&]() -> OSErr {
    if (!list) return paramErr;
    StreamingPreferences preferences;
    if (preferences.error != noErr) return preferences.error;
    const KMSNoProxyPref head{flags, seed};
    std::string setting(reinterpret_cast<const char*>(&head), sizeof head);
    setting.append(list, std::strlen(list) + 1);
    const OSErr error = KMSetAtomData_priv(preferences.container, preferences.noProxy,
                                           static_cast<std::int32_t>(setting.size()), setting.data());
    return error != noErr ? error : preferences.save();
  });
}

OSErr KMSPrefsGetNoProxyURLs(Handle setting) {
  return withoutExceptions([&]() -> OSErr {
    if (!setting) return paramErr;
    const StreamingPreferences preferences;
    if (preferences.error != noErr) return preferences.error;
    OSErr error = KMCopyAtomDataToHandle_priv(preferences.container, preferences.noProxy, setting);
    if (error != noErr) return error;
    KMSNoProxyPref head{kmsNoProxyPrefUseSystem, -1};
    if (QRMemGetHandleSize(setting) > Size{sizeof head}) {
      std::memcpy(&head, *setting, sizeof head);
      if (!(head.flags & kmsNoProxyPrefUseSystem)) return noErr;
    }
    head.seed = head.seed + 1;
    std::string text(reinterpret_cast<const char*>(&head), sizeof head);
    for (const std::string& domain : NoProxyDomains()) text += domain + ',';
    return QRMemPtrToXHand(text.c_str(), setting, static_cast<Size>(text.size() + 1));
  });
}

bool KMSSURLNeedsNoProxy(const char* url, std::uint32_t flags) {
  return withoutExceptions([&]() -> bool {
    constexpr std::uint32_t isHost = 1;
    if (!url) return false;
    std::int32_t length = mystrlen(url);
    const char* start = url;
    if (!(flags & isHost) && !INet_ParseURLServer(url, length, &start, &length, nullptr, nullptr))
      return false;
    const std::string_view host(start, static_cast<std::size_t>(length));
    const OwnedHandle setting(QRMemNewHandle(0));
    if (host.empty() || KMSPrefsGetNoProxyURLs(setting) != noErr) return false;
    std::string_view list = bytesIn(setting).substr(sizeof(KMSNoProxyPref));
    list = list.substr(0, list.find('\0'));
    while (!list.empty()) {
      const std::size_t comma = std::min(list.find(','), list.size());
      if (matches(host, trimmed(list.substr(0, comma)))) return true;
      list.remove_prefix(std::min(comma + 1, list.size()));
    }
    return false;
  });
}
