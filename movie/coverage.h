// Which tracks hide others.
#pragma once

#include "movie/records.h"

// Finds out what covers what at a time of the movie, -1 for now, when that has changed.
void CheckCoverage_priv(Movie movie, TimeValue time);

// Looks anew at what covers what when the movie turns round.
void CoverageRateChanged_priv(Movie movie, Fixed newRate);
