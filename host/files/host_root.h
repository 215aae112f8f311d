// The host's own folder, which holds Components, System, Library and Volumes.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// What the environment variable HALDEN_ROOT names (not heeded in a program with special rights), else the
// folder `halden` beside the host's library. An absolute path, the same for the life of the process.
const std::filesystem::path& hostRoot();

// Where a path leads here: one that begins with /System, /Library or /Volumes lies in the host's own folder,
// and /Volumes/Halden is the root. Every other path comes back as it was.
std::string hostPath(std::string_view path);
