// Making and disposing of tracks.
#include <algorithm>
#include <cstring>
#include <utility>

#include "editing/alternates.h"
#include "editing/coming_media.h"
#include "editing/editing.h"
#include "editing/mattes.h"
#include "foundation/movies_error.h"
#include "host/drop_error.h"
#include "host/kept.h"
#include "host/memory.h"
#include "host/mirel/object.h"
#include "kinemo/error_numbers.h"
#include "kinemo/objects.h"
#include "kinemo/work_context.h"
#include "metadata/metadata.h"
#include "movie/change.h"
#include "movie/chapters.h"
#include "movie/coverage.h"
#include "movie/dates.h"
#include "movie/handles.h"
#include "movie/in_use.h"
#include "movie/layers.h"
#include "movie/media.h"
#include "movie/movie.h"
#include "movie/movie_settings.h"
#include "movie/next_turn.h"
#include "movie/records.h"
#include "movie/trace.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "movie/valid.h"
#include "moviefile/movie_status.h"
#include "output/audio_summary.h"
#include "output/visual_context.h"

namespace {

// Lets no track of the movie refer to this one any more.
void forgetReferencesTo(Track track, Movie movie) {
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Track other = (*movie)->tracks[i];
    if (other != track) forgetReferencedTrack(other, (*track)->trackID);
  }
}

}  // namespace

// IDs go up by one until the counter reaches INT32_MAX. From then on it stays there, and the
// lowest number that no track of the movie has is looked for from 1.
std::int32_t takeTrackID(Movie movie) {
  std::int32_t& next = (*movie)->nextTrackID;
  if (next < INT32_MAX) return next++;
  std::int32_t unused = 1;
  while (PrivateGetMovieTrack_priv(movie, unused)) ++unused;
  return unused;
}

// Procedures on the clock's thread may still look at the old list.
OSErr makeRoomForTracks(Movie movie, std::size_t count) {
  MovieType& record = **movie;
  const auto room = static_cast<std::size_t>(record.trackRoom);
  if (count <= room) return noErr;
  // Room for 4 with 5 asked for becomes 8; no room with 1 asked for becomes 1.
  const std::size_t more = std::max(count, 2 * room);
  OSErr error = noErr;
  const auto tracks =
      reinterpret_cast<Track*>(QRMemNewPtrClear(static_cast<Size>(more * sizeof(Track)), &error));
  if (!tracks) return error;
  std::copy_n(record.tracks, record.trackCount, tracks);
  // The new list is filled before it takes the place of the old one, which is retired instead of
  // freed for those still reading it.
  QRMemRetirePtr(std::exchange(record.tracks, tracks));
  record.trackRoom = static_cast<std::int32_t>(more);
  return noErr;
}

// Makes a track with a reference count of 1. It gets its ID and its place at the end of the list
// only when nothing can fail any more, so a failure uses up neither.
Track PrivateNewMovieTrack_priv(Movie movie) {
  OSErr error = noErr;
  const auto track = reinterpret_cast<Track>(KMNewTypedHandleClear_priv(sizeof(TrackType), 'trak', &error));
  if (!track) {
    RSetMoviesError_priv(error);
    return nullptr;
  }
  trace(TraceEvent::created, track, Traced::track);
  TrackType& record = **track;
  record.movie = movie;
  record.versionFlags = trackEnabled | trackUsage;
  record.creationTime = record.modificationTime = universalTimeNow();
  record.refCount = 1;
  record.originalEnabled = true;
  record.coverage.opaque = record.coverage.drawsDirectly = true;
  PrivateSetTrackMatrix_priv(track, nullptr);
  (*track)->edits.list = QRMemNewHandleClear(2 * sizeof(TrackEditEntry), &error);
  // Only now: whoever has heard of the track may have made another one.
  if (error == noErr) error = makeRoomForTracks(movie, static_cast<std::size_t>((*movie)->trackCount) + 1);
  if (error != noErr) {
    RSetMoviesError_priv(error);
    // The track still has ID 0 here, so forgetting the references to it only writes 0 over 0.
    InternalDisposeTrack_priv(track);
    return nullptr;
  }
  (*track)->trackID = takeTrackID(movie);
  (*movie)->tracks[(*movie)->trackCount++] = track;
  trace(TraceEvent::linked, track, Traced::track);
  return track;
}

// A refused size or volume does not undo the track, which is returned all the same.
Track NewMovieTrack_priv(Movie movie, Fixed width, Fixed height, std::int16_t volume) {
  if (!isValid(movie)) return nullptr;
  Track track = PrivateNewMovieTrack_priv(movie);
  if (!track) return nullptr;
  dropError("the call records it", SetTrackDimensions_priv(track, width, height));
  dropError("the call records it", SetTrackVolume_priv(track, volume));
  return track;
}

void InternalDisposeTrack_priv(Track track) {
  // Only the release that brings the count to 0 goes on; the others end here.
  if (!isValid(track) || --(*track)->refCount > 0) return;
  Movie movie = (*track)->movie;
  // Needs the track's ID, so it comes before the record goes. In a movie that is itself being
  // disposed of, the references are left as they are.
  if (isMovie(movie) && !(*movie)->disposing) forgetReferencesTo(track, movie);

  const TrackType& record = **track;
  leaveMetaData(record.metaData);
  KMWorkContextRelease(record.workContext);
  if (record.objectToken != KMObjectToken{}) KMDisposeObjectToken(record.objectOwner);
  trackVisualContextRelease(track);
  if (record.media) DisposeMedia_priv(record.media);
  MRRelease(record.listeners);
  for (RgnHandle region : {record.space.clipRgn, record.space.displayRgn, record.space.displayBoundsRgn}) {
    if (region) DisposeRgn(region);
  }
  forgetComingMedia(track);
  for (Handle handle : {record.edits.list, record.trackReferences, record.otherAtoms,
                        record.sound.localization, reinterpret_cast<Handle>(record.userData)}) {
    if (handle) QRMemDisposeHandle(handle);
  }
  DisposeMatte_priv(record.space.matte);
  KMMetaDataRelease_priv(record.metaData);
  trace(TraceEvent::disposed, track, Traced::track);
  // Comes last, since the steps above read the record through the handle.
  disposeRecord(track);
}

void DisposeMovieTrack_priv(Track track) {
  if (leftToNextTurn(track) || !isValid(track)) return;
  // A track can be valid and yet no longer in the list, for instance when it was taken out before
  // and is still in use.
  if (FindTrackIndex_priv(track) == 0) {
    RSetMoviesError_priv(noTrackInMovie);
    return;
  }
  Movie movie = (*track)->movie;
  const MovieInUse inUse(movie);
  SetTrackFlags_priv(track, 0, trackEnabled);
  // Whoever heard of that may have taken the track away already.
  const std::int32_t index = isTrack(track) ? FindTrackIndex_priv(track) : 0;
  if (index == 0) return;
  // At once: whoever hears of the rest may change the list.
  const std::int32_t left = --(*movie)->trackCount;
  Track* place = (*movie)->tracks + index - 1;
  // When the second of 5 tracks goes, 4 are left, and 4 - 2 + 1 = 3 pointers move down by one.
  std::memmove(place, place + 1, static_cast<std::size_t>(left - index + 1) * sizeof(Track));
  // Other programs have a list of their own of the same chapters.
  {
    MoviesErrorScope steps;
    // Asks only whether some track has such a reference to this one, hence the null addresses. It
    // has to come before the disposal, which sets those references to 0. A negative answer is
    // recorded as an error, which steps then forgets.
    if (GetTrackIndReferenced_priv(track, 'chap', 1, nullptr, nullptr, nullptr) == noErr)
      forgetChapterList(movie);
    steps.forget();
  }
  boundsChanged(movie);
  invalidateMovieTimeTableValidityInfo(movie);

  // Read now, because the record may be gone after disposeAfterUse.
  const std::int16_t alternateGroup = (*track)->alternateGroup;
  const bool wasHeard = (*track)->sound.wantsContext;
  disposeAfterUse(track);
  // The track has left the list already, so what is worked out from here on no longer includes it.
  AdjustMovieDuration_priv(movie);
  keepTimesAfterTrackEdit(movie);
  MovieLayeringChanged_priv(movie);
  if (alternateGroup != 0) PrivateUpdateMovieAlternates_priv(movie);
  countChange(movie);
  // The disposal may have zeroed references in other tracks, and forgetReferencedTrack does not
  // raise the flag itself.
  noteReferencesChanged(movie);
  if (wasHeard) dropError("it is made again with the next change", updateAudioSummary(movie));
}
