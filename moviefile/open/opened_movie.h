// What all ways of opening a movie have in common.
#pragma once

#include "kinemo/opening.h"
#include "kinemo/stored_movies.h"
#include "movie/in_use.h"
#include "movie/movie.h"

// Keeps the library from asking the user anything while a movie is opened that wants it so, and lets the
// movie know at the end.
class OpenedMovie {
 public:
  OpenedMovie(Movie* movie, std::uint32_t flags, const MovieCreationOptions* options);
  ~OpenedMovie();
  OpenedMovie(const OpenedMovie&) = delete;
  OpenedMovie& operator=(const OpenedMovie&) = delete;

  // paramErr when there is no place for the movie, or none to get the content.
  [[nodiscard]] OSErr check() const;
  // Reads and completes the movie. What the state's fill procedure brings begins with the movie atom.
  [[nodiscard]] OSErr read(PublicMovieReadState* state, bool* changed, Handle dataRef, OSType dataRefType);
  Movie movie() const { return *movie_; }

 private:
  bool isInPlace() const { return flags_ & newMovieInPlaceOfThis; }
  Movie* movie_;
  std::uint32_t flags_;
  const MovieCreationOptions* options_;
  std::int32_t interaction_ = 0;
  const MovieInUse inUse_;  // the client's, who may dispose of it in a procedure
};

// The answer to a client who may have disposed of the movie while it was opened, and kept in use: invalidMovie then, and
// no movie.
[[nodiscard]] OSErr answerUnlessGone(OSErr error, Movie* movie);

// After an opening in place of the client's movie has failed: that gets back the tracks that it had, so many.
void takeBackTracks(Movie movie, std::int32_t countBefore);

// Lets the client that opens the movie hear of it when the movie has its tracks; at most once for each movie.
[[nodiscard]] OSErr installMovieStructureAvailableCallbackIfNecessary(Movie movie,
                                                                      const MovieCreationOptions* options);
