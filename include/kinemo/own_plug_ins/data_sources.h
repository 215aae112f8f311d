// What data handlers read, whatever has its name by now. These are their properties, of class 'dhlr'.
#pragma once

#include "host/types.h"

// Those have it whose data can be replaced while they read it: an std::int32_t that nothing else in this
// process has. For a file it is the number of the fork (kinemo/files.h), for other data one above INT16_MAX;
// 0 when nothing is known of the data yet. A handler that is set to it reads the same data, whatever its data
// reference leads to.
inline constexpr OSType dataHandlerSource = 'srce';

// Get: a new data reference by which every program finds the data that is read here, or nothing, whatever has
// its name by then.
inline constexpr OSType dataHandlerBoundRef = 'bndr';

// A byte, other than 0 while a movie is opened from where it lies: what others still have open of an earlier
// time is not good enough for it. Later it takes part in what they have.
inline constexpr OSType dataHandlerOpensAnew = 'anew';

// A byte, set before the data reference: other than 0 when no server may hand on to another one. Such data is not
// there: refusedByPolicy.
inline constexpr OSType dataHandlerStaysOnSite = 'site';

// A byte, get: whether somebody else seems to be writing the data still. A handler that gets it from a server asks
// there for what has been added; whoever reads to the end looks again from time to time.
inline constexpr OSType dataHandlerGrows = 'grow';

// A byte, set: other than 0 when data in memory is to stay there for good, though nobody reads it any more.
inline constexpr OSType dataHandlerStays = 'stay';
