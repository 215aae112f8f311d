// How much of a movie's data has arrived: its time tables and its monitor.
#pragma once

#include "kinemo/types.h"

// The time tables are made anew when they are next needed.
void invalidateMovieTimeTableValidityInfo(Movie movie);
void disposeDataRefTimeTables_priv(Handle map, Handle entries, std::int32_t mode);

// Lets the monitor look again whether the movie can play through.
void notifyTimeTablesOfRateOrTimeChange(Movie movie);
// Does so when something has happened to it; movie tasking calls it often.
void reevaluatePlayabilityIfNecessaryFromTaskMovie(Movie movie);
void mvReleaseMovieStatusObject(Movie movie);

// A core object that answers how far the movie has arrived, made on first use; the caller owns a reference.
using KMMovieStatus = struct OpaqueKMMovieStatus*;
KMMovieStatus mvCopyMovieStatusObject(Movie movie);
OSErr KMMovieStatusGetProperty_priv(KMMovieStatus status, OSType propertyClass, OSType property,
                                    std::uint32_t size, void* value, std::uint32_t* sizeUsed);
