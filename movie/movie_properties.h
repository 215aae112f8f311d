// Properties of movies inside the library. The calls that clients have too are described in
// kinemo/movie_properties.h.
#pragma once

#include "host/mirel/string.h"
#include "kinemo/movie_properties.h"
#include "kinemo/types.h"

[[nodiscard]] OSErr KMGetMoviePropertyInfo_priv(Movie movie, OSType propertyClass, OSType property,
                                                OSType* type, std::uint32_t* size, std::uint32_t* flags);
[[nodiscard]] OSErr KMGetMovieProperty_priv(Movie movie, OSType propertyClass, OSType property,
                                            std::uint32_t size, void* value, std::uint32_t* sizeUsed);
[[nodiscard]] OSErr KMSetMovieProperty_priv(Movie movie, OSType propertyClass, OSType property,
                                            std::uint32_t size, const void* value);

[[nodiscard]] OSErr KMAddMoviePropertyListener_priv(Movie movie, OSType propertyClass, OSType property,
                                                    KMMoviePropertyListenerUPP listener, Word refCon);
OSErr KMRemoveMoviePropertyListener_priv(Movie movie, OSType propertyClass, OSType property,
                                         KMMoviePropertyListenerUPP listener, Word refCon);
// Tells those who listen to a property of the movie that it has changed. Other threads than the movie's own
// pass `deferNotification`.
OSErr notifyMovieListeners(Movie movie, OSType propertyClass, OSType property, std::uint32_t flags = 0);

// For whoever gives a movie its audio context or takes it away. The context calls the movie back from the
// device's thread while somebody listens to the device: the second call ends that, before the context goes,
// and the first one begins it anew on the next context.
void listenToAudioDevice(Movie movie);
void stopListeningToAudioDevice(Movie movie);

// The movie's work context, with the movie's identifier; made when there is none.
[[nodiscard]] OSErr assureMovieWorkContext(Movie movie);

// What the movie's metadata says under a common key. Of texts in several languages the one that a script
// would get, which suits the user.
[[nodiscard]] OSErr copyMetaDataText(Movie movie, OSType commonKey, MRStringRef* text);

[[nodiscard]] OSErr KMCopyMovieProfileInformation_priv(Movie movie, MRTypeRef* information);
[[nodiscard]] OSErr KMSetMovieProfileInformation_priv(Movie movie, MRTypeRef information);
[[nodiscard]] OSErr KMCopyTrackProfileInformation_priv(Track track, MRTypeRef* information);
[[nodiscard]] OSErr KMSetTrackProfileInformation_priv(Track track, MRTypeRef information);
[[nodiscard]] OSErr GetMoviePropertyAtom_priv(Movie movie, KMAtomContainer* properties);
[[nodiscard]] OSErr SetMoviePropertyAtom_priv(Movie movie, KMAtomContainer properties);
// Whether the handle is that of a live movie, track or media: also for one that may be gone.
bool rValidateMovie(Movie movie);
bool rValidateTrack(Track track);
bool rValidateMedia(Media media);
[[nodiscard]] OSErr KMGetMoviePrivateInfo_priv(OSType selector, Word owner, void* answer);
[[nodiscard]] OSErr KMSetMoviePrivateInfo_priv(OSType selector, Word owner, std::uint32_t value);
