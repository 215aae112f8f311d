// The movies of each thread, and the timer that lets them play while the program waits in its event loop.
#pragma once

#include "host/events.h"
#include "kinemo/types.h"

struct AppGlobals;

struct MovieListEntry {
  std::uint32_t applicationID;
  Movie movie;
};

// Appends the movie to the calling thread's list; the error of the memory call when there is no room.
[[nodiscard]] OSErr AddMovieToGlobals_priv(Movie movie);
void RemoveMovieFromGlobals_priv(Movie movie);

// The movie's place in the list, from 1; 0 when it is not there.
std::int32_t FindMovieInGlobals_priv(Movie movie);
Movie FindMovieInGlobalsByMediaContextID(const KMUUID* identifier);

std::int32_t GetNumMoviesInGlobals_priv();
// The list itself; `count` may be NULL. NULL before the first movie.
Handle GetMovieListFromGlobals_priv(std::int32_t* count);
// One entry, from 0; an empty one past the end.
MovieListEntry movieListEntry(std::int32_t index);

[[nodiscard]] OSErr KMInstallFrequentTimer_priv();
[[nodiscard]] OSErr KMRemoveFrequentTimer_priv();
// For an application that goes.
void removeFrequentTimer(AppGlobals* globals);
[[nodiscard]] OSErr PrivateKMInstallFrequentTimer();
[[nodiscard]] OSErr PrivateKMRemoveFrequentTimer();
// The timer comes every 0.02 seconds while a movie plays, else once a second. A movie that begins to play, or
// goes elsewhere, calls this so that it need not wait for that.
void wakeFrequentTimer();
void frequentlyTaskMovies(EventLoopTimerRef timer, void* data);
