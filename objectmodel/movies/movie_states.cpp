/*
 * Translates a movie's load state into event codes and moves two states by them: how much has
 * arrived (network_) and how much can be shown (ready_). checkLoading polls and hands the load
 * state to CheckMovieLoadState, which passes an event to ProcessStateChangeEvent; SetNetworkState
 * and SetReadyState then change the states and post 'stat' notifications. Polling does nothing
 * until setAnnounced has switched it on. Apart from the two states, checkLoading tells with 'dsta'
 * whether data still comes or has stalled.
 */
#include "objectmodel/movies/movie_states.h"

#include <utility>

#include "host/clock.h"
#include "host/drop_error.h"
#include "kinemo/movie_status.h"
#include "movie/load_state.h"
#include "movie/movie_time.h"
#include "moviefile/movie_status.h"
#include "objectmodel/movies/movie_object.h"

namespace {

// A tick is a sixtieth of a second: about a third of a second between checks, and three seconds
// without progress until a stall.
constexpr std::uint32_t ticksBetweenChecks = 21, ticksUntilStall = 180;

}  // namespace

// The movie object passes itself while it is still being constructed, so only the reference may be
// kept here; nothing may be called on it.
MovieStates::MovieStates(KMOMovieObject& object)
    : object_(object), nextCheck_(TickCount() + ticksBetweenChecks), lastProgress_(TickCount()) {}

OSErr MovieStates::PostDOMEvent(const KMNotificationDescription& event) const {
  // While announcements are off this is a success, so the states can move on without anybody
  // hearing of it.
  return areAnnounced_ ? object_.KMOGenericObject::SendNotification(event) : noErr;
}

void MovieStates::setAnnounced(bool announced) {
  areAnnounced_ = announced;
  object_.GetController();  // its actions tell how loading goes on
  // The exchange is reached only when switching on, so switching off first does not use up the one
  // start. Later switches leave the states where they are.
  if (!announced || std::exchange(haveStarted_, true)) return;
  ready_ = waits;
  network_ = notLoading;
  // Makes the load state that is read next count as new. For a movie that is complete by then, the
  // notifications come as 'lod2', 'lodm', 'dura', 'lodf', 'fsho', 'cply', 'thru', 'lode', as long
  // as no handler returns an error.
  lastLoadState_ = 0;
  CheckMovieLoadState(GetMovieLoadState_priv(object_.movie()));
}

OSErr MovieStates::SetReadyState(std::int32_t state) {
  // Nothing is ready before loading has begun, so network_ has to be moved first.
  if (state == ready_ || network_ == notLoading) return noErr;
  ready_ = state;
  switch (state) {
    case showsFrame:
      return PostDOMEvent(MovieNotification('stat', 'fsho'));
    case canPlay:
      return PostDOMEvent(MovieNotification('stat', 'cply'));
    case canPlayThrough:
      return PostDOMEvent(MovieNotification('stat', 'thru'));
    default:
      return noErr;
  }
}

// States that are passed on the way are announced too.
OSErr MovieStates::SetNetworkState(std::int32_t state) {
  if (state == network_) return noErr;
  const std::int32_t old = std::exchange(network_, state);
  // True for each step between the old state and the new one. From loading (1) to hasFirstFrame
  // (3) both 2 and 3 are reached; on the way down none is, and nothing is posted.
  const auto reaches = [&](std::int32_t other) { return state >= other && old < other; };
  OSErr error = noErr;
  if (reaches(loading)) error = PostDOMEvent(MovieNotification('stat', 'lod2'));
  if (reaches(hasDescription)) {
    error = PostDOMEvent(MovieNotification('stat', 'lodm'));
    if (error == noErr) error = PostDOMEvent(MovieNotification('stat', 'dura'));
  }
  if (reaches(hasFirstFrame)) {
    error = PostDOMEvent(MovieNotification('stat', 'lodf'));
    if (error == noErr) error = SetReadyState(showsFrame);
  }
  if (!reaches(hasEverything) || (ready_ > showsFrame && error != noErr)) return error;
  error = ready_ < canPlay ? SetReadyState(canPlay) : noErr;
  if (error == noErr && ready_ < canPlayThrough) error = SetReadyState(canPlayThrough);
  return error == noErr ? PostDOMEvent(MovieNotification('stat', 'lode')) : error;
}

void MovieStates::ProcessStateChangeEvent(OSType event) {
  switch (event) {
    case 'lod2':
      SetNetworkState(loading);
      ready_ = waits;
      break;
    case 'lodm':
      SetNetworkState(hasDescription);
      break;
    case 'lodf':
      SetNetworkState(hasFirstFrame);
      break;
    case 'lode':
      SetNetworkState(hasEverything);
      break;
    case 'lerr':
      // When a handler answers with an error, the network state stays as it was.
      if (network_ > notLoading && PostDOMEvent(MovieNotification('stat', 'lerr')) == noErr)
        network_ = notLoading;
      break;
    case 'cply':
      // Comes first because SetReadyState ignores everything while nothing loads. From
      // hasDescription this posts 'lodf' and 'fsho' before 'cply'.
      SetNetworkState(hasFirstFrame);
      SetReadyState(canPlay);
      break;
    case 'thru':
      SetReadyState(canPlayThrough);
      break;
    case 'wait':
      if (network_ != notLoading) ready_ = waits;
      PostDOMEvent(MovieNotification('stat', 'wait'));
      break;
    default:
      break;
  }
}

// The movie is playable in parts: how much can be shown from where it is?
void MovieStates::CheckPlayableState() {
  if (network_ <= loading) ProcessStateChangeEvent('lodm');
  // Beyond the first frame the supply has nothing more to tell.
  if (ready_ > showsFrame) return;
  const Supply supply = supplyOf(object_.movie());
  if (network_ <= hasDescription && supply > Supply::none) ProcessStateChangeEvent('lodf');
  // Who waits for data goes on then. A film that comes more slowly than it plays uses up its reserve at once, and
  // plays on with what is left.
  const bool isPlaying = supply > Supply::none && GetMovieRate_priv(object_.movie()) != 0;
  if (supply == Supply::enough || isPlaying) ProcessStateChangeEvent('cply');
}

void MovieStates::CheckMovieLoadState(std::int32_t loadState) {
  OSType event = 0;
  switch (loadState) {
    case loadStateLoaded:
    case loadStatePlayable:
      // Looked at on every check and not kept in lastLoadState_: the supply can grow while the
      // load state stays the same.
      return CheckPlayableState();
    case loadStateError:
      event = 'lerr';
      break;
    case loadStateLoading:
      event = 'lod2';
      break;
    case loadStatePlaythroughOK:
      event = 'thru';
      break;
    case loadStateComplete:
      event = 'lode';
      break;
    default:
      return;
  }
  // A load state that repeats gives no second event.
  if (std::exchange(lastLoadState_, loadState) != loadState) ProcessStateChangeEvent(event);
}

void MovieStates::checkLoading() {
  const std::uint32_t now = TickCount();
  if (!areAnnounced_ || lastLoadState_ >= loadStateComplete || now < nextCheck_) return;
  Movie movie = object_.movie();
  CheckMovieLoadState(GetMovieLoadState_priv(movie));
  TimeValue loaded = 0;
  dropError("0 until something is known", GetMaxLoadedTimeInMovie_priv(movie, &loaded));
  // Any difference counts as progress and ends a stall.
  if (std::exchange(lastLoadedTime_, loaded) != loaded) {
    isStalled_ = false;
    object_.Tell({'dsta', 'down'});
    lastProgress_ = now;
  } else if (!isStalled_ && now - lastProgress_ > ticksUntilStall) {
    isStalled_ = true;
    object_.Tell({'dsta', 'stal'});
  }
  nextCheck_ = now + ticksBetweenChecks;
}

void MovieStates::abort() {
  // Asks for the load state anew, since lastLoadState_ leaves out the loaded and playable ones.
  if (areAnnounced_ && GetMovieLoadState_priv(object_.movie()) < loadStateComplete)
    PostDOMEvent(MovieNotification('stat', 'abrt'));
}
