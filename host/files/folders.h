#pragma once

#include <filesystem>

// The user's home folder; empty when there is none.
std::filesystem::path homeFolder();
// Where this user's own plug-ins lie, besides the host's; empty without a home.
std::filesystem::path userComponentsFolder();
// Whether it is there, is the user's own, and nobody else may enter it.
bool isPrivateFolder(const std::filesystem::path& folder);
