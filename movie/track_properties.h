// Properties of tracks inside the library. The calls that clients have too are described in
// kinemo/track_properties.h.
#pragma once

#include "kinemo/track_properties.h"
#include "kinemo/types.h"

[[nodiscard]] OSErr KMGetTrackPropertyInfo_priv(Track track, OSType propertyClass, OSType property,
                                                OSType* type, std::uint32_t* size, std::uint32_t* flags);
// The same, if wanted without asking the media handler.
[[nodiscard]] OSErr KMGetTrackPropertyInfo_Internal(Track track, OSType propertyClass, OSType property,
                                                    OSType* type, std::uint32_t* size, std::uint32_t* flags,
                                                    bool askHandler);
[[nodiscard]] OSErr KMGetTrackProperty_priv(Track track, OSType propertyClass, OSType property,
                                            std::uint32_t size, void* value, std::uint32_t* sizeUsed);
[[nodiscard]] OSErr KMSetTrackProperty_priv(Track track, OSType propertyClass, OSType property,
                                            std::uint32_t size, const void* value);

[[nodiscard]] OSErr KMAddTrackPropertyListener_priv(Track track, OSType propertyClass, OSType property,
                                                    KMTrackPropertyListenerUPP listener, Word refCon);
OSErr KMRemoveTrackPropertyListener_priv(Track track, OSType propertyClass, OSType property,
                                         KMTrackPropertyListenerUPP listener, Word refCon);

// Tells those who listen to a property of the track that it has changed. They may dispose of it.
OSErr notifyTrackListeners(Track track, OSType propertyClass, OSType property);

// Whether the track's pictures can be shown just as its samples are: upright, whole, in plain copy mode.
[[nodiscard]] OSErr areTrackVideoSamplesSufficientForVisualRendering(Track track, bool* answer);

// A track that takes no space is left out when the movie is drawn.
[[nodiscard]] OSErr SetTrackNoSpatialContribution(Track track, bool takesNoSpace);
bool GetTrackNoSpatialContribution(Track track);

// Answers component messages that are sent to the track as a scriptable object.
std::int32_t KMTrackDispatchComponentMessage(ComponentMessage message, OSType messageClass, OSType id,
                                             std::uint32_t flags, Word track);
