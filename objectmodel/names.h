// Names that scripts read, set and look for.
#pragma once

#include "host/mirel/owned.h"
#include "host/mirel/string.h"
#include "kinemo/messages.h"

// Case does not count.
bool isSameName(MRStringRef one, MRStringRef other);

// Leaves a name as the result, with all of its letters.
[[nodiscard]] OSErr setNameResult(ComponentMessage message, const Owned<MRStringRef>& name);
