// What the library itself changes of a movie, nobody has to save.
#pragma once

#include "movie/records.h"

// While it lives, changes of the movie's tracks and media do not count as changes of the movie.
class UncountedChanges {
 public:
  explicit UncountedChanges(Movie movie) : movie_(movie) { ++(*movie)->seedsFrozen; }
  ~UncountedChanges() {
    if (isMovie(movie_) && (*movie_)->seedsFrozen > 0) --(*movie_)->seedsFrozen;
  }
  UncountedChanges(const UncountedChanges&) = delete;
  UncountedChanges& operator=(const UncountedChanges&) = delete;

 private:
  const Movie movie_;
};
