/*
 * Gives movies their processing time and tells whether a movie is done, passing each request
 * through enter to its private operation.
 */
#include "kinemo/movie_tasking.h"

#include "entry/enter.h"
#include "movie/tasking.h"

void MoviesTask(Movie movie, std::int32_t maxMilliseconds) {
  return enter(MoviesTask_priv, movie, maxMilliseconds);
}
void TaskMovie(Movie movie, std::uint32_t flags, std::uint32_t* outFlags) {
  return enter(TaskMovie_priv, movie, flags, outFlags);
}
bool IsMovieDone(Movie movie) { return enter(IsMovieDone_priv, movie); }
