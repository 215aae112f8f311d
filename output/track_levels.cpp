// How loud a track is, and where it is heard.
#include <algorithm>

#include "host/components.h"
#include "host/memory.h"
#include "kinemo/calls/media_handler.h"
#include "kinemo/calls/standard.h"
#include "movie/ask_handler.h"
#include "movie/records.h"
#include "movie/track.h"
#include "movie/track_sound.h"
#include "movie/valid.h"
#include "output/movie_sound.h"

namespace {

// A track without a media handler has nobody to tell: the value goes nowhere and the call
// succeeds.
template <typename T>
OSErr setProperty(Track track, OSType property, T value) {
  if (!isValid(track)) return invalidTrack;
  ComponentInstance const handler = GetTrackMediaComponent_priv(track);
  return handler ? static_cast<OSErr>(KMSetComponentProperty(handler, 'audi', property, sizeof value, &value))
                 : OSErr{noErr};
}
// Without a media handler this succeeds and leaves *value as it was, so callers should set it
// beforehand.
template <typename T>
OSErr getProperty(Track track, OSType property, T* value) {
  if (!isValid(track)) return invalidTrack;
  if (!value) return paramErr;
  ComponentInstance const handler = GetTrackMediaComponent_priv(track);
  return handler ? static_cast<OSErr>(
                       KMGetComponentProperty(handler, 'audi', property, sizeof *value, value, nullptr))
                 : OSErr{noErr};
}

}  // namespace

// Combines the movie's volume with the track's own and passes the product to the media handler.
// The track must be valid, since it is dereferenced unchecked.
OSErr TrackVolumeChanged(Track track, std::int16_t movieVolume) {
  ComponentInstance const handler = GetTrackMediaComponent_priv(track);
  if (!handler) return noErr;
  const std::int16_t own = (*track)->volume;
  // 256 for the movie and 128 for the track give 32768 / 255 = 128. Both must be positive, or two
  // negative volumes would multiply into a loud one. The product of two 16-bit values fits in 32
  // bits, but the quotient can exceed 16, hence the limit below.
  const std::int32_t volume = movieVolume > 0 && own > 0 ? movieVolume * own / 255 : 0;
  return ifAnswered(
      MediaSetVolume(handler, static_cast<std::int16_t>(std::min<std::int32_t>(volume, INT16_MAX))));
}

OSErr tellTrackVolumeChanged_IfNoAudioContext(Track track, Word movieVolume) {
  // Tracks that have an audio context, or want one, are left alone and count as success.
  if ((*track)->sound.hasSubContext || trackWantsAudioContext(track)) return noErr;
  return TrackVolumeChanged(track, movieVolume.to<std::int16_t>());
}

OSErr GetTrackAudioGain_priv(Track track, float* gain, std::uint32_t) {
  return getProperty(track, 'gain', gain);
}
OSErr SetTrackAudioGain_priv(Track track, float gain, std::uint32_t) {
  return setProperty(track, 'gain', gain);
}
OSErr GetTrackAudioMute_priv(Track track, bool* isMute, std::uint32_t) {
  return getProperty(track, 'mute', isMute);
}
OSErr SetTrackAudioMute_priv(Track track, bool isMute, std::uint32_t) {
  return setProperty(track, 'mute', isMute);
}

// The caller receives a copy of its own to dispose of, or null if the track has no settings or
// copying fails.
OSErr GetTrackSoundLocalizationSettings_priv(Track track, Handle* settings) {
  if (!isValid(track)) return invalidTrack;
  if (!settings) return recorded(paramErr);
  *settings = nullptr;
  Handle copy = (*track)->sound.localization;
  if (!copy) return noErr;
  // Replaces the variable's handle with a duplicate. Before this succeeds, copy is still the
  // track's own handle and must not be given out.
  const OSErr error = QRMemHandToHand(&copy);
  if (error == noErr) *settings = copy;
  return recorded(error);
}

// Stores a copy and leaves the caller's handle with the caller; null removes the settings.
OSErr SetTrackSoundLocalizationSettings_priv(Track track, Handle settings) {
  if (!isValid(track)) return invalidTrack;
  OwnedHandle copy;
  if (settings) {
    Handle made = settings;
    // Copying precedes any change, so a failure leaves the track with its former settings.
    if (const OSErr error = QRMemHandToHand(&made)) return recorded(error);
    copy.reset(made);
  }
  // The former handle lives until the function returns, by which time the handler has been given
  // the new one.
  const OwnedHandle old(std::exchange((*track)->sound.localization, copy.release()));
  ComponentInstance const handler = GetTrackMediaComponent_priv(track);
  if (handler) MediaSetSoundLocalization(handler, (*track)->sound.localization);
  BumpTrackSeed_priv(track);
  return noErr;
}

// Tries a second time with one more component manager flag set. The first error is dropped, and
// the caller sees the result of the second attempt.
OSErr KMSndNewChannel_priv(SndChannel** channel, std::int16_t synthesizer, std::int32_t options,
                           SndCallBackUPP procedure) {
  const OSErr error = SndNewChannel(channel, synthesizer, options, procedure);
  if (error == noErr) return noErr;
  constexpr std::uint32_t usesAllComponents = 0x1;
  const std::uint32_t flags = GetComponentMgrFlags();
  SetComponentMgrFlags(flags | usesAllComponents);
  const OSErr second = SndNewChannel(channel, synthesizer, options, procedure);
  // The former flags come back whether or not the second attempt worked.
  SetComponentMgrFlags(flags);
  return second;
}
