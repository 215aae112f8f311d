// What a URL says about its server.
#pragma once

#include <string>
#include <string_view>

// The host without its port and user, or nothing when the text is no URL. Of "[::1]:554" that is "::1".
inline std::string_view hostOfURL(std::string_view url) {
  const std::size_t scheme = url.find("://");
  if (scheme == url.npos) return {};
  std::string_view server = url.substr(scheme + 3);
  server = server.substr(0, server.find_first_of("/?#"));
  server = server.substr(server.rfind('@') + 1);  // behind the user's name and password
  if (!server.starts_with('[')) return server.substr(0, server.find(':'));
  const std::size_t end = server.find(']');
  return end == server.npos ? std::string_view() : server.substr(1, end - 1);
}
