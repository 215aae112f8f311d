// How much of a movie's data has arrived: its time tables and its monitor.
#pragma once

#include "kinemo/types.h"

// The time tables are made anew when they are next needed.
void invalidateMovieTimeTableValidityInfo(Movie movie);
void disposeDataRefTimeTables_priv(Handle map, Handle entries, std::int32_t mode);

// Lets the monitor look again whether the movie can play through.
void notifyTimeTablesOfRateOrTimeChange(Movie movie);
void mvReleaseMovieStatusObject(Movie movie);
