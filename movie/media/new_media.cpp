// Making media.
#include "foundation/idle_manager.h"
#include "host/drop_error.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/coverage.h"
#include "movie/dates.h"
#include "movie/handles.h"
#include "movie/layers.h"
#include "movie/media.h"
#include "movie/media_handlers.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/trace.h"
#include "movie/track.h"
#include "movie/valid.h"
#include "moviefile/files/named_by_films.h"

namespace {

// Gives a track a new media, either fresh for a type or as a clone of another media.
// NewTrackMedia_priv checks its arguments and records the outcome, NewTrackMediaLocal_priv takes
// the old media away and fills in time scale and clone data, and PrivateNewTrackMedia_priv makes
// the record, gives it a handler and links it to the track. The handler is started only after that
// link. A failure once the old media has gone does not bring it back.
constexpr std::uint32_t cloneShares = 0x1;

// No source means no clone and passes. Otherwise the flag and a common movie are both needed:
// flags 0x3 within one movie pass, 0x2 gives paramErr.
OSErr checkCloneSource(Track track, Media source, std::uint32_t flags) {
  if (!source) return noErr;
  if (!*source) return invalidMedia;
  return flags & cloneShares && (*(*source)->track)->movie == (*track)->movie ? OSErr{noErr}
                                                                              : OSErr{paramErr};
}

// Takes away the media that the track has had so far.
OSErr removeOldMedia(Track track) {
  if (!(*track)->media) return noErr;
  // Has to be opened before the disposal, whose error is read from it.
  const MoviesErrorScope steps;
  DisposeTrackMedia_priv((*track)->media);
  return steps.error();
}

// The numbers are copied unscaled, so they hold only with the source's time scale: a duration of
// 600 is one second at scale 600, but two at 300.
void copyTimes(Media media, Media source) {
  MediaType& to = **media;
  const MediaType& from = **source;
  to.duration = from.duration;
  to.decodeDuration = from.decodeDuration;
  to.displayStartTime = from.displayStartTime;
  to.displayEndTime = from.displayEndTime;
  to.advanceDecodeTime = from.advanceDecodeTime;
  to.hasDisplayOffsets = from.hasDisplayOffsets;
}

// Else all tracks would be asked for a clock whenever one more comes.
bool mayBringClock(Movie movie, Media media) {
  const MovieClock& clock = (*movie)->clock;
  if (!clock.usesDefaultClock && clock.source == Word()) return true;  // nobody was asked yet
  ComponentInstance own = nullptr;
  // Success with `own` still null counts as no clock.
  return (*media)->handler && MediaGetClock((*media)->handler, &own) == noErr && own;
}

// Lets the handler take part in the movie.
OSErr startHandler(Movie movie, Track track, Media media) {
  // Has to come before the test of trackEnabled: a handler that does not find its data answers 0
  // here, and its track gets disabled.
  const OSErr error = CallMediaGetMovieComplete(media, 0);
  if (error != noErr) return error;
  // Kept for the comparison below, as sending the context may change the movie's.
  const KMAudioContext context = (*movie)->audioContext;
  dropError("a track without its sound still shows its pictures",
            sendAudioContextToMediaHandler(movie, track, media));
  if ((*track)->versionFlags & trackEnabled) {
    ComponentInstance handler = (*media)->handler;
    if (handler && (*movie)->active) MediaEnable(handler, true);
    std::uint8_t opaque = 0;
    // Only a successful answer with bit 0 clear counts as not opaque. If the call fails, coverage
    // changes only when the buffer is in use already.
    if ((*movie)->coverage.bufferInUse ||
        (handler && MediaIsTrackOpaque(handler, &opaque) == noErr && !(opaque & 1))) {
      coverageChanged(movie);
    }
  }
  const bool hasNewContext = (*movie)->audioContext != context;
  if (!(*movie)->clock.chosenByClient && (hasNewContext || mayBringClock(movie, media)))
    ChooseMovieClock_priv(movie, 0);
  return noErr;
}

}  // namespace

Media PrivateNewTrackMedia_priv(Track track, OSType type, Handle dataRef, OSType dataRefType, OSErr* error,
                                const HandlerDescription* description, Media cloneSource,
                                std::uint32_t cloneFlags) {
  Movie movie = (*track)->movie;
  OSErr result = noErr;
  // The block comes cleared, so what is not set below stays 0, such as the handler when the type
  // is 0.
  const auto media = reinterpret_cast<Media>(KMNewTypedHandleClear_priv(sizeof(MediaType), 'mdia', &result));
  if (media) {
    trace(TraceEvent::created, media, Traced::media);
    // The source decides the type, whatever the caller passed.
    if (cloneSource) type = (*cloneSource)->handlerDesc.subType;
    MediaType& record = **media;
    record.track = track;
    record.defaultDataRefIndex = -1;
    record.mediaType = type;
    record.creationTime = record.modificationTime = universalTimeNow();
    if ((*movie)->idleManager) {
      record.idleManager = KMIdleManagerOpen_priv();
      KMIdleManagerSetParent_priv(record.idleManager, (*movie)->idleManager);
    }
    if (type != 0) {
      result = withoutExceptions(
          [&] { return PrivateChangeMediaType_priv(media, type, dataRef, dataRefType, description); });
    }
    if (result == noErr && cloneSource) {
      result = static_cast<OSErr>(MediaCloneMedia((*media)->handler, cloneSource, cloneFlags));
    }
    // Not linked to the track yet, so the media is disposed of by itself.
    if (result != noErr) DisposeMedia_priv(media);
  }
  if (error) {
    *error = result;
  } else {
    RSetMoviesError_priv(result);
  }
  if (result != noErr) return nullptr;
  TrackMatrixChanged_priv(track);
  (*track)->media = media;
  TrackUseChanged(track);
  trace(TraceEvent::linked, media, Traced::media);
  return media;
}

Media NewTrackMediaLocal_priv(Track track, OSType type, TimeScale timeScale, Handle dataRef,
                              OSType dataRefType, OSErr* error, const HandlerDescription* description,
                              Media cloneSource, std::uint32_t cloneFlags) {
  if (cloneSource && cloneSource == (*track)->media) {  // it would be gone before anything was taken from it
    *error = paramErr;
    // Nothing has been removed yet, so the track keeps its media.
    return nullptr;
  }
  *error = removeOldMedia(track);
  if (*error == noErr) *error = checkCloneSource(track, cloneSource, cloneFlags);
  if (*error != noErr) return nullptr;
  Movie movie = (*track)->movie;
  // Reference and type are replaced together: a type passed without a reference is ignored.
  if (!dataRef) {
    dataRef = (*movie)->references.defaultDataRef;
    dataRefType = (*movie)->references.defaultDataRefType;
  }
  Media media = PrivateNewTrackMedia_priv(track, type, dataRef, dataRefType, error, description, cloneSource,
                                          cloneFlags);
  if (!media) return nullptr;
  if (dataRef && !cloneSource) nameByProgram((*media)->handler, 1);
  (*media)->timeScale = timeScale;
  // Overrides the scale from the argument: with 600 passed and 44100 in the source, the clone has
  // 44100. The source is remembered by its track's ID.
  if (cloneSource) {
    (*media)->timeScale = (*cloneSource)->timeScale;
    copyTimes(media, cloneSource);
    (*media)->isClone = true;
    (*media)->cloneFlags = cloneFlags;
    (*media)->cloneSourceTrackID = (*(*cloneSource)->track)->trackID;
  }
  *error = withoutExceptions([&] { return startHandler(movie, track, media); });
  if (*error == noErr) return media;
  // Linked by now, so it goes by way of the track.
  DisposeTrackMedia_priv(media);
  return nullptr;
}

Media NewTrackMedia_priv(Track track, OSType type, TimeScale timeScale, Handle dataRef, OSType dataRefType) {
  OSErr error = noErr;
  Media media = nullptr;
  if (type == 0) {
    error = mediaTypeMissing;
  } else if (timeScale <= 0) {
    error = noSampleAtTime;
  } else if (!isTrack(track)) {
    error = invalidTrack;
  } else {
    media =
        NewTrackMediaLocal_priv(track, type, timeScale, dataRef, dataRefType, &error, nullptr, nullptr, 0);
  }
  // Runs after a success too, with noErr.
  RSetMoviesError_priv(error);
  return media;
}
