// What the window server says about itself.
#pragma once

#include <cstdint>

// The state of one of its operations; 0: not available.
std::uint32_t PVSServerOperationState(std::int32_t operation);
