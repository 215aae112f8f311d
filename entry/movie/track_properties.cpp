/*
 * Publishes the properties of a track, their listeners, and the audio subcontexts allocated for
 * it. Each call puts the track first and goes through enter to a private operation, with the
 * property named by class and code together.
 */
#include "movie/track_properties.h"

#include "entry/enter.h"
#include "movie/track_sound.h"

OSErr KMGetTrackPropertyInfo(Track track, OSType propertyClass, OSType property, OSType* type,
                             std::uint32_t* size, std::uint32_t* flags) {
  return enter(KMGetTrackPropertyInfo_priv, track, propertyClass, property, type, size, flags);
}
// The size bounds what may be written to value, and sizeUsed tells how much of it was.
// KMGetTrackPropertyInfo can be asked first for the size of the buffer.
OSErr KMGetTrackProperty(Track track, OSType propertyClass, OSType property, std::uint32_t size, void* value,
                         std::uint32_t* sizeUsed) {
  return enter(KMGetTrackProperty_priv, track, propertyClass, property, size, value, sizeUsed);
}
OSErr KMSetTrackProperty(Track track, OSType propertyClass, OSType property, std::uint32_t size,
                         const void* value) {
  return enter(KMSetTrackProperty_priv, track, propertyClass, property, size, value);
}
OSErr KMAddTrackPropertyListener(Track track, OSType propertyClass, OSType property,
                                 KMTrackPropertyListenerUPP listener, Word refCon) {
  return enter(KMAddTrackPropertyListener_priv, track, propertyClass, property, listener, refCon);
}
OSErr KMRemoveTrackPropertyListener(Track track, OSType propertyClass, OSType property,
                                    KMTrackPropertyListenerUPP listener, Word refCon) {
  return enter(KMRemoveTrackPropertyListener_priv, track, propertyClass, property, listener, refCon);
}
OSErr PrivateAllocateTrackAudioSubContext(Track track, std::uint32_t flags, KMAudioContext* context) {
  return enter(PrivateAllocateTrackAudioSubContext_priv, track, flags, context);
}
// The context is passed by value here and by pointer when allocating, so the caller keeps what
// PrivateAllocateTrackAudioSubContext wrote and gives it back with its track.
OSErr PrivateReleaseTrackAudioSubContext(Track track, std::uint32_t flags, KMAudioContext context) {
  return enter(PrivateReleaseTrackAudioSubContext_priv, track, flags, context);
}
