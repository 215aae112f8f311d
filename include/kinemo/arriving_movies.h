// Movies whose data is still on its way: how far they can be played.
//
// A movie's data handlers tell how many bytes have arrived. From the places of its samples the library works
// out how much movie time that is, and whether the rest comes fast enough.
#pragma once

#include "host/mirel/object.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"

extern "C" {

// --- How far the movie is there

// Whether some of the movie is still missing.
OSErr KMMovieNeedsTimeTable(Movie movie, bool* needs);
// Whether data handlers keep parts of the movie's data, of which others may be missing.
OSErr KMMovieNeedsTimeToExtentTable(Movie movie, bool* needs);

// The movie time until which all is there. The second form leaves out an importer, which may be NULL, and with
// flag 0x2 all importers that still load the movie.
OSErr GetMaxLoadedTimeInMovie(Movie movie, TimeValue* time);
OSErr PrivateGetMaxLoadedTimeInMovie(Movie movie, TimeValue* time, std::uint32_t flags,
                                     ComponentInstance exceptImporter);
// How many bytes of a data reference the movie uses, at most 0x7FFFFFFF. paramErr when all of it is there,
// invalidDataRef when the movie does not use it.
OSErr KMGetDataRefMaxFileOffset(Movie movie, OSType dataRefType, Handle dataRef, std::int32_t* offset);

// Whether the movie can play to its end without waiting for data. The loaded time, NULL when the caller does
// not know it, spares looking for it.
OSErr KMCanMoviePlayThrough(Movie movie, const TimeValue* loadedTime, bool* canPlayThrough);

// Which tracks count: those for which the procedure answers true, without one (NULL) those that are enabled.
OSErr SetMovieUseTrackForTimeTableCallBack(Movie movie, UseThisTrackForTimeTableUPP procedure, Word refCon);
inline const auto useAllTracksForTimeTable = reinterpret_cast<UseThisTrackForTimeTableUPP>(std::intptr_t{-1});

// Fill a handle with a row of numbers for each data reference from `first` to `last`, counted from 1: how
// many bytes of it are needed until each step of time. `rowLength` tells how long a row is. badDuration for
// no time.
OSErr MakeTrackTimeTable(Track track, Handle offsets, TimeValue start, TimeValue end, TimeValue increment,
                         std::int16_t first, std::int16_t last, std::int32_t* rowLength);
OSErr MakeMediaTimeTable(Media media, Handle offsets, TimeValue start, TimeValue end, TimeValue increment,
                         std::int16_t first, std::int16_t last, std::int32_t* rowLength);

// --- The movie's status, a core object that is read from the movie property 'moov'/'stat'
//
// Its properties, of class 'moov': 'ply?' int32_t, the playability (1000 loading, 2000 loaded, 10000
// playable, 20000 plays through, 100000 complete); '%ply' and '%pth' int32_t, how near it is to the last but
// one and last but two of these, in percent; 'plcc' bool, whether that may still change; 'drat' int32_t,
// bytes that a second of the movie needs; 'lotr' two TimeValues, start and duration of the part around the
// present time that is loaded; 'supl' int32_t, how much there is to play from the present time on: 2 for some
// seconds or to the end, 1 less, 0 hardly any, -1 none, for good. Of class 'mvSt': 'udcC' int32_t, the
// number of its data references of which parts are kept. None can be set, and listeners are the movie's.
//
// -1 after the movie has been disposed of.
using KMMovieStatus = struct OpaqueKMMovieStatus*;

MRTypeID KMMovieStatusGetTypeID();
OSErr KMMovieStatusGetPropertyInfo(KMMovieStatus status, OSType propertyClass, OSType property, OSType* type,
                                   std::uint32_t* size, std::uint32_t* flags);
OSErr KMMovieStatusGetProperty(KMMovieStatus status, OSType propertyClass, OSType property,
                               std::uint32_t size, void* value, std::uint32_t* sizeUsed);
OSErr KMMovieStatusSetProperty(KMMovieStatus status, OSType propertyClass, OSType property,
                               std::uint32_t size, const void* value);
OSErr KMMovieStatusAddPropertyListener(KMMovieStatus status, OSType propertyClass, OSType property,
                                       KMMovieStatusPropertyListenerUPP listener, Word refCon);
OSErr KMMovieStatusRemovePropertyListener(KMMovieStatus status, OSType propertyClass, OSType property,
                                          KMMovieStatusPropertyListenerUPP listener, Word refCon);
// Properties of one data reference, counted from 1: class 'dhlr' is the data handler's, and 'mvSt'/'dhlr' the
// data handler itself.
OSErr KMMovieStatusGetDataContainerPropertyInfo(KMMovieStatus status, std::int32_t index,
                                                OSType propertyClass, OSType property, OSType* type,
                                                std::uint32_t* size, std::uint32_t* flags);
OSErr KMMovieStatusGetDataContainerProperty(KMMovieStatus status, std::int32_t index, OSType propertyClass,
                                            OSType property, std::uint32_t size, void* value,
                                            std::uint32_t* sizeUsed);
OSErr KMMovieStatusSetDataContainerProperty(KMMovieStatus status, std::int32_t index, OSType propertyClass,
                                            OSType property, std::uint32_t size, const void* value);
// Looks again how the movie is doing, once somebody has asked. `value` becomes 0.
OSErr KMMovieStatusTask(KMMovieStatus status, std::uint32_t flags, std::uint32_t* value);

// --- For the system's log: what the user did with an arriving movie, at what playability and movie time.
// paramErr when all of it is there. The last two arguments mean nothing.
OSErr KMStreamingQOSLogPlay(Movie movie, std::int32_t level, float seconds, std::int32_t a, std::int32_t b);
OSErr KMStreamingQOSLogPause(Movie movie, std::int32_t level, float seconds, std::int32_t a, std::int32_t b);
// The player waits for data.
OSErr KMStreamingQOSLogPauseToBuffer(Movie movie);

}  // extern "C"
