/*
 * Makes an audio context for a movie that has none, naming no device. The answer is what the movie
 * holds afterwards; the reference from creation is released here.
 */
#include "output/audio_context.h"

#include "host/drop_error.h"
#include "movie/records.h"
#include "movie/track_sound.h"

KMAudioContext assureMovieAudioContext(Movie movie) {
  if ((*movie)->audioContext) return (*movie)->audioContext;
  KMAudioContext context = nullptr;
  if (KMAudioContextCreateForAudioDevice(nullptr, nullptr, nullptr, &context) == noErr && context) {
    dropError("the answer is NULL then", PrivateSetMovieAudioContext_priv(movie, context, 0));
    KMAudioContextRelease(context);
  }
  return *movie ? (*movie)->audioContext : nullptr;  // a listener may have ended the movie
}
