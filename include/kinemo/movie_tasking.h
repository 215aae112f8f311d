// Serving movies. A movie plays only while it is served. The library does that while the program waits in its event
// loop, see kinemo/library.h. Elsewhere call MoviesTask often; kinemo/next_task.h tells when the next call is due.
#pragma once

#include "kinemo/types.h"

// For TaskMovie. Media handlers get these too.
enum MovieTaskFlag : std::uint32_t {
  movieTaskMustDraw = 0x8,            // also what is not due
  movieTaskPrecompositeOnly = 0x200,  // only the tracks that come before all others, and nothing is drawn
  movieTaskScreenLocked = 0x400,      // only sound
  movieTaskSkipIdlePass = 0x1000,
  movieTaskCheckPortOrigin = 0x2000,  // draws with the port's origin of the last MoviesTask
};

// What a media handler is told with MediaMoviesTask, beside the flags above.
enum MediaTaskFlag : std::uint32_t {
  mediaTaskMustDraw = 0x8,
  mediaTaskAtEnd = 0x10,      // the movie, or the part of it that plays, is over: its last picture stays
  mediaTaskPreflight = 0x20,  // draw nothing, tell what would be done
  mediaTaskSyncDraw = 0x40,   // the picture must be there when the call returns
  mediaTaskPrecomposite = 0x200,
  mediaTaskIdlePass = 0x800,
};

// What it answers.
enum MediaTaskResult : std::uint32_t {
  mediaTaskDrew = 0x1,
  mediaTaskNeedsDraw = 0x4,          // to a preflight: there is a new picture
  mediaTaskHasInvalidRegion = 0x10,  // MediaGetInvalidRegion says what of the track is new
  mediaTaskWantsIdleActions = 0x20,  // calls for MediaDoIdleActions
  mediaTaskErasedSelf = 0x40,        // it drew nothing, and its place need not be erased
};

extern "C" {

// Runs the callbacks and sync tasks that wait for this thread, and serves one movie, or, for NULL, the
// program's active movies. With a limit of milliseconds the call ends after the movie in which it was
// reached, and the next call goes on behind that.
// What a movie that stands still shows is drawn when the call returns. While it plays, a picture that takes
// long to decode comes with a later call. Neither waits for data that is on its way: who needs every picture
// calls this until GetMovieLoadState answers loadStateComplete, or LoadMovieIntoRam, before he begins.
void MoviesTask(Movie movie, std::int32_t maxMilliseconds);

// Serves one movie once. `outFlags` may be NULL; it receives 0x1 when something was drawn. A call from within
// the movie's own service does nothing.
void TaskMovie(Movie movie, std::uint32_t flags, std::uint32_t* outFlags);

// Whether the movie has come to the end of what it plays, or to the beginning when it plays backward.
bool IsMovieDone(Movie movie);

}  // extern "C"
