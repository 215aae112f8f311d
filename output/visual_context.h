// Where a movie's pictures go: a port with its device, or a visual context.
#pragma once

#include "host/grevel/devices.h"
#include "host/grevel/ports.h"
#include "kinemo/types.h"

// A movie keeps its state from its creation to its end.
OSErr movieVisualContextAllocateState(Movie movie);
void movieVisualContextRelease(Movie movie);
void trackVisualContextRelease(Track track);

void SetMovieGWorld_priv(Movie movie, CGrafPtr port, GDHandle device);
OSErr SetMovieVisualContext_priv(Movie movie, KMVisualContext context);

// In between, what the movie shows is not composed anew after each change, but once at the end.
void movieVisualContextBeginDelayRecalc(Movie movie, bool isPending);
void movieVisualContextEndDelayRecalc(Movie movie);

// The same around changes of where the movie is.
void movieVisualContextBeginSpatialChanges(Movie movie);
OSErr movieVisualContextEndSpatialChanges(Movie movie);

// The movie covers another part of the display now.
void movieVisualContextDisplayBoundsRgnChanged(Movie movie);
// Works out anew whether the track has something to show when the movie plays from a time at a rate.
void trackVisualContextUpdateActiveState(Track track, Fixed rate, TimeValue time);

// Builds the chain that composes the pictures anew.
OSErr movieVisualContextRecalc(Movie movie);

// The movie time of the picture that was shown last; a scale of 0 when there was none. -1 when nobody knows.
OSErr movieVisualContextGetLastMovieTime(Movie movie, TimeRecord* time);
