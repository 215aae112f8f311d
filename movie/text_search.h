// Finding text inside the library. The call is described in kinemo/text_search.h.
#pragma once

#include "kinemo/text_search.h"
#include "kinemo/types.h"

OSErr MovieSearchText_priv(Movie movie, const void* text, Size size, std::uint32_t flags, Track* track,
                           TimeValue* time, std::int32_t* offset);
