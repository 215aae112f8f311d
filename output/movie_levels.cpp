// How loud a movie is.
#include <algorithm>
#include <cmath>

#include "host/drop_error.h"
#include "kinemo/errors.h"
#include "kinemo/own_plug_ins/audio_messages.h"
#include "movie/change.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/records.h"
#include "movie/valid.h"
#include "output/audio_context.h"
#include "output/movie_sound.h"

namespace {

constexpr OSErr isNotSupported = -4;

// What every operation checks first: its movie, and flags that it does not know.
OSErr check(Movie movie, std::uint32_t unknownFlags) {
  if (!isValid(movie)) return invalidMovie;
  return unknownFlags ? paramErr : noErr;
}
// The setters of gain and mute know one flag, which has to be alone.
OSErr checkWithContextFlag(Movie movie, std::uint32_t flags) {
  return check(movie, flags == leavesAudioContextAlone ? 0 : flags);
}

// The pointer to a member lets the getters of gain, mute, balance and sound check share one order
// of checks: movie, flags, then the place for the answer.
template <typename T>
OSErr read(Movie movie, std::uint32_t flags, T MovieSound::*field, T* value) {
  const OSErr error = check(movie, flags);
  if (error != noErr) return error;
  if (!value) return paramErr;
  *value = (*movie)->sound.*field;
  return noErr;
}

// Without an audio context there is nobody to tell.
template <typename T>
OSErr tellContext(Movie movie, OSType message, T value) {
  KMAudioContext const context = (*movie)->audioContext;
  return context ? KMAudioContextSendMessage(context, audioLevels, message, setsAudioValue, nullptr, nullptr,
                                             &value)
                 : OSErr{noErr};
}

void tellTracks(Movie movie) {
  dropError("the handlers are only told",
            ForEachTrack_priv(movie, tellTrackVolumeChanged_IfNoAudioContext, signedMovieVolume(movie)));
}

}  // namespace

// Joins gain and sound check into the one volume that the context knows. Decibels become a factor
// by 10^(dB / 20): a sound check of 6 with a gain of 1 gives about 1.995, and -12 about 0.25.
float linearVolume(Movie movie) {
  const MovieSound& sound = (*movie)->sound;
  return static_cast<float>(std::pow(10.0, sound.soundCheck * 0.05)) * sound.preferredVolumeGain;
}

// The volume in 256ths, negative while muted: a gain of 0.5 gives 128, or -128 when muted. The
// highest gain, 128, would give 32768 and is held at 32767 to fit. Sound check is not part of it,
// and a gain of 0 does not show the mute.
std::int16_t signedMovieVolume(Movie movie) {
  const MovieSound& sound = (*movie)->sound;
  const auto volume = static_cast<std::int16_t>(std::min(sound.preferredVolumeGain * 256, 32767.0f));
  return static_cast<std::int16_t>(sound.mute ? -volume : volume);
}

OSErr GetMovieAudioGain_priv(Movie movie, float* gain, std::uint32_t flags) {
  return read(movie, flags, &MovieSound::preferredVolumeGain, gain);
}
OSErr SetMovieAudioGain_priv(Movie movie, float gain, std::uint32_t flags) {
  OSErr error = checkWithContextFlag(movie, flags);
  if (error != noErr) return error;
  constexpr float highest = 128;
  // 200 becomes 128, and -1 becomes 0.
  const float limited = gain > 0 ? std::min(gain, highest) : 0;  // also for what is no number
  float& kept = (*movie)->sound.preferredVolumeGain;
  // Compared before the old gain is overwritten. The context and the tracks are told in any case,
  // the listeners only of a change.
  const bool changes = kept != limited;
  kept = limited;
  if (!flags) error = tellContext(movie, audioVolume, linearVolume(movie));
  tellTracks(movie);
  if (changes) notifyMovieListeners(movie, 'audi', 'gain');
  return error;
}

OSErr GetMovieAudioMute_priv(Movie movie, bool* isMute, std::uint32_t flags) {
  return read(movie, flags, &MovieSound::mute, isMute);
}
// Sends the mute as it stands; nothing is changed, so no listener is told.
void sendMovieMute(Movie movie) {
  tellContext(movie, audioMute, std::uint8_t{(*movie)->sound.mute});
  tellTracks(movie);
}
OSErr SetMovieAudioMute_priv(Movie movie, bool isMute, std::uint32_t flags) {
  OSErr error = checkWithContextFlag(movie, flags);
  // Setting the same mute again tells nobody, unlike setting the same gain. sendMovieMute is there
  // for repeating it.
  if (error != noErr || isMute == (*movie)->sound.mute) return error;
  (*movie)->sound.mute = isMute;
  if (!flags) error = tellContext(movie, audioMute, std::uint8_t{isMute});
  tellTracks(movie);
  notifyMovieListeners(movie, 'audi', 'mute');
  return error;
}

std::int16_t GetMovieVolume_priv(Movie movie) { return isValid(movie) ? signedMovieVolume(movie) : 0; }
void SetMovieVolume_priv(Movie movie, std::int16_t volume) {
  if (!isValid(movie)) return;
  const bool isMute = volume < 0;
  // Taken as an int, because the positive of -32768 does not fit in 16 bits.
  const int loudness = std::abs(int{volume});
  // 128 gives 0.5 and 256 gives 1; 255 is taken for full volume as well.
  const float gain = loudness == 255 ? 1 : static_cast<float>(loudness) / 256;
  // Silence comes first and goes last, so that nothing is heard in between.
  if (isMute) dropError("without a context the tracks are told", SetMovieAudioMute_priv(movie, true, 0));
  dropError("without a context the tracks are told", SetMovieAudioGain_priv(movie, gain, 0));
  // A listener that heard of the gain may have ended the movie.
  if (!isMute && isMovie(movie))
    dropError("without a context the tracks are told", SetMovieAudioMute_priv(movie, false, 0));
}

std::int16_t GetMoviePreferredVolume_priv(Movie movie) {
  return isValid(movie) ? (*movie)->preferredVolume : 0;
}
// Only kept with the movie and counted as a change; the sound that is playing does not follow it.
void SetMoviePreferredVolume_priv(Movie movie, std::int16_t volume) {
  if (!isValid(movie) || (*movie)->preferredVolume == volume) return;
  (*movie)->preferredVolume = volume;
  countChange(movie);
}

OSErr GetMovieAudioBalance_priv(Movie movie, float* balance, std::uint32_t flags) {
  return read(movie, flags, &MovieSound::balance, balance);
}
OSErr SetMovieAudioBalance_priv(Movie movie, float balance, std::uint32_t flags) {
  OSErr error = check(movie, flags);
  if (error != noErr) return error;
  // Written as a negated range so that a value that is no number is refused as well.
  if (!(balance >= -1 && balance <= 1)) return paramErr;
  const bool changes = (*movie)->sound.balance != balance;
  (*movie)->sound.balance = balance;
  // The balance stays set even if the context returns an error. Only a real change reaches the
  // listeners.
  error = tellContext(movie, audioBalance, balance);
  if (changes) notifyMovieListeners(movie, 'audi', 'bala');
  return error;
}

OSErr GetMovieSoundCheck(Movie movie, float* decibels, std::uint32_t flags) {
  return read(movie, flags, &MovieSound::soundCheck, decibels);
}
OSErr SetMovieSoundCheck(Movie movie, float decibels, std::uint32_t flags) {
  OSErr error = check(movie, flags);
  if (error != noErr) return error;
  if (!(decibels >= -12 && decibels <= 12)) return paramErr;
  // An unchanged value ends here, before the context or a listener is told.
  if ((*movie)->sound.soundCheck == decibels) return noErr;
  (*movie)->sound.soundCheck = decibels;
  // Sent as the whole volume, since the gain is part of it. The tracks are not told, because their
  // volume leaves sound check out.
  error = tellContext(movie, audioVolume, linearVolume(movie));
  notifyMovieListeners(movie, 'audi', 'schk');
  return error;
}

// Fading is refused before any argument is looked at, so even an invalid movie gets this answer.
OSErr GetMovieAudioFade_priv(Movie, float*, float*, float*, std::uint32_t) { return isNotSupported; }
OSErr SetMovieAudioFade_priv(Movie, float, float, float, std::uint32_t) { return isNotSupported; }
