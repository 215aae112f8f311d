// The last step of opening a movie.
#include "editing/alternates.h"
#include "editing/editing.h"
#include "foundation/preferences.h"
#include "host/drop_error.h"
#include "host/errors.h"
#include "movie/activation.h"
#include "movie/ask_handler.h"
#include "movie/flash_control.h"
#include "movie/layers.h"
#include "movie/media_handlers.h"
#include "movie/movie_opening.h"
#include "movie/movie_properties.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/track.h"
#include "moviefile/opening.h"
#include "output/visual_context.h"

namespace {

// Stops at the first media that fails, so those after it are not told. Tracks without media are
// skipped.
OSErr completeMedia(Movie movie, std::uint32_t flags) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    const Media media = (*(*movie)->tracks[i])->media;
    if (!media) continue;
    if (const OSErr error = CallMediaGetMovieComplete(media, flags)) return recorded(error);
  }
  return noErr;
}

// The order matters: the alternates are chosen before the movie becomes active, and the changed
// mark is cleared after both, so that these steps don't leave the movie looking edited.
void finish(Movie movie, std::uint32_t flags) {
  MovieLayeringChanged_priv(movie);
  PrivateUpdateMovieAlternates_priv(movie);
  (*movie)->alternates.languageRegion = static_cast<std::uint16_t>(languageOfUser());
  if (!(*movie)->alternates.autoOff) SelectMovieAlternates_priv(movie);
  if (flags & newMovieActive) SetMovieActive_priv(movie, true);
  ClearMovieChanged_priv(movie);
  // Two rounds over the tracks: all are called with false before the first is called with true.
  for (const bool complete : {false, true})
    dropError("what is not in memory is read when it plays",
              ForEachTrack_priv(movie, preloadTrack, complete));
  if (!(*movie)->clock.chosenByClient) ChooseMovieClock_priv(movie, 0);
  dropError("without a state nothing is controlled", updateFlashSecurityControlState(movie));
}

}  // namespace

// The recalculation of the visual context is held back between the Begin and End calls, and
// withoutExceptions turns a throw into an error so that End is reached. On failure a movie that
// was being opened on its own is disposed of and the caller's pointer cleared, whereas with
// addToExistingMovie it is left to the caller.
OSErr PrivateGetMoviePublicMovieComplete_priv(Movie* movie, std::uint32_t flags) {
  if (!isValid(*movie)) return invalidMovie;
  movieVisualContextBeginDelayRecalc(*movie, false);
  const OSErr error = withoutExceptions([&] {
    dropError("without a state nothing is controlled", initializeFlashSecurityControlState(*movie));
    KMSecurityPolicy policy = (**movie)->securityPolicy;
    // Puts the policy the movie already holds through the property setter again; if that is
    // refused, no media is told of completion.
    OSErr result = KMSetMovieProperty_priv(*movie, 'ctxt', 'cops', sizeof policy, &policy);
    if (result == noErr && !(flags & dontCompleteMedia)) result = completeMedia(*movie, flags);
    if (result == noErr) finish(*movie, flags);
    return result;
  });
  movieVisualContextEndDelayRecalc(*movie);
  // Comes after the End call, so the client's callback does not run while the recalculation is
  // held back.
  if (error == noErr) {
    callMovieStructureAvailableCallbackIfNecessary(*movie);
  } else if (!(flags & addToExistingMovie)) {
    DisposeMovie_priv(*movie);
    *movie = nullptr;
  }
  return error;
}
