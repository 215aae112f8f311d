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

// For a movie that is to go: true when somebody uses it. Then it goes with the last user, and no other thread begins
// to use it. Where others do so now, it waits for the procedures that they are in, and they call none any more.
bool waitsForItsUsers(Movie movie);

// For a movie that ends now: a client who hears of that may still use it on this thread, and dispose of it once more.
void useAsDisposer(Movie movie);

// For a movie that cannot go here, on any thread: it goes with the next turn of its own one.
void disposeWithNextTurn(Movie movie);
// Whether somebody has disposed of a movie that is kept in use.
bool isDisposedOf(Movie movie);

// For what its movie has no longer: it goes with the last user.
void disposeAfterUse(Track track);
void disposeAfterUse(Media media);
// Now. For the movie's own end.
void disposeOfUsed(Movie movie);

// Forgets the procedures of all movies that this thread is in a call with.
void forgetProceduresInCall();

// Frees the record itself, which a call on another thread may just be asking for.
void disposeRecord(Movie movie);
void disposeRecord(Track track);
void disposeRecord(Media media);
