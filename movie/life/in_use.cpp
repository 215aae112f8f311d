#include "movie/in_use.h"

#include "foundation/app_globals.h"
#include "foundation/movies_error.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/track.h"

MovieInUse::MovieInUse(Movie movie)
    : movie_(movie), tracks_((*movie)->tracks, (*movie)->tracks + (*movie)->trackCount) {
  ++(*movie)->users;
  for (Track track : tracks_) ++(*track)->refCount;
  ++GetAppGlobals_priv()->enterCount;
}

MovieInUse::~MovieInUse() {
  for (Track track : tracks_) InternalDisposeTrack_priv(track);
  if (--(*movie_)->users == 0 && (*movie_)->isDisposedLater) DisposeMovie_priv(movie_);
  const MoviesErrorKeeper error;
  ExitMovies_priv();
}
