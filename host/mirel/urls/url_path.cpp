/*
 * Translates paths between the host's form, with "/" between names, and the colon and backslash
 * forms. pathFromStyle and pathInStyle choose by style, and the helpers do the walking. In colon
 * paths a "/" may be part of a name, so names pass through exchangeColons on both ways.
 */
#include "host/mirel/urls/url_path.h"

#include <algorithm>

#include "host/mirel/url.h"

namespace {

constexpr std::string_view bootVolumeName = "Halden", volumes = "/Volumes/";

std::string replaced(std::string_view text, char find, char with) {
  std::string result(text);
  std::replace(result.begin(), result.end(), find, with);
  return result;
}

// "Halden:a:b" becomes "/a/b", "Disk:a" becomes "/Volumes/Disk/a", and "::a" becomes "../a". With
// isRelative, "a:b" is "a/b" and no volume is looked for.
std::string fromColons(std::string_view path, bool isRelative) {
  std::string result;
  if (path.starts_with(':')) {
    path.remove_prefix(1);
  } else if (!isRelative) {
    // Without a colon find answers npos, and min turns that into the end of the text.
    const std::size_t end = std::min(path.find(':'), path.size());
    const std::string_view volume = path.substr(0, end);
    if (volume != bootVolumeName) result = std::string(volumes) + exchangeColons(volume);
    result += '/';
    path.remove_prefix(std::min(end + 1, path.size()));
  }
  while (!path.empty()) {
    const std::size_t end = std::min(path.find(':'), path.size());
    result += end == 0 ? ".." : exchangeColons(path.substr(0, end));  // "::" leads to the parent
    // Only a colon that was really there gives a "/", so a closing colon, the sign of a folder,
    // survives as a closing "/".
    if (end < path.size()) result += '/';
    path.remove_prefix(std::min(end + 1, path.size()));
  }
  return result;
}

std::string toColons(std::string_view path) {
  if (!path.starts_with('/')) return ":" + exchangeColons(path);
  std::string result;
  // The path must be longer than "/Volumes/" to name a volume: "/Volumes/Disk/a" gives "Disk:a",
  // but "/Volumes" gives "Halden:Volumes".
  if (path.size() > volumes.size() && path.starts_with(volumes)) {
    path.remove_prefix(volumes.size());
  } else {
    result = std::string(bootVolumeName) + ":";
    path.remove_prefix(1);
  }
  return result + exchangeColons(path);
}

bool beginsWithDrive(std::string_view path) {
  // Setting bit 0x20 turns an ASCII capital into its small letter, so "C:" and "c:" both pass.
  return path.size() >= 2 && path[1] == ':' && ((path[0] | 0x20) >= 'a' && (path[0] | 0x20) <= 'z');
}

}  // namespace

// Its own inverse: applied twice it gives the name back.
std::string exchangeColons(std::string_view name) {
  std::string result(name);
  for (char& c : result) c = c == ':' ? '/' : c == '/' ? ':' : c;
  return result;
}

std::optional<std::string> pathFromStyle(std::string_view path, int style, bool isRelative) {
  switch (style) {
    case kMRURLPOSIXPathStyle:
      return std::string(path);
    case kMRURLColonPathStyle:
      return fromColons(path, isRelative);
    case kMRURLWindowsPathStyle:
      // "C:\dir" becomes "/C:/dir", so that a path with a drive begins at the root; pathInStyle
      // takes that "/" away again.
      return (beginsWithDrive(path) ? "/" : "") + replaced(path, '\\', '/');
    default:
      return std::nullopt;
  }
}

std::optional<std::string> pathInStyle(std::string_view path, int style) {
  while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
  switch (style) {
    case kMRURLPOSIXPathStyle:
      return std::string(path);
    case kMRURLColonPathStyle:
      return toColons(path);
    case kMRURLWindowsPathStyle:
      if (path.starts_with('/') && beginsWithDrive(path.substr(1))) path.remove_prefix(1);
      return replaced(path, '/', '\\');
    default:
      return std::nullopt;
  }
}
