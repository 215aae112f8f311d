// The procedures that a program has set for a movie, and their end. Callbacks have their own place: movie/time_callbacks.h.
#pragma once

#include "foundation/workplace.h"
#include "kinemo/types.h"
#include "movie/in_use.h"

// Around a call of a procedure that the program has set for a movie.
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

// For a movie that was disposed of, and stays for a while: calls those procedures that wait for the disposal, and then
// none any more.
void endProceduresOf(Movie movie);
// The first step of that: waits for the procedures that other threads are in. After that none begins, also where one that
// waits for this thread stays inside.
void closeProceduresOf(Movie movie);
// False once that has begun, on whatever thread.
bool hasProcedures(Movie movie);
// The last step: they are not called any more. Whoever tells how far an operation is asks before each call.
void forgetProcedures(Movie movie);
// Forgets those of all movies of the thread, which go now. No other thread may be in a call with one of them.
void forgetThreadsProcedures();
// Until no other thread gives one of the thread's movies its turn, or is in one of their procedures. After that none
// begins: the movies may stay for a while.
void waitForTurns();
// Calls those procedures that wait for the end of the thread's movies, also where the thread is just ending: then their
// time bases have left it.
void callAtMoviesDisposal();
