// One pass over a movie, stage by stage.
#include <algorithm>
#include <atomic>
#include <climits>

#include "foundation/idle_manager.h"
#include "foundation/library_in_use.h"
#include "host/clock.h"
#include "host/drop_error.h"
#include "host/grevel/owned_rgn.h"
#include "host/grevel/port_state.h"
#include "host/screen_saver.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/tracks.h"
#include "movie/activation.h"
#include "movie/coverage.h"
#include "movie/media_handlers.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/procedures.h"
#include "movie/records.h"
#include "movie/tasking/pass.h"
#include "movie/time/record.h"
#include "movie/time_base.h"
#include "movie/time_callbacks.h"
#include "movie/time_scale.h"
#include "movie/track.h"
#include "movie/track_references.h"
#include "movie/valid.h"
#include "moviefile/movie_status.h"
#include "output/audio_context.h"
#include "output/visual_context.h"
#include "ui/interaction.h"
#include "update/update_check.h"

bool isDue(KMIdleManager manager) {
  // Starts as true, and a failed question counts as a yes: in doubt a track is served too often
  // rather than not at all.
  bool needsOne = true;
  return KMIdleManagerNeedsAnIdle_priv(manager, &needsOne) != noErr || needsOne;
}

void changeBufferIfPending(Movie movie) {
  // The mark is cleared before the work, so a change asked for meanwhile is kept for the next
  // pass.
  if (!(*movie)->coverage.bufferChangePending) return;
  (*movie)->coverage.bufferChangePending = false;
  chooseCompositeBuffer(movie);
}

// Called at the start of a pass and again after idle actions. The flags are built anew from the
// pass's own each time, so an end that no longer holds is not carried along.
void MoviePass::readTime() {
  GetTimeBaseTime_priv((*movie)->timeBase, 0, &time);
  // Whoever hears that the movie has gone round may have disposed of it.
  if (isGone(movie)) return;
  const MovieType& record = **movie;
  TimeRecord inMovie = time;
  ConvertTimeScale_priv(&inMovie, record.timeScale);
  // Only movieTime is held to the duration. With a time scale of 600 and a duration of 3000, 6
  // seconds become 3600 and are cut to 3000, while time keeps the unclamped value for the
  // handlers.
  movieTime = static_cast<TimeValue>(std::clamp<wide>(inMovie.value, INT_MIN, record.duration));
  mediaFlags = flags;
  // With an active segment its end counts, not the movie's: for one from 600 to 1200 the media are
  // told of the end from 1200 on.
  const TimeValue end = record.activeSegment.start >= 0 ? activeSegmentEnd(movie) : record.duration;
  if (movieTime >= end) mediaFlags |= mediaTaskAtEnd;
  if (record.tasking.drawingComplete.isSet()) mediaFlags |= mediaTaskSyncDraw;
}

std::uint32_t MoviePass::task(Track track, std::uint32_t taskFlags) const {
  const Media media = (*track)->media;
  // The handler's result is not looked at. A track without media, or a handler that sets nothing,
  // answers 0.
  std::uint32_t did = 0;
  if (media) MediaMoviesTask((*media)->handler, taskFlags, &did, movieTime, &time);
  return did;
}

namespace {

// The origin of the client's port, which it may have moved since it served the movie itself.
class ClientOrigin {
 public:
  ClientOrigin() = default;
  ~ClientOrigin() {
    // The port is set only by move, so a scope that moved nothing restores nothing.
    if (port_) setOrigin(port_, found_);
  }
  ClientOrigin(const ClientOrigin&) = delete;
  ClientOrigin& operator=(const ClientOrigin&) = delete;

  // Gives the port another origin until the end of the scope.
  void move(CGrafPtr port, Point found, Point origin) {
    port_ = port;
    found_ = found;
    setOrigin(port, origin);
  }

 private:
  static void setOrigin(CGrafPtr port, Point origin) {
    // SetOrigin works on the current port, so that is changed for a moment and then put back.
    const SavedWorld saved;
    SetPort(port);
    SetOrigin(origin.h, origin.v);
  }
  CGrafPtr port_ = nullptr;
  Point found_{};
};

bool isSeen(Movie movie) {
  return GetMovieIndTrackType_priv(movie, 1, 'eyes', matchesMediaCharacteristic | onlyEnabledTracks);
}

// Does one of two things. A client's own pass notes the origin of the port. A pass with
// movieTaskCheckPortOrigin gives the port the noted origin until the client object ends, and
// returns before the note could be overwritten with what it found.
void keepOrigin(const MoviePass& pass, ClientOrigin* client) {
  Movie movie = pass.movie;
  CGrafPtr port = (*movie)->port;
  if (!port || pass.isLocked()) return;
  Rect bounds;
  GetPortBounds(port, &bounds);
  // A Point holds the vertical value first: bounds with top 20 and left 10 give {20, 10}.
  const Point found{bounds.top, bounds.left};
  MovieTasking& tasking = (*movie)->tasking;
  if (pass.flags & movieTaskCheckPortOrigin) {
    const Point saved{tasking.portOriginV, tasking.portOriginH};
    // The tracks are asked last, and seldom: a movie can have hundreds.
    if (tasking.portOriginSaved && found != saved && isSeen(movie)) client->move(port, found, saved);
    return;
  }
  tasking.portOriginV = found.v;
  tasking.portOriginH = found.h;
  tasking.portOriginSaved = true;
}

void serveRootSound(Movie movie) {
  KMIdleManager manager = (*movie)->sound.idleManager;
  // Unlike in isDue, a failed question here means that nothing is done.
  bool needsOne = false;
  if (!(*movie)->audioContext || !manager || KMIdleManagerNeedsAnIdle_priv(manager, &needsOne) != noErr ||
      !needsOne) {
    return;
  }
  KMAudioContextTaskRootContext((*movie)->audioContext);
  // 500 at a scale of 1000: the next turn is due in half a second.
  KMIdleManagerSetNextIdleTimeDelta_priv(manager, 500, 1000);
}

void tellScreenLock(Movie movie, bool isLocked) {
  // The last state told is kept in the movie, so the handlers hear only of changes and not of
  // every pass.
  if ((*movie)->tasking.screenLocked == isLocked) return;
  (*movie)->tasking.screenLocked = isLocked;
  const auto tell = [](Media media, Word locked) {
    if ((*media)->handler) MediaSetScreenLock((*media)->handler, locked.to<bool>());
    return OSErr{noErr};
  };
  dropError("the handlers are only told", ForEachMedia_priv(movie, tell, isLocked));
}

bool isTrackDue(Track track) {
  Media media = (*track)->media;
  // Without media there is no idle manager that could say no, so the track counts as due.
  return !media || isDue((*media)->idleManager);
}

// The tracks that come before all others.
void taskFirstTracks(MoviePass* pass) {
  Track track = (*pass->movie)->compositing.first;
  // These tracks stand at the head of the drawing order, and the first unmarked one ends the loop,
  // which is where firstDrawn begins. A handler may dispose of its track, so the track is tested
  // before it is read.
  for (; track && !isGone(track) && (*track)->compositing.first; track = nextDrawn(track)) {
    const std::uint32_t did = pass->taskIfDue(track, pass->mediaFlags | mediaTaskPrecomposite);
    if (did & mediaTaskWantsIdleActions) pass->wantsIdleActions = true;
  }
}

// Goes by index and reads the count anew each turn, since handlers may remove tracks. A track that
// is not due is passed over unless the client demands drawing.
void runIdlePass(MoviePass* pass) {
  Movie movie = pass->movie;
  bool ranActions = false;
  for (std::int32_t i = 0; !isGone(movie) && i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    ComponentInstance handler = GetTrackMediaComponent_priv(track);
    if (!handler || !(*track)->compositing.idle) continue;
    if (!(pass->flags & movieTaskMustDraw) && !isTrackDue(track)) continue;
    const std::uint32_t did = pass->task(track, pass->mediaFlags | mediaTaskIdlePass | mediaTaskPreflight);
    // When the track has gone its handler must not be called any more.
    if (!(did & mediaTaskWantsIdleActions) || isGone(track)) continue;
    MediaDoIdleActions(handler);
    ranActions = true;
  }
  // Idle actions may have moved the time.
  if (ranActions && !isGone(movie)) pass->readTime();
}

void tellChangedWorlds(Movie movie) {
  // The movie's mark spares the walk through the tracks when none has changed; the marks of the
  // tracks say which ones have. Each is cleared before its media is told, so a change made in the
  // call is not lost.
  if (!(*movie)->coverage.gworldChangePending) return;
  (*movie)->coverage.gworldChangePending = false;
  for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) {
    Track track = (*movie)->tracks[i];
    if (!(*track)->coverage.gworldChangePending) continue;
    (*track)->coverage.gworldChangePending = false;
    if ((*track)->media) TellMediaGWorldChanged_priv((*track)->media, movie);
  }
}

// The stages for an active movie.
void serve(MoviePass* pass, ClientOrigin* client) {
  Movie movie = pass->movie;
  trackRefsChanged_priv(movie);
  keepOrigin(*pass, client);
  pass->readTime();
  if (isGone(movie)) return;
  // One due track is enough: from then on taskIfDue calls every track it is given, and otherwise
  // only those that must draw. This has to be known before the first tracks are served.
  for (Track track = (*movie)->compositing.first; track && !pass->anyIsDue; track = nextDrawn(track)) {
    pass->anyIsDue = isTrackDue(track);
  }
  taskFirstTracks(pass);
  if (isGone(movie) || pass->flags & movieTaskPrecompositeOnly) return;
  if ((*movie)->compositing.hasPrecompositeIdleTracks && !(pass->flags & movieTaskSkipIdlePass)) {
    runIdlePass(pass);
    if (isGone(movie)) return;
  }
  // Taken before the coverage is worked on, so that drawMovie hears of a change that was already
  // pending. The wish for a pass is cleared before the drawing, so that a change made meanwhile
  // asks for another.
  pass->coverageChanged = (*movie)->coverage.dirty;
  (*movie)->tasking.isWanted = false;
  CheckCoverage_priv(movie, pass->movieTime);
  changeBufferIfPending(movie);
  // While the screen is locked the cover procedures stay pending for a later pass.
  if ((*movie)->coverage.coverProcsPending && !(*movie)->tasking.screenLocked) {
    pass->coverageChanged = true;
    DoCoverProcs_priv(movie);
    if (isGone(movie)) return;
  }
  tellChangedWorlds(movie);
  // What lay behind a track that has gone must be seen now, also while the movie stands still.
  if (pass->coverageChanged) pass->anyIsDue = true;
  drawMovie(*pass);
}

// While people watch a film they touch nothing.
void holdScreenSaver(Movie movie) {
  if ((*movie)->rate == 0 || IsMovieDone_priv(movie)) return;
  if (isSeen(movie)) HoldScreenSaver((*movie)->port);
}

// Everything for which the port may be another one than before.
void run(MoviePass* pass) {
  // These three end in reverse order: first the port gets its origin back, then the saved world
  // returns, and the use of the visual context ends last.
  const MovieVisualUse use(pass->movie);
  const SavedWorld saved;
  ClientOrigin client;
  Movie movie = pass->movie;
  serveRootSound(movie);
  (*movie)->clock.timeChangedSinceTask = false;
  tellScreenLock(movie, pass->isLocked());
  if (!pass->isLocked() && !(*movie)->tasking.noTaskCallBacks) {
    callBackTask_priv(OwnerInUse((*movie)->timeBase), 0);
    if (isGone(movie)) return;
  }
  // Cleared for an inactive movie as well, so the client does not read an old value.
  if (pass->outFlags) *pass->outFlags = 0;
  // Asked once, so the later stages go by what the movie was before its handlers ran, even if one
  // of them deactivates it.
  const bool wasActive = isActive(movie);
  if (wasActive) {
    for (std::int32_t i = 0; i < (*movie)->trackCount; ++i) takeBackData((*movie)->tracks[i]);
    serve(pass, &client);
  }
  if (wasActive && !isGone(movie) && !pass->isLocked()) holdScreenSaver(movie);
  // Importers go on loading for an inactive movie too.
  if (!isGone(movie) && !pass->isLocked()) idleImporters(movie);
  if (isGone(movie)) return;
  if (wasActive && !pass->isLocked() && (*movie)->tasking.updateCheck.state != UpdateCheckState::none) {
    DoMovieUpdateCheck_priv(movie, 0);  // may show a dialog, in which all can happen
    if (isGone(movie)) return;
  }
  setupNextTaskMovieTime_priv(movie);
  (*movie)->tasking.lastTaskTicks = TickCount();
}

void tellListeners(Movie movie) {
  if ((*movie)->listeners) {
    if (const MovieProcedure call(movie); call.mayRun())
      KMComponentPropertyListenerCollectionDispatchDeferredIfNeeded((*movie)->listeners);
    if (isGone(movie)) return;
  }
  reevaluatePlayabilityIfNecessaryFromTaskMovie(movie);
  if (isGone(movie)) return;
  MovieLoading& loading = (*movie)->loading;
  if (loading.playabilityListenerCount != 0 &&
      loading.notifiedPlayabilityState != loading.currentPlayabilityState) {
    // Noted before the listeners are told. One that tasks the movie from its procedure then finds
    // the state already reported and does not set off the same news again.
    loading.notifiedPlayabilityState = loading.currentPlayabilityState;
    notifyMovieListeners(movie, 'moov', 'ply?');
  }
  if (isGone(movie) || !(*movie)->loading.nopeChanged) return;
  notifyMovieListeners(movie, 'moov', 'nope');
  if (!isGone(movie)) (*movie)->loading.nopeChanged = false;
}

}  // namespace

void TaskMovie_priv(Movie movie, std::uint32_t flags, std::uint32_t* outFlags) {
  if (!isValid(movie) || isLibraryLeft()) return;
  // Several threads may serve the movies that they share.
  if (std::atomic_ref((*movie)->tasking.inTask).exchange(true)) return;
  const UserIsLeftAlone alone(movie);
  leaveClosedPort(movie);
  MoviePass pass{movie, flags, outFlags};
  // When memory is short the next pass is to try again.
  withoutExceptions([&] { run(&pass); });
  if (isGone(movie)) return;
  // Cleared before the listeners are told, so that they may task the movie themselves.
  std::atomic_ref((*movie)->tasking.inTask) = false;
  tellListeners(movie);
}
