/*
 * Moves a movie from one thread to another: the old thread detaches it, then the new one attaches
 * it. The media handlers are first told that a change is coming and may refuse; then the time base
 * and the idle manager change threads, and the handlers hear of the final state. The movie list of
 * the calling thread's block decides whether a movie is here, so threads that share a block count
 * as one. If a step fails, the handlers are told the former mode again and the caller gets the
 * error.
 */
#include "foundation/movie_threads.h"

#include <errno.h>
#include <unistd.h>

#include <cstdio>
#include <functional>

#include "foundation/idle_manager.h"
#include "foundation/movie_list.h"
#include "foundation/thread_storage.h"
#include "host/components.h"
#include "host/drop_error.h"
#include "host/system.h"
#include "kinemo/calls/standard.h"
#include "movie/movie.h"
#include "movie/next_turn.h"
#include "movie/records.h"
#include "movie/time_base.h"
#include "output/audio_context.h"
#include "output/drawn_port.h"

namespace {

// What a media handler is told through its property 'thrd'/'mode'.
enum ThreadMode : std::int32_t { isAttached = 0, isDetaching = 1, isDetached = 2, isAttaching = 3 };

// Travels by address through ForEachMedia_priv to each media, so it need only live as long as that
// call.
struct ThreadModeRequest {
  std::int32_t mode;
  OSErr firstError = noErr;
  Media failed = nullptr;
};

OSErr tellHandler(ComponentInstance handler, std::int32_t mode) {
  ComponentDescription description{};
  GetComponentInfo(handler, &description, nullptr);
  // Checked before the handler is told anything: one that does not declare itself thread-safe
  // keeps its movie from changing threads.
  if (!(description.flags & componentIsThreadSafe)) return componentNotThreadSafeErr;
  const ComponentResult result = KMSetComponentProperty(handler, 'thrd', 'mode', sizeof mode, &mode);
  const auto error = static_cast<OSErr>(result);
  // A handler that does not know the property has no objection.
  return notImplemented(result) || error == noSuchProperty ? noErr : error;
}

OSErr setMediaThreadAttachMode(Media media, Word reference) {
  auto* request = reference.to<ThreadModeRequest*>();
  ComponentInstance handler = (*media)->handler;
  if (!handler) return noErr;
  const OSErr error = tellHandler(handler, request->mode);
  if (error != noErr && request->firstError == noErr) {
    request->firstError = error;
    request->failed = media;
  }
  return error;
}

OSErr setThreadMode(Movie movie, ThreadMode mode) {
  ThreadModeRequest request{mode};
  return ForEachMedia_priv(movie, setMediaThreadAttachMode, &request);
}

// What belongs to the movie leaves the thread with it. One whose time is tied to another movie's stays: they
// would call each other on two threads.
OSErr takeFromThread(Movie movie) {
  const TimeBase base = (*movie)->timeBase;
  // The step that may fail comes first, so on an error the idle manager is still attached and the
  // handlers have not been told isDetached.
  const OSErr error = leadsOtherMovies(base) ? OSErr{paramErr} : DetachTimeBaseFromCurrentThread_priv(base);
  if (error != noErr) return error;
  dropError("a movie may have none", DetachIdleManagerFromCurrentThread(GetMovieIdleManager_priv(movie)));
  setThreadMode(movie, isDetached);
  return noErr;
}

// A movie whose master has come here before it finds its time base here already.
OSErr bringTimeBase(TimeBase base) {
  // The error alone does not decide. If a master brought the time base along, attaching may fail
  // although the base is here, and that counts as success; if the state can't be read, the error
  // stands.
  const OSErr error = AttachTimeBaseToCurrentThread_priv(base);
  bool isHere = false;
  dropError("it is not here then", GetTimeBaseThreadAttachState_priv(base, &isHere, nullptr));
  return isHere ? OSErr{noErr} : error;
}

// A std::thread::id gives no number to print, so its hash is used. It is the same for the same
// thread but need not match what other tools show.
const void* printable(std::thread::id thread) {
  return reinterpret_cast<const void*>(std::hash<std::thread::id>{}(thread));
}

// The format must take, in this order, a string, an int and three pointers: program, process,
// calling thread, movie and owner.
void complain(const char* format, Movie movie, std::thread::id owner) {
  std::fprintf(stderr, format, program_invocation_short_name, static_cast<int>(getpid()),
               printable(std::this_thread::get_id()), static_cast<void*>(movie), printable(owner));
}

// A movie that comes to a thread that may play sound gets the default output device.
void giveAudioContext(Movie movie) {
  std::uint32_t canPlaySound = 0;
  KMGetCurrentThreadInfo(kmThreadIsMain | 0x4, &canPlaySound);
  if ((*movie)->output.audioSetupDisabled || !canPlaySound) return;
  KMAudioContext context = nullptr;
  // A context that the movie already has is kept.
  if (GetMovieAudioContext_priv(movie, &context) == noErr && context) return;
  if (KMAudioContextCreateForAudioDevice(nullptr, nullptr, nullptr, &context) != noErr) return;
  dropError("the movie is silent without one", SetMovieAudioContext_priv(movie, context));
  // Gives up the reference from the creation, whether or not the movie accepted the context.
  KMAudioContextRelease(context);
}

}  // namespace

OSErr AttachMovieToCurrentThread_priv(Movie movie) {
  if (!isMovie(movie)) return invalidMovie;
  // Refused without a message, unlike a movie that belongs to another thread.
  if (FindMovieInGlobals_priv(movie)) return paramErr;
  if (!(*movie)->isDetached()) {
    complain(
        "%s(pid=%d,thread=%p) AttachMovieToCurrentThread(movie=%p): FAILURE: Already attached to thread %p\n",
        movie, (*movie)->ownerThread);
    return paramErr;
  }
  OSErr error = setThreadMode(movie, isAttaching);
  if (error == noErr) error = bringTimeBase((*movie)->timeBase);
  if (error != noErr) {
    // Takes back the announcement for the handlers that had already heard it before another one
    // refused.
    setThreadMode(movie, isDetached);
    return error;
  }
  dropError("a movie may have none", AttachIdleManagerToCurrentThread(GetMovieIdleManager_priv(movie)));
  setThreadMode(movie, isAttached);
  giveAudioContext(movie);
  // Listed only now, when the handlers know they are attached, since tasking finds movies through
  // the list. If the list can't grow, all that was brought here is taken away again.
  error = AddMovieToGlobals_priv(movie);
  if (error != noErr) {
    takeFromThread(movie);
    return error;
  }
  (*movie)->ownerThread = std::this_thread::get_id();
  bringNextTurn(movie);
  takePortOfThread(movie);
  // The timer may be resting for a second because nothing played; this makes it look at the new
  // movie without that wait.
  wakeFrequentTimer();
  return noErr;
}

OSErr DetachMovieFromCurrentThread_priv(Movie movie) {
  if (!isMovie(movie)) return invalidMovie;
  if ((*movie)->isDetached()) {
    std::fprintf(stderr, "%s(pid=%d,thread=%p) DetachMovieFromCurrentThread(movie=%p): Already detached\n",
                 program_invocation_short_name, static_cast<int>(getpid()),
                 printable(std::this_thread::get_id()), static_cast<void*>(movie));
    return paramErr;
  }
  // Only a thread whose block lists the movie may let go of it, as its time base and idle manager
  // hang on that thread's storage.
  if (!FindMovieInGlobals_priv(movie)) {
    complain(
        "%s(pid=%d,thread=%p) DetachMovieFromCurrentThread(movie=%p): FAILURE: Attached to another thread "
        "%p\n",
        movie, (*movie)->ownerThread);
    return paramErr;
  }
  OSErr error = setThreadMode(movie, isDetaching);
  if (error == noErr) error = takeFromThread(movie);
  if (error != noErr) {
    setThreadMode(movie, isAttached);
    return error;
  }
  // Left until nothing can fail any more, so a refused detachment leaves the movie listed and
  // tasked as before.
  RemoveMovieFromGlobals_priv(movie);
  (*movie)->ownerThread = std::thread::id();
  return noErr;
}

// Either pointer may be null if the caller does not need that answer. Both can differ: a movie
// attached to a thread with another block gives false for here and true for anywhere.
OSErr GetMovieThreadAttachState_priv(Movie movie, bool* attachedHere, bool* attachedAnywhere) {
  if (!isMovie(movie)) return invalidMovie;
  if (attachedHere) *attachedHere = FindMovieInGlobals_priv(movie) != 0;
  if (attachedAnywhere) *attachedAnywhere = !(*movie)->isDetached();
  return noErr;
}
