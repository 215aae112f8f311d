// How much of a movie's data has arrived: its time tables and its monitor.
#pragma once

#include "kinemo/types.h"

// The time tables are made anew when they are next needed.
void invalidateMovieTimeTableValidityInfo(Movie movie);
void disposeDataRefTimeTables_priv(Handle map, Handle entries, std::int32_t mode);

// Whether the movie's data arrives bit by bit, so that only a time table tells how far it can be played; and
// the same for the table of how far the file must have arrived for each time.
OSErr KMMovieNeedsTimeTable_priv(Movie movie, bool* needs);
OSErr KMMovieNeedsTimeToExtentTable_priv(Movie movie, bool* needs);
// The last movie time whose data is there.
OSErr GetMaxLoadedTimeInMovie_priv(Movie movie, TimeValue* time);
// Whether the movie can play to its end without waiting for data. The loaded time, NULL when the caller does
// not know it, spares looking for it.
OSErr KMCanMoviePlayThrough_priv(Movie movie, const TimeValue* loadedTime, bool* canPlayThrough);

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
