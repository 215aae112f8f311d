// Taking movies down.
#include "movie/take_down.h"

#include <algorithm>
#include <cassert>

#include "editing/editing.h"
#include "foundation/idle_manager.h"
#include "foundation/list.h"
#include "foundation/movie_list.h"
#include "host/drop_error.h"
#include "host/grevel/worlds.h"
#include "host/handle_contents.h"
#include "host/kept.h"
#include "host/memory.h"
#include "host/mirel/object.h"
#include "host/service_role.h"
#include "kinemo/bandwidth_cache.h"
#include "kinemo/calls/movie_controller.h"
#include "kinemo/objects.h"
#include "kinemo/sequence_parameters.h"
#include "kinemo/work_context.h"
#include "metadata/metadata.h"
#include "movie/in_use.h"
#include "movie/listed_movie.h"
#include "movie/movie.h"
#include "movie/movie_time.h"
#include "movie/next_turn.h"
#include "movie/procedures.h"
#include "movie/records.h"
#include "movie/time_base.h"
#include "movie/trace.h"
#include "movie/track.h"
#include "moviefile/files/film_version.h"
#include "moviefile/movie_status.h"
#include "moviefile/security_policy.h"
#include "output/audio_context.h"
#include "output/channel_layouts.h"
#include "output/visual_context.h"
#include "update/update_check.h"

namespace {

// The field is cleared before the first importer closes, so code that looks at the movie during a
// close finds no list. The handle itself now belongs to the local owner and goes when this
// returns.
void closeImporters(Movie movie) {
  OwnedHandle importers((*movie)->importing.loadingImporters);
  (*movie)->importing.loadingImporters = nullptr;
  const auto all = rowsIn<const LoadingImporter>(importers);
  // Importers close in reverse, the last row first, and each closes before the idle manager in its
  // row.
  std::for_each(all.rbegin(), all.rend(), [](const LoadingImporter& loading) {
    CloseComponent(loading.importer);
    KMIdleManagerClose_priv(loading.idleManager);
  });
}

void endOutput(Movie movie) {
  PrivateDetachAudioExtraction(movie);
  dropError("the context goes with the movie", PrivateSetMovieAudioContext_priv(movie, nullptr, 0));
  // The exchange empties the field before the accumulator goes, so the movie does not refer to it
  // during or after the disposal. The idle manager below is handled alike.
  ChannelLayoutAccumulatorDispose(std::exchange((*movie)->sound.channelLayoutAccumulator, nullptr));
  KMIdleManagerClose_priv(std::exchange((*movie)->sound.idleManager, nullptr));
  movieVisualContextRelease(movie);
}

// The controller may live on.
void leaveController(const MovieType& movie) {
  if (!movie.controller.idleManager) return;
  // The controller must let go of the idle manager before that closes, or it would be left with
  // one that is gone.
  MCSetIdleManager(movie.controller.instance, nullptr);
  KMIdleManagerClose_priv(movie.controller.idleManager);
}

void disposeTracks(Movie movie) {
  (*movie)->compositing = {};
  // The count is a reference to trackCount itself, so a track still counts while it is being
  // disposed of. With three tracks, tracks[2] goes while trackCount is 3, and only then does it
  // become 2.
  for (std::int32_t& count = (*movie)->trackCount; count > 0; --count) {
    disposeOfUsed(movie);  // of media that clients disposed of meanwhile: they need their tracks
    // The call above can take tracks away and lower the count. At 0 the index would be -1.
    if (count == 0) break;
    Track track = (*movie)->tracks[count - 1];
    (*track)->refCount = 1;
    InternalDisposeTrack_priv(track);
  }
  // Once more, for what came up while the last track went, and for a movie that had no tracks.
  disposeOfUsed(movie);
}

// The fields keep their old values, so nothing may use these regions between here and the end of
// the record.
void disposeRegions(const MovieType& movie) {
  for (RgnHandle region : {movie.space.compositeRgn, movie.coverage.compositeSequenceRgn,
                           movie.space.boundsRgn, movie.space.displayBoundsRgn, movie.space.displayRgn,
                           movie.space.clipRgn, movie.space.displayClipRgn, movie.space.previousDisplayRgn}) {
    if (region) DisposeRgn(region);
  }
}

void disposeHandles(const MovieType& movie) {
  for (Handle handle : {movie.references.defaultDataRef, movie.references.anchorDataRef,
                        movie.references.fileType, reinterpret_cast<Handle>(movie.info.colorTable),
                        movie.preroll.waitingMedia, movie.controller.wiredActionProcs, movie.info.insertLog,
                        movie.info.propertyAtom, movie.info.errorList, movie.info.movieExtendsAtom,
                        movie.info.otherAtoms, reinterpret_cast<Handle>(movie.userData)}) {
    if (handle) QRMemDisposeHandle(handle);
  }
}

}  // namespace

// Works in three stages: first users and procedures are ended, then the parts that still need a
// whole movie are taken apart, and last the memory is freed and the movie leaves the list.
void takeDownMovie(Movie movie) {
  closeAfterOthers((*movie)->visits);
  // This thread may have come here from within a pass over the list, as when doWhatWasLeft
  // disposes of the movie it is visiting. That pass has to leave first, or visits would not be
  // empty below.
  leavePassesWith(movie);
  assert(!IsServiceThread() && isEmpty((*movie)->visits));
  useAsDisposer(movie);
  if ((*movie)->timeBase) {  // else making it has failed
    endProceduresOf(movie);  // while it is whole: whoever hears of the end may still use it
    disposeOfUsed(movie);
  }
  if ((*movie)->info.objectToken != 0) KMNotifyMovieHasClosed(movie);
  closeImporters(movie);
  endUpdateCheck(movie);
  // The movie is stopped while its tracks and time base are still there and before it is flagged
  // as disposing.
  if ((*movie)->rate != 0) SetMovieRate_priv(movie, 0);
  (*movie)->disposing = true;
  leaveMetaData((*movie)->metaData);
  endOutput(movie);
  forgetEditStates(movie);
  disposeTracks(movie);

  // This is a reference into the movie's own record, not a copy, so it can be read only until
  // disposeRecord.
  const MovieType& record = **movie;
  // The composite world may be the very same as the buffer world. It is disposed of here only when
  // it is one of its own.
  if (record.coverage.compositeGWorld && record.coverage.compositeGWorld != record.coverage.bufferGWorld) {
    DisposeGWorld(record.coverage.compositeGWorld);
  }
  if (record.coverage.compositeSequence) CDSequenceEnd(record.coverage.compositeSequence);
  DisposeMovieCallBacks_priv(movie);
  mvReleaseMovieStatusObject(movie);
  // The time base loses its way back to the movie before it is disposed of, so it cannot lead
  // anyone to a record that is about to go.
  if (record.timeBase) setMovieOfTimeBase(record.timeBase, nullptr);
  DisposeTimeBase_priv(record.timeBase);
  disposeRegions(record);
  disposeMovieArrival(movie);
  forgetVersions(movie);
  disposeHandles(record);
  KMMetaDataRelease_priv(record.metaData);
  if (record.controller.kmList) KMListDispose_priv(record.controller.kmList);
  if (record.coverage.eraseBackPixPat) DisposePixPat(record.coverage.eraseBackPixPat);
  if (record.info.ownedComponent) CloseComponent(record.info.ownedComponent);
  leaveController(record);
  KMIdleManagerClose_priv(record.idleManager);
  MRRelease(record.listeners);
  MRRelease(record.sound.ac3DeviceUID);
  if (record.info.bandwidthTest) KMBandwidthTestDispose(record.info.bandwidthTest);
  KMSBandwidthCacheSave();
  KMWorkContextRelease(record.workContext);
  KMSecurityPolicyRelease(record.securityPolicy);

  // Until here the movie can still be found in the list. It has to leave before its record does,
  // or a pass would come to freed memory.
  RemoveMovieFromGlobals_priv(movie);
  trace(TraceEvent::disposed, movie, Traced::movie);
  QRMemRetirePtr(record.tracks);
  disposeRecord(movie);
}

// First nobody is called any more, and those are awaited who are at work on other threads: when this returns,
// the client may free what his procedures use. Then come the movie's users, who are on this thread.
void DisposeMovie_priv(Movie movie) {
  // On a service thread the movie is only marked, and a later turn calls this again on another
  // thread. An invalid movie ends here on either kind of thread.
  if (leftToNextTurn(movie) || !isMovie(movie)) return;
  const bool isHere = FindMovieInGlobals_priv(movie) != 0;
  // A movie that is not in this thread's list is disposed of only if it belongs to no thread; one
  // that belongs to another is left alone.
  if (!isHere && !(*movie)->isDetached()) return;
  const LibraryInUse inUse;  // what closes with the movie may enter and leave
  endCallBacks((*movie)->timeBase);
  if (!closeAfterOthers((*movie)->visits)) {  // one of them waits for this thread
    // The procedures end now even though the movie itself stays until the next turn, so the client
    // may free what they use as soon as this returns.
    endProceduresOf(movie);
    return disposeWithNextTurn(movie);
  }
  if (!waitsForItsUsers(movie)) takeDownMovie(movie);
}
