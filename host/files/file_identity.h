#pragma once

#include <string>

#include "host/file_identity.h"

// Of the item itself when it is a link. A number of 0 when there is none.
FileIdentity identityOf(const std::string& path);
FileIdentity identityFrom(const struct statx& status);
