// Disposing of media.
#include "foundation/idle_manager.h"
#include "host/drop_error.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/errors.h"
#include "metadata/metadata.h"
#include "movie/clones.h"
#include "movie/in_use.h"
#include "movie/layers.h"
#include "movie/media.h"
#include "movie/movie_time.h"
#include "movie/next_turn.h"
#include "movie/records.h"
#include "movie/trace.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "moviefile/movie_status.h"
#include "output/metering.h"
#include "output/visual_context.h"

namespace {

// Metering that went through this track looks for another one.
void moveMetering(Movie movie, Track track) {
  if ((*movie)->sound.metering.frequencyTrack == track) {
    const OSType kind = (*movie)->sound.metering.frequencyKind;
    std::uint32_t bands = 0;
    dropError("off without a context", GetMovieAudioFrequencyMeteringNumBands_priv(movie, kind, &bands));
    // Setting the number of bands just read starts the search for another track. When none can
    // serve, the null pointer turns this metering off.
    if (SetMovieAudioFrequencyMeteringNumBands_priv(movie, kind, &bands) == propertyNotAvailable) {
      dropError("levels read 0 without it",
                SetMovieAudioFrequencyMeteringNumBands_priv(movie, kind, nullptr));
    }
  }
  if ((*movie)->sound.metering.volumeTrack == track) {
    bool enabled = false;
    dropError("off without a context", GetMovieAudioVolumeMeteringEnabled_priv(movie, 'dcly', &enabled));
    dropError("levels read 0 without it", SetMovieAudioVolumeMeteringEnabled_priv(movie, 'dcly', enabled));
  }
}

void closeHandler(Media media, bool movieEnds) {
  ComponentInstance handler = (*media)->handler;
  if (!handler) return;
  // The handler must still be open to hear that its media is no longer a clone. When the movie
  // ends too, nobody needs to be told.
  if ((*media)->isClone && !movieEnds) MediaCloneMedia(handler, nullptr, 0);
  trace(TraceEvent::disposed, handler, Traced::mediaHandler);
  CloseComponent(handler);
}

}  // namespace

void DisposeMedia_priv(Media media) {
  if (!isValid(media)) return;
  (*media)->disposing = true;
  Track track = (*media)->track;
  Movie movie = (*track)->movie;
  // Nothing may be read through movie unless this is true, so all that concerns the movie stands
  // under it.
  const bool movieLives = isMovie(movie);  // a track can outlive it
  if (movieLives) {
    if ((*movie)->clock.source == Word(track)) ChooseMovieClock_priv(movie, 0);
    moveMetering(movie, track);
    invalidateMovieTimeTableValidityInfo(movie);
    // Done while the media still has its track, whose ID the clones are found by. A movie that is
    // being disposed of takes the clones along.
    if (!(*movie)->disposing) leaveClones(media);
  }
  // The order of this test matters: a movie that is gone counts as ending and must not be read.
  closeHandler(media, !movieLives || (*movie)->disposing);

  // This refers into the media's own record, so the record itself goes last, after all that hangs
  // on it.
  const MediaType& record = **media;
  leaveMetaData(record.metaData);
  for (Handle handle : {record.extendedLanguageTag, record.substituteHandlerData, record.handlerName,
                        record.inputMap, reinterpret_cast<Handle>(record.userData)}) {
    if (handle) QRMemDisposeHandle(handle);
  }
  KMMetaDataRelease_priv(record.metaData);
  KMIdleManagerClose_priv(record.idleManager);
  trace(TraceEvent::disposed, media, Traced::media);
  disposeRecord(media);
}

void DisposeTrackMedia_priv(Media media) {
  if (leftToNextTurn(media) || !isValid(media)) return;
  Track track = (*media)->track;
  const MovieInUse inUse(track);
  // What shows the track's pictures leaves the media while that is there, and comes back to the next one.
  (*media)->disposing = true;
  trackVisualContextRelease(track);
  // Asked anew after the release above: only a media that the track still holds is detached and
  // disposed of. The track forgets it first and so never points to a media that is gone.
  if (isTrack(track) && (*track)->media == media) {
    (*track)->media = nullptr;
    disposeAfterUse(media);
  }
  // What was found out about this media says nothing about the next one.
  (*track)->stateFlags &= ~trackIsUnresolved;
  (*track)->sound.handlerChanged();
  MovieLayeringChanged_priv((*track)->movie);  // first: who hears of the rest may draw the movie
  BumpTrackSeed_priv(track);
  TrackMatrixChanged_priv(track);
}
