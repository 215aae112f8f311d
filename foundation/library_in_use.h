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

// For a thread that leaves the library inside of another call, with which its films go. The program may free at once
// what their procedures use: so those that wait for the disposal are called now, and no others any more. Where other
// threads are just at work with the same films, these stay as they are.
void endProceduresInCall();
