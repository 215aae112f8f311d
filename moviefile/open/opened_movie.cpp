/*
 * Frames the opening of a movie, new or in place of the client's own. An OpenedMovie is
 * constructed first, check() must succeed before read(), and read() fills the movie, installs the
 * client's listener when opening in place, and then completes it. Client procedures may run
 * meanwhile, so a disposed movie is looked for before answering.
 */
#include "moviefile/open/opened_movie.h"

#include "foundation/movies_error.h"
#include "kinemo/property_listeners.h"
#include "movie/in_use.h"
#include "movie/movie_opening.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/track.h"
#include "moviefile/opening.h"
#include "ui/interaction.h"

OpenedMovie::OpenedMovie(Movie* movie, std::uint32_t flags, const MovieCreationOptions* options)
    : movie_(movie), flags_(flags), options_(options), inUse_(movie && isInPlace() ? *movie : nullptr) {
  // Clears any stale value, so that the destructor and a failed opening find either a real movie
  // or null.
  if (movie && !isInPlace()) *movie = nullptr;
  if (flags & newMovieWithoutUser) interaction_ = KMBeginUserInteractionSuppression_priv();
}

OpenedMovie::~OpenedMovie() {
  if (!(flags_ & newMovieWithoutUser)) return;
  // The movie is marked before the suppression ends, as it may go on loading afterwards.
  if (movie_ && *movie_) (**movie_)->importing.suppressInteraction = true;
  KMEndUserInteractionSuppression_priv(interaction_);
}

OSErr OpenedMovie::check() const {
  return movie_ && (!isInPlace() || *movie_) ? OSErr{noErr} : OSErr{paramErr};
}

OSErr OpenedMovie::read(PublicMovieReadState* state, bool* changed, Handle dataRef, OSType dataRefType) {
  OSErr error =
      PrivateGetMoviePublicMovie_priv(state, movie_, flags_, changed, dataRef, dataRefType, options_);
  if (error == noErr && isInPlace())
    error = installMovieStructureAvailableCallbackIfNecessary(*movie_, options_);
  // A movie that was opened in place of the stored one is complete already.
  const std::uint32_t flags = flags_ | (state->readIntoMovie ? 0u : dontCompleteMedia);
  if (error == noErr) error = PrivateGetMoviePublicMovieComplete_priv(movie_, flags);
  // The movie may have been disposed of during the steps above, which outweighs their own result.
  return answerUnlessGone(error, movie_);
}

OSErr answerUnlessGone(OSErr error, Movie* movie) {
  if (!isDisposedOf(*movie)) return error;
  *movie = nullptr;
  return invalidMovie;
}

void takeBackTracks(Movie movie, std::int32_t countBefore) {
  const MoviesErrorScope steps;
  while (*movie && (*movie)->trackCount > countBefore) {
    // Tracks go from the end, so those the movie had keep their places: with five now and three
    // before, tracks[4] and then tracks[3] are disposed of.
    const std::int32_t count = (*movie)->trackCount;
    DisposeMovieTrack_priv((*movie)->tracks[count - 1]);
    // A count that has not fallen means the disposal is put off; going on would ask for the same
    // track for ever.
    if (*movie && (*movie)->trackCount >= count) return;  // it goes with the movie's next turn
  }
}

OSErr installMovieStructureAvailableCallbackIfNecessary(Movie movie, const MovieCreationOptions* options) {
  if (!movie || !options || !options->structureListener || (*movie)->importing.hasStructureListener) {
    return noErr;
  }
  const OSErr error = KMAddMoviePropertyListener_priv(movie, 'moov', 'mvsa', options->structureListener,
                                                      options->structureRefCon);
  // Set only on success, so that a later call can try again after a failure.
  if (error == noErr) (*movie)->importing.hasStructureListener = true;
  return error;
}

void callMovieStructureAvailableCallbackIfNecessary(Movie movie) {
  // Without listeners nothing is marked as told, so one added later can still hear of it.
  // Otherwise the mark is set before notifying, and a listener that leads back here causes no
  // second call.
  if (!(*movie)->listeners || (*movie)->importing.structureWasTold) return;
  (*movie)->importing.structureWasTold = true;
  notifyMovieListeners(movie, 'moov', 'mvsa');
}
