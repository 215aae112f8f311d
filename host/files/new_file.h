#pragma once

#include <string>

#include "host/files/descriptor.h"

// Makes a file and opens it for writing; `errno` is EEXIST when there is something already. One that is
// written beside another file, whose place it is to take, is at no moment for anybody who may not use that
// one, and for all others who may.
Descriptor makeNewFile(const std::string& path);
