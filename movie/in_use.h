// Movies, tracks and media that a call works on, and their end.
//
// Who keeps a movie stands in its record (movie/records.h):
//
//   users             the calls that are inside (MovieInUse). Nobody waits for them. Once the movie was disposed of, a bit
//                     beside their number says so: the last one takes it down, and no other thread begins one
//   visits            what whoever disposes of it waits for: calls on the library's own threads, which end nothing, and
//                     turns that threads give it which share their movies (ListedMovie)
//   procedures        those of its program that just run (MovieProcedure). DisposeMovie and ExitMovies wait for them, and
//                     let none begin after that: the program may free what they use. Callbacks are kept by the time base
//   disposer          the thread that takes it down, and may still use it meanwhile
//   goesWithNextTurn  it was disposed of where it cannot go, as on the clock's thread, and goes with its own thread's turn
//
// After ExitMovies it also stays for as long as calls of its thread keep the library (foundation/library_in_use.h).
#pragma once

#include "foundation/library_in_use.h"
#include "foundation/workplace.h"
#include "kinemo/callbacks.h"
#include "kinemo/types.h"

// Clients are called in the middle of most calls. They may dispose of the movie or of its tracks and media, or
// leave the library, as programs do when the user quits. The records stay for as long as this lives, and so
// does the library. Every call of a client keeps its arguments so, see entry/enter.h.
class MovieInUse {
 public:
  // Of something that is not there nothing is kept.
  explicit MovieInUse(Movie movie);
  explicit MovieInUse(Track track);
  explicit MovieInUse(Media media);
  ~MovieInUse();
  MovieInUse(const MovieInUse&) = delete;
  MovieInUse& operator=(const MovieInUse&) = delete;

  // True when another thread disposes of the movie, or has done so: nothing may touch it.
  bool isRefused() const { return isRefused_; }

 private:
  void keep(Movie movie);
  void keep(Track track);
  void keep(Media media);

  friend void forgetProceduresInCall();
  friend bool waitsForItsUsers(Movie movie);
  static std::int32_t ownUses(Movie movie);

  const LibraryInUse library_;
  AtWork visit_;
  Movie movie_ = nullptr;
  const MovieInUse* outer_ = nullptr;  // which this thread is in, too
  bool isRefused_ = false;
};

// Around a call of a procedure that the program has set for a movie. Callbacks have their own place.
//
//   const MovieProcedure call(movie);
//   if (call.mayRun()) procedure(movie, refCon);
class MovieProcedure {
 public:
  explicit MovieProcedure(Movie movie);
  // False when the movie was disposed of on another thread, whose program may have freed what the procedure uses.
  bool mayRun() const { return inside_.isInside(); }

 private:
  const MovieInUse inUse_;
  AtWork inside_;
};

// For a movie that is to go: true when somebody uses it. Then it goes with the last user, and no other thread begins
// to use it. Where others do so now, it waits for the procedures that they are in, and they call none any more.
bool waitsForItsUsers(Movie movie);

// For a movie that ends now: a client who hears of that may still use it on this thread, and dispose of it once more.
void useAsDisposer(Movie movie);

// For what its movie has no longer: it goes with the last user.
void disposeAfterUse(Track track);
void disposeAfterUse(Media media);
// Now. For the movie's own end.
void disposeOfUsed(Movie movie);

// For a movie that was disposed of, and stays for a while: calls those procedures that wait for the disposal, and then
// none any more.
void endProceduresOf(Movie movie);
// The first step of that: waits for the procedures that other threads are in. After that none begins, also where one that
// waits for this thread stays inside.
void closeProceduresOf(Movie movie);
// False once that has begun, on whatever thread.
bool hasProcedures(Movie movie);
// Forgets the procedures of all movies that this thread is in a call with.
void forgetProceduresInCall();
// ... and of all movies of the thread, which go now. No other thread may be in a call with one of them.
void forgetThreadsProcedures();
// Until no other thread gives one of the thread's movies its turn, or is in one of their procedures. After that none
// begins: the movies may stay for a while.
void waitForTurns();
// Calls those procedures that wait for the end of the thread's movies, also where the thread is just ending: then their
// time bases have left it.
void callAtMoviesDisposal();

// A callback that runs at once may come from the clock. The movie, track or media that it disposes of may just
// be in use on the movie's own thread. So its record is marked, and it goes there with the movie's next turn.
// False on any other thread: it goes at once.
bool leftToNextTurn(Movie movie);
bool leftToNextTurn(Track track);
bool leftToNextTurn(Media media);
// On any thread.
void disposeWithNextTurn(Movie movie);
// A movie that comes to another thread has that turn there.
void bringNextTurn(Movie movie);
// For a movie whose thread ends: it belongs to none then. What was left to that thread's next turn goes now.
void abandonMovie(Movie movie);
// The same for whose time it is, on any thread.
void bringNextTurnOf(TimeBase base);
// The task of that turn, which each thread has. Media hear there too of what the clock's thread has changed.
void doWhatWasLeft(KMSyncTask task);

// Frees the record itself, which a call on another thread may just be asking for.
void disposeRecord(Movie movie);
void disposeRecord(Track track);
void disposeRecord(Media media);
