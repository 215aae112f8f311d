// Waiting for the disk. A file has its new name for good only when the disk has its folder too.
#pragma once

#include <initializer_list>
#include <set>
#include <string>

#include "host/errors.h"

// Whether the disk has what was written, by what fsync or fdatasync answered. Some cannot wait, and nobody could
// save anything there if that were an error.
bool isFlushed(int result);

[[nodiscard]] OSErr flushFile(const std::string& path);

// The folders that items lie in, and their names. No error where there is no such folder, or a file system
// that cannot wait for one.
std::set<std::string> foldersOf(std::initializer_list<std::string> items);
[[nodiscard]] OSErr flushFolders(const std::set<std::string>& folders);
