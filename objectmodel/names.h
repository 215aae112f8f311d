// Names that scripts read, set and look for.
#pragma once

#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/messages.h"

// Case does not count.
bool isSameName(MRStringRef one, MRStringRef other);

// Leaves a name as the result: of the type 'cstr' or 'pstr', or as a core string when that would lose
// letters.
OSErr setNameResult(ComponentMessage message, OSType type, MRStringRef name);
