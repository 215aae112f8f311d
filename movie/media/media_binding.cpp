// What a media handler learns of its movie.
#include <algorithm>

#include "foundation/movies_error.h"
#include "host/drop_error.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/ask_handler.h"
#include "movie/coverage.h"
#include "movie/layers.h"
#include "movie/media_handlers.h"
#include "movie/movie_properties.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "movie/track_sound.h"
#include "moviefile/security_policy.h"
#include "output/visual_context.h"

namespace {

// Whether the media must know now what the tracks cover. A track that plays nothing yet draws straight into the
// movie's port. Would each new one ask all others, the time to make a film grew with the square of its tracks.
bool dependsOnCoverage(Movie movie, Track track) {
  KMVisualContext context = nullptr;
  return (*track)->edits.count != 0 || !(*track)->coverage.drawsDirectly || parentTrackOf(movie) ||
         GetMovieVisualContext_priv(movie, &context) != movieDrawsIntoPort;
}

// Where the media draws: into the buffer in which tracks are put together, or straight into the movie's port.
void chooseDestination(Movie movie, Track track) {
  TrackCoverage& coverage = (*track)->coverage;
  GWorldPtr composite = (*movie)->coverage.compositeGWorld;
  const bool throughBuffer = composite && !coverage.drawsDirectly;
  coverage.mediaGWorld = throughBuffer ? composite : (*movie)->port;
  coverage.mediaDevice = throughBuffer ? nullptr : (*movie)->gdevice;
}

MediaMovieCompleteRecord describe(Movie movie, Track track, Media media, std::uint32_t flags) {
  return {.recordVersion = 3,
          .movie = movie,
          .track = track,
          .media = media,
          .movieTimeScale = (*movie)->timeScale,
          .mediaTimeScale = (*media)->timeScale,
          .movieDuration = (*movie)->duration,
          .trackDuration = (*track)->duration,
          .mediaDuration = limitedTimeValue((*media)->displayEndTime),
          .rate = (*movie)->effectiveRate,
          .timeBase = GetMovieTimeBase_priv(movie),
          .volume = std::max<std::int16_t>((*track)->volume, 0),
          .width = (*track)->width,
          .height = (*track)->height,
          .matrix = (*track)->space.displayMatrix,
          .port = (*track)->coverage.mediaGWorld,
          .gdevice = (*track)->coverage.mediaDevice,
          .matte = (*track)->space.matte,
          .inputMap = (*media)->inputMap,
          .movieUUID = (*movie)->movieUUID,
          .flags = flags};
}

}  // namespace

OSErr CallMediaGetMovieComplete(Media media, std::uint32_t flags) {
  if (!isValid(media)) return invalidMedia;
  Track track = (*media)->track;
  Movie movie = (*track)->movie;
  ComponentInstance handler = (*media)->handler;
  leaveClosedPort(movie, track);
  if ((*movie)->coverage.dirty) {
    dependsOnCoverage(movie, track) ? CheckCoverage_priv(movie, -1) : refreshDisplayMatrix(track);
  }
  chooseDestination(movie, track);
  const MediaMovieCompleteRecord record = describe(movie, track, media, flags);
  const auto error = static_cast<OSErr>(MediaGetMovieComplete(handler, &record));
  if (error != noErr) {
    const bool wasOn = GetTrackEnabled_priv(track);
    SetTrackFlags_priv(track, 0, trackEnabled);
    (*track)->stateFlags |= wasOn ? trackIsUnresolved | trackWasSwitchedOff : trackIsUnresolved;
    // The movie opens all the same when only this track's data is not to be had.
    const bool isTolerated = error == unresolvedDataRef || error == refusedByPolicy;
    return isTolerated ? OSErr{noErr} : recorded(error);
  }
  // What a handler heard of the movie's visual context is forgotten now: it is told again.
  if ((*track)->coverage.mediaCallsSuspended) trackVisualContextRelease(track);
  if ((*track)->space.matte) coverageChanged(movie);
  const MovieSegment segment = (*movie)->activeSegment;
  if (segment.start < 0) {
    MediaSetActiveSegment(handler, 0, (*movie)->duration);
  } else {
    MediaSetActiveSegment(handler, segment.start, segment.end);
  }
  if (Handle localization = (*track)->sound.localization) MediaSetSoundLocalization(handler, localization);
  if ((*media)->idleManager) MediaSetIdleManager(handler, (*media)->idleManager);
  return noErr;
}

OSErr sendAudioContextToMediaHandler(Movie movie, Track track, Media media) {
  if (!(*movie)->active) return noErr;
  bool isNeeded = false;
  dropError("the flag is the answer", needsMovieAudioContext(track, &isNeeded));
  if (!isNeeded) return noErr;
  // A context that the movie gets now reaches all of its media.
  if (!(*movie)->audioContext) {
    const MoviesErrorScope steps;
    return assureMovieAudioContext(movie) ? OSErr{noErr} : steps.error();
  }
  return recorded(static_cast<OSErr>(MediaSetParentAudioContext((*media)->handler, (*movie)->audioContext)));
}

void AudioContextIOProcListenerCallback(KMAudioContext, OSType propertyClass, OSType property, Word refCon) {
  const auto movie = refCon.to<Movie>();
  if (!isMovie(movie)) return;
  if (property == 'ovct' && (*movie)->rate == 0) return;
  notifyMovieListeners(movie, propertyClass, property, deferNotification);
}
