// How loud a movie is, and where it is heard.
#pragma once

#include "kinemo/types.h"

// The flags must be 0. The setters tell the movie's listeners when something has changed.
OSErr GetMovieAudioGain_priv(Movie movie, float* gain, std::uint32_t flags);
OSErr SetMovieAudioGain_priv(Movie movie, float gain, std::uint32_t flags);
OSErr GetMovieAudioMute_priv(Movie movie, bool* isMute, std::uint32_t flags);
OSErr SetMovieAudioMute_priv(Movie movie, bool isMute, std::uint32_t flags);
OSErr GetMovieAudioBalance_priv(Movie movie, float* balance, std::uint32_t flags);
OSErr SetMovieAudioBalance_priv(Movie movie, float balance, std::uint32_t flags);
std::int16_t GetMovieVolume_priv(Movie movie);
void SetMovieVolume_priv(Movie movie, std::int16_t volume);
std::int16_t GetMoviePreferredVolume_priv(Movie movie);
void SetMoviePreferredVolume_priv(Movie movie, std::int16_t volume);
OSErr GetMovieSoundCheck(Movie movie, float* decibels, std::uint32_t flags);
OSErr SetMovieSoundCheck(Movie movie, float decibels, std::uint32_t flags);

// Tells the media of a track without an audio context of its own how loud it is now. The movie's volume
// is 8.8 fixed, below 0 for a mute one.
OSErr TrackVolumeChanged(Track track, std::int16_t movieVolume);
