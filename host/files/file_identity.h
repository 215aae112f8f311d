#pragma once

#include <string>

#include "host/file_identity.h"

// Of the item itself when it is a link. A number of 0 when there is none.
FileIdentity identityOf(const std::string& path);
FileIdentity identityFrom(const struct statx& status);

// Of what a link leads to.
FileIdentity identityBehind(const std::string& path);
// Also when it was written since, and the disk does not know when files were made.
bool leadsTo(const std::string& path, const FileIdentity& file);
