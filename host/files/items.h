// The table of items: every path that was named has a number, which an FSRef holds. A folder's number is the
// one that specifications use. Paths are those of Linux, without links on the way to the item.
#pragma once

#include <string>

#include "host/files.h"

// The path behind a reference; empty when it names nothing. The item need not exist any more.
std::string itemPath(const FSRef& item);

// The reference of the item at a path, which need not exist; its folder must (dirNFErr).
OSErr refFromPath(const std::string& path, FSRef* item);
