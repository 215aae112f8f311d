// Properties of tracks, as movies have them too. What a track does not know itself, its media handler is
// asked for: so the handler's properties can be reached through the track.
//
// The track's own; (w) can be written:
//
//   'trak'  'elng' its language as a tag like "en-US", MRStringRef (w)    'elnL' the same as a locale (w)
//           bool: 'noex' it is not exported (w)    'txas' it is never chosen by itself (w)
//           'suff' its video is shown as it is stored, each frame by itself
//   'visu'  'cldi' 'cadi' 'prdi' 'endi' its size in each aperture mode, FixedPoint (w)
//           bool: 'nspc' it takes no space (w)     'hamd' it has apertures
//
// invalidTrack for what is no track, noSuchProperty for a property that neither of them has.
#pragma once

#include "kinemo/callbacks.h"
#include "kinemo/errors.h"
#include "kinemo/types.h"

extern "C" {

// Any address may be NULL.
OSErr KMGetTrackPropertyInfo(Track track, OSType propertyClass, OSType property, OSType* type,
                             std::uint32_t* size, std::uint32_t* flags);

// bufferTooSmall when the buffer is too small, propertyNotAvailable when the value cannot be read. `sizeUsed`
// may be NULL.
OSErr KMGetTrackProperty(Track track, OSType propertyClass, OSType property, std::uint32_t size, void* value,
                         std::uint32_t* sizeUsed);

// propertyIsReadOnly for a property that can only be read. Listeners do not hear of it.
OSErr KMSetTrackProperty(Track track, OSType propertyClass, OSType property, std::uint32_t size,
                         const void* value);

// The listener gets the track, the class, the identifier and the reference constant. propertyDoesNotNotify
// for a property that tells nobody of its changes, which is all of the track's own.
OSErr KMAddTrackPropertyListener(Track track, OSType propertyClass, OSType property,
                                 KMTrackPropertyListenerUPP listener, Word refCon);
OSErr KMRemoveTrackPropertyListener(Track track, OSType propertyClass, OSType property,
                                    KMTrackPropertyListenerUPP listener, Word refCon);

// A part of the movie's audio context for this track alone, for whoever plays its sound. The flags must be 0.
// notPossibleNow when the movie has no audio context.
OSErr PrivateAllocateTrackAudioSubContext(Track track, std::uint32_t flags, KMAudioContext* context);
OSErr PrivateReleaseTrackAudioSubContext(Track track, std::uint32_t flags, KMAudioContext context);

}  // extern "C"
