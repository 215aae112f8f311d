// The text of data references and paths, for the files that make them and ask about them.
#pragma once

#include "host/mirel/mirel.h"

// The text of a 'url ' reference; NULL when it is no ASCII text.
Owned<MRStringRef> textOfURLReference(Handle dataRef);

// Two parts with one separator between them, unless the first part ends with it.
Owned<MRStringRef> joinedPath(MRStringRef folder, char separator, MRStringRef rest);
