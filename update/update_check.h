// Looking for newer components.
#pragma once

#include "kinemo/types.h"

// Without a movie the check runs at once.
void DoMovieUpdateCheck_priv(Movie movie, std::uint32_t flags);
