/*
 * Makes a movie's audio context when it is first asked for, and passes that context on to the
 * media handlers of tracks.
 */
#include "output/audio_context.h"

#include "kinemo/calls/media_handler.h"
#include "movie/track.h"
#include "movie/track_sound.h"

KMAudioContext assureMovieAudioContext(Movie movie) {
  if ((*movie)->audioContext) return (*movie)->audioContext;
  KMAudioContext context = nullptr;
  if (KMAudioContextCreateForAudioDevice(nullptr, nullptr, nullptr, &context) == noErr && context) {
    PrivateSetMovieAudioContext_priv(movie, context, 0);
    // Gives up the reference from creation; callers get what the movie's field holds, NULL after a
    // failure.
    KMAudioContextRelease(context);
  }
  return (*movie)->audioContext;
}

OSErr setupTrackAudioSubContext(Track track, Word) {
  Movie movie = (*track)->movie;
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  // Makes no context itself: without one the handler is given NULL.
  if (movie && handler) MediaSetParentAudioContext(handler, (*movie)->audioContext);
  return noErr;
}
