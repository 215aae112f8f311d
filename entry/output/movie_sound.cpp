/*
 * Public entry points for a movie's and a track's sound: audio context, gain, mute, balance, fade,
 * volume and localization settings. Setting calls take values and reading calls take pointers of
 * the matching type, so a pair can be used to save and restore one setting. Each forwards through
 * enter to its _priv counterpart and holds no sound state itself.
 */
#include "kinemo/movie_sound.h"

#include "entry/enter.h"
#include "output/audio_context.h"
#include "output/movie_sound.h"

OSErr GetMovieAudioContext(Movie movie, KMAudioContext* context) {
  return enter(GetMovieAudioContext_priv, movie, context);
}
OSErr SetMovieAudioContext(Movie movie, KMAudioContext context) {
  return enter(SetMovieAudioContext_priv, movie, context);
}
// Like SetMovieAudioContext but with flags, and served by a separate _priv function.
OSErr PrivateSetMovieAudioContext(Movie movie, KMAudioContext context, std::uint32_t flags) {
  return enter(PrivateSetMovieAudioContext_priv, movie, context, flags);
}
// The layout is a pointer to a pointer, so the call supplies the address of a layout rather than
// filling a buffer of the caller's. Its size comes separately in layoutSize.
OSErr KMAudioContextGetParentContextFormat(KMAudioContext context, AudioStreamBasicDescription* format,
                                           AudioChannelLayout** layout, std::uint32_t* layoutSize) {
  return enter(KMAudioContextGetParentContextFormat_priv, context, format, layout, layoutSize);
}
// Gain is a float while GetMovieVolume below uses a 16-bit integer, so a value from one must not
// be handed to the other's setting call without conversion.
OSErr GetMovieAudioGain(Movie movie, float* gain, std::uint32_t flags) {
  return enter(GetMovieAudioGain_priv, movie, gain, flags);
}
OSErr SetMovieAudioGain(Movie movie, float gain, std::uint32_t flags) {
  return enter(SetMovieAudioGain_priv, movie, gain, flags);
}
OSErr GetMovieAudioMute(Movie movie, bool* isMute, std::uint32_t flags) {
  return enter(GetMovieAudioMute_priv, movie, isMute, flags);
}
OSErr SetMovieAudioMute(Movie movie, bool isMute, std::uint32_t flags) {
  return enter(SetMovieAudioMute_priv, movie, isMute, flags);
}
OSErr GetMovieAudioBalance(Movie movie, float* balance, std::uint32_t flags) {
  return enter(GetMovieAudioBalance_priv, movie, balance, flags);
}
OSErr SetMovieAudioBalance(Movie movie, float balance, std::uint32_t flags) {
  return enter(SetMovieAudioBalance_priv, movie, balance, flags);
}
// The volume is the return value itself, which leaves no room for an error code.
std::int16_t GetMovieVolume(Movie movie) { return enter(GetMovieVolume_priv, movie); }
void SetMovieVolume(Movie movie, std::int16_t volume) { enter(SetMovieVolume_priv, movie, volume); }
std::int16_t GetMoviePreferredVolume(Movie movie) { return enter(GetMoviePreferredVolume_priv, movie); }
// Discards nothing visible to the caller: with a void result a failure cannot be seen from here.
void SetMoviePreferredVolume(Movie movie, std::int16_t volume) {
  enter(SetMoviePreferredVolume_priv, movie, volume);
}
// The three results are all float pointers, so the compiler will not notice start, end and
// duration being passed in the wrong order.
OSErr GetMovieAudioFade(Movie movie, float* start, float* end, float* duration, std::uint32_t flags) {
  return enter(GetMovieAudioFade_priv, movie, start, end, duration, flags);
}
OSErr SetMovieAudioFade(Movie movie, float start, float end, float duration, std::uint32_t flags) {
  return enter(SetMovieAudioFade_priv, movie, start, end, duration, flags);
}
// The track calls mirror the movie ones for gain and mute; there is no balance or fade for a track
// in this group.
OSErr GetTrackAudioGain(Track track, float* gain, std::uint32_t flags) {
  return enter(GetTrackAudioGain_priv, track, gain, flags);
}
OSErr SetTrackAudioGain(Track track, float gain, std::uint32_t flags) {
  return enter(SetTrackAudioGain_priv, track, gain, flags);
}
OSErr GetTrackAudioMute(Track track, bool* isMute, std::uint32_t flags) {
  return enter(GetTrackAudioMute_priv, track, isMute, flags);
}
OSErr SetTrackAudioMute(Track track, bool isMute, std::uint32_t flags) {
  return enter(SetTrackAudioMute_priv, track, isMute, flags);
}
// Gives back a Handle through a pointer; the setting call takes the Handle by value.
OSErr GetTrackSoundLocalizationSettings(Track track, Handle* settings) {
  return enter(GetTrackSoundLocalizationSettings_priv, track, settings);
}
OSErr SetTrackSoundLocalizationSettings(Track track, Handle settings) {
  return enter(SetTrackSoundLocalizationSettings_priv, track, settings);
}
// The channel is a pointer to a pointer, so the call can hand a channel back to the caller.
OSErr KMSndNewChannel(SndChannel** channel, std::int16_t synthesizer, std::int32_t options,
                      SndCallBackUPP procedure) {
  return enter(KMSndNewChannel_priv, channel, synthesizer, options, procedure);
}
