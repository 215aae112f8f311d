// Where logs lie: in the folder that a debug key names, else among the user's preferences.
#pragma once

#include <string>

#include "host/files.h"

inline constexpr std::uint32_t logKeyMode = 0xA98A;  // of the debug keys for logs

// The file need not be there yet; its folder is made.
[[nodiscard]] OSErr findLogFile(std::string name, FSSpec* file);
