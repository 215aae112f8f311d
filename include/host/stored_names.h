// Names whose encoding nothing tells, as behind a length byte or in user data: they are in Halden Roman, or in
// UTF-8 where that lacks a letter.
#pragma once

#include <string>
#include <string_view>

#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "host/types.h"

Owned<MRStringRef> nameFromStored(std::string_view stored);
std::string storedFormOf(MRStringRef name);
// Behind a length byte. What there is no room for is left out, in whole letters.
void copyStoredName(MRStringRef name, Str255 stored);
