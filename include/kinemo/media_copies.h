// Media data in memory, which a movie that is saved could not find again: it is copied into the movie's file.
#pragma once

#include "host/types.h"

// For MediaSetPrivateInfo: the data behind one data reference has a copy in the file where the movie is being
// stored. `value` is the reference's index, `second value` the address of the 64-bit offset at which the copy
// begins. The handler then stores the samples as lying there, until the address is NULL.
inline constexpr OSType mediaDataHasCopy = 'dcpy';
