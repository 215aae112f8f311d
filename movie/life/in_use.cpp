#include "movie/in_use.h"

#include "movie/movie.h"
#include "movie/track.h"

MovieInUse::MovieInUse(Movie movie)
    : movie_(movie), tracks_((*movie)->tracks, (*movie)->tracks + (*movie)->trackCount) {
  ++(*movie)->users;
  for (Track track : tracks_) ++(*track)->refCount;
}

MovieInUse::~MovieInUse() {
  for (Track track : tracks_) InternalDisposeTrack_priv(track);
  if (--(*movie_)->users == 0 && (*movie_)->isDisposedLater) DisposeMovie_priv(movie_);
}
