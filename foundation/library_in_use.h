// The library, as far as calls keep it.
#pragma once

struct MoviesPerThreadStorage;

// Around each call that works with films or makes them. A program may leave the library meanwhile, in a
// procedure that is called or on another thread. What a thread has then goes with its last call, and the rest
// with the last call of all. The library's own threads keep nothing: whoever ends something waits for what
// they do with it.
class LibraryInUse {
 public:
  LibraryInUse();
  ~LibraryInUse();
  LibraryInUse(const LibraryInUse&) = delete;
  LibraryInUse& operator=(const LibraryInUse&) = delete;

 private:
  const bool isCounted_;
};

// For a thread that has left the library, whose films may go later, with another call. The program may free at once what
// their procedures use: so callbacks end, those that wait for the disposal are called now, the films get no more turns,
// and the calls that this thread is in call nobody any more.
void endProcedures();
// Whether this thread's films are to go, and get no more turns.
bool isLibraryLeft();
