// Media information atoms, see atoms.h.
#pragma once

#include "host/components.h"

extern const ComponentOperation readMediaInfo, writeMediaInfo;
