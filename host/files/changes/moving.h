#pragma once

#include <string>

#include "host/errors.h"

// Gives a file another name on its volume. Nothing that is there may go for it, also on volumes that know no
// such request: dupFNErr.
[[nodiscard]] OSErr moveWithoutReplacing(const std::string& from, const std::string& to);
