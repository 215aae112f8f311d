// Loading tracks into memory when their movie opens.
#include "host/drop_error.h"
#include "movie/loading.h"
#include "movie/play_hints.h"
#include "movie/records.h"
#include "movie/track.h"
#include "moviefile/movie_status.h"

// With complete unset this sets the hints and asks for the data; with complete set it only tells
// the media that all parts have been asked for. Every path returns noErr, so a failed load does
// not keep the movie from opening.
OSErr preloadTrack(Track track, Word complete) {
  const TrackPreload preload = (*track)->preload;
  const Media media = (*track)->media;
  if (!media) return noErr;
  const bool isComplete = complete.to<bool>();
  if (!isComplete && preload.defaultHints != 0) {
    // Value and mask are the same, so only the hints named here are turned on. This precedes the
    // test of the flags, so a track that is not preloaded gets its hints too.
    SetMediaPlayHints_priv(media, preload.defaultHints, preload.defaultHints);
  }
  const bool isEnabled = (*track)->versionFlags & trackEnabled;
  if (!(preload.flags & preloadAlways) && !(preload.flags & preloadOnlyIfEnabled && isEnabled)) return noErr;
  // What is on its way comes by itself, and opening does not wait for it.
  bool isArriving = false;
  if (KMMovieNeedsTimeTable_priv((*track)->movie, &isArriving) == noErr && isArriving) return noErr;
  if (isComplete) {
    LoadMediaIntoRamComplete_priv(media);
  } else if (preload.time == -1) {
    dropError("what is not in memory is read when it plays",
              PrivateLoadTrackIntoRam_priv(track, 0, (*track)->duration, 1));
  } else {
    dropError("what is not in memory is read when it plays",
              PrivateLoadTrackIntoRam_priv(track, preload.time, preload.duration, 1));
  }
  return noErr;
}
