// The table of items: every path that was named has a number, which an FSRef holds. A folder's number is the
// one that an FSSpec uses. Paths are those of Linux, without links on the way to the item.
#pragma once

#include <string>

#include "host/files.h"

// The path behind a reference; empty when it names nothing. The item need not exist any more.
const std::string& itemPath(const FSRef& item);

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
