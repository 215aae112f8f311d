#include "update/update_check.h"

void DoMovieUpdateCheck_priv(Movie, std::uint32_t) {}
