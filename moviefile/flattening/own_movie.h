// A movie that goes again unless it is kept.
#pragma once

#include <utility>

#include "movie/movie.h"

// Owns one movie, from make() or take(), until keep() hands it on or the destructor disposes of
// it.
class OwnMovie {
 public:
  OwnMovie() = default;
  ~OwnMovie() {
    if (movie_) DisposeMovie_priv(movie_);
  }
  OwnMovie(const OwnMovie&) = delete;
  OwnMovie& operator=(const OwnMovie&) = delete;
  bool make() { return (movie_ = NewMovie_priv(0)) != nullptr; }
  operator Movie() const { return movie_; }
  Movie movie() const { return movie_; }
  Movie keep() { return std::exchange(movie_, nullptr); }
  // Call it only while nothing is held: an earlier movie is not disposed of here.
  void take(Movie movie) { movie_ = movie; }

 private:
  Movie movie_ = nullptr;
};
