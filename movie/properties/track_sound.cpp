/*
 * Decides whether a track's sound goes through an audio context, and connects the media handler to
 * the movie's context or makes a sub-context below it. The decision is worked out from the handler
 * once and then kept in the track's sound record. Making a sub-context settles a decision that is
 * still open, and marks the track as having one until it is released. The movie must already have
 * its audio context before a sub-context can be made.
 */
#include "movie/track_sound.h"

#include "kinemo/calls/media_handler.h"
#include "kinemo/error_numbers.h"
#include "movie/media_samples.h"
#include "movie/movie_time.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_properties.h"
#include "movie/valid.h"
#include "output/audio_context.h"

namespace {

// A handler that is built on the base handler has the call in any case: then it counts whether the other one
// has it.
bool canUseAudioContext(ComponentInstance handler) {
  constexpr std::uint32_t isBuiltOnBase = 0x1;
  if (!CallComponentCanDo(handler, MediaSetParentAudioContextSelector)) return false;
  ComponentDescription description{};
  GetComponentInfo(handler, &description, nullptr);
  return !(description.flags & isBuiltOnBase) ||
         CallComponentCanDo(handler, MediaGSetParentAudioContextSelector);
}

}  // namespace

bool trackWantsAudioContext(Track track) {
  if (!isValid(track)) return false;
  // Only a settled answer is kept. The two early returns below store nothing, so a track without a
  // handler, or with MPEG media that has no descriptions yet, is examined again at the next call.
  if ((*track)->sound.wantsContextKnown) return (*track)->sound.wantsContext;
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (!handler) return false;
  // What such a media holds is only known once it has descriptions: ask again then.
  bool isMPEG = false;
  MediaHasCharacteristic(handler, 'mpeg', &isMPEG);
  if (isMPEG && GetMediaSampleDescriptionCount_priv((*track)->media) == 0) return false;
  (*track)->sound.wantsContext = canUseAudioContext(handler);
  (*track)->sound.wantsContextKnown = true;
  return (*track)->sound.wantsContext;
}

// Sets the flag to true but never to false, so the answers of several tracks can gather in one
// flag; the caller has to start it at false.
OSErr needsMovieAudioContext(Track track, Word isNeeded) {
  if (!isValid(track)) return noErr;
  const MovieType& movie = **(*track)->movie;
  if (movie.output.ownsAudioContext && !movie.audioContext) return noErr;
  if (trackWantsAudioContext(track) && GetTrackEnabled_priv(track)) *isNeeded.to<bool*>() = true;
  return noErr;
}

OSErr setupTrackAudioSubContext(Track track, Word) {
  ComponentInstance handler = GetTrackMediaComponent_priv(track);
  if (handler && (*track)->movie) MediaSetParentAudioContext(handler, (*(*track)->movie)->audioContext);
  return noErr;
}

OSErr unsetupTrackAudioSubContext(Track track, Word) {
  if (ComponentInstance handler = GetTrackMediaComponent_priv(track)) {
    MediaSetParentAudioContext(handler, nullptr);
  }
  return noErr;
}

OSErr PrivateAllocateTrackAudioSubContext_priv(Track track, std::uint32_t flags, KMAudioContext* context) {
  if (!context) return paramErr;
  *context = nullptr;
  Movie movie = isValid(track) ? (*track)->movie : nullptr;
  if (!isMovie(movie)) return notPossibleNow;
  if (flags != 0) return paramErr;
  if (!(*movie)->audioContext) return notPossibleNow;
  TrackSound& sound = (*track)->sound;
  // Asking for a sub-context counts as wanting one, but only while the question is open: a stored
  // "no" stays as it is.
  if (!sound.wantsContextKnown) sound.wantsContextKnown = sound.wantsContext = true;

  KMAudioContext made = nullptr;
  OSErr error = KMAudioContextCreateSubContext(nullptr, (*movie)->audioContext, nullptr, &made);
  if (error != noErr) return error;
  error = KMAudioContextAddProcessor(made, 1, &kAudioContextProcessorOutputContext);
  if (error != noErr) {
    // The new context is not yet in the caller's hands, so it has to be released here; *context
    // stays null on each failure after it was cleared.
    KMAudioContextRelease(made);
    return error;
  }
  *context = made;
  (*track)->sound.hasSubContext = true;
  KMAudioContextSetClientID(made, track);
  // The sound of the track may bring a better clock.
  if ((*movie)->clock.usesDefaultClock && !(*movie)->clock.chosenByClient) ChooseMovieClock_priv(movie, 0);
  return noErr;
}

OSErr PrivateReleaseTrackAudioSubContext_priv(Track track, std::uint32_t, KMAudioContext context) {
  if (!isValid(track) || !(*track)->movie) return noErr;  // its media may just be closing
  KMAudioContextRelease(context);
  (*track)->sound.hasSubContext = false;
  return noErr;
}
