// Brackets in which the way of a movie's pictures is not built anew after each change, but once at the end.
// Their calls for others are in output/visual_context.h.
#pragma once

#include <vector>

#include "movie/records.h"

// The brackets that are open, outermost first: the numbers of the bindings that they delay, 0 for none.
using DelayedBindings = std::vector<std::uint32_t>;

// One delay of the binding less: with the last one the chain is built, if it has to be.
OSErr endDelay(Movie movie);
