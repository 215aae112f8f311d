#include "movie/movie_opening.h"

#include <algorithm>
#include <span>
#include <utility>

#include "editing/editing.h"
#include "foundation/movies_error.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "host/mirel/owned.h"
#include "kinemo/error_numbers.h"
#include "kinemo/opening.h"
#include "movie/activation.h"
#include "movie/ask_handler.h"
#include "movie/coverage.h"
#include "movie/data_ref_resolution.h"
#include "movie/edits.h"
#include "movie/movie_settings.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/track.h"
#include "moviefile/movie_reader.h"
#include "moviefile/movie_references.h"
#include "moviefile/movie_status.h"
#include "moviefile/open/importing.h"
#include "moviefile/open/opened_movie.h"
#include "moviefile/opening.h"
#include "moviefile/other_atoms.h"
#include "moviefile/security_policy.h"

namespace {

// One that is too long for the scale keeps its own.
void takeTimeScale(Movie movie, TimeScale scale) {
  MoviesErrorScope steps;
  dropError("the movie plays in its own scale too", SetMovieTimeScale_priv(movie, scale));
  steps.forget();
}

// Where the stored movie comes from, and by whose rules it is read: for all who ask what it may use, whatever the caller
// has said. A movie that is put into another one obeys the rules of that.
class KnownOrigin {
 public:
  KnownOrigin(PublicMovieReadState* state, Movie existing, MovieLocation location,
              const MovieCreationOptions* options)
      : state_(state), given_(state->options), options_(options ? *options : MovieCreationOptions{}) {
    if (!options_.securityPolicy) options_.securityPolicy = KMGetMovieSecurityPolicy(existing, nullptr);
    policy_ = Owned<KMSecurityPolicy>::retained(options_.securityPolicy);  // the movie may get another one
    state->options = &options_;
    if (state->parentDataRef) return;
    constexpr OSType memory = 'hndl';
    state->parentDataRef = location.dataRef;
    state->parentDataRefType = location.dataRef ? location.type : memory;
  }
  ~KnownOrigin() { state_->options = given_; }
  KnownOrigin(const KnownOrigin&) = delete;
  KnownOrigin& operator=(const KnownOrigin&) = delete;

 private:
  PublicMovieReadState* const state_;
  const MovieCreationOptions* const given_;
  MovieCreationOptions options_;
  Owned<KMSecurityPolicy> policy_;
};

// Makes a movie of its own from the stored one, and puts that into the existing one.
OSErr addMovie(Movie existing, PublicMovieReadState* state, std::uint32_t flags, MovieLocation location) {
  MovieCreationOptions own;  // where the existing movie is seen and heard is no matter of the other one
  own.securityPolicy = state->options->securityPolicy;
  own.files = state->options->files;
  Movie added = nullptr;
  OSErr error =
      PrivateGetMoviePublicMovie_priv(state, &added, flags, nullptr, location.dataRef, location.type, &own);
  // A stored movie that leads to another one gives that, which is complete.
  if (error == noErr && state->readIntoMovie) error = PrivateGetMoviePublicMovieComplete_priv(&added, flags);
  // Its fragments name its own tracks, which are others afterwards.
  constexpr std::uint32_t later = newMovieIdleImportOK | newMovieAsyncOK;
  if (error == noErr && added && location.dataRef)
    error = importFragments(&added, location.dataRef, location.type, flags & ~later, &own);
  return error == noErr && added ? moveInto(existing, added) : error;
}

OSErr readIntoEmptyMovie(Movie movie, PublicMovieReadState* state) {
  SetMovieActive_priv(movie, false);
  const OSErr error = GetPublicMovie_priv(state, movie);
  if (error != noErr) return error == dataStillArriving ? OSErr{noErr} : error;
  invalidateMovieTimeTableValidityInfo(movie);
  (*movie)->duration = 0;
  AdjustMovieDuration_priv(movie);
  SetMovieTimeValue_priv(movie, (*movie)->currentTime);
  return noErr;
}

void applyOptions(Movie movie, std::uint32_t flags, MovieLocation location) {
  keepCreationFlags(movie, flags);
  coverageChanged(movie);
  if (location.dataRef)
    dropError("the movie plays without it",
              SetMovieDefaultDataRef_priv(movie, location.dataRef, location.type));
}

// Other programs only say that a track belongs to the movie. When no track is meant for the poster, or for
// the preview, all are.
void settleUsage(Movie movie) {
  const auto tracks = std::span((*movie)->tracks, static_cast<std::size_t>((*movie)->trackCount));
  for (const std::uint32_t usage : {trackInPreview, trackInPoster}) {
    if (std::ranges::any_of(tracks, [&](Track track) { return (*track)->versionFlags & usage; })) continue;
    for (const Track track : tracks) {
      if ((*track)->versionFlags & trackInMovie) (*track)->versionFlags |= usage;
    }
  }
}

// Tracks of older files have no numbers, and may count time in a scale of their own.
void settleTracks(Movie movie) {
  const std::int32_t count = (*movie)->trackCount;
  for (std::int32_t i = 0; i < count; ++i) {
    Track track = (*movie)->tracks[i];
    if ((*track)->trackID == 0) (*track)->trackID = takeTrackID(movie);
  }
  if (count == 0 || (*(*movie)->tracks[0])->timeScale == 0) return;
  for (std::int32_t i = 0; i < count; ++i) {
    const TimeScale scale = (*(*movie)->tracks[i])->timeScale;
    if (scale == 0 || scale == (*movie)->timeScale) continue;
    constexpr TimeScale common = 600;
    takeTimeScale(movie, common);
    return;
  }
}

}  // namespace

OSErr moveInto(Movie existing, Movie other) {
  TimeValue time = GetMovieTime_priv(other, nullptr), selectionTime = 0, selectionDuration = 0;
  GetMovieSelection_priv(other, &selectionTime, &selectionDuration);
  const bool wasActive = (*existing)->active;
  SetMovieActive_priv(existing, false);
  takeTimeScale(existing, (*other)->timeScale);
  for (TimeValue* each : {&time, &selectionTime, &selectionDuration})
    *each = MovieTimeScaleToMovieTimeScale_priv(other, existing, *each);
  SetMovieSelection_priv(other, 0, 0);
  OSErr error = AddMovieSelection_priv(existing, other);
  if (error == noErr) error = CopyMovieSettings_priv(other, existing);
  SetMovieActive_priv(existing, wasActive);
  SetMovieSelection_priv(existing, selectionTime, selectionDuration);
  SetMovieTimeValue_priv(existing, time);
  DisposeMovie_priv(other);
  return error;
}

OSErr PrivateGetMoviePublicMovie_priv(PublicMovieReadState* state, Movie* movie, std::uint32_t flags,
                                      bool* dataRefWasChanged, Handle dataRef, OSType dataRefType,
                                      const MovieCreationOptions* options) {
  store(dataRefWasChanged, false);
  const bool isNew = !(flags & addToExistingMovie);
  if (!state) {
    if (isNew) *movie = nullptr;
    return recorded(badMovieAtom);
  }
  const std::uint32_t ownFlags = flags & ~addToExistingMovie;
  const MovieLocation location{dataRef, dataRefType};
  const KnownOrigin origin(state, isNew ? nullptr : *movie, location, options);
  state->flags = flags;
  state->aliasMovie = state->redirected = false;
  state->readIntoMovie = true;

  if (isNew) {
    constexpr TimeScale usual = 600;
    const MoviesErrorScope steps;
    *movie = PrivateNewMovie_priv(state, flags, usual, state->options);
    if (!*movie) return steps.error();
    if (state->openedMovie) {
      // The stored movie led to another one, which is complete.
      DisposeMovie_priv(std::exchange(*movie, state->openedMovie));
      state->readIntoMovie = false;
      return noErr;
    }
    applyOptions(*movie, flags, location);
  } else {
    if (!isValid(*movie)) return invalidMovie;
    if ((*(*movie))->trackCount > 0) {
      const OSErr error = addMovie(*movie, state, ownFlags, location);
      state->readIntoMovie = false;
      return recorded(error);
    }
    state->flags = ownFlags;
    state->existingMovie = *movie;
    if (const OSErr error = readIntoEmptyMovie(*movie, state)) {
      takeBackTracks(*movie, 0);
      const OwnedHandle others(std::exchange((**movie)->info.otherAtoms, nullptr));
      return recorded(error);
    }
    if (state->aliasMovie || state->redirected) {
      state->readIntoMovie = false;
      return noErr;
    }
  }

  const DataRefsFound found = resolveDataRefs(*movie, ownFlags, location, *state);
  OSErr error = found.error;
  if (error == noErr && found.hasReferences && !found.any && !(flags & newMovieDontResolveDataRefs)) {
    error = found.lastFailure == refusedByPolicy ? refusedByPolicy : unresolvedDataRef;
  }
  if (error == noErr) {
    settleUsage(*movie);
    settleTracks(*movie);
  } else if (isNew) {
    DisposeMovie_priv(*movie);
    *movie = nullptr;
  } else {
    takeBackTracks(*movie, 0);
  }
  store(dataRefWasChanged, found.changed);
  RSetMoviesError_priv(found.firstFailure && error != userCanceledErr ? found.firstFailure : error);
  if (error == noErr && lacksTracks(*movie)) RSetMoviesError_priv(badMovieAtom);
  return error;
}
