// How well a film is supplied that plays while its data is on its way: 'supl' of its status, as
// kinemo/arriving_movies.h has it.
#pragma once

#include <cstdint>

// What is there of a movie from its present time on, in the direction in which it plays.
enum class Supply : std::int32_t {
  neverComes = -1,  // more
  none,             // hardly anything, but more will come
  little,
  enough,  // to play for some seconds, or to the end
};

// A player that looks at least so often stands still before its film comes to where data is missing.
inline constexpr double secondsOfLittle = 0.2;
