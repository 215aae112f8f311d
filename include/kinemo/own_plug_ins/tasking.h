// A further MovieTaskFlag, between movie controllers and media handlers.
#pragma once

#include <cstdint>

// The caller comes again soon: a picture that takes long may come then.
inline constexpr std::uint32_t movieTaskGoesOnLater = 0x10000;
