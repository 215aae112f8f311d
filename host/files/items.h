// An FSRef holds the number of a folder and the name of an item in it. Numbers are given for good, and an FSSpec uses
// the same ones. Paths are those of Linux, without links on the way to the item.
#pragma once

#include <climits>
#include <string>

#include "host/files.h"

// The path behind a reference; empty when it names nothing. The item need not exist any more. It takes no memory: who
// asks whether two files are the same one must not read "no" for want of that.
class ItemPath {
 public:
  explicit ItemPath(const FSRef& item);
  const char* c_str() const { return text_; }
  bool empty() const { return !*text_; }
  operator std::string() const { return text_; }

 private:
  char text_[PATH_MAX + NAME_MAX];
};
inline ItemPath itemPath(const FSRef& item) { return ItemPath(item); }

// The reference of a canonical path. The item need not exist.
FSRef itemAt(const std::string& canonical);

// The same path without links on the way to the item, whose folder must exist (dirNFErr). An item that is a
// link stays one, unless it is a volume or the path ends in "/" and leads to a folder.
[[nodiscard]] OSErr canonicalPath(const std::string& path, std::string* canonical);

// The path of what a path leads to, all links followed. Everything on it must exist.
[[nodiscard]] OSErr realPath(const std::string& path, std::string* real);

// Whether there is an item at a path, if only a link that leads nowhere; and whether it is a folder.
bool itemExists(const std::string& path);
bool isFolder(const std::string& path);
// Whether something lies there that nothing may take the place of: a folder, a pipe or a device.
bool isNoFile(const std::string& path);

// Whether an open file is the one at a path now, links followed.
bool isFileAt(int file, const std::string& path);
// Where an open file lies now, which is `known` if it can be; empty when that name is gone.
std::string pathOfOpenFile(int file, const std::string& known);

// The number of a canonical path, and back; empty for a number that was never given.
std::int32_t numberOfPath(const std::string& canonical);
const std::string& pathOfNumber(std::int32_t number);

// "/a" and "b" make "/a/b", "/" and "b" make "/b". The folder of "/a/b" is "/a", its last part "b".
std::string joinPath(const std::string& folder, const std::string& name);
std::string folderOfPath(const std::string& path);
std::string lastPart(const std::string& path);
