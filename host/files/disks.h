// The disks on which users keep files: plugged in, or mounted below their home or beside the system.
#pragma once

#include <string>
#include <vector>

// The folders at which they are mounted, without the one that holds the system and those of servers, which may
// not answer. The table has the form of /proc/self/mounts.
std::vector<std::string> foldersOfDisks(const char* table = "/proc/self/mounts");
