// What a movie needs while it is active, and gives up when it is not.
#include "movie/activation.h"

#include <atomic>
#include <optional>

#include "foundation/idle_manager.h"
#include "foundation/movie_list.h"
#include "host/drop_error.h"
#include "host/grevel/owned_rgn.h"
#include "movie/coverage.h"
#include "movie/movie.h"
#include "movie/records.h"
#include "movie/track_sound.h"
#include "movie/valid.h"
#include "output/audio_context.h"
#include "output/audio_summary.h"
#include "output/channel_layouts.h"
#include "output/movie_sound.h"
#include "output/visual_context.h"

namespace {

// Forgets the preroll, reports changed coverage, drops the four regions and disposes of the
// composite buffer. The visual context hears of its display bounds last, when the regions have
// gone.
void giveUpDisplay(Movie movie) {
  (*movie)->preroll.forget();
  coverageChanged(movie);
  MovieSpace& space = (*movie)->space;
  for (RgnHandle* region :
       {&space.boundsRgn, &space.displayBoundsRgn, &space.displayRgn, &space.compositeRgn}) {
    replaceRegion(region, nullptr);
  }
  DisposeCompositeBuffer_priv(movie, true);
  movieVisualContextDisplayBoundsRgnChanged(movie);
}

// Each track may set the answer through the pointer. With audio setup disabled no track is asked,
// and the answer stays false.
bool needsAudioContext(Movie movie) {
  bool isNeeded = false;
  if (!(*movie)->output.audioSetupDisabled)
    dropError("the flag is the answer", ForEachTrack_priv(movie, needsMovieAudioContext, &isNeeded));
  return isNeeded;
}

// The context may be another one than before.
void sendLevels(Movie movie) {
  dropError("without a context the tracks are told",
            SetMovieAudioGain_priv(movie, (*movie)->sound.preferredVolumeGain, 0));
  sendMovieMute(movie);
}

}  // namespace

// Relaxed order gives a whole value to a caller on another thread, but promises nothing about
// other fields written before it.
bool isActive(Movie movie) { return std::atomic_ref((*movie)->active).load(std::memory_order_relaxed); }

void SetMovieActive_priv(Movie movie, bool active) {
  if (!isValid(movie) || (*movie)->active == active) return;
  // Stored before the calls below, so that whatever they reach and asks isActive gets the new
  // state.
  std::atomic_ref((*movie)->active).store(active, std::memory_order_relaxed);
  letSleep((*movie)->idleManager, !active);
  // What the tracks are mixed to is worked out when all media are enabled.
  std::optional<DeferredAudioSummary> deferred;
  if (active) {
    if ((*movie)->rate != 0) wakeFrequentTimer();
    if (needsAudioContext(movie)) {
      // Must stand before the context and the tracks' sub contexts are set up, so that the summary
      // is not worked out for each of them.
      deferred.emplace(movie);
      if (assureMovieAudioContext(movie))
        dropError("each track is silent without its own",
                  ForEachTrack_priv(movie, setupTrackAudioSubContext, nullptr));
    }
    sendLevels(movie);
  } else {
    giveUpDisplay(movie);
  }
  dropError("the handlers are only told", ForEachTrack_priv(movie, tellMediaActiveChanged, active));
  if (!deferred) return;
  // The deferral has to end before the update is asked for. The movie's handle is read again
  // afterwards, as it may be empty by then.
  deferred.reset();
  if (*movie) dropError("it is made again with the next change", PrivateUpdateMovieAudioSummaryInfo(movie));
}
