#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "host/internet.h"
#include "streaming/network/preference_atoms.h"

namespace {

const unsigned char* pstring(const char* text) { return reinterpret_cast<const unsigned char*>(text); }
std::string text(const unsigned char* string) {
  return {reinterpret_cast<const char*>(string + 1), string[0]};
}

// "udp 554 1 0": protocol, port, flags, seed.
std::string connections(OSType protocol, std::uint32_t flags = 0, std::uint32_t mask = 0) {
  const OwnedHandle found(QRMemNewHandle(0));
  std::int16_t count = 0;
  EXPECT_EQ(KMSPrefsFindConnectionByType(protocol, flags, mask, found, &count), noErr);
  EXPECT_EQ(QRMemGetHandleSize(found), Size{count} * Size{sizeof(KMSTransportPref)});
  std::string result;
  for (int i = 0; i < count; ++i) {
    const KMSTransportPref& one = reinterpret_cast<const KMSTransportPref*>(*Handle{found})[i];
    result.append(reinterpret_cast<const char*>(&one), 4);
    result +=
        std::to_string(one.port) + ' ' + std::to_string(one.flags) + ' ' + std::to_string(one.seed) + ';';
  }
  return result;
}
// "flags port seed name"
std::string proxies(OSType kind, std::uint32_t flags = 0, std::uint32_t mask = 0) {
  const OwnedHandle found(QRMemNewHandle(0));
  std::int16_t count = 0;
  EXPECT_EQ(KMSPrefsFindProxyByType(kind, flags, mask, found, &count), noErr);
  std::string result;
  for (int i = 0; i < count; ++i) {
    const KMSProxyPref& one = reinterpret_cast<const KMSProxyPref*>(*Handle{found})[i];
    result += std::to_string(one.flags) + ' ' + std::to_string(one.port) + ' ' + std::to_string(one.seed) +
              ' ' + text(one.serverName) + ';';
  }
  return result;
}

template <typename Change>
void changePreferences(Change change) {
  Preferences preferences;
  ASSERT_EQ(preferences.error, noErr);
  change(preferences.container());
  EXPECT_EQ(preferences.save(), noErr);
}

class NetworkPreferences : public testing::Test {
 protected:
  NetworkPreferences() {
    for (const char* name :
         {"http_proxy", "rtsp_proxy", "RTSP_PROXY", "all_proxy", "ALL_PROXY", "no_proxy", "NO_PROXY"}) {
      unsetenv(name);
    }
  }
};

}  // namespace

TEST_F(NetworkPreferences, OneConnectionIsActive) {
  KMSTransportPref active;
  EXPECT_EQ(KMSPrefsGetActiveConnection(&active, 'tcp '), paramErr);
  EXPECT_EQ(KMSPrefsGetActiveConnection(&active, 0), noErr);
  EXPECT_EQ(connections(0), "udp 554 1 0;") << "the usual one was stored";
  EXPECT_EQ(KMSPrefsSetActiveConnection('http', 80, 1), noErr);
  EXPECT_EQ(connections(0, kmsPrefActive, kmsPrefActive), "http80 1 0;");
  EXPECT_EQ(connections('udp '), "udp 554 0 1;");
  KMSPrefsSetActiveConnection('http', 8080, 1);
  KMSPrefsSetActiveConnection('http', 9999, 0);
  EXPECT_EQ(connections('http'), "http8080 1 1;");
  EXPECT_EQ(KMSPrefsAddConnectionSetting(0, 1, 1, 1), paramErr);
}

TEST_F(NetworkPreferences, ProxiesMayBeThoseOfTheSystem) {
  EXPECT_EQ(proxies('rtsp'), "2 0 0 ;") << "nothing is stored, and the system has none";
  setenv("rtsp_proxy", "rtsp://user:word@proxy.example:8554/", 1);
  setenv("all_proxy", "socks5://socks.example", 1);
  EXPECT_EQ(proxies('rtsp'), "3 8554 0 proxy.example;");
  EXPECT_EQ(proxies('sock'), "3 0 0 socks.example;");
  EXPECT_EQ(proxies(0, kmsPrefActive, kmsPrefActive), "3 0 0 socks.example;3 8554 0 proxy.example;");
  setenv("rtsp_proxy", "[::1]:8554", 1);
  EXPECT_EQ(proxies('rtsp'), "3 8554 0 [::1];");
  KMSPrefsAddProxySetting('rtsp', 554, kmsPrefActive, 7, pstring("\3own"));
  EXPECT_EQ(proxies('rtsp'), "1 554 7 own;");
}

TEST_F(NetworkPreferences, SomeServersNeedNoProxy) {
  EXPECT_FALSE(KMSSURLNeedsNoProxy("rtsp://a.example/movie", 0));
  setenv("no_proxy", "local.example, .inner.example", 1);
  EXPECT_TRUE(KMSSURLNeedsNoProxy("rtsp://a.inner.example:554/movie", 0));
  EXPECT_FALSE(KMSSURLNeedsNoProxy("rtsp://media.example?@local.example", 0)) << "that is no user's name";
  EXPECT_TRUE(KMSSURLNeedsNoProxy("local.example", 1));
  EXPECT_FALSE(KMSSURLNeedsNoProxy("local.example", 0)) << "this is no URL";
  KMSPrefsSetNoProxyURLs("::1", 0, 0);
  EXPECT_TRUE(KMSSURLNeedsNoProxy("rtsp://user@[::1]:554/movie", 0));
  EXPECT_FALSE(KMSSURLNeedsNoProxy("rtsp://[::1", 0));
  KMSPrefsSetNoProxyURLs(" *.one.example , two.example ,", 0, 0);
  const struct {
    const char* host;
    bool needsNone;
  } cases[] = {{"a.ONE.example", true},  {"a.one.example.org", false}, {"two.example", true},
               {"a.two.example", false}, {"local.example", false},     {"", false}};
  for (const auto& one : cases) EXPECT_EQ(KMSSURLNeedsNoProxy(one.host, 1), one.needsNone) << one.host;
  EXPECT_EQ(KMSPrefsSetNoProxyURLs(nullptr, 0, 0), paramErr);
}

TEST_F(NetworkPreferences, AccountsLieInTheKeychain) {
  TestKeychain keychain;
  Str255 name, password;
  EXPECT_EQ(KMSPrefsFindProxyUserInfoByType('http', 0, 0, name, password), noErr);
  EXPECT_EQ(text(name) + text(password), "");
  EXPECT_EQ(KMSPrefsAddProxyUserInfo('http', 0, 0, pstring("\3Zo\353"), pstring("\4word")), noErr);
  InternetAccount stored;
  EXPECT_EQ(FindInternetAccount('htpx', true, &stored), noErr);
  EXPECT_EQ(stored.name, "Zo\xC3\xAB");
  EXPECT_EQ(KMSPrefsFindProxyUserInfoByType('http', 0, 0, name, password), noErr);
  EXPECT_EQ(text(name) + ':' + text(password), "Zo\353:word");
  EXPECT_EQ(KMSPrefsFindProxyUserInfoByType('ftp ', 0, 0, name, password), paramErr);
  EXPECT_EQ(text(name) + text(password), "");
  EXPECT_EQ(KMSPrefsAddProxyUserInfo('http', 0, 0, nullptr, nullptr), noErr);
  EXPECT_EQ(FindInternetAccount('htpx', true, &stored), keychainItemNotFound);
}

TEST_F(NetworkPreferences, OlderSettingsAreTakenOverOnce) {
  changePreferences([](KMAtomContainer container) {
    KMAtom old = 0;
    const Big<OSType> method = 'sock';
    const Big<std::int32_t> port = 7000;
    struct {
      Str255 name{5, 's', 'o', 'c', 'k', 's'};
      Big<std::int32_t> port{1080};
    } socks;
    EXPECT_EQ(KMInsertChild_priv(container, rootAtom, 'stcm', 1, 0, 0, nullptr, &old), noErr);
    EXPECT_EQ(KMInsertChild_priv(container, old, 'mthd', 1, 0, sizeof method, &method, nullptr), noErr);
    EXPECT_EQ(KMInsertChild_priv(container, old, 'drct', 1, 0, sizeof port, &port, nullptr), noErr);
    EXPECT_EQ(KMInsertChild_priv(container, old, 'sock', 1, 0, sizeof socks, &socks, nullptr), noErr);
    EXPECT_EQ(KMInsertChild_priv(container, old, 'nopr', 1, 0, 11, "two.example", nullptr), noErr);
  });
  EXPECT_EQ(connections(0), "udp 7000 1 0;");
  EXPECT_EQ(proxies(0), "0 0 0 ;1 1080 0 socks;0 0 0 ;");
  EXPECT_TRUE(KMSSURLNeedsNoProxy("two.example", 1));

  // They do not come back over newer ones when a part is missing, but with settings of another version.
  KMSPrefsAddConnectionSetting('udp ', 1, 0, 0);
  changePreferences([](KMAtomContainer container) {
    const KMAtom all = KMFindChildByID_priv(container, rootAtom, 'strp', 1, nullptr);
    EXPECT_EQ(KMRemoveAtom_priv(container, KMFindChildByID_priv(container, all, 'nopr', 1, nullptr)), noErr);
  });
  EXPECT_EQ(connections(0), "udp 1 0 0;");
  changePreferences([](KMAtomContainer container) {
    const KMAtom all = KMFindChildByID_priv(container, rootAtom, 'strp', 1, nullptr);
    const Big<std::uint32_t> other = 1;
    EXPECT_EQ(
        KMSetAtomData_priv(container, KMFindChildByID_priv(container, all, 'vers', 1, nullptr), 4, &other),
        noErr);
  });
  EXPECT_EQ(connections(0), "udp 7000 1 0;");
}

TEST_F(NetworkPreferences, HoldForThisProgramWhereTheyCannotBeKept) {
  for (const char* const folder : {"HOME", "XDG_CONFIG_HOME"}) setenv(folder, "/proc/version/home", 1);
  KMSTransportPref setting{};
  EXPECT_EQ(KMSPrefsGetActiveConnection(&setting, 0), noErr);
  EXPECT_EQ(+setting.port, 554);
  EXPECT_NE(KMSPrefsSetActiveConnection('udp ', 8554, 1), noErr);
  EXPECT_EQ(KMSPrefsGetActiveConnection(&setting, 0), noErr);
  EXPECT_EQ(+setting.port, 8554);
}
