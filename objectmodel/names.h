// Names that scripts read, set and look for.
#pragma once

#include <string>
#include <string_view>

#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/messages.h"

// Where nothing says how a name is written, as in user data, it is in Halden Roman, or in UTF-8 where that
// lacks a letter.
Owned<MRStringRef> nameFromStored(std::string_view stored);
std::string storedFormOf(MRStringRef name);

// Case does not count.
bool isSameName(MRStringRef one, MRStringRef other);

// Leaves a name as the result: of the type 'cstr' or 'pstr', or as a core string when that would lose
// letters.
OSErr setNameResult(ComponentMessage message, OSType type, MRStringRef name);
