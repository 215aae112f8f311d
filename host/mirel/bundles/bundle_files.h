// The files of a bundle, for the host's own code.
#pragma once

#include <filesystem>

#include "host/mirel/bundle.h"

// The path of a file in the bundle; empty when there is none.
std::filesystem::path bundleFile(MRBundleRef bundle, const std::string& name);

// The name of the main resource file, whether there is one or not.
std::string resourceFileName(MRBundleRef bundle);

// For tests: from now on the main bundle is that of this program.
void setMainProgram(const std::filesystem::path& program);
