// The bar of the standard movie controller, as long as nobody has said how wide it is.
#pragma once

#include "host/types.h"

inline constexpr Rect usualControllerBar{0, 0, 16, 160};
