// The error numbers that the calls of single subjects answer. Those that any call may meet are in
// kinemo/errors.h, the host's in host/errors.h.
#pragma once

#include "host/types.h"

inline constexpr OSErr plugInLacksCall = -32766;    // it cannot do what is needed here
inline constexpr OSErr workContextMismatch = -123;  // no such context, or a value of another size
inline constexpr OSErr noScreen = -155;
inline constexpr OSErr unknownPixelFormat = -157;    // or a depth that the screen does not have
inline constexpr OSErr noStorageFile = -208;         // the file is something else
inline constexpr OSErr badMovieAtom = -2002;         // damaged, or cut off; also: no state to read it with
inline constexpr OSErr unsuitableComponent = -2005;  // one of another type
inline constexpr OSErr mediaTypeMissing = -2006;     // or the media has no handler
inline constexpr OSErr differentMediaTypes = -2018;
inline constexpr OSErr stoppedByProgress = -2019;  // the progress procedure said so
inline constexpr OSErr movieFileNotOpen = -2021;   // or not by these calls
inline constexpr OSErr noSuchEditState = -2023;
inline constexpr OSErr otherEditState = -2024;    // it belongs to another movie or track
inline constexpr OSErr staleEditState = -2025;    // its movie or track is gone
inline constexpr OSErr userDataNotFound = -2026;  // also: an unknown extension
inline constexpr OSErr noTrackAtIndex = -2028;
inline constexpr OSErr noTrackWithID = -2029;
inline constexpr OSErr noTrackInMovie = -2030;  // the movie does not have this track
inline constexpr OSErr noEditAtIndex = -2033;
inline constexpr OSErr trackDataMissing = -2035;  // it stays disabled
inline constexpr OSErr noTrackReference = -2046;
inline constexpr OSErr noSpriteProperty = -2065;
inline constexpr OSErr otherSpriteBackground = -2066;  // the background is not another sprite layer's
inline constexpr OSErr videoOutputTaken = -2090;
inline constexpr OSErr atomHasChildren = -2102;
inline constexpr OSErr atomTypesDiffer = -2103;
inline constexpr OSErr atomIndexInvalid = -2104;
inline constexpr OSErr atomIDTaken = -2105;
inline constexpr OSErr atomNotFound = -2106;
inline constexpr OSErr containerMissing = -2107;
inline constexpr OSErr atomTypeInvalid = -2108;
inline constexpr OSErr atomHoldsData = -2109;
inline constexpr OSErr needs64BitPlace = -2125;
inline constexpr OSErr transferStalled = -2129;
inline constexpr OSErr transferFailed = -2131;     // no server answers, or not any more
inline constexpr OSErr dataStillArriving = -2149;  // there is too little of it yet
inline constexpr OSErr noActionProcedure = -2157;
inline constexpr OSErr noSoundDescription = -2166;  // it is none, or damaged
inline constexpr OSErr exporterHasNoSettings = -2201;
inline constexpr OSErr notPossibleNow = -2209;         // a second extraction, sound without a context ...
inline constexpr OSErr unknownStreamSelector = -5400;  // or no end of this type
inline constexpr OSErr noConductor = -5401;            // or no table of texts
inline constexpr OSErr unknownStreamData = -5402;      // or no such part of a stream
inline constexpr OSErr dataWithoutConductor = -5403;
inline constexpr OSErr streamingNotSupported = -5405;
inline constexpr OSErr movieDrawsIntoPort = -9458;  // it has no visual context
inline constexpr OSErr mediaIsReordered = -9461;    // frames are not shown in the order of decoding
inline constexpr OSErr propertyNotLookedAt = -9465;
inline constexpr OSErr refusedByPolicy = -9472;  // the movie may not use this data
