// Where the running test may write.
#pragma once

#include <filesystem>

// A fresh folder of this process: halden/ (the host's own folder, HALDEN_ROOT), home/, tmp/, config/.
// It is removed at the end.
const std::filesystem::path& scratchFolder();

// Where packages install plug-ins: for everybody when the superuser runs the tests, else in the user's own
// folder.
std::filesystem::path plugInFolder();
