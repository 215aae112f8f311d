// Counting what changes about a movie, so that it is known whether there is something to save.
#pragma once

#include <atomic>
#include <cstdint>

#include "movie/records.h"

// User data changes on any thread, so all others count as safely.
inline void countChange(Movie movie) { ++std::atomic_ref((*movie)->changeSeed); }
// 0: none since it was saved.
inline std::uint32_t changesOf(Movie movie) { return std::atomic_ref((*movie)->changeSeed); }
