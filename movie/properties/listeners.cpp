// Who listens to the properties of a movie.

#include "host/mirel/owned.h"
#include "host/mutex.h"
#include "kinemo/audio_engine.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "kinemo/properties.h"
#include "movie/load_state.h"
#include "movie/media_handlers.h"
#include "movie/movie_properties.h"
#include "movie/procedures.h"
#include "movie/records.h"
#include "movie/valid.h"
#include "output/audio_context.h"

namespace {

using Listeners = KMComponentPropertyListenerCollection;

// What is announced from other threads; each has a slot for deferred notifications.
constexpr std::int32_t deferredPropertyCount = 3;
// The number of properties here has to match deferredPropertyCount, which sets how many slots the
// collection gets.
bool isDeferred(OSType propertyClass, OSType property) {
  return propertyClass == 'perf' && (property == 'ovct' || property == 'stal' || property == 'devc');
}
// What the audio context of the movie announces.
constexpr OSType deviceProperties[] = {'ovct', 'devc'};
// A 'stal' listener is deferred too, but is not registered with the audio context.
bool isOfDevice(OSType propertyClass, OSType property) {
  return isDeferred(propertyClass, property) && property != 'stal';
}

// Only the movie's own thread makes and releases the collection; other threads take a reference to announce
// something.
Mutex collectionLock;
// The reference is taken under the lock that setListeners also takes. A notification that is under
// way therefore keeps the collection alive, even if the movie lets go of it meanwhile.
Owned<Listeners> listenersOf(Movie movie) {
  const Lock guard(collectionLock);
  return Owned<Listeners>::retained((*movie)->listeners);
}
// Does not release the collection that was there before; that is left to the caller.
void setListeners(Movie movie, Listeners listeners) {
  const Lock guard(collectionLock);
  (*movie)->listeners = listeners;
}

// Reads the field without the lock, which is right only on the movie's own thread, since no other
// thread changes it.
bool hasListeners(Movie movie, OSType propertyClass, OSType property) {
  return (*movie)->listeners && KMComponentPropertyListenerCollectionHasListenersForProperty(
                                    (*movie)->listeners, propertyClass, property);
}

// A movie without an audio context gets its listeners together with the context.
OSErr tellDevice(Movie movie, AudioSetting message, OSType property) {
  KMAudioContext context = (*movie)->audioContext;
  if (!context) return noErr;
  AudioContextListener listener{sizeof listener, movie,  AudioContextIOProcListenerCallback,
                                movie,           'perf', property};
  return KMAudioContextSendMessage(context, audioSettings, message, setsAudioValue, 0, nullptr, &listener);
}

// Properties without a listener are passed over, and an error for one does not stop the other.
void tellDeviceOfAll(Movie movie, AudioSetting message) {
  for (const OSType property : deviceProperties) {
    if (hasListeners(movie, 'perf', property)) tellDevice(movie, message, property);
  }
}

OSErr assureListeners(Movie movie) {
  if ((*movie)->listeners) return noErr;
  Owned<Listeners> listeners;
  OSErr error = KMComponentPropertyListenerCollectionCreate(nullptr, nullptr, listeners.out());
  if (error == noErr) {
    // Done before the movie gets the collection, so that other threads do not meet one without its
    // slots. If it fails, the owner releases the collection and the movie stays without one.
    error = KMComponentPropertyListenerCollectionMakeDeferrable(listeners, deferredPropertyCount);
  }
  if (error == noErr) setListeners(movie, listeners.give());
  return error;
}

void releaseListenersIfEmpty(Movie movie) {
  Listeners listeners = (*movie)->listeners;
  if (!KMComponentPropertyListenerCollectionIsEmpty(listeners)) return;
  // Taken out of the movie first and released after that. In the other order another thread could
  // still fetch the pointer and retain a collection that is gone.
  setListeners(movie, nullptr);
  MRRelease(listeners);
}

void forgetPlayability(MovieLoading& loading) {
  loading.notifiedPlayabilityState = loading.currentPlayabilityState = 0;
}

}  // namespace

OSErr notifyMovieListeners(Movie movie, OSType propertyClass, OSType property, std::uint32_t flags) {
  const Owned<Listeners> listeners = listenersOf(movie);
  if (!listeners) return noErr;
  const auto notify = [&] {
    return KMComponentPropertyListenerCollectionNotifyListeners(listeners, movie, propertyClass, property, 0,
                                                                flags);
  };
  // A notification that is not deferred runs only inside a MovieProcedure. If the movie was
  // disposed of on another thread it is dropped, and that counts as success.
  if (flags & deferNotification) return notify();
  const MovieProcedure call(movie);
  return call.mayRun() ? notify() : OSErr{noErr};
}

// Both do nothing while the movie has no audio context, so listening has to start after the
// context is there and to stop before it is taken away.
void listenToAudioDevice(Movie movie) { tellDeviceOfAll(movie, audioAddsListener); }
void stopListeningToAudioDevice(Movie movie) { tellDeviceOfAll(movie, audioRemovesListener); }

OSErr KMAddMoviePropertyListener_priv(Movie movie, OSType propertyClass, OSType property,
                                      KMMoviePropertyListenerUPP listener, Word refCon) {
  std::uint32_t flags = 0;
  OSErr error = KMGetMoviePropertyInfo_priv(movie, propertyClass, property, nullptr, nullptr, &flags);
  if (error != noErr) return error;
  if (!(flags & propertyNotifies)) return propertyDoesNotNotify;
  error = assureListeners(movie);
  if (error != noErr) return error;

  // Asked before the listener is added, because afterwards the answer would be yes in either case.
  const bool isFirst = !hasListeners(movie, propertyClass, property);
  const auto add = isDeferred(propertyClass, property)
                       ? KMComponentPropertyListenerCollectionAddDeferredListener
                       : KMComponentPropertyListenerCollectionAddListener;
  error = add((*movie)->listeners, propertyClass, property, listener, refCon);
  if (error != noErr) {
    // The collection may have been made just for this listener; then it goes again.
    releaseListenersIfEmpty(movie);
    return error;
  }
  // The audio context gets one registration per property, with the first listener, and loses it
  // with the last. Further listeners share it.
  if (isOfDevice(propertyClass, property) && isFirst) return tellDevice(movie, audioAddsListener, property);
  if (propertyClass == 'moov' && property == 'ply?') {
    ++(*movie)->loading.playabilityListenerCount;
    if (isFirst) {
      KMGetMoviePlayabilityState_priv(movie);  // is worked out from now on
      // The movie is checked again after the call above, before its record is touched.
      if (!isMovie(movie)) return invalidMovie;
      MovieLoading& loading = (*movie)->loading;
      // A current state of 4 gives a notified state of 3. Whatever the current state is, the two
      // differ afterwards.
      loading.notifiedPlayabilityState =
          loading.currentPlayabilityState - 1;  // so that the listener hears it
    }
  }
  return noErr;
}

OSErr KMRemoveMoviePropertyListener_priv(Movie movie, OSType propertyClass, OSType property,
                                         KMMoviePropertyListenerUPP listener, Word refCon) {
  if (!isMovie(movie)) return invalidMovie;
  if (!(*movie)->listeners) return noSuchProperty;
  OSErr error = KMComponentPropertyListenerCollectionRemoveListener((*movie)->listeners, propertyClass,
                                                                    property, listener, refCon);
  if (error != noErr) return error;
  // Asked after the removal. If a listener was added twice, the count is 2; when one removal
  // leaves nobody listening, the count goes straight to 0 and not to 1.
  const bool wasLast = !hasListeners(movie, propertyClass, property);
  if (propertyClass == 'moov' && property == 'ply?') {
    MovieLoading& loading = (*movie)->loading;
    // A listener that was added twice counted twice.
    loading.playabilityListenerCount = wasLast ? 0 : loading.playabilityListenerCount - 1;
    if (wasLast) forgetPlayability(loading);
  }
  if (isOfDevice(propertyClass, property) && wasLast)
    error = tellDevice(movie, audioRemovesListener, property);
  // Comes last and looks at all properties: the collection stays as long as anyone listens to any
  // of them. The next listener after that gets a new one.
  releaseListenersIfEmpty(movie);
  return error;
}
