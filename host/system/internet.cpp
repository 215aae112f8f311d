/*
 * Reads the proxy settings from environment variables. InternetProxy() and InternetProxyAccount()
 * split the same text at its last "@" into server and account, and NoProxyDomains() turns the list
 * of exceptions into names and patterns.
 */
#include "host/internet.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

namespace {

// The usual names are lower-case. HTTP_PROXY does not count: a web server sets it to what a client sends.
std::string variable(const std::string& name) {
  // A lower-case variable that is set but empty still counts and hides the upper-case one.
  if (const char* const value = std::getenv(name.c_str())) return value;
  std::string upper = name;
  std::transform(upper.begin(), upper.end(), upper.begin(),
                 [](unsigned char letter) { return static_cast<char>(std::toupper(letter)); });
  const char* const value = name == "http_proxy" ? nullptr : std::getenv(upper.c_str());
  return value ? value : "";
}

// "name:password@server:port", as far as it says so much.
std::string proxyVariable(OSType kind) {
  const bool isSocks = kind == 'sock';
  const std::string url = variable(kind == 'http'   ? "http_proxy"
                                   : kind == 'htps' ? "https_proxy"
                                   : isSocks        ? "all_proxy"
                                                    : "rtsp_proxy");
  // all_proxy can name a proxy of another kind, so it counts only with a scheme such as "socks5".
  if (isSocks && url.rfind("socks", 0) != 0) return "";
  const std::size_t scheme = url.find("://");
  const std::string whole = scheme == url.npos ? url : url.substr(scheme + 3);
  return whole.substr(0, whole.find('/'));
}

// Behind a "%" stand the two digits of a byte.
std::string withoutEscapes(const std::string& text) {
  std::string plain;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const std::string digits = text.substr(i + 1, 2);
    // Both digits are checked first, so std::stoi cannot fail. "p%40ss" becomes "p@ss", while
    // "100%" stays as it is.
    const bool isEscape = text[i] == '%' && digits.size() == 2 &&
                          digits.find_first_not_of("0123456789abcdefABCDEF") == digits.npos;
    plain += isEscape ? static_cast<char>(std::stoi(digits, nullptr, 16)) : text[i];
    if (isEscape) i += 2;
  }
  return plain;
}

}  // namespace

std::string InternetProxy(OSType kind) {
  const std::string server = proxyVariable(kind);
  // Without an "@" rfind() gives npos, and npos + 1 is 0: the whole text is the server.
  return server.substr(server.rfind('@') + 1);
}

InternetAccount InternetProxyAccount(OSType kind) {
  const std::string server = proxyVariable(kind);
  const std::size_t end = server.rfind('@');
  if (end == server.npos) return {};
  const std::string account = server.substr(0, end);
  // The first colon ends the name, so a password may contain others. Escapes are undone only after
  // the split, so that an escaped colon does not divide the text.
  const std::size_t colon = std::min(account.find(':'), account.size());
  return {withoutEscapes(account.substr(0, colon)),
          colon < account.size() ? withoutEscapes(account.substr(colon + 1)) : ""};
}

std::vector<std::string> NoProxyDomains() {
  constexpr char separators[] = ", ";
  std::vector<std::string> domains;
  const std::string list = variable("no_proxy");
  for (std::size_t start = 0; (start = list.find_first_not_of(separators, start)) != list.npos;) {
    const std::size_t end = std::min(list.find_first_of(separators, start), list.size());
    std::string domain = list.substr(start, end - start);
    start = end;
    // ".example.com" and "example.com" both give "example.com" and "*.example.com"; an entry that
    // starts with "*" is passed on as it is.
    if (domain.front() != '*') {
      // A name stands for its subdomains too.
      if (domain.front() == '.') domain.erase(0, 1);
      domains.push_back(domain);
      domain = "*." + domain;
    }
    domains.push_back(domain);
  }
  return domains;
}
