// How this computer reaches servers, and the user's passwords for them.
#pragma once

#include <string>
#include <vector>

#include "host/types.h"

struct InternetAccount {
  std::string name, password;
};

// The proxy for 'http', 'htps' (HTTPS), 'rtsp' or 'sock' (SOCKS), as "name:port"; empty when there is none. It
// is what the variables http_proxy, https_proxy, rtsp_proxy and all_proxy say.
std::string InternetProxy(OSType kind);
// The account at that proxy, if the variable names one.
InternetAccount InternetProxyAccount(OSType kind);
// The servers that are reached without a proxy: names, and endings behind a "*". From the variable no_proxy.
std::vector<std::string> NoProxyDomains();

// --- The keychain keeps one account for each protocol. It is the desktop's secret service, through
// libsecret; where that is missing, all calls answer keychainNotAvailable.

inline constexpr OSErr keychainNotAvailable = -25291, keychainItemNotFound = -25300,
                       keychainDataNotAvailable = -25316;

// The user may be asked to unlock the keychain, or else keychainDataNotAvailable tells that it is locked; the
// name is there all the same.
OSErr FindInternetAccount(OSType protocol, bool mayAsk, InternetAccount* account);
OSErr SetInternetAccount(OSType protocol, const InternetAccount& account);
OSErr RemoveInternetAccount(OSType protocol);

// For tests: while it lives, accounts are kept here instead.
class TestKeychain {
 public:
  TestKeychain();
  ~TestKeychain();
  TestKeychain(const TestKeychain&) = delete;
  TestKeychain& operator=(const TestKeychain&) = delete;

  bool isLocked = false;
};
