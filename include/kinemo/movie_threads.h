// Moving a movie from one thread to another. A movie belongs to the thread that made it: detach it there,
// then attach it on the other thread. It goes on to draw where SetMovieGWorld said; a movie that was given no
// port takes the one that is current on its new thread, as a new one does.
#pragma once

#include "kinemo/types.h"

extern "C" {

// paramErr when the movie already has a thread; componentNotThreadSafeErr when a media handler is not
// thread-safe.
OSErr AttachMovieToCurrentThread(Movie movie);
// paramErr when it is not this thread's, or its time is tied to that of another movie;
// componentNotThreadSafeErr also when one of its callbacks stays on the thread. After an error the movie
// stays where it was.
OSErr DetachMovieFromCurrentThread(Movie movie);

// Whether the movie belongs to the calling thread, and whether to any. Either address may be NULL.
OSErr GetMovieThreadAttachState(Movie movie, bool* attachedHere, bool* attachedAnywhere);

}  // extern "C"
