// The clock of image sequences whose frames are shown by hand: it stands still until it is set.
#pragma once

#include <span>

#include "host/components.h"

extern const std::span<const ComponentOperation> frameClockOperations;
