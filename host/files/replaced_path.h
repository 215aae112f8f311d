#pragma once

#include <string>

#include "host/errors.h"

// What a new file takes the place of when it is saved under this path, which is canonical: see FSFindReplaced.
[[nodiscard]] OSErr replacedPath(const std::string& path, std::string* replaced);
