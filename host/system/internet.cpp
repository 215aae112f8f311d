#include "host/internet.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <string_view>

namespace {

// The usual names are lower-case. HTTP_PROXY does not count: a web server sets it to what a client sends.
std::string variable(const std::string& name) {
  if (const char* const value = std::getenv(name.c_str())) return value;
  std::string upper = name;
  std::transform(upper.begin(), upper.end(), upper.begin(),
                 [](unsigned char letter) { return static_cast<char>(std::toupper(letter)); });
  const char* const value = name == "http_proxy" ? nullptr : std::getenv(upper.c_str());
  return value ? value : "";
}

}  // namespace

std::string InternetProxy(OSType kind) {
  const bool isSocks = kind == 'sock';
  const std::string url = variable(kind == 'http' ? "http_proxy" : isSocks ? "all_proxy" : "rtsp_proxy");
  if (isSocks && url.rfind("socks", 0) != 0) return "";
  const std::size_t scheme = url.find("://");
  std::string server = scheme == url.npos ? url : url.substr(scheme + 3);
  server = server.substr(0, server.find('/'));
  return server.substr(server.rfind('@') + 1);
}

std::vector<std::string> NoProxyDomains() {
  constexpr char separators[] = ", ";
  std::vector<std::string> domains;
  const std::string list = variable("no_proxy");
  for (std::size_t start = 0; (start = list.find_first_not_of(separators, start)) != list.npos;) {
    const std::size_t end = std::min(list.find_first_of(separators, start), list.size());
    std::string domain = list.substr(start, end - start);
    start = end;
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
