// How an application learns what went wrong. Most calls answer an error; all of them record the first failure
// of the call as the current movies error of the thread. The sticky error keeps the first failure until it is
// cleared; threads that did not call EnterMoviesOnThread share it.
#pragma once

#include "host/errors.h"

// The library's own error numbers, beside the host's.
inline constexpr OSErr noDataHandler = -1856;      // none that can do what is wanted
inline constexpr OSErr unresolvedDataRef = -2000;  // the file is not there, or not yet
inline constexpr OSErr noHandlerFound = -2003;     // no component of the kind that is needed
inline constexpr OSErr handlerNotOpened = -2004;
inline constexpr OSErr invalidMedia = -2008;
inline constexpr OSErr invalidTrack = -2009;
inline constexpr OSErr invalidMovie = -2010;
inline constexpr OSErr invalidDataRef = -2012;
inline constexpr OSErr badDuration = -2014;
inline constexpr OSErr noSampleAtTime = -2015;
inline constexpr OSErr noMoviesOnThread = -2020;  // the library was not entered, or not on this thread
inline constexpr OSErr noSuchSample = -2037;
inline constexpr OSErr noSuchSampleDescription = -2039;
inline constexpr OSErr noMovieFound = -2048;
inline constexpr OSErr noSuchDataRef = -2050;
inline constexpr OSErr propertyDoesNotNotify = -2053;  // nobody can listen to it
inline constexpr OSErr bufferTooSmall = -210;
inline constexpr OSErr badPropertySize = -2184;  // too small to read into, or not that of the value
inline constexpr OSErr propertyIsReadOnly = -2191;
inline constexpr OSErr unsupportedConversion = -2192;  // the value has no such form
inline constexpr OSErr noSuchProperty = -2195;
inline constexpr OSErr propertyNotAvailable = -2200;   // there is such a property, but it has no value now
inline constexpr OSErr otherImageDescription = -2041;  // the image sequence cannot go on with it
inline constexpr OSErr frameMustStandAlone = -8960;    // the compressor takes key frames only
inline constexpr OSErr noCodec = -8961;
inline constexpr OSErr unimplementedEntry = -8962;  // also of a codec
inline constexpr OSErr noFrameData = -8966;         // the client could not load it
inline constexpr OSErr codecAborted = -8967;        // the progress procedure said stop
inline constexpr OSErr cannotShowAgain = -8968;     // the frame was not kept
inline constexpr OSErr damagedFrame = -8969;        // the fault of the data, not of the codec
inline constexpr OSErr noSuchExtension = -8971;     // the image description does not say this
inline constexpr OSErr codecCannotDoIt = -8972;     // draw in the way that is wanted
inline constexpr OSErr codecNotOpened = -8973;
inline constexpr OSErr frameNotScheduled = -8974;  // it cannot wait for its time: show it when that has come
inline constexpr OSErr framesWereFlushed = -8975;  // those that waited; schedule them anew
inline constexpr OSErr emptyImage = -8976;         // nothing of it would show
inline constexpr OSErr frameWasNotShown = -8979;
inline constexpr OSErr noImageBuffer = -8988;
inline constexpr OSErr codecLostBuffers = -8992;  // the next frame makes new ones
inline constexpr OSErr framesOutOfOrder = -8995;  // the frame's time comes before one that waits already
inline constexpr OSErr needs64BitCall = -9464;    // the answer has no room in 32 bits

extern "C" {

using MoviesErrorUPP = void (*)(OSErr error, Word refCon);

// The first failure since the last call of any other operation; reading it clears it. A thread that has called nothing
// yet is told what failed on those that share their movies with it.
OSErr GetMoviesError();

OSErr GetMoviesStickyError();
void ClearMoviesStickyError();

// A procedure that hears of every failure; NULL for none.
void SetMoviesErrorProc(MoviesErrorUPP procedure, Word refCon);

}  // extern "C"
