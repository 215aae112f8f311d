// Some tracks of a movie have nothing in the part of it that is inserted into another one. They take no space there until
// they play something, or that would become as large as pictures that it does not have.
#pragma once

#include <cstdint>

inline constexpr std::uint16_t trackWasLeftOut = 0x8000;  // one more of TrackType::stateFlags
