// "file" URLs for the host's own code, with paths as bytes: a file's name need not be UTF-8.
#pragma once

#include <optional>
#include <string>

#include "host/mirel/url.h"

// The path that a "file" URL leads to; nothing for another URL, and for a path that no file can have.
std::optional<std::string> pathOfFileUrl(MRURLRef url);

// The URL of a path that begins at the root.
MRURLRef createFileUrl(MRAllocatorRef allocator, std::string path, bool isFolder);
