// Who may use a file or folder that takes another's place, or stands beside it.
#pragma once

#include <sys/stat.h>

#include "host/errors.h"

// Gives an open file or folder the owner, group and mode of another one. Where that group cannot be given,
// its own group may do what is said here.
OSErr takePermissions(int file, const struct stat& from, mode_t ownGroup = 0);
