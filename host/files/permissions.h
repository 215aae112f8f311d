// Who may use a file or folder that takes another's place, or stands beside it.
#pragma once

#include <sys/stat.h>

#include <string>

#include "host/errors.h"

// Gives an open file or folder the owner, group and mode of another one. Where that group cannot be given,
// its own group may do what is said here.
OSErr takePermissions(int file, const struct stat& from, mode_t ownGroup = 0);

// What single users and groups may do beside the owner and the group, as Linux keeps it. Empty for most files.
std::string singleRights(const std::string& path);
// The same for a file that is to take the place of one with such rights.
OSErr takePermissions(int file, const struct stat& from, const std::string& rights);

// Notes about a file that programs keep beside it, such as tags and comments in file managers, go on to an open one that
// is to take its place. Not all disks have them.
void takeNotes(int file, const std::string& from);
