// Who listens to the properties of a track. What the media handler announces of its own is handed on.
#include "host/mirel/object.h"
#include "host/mirel/owned.h"
#include "kinemo/calls/standard.h"
#include "kinemo/properties.h"
#include "movie/procedures.h"
#include "movie/properties/table.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_properties.h"
#include "movie/valid.h"

namespace {

using Listeners = KMComponentPropertyListenerCollection;

void trackListenerCallback(Word, OSType propertyClass, OSType property, Word refCon) {
  if (const auto track = refCon.to<Track>(); isTrack(track)) {
    notifyTrackListeners(track, propertyClass, property);
  }
}

OSErr listenToHandler(Track track, OSType propertyClass, OSType property) {
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (!handler) return noSuchProperty;
  const ComponentResult result =
      KMAddComponentPropertyListener(handler, propertyClass, property, trackListenerCallback, track);
  return isUnknownProperty(result) ? noSuchProperty : static_cast<OSErr>(result);
}

void stopListeningToHandler(Track track, OSType propertyClass, OSType property) {
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  const Listeners listeners = (*track)->listeners;
  const bool isNeeded = listeners && KMComponentPropertyListenerCollectionHasListenersForProperty(
                                         listeners, propertyClass, property);
  if (handler && !isNeeded) {
    KMRemoveComponentPropertyListener(handler, propertyClass, property, trackListenerCallback, track);
  }
}

void releaseListenersIfEmpty(Track track) {
  const Listeners listeners = (*track)->listeners;
  if (!KMComponentPropertyListenerCollectionIsEmpty(listeners)) return;
  (*track)->listeners = nullptr;
  MRRelease(listeners);
}

// Whether the property is the media handler's; an error when it is the track's own and does not notify.
OSErr findOwner(Track track, OSType propertyClass, OSType property, bool* isHandlers) {
  std::uint32_t flags = 0;
  const OSErr error =
      KMGetTrackPropertyInfo_Internal(track, propertyClass, property, nullptr, nullptr, &flags, false);
  *isHandlers = error == noSuchProperty;
  if (*isHandlers) return noErr;
  if (error != noErr) return error;
  return flags & propertyNotifies ? OSErr{noErr} : propertyDoesNotNotify;
}

}  // namespace

OSErr notifyTrackListeners(Track track, OSType propertyClass, OSType property) {
  const auto listeners = Owned<Listeners>::retained((*track)->listeners);
  if (!listeners) return noErr;
  const MovieProcedure call((*track)->movie);
  if (!call.mayRun()) return noErr;
  return KMComponentPropertyListenerCollectionNotifyListeners(listeners, track, propertyClass, property, 0,
                                                              0);
}

OSErr KMAddTrackPropertyListener_priv(Track track, OSType propertyClass, OSType property,
                                      KMTrackPropertyListenerUPP listener, Word refCon) {
  bool isHandlers = false;
  OSErr error = findOwner(track, propertyClass, property, &isHandlers);
  if (error == noErr && isHandlers) error = listenToHandler(track, propertyClass, property);
  if (error != noErr) return error;
  Listeners& listeners = (*track)->listeners;
  if (!listeners) error = KMComponentPropertyListenerCollectionCreate(nullptr, nullptr, &listeners);
  if (error == noErr) {
    error = KMComponentPropertyListenerCollectionAddListener(listeners, propertyClass, property, listener,
                                                             refCon);
  }
  if (error != noErr) {
    if (isHandlers) stopListeningToHandler(track, propertyClass, property);
    releaseListenersIfEmpty(track);
  }
  return error;
}

OSErr KMRemoveTrackPropertyListener_priv(Track track, OSType propertyClass, OSType property,
                                         KMTrackPropertyListenerUPP listener, Word refCon) {
  bool isHandlers = false;
  OSErr error = findOwner(track, propertyClass, property, &isHandlers);
  if (error != noErr) return error;
  const Listeners listeners = (*track)->listeners;
  if (!listeners) return isHandlers ? noSuchProperty : OSErr{noErr};
  error = KMComponentPropertyListenerCollectionRemoveListener(listeners, propertyClass, property, listener,
                                                              refCon);
  if (error != noErr) return error;
  if (isHandlers) stopListeningToHandler(track, propertyClass, property);
  releaseListenersIfEmpty(track);
  return noErr;
}
