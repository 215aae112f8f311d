#pragma once

#include <filesystem>

// The user's home folder; empty when there is none.
std::filesystem::path homeFolder();
