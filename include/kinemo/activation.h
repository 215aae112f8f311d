// Active movies, previews, and getting movies ready to play.
#pragma once

#include "kinemo/callbacks.h"
#include "kinemo/types.h"

extern "C" {

// Only active movies are served, drawn and heard. newMovieActive (kinemo/movies.h) opens them so. A movie
// that becomes inactive gives up what it needs to be shown.
void SetMovieActive(Movie movie, bool active);

// Plays the movie's preview and returns when it is over. The procedure, which may be NULL, is called again
// and again meanwhile; true ends the preview. The movie is as it was afterwards, except that one that stood
// still stands where the preview ended.
void PlayMoviePreview(Movie movie, MoviePreviewCallOutUPP callOut, Word refCon);

// Lets the media load and decode what they need to begin at this time, so that the movie starts at once. A
// rate of 0 stands for the preferred one. StartMovie does this by itself.
OSErr PrerollMovie(Movie movie, TimeValue time, Fixed rate);

// The same for media that must fetch their data first, from a network for example. 0: all is ready, and the
// procedure has been called. 1: it will be called from MoviesTask, with the first error. Without a procedure
// the call waits.
OSErr PrePrerollMovie(Movie movie, TimeValue time, Fixed rate, PrePrerollCompleteUPP completion, Word refCon);
// Ends that; the procedure gets the error.
void AbortPrePrerollMovie(Movie movie, OSErr error);

}  // extern "C"
