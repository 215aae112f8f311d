// What data references say without being opened.
#pragma once

#include "host/file_identity.h"
#include "host/files.h"
#include "kinemo/types.h"

// The file that a data reference leads to; false when it is none.
bool findFile(Handle dataRef, OSType type, FSRef* file);
// Whether it is one to a file.
bool leadsToFile(Handle dataRef, OSType type);
// Files are renamed and replaced, on servers too.
bool canMove(OSType type);
// A film can be opened by the name of a link, and saved by its own.
FileIdentity identityBehindLinks(FSRef file);
