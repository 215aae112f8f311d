// The host's own folder, which holds Components, System, Library and Volumes.
#pragma once

#include <filesystem>

// What the environment variable HALDEN_ROOT names (not heeded in a program with special rights), else the
// folder `halden` beside the host's library. An absolute path, the same for the life of the process.
const std::filesystem::path& hostRoot();
