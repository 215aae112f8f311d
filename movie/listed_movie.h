// A movie that a pass through the list of its thread has come to.
#pragma once

#include "foundation/library_in_use.h"
#include "foundation/workplace.h"
#include "kinemo/types.h"
#include "movie/in_use.h"

// Other threads may share the list, and dispose of the movie meanwhile: they wait until this goes.
class ListedMovie {
 public:
  explicit ListedMovie(std::int32_t index);
  Movie get() const { return movie_; }  // NULL: there is none, or it goes just now

 private:
  friend void leavePassesWith(Movie movie);
  // The passes that this thread is in, the latest first.
  struct Link {
    explicit Link(ListedMovie* pass);
    ~Link();
    Link(const Link&) = delete;
    Link& operator=(const Link&) = delete;
    ListedMovie* const outer;
  };

  const LibraryInUse library_;  // first: who takes it down waits for the passes
  AtWork pass_;
  const Movie movie_;
  const Link link_;
  const MovieInUse inUse_;  // the movie may go with that
};

// For a movie that ends on this thread, and its record with it.
void leavePassesWith(Movie movie);

// The movie at a place of the list, in which the caller is at work then.
Movie enterListedMovie(std::int32_t index, AtWork* pass);
