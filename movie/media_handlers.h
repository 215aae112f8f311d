// The component that serves a media: choosing it, and telling it about its movie.
#pragma once

#include "movie/records.h"

// Finds, opens and initialises a handler for the type. The media gets this description instead of the
// component's own when there is one.
OSErr PrivateChangeMediaType_priv(Media media, OSType type, Handle dataRef, OSType dataRefType,
                                  const HandlerDescription* description);

// Tells the handler that its movie is complete, with all that it needs to know of it. A handler whose data is
// not found answers 0: its track is disabled and marked as unresolved.
OSErr CallMediaGetMovieComplete(Media media, std::uint32_t flags);

// Gives the handler of an active movie's track the movie's audio context when it needs one.
OSErr sendAudioContextToMediaHandler(Movie movie, Track track, Media media);
