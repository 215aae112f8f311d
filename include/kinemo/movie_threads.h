// Moving a movie from one thread to another. A movie belongs to the thread that made it: detach it there, then attach it
// on the other thread. It goes on to draw into the same port or graphics world, which must live as long. Only one that
// draws into its thread's own port leaves that behind, and takes the port that is current on its new thread.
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
