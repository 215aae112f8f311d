/*
 * Shuts off the procedures and listeners that a movie calls, for one movie or for those in this
 * thread's list. A MovieProcedure enters a movie's procedures under the workplaces lock; closing
 * them sets isClosed under the same lock and then waits for the others inside. The order for a
 * movie that ends is to close and wait, make the calls due at disposal, and only then forget the
 * procedures.
 */
#include "movie/procedures.h"

#include "dataobjects/property_listeners.h"
#include "foundation/movie_list.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "host/service_role.h"
#include "movie/listed_movie.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/time_base.h"
#include "movie/valid.h"
#include "moviefile/movie_status.h"

void forgetProcedures(Movie movie) {
  MovieType& record = **movie;
  record.tasking.drawingComplete.forget();
  record.coverage.uncover.forget();
  record.coverage.cover.forget();
  if (record.loading.arrival)
    dropError("the movie is there", SetMovieUseTrackForTimeTableCallBack_priv(movie, nullptr, {}));
  // The list is emptied but its handle stays with the movie, and disposeHandles frees it later.
  if (const Handle list = record.controller.wiredActionProcs) QRMemSetHandleSize(list, 0);
  stopListeningToAudioDevice(movie);
  removeAllListeners(record.listeners);
  for (std::int32_t i = 0; i < record.trackCount; ++i) {
    TrackType& track = **record.tracks[i];
    track.coverage.transfer.forget();
    removeAllListeners(track.listeners);
  }
}

MovieProcedure::MovieProcedure(Movie movie) : inUse_(movie) {
  {
    // The test and the entry share one lock, so closeProceduresOf cannot set isClosed between
    // them.
    const Lock lock(workplaces);
    if (!inUse_.isRefused() && isMovie(movie)) inside_.enter((*movie)->procedures);
  }
  // Whoever leaves the library waits for those that are inside by then.
  if (!IsServiceThread() && isLibraryLeft()) inside_.leave();
}

bool hasProcedures(Movie movie) {
  const Lock lock(workplaces);
  return !(*movie)->procedures.isClosed;
}

void closeProceduresOf(Movie movie) {
  {
    const Lock lock(workplaces);
    (*movie)->procedures.isClosed = true;
  }
  // This waits with the lock released, since a MovieProcedure needs that lock to be made.
  waitForOthers((*movie)->procedures);
}

void endProceduresOf(Movie movie) {
  closeProceduresOf(movie);
  // This must come before forgetProcedures, which would take away what is to be called here.
  callAtDisposal((*movie)->timeBase);
  forgetProcedures(movie);
}

void forgetThreadsProcedures() {
  for (std::int32_t index = 0; index < GetNumMoviesInGlobals_priv(); ++index) {
    const Movie movie = movieListEntry(index).movie;
    if (isMovie(movie)) forgetProcedures(movie);
  }
}

void waitForTurns() {
  for (std::int32_t index = 0; index < GetNumMoviesInGlobals_priv(); ++index) {
    const ListedMovie listed(index);
    if (!listed.get()) continue;
    waitForOthers((*listed.get())->visits);
    closeProceduresOf(listed.get());
  }
}

void callAtMoviesDisposal() {
  for (std::int32_t index = 0; index < GetNumMoviesInGlobals_priv(); ++index) {
    const ListedMovie listed(index);
    if (listed.get()) callAtDisposal((*listed.get())->timeBase);
  }
}
