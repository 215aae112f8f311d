// What data says of itself by its contents alone. Opening looks there whatever the name is.
#pragma once

#include <vector>

#include "host/components.h"

// The importers that know the data for theirs without any name or type. `isLate`, which may be NULL: nothing
// is waited for, and it tells whether one of them lacked data that is still on its way.
std::vector<Component> findImportersByContents(Handle dataRef, OSType dataRefType, bool* isLate);

// Whether there is a movie, or a film or sound that an importer knows.
bool opensByContents(Handle dataRef, OSType dataRefType);
