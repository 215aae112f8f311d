/*
 * Keeps a per-thread chain of ListedMovie objects, linked from the newest to the outer ones, so
 * that leavePassesWith can leave each pass on this thread that holds a given movie.
 */
#include "movie/listed_movie.h"

#include <utility>

namespace {
constinit thread_local ListedMovie* latestPass = nullptr;
}

ListedMovie::ListedMovie(std::int32_t index)
    : movie_(enterListedMovie(index, &pass_)), link_(this), inUse_(movie_) {}
ListedMovie::Link::Link(ListedMovie* pass) : outer(std::exchange(latestPass, pass)) {}
ListedMovie::Link::~Link() { latestPass = outer; }

void leavePassesWith(Movie movie) {
  for (ListedMovie* each = latestPass; each; each = each->link_.outer) {
    if (each->movie_ == movie) each->pass_.leave();
  }
}
