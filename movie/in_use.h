// Movies that an operation works on while clients are called.
#pragma once

#include <vector>

#include "kinemo/callbacks.h"
#include "kinemo/types.h"

// A client may dispose of the movie or of its tracks meanwhile, or leave the library, as programs do when the
// user quits. The records stay for as long as this lives, and so does the library.
class MovieInUse {
 public:
  explicit MovieInUse(Movie movie);
  // For what changes one track only.
  explicit MovieInUse(Track track);
  MovieInUse(Movie movie, std::vector<Track> tracks);
  ~MovieInUse();
  MovieInUse(const MovieInUse&) = delete;
  MovieInUse& operator=(const MovieInUse&) = delete;

 private:
  const Movie movie_;
  const std::vector<Track> tracks_;
  const bool isInLibrary_;
};

// For a movie that is to go: true when somebody uses it. Then it goes with the last user.
bool waitsForItsUsers(Movie movie);

// A callback that runs at once may come from the clock. The movie, track or media that it disposes of may just
// be in use on the movie's own thread. So its record is marked, and it goes there with the movie's next turn.
// False on any other thread: it goes at once.
bool leftToNextTurn(Movie movie, bool* goesWithNextTurn);
// A movie that comes to another thread has that turn there.
void bringNextTurn(Movie movie);
// The task of that turn, which each thread has.
void disposeOfMarked(KMSyncTask task);
