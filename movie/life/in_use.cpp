#include "movie/in_use.h"

#include <memory>
#include <utility>

#include "foundation/app_globals.h"
#include "foundation/movies_error.h"
#include "host/service_role.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/time_callbacks.h"
#include "movie/track.h"

MovieInUse::MovieInUse(Movie movie)
    : MovieInUse(movie, {(*movie)->tracks, (*movie)->tracks + (*movie)->trackCount}) {}

MovieInUse::MovieInUse(Track track) : MovieInUse((*track)->movie, {track}) {}

MovieInUse::MovieInUse(Movie movie, std::vector<Track> tracks)
    : movie_(movie), tracks_(std::move(tracks)), isInLibrary_(GetAppGlobals_priv() != nullptr) {
  ++(*movie)->users;
  for (Track track : tracks_) ++(*track)->refCount;
  if (isInLibrary_) ++GetAppGlobals_priv()->enterCount;
}

MovieInUse::~MovieInUse() {
  const MoviesErrorKeeper error;
  for (Track track : tracks_) InternalDisposeTrack_priv(track);
  if (--(*movie_)->users == 0 && (*movie_)->isDisposedLater) DisposeMovie_priv(movie_);
  if (isInLibrary_) ExitMovies_priv();
}

bool goesOnItsThread(Movie movie, std::function<void()> dispose) {
  if (!IsServiceThread()) return false;
  struct Disposal : KMSyncTaskRecord {
    std::function<void()> dispose;
  };
  constexpr KMSyncTaskUPP run = [](KMSyncTask task) {
    const std::unique_ptr<Disposal> disposal(static_cast<Disposal*>(task));
    disposal->dispose();
  };
  auto disposal = std::make_unique<Disposal>(Disposal{{nullptr, run}, std::move(dispose)});
  if (QueueSyncTaskOnTimeBaseThread_priv(disposal.get(), (*movie)->timeBase) == noErr) disposal.release();
  return true;
}
