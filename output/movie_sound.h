// How loud a movie and its tracks are, and where they are heard; kinemo/movie_sound.h describes the calls.
#pragma once

#include "kinemo/movie_sound.h"
#include "kinemo/own_plug_ins/audio_messages.h"

[[nodiscard]] OSErr GetMovieAudioGain_priv(Movie movie, float* gain, std::uint32_t flags);
[[nodiscard]] OSErr SetMovieAudioGain_priv(Movie movie, float gain, std::uint32_t flags);
[[nodiscard]] OSErr GetMovieAudioMute_priv(Movie movie, bool* isMute, std::uint32_t flags);
[[nodiscard]] OSErr SetMovieAudioMute_priv(Movie movie, bool isMute, std::uint32_t flags);
[[nodiscard]] OSErr GetMovieAudioBalance_priv(Movie movie, float* balance, std::uint32_t flags);
[[nodiscard]] OSErr SetMovieAudioBalance_priv(Movie movie, float balance, std::uint32_t flags);
std::int16_t GetMovieVolume_priv(Movie movie);
void SetMovieVolume_priv(Movie movie, std::int16_t volume);
std::int16_t GetMoviePreferredVolume_priv(Movie movie);
void SetMoviePreferredVolume_priv(Movie movie, std::int16_t volume);

[[nodiscard]] OSErr GetMovieAudioFade_priv(Movie movie, float* start, float* end, float* duration,
                                           std::uint32_t flags);
[[nodiscard]] OSErr SetMovieAudioFade_priv(Movie movie, float start, float end, float duration,
                                           std::uint32_t flags);

// Tells a new audio context, and the tracks, whether the movie is mute.
void sendMovieMute(Movie movie);

// What brings the movie to the loudness of others, -12 to 12 decibels.
[[nodiscard]] OSErr GetMovieSoundCheck(Movie movie, float* decibels, std::uint32_t flags);
[[nodiscard]] OSErr SetMovieSoundCheck(Movie movie, float decibels, std::uint32_t flags);

[[nodiscard]] OSErr GetTrackAudioGain_priv(Track track, float* gain, std::uint32_t flags);
[[nodiscard]] OSErr SetTrackAudioGain_priv(Track track, float gain, std::uint32_t flags);
[[nodiscard]] OSErr GetTrackAudioMute_priv(Track track, bool* isMute, std::uint32_t flags);
[[nodiscard]] OSErr SetTrackAudioMute_priv(Track track, bool isMute, std::uint32_t flags);
[[nodiscard]] OSErr GetTrackSoundLocalizationSettings_priv(Track track, Handle* settings);
[[nodiscard]] OSErr SetTrackSoundLocalizationSettings_priv(Track track, Handle settings);
[[nodiscard]] OSErr KMSndNewChannel_priv(SndChannel** channel, std::int16_t synthesizer, std::int32_t options,
                                         SndCallBackUPP procedure);

// --- What the audio context and the media hear of it

// What the audio context gets as the volume: gain and sound check together.
float linearVolume(Movie movie);

// The movie's volume is 8.8, and below 0 when the movie is mute.
std::int16_t signedMovieVolume(Movie movie);
// Tells the media how loud it is to be.
[[nodiscard]] OSErr TrackVolumeChanged(Track track, std::int16_t movieVolume);
// For ForEachTrack_priv: the same, unless the sound goes through an audio context.
[[nodiscard]] OSErr tellTrackVolumeChanged_IfNoAudioContext(Track track, Word movieVolume);
