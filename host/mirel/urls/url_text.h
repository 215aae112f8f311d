// The text of a URL taken apart, in UTF-8.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// The parts without the marks between them. A part that is missing differs from an empty one.
struct UrlText {
  std::optional<std::string> scheme, authority;
  std::string path;
  std::optional<std::string> query, fragment;

  explicit UrlText(std::string_view text);
  std::string text() const;

  // Drops query and fragment.
  void endAtPath();

  // What this text means against a base.
  UrlText resolvedAgainst(const UrlText& base) const;

  // The authority without user and port.
  std::optional<std::string> host() const;

  bool isFile() const;

  // Whether the path is made of names, as opposed to "mailto:somebody" and "data:...".
  bool hasNames() const { return !scheme || authority || path.starts_with('/'); }
};

// Whether every character may stand in a URL.
bool isUrlText(std::string_view text);

// Names with every byte that could mean something else in a URL as "%" and two digits, and back. A path
// keeps its "/".
std::string encodeName(std::string_view name);
std::string encodePath(std::string_view path);
std::string decodePath(std::string_view path);
