// How much slower tests run with the sanitizers, and on the emulated machine. Those that try thousands of
// moments try one in so many there: the first machine tries them all.
#pragma once

#include <bit>

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr int slownessOfTests = 3;
#else
inline constexpr int slownessOfTests = std::endian::native == std::endian::big ? 3 : 1;
#endif
