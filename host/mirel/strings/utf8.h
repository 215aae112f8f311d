// Mirel's strings as UTF-8, for code that works on bytes.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "host/mirel/object.h"

// Nothing for a NULL string, and for one with half a character in it.
std::optional<std::string> utf8Of(MRStringRef string);

// NULL when the bytes are no UTF-8.
MRStringRef createString(MRAllocatorRef allocator, std::string_view utf8);
