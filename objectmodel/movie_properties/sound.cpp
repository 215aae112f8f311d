// How a movie sounds.
#include <cmath>
#include <cstdlib>

#include "host/drop_error.h"
#include "kinemo/calls/media_handler.h"
#include "movie/movie.h"
#include "movie/movie_properties.h"
#include "movie/track.h"
#include "objectmodel/movie_properties/property.h"
#include "output/movie_sound.h"

namespace {

// Reads and sets the volume, muting, gain, balance and tone of a movie. For the volume, 'pvol'
// means the preferred one stored in the movie, and the other identifiers the one the object uses
// now. Gain and balance go straight to the movie, while treble and bass belong to the media
// handlers of its tracks: forEachTone walks through these, reading stops at the first that has a
// tone, and setting writes to all that have one. Muting falls back on the sign of the volume, so
// the two share one number there.
OSErr getVolume(KMOMovieObject& object, OSType id, ComponentMessage message) {
  const std::int16_t volume =
      id == 'pvol' ? GetMoviePreferredVolume_priv(object.movie()) : object.GetOurMovieVolume();
  return setResult(message, 'shor', volume);
}
OSErr setVolume(KMOMovieObject& object, OSType id, ComponentMessage message) {
  return change<std::int16_t>(message, 'shor', [&](std::int16_t volume) {
    if (id == 'pvol') {
      SetMoviePreferredVolume_priv(object.movie(), volume);
    } else {
      object.SetOurMovieVolume(volume);
    }
  });
}

// A movie without an audio context is mute when its volume is below 0.
OSErr getMute(KMOMovieObject& object, OSType, ComponentMessage message) {
  bool isMute = false;
  if (GetMovieAudioMute_priv(object.movie(), &isMute, 0) == paramErr) isMute = object.GetOurMovieVolume() < 0;
  return setResult(message, 'bool', isMute);
}
OSErr setMute(KMOMovieObject& object, OSType, ComponentMessage message) {
  bool isMute = false;
  OSErr error = getParameter(message, 'data', 'bool', &isMute);
  if (error != noErr) return error;
  // Any result but paramErr is final, success as well as failure. Only paramErr leads on to muting
  // by the sign of the volume.
  error = SetMovieAudioMute_priv(object.movie(), isMute, 0);
  if (error != paramErr) return error;
  // The sign is dropped first, so muting twice does not switch the sound on again: 200 becomes
  // -200, stays -200, and comes back as 200.
  const int volume = std::abs(object.GetOurMovieVolume());
  object.SetOurMovieVolume(static_cast<std::int16_t>(isMute ? -volume : volume));
  return noErr;
}

// The function to call is a template argument, so each use becomes a plain function that fits in
// the table, and gain and balance share this body.
template <OSErr (*read)(Movie, float*, std::uint32_t)>
OSErr getLevel(KMOMovieObject& object, OSType, ComponentMessage message) {
  float value = 0;
  const OSErr error = read(object.movie(), &value, 0);
  return error != noErr ? error : setResult(message, 'sing', value);
}
template <OSErr (*write)(Movie, float, std::uint32_t)>
OSErr setLevel(KMOMovieObject& object, OSType, ComponentMessage message) {
  float value = 0;
  const OSErr error = getParameter(message, 'data', 'sing', &value);
  return error != noErr ? error : write(object.movie(), value, 0);
}

// ---- Treble and bass, which sound tracks have, in steps of 1/32

struct Tone {
  std::int16_t bass, treble;
  // Returns a reference, so the same choice serves for reading and for writing. Everything but
  // 'bass' is treble.
  std::int16_t& of(OSType id) { return id == 'bass' ? bass : treble; }
};

// Calls `use` with the media handler and the tone of each track that has one, until it answers false.
template <typename Use>
void forEachTone(Movie movie, Use use) {
  const std::int32_t count = GetMovieTrackCount_priv(movie);
  // Tracks are counted from 1, so the last index is the count itself.
  for (std::int32_t i = 1; i <= count; ++i) {
    ComponentInstance handler = GetTrackMediaComponent_priv(GetMovieIndTrack_priv(movie, i));
    Tone tone{};
    // The order of the tests matters: the handler must exist before it is asked, and `use` sees
    // only a tone that was really read. A track that fails a test is passed over and the walk goes
    // on.
    if (handler && MediaGetSoundBassAndTreble(handler, &tone.bass, &tone.treble) == noErr &&
        !use(handler, tone)) {
      return;
    }
  }
}

float trebleOrBass(KMOMovieObject& object, OSType id) {
  float value = 0;
  forEachTone(object.movie(), [&](ComponentInstance, Tone tone) {
    value = static_cast<float>(tone.of(id)) / 32;
    // Stops at the first track that has a tone, which then speaks for the whole movie. If none has
    // one, the value stays 0.
    return false;
  });
  return value;
}

void setTrebleOrBass(KMOMovieObject& object, OSType id, float value) {
  // Limited before the cast, because a float outside the range of the integer has no defined
  // result. 0.5 gives 16, 2000 gives 32767, and fractions of a step are cut off.
  const auto steps = static_cast<std::int16_t>(std::fmin(std::fmax(value * 32, -32768.0F), 32767.0F));
  bool hasChanged = false;
  forEachTone(object.movie(), [&](ComponentInstance handler, Tone tone) {
    // The handler takes both tones together, so one is replaced and the other goes back as it was
    // read.
    tone.of(id) = steps;
    // The call stands before the ||, so it is made for every track. The other way round, the first
    // success would keep the later tracks from being set.
    hasChanged = MediaSetSoundBassAndTreble(handler, tone.bass, tone.treble) == noErr || hasChanged;
    return true;
  });
  // When no track accepted the tone, nobody is told and nothing is stored.
  if (!hasChanged) return;
  object.Tell(id == 'bass' ? MovieNotification('audi', 'bass') : MovieNotification('audi', 'trbl'), {value});
  dropError("it is stored for the next time only",
            KMSetMovieProperty_priv(object.movie(), 'auch', id, sizeof value, &value));
}

OSErr getTone(KMOMovieObject& object, OSType id, ComponentMessage message) {
  return setResult(message, 'sing', trebleOrBass(object, id));
}
OSErr setTone(KMOMovieObject& object, OSType id, ComponentMessage message) {
  return change<float>(message, 'sing', [&](float value) { setTrebleOrBass(object, id, value); });
}

// The same in steps.
OSType toneIn(OSType id) { return id == 'sbas' ? 'bass' : 'trbl'; }
OSErr getToneSteps(KMOMovieObject& object, OSType id, ComponentMessage message) {
  // Nothing is lost on the way through the fraction: 5 steps are 0.15625, and times 32 that is
  // exactly 5 again.
  return setResult(message, 'shor', static_cast<std::int16_t>(trebleOrBass(object, toneIn(id)) * 32));
}
OSErr setToneSteps(KMOMovieObject& object, OSType id, ComponentMessage message) {
  return change<std::int16_t>(message, 'shor', [&](std::int16_t steps) {
    setTrebleOrBass(object, toneIn(id), static_cast<float>(steps) / 32);
  });
}

constexpr MovieProperty soundRows[] = {
    {'volu', getVolume, setVolume},
    {'svol', getVolume, setVolume},
    {'pvol', getVolume, setVolume},
    {'mute', getMute, setMute},
    {'gain', getLevel<GetMovieAudioGain_priv>, setLevel<SetMovieAudioGain_priv>},
    {'bala', getLevel<GetMovieAudioBalance_priv>, setLevel<SetMovieAudioBalance_priv>},
    // As the interface description calls it.
    {'sbal', getLevel<GetMovieAudioBalance_priv>, setLevel<SetMovieAudioBalance_priv>},
    {'trbl', getTone, setTone},
    {'bass', getTone, setTone},
    {'strb', getToneSteps, setToneSteps},
    {'sbas', getToneSteps, setToneSteps},
};

}  // namespace

constinit const std::span<const MovieProperty> soundProperties(soundRows);
