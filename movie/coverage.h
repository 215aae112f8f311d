// Which tracks hide others.
#pragma once

#include "movie/records.h"

// Looks anew at what covers what when the movie turns round.
void CoverageRateChanged_priv(Movie movie, Fixed newRate);
