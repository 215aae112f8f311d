// How much of a movie's data has arrived. The calls that clients have too are described in
// kinemo/arriving_movies.h.
#pragma once

#include "kinemo/arriving_movies.h"
#include "kinemo/own_plug_ins/supply.h"

// The tables are made anew when they are next needed.
void invalidateMovieTimeTableValidityInfo(Movie movie);
void disposeMovieArrival(Movie movie);

// How a movie arrives. All who tell something of that ask here: load state, playability and its listeners,
// percentages, and players.
struct LoadProgress {
  std::int32_t state;  // of MovieLoadState, as data and importers have it
  TimeValue loaded;    // until when it is there
};
// Flags and exception are those of PrivateGetMovieLoadState.
LoadProgress loadProgressOf(Movie movie, std::uint32_t flags = 0, ComponentInstance except = nullptr);
// Whether the rest comes in time. What has been promised holds until it has been wrong for a moment, since the
// speed of networks goes up and down.
bool playsThrough(Movie movie, const LoadProgress& progress);

Supply supplyOf(Movie movie);

// Why some of its data does not come, if it was found missing before; noErr once the server is back.
[[nodiscard]] OSErr whyMovieDoesNotArrive(Movie movie);

[[nodiscard]] OSErr KMMovieNeedsTimeTable_priv(Movie movie, bool* needs);
[[nodiscard]] OSErr KMMovieNeedsTimeToExtentTable_priv(Movie movie, bool* needs);
[[nodiscard]] OSErr GetMaxLoadedTimeInMovie_priv(Movie movie, TimeValue* time);
[[nodiscard]] OSErr PrivateGetMaxLoadedTimeInMovie_priv(Movie movie, TimeValue* time, std::uint32_t flags,
                                                        ComponentInstance exceptImporter);
[[nodiscard]] OSErr KMGetDataRefMaxFileOffset_priv(Movie movie, OSType dataRefType, Handle dataRef,
                                                   std::int32_t* offset);
[[nodiscard]] OSErr KMCanMoviePlayThrough_priv(Movie movie, const TimeValue* loadedTime,
                                               bool* canPlayThrough);
[[nodiscard]] OSErr SetMovieUseTrackForTimeTableCallBack_priv(Movie movie,
                                                              UseThisTrackForTimeTableUPP procedure,
                                                              Word refCon);
[[nodiscard]] OSErr MakeTrackTimeTable_priv(Track track, Handle offsets, TimeValue start, TimeValue end,
                                            TimeValue increment, std::int16_t first, std::int16_t last,
                                            std::int32_t* rowLength);
[[nodiscard]] OSErr MakeMediaTimeTable_priv(Media media, Handle offsets, TimeValue start, TimeValue end,
                                            TimeValue increment, std::int16_t first, std::int16_t last,
                                            std::int32_t* rowLength);
// The part around a time that is loaded; NULL is the movie's present time. Start -1 when there is none.
[[nodiscard]] OSErr PrivateKMGetLoadedTimeRangeAroundTimeInMovie(Movie movie, const TimeRecord* time,
                                                                 TimeValue* start, TimeValue* duration,
                                                                 std::uint32_t flags,
                                                                 ComponentInstance exceptImporter);

// Lets the monitor look again whether the movie can play through.
void notifyTimeTablesOfRateOrTimeChange(Movie movie);
// Does so when something has happened to it, and for those who listen; movie tasking calls it often.
void reevaluatePlayabilityIfNecessaryFromTaskMovie(Movie movie);

// The status object, made on first use; the second answer belongs to the caller.
KMMovieStatus mvGetMovieStatusObject(Movie movie);
KMMovieStatus mvCopyMovieStatusObject(Movie movie);
void mvReleaseMovieStatusObject(Movie movie);

[[nodiscard]] OSErr KMMovieStatusGetPropertyInfo_priv(KMMovieStatus status, OSType propertyClass,
                                                      OSType property, OSType* type, std::uint32_t* size,
                                                      std::uint32_t* flags);
[[nodiscard]] OSErr KMMovieStatusGetProperty_priv(KMMovieStatus status, OSType propertyClass, OSType property,
                                                  std::uint32_t size, void* value, std::uint32_t* sizeUsed);
[[nodiscard]] OSErr KMMovieStatusSetProperty_priv(KMMovieStatus status, OSType propertyClass, OSType property,
                                                  std::uint32_t size, const void* value);
[[nodiscard]] OSErr KMMovieStatusAddPropertyListener_priv(KMMovieStatus status, OSType propertyClass,
                                                          OSType property,
                                                          KMMovieStatusPropertyListenerUPP listener,
                                                          Word refCon);
[[nodiscard]] OSErr KMMovieStatusRemovePropertyListener_priv(KMMovieStatus status, OSType propertyClass,
                                                             OSType property,
                                                             KMMovieStatusPropertyListenerUPP listener,
                                                             Word refCon);
[[nodiscard]] OSErr KMMovieStatusGetDataContainerPropertyInfo_priv(KMMovieStatus status, std::int32_t index,
                                                                   OSType propertyClass, OSType property,
                                                                   OSType* type, std::uint32_t* size,
                                                                   std::uint32_t* flags);
[[nodiscard]] OSErr KMMovieStatusGetDataContainerProperty_priv(KMMovieStatus status, std::int32_t index,
                                                               OSType propertyClass, OSType property,
                                                               std::uint32_t size, void* value,
                                                               std::uint32_t* sizeUsed);
[[nodiscard]] OSErr KMMovieStatusSetDataContainerProperty_priv(KMMovieStatus status, std::int32_t index,
                                                               OSType propertyClass, OSType property,
                                                               std::uint32_t size, const void* value);
[[nodiscard]] OSErr KMMovieStatusTask_priv(KMMovieStatus status, std::uint32_t flags, std::uint32_t* value);
