// How loud a movie and its tracks are, and where they are heard. Listeners of the movie hear of changes as
// properties of class 'audi'. Exported and extracted sound has the levels of its tracks, not the movie's.
#pragma once

#include "host/sound.h"
#include "kinemo/audio_contexts.h"
#include "kinemo/types.h"

// For the setters of gain and mute: the audio context is not told.
inline constexpr std::uint32_t leavesAudioContextAlone = 0x80000000;

extern "C" {

// Where the movie's sound goes; NULL for nowhere. The movie keeps the reference that is read, and takes one
// of what is set. Flag 0x1 leaves out what the movie adds to the context of its own.
OSErr GetMovieAudioContext(Movie movie, KMAudioContext* context);
OSErr SetMovieAudioContext(Movie movie, KMAudioContext context);
OSErr PrivateSetMovieAudioContext(Movie movie, KMAudioContext context, std::uint32_t flags);

// 1 is as loud as it was recorded. Values are limited to 0 ... 128. All flags here and below are 0 where
// nothing else is said.
OSErr GetMovieAudioGain(Movie movie, float* gain, std::uint32_t flags);
OSErr SetMovieAudioGain(Movie movie, float gain, std::uint32_t flags);
OSErr GetMovieAudioMute(Movie movie, bool* isMute, std::uint32_t flags);
OSErr SetMovieAudioMute(Movie movie, bool isMute, std::uint32_t flags);
// -1 is left, 1 right; paramErr outside.
OSErr GetMovieAudioBalance(Movie movie, float* balance, std::uint32_t flags);
OSErr SetMovieAudioBalance(Movie movie, float balance, std::uint32_t flags);

// Gain and mute in one number: 8.8, below 0 when the movie is mute. 0x00FF stands for full volume too.
std::int16_t GetMovieVolume(Movie movie);
void SetMovieVolume(Movie movie, std::int16_t volume);
// What the movie is stored with; players begin with it.
std::int16_t GetMoviePreferredVolume(Movie movie);
void SetMoviePreferredVolume(Movie movie, std::int16_t volume);

// Not supported.
OSErr GetMovieAudioFade(Movie movie, float* start, float* end, float* duration, std::uint32_t flags);
OSErr SetMovieAudioFade(Movie movie, float start, float end, float duration, std::uint32_t flags);

// The media handler keeps these two, beside the track's own volume (SetTrackVolume), and only that is stored.
// Without a handler nothing happens. The flags are ignored.
OSErr GetTrackAudioGain(Track track, float* gain, std::uint32_t flags);
OSErr SetTrackAudioGain(Track track, float gain, std::uint32_t flags);
OSErr GetTrackAudioMute(Track track, bool* isMute, std::uint32_t flags);
OSErr SetTrackAudioMute(Track track, bool isMute, std::uint32_t flags);

// Where in space the track is heard, as the host's sound manager describes it. Both handles are the caller's;
// NULL for no settings.
OSErr GetTrackSoundLocalizationSettings(Track track, Handle* settings);
OSErr SetTrackSoundLocalizationSettings(Track track, Handle settings);

// The host's call of the same name; when it fails, it is tried once more with all components.
OSErr KMSndNewChannel(SndChannel** channel, std::int16_t synthesizer, std::int32_t options,
                      SndCallBackUPP procedure);

}  // extern "C"
